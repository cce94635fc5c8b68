#include "engine/threads/kzparallelfor.h"

#include "engine/threads/kzframejob.h"
#include "engine/utilities/kzcriticalsection.h"

#include <algorithm>
#include <utility>

namespace {

using Outbox = KZArray<std::function<void()>>;

thread_local Outbox* tOutbox = nullptr;

// A run of slices that one thread begins with. Loops over the same objects give each thread the same share, so the
// objects stay in that thread's cache. Fetching them from another core can take longer than the work itself.
struct alignas(64) Share {
    std::atomic<u32> mNext = 0;
    u32 mEnd = 0;
};

// Shared by the caller and its helper jobs. A helper may start long after the caller has returned; it then
// finds no slice left and touches nothing but the counters. The last one to leave deletes the loop.
struct Loop {
    const std::function<void(u32, u32)>* mFunction;
    Outbox* mOutboxes;
    u32 mCount;
    u32 mSliceSize;
    u32 mNumSlices;
    KZArray<Share> mShares;
    std::atomic<u32> mNumUsers;
    std::atomic<u32> mNumFinished = 0;

    // A thread that has finished its share helps with those of the others.
    void RunSlices() {
        const KZFrameJobScope scope(KZFrameJob::None);
        Outbox* const outer = tOutbox;
        const auto own = static_cast<u32>(KZJobQueue::GetCurrentThreadIndex());
        u32 numRun = 0;
        for (u32 i = 0; i < mShares.size(); ++i) {
            Share& share = mShares[(own + i) % mShares.size()];
            for (u32 slice; share.mNext < share.mEnd && (slice = share.mNext++) < share.mEnd; ++numRun) {
                tOutbox = &mOutboxes[slice];
                (*mFunction)(slice * mSliceSize, std::min((slice + 1) * mSliceSize, mCount));
            }
        }
        tOutbox = outer;
        if (numRun > 0 && (mNumFinished += numRun) == mNumSlices)
            mNumFinished.notify_one();
    }

    void WaitForSlices() {
        // The last slices end within microseconds, which is less than it costs to sleep and wake.
        constexpr u32 cNumSpins = 4000;
        for (u32 i = 0; i < cNumSpins && mNumFinished != mNumSlices; ++i)
            KZPauseProcessor();
        for (u32 finished = mNumFinished; finished != mNumSlices; finished = mNumFinished)
            mNumFinished.wait(finished);
    }

    void Leave() {
        if (--mNumUsers == 0)
            delete this;
    }
};

u32 GetNumHelpers(u32 numSlices) {
    const bool canQueue = gpJobQueue && gpJobQueue->IsRunning() && KZJobQueue::GetCurrentJob();
    return canQueue ? std::min(numSlices, gpJobQueue->GetNumThreads()) - 1 : 0;
}

} // namespace

void KZParallelForJob(void* loop, void* /*unused*/) {
    static_cast<Loop*>(loop)->RunSlices();
    static_cast<Loop*>(loop)->Leave();
}

void KZParallelForSlices(size_t count, u32 sliceSize, const std::function<void(u32, u32)>& function,
                         KZJobFunction job) {
    if (count == 0)
        return;
    const u32 numSlices = static_cast<u32>((count + sliceSize - 1) / sliceSize);
    const u32 numHelpers = GetNumHelpers(numSlices);
    KZArray<Outbox> outboxes(numSlices);
    const u32 numThreads = numHelpers + 1;
    Loop* loop = new Loop{&function, outboxes.data(), static_cast<u32>(count),
                          sliceSize, numSlices,       KZArray<Share>(numThreads),
                          numThreads};
    for (u32 i = 0; i < numThreads; ++i) {
        loop->mShares[i].mNext = static_cast<u32>(u64{numSlices} * i / numThreads);
        loop->mShares[i].mEnd = static_cast<u32>(u64{numSlices} * (i + 1) / numThreads);
    }
    if (numHelpers > 0)
        gpJobQueue->AddJobs(job, KZArray<void*>(numHelpers, loop), nullptr);
    loop->RunSlices();
    loop->WaitForSlices();
    loop->Leave();

    for (Outbox& outbox : outboxes) {
        for (std::function<void()>& deferred : outbox)
            KZRunAfterJoin(std::move(deferred)); // into the outer slice's outbox if loops are nested
    }
}

bool KZIsInParallelSlice() {
    return tOutbox != nullptr;
}

void KZRunAfterJoin(std::function<void()> function) {
    if (tOutbox)
        tOutbox->push_back(std::move(function));
    else
        function();
}
