#include "engine/threads/kzjobqueue.h"

#include "engine/utilities/kzcommandlineargs.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <latch>
#include <thread>

namespace {

using testing::HasSubstr;

// Every test runs with one job thread and with more than the machine may have.
class JobQueue : public testing::TestWithParam<const char*> {
protected:
    JobQueue() { gpCommandLineArgs->SetValue(KZOption::NumJobThreads, GetParam()); }
    ~JobQueue() override { gpCommandLineArgs->SetValue(KZOption::NumJobThreads, "0"); }
};
INSTANTIATE_TEST_SUITE_P(Threads, JobQueue, testing::Values("1", "9"));

// Frames whose jobs queue more jobs, while a thread of the test's own interrupts them with outside work. None of them
// locks what it shares with End Frame, so the thread sanitizer reports any that runs beside it.
struct Game {
    static constexpr u32 cNumFrames = 20;
    static constexpr u32 cJobsPerFrame = 20'000;

    KZJobQueue mQueue;
    u32 mFrame = 0;
    u32 mOutsideWorks = 0;
    bool mIsInEndFrame = false;
    std::atomic<u32> mNumRun = 0;
    std::atomic<u32> mNumWrong = 0;
    std::atomic<bool> mIsOver = false;

    void Check(bool condition) { mNumWrong += !condition; }

    static void EndFrame(void* self, void*) {
        Game& game = *static_cast<Game*>(self);
        game.mIsInEndFrame = true;
        game.Check(KZJobQueue::GetCurrentThreadIndex() == 0);
        game.Check(KZJobQueue::GetCurrentJob()->mFunction == &EndFrame);
        game.Check(game.mNumRun == game.mFrame * cJobsPerFrame);
        // On a busy machine the outside thread may begin late.
        if (game.mFrame >= cNumFrames && game.mOutsideWorks > 0) {
            game.mIsOver = true;
            game.mIsOver.notify_one();
        } else {
            ++game.mFrame;
            game.mQueue.AddJobToThread(cUpdateThreadType, &Update, &game, nullptr);
            game.mQueue.AddJobToThread(cRenderThreadType, &CountRun, &game,
                                       reinterpret_cast<void*>(u64{game.mFrame}));
        }
        game.mIsInEndFrame = false;
    }

    static void Update(void* self, void*) {
        Game& game = *static_cast<Game*>(self);
        void* frame = reinterpret_cast<void*>(u64{game.mFrame});
        KZArray<void*> games(cJobsPerFrame / 2 - 1, &game);
        game.mQueue.AddJobs(&CountRun, games, frame);
        for (u32 i = 0; i < cJobsPerFrame / 4; ++i)
            game.mQueue.AddJob(&QueueOneMore, &game, frame);
    }
    static void QueueOneMore(void* self, void* frame) {
        static_cast<Game*>(self)->mQueue.AddJob(&CountRun, self, frame);
        CountRun(self, frame);
    }
    static void CountRun(void* self, void* frame) {
        Game& game = *static_cast<Game*>(self);
        game.Check(!game.mIsInEndFrame && game.mFrame == reinterpret_cast<u64>(frame));
        ++game.mNumRun;
    }
};

TEST_P(JobQueue, EndFrameRunsAloneAfterAllJobs) {
    Game game;
    game.mQueue.StartThreads();
    game.mQueue.Start(&Game::EndFrame, &game, nullptr);
    std::thread outside([&] {
        while (game.mQueue.BeginOutsideWork()) {
            game.Check(!game.mIsInEndFrame);
            ++game.mOutsideWorks;
            game.mQueue.EndOutsideWork();
            std::this_thread::yield();
        }
    });
    game.mIsOver.wait(false);
    game.mQueue.Stop();
    outside.join();
    EXPECT_EQ(game.mNumRun, game.mFrame * Game::cJobsPerFrame);
    EXPECT_EQ(game.mNumWrong, 0u);
}

TEST_P(JobQueue, RunsOnAThreadAsLongAsThereAreThreads) {
    KZJobQueue queue;
    queue.StartThreads();
    const i32 threads = static_cast<i32>(KZJobQueue::GetNumJobThreads());
    const auto check = [&] {
        for (u32 type = 0; type < 8; ++type) {
            i32 index = -1;
            queue.RunOnThreadType(
                type, [](void* out, void*) { *static_cast<i32*>(out) = KZJobQueue::GetCurrentThreadIndex(); },
                &index, nullptr, true);
            EXPECT_EQ(index, static_cast<i32>(type) % threads);
        }
    };
    check();
    queue.Start([](void*, void*) {}, nullptr, nullptr);
    check();
    // On the thread itself it runs at once; queued, it would wait for itself.
    queue.RunOnThreadType(
        1,
        [](void* self, void*) {
            static_cast<KZJobQueue*>(self)->RunOnThreadType(
                1, [](void*, void*) {}, nullptr, nullptr, true);
        },
        &queue, nullptr, true);
    queue.Stop();
    check();
    EXPECT_EQ(KZJobQueue::GetCurrentThreadIndex(), -1);
    EXPECT_EQ(KZJobQueue::GetCurrentJob(), nullptr);
}

// A chain of jobs, each of which queues the next: alternately for any thread and for one.
void CountDown(void* queue, void* countdown) {
    u32& left = *static_cast<u32*>(countdown);
    if (--left == 0)
        return;
    if (left % 2)
        static_cast<KZJobQueue*>(queue)->AddJob(&CountDown, queue, countdown);
    else
        static_cast<KZJobQueue*>(queue)->AddJobToThread(left % 8, &CountDown, queue, countdown);
}

TEST_P(JobQueue, StopsOnceEverythingHasRun) {
    u32 early = 1, left = 10'000, refused = 1;
    KZJobQueue queue;
    queue.StartThreads();
    EXPECT_THAT(ReportsOf([&] { queue.AddJob(&CountDown, &queue, &refused); }),
                HasSubstr("while not running"));
    queue.AddJobToThread(3, &CountDown, &queue, &early);
    queue.Start([](void*, void*) {}, nullptr, nullptr);
    queue.AddJob(&CountDown, &queue, &left);
    queue.Stop();
    EXPECT_EQ(early, 0u);
    EXPECT_EQ(left, 0u);
    EXPECT_FALSE(queue.BeginOutsideWork());
    EXPECT_THAT(ReportsOf([&] {
                    queue.AddJob(&CountDown, &queue, &refused);
                    queue.AddJobToThread(0, &CountDown, &queue, &refused);
                }),
                testing::AllOf(HasSubstr("while not running"), HasSubstr("after we have stopped")));
    EXPECT_EQ(refused, 1u);
}

// As many jobs as there are threads, which wait for each other: a job left in the list of a busy thread would
// hang them.
struct Meeting {
    static constexpr u32 cNumThreads = 4;
    KZJobQueue* const mQueue;
    std::latch mAll{cNumThreads};
    std::latch mEnd{cNumThreads + 1}; // the test waits too

    explicit Meeting(KZJobQueue* queue) : mQueue(queue) {}

    static void Attend(void* self, void*) {
        static_cast<Meeting*>(self)->mAll.arrive_and_wait();
        static_cast<Meeting*>(self)->mEnd.count_down();
    }
    static void Call(void* self, void*) {
        for (u32 i = 1; i < cNumThreads; ++i)
            static_cast<Meeting*>(self)->mQueue->AddJob(&Attend, self, nullptr);
        Attend(self, nullptr);
    }
};

TEST(JobQueueThreads, BusyOnesLeaveTheirJobsToOthers) {
    gpCommandLineArgs->SetValue(KZOption::NumJobThreads, "4");
    KZJobQueue queue;
    queue.StartThreads();
    queue.Start([](void*, void*) {}, nullptr, nullptr);
    std::deque<Meeting> meetings; // a job may still use its meeting when the next one begins
    for (u32 round = 0; round < 300; ++round) {
        Meeting& meeting = meetings.emplace_back(&queue);
        queue.AddJobToThread(round % Meeting::cNumThreads, &Meeting::Call, &meeting, nullptr);
        meeting.mEnd.arrive_and_wait();
    }
    queue.Stop();
    gpCommandLineArgs->SetValue(KZOption::NumJobThreads, "0");
}

} // namespace
