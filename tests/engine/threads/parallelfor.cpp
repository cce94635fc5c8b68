/*
 * Checks that parallel updates and loops give the same result however many threads share the work.
 * One test runs a seeded world of walkers and watchers for 20 frames, first with one job thread
 * and then with eight, and compares what a recorder heard. Walkers move in the first async phase,
 * watchers read them in the second and post the positions, and the recorder handles the posts. The
 * other test nests two loops and checks the order of the work they put off until after the join.
 */
#include "engine/threads/kzparallelfor.h"

#include "engine/core/kzgameobject.h"
#include "engine/math/kzrandom.h"
#include "engine/messages/kzpost.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "tests/engine/plainworld.h"

#include <gtest/gtest.h>

#include <numeric>

namespace {

// Moves at random in the first phase.
struct Walker : KZGameObject {
    // Draws from the walker's own generator, so the numbers do not depend on which thread gets to
    // which walker first.
    void AsyncUpdate(f32 /*deltaTime*/) override { mPosition += mRandom.NextBelowOrEqual(100); }

    // Seeded in creation order, so gpRandom has to be set before the first walker is created.
    KZRandom mRandom{gpRandom->Next()};
    u32 mPosition = 0;
};

// Reads a walker in the second phase, and posts what it saw.
struct Watcher : KZGameObject {
    KZAsyncPhase GetAsyncPhase() const override { return KZAsyncPhase::Second; }
    void AsyncUpdate(f32 /*deltaTime*/) override {
        EXPECT_EQ(gFrameJob, KZFrameJob::None);
        KZPost<MessageType::MobWave>(GetHandle(), cSubscribers, mWalker->mPosition);
    }

    const Walker* mWalker = nullptr;
};

struct Recorder : KZMessageTarget {
    void RegisterMessages() override { Subscribe(MessageType::MobWave); }
    void HandleMessage(KZMessage* message) override {
        if (const u32* position = KZRead<MessageType::MobWave>(message)) {
            EXPECT_EQ(gFrameJob, KZFrameJob::Update);
            // The draw from the shared generator ties each value to its place in the handling
            // order, so messages that change places also change the numbers.
            mHeard.push_back(*position + gpRandom->NextBelowOrEqual(9));
        }
    }

    std::vector<u32> mHeard;
};

constexpr u32 cNumPairs = 1000;
constexpr u32 cNumFrames = 20;

std::vector<u32> Simulate(u32 numThreads) {
    gpCommandLineArgs->Initialize(KZFormat("-numjobthreads %u", numThreads).GetUtf8Ptr());
    PlainWorld world;
    KZRandom random(7);
    gpRandom = &random;
    auto* recorder = KZCreate<Recorder>();
    for (u32 i = 0; i < cNumPairs; ++i) {
        auto* watcher = KZCreate<Watcher>(); // before its walker, so that only the phases put them in order
        watcher->mWalker = KZCreate<Walker>();
    }

    struct Frames {
        u32 mCount = 0;
        std::binary_semaphore mDone{0};
    } frames;
    KZJobQueue queue;
    gpJobQueue = &queue;
    queue.StartThreads();
    queue.Start(
        [](void* argument, void*) {
            const auto update = [](void*, void*) {
                const KZFrameJobScope scope(KZFrameJob::Update);
                gpObjectManager->UpdateGameObjects(0.03f);
            };
            auto* state = static_cast<Frames*>(argument);
            // Calls 1 to 20 add one update each, call 21 wakes the waiting test and later calls do
            // neither, so the binary semaphore is released just once.
            if (++state->mCount <= cNumFrames)
                gpJobQueue->AddJobToThread(cUpdateThreadType, update, nullptr, nullptr);
            else if (state->mCount == cNumFrames + 1)
                state->mDone.release();
        },
        &frames, nullptr);
    frames.mDone.acquire();
    // The queue stops before the globals are cleared, because the jobs use gpJobQueue and the
    // handlers draw from gpRandom.
    queue.Stop();
    gpJobQueue = nullptr;
    gpRandom = nullptr;
    gpObjectManager->AddToDeleteList(recorder);
    return recorder->mHeard;
}

TEST(ParallelFor, GivesTheSameGameOnOneThreadAndOnEight) {
    const std::vector<u32> serial = Simulate(1);
    // One message for each watcher and frame makes 20000, so two empty lists cannot pass as equal.
    EXPECT_EQ(serial.size(), cNumPairs * cNumFrames);
    EXPECT_EQ(Simulate(8), serial);
    gpCommandLineArgs->Initialize("");
}

TEST(ParallelFor, KeepsTheOrderOfOutboxesInNestedLoops) {
    std::vector<u32> order;
    KZParallelFor(70, [&](u32 outer) {
        KZParallelFor(130, [&](u32 inner) {
            // The index is captured by value because the call runs after this iteration is over.
            // Outer 2 with inner 5 gives 265, its place in a serial run.
            KZRunAfterJoin([&order, index = outer * 130 + inner] { order.push_back(index); });
        });
        // The inner loop has returned here, yet its calls still wait for the outer join.
        EXPECT_TRUE(order.empty());
    });
    std::vector<u32> expected(70 * 130);
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(order, expected);
}

} // namespace
