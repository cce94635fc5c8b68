#pragma once

// Objects and messages without a program around them. A test stands in the Update job.

#include "engine/core/kzframejob.h"
#include "engine/core/kzobjectmanager.h"
#include "engine/messages/kzmessagemanager.h"
#include "engine/threads/kzjobqueue.h"

#include <gtest/gtest.h>

class World : public testing::Test {
protected:
    World() {
        KZClassTypes::Create();
        gpObjectManager = new KZObjectManager;
        gpMessageManager = new KZMessageManager;
        gpObjectManager->RegisterMessageTarget(gpMessageManager, cMessageManagerHandle);
        gpObjectManager->RegisterMessageTarget(gpObjectManager, cObjectManagerHandle);
    }
    ~World() override {
        gpObjectManager->Shutdown();
        gpMessageManager->Shutdown();
        delete gpObjectManager;
        gpObjectManager = nullptr;
        delete gpMessageManager;
        gpMessageManager = nullptr;
        KZClassTypes::Destroy();
    }

    static void EndFrame() {
        KZFrameJobScope scope(KZFrameJob::EndFrame);
        gpObjectManager->ProcessDeleteList(false);
        gpObjectManager->ProcessPendingComponentAdds();
    }

private:
    KZFrameJobScope mScope{KZFrameJob::Update};
};
