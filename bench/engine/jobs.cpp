// What queueing and running a job costs, and what the barrier between two frames costs.

#include "bench/ratio.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/threads/kzparallelfor.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <barrier>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <semaphore>
#include <thread>
#include <vector>

namespace {

constexpr u32 cNumThreads = 8;
constexpr u32 cNumJobs = 100'000;

void DoNothing(void*, void*) {}

// The plain way: one list, one lock, one condition variable.
class PlainQueue {
public:
    PlainQueue() {
        for (u32 i = 0; i < cNumThreads; ++i)
            mThreads.emplace_back([this] { Work(); });
    }
    ~PlainQueue() {
        // A job without a function is the sign to stop. It goes to the end of the list, so jobs
        // queued earlier are still taken first.
        AddJob(nullptr, nullptr, nullptr);
        for (std::thread& thread : mThreads)
            thread.join();
    }
    void AddJob(KZJobFunction function, void* argument1, void* argument2) {
        {
            std::lock_guard lock(mLock);
            mJobs.push_back({function, argument1, argument2});
            // Counts jobs that are waiting or running. An empty list would not be enough for Wait,
            // since a job taken from it may still be at work.
            ++mOpen;
        }
        mHasJobs.notify_one();
    }
    void Wait() {
        std::unique_lock lock(mLock);
        mIsDone.wait(lock, [this] { return mOpen == 0; });
    }

private:
    void Work() {
        std::unique_lock lock(mLock);
        for (;;) {
            mHasJobs.wait(lock, [this] { return !mJobs.empty(); });
            // The stop sign is looked at but left in the list: each thread that sees it wakes
            // another and leaves, so one sign ends all eight.
            const KZJob job = mJobs.front();
            if (!job.mFunction) {
                mHasJobs.notify_one();
                return;
            }
            mJobs.pop_front();
            // The job runs without the lock, both to let other threads fetch theirs and because
            // AddShare calls AddJob, which takes the same lock.
            lock.unlock();
            job.mFunction(job.mArgument1, job.mArgument2);
            lock.lock();
            // Counted down after the job has run, when whatever it queued has already been
            // counted. The number therefore cannot touch zero between a job and its children.
            if (--mOpen == 0)
                mIsDone.notify_one();
        }
    }

    std::mutex mLock;
    std::condition_variable mHasJobs, mIsDone;
    std::deque<KZJob> mJobs;
    u32 mOpen = 0;
    // Declared last, so that the lock, the conditions and the list exist before the first thread
    // starts to use them.
    std::vector<std::thread> mThreads;
};

// A queue whose End Frame, each time that a frame is asked for, does what it is told; the next End Frame ends
// that.
class FrameQueue {
public:
    FrameQueue() {
        gpCommandLineArgs->SetValue(KZOption::NumJobThreads, std::to_string(cNumThreads).c_str());
        gpJobQueue = &mQueue;
        mQueue.StartThreads();
        mQueue.Start([](void* self, void*) { static_cast<FrameQueue*>(self)->EndFrame(); }, this, nullptr);
        // Returns once the first End Frame has parked itself, so that RunFrames finds the queue
        // waiting for it.
        mIsDone.acquire();
    }
    ~FrameQueue() {
        // Set before the release, which is what lets the parked End Frame go on and see it.
        mIsEnding = true;
        mGo.release();
        mQueue.Stop();
    }
    void RunFrames(u32 frames, void (*beginFrame)(KZJobQueue&)) {
        // Plain fields are enough: End Frame is blocked on mGo while they are written, and the
        // semaphore passes them on.
        mFrames = frames;
        mBeginFrame = beginFrame;
        mGo.release();
        mIsDone.acquire();
    }

private:
    void EndFrame() {
        // With no frames left, reports that the run is done and waits for the next one. For
        // RunFrames(1), the woken End Frame counts down to 0 and begins the frame; the End Frame
        // after it arrives here and releases mIsDone. The wait thus covers the whole last frame.
        if (mFrames == 0 && !mHasEnded) {
            mIsDone.release();
            mGo.acquire();
            mHasEnded = mIsEnding;
        }
        if (mHasEnded) // End Frame keeps running until the queue has stopped
            return;
        // Above zero here, as RunFrames is given at least one frame and the ending has returned
        // above.
        --mFrames;
        mBeginFrame(mQueue);
    }

    std::binary_semaphore mGo{0}, mIsDone{0};
    u32 mFrames = 0;
    bool mIsEnding = false, mHasEnded = false;
    void (*mBeginFrame)(KZJobQueue&) = nullptr;
    KZJobQueue mQueue;
};

template <class Queue>
void AddShare(void* queue, void*) {
    // 12,500 jobs for each of the eight shares, 100,000 together with no remainder.
    for (u32 i = 0; i < cNumJobs / cNumThreads; ++i)
        static_cast<Queue*>(queue)->AddJob(&DoNothing, nullptr, nullptr);
}

// Two threads that wake each other in turns.
void RunRoundTrips(u32 count) {
    // One flag says whose turn it is. Both sides check it under the lock, so a wake-up that comes
    // early or without cause does no harm.
    std::mutex lock;
    std::condition_variable turned;
    bool isAway = false;
    std::thread other([&] {
        for (u32 i = 0; i < count; ++i) {
            std::unique_lock guard(lock);
            turned.wait(guard, [&] { return isAway; });
            isAway = false;
            turned.notify_one();
        }
    });
    for (u32 i = 0; i < count; ++i) {
        std::unique_lock guard(lock);
        isAway = true;
        turned.notify_one();
        turned.wait(guard, [&] { return !isAway; });
    }
    other.join();
}

constexpr u32 cNumItems = 10'000;
constexpr u32 cNumLoops = 50;

void WorkForAMicrosecond(u32 /*index*/) {
    // Spins instead of sleeping, so that an item keeps its thread busy as real work would.
    const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(1);
    while (std::chrono::steady_clock::now() < end) {
    }
}

// Threads that each take a fixed share of the items, and meet after each loop.
void RunFixedShares() {
    // Declared before the threads, which join when their vector is destroyed, so the barrier
    // outlives its last user. Each thread does 1,250 items in each of 50 loops.
    std::barrier meeting(cNumThreads);
    std::vector<std::jthread> threads;
    for (u32 thread = 0; thread < cNumThreads; ++thread) {
        threads.emplace_back([&] {
            for (u32 loop = 0; loop < cNumLoops; ++loop) {
                for (u32 i = 0; i < cNumItems / cNumThreads; ++i)
                    WorkForAMicrosecond(i);
                meeting.arrive_and_wait();
            }
        });
    }
}

} // namespace

int main() {
    PlainQueue plain;
    FrameQueue frames;

    bench::Ratio(
        "100,000 empty jobs queued by 8 threads, to a locked deque", 0.1,
        [&] {
            for (u32 i = 0; i < cNumThreads; ++i)
                plain.AddJob(&AddShare<PlainQueue>, &plain, nullptr);
            plain.Wait();
        },
        [&] {
            // The function is passed as a plain pointer, so the lambda cannot capture and gets the
            // queue as its argument.
            frames.RunFrames(1, [](KZJobQueue& queue) {
                for (u32 i = 0; i < cNumThreads; ++i)
                    queue.AddJob(&AddShare<KZJobQueue>, &queue, nullptr);
            });
        });
    bench::Ratio(
        "100,000 empty jobs queued by one thread, to a locked deque", 0.5,
        [&] {
            for (u32 i = 0; i < cNumJobs; ++i)
                plain.AddJob(&DoNothing, nullptr, nullptr);
            plain.Wait();
        },
        [&] {
            frames.RunFrames(1, [](KZJobQueue& queue) {
                queue.AddJob(
                    [](void*, void*) {
                        // Queues from within one job, on a thread of the queue itself, while the
                        // plain side queues from the main thread. The global pointer, set by
                        // FrameQueue, stands in for a capture.
                        for (u32 i = 0; i < cNumJobs; ++i)
                            gpJobQueue->AddJob(&DoNothing, nullptr, nullptr);
                    },
                    nullptr, nullptr);
            });
        });

    bench::Ratio("parallel-for of 10,000 items of 1 us, to fixed shares", 1.3, &RunFixedShares, [&] {
        // One loop to a frame, so that the end of the frame does what the barrier does in
        // RunFixedShares.
        frames.RunFrames(cNumLoops, [](KZJobQueue& queue) {
            queue.AddJobToThread(
                cUpdateThreadType, [](void*, void*) { KZParallelFor(cNumItems, &WorkForAMicrosecond); },
                nullptr, nullptr);
        });
    });

    constexpr u32 cNumFrames = 2000;
    bench::Ratio(
        "a frame's barrier, to a round trip between two threads", 3, [] { RunRoundTrips(cNumFrames); },
        [&] {
            // Each frame holds one empty job for the update thread and one for the render thread,
            // which leaves little but the passage from frame to frame to be timed.
            frames.RunFrames(cNumFrames, [](KZJobQueue& queue) {
                queue.AddJobToThread(cUpdateThreadType, &DoNothing, nullptr, nullptr);
                queue.AddJobToThread(cRenderThreadType, &DoNothing, nullptr, nullptr);
            });
        });
}
