#pragma once

// The frame's engine: job threads that run queued functions, and the barrier between frames.
//
// While the queue runs, the End Frame function runs alone, on the render thread, whenever no job is queued or
// running. It queues the next frame's jobs; they start once it has returned. So game data changes hands in
// End Frame without locks.
//
// A job may queue jobs, but never waits for one that may be queued behind it on its own thread.

#include "engine/allocator/kzcontainers.h"

#include "engine/core/kztypes.h"

using KZJobFunction = void (*)(void* argument1, void* argument2);

struct KZJob {
    KZJobFunction mFunction = nullptr;
    void* mArgument1 = nullptr;
    void* mArgument2 = nullptr;
    u32 mFlag = 0;
};

// Thread types 0 to 7 are bound to job threads, so that their jobs run in turn and find the same thread
// again.
constexpr u32 cRenderThreadType = 0;
constexpr u32 cUpdateThreadType = 1;

class KZJobQueue {
public:
    KZJobQueue();
    ~KZJobQueue();

    // Threads serve their bound jobs from here on; the ring that all share opens with Start.
    void StartThreads();
    // Starts the frame cycle, with End Frame first.
    void Start(KZJobFunction endFrameFunction, void* argument1, void* argument2);
    // Ends the frame cycle: returns once everything queued, and what that queues in turn, has run. End Frame
    // does not run again, and jobs are refused from then on. RunOnThreadType goes on working until the queue
    // is destroyed.
    void Stop();

    // For any job thread.
    void AddJob(KZJobFunction function, void* argument1, void* argument2, u32 flag = 0);
    // One job for each first argument, cheaper than one by one.
    void AddJobs(KZJobFunction function, const KZArray<void*>& arguments1, void* argument2);
    // For the job thread bound to the type; in the order added.
    void AddJobToThread(u32 threadType, KZJobFunction function, void* argument1, void* argument2);
    // At once when the caller is that thread; else queued there, and with wait run before this returns.
    void RunOnThreadType(u32 threadType, KZJobFunction function, void* argument1, void* argument2, bool wait);

    // Brackets short work of a thread that is no job thread, and keeps End Frame away from it. False after
    // Stop: then the work is left out, and so is EndOutsideWork.
    bool BeginOutsideWork();
    void EndOutsideWork();

    // The job that runs on the calling thread, End Frame included; null off the job threads.
    static const KZJob* GetCurrentJob();
    // -1 off the job threads.
    static i32 GetCurrentThreadIndex();
    static i32 GetRenderThreadIndex() { return 0; }
    // 0 while there is no queue.
    static u32 GetNumJobThreads();
};

extern KZJobQueue* gpJobQueue;

// The job function that runs the AsyncUpdate of a mode, manager or game object, the first argument.
extern f32 gFrameDeltaTime;
template <class T>
void AsyncUpdateJob(void* object, void*) {
    static_cast<T*>(object)->AsyncUpdate(gFrameDeltaTime);
}
