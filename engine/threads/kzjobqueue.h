#pragma once

// The job queue runs queued functions on the job threads and provides the barrier between frames.
//
// While the queue is running, the End Frame function runs alone on the render thread whenever no other job is
// queued or running. It queues the next frame's jobs, which start after it has returned. End Frame can
// therefore hand game data over without locks.
//
// A job may queue other jobs, but must never wait for one that could be queued behind it on its own thread.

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

    // Starts the job threads, which at once begin to run the jobs that are bound to them.
    void StartThreads();
    // Starts the frame cycle. The first End Frame runs as soon as the jobs already queued have finished.
    void Start(KZJobFunction endFrameFunction, void* argument1, void* argument2);
    // Ends the frame cycle and waits for all queued jobs, including any that they queue. After that, new jobs
    // are refused, but RunOnThreadType works until the queue is destroyed.
    void Stop();

    // Returns true between Start and Stop.
    bool IsRunning() const { return mPhase == Phase::Running; }
    u32 GetNumThreads() const { return mNumThreads; }

    // Queues a job for any free job thread. It works only between Start and Stop.
    void AddJob(KZJobFunction function, void* argument1, void* argument2, u32 flag = 0);
    // Queues one job for each element of `arguments1`.
    void AddJobs(KZJobFunction function, const KZArray<void*>& arguments1, void* argument2);
    // Queues a job for the thread that the type is bound to.
    void AddJobToThread(u32 threadType, KZJobFunction function, void* argument1, void* argument2);
    // Runs the function at once if the caller is on that thread, and otherwise queues it there. With `wait`,
    // the call returns only after the function has run.
    void RunOnThreadType(u32 threadType, KZJobFunction function, void* argument1, void* argument2, bool wait);

    // A thread that is not a job thread puts these around short work that must not overlap End Frame.
    // BeginOutsideWork returns false after Stop. The caller must then skip the work and not call
    // EndOutsideWork.
    bool BeginOutsideWork();
    void EndOutsideWork();

    // Returns the job that is running on the calling thread, which may be End Frame. Returns null if the
    // caller is not a job thread.
    static const KZJob* GetCurrentJob();
    // Returns -1 if the caller is not a job thread.
    static i32 GetCurrentThreadIndex();
    static i32 GetRenderThreadIndex() { return 0; }
    // Returns the number of job threads that the options and the hardware call for. It does not need a queue.
    static u32 GetNumJobThreads();

    KZ_MEMORY(Jobs);

private:
    class JobList;
    struct Worker;
    enum class Phase { Starting, Running, Stopping };

    static void* ThreadMain(void* worker);
    void Work(Worker& worker);
    i64 Run(Worker& worker, const KZJob& job);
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
    std::unique_ptr<JobList> mOutsideJobs; // queued by threads that are not job threads
    KZJob mEndFrame;
    std::atomic<Phase> mPhase = Phase::Starting;
    std::atomic<bool> mIsEnding = false;
    std::binary_semaphore mStopped{0};

    // Counts the queued jobs, running jobs and outside work in progress. One extra bit is set while End Frame
    // runs, and another after Stop. End Frame begins by atomically replacing 0 with its bit, so no job can
    // start in between.
    alignas(64) std::atomic<u32> mOpen = 0;
    // One bit for each thread that has nothing to do.
    alignas(64) std::atomic<u32> mSleeping = 0;
    std::atomic<bool> mIsHelperComing = false;
};

extern KZJobQueue* gpJobQueue;

// A job function that calls AsyncUpdate on its first argument, which is a mode, manager or game object.
template <class T>
void AsyncUpdateJob(void* object, void*) {
    static_cast<T*>(object)->AsyncUpdate(gFrameDeltaTime);
}
