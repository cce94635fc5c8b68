/*
 * Creates the global object and message managers in the constructor and takes them down in the
 * destructor, so two of these must not exist at once. The class types come before the managers and
 * go after them.
 */
#pragma once

// Objects and messages without a program around them. The test counts as the Update job.

#include "engine/core/app/kzengineclasses.h"
#include "engine/threads/kzframejob.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzmessagemanager.h"
#include "engine/threads/kzjobqueue.h"

class PlainWorld {
public:
    PlainWorld() {
        InstallEngineFactories();
        KZClassTypes::Create();
        gpObjectManager = new KZObjectManager;
        gpMessageManager = new KZMessageManager;
        gpObjectManager->RegisterMessageTarget(gpMessageManager, cMessageManagerHandle);
        gpObjectManager->RegisterMessageTarget(gpObjectManager, cObjectManagerHandle);
    }
    ~PlainWorld() {
        gpObjectManager->FixedUpdateGameObjects(0.0f); // which registers the new ones
        gpObjectManager->DeleteAllGameObjects();
        gpObjectManager->Shutdown();
        gpMessageManager->Shutdown();
        delete gpObjectManager;
        gpObjectManager = nullptr;
        delete gpMessageManager;
        gpMessageManager = nullptr;
        KZClassTypes::Destroy();
    }

    static void EndFrame() {
        // Takes the place of the Update job for this call, which deletes before it adds pending
        // components.
        KZFrameJobScope scope(KZFrameJob::EndFrame);
        gpObjectManager->ProcessDeleteList(false);
        gpObjectManager->ProcessPendingComponentAdds();
    }

private:
    // A member is built before the constructor's body and destroyed after the destructor's, so
    // both run as Update.
    KZFrameJobScope mScope{KZFrameJob::Update};
};
