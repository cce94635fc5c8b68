#pragma once

// Runs a loop on all job threads, with a result that does not depend on their number:
//     KZParallelFor(towers.size(), [&](u32 index) { towers[index]->Aim(); });
//
// The loop is cut into slices. A slice writes only its own items and creates no game objects. Whatever else it
// wants done goes into its outbox, through KZRunAfterJoin; posted messages go there by themselves. When all
// slices have finished, the caller runs the outboxes in the order of the items.
//
// Slices count as neither the Update nor the End Frame job, even on the caller's thread. Without a running job
// queue the caller runs them all.

#include "engine/threads/kzjobqueue.h"

#include <cstddef>
#include <functional>

constexpr u32 cParallelSliceSize = 64;
// The slice size for items that take much less than a microsecond. A few hundred of them are not worth waking
// a thread.
constexpr u32 cLightWorkSliceSize = 512;

// The job in which another thread helps with a loop.
void KZParallelForJob(void* loop, void*);

// Calls the function for each slice, with its first index and one past its last. A loop that the job profiler
// should name passes a job function of its own, which only calls KZParallelForJob.
void KZParallelForSlices(size_t count, u32 sliceSize, const std::function<void(u32 first, u32 end)>& function,
                         KZJobFunction job = &KZParallelForJob);

// Choose a smaller slice for items that take much more than a few microseconds.
template <class Function>
void KZParallelFor(size_t count, Function&& function, u32 sliceSize = cParallelSliceSize) {
    KZParallelForSlices(count, sliceSize, [&function](u32 first, u32 end) {
        for (u32 index = first; index < end; ++index)
            function(index);
    });
}

bool KZIsInParallelSlice();

// In a slice, puts the function into the slice's outbox. Anywhere else, calls it at once.
void KZRunAfterJoin(std::function<void()> function);
