#pragma once

// Says which of the frame's two jobs is running on the calling thread. Many engine functions may be called
// from only one of them.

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

// Put this at the start of a function that only the Update job may call. The function continues even if the
// check fails.
#define KZ_ASSERT_IN_UPDATE_JOB(name) \
    KZ_ASSERT(gFrameJob == KZFrameJob::Update, "%s can only be called from within the Update job", name)
