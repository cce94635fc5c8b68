#include "engine/graphics/kzdrawable.h"

#include "engine/core/kzgamemanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/threads/kzjobqueue.h"

bool KZDrawable::Submit() {
    const Setup setup = mSetup;
    KZ_ASSERT(setup != Setup::NotDescribed,
              "All drawable descriptions MUST be supplied before Submit for render is called.");
    return mIsEnabled && setup == Setup::Ready &&
           (!gpGraphicsManager || gpGraphicsManager->IsDrawingEnabled());
}

void KZDrawable::QueueRenderThreadInitialize() {
    mSetup = Setup::Pending;
    if (gpGraphicsDevice && gpGraphicsDevice->IsReady()) {
        ThreadRenderThreadInitialize();
        return;
    }
    const auto initialize = [](void* drawable, void*) {
        if (!gpGraphicsManager->IsShutDown())
            static_cast<KZDrawable*>(drawable)->ThreadRenderThreadInitialize();
    };
    gpJobQueue->AddJobToThread(cRenderThreadType, initialize, this, nullptr);
}

void KZDrawable::ThreadRenderThreadInitialize() {
    KZ_ASSERT(mSetup == Setup::Pending,
              "ThreadRenderThreadInitialize should only be called once!  Did you remember to set the "
              "description before rendering?");
    mSetup = Setup::Ready;
}
