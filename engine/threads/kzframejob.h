#pragma once

// Which of the frame's two jobs runs on the calling thread. Much of the engine belongs to one of them.

#include "engine/utilities/kztypes.h"

enum class KZFrameJob : u8 { None, Update, EndFrame };

inline thread_local KZFrameJob gFrameJob = KZFrameJob::None;

class KZFrameJobScope {
public:
    explicit KZFrameJobScope(KZFrameJob job) : mPrevious(gFrameJob) { gFrameJob = job; }
    ~KZFrameJobScope() { gFrameJob = mPrevious; }
    KZFrameJobScope(const KZFrameJobScope&) = delete;
    KZFrameJobScope& operator=(const KZFrameJobScope&) = delete;

private:
    KZFrameJob mPrevious;
};

// For the first line of an operation that belongs to the Update job. It goes on in any case.
#define KZ_ASSERT_IN_UPDATE_JOB(name) \
    KZ_ASSERT(gFrameJob == KZFrameJob::Update, "%s can only be called from within the Update job", name)
