#pragma once

// The frame's engine: job threads that run queued functions, and the barrier between frames.
//
// While the queue runs, the End Frame function runs alone, on the render thread, whenever no other job is
// queued or running. It queues the next frame's jobs, which start once it has returned. So game data changes
// hands in End Frame without locks.
//
// A job may queue jobs, but never waits for one that may be queued behind it on its own thread.

#include "engine/allocator/kzcontainers.h"
#include "engine/threads/kzframeclock.h"

#include <atomic>
#include <memory>
#include <semaphore>

using KZJobFunction = void (*)(void* argument1, void* argument2);

struct KZJob {
    KZJobFunction mFunction = nullptr;
    void* mArgument1 = nullptr;
    void* mArgument2 = nullptr;
    u32 mFlag = 0;
};

// Types 0 to 7 are each bound to a job thread, where their jobs run in the order in which they were queued.
constexpr u32 cRenderThreadType = 0;
constexpr u32 cUpdateThreadType = 1;

constexpr u32 cMaxJobThreads = 9;

class KZJobQueue {
public:
    KZJobQueue();
    ~KZJobQueue();

    // From here on each thread serves the jobs that are bound to it.
    void StartThreads();
    // Starts the frame cycle, with End Frame as soon as the jobs queued before have run.
    void Start(KZJobFunction endFrameFunction, void* argument1, void* argument2);
    // Ends the frame cycle: returns once everything queued, and what that queues in turn, has run. From then
    // on jobs are refused, but RunOnThreadType works until the queue is destroyed.
    void Stop();

    // Between Start and Stop.
    bool IsRunning() const { return mPhase == Phase::Running; }
    u32 GetNumThreads() const { return mNumThreads; }

    // For whichever job thread is free; between Start and Stop only.
    void AddJob(KZJobFunction function, void* argument1, void* argument2, u32 flag = 0);
    // One job for each of the first arguments.
    void AddJobs(KZJobFunction function, const KZArray<void*>& arguments1, void* argument2);
    // For the thread that the type is bound to.
    void AddJobToThread(u32 threadType, KZJobFunction function, void* argument1, void* argument2);
    // At once when the caller is on that thread. Else queued there; with wait it has run when this returns.
    void RunOnThreadType(u32 threadType, KZJobFunction function, void* argument1, void* argument2, bool wait);

    // Brackets short work of a thread that is no job thread, so that it never runs beside End Frame. False
    // after Stop: then the work is left out, and EndOutsideWork too.
    bool BeginOutsideWork();
    void EndOutsideWork();

    // The job that runs on the calling thread, End Frame included; null off the job threads.
    static const KZJob* GetCurrentJob();
    // -1 off the job threads.
    static i32 GetCurrentThreadIndex();
    static i32 GetRenderThreadIndex() { return 0; }
    // As the options and the machine have it, also before there is a queue.
    static u32 GetNumJobThreads();

    KZ_MEMORY(Jobs);

private:
    class JobList;
    struct Worker;
    enum class Phase { Starting, Running, Stopping };

    static void* ThreadMain(void* worker);
    void Work(Worker& worker);
    void Run(Worker& worker, const KZJob& job);
    bool Steal(Worker& worker, KZJob* job);
    bool FinishFrame(Worker& worker);
    bool Sleep(Worker& worker);

    JobList& GetOwnList();
    bool AreJobsWaiting() const;
    bool Open(u32 jobs);
    void Close(u32 jobs);
    void Wake(u32 threadIndex);
    u32 WakeAny(u32 most);
    void CallHelper();

    static constinit thread_local Worker* tWorker;

    const u32 mNumThreads;
    std::unique_ptr<Worker[]> mWorkers;
    std::unique_ptr<JobList> mOutsideJobs; // queued by threads that are no job threads
    KZJob mEndFrame;
    std::atomic<Phase> mPhase = Phase::Starting;
    std::atomic<bool> mIsEnding = false;
    std::binary_semaphore mStopped{0};

    // The number of jobs queued or running and of outside works open, beside a bit while End Frame runs and
    // another after Stop. End Frame begins by changing 0 to its bit, so nothing can slip in between.
    alignas(64) std::atomic<u32> mOpen = 0;
    // One bit for each thread that has nothing to do.
    alignas(64) std::atomic<u32> mSleeping = 0;
    std::atomic<bool> mIsHelperComing = false;
};

extern KZJobQueue* gpJobQueue;

// The job function that calls AsyncUpdate of a mode, manager or game object, its first argument.
template <class T>
void AsyncUpdateJob(void* object, void*) {
    static_cast<T*>(object)->AsyncUpdate(gFrameDeltaTime);
}
