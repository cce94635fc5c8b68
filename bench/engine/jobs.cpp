// What queueing and running a job costs, and what the barrier between two frames costs.

#include "bench/ratio.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/kzcommandlineargs.h"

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
        AddJob(nullptr, nullptr, nullptr);
        for (std::thread& thread : mThreads)
            thread.join();
    }
    void AddJob(KZJobFunction function, void* argument1, void* argument2) {
        {
            std::lock_guard lock(mLock);
            mJobs.push_back({function, argument1, argument2});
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
            const KZJob job = mJobs.front();
            if (!job.mFunction) {
                mHasJobs.notify_one();
                return;
            }
            mJobs.pop_front();
            lock.unlock();
            job.mFunction(job.mArgument1, job.mArgument2);
            lock.lock();
            if (--mOpen == 0)
                mIsDone.notify_one();
        }
    }

    std::mutex mLock;
    std::condition_variable mHasJobs, mIsDone;
    std::deque<KZJob> mJobs;
    u32 mOpen = 0;
    std::vector<std::thread> mThreads;
};

// A queue whose End Frame, each time that a frame is asked for, does what it is told; the next End Frame ends
// that.
class FrameQueue {
public:
    FrameQueue() {
        gpCommandLineArgs->SetValue(KZOption::NumJobThreads, std::to_string(cNumThreads).c_str());
        mQueue.StartThreads();
        mQueue.Start([](void* self, void*) { static_cast<FrameQueue*>(self)->EndFrame(); }, this, nullptr);
        mIsDone.acquire();
    }
    ~FrameQueue() {
        mFrames = 0;
        mGo.release();
        mQueue.Stop();
    }
    void RunFrames(u32 frames, void (*beginFrame)(KZJobQueue&)) {
        mFrames = frames;
        mBeginFrame = beginFrame;
        mGo.release();
        mIsDone.acquire();
    }

private:
    void EndFrame() {
        if (mFrames == 0) {
            mIsDone.release();
            mGo.acquire();
            if (mFrames == 0)
                return;
        }
        --mFrames;
        mBeginFrame(mQueue);
    }

    std::binary_semaphore mGo{0}, mIsDone{0};
    u32 mFrames = 0;
    void (*mBeginFrame)(KZJobQueue&) = nullptr;
    KZJobQueue mQueue;
};

template <class Queue>
void AddShare(void* queue, void*) {
    for (u32 i = 0; i < cNumJobs / cNumThreads; ++i)
        static_cast<Queue*>(queue)->AddJob(&DoNothing, nullptr, nullptr);
}

// Two threads that wake each other in turns.
void RunRoundTrips(u32 count) {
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
            frames.RunFrames(1, [](KZJobQueue& queue) {
                for (u32 i = 0; i < cNumThreads; ++i)
                    queue.AddJob(&AddShare<KZJobQueue>, &queue, nullptr);
            });
        });
    bench::Ratio(
        "100,000 empty jobs queued by one thread, to a locked deque", 0.1,
        [&] {
            for (u32 i = 0; i < cNumJobs; ++i)
                plain.AddJob(&DoNothing, nullptr, nullptr);
            plain.Wait();
        },
        [&] {
            frames.RunFrames(1, [](KZJobQueue& queue) {
                const KZArray<void*> arguments(cNumJobs);
                queue.AddJobs(&DoNothing, arguments, nullptr);
            });
        });

    constexpr u32 cNumFrames = 2000;
    bench::Ratio(
        "a frame's barrier, to a round trip between two threads", 3, [] { RunRoundTrips(cNumFrames); },
        [&] {
            frames.RunFrames(cNumFrames, [](KZJobQueue& queue) {
                queue.AddJobToThread(cUpdateThreadType, &DoNothing, nullptr, nullptr);
                queue.AddJobToThread(cRenderThreadType, &DoNothing, nullptr, nullptr);
            });
        });
}
