#include "engine/threads/kzjobqueue.h"

#include "engine/threads/kztimer.h"
#include "engine/utilities/debug/kzcrashhandler.h"
#include "engine/utilities/debug/kzjobprofiler.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <algorithm>
#include <bit>
#include <mutex>
#include <semaphore>
#include <thread>

#include <pthread.h>

KZJobQueue* gpJobQueue = nullptr;

namespace {

constexpr u32 cNumThreadTypes = 8;
constexpr u32 cJobRingBufferSize = 8192;
constexpr u32 cMostStolen = 256;
constexpr std::size_t cStackSize = 64 << 20; // long roads are read recursively

// These flags share mOpen with the count.
constexpr u32 cEndFrame = 1u << 31;
constexpr u32 cStopped = 1u << 30;

// How long an idle thread looks out for work before it sleeps. The shortest time is about what waking it would take.
// A large parallel-for is soon followed by the next, so a thread that has helped with one waits as long as it worked.
constexpr i64 cShortestLookOut = 30'000;
constexpr i64 cLongestLookOut = 1'500'000;

// A lock that is held for only a few instructions at a time.
class SpinLock {
public:
    void lock() {
        while (mIsHeld.exchange(true, std::memory_order_acquire)) {
            while (mIsHeld.load(std::memory_order_relaxed))
                std::this_thread::yield();
        }
    }
    void unlock() { mIsHeld.store(false, std::memory_order_release); }

private:
    std::atomic<bool> mIsHeld = false;
};

void LogIgnoredJob(const char* when, KZJobFunction function, void* argument1, void* argument2) {
    KZLogPrintf(KZLogCategory::Jobs, KZLogLevel::Warning,
                "Tried to add a job ( %#lx, %#lx, %#lx ) %s. It will be ignored.",
                reinterpret_cast<u64>(function), reinterpret_cast<u64>(argument1),
                reinterpret_cast<u64>(argument2), when);
}

} // namespace

// A thread-safe first-in, first-out list of jobs.
class alignas(64) KZJobQueue::JobList {
public:
    bool IsEmpty() const { return mCount.load() == 0; }

    // Calls makeJob(i) to create each job.
    template <class MakeJob>
    void Push(u32 count, MakeJob&& makeJob) {
        bool isOverflowing = false;
        {
            std::lock_guard lock(mLock);
            const u32 present = mCount.load(std::memory_order_relaxed);
            if (present + count > mRing.size()) {
                Grow(present + count);
                isOverflowing = mRing.size() > cJobRingBufferSize;
            }
            for (u32 i = 0; i < count; ++i)
                mRing[(mFirst + present + i) & (mRing.size() - 1)] = makeJob(i);
            mCount.store(present + count);
        }
        if (isOverflowing)
            KZLogPrintf(
                KZLogCategory::Jobs, KZLogLevel::Warning,
                "We ran out of space in our job queue! Increase cJobRingBufferSize to fix this (currently "
                "%u) or some jobs won't run!!!",
                cJobRingBufferSize);
    }

    // Takes half of the jobs, rounded up, but no more than `most`.
    u32 Take(KZJob* jobs, u32 most) {
        if (IsEmpty())
            return 0;
        std::lock_guard lock(mLock);
        const u32 count = mCount.load(std::memory_order_relaxed);
        const u32 taken = std::min((count + 1) / 2, most);
        for (u32 i = 0; i < taken; ++i)
            jobs[i] = mRing[mFirst++ & (mRing.size() - 1)];
        mCount.store(count - taken, std::memory_order_relaxed);
        return taken;
    }

private:
    void Grow(u32 count) {
        KZArray<KZJob, KZAllocationCategory::Jobs> ring(std::max(64u, std::bit_ceil(count)));
        for (u32 i = 0; i < mCount.load(std::memory_order_relaxed); ++i)
            ring[i] = mRing[(mFirst + i) & (mRing.size() - 1)];
        mRing.swap(ring);
        mFirst = 0;
    }

    SpinLock mLock;
    KZArray<KZJob, KZAllocationCategory::Jobs> mRing; // its size is a power of two
    u32 mFirst = 0;
    std::atomic<u32> mCount = 0;
};

struct KZJobQueue::Worker {
    KZJobQueue* mQueue;
    u32 mIndex;
    pthread_t mThread;

    JobList mBoundJobs;
    JobList mJobs; // queued or stolen by this thread; any thread may run them
    // Counts that this thread has reserved in mOpen without a matching job. Queueing a job uses one and
    // finishing a job adds one, which avoids contention on mOpen. An idle thread returns them.
    u32 mSpare = 0;
    i64 mHelpingTicks = 0; // how long the last job took, unless it was bound to this thread
    const KZJob* mCurrentJob = nullptr;
    KZJob mStolen[cMostStolen]; // a buffer for moving jobs between lists
    // It is 1 once another thread has called this one to work. A semaphore would take a system call each time, even while
    // this thread is still looking out for work.
    std::atomic<u32> mIsCalled = 0;

    void Call() {
        mIsCalled = 1;
        mIsCalled.notify_one();
    }
};

constinit thread_local KZJobQueue::Worker* KZJobQueue::tWorker = nullptr;

KZJobQueue::KZJobQueue() : mNumThreads(GetNumJobThreads()), mOutsideJobs(new JobList) {}

KZJobQueue::~KZJobQueue() {
    Stop();
    mIsEnding = true;
    for (u32 i = 0; mWorkers && i < mNumThreads; ++i) {
        Wake(i);
        pthread_join(mWorkers[i].mThread, nullptr);
    }
}

void KZJobQueue::StartThreads() {
    mWorkers.reset(new Worker[mNumThreads]);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, cStackSize);
    for (u32 i = 0; i < mNumThreads; ++i) {
        mWorkers[i].mQueue = this;
        mWorkers[i].mIndex = i;
        if (pthread_create(&mWorkers[i].mThread, &attributes, &ThreadMain, &mWorkers[i]) != 0)
            std::abort();
    }
    pthread_attr_destroy(&attributes);
}

void KZJobQueue::Start(KZJobFunction endFrameFunction, void* argument1, void* argument2) {
    if (gpJobProfiler)
        gpJobProfiler->RegisterJob(endFrameFunction, "EndFrame");
    mEndFrame = {endFrameFunction, argument1, argument2};
    mPhase = Phase::Running;
    Wake(0);
}

void KZJobQueue::Stop() {
    if (mOpen & cStopped)
        return;
    if (!mWorkers) {
        mOpen |= cStopped;
        return;
    }
    mPhase = Phase::Stopping;
    Wake(0);
    mStopped.acquire();
}

void KZJobQueue::AddJob(KZJobFunction function, void* argument1, void* argument2, u32 flag) {
    if (mPhase == Phase::Starting || !Open(1)) {
        LogIgnoredJob("while not running", function, argument1, argument2);
        return;
    }
    GetOwnList().Push(1, [&](u32) { return KZJob{function, argument1, argument2, flag}; });
    CallHelper();
}

void KZJobQueue::AddJobs(KZJobFunction function, const KZArray<void*>& arguments1, void* argument2) {
    const u32 count = static_cast<u32>(arguments1.size());
    if (count == 0)
        return;
    if (mPhase == Phase::Starting || !Open(count)) {
        for (void* argument1 : arguments1)
            LogIgnoredJob("while not running", function, argument1, argument2);
        return;
    }
    GetOwnList().Push(count, [&](u32 i) { return KZJob{function, arguments1[i], argument2}; });
    WakeAny(count);
}

void KZJobQueue::AddJobToThread(u32 threadType, KZJobFunction function, void* argument1, void* argument2) {
    if (!KZ_ASSERT(mWorkers && threadType < cNumThreadTypes, "The thread type to index for %u isn't setup!",
                   threadType)) {
        AddJob(function, argument1, argument2);
        return;
    }
    if (!Open(1)) {
        LogIgnoredJob("to a thread after we have stopped", function, argument1, argument2);
        return;
    }
    const u32 index = threadType % mNumThreads;
    mWorkers[index].mBoundJobs.Push(1, [&](u32) { return KZJob{function, argument1, argument2}; });
    Wake(index);
}

void KZJobQueue::RunOnThreadType(u32 threadType, KZJobFunction function, void* argument1, void* argument2,
                                 bool wait) {
    const bool isSetUp = KZ_ASSERT(mWorkers && threadType < cNumThreadTypes,
                                   "The thread type to index for %u isn't setup!", threadType);
    const u32 index = threadType % mNumThreads;
    if (!isSetUp || GetCurrentThreadIndex() == static_cast<i32>(index)) {
        function(argument1, argument2);
        return;
    }
    // A second job, queued directly after the first, wakes the waiting caller.
    std::binary_semaphore hasRun{0};
    const KZJob jobs[2] = {
        {function, argument1, argument2},
        {[](void* semaphore, void*) { static_cast<std::binary_semaphore*>(semaphore)->release(); }, &hasRun},
    };
    const u32 count = wait ? 2 : 1;
    mOpen += count;
    mWorkers[index].mBoundJobs.Push(count, [&](u32 i) { return jobs[i]; });
    Wake(index);
    if (wait)
        hasRun.acquire();
}

bool KZJobQueue::BeginOutsideWork() {
    u32 open = mOpen;
    for (;;) {
        if (open & cStopped)
            return false;
        if (open & cEndFrame) {
            mOpen.wait(open);
            open = mOpen;
        } else if (mOpen.compare_exchange_weak(open, open + 1)) {
            return true;
        }
    }
}

void KZJobQueue::EndOutsideWork() {
    Close(1);
}

const KZJob* KZJobQueue::GetCurrentJob() {
    return tWorker ? tWorker->mCurrentJob : nullptr;
}

i32 KZJobQueue::GetCurrentThreadIndex() {
    return tWorker ? static_cast<i32>(tWorker->mIndex) : -1;
}

u32 KZJobQueue::GetNumJobThreads() {
    const i32 wanted = gpCommandLineArgs->GetInt(KZOption::NumJobThreads);
    if (wanted > 0)
        return std::min<u32>(wanted, cMaxJobThreads);
    const u32 hardware = std::max(std::thread::hardware_concurrency(), 1u);
    return std::min(hardware > 2 ? hardware - 1 : hardware, cMaxJobThreads);
}

void* KZJobQueue::ThreadMain(void* worker) {
    tWorker = static_cast<Worker*>(worker);
    char name[16];
    std::snprintf(name, sizeof name, "JobThread%u", tWorker->mIndex);
    pthread_setname_np(pthread_self(), name);
    KZCrashHandler::PrepareThread();
    tWorker->mQueue->Work(*tWorker);
    return nullptr;
}

void KZJobQueue::Work(Worker& worker) {
    for (;;) {
        KZJob job;
        const bool isBound = worker.mBoundJobs.Take(&job, 1);
        if (isBound) {
            // This thread may now be busy for a long time, so another one must take any jobs that it was
            // woken for.
            if (AreJobsWaiting())
                CallHelper();
        } else if (!worker.mJobs.Take(&job, 1) && !Steal(worker, &job)) {
            Close(std::exchange(worker.mSpare, 0));
            if (worker.mIndex == 0 && FinishFrame(worker))
                continue;
            if (!Sleep(worker))
                return;
            continue;
        }
        // A job taken while End Frame runs was queued by End Frame and must wait until it returns.
        for (u32 open = mOpen; open & cEndFrame; open = mOpen)
            mOpen.wait(open);
        const i64 ticks = Run(worker, job);
        worker.mHelpingTicks = isBound ? 0 : ticks;
        ++worker.mSpare;
    }
}

// Returns the ticks that the job took.
i64 KZJobQueue::Run(Worker& worker, const KZJob& job) {
    KZJobProfiler* profiler = gpJobProfiler;
    const i64 begin = KZTimer::GetCounter();
    worker.mCurrentJob = &job;
    job.mFunction(job.mArgument1, job.mArgument2);
    worker.mCurrentJob = nullptr;
    const i64 end = KZTimer::GetCounter();
    if (profiler)
        profiler->AddRun(worker.mIndex, job.mFunction, begin, end);
    return end - begin;
}

// Steals half of another thread's jobs. The first is returned to be run, and the rest go into this thread's
// list.
bool KZJobQueue::Steal(Worker& worker, KZJob* job) {
    KZJob* jobs = worker.mStolen;
    u32 count = mOutsideJobs->Take(jobs, cMostStolen);
    for (u32 i = 1; !count && i < mNumThreads; ++i)
        count = mWorkers[(worker.mIndex + i) % mNumThreads].mJobs.Take(jobs, cMostStolen);
    if (!count)
        return false;
    *job = jobs[0];
    if (count > 1)
        worker.mJobs.Push(count - 1, [&](u32 i) { return jobs[i + 1]; });
    if (AreJobsWaiting())
        CallHelper();
    return true;
}

// The render thread calls this when it is idle. If no thread has work, it ends the frame, or the whole cycle
// after Stop.
bool KZJobQueue::FinishFrame(Worker& worker) {
    u32 open = 0;
    const Phase phase = mPhase;
    if (phase == Phase::Running && mOpen.compare_exchange_strong(open, cEndFrame)) {
        Run(worker, mEndFrame);
        mOpen -= cEndFrame;
        mOpen.notify_all();
        return true;
    }
    if (phase == Phase::Stopping && mOpen.compare_exchange_strong(open, cStopped))
        mStopped.release();
    return false;
}

// Sleeps until there may be work. Returns false if the thread should exit.
bool KZJobQueue::Sleep(Worker& worker) {
    const u32 bit = 1u << worker.mIndex;
    mSleeping |= bit;
    // Any thread that queues a job from now on sees the bit, so only jobs queued earlier must be checked
    // here.
    const bool mayFinishFrame = worker.mIndex == 0 && mPhase != Phase::Starting && mOpen == 0;
    if (mayFinishFrame || !worker.mBoundJobs.IsEmpty() || AreJobsWaiting()) {
        if (mSleeping.fetch_and(~bit) & bit)
            return true;
    } else if (mIsEnding) {
        return false;
    }
    const i64 end = KZTimer::GetCounter() +
                    std::clamp(std::exchange(worker.mHelpingTicks, 0), cShortestLookOut, cLongestLookOut);
    while (worker.mIsCalled.exchange(0) == 0) {
        if (KZTimer::GetCounter() > end)
            worker.mIsCalled.wait(0);
        else
            std::this_thread::yield();
    }
    mIsHelperComing = false;
    return true;
}

// Returns true if there are jobs that any thread may take.
bool KZJobQueue::AreJobsWaiting() const {
    if (!mOutsideJobs->IsEmpty())
        return true;
    for (u32 i = 0; i < mNumThreads; ++i) {
        if (!mWorkers[i].mJobs.IsEmpty())
            return true;
    }
    return false;
}

KZJobQueue::JobList& KZJobQueue::GetOwnList() {
    return tWorker ? tWorker->mJobs : *mOutsideJobs;
}

// Counts jobs that are about to be queued. Returns false once the queue has stopped.
bool KZJobQueue::Open(u32 jobs) {
    if (!tWorker) {
        if (!(mOpen.fetch_add(jobs) & cStopped))
            return true;
        mOpen -= jobs;
        return false;
    }
    // The calling job is itself counted, so the queue cannot stop during this call.
    if (mOpen & cStopped)
        return false;
    if (tWorker->mSpare < jobs) {
        constexpr u32 cStock = 256;
        mOpen += jobs + cStock;
        tWorker->mSpare += jobs + cStock;
    }
    tWorker->mSpare -= jobs;
    return true;
}

void KZJobQueue::Close(u32 jobs) {
    if (jobs && mOpen.fetch_sub(jobs) == jobs)
        Wake(0);
}

void KZJobQueue::Wake(u32 threadIndex) {
    const u32 bit = 1u << threadIndex;
    if (mSleeping & bit && mSleeping.fetch_and(~bit) & bit)
        mWorkers[threadIndex].Call();
}

// Wakes up to `most` threads and returns how many it woke.
u32 KZJobQueue::WakeAny(u32 most) {
    u32 woken = 0;
    for (u32 sleeping = mSleeping; sleeping && woken < most;) {
        // Start with the last thread, because the first ones must stay free for their bound jobs.
        const u32 bit = std::bit_floor(sleeping);
        if (!mSleeping.compare_exchange_weak(sleeping, sleeping & ~bit))
            continue;
        mWorkers[std::countr_zero(bit)].Call();
        sleeping &= ~bit;
        ++woken;
    }
    return woken;
}

// Wakes one thread for the waiting jobs, unless one is already waking up. That thread wakes the next if it
// finds more work. A long run of small jobs therefore does not pay for one wake-up each.
void KZJobQueue::CallHelper() {
    do {
        if (!mSleeping || mIsHelperComing || mIsHelperComing.exchange(true))
            return;
        if (WakeAny(1))
            return;
        mIsHelperComing = false;
    } while (AreJobsWaiting());
}
