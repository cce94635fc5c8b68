/*
 * Checks safe pointers, which turn null when their target dies, the checked cast, which looks
 * closer as gArmorLevel rises, and the ring buffer. The pointer tests copy, move and reassign
 * pointers on one thread and on several, even while the target is being deleted. The buffer tests
 * look for lost or reordered values, first on one thread and then with four threads pushing while
 * the main one drains.
 */
#include "engine/utilities/kzcheckedcast.h"
#include "engine/utilities/kzringbuffer.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <thread>

namespace {

using testing::HasSubstr;

struct Base : KZSafePtrType {
    int mValue = 0;
};
struct Tower : Base {
    // The cast calls this from level 3 on, so a tower with a value of -1 is reported there and
    // passes at level 2.
    void Validate() const override { KZ_ASSERT(mValue >= 0, "Broken tower"); }
};
struct Mob : Base {};

TEST(SafePtr, ReadsNullOnceItsObjectIsDead) {
    KZArray<KZSafePtr<Base>> first, second;
    Tower* tower = new Tower;
    for (int i = 0; i < 100; ++i) { // both grow, and move what they hold
        // Growing moves the pointers to new addresses, and the tower's death must still reach all
        // of them.
        first.push_back(tower);
        second.push_back(first.front());
    }
    KZSafePtr<Tower> source = tower;
    KZSafePtr<Tower> moved = std::move(source);
    KZSafePtr<Base> copy = moved;
    EXPECT_TRUE(copy == tower && first.back() == second.back() && moved->mValue == 0);

    Tower twin = *tower; // nobody points at the copy
    KZSafePtr<Tower> toTwin = &twin;
    // Assignment copies the value but leaves the pointers to each object alone: toTwin stays on
    // twin, and deleting the tower does not clear it.
    twin = *tower;
    EXPECT_EQ(toTwin, &twin);
    delete tower;
    EXPECT_EQ(toTwin, &twin);
    EXPECT_TRUE(!moved && !copy);
    for (int i = 0; i < 100; ++i)
        ASSERT_TRUE(!first[i] && !second[i]);

    // Clears the pointers while the object lives on, and new ones may be set to it afterwards.
    twin.ReleaseSafePointers();
    EXPECT_EQ(toTwin, nullptr);
    toTwin = &twin;
    EXPECT_EQ(toTwin, &twin);
}

TEST(SafePtr, TakesAssignmentsFromManyThreads) {
    for (int round = 0; round < 50; ++round) {
        Mob* mobs[] = {new Mob, new Mob};
        std::vector<std::thread> threads;
        // Each thread has a pointer to itself, so what the threads share is the two mobs and their
        // record of who points at them.
        KZSafePtr<Mob> kept[4];
        for (int thread = 0; thread < 4; ++thread) {
            threads.emplace_back([&mobs, &pointer = kept[thread]] {
                for (int i = 0; i < 1000; ++i) {
                    KZSafePtr<Mob> copy = pointer;
                    pointer = mobs[i % 2];
                }
            });
        }
        for (std::thread& thread : threads)
            thread.join();
        delete mobs[0];
        // The last i is 999, which is odd, so each thread ends on mobs[1] and the death of mobs[0]
        // must not touch its pointer.
        EXPECT_EQ(kept[3], mobs[1]);
        delete mobs[1];
        EXPECT_EQ(kept[3], nullptr);
    }
}

TEST(CheckedCast, ChecksAsMuchAsTheLevelAsks) {
    Tower tower, broken;
    broken.mValue = -1;
    Mob mob;
    // Only the first element gets this value and the other seven are zero, so the cast has little
    // to recognize it by.
    u32 uninitialized[8] = {0xCDCDCDCD};
    // The broken tower and the mob each appear twice, at the last level that says nothing and at
    // the first that reports them.
    const struct {
        u32 mLevel;
        void* mpObject;
        const char* mReport;
    } cases[] = {
        {0, nullptr, ""},
        {1, nullptr, "NULL pointer!"},
        {2, reinterpret_cast<void*>(0xDDDDDDDDDDDDDDDD), "Freed memory!"},
        {2, uninitialized, "Uninitialized memory!"},
        {2, &broken, ""},
        {3, &broken, "Broken tower"},
        {3, &mob, ""},
        {4, &mob, "Invalid object!"},
    };
    for (const auto& test : cases) {
        gArmorLevel = test.mLevel;
        Base* object = static_cast<Base*>(test.mpObject);
        const std::string report = ReportsOf(
            [&] { EXPECT_EQ(KZCheckedCast<Tower>(object), object == &broken ? &broken : nullptr); });
        EXPECT_THAT(report, HasSubstr(test.mReport));
        EXPECT_EQ(report.empty(), !*test.mReport) << report;
        EXPECT_EQ(KZCheckedCast<Tower>(KZSafePtr<Base>(&tower)), &tower);
    }
    // The level is global, so it is put back for the tests that follow.
    gArmorLevel = 0;
}

TEST(RingBuffer, KeepsOrderThroughOverflow) {
    KZRingBuffer<int> ring;
    ring.Initialize(8);
    KZArray<int> drained;
    for (int round = 0; round < 3; ++round) {
        // With room for 8, the 20 pushes overflow and still succeed. A push with false is refused
        // instead, so 99 never turns up. Drain adds to the array, which makes 60 after three
        // rounds.
        for (int i = 0; i < 20; ++i)
            EXPECT_TRUE(ring.Push(i));
        EXPECT_TRUE(ring.IsOverflowed());
        EXPECT_FALSE(ring.Push(99, false));
        ring.Drain(&drained);
        EXPECT_FALSE(ring.IsOverflowed());
    }
    ASSERT_EQ(drained.size(), 60u);
    for (int i = 0; i < 60; ++i)
        EXPECT_EQ(drained[i], i % 20);
}

TEST(RingBuffer, LosesNothingBetweenThreads) {
    KZRingBuffer<int> ring;
    ring.Initialize(96);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&ring, thread] {
            // The value tells its thread and place: 12345 is number 2345 of thread 2.
            for (int i = 0; i < 5000; ++i)
                ring.Push(thread * 5000 + i);
        });
    }
    KZArray<int> drained;
    // Drains while the others push, and would not end if a value were lost.
    while (drained.size() < 20000)
        ring.Drain(&drained);
    for (std::thread& thread : threads)
        thread.join();
    int last[4] = {-1, -1, -1, -1};
    for (int value : drained) {
        // Values of one thread must come in order without gaps, while those of different threads
        // may mix. Starting from -1 makes 0 the first one expected.
        EXPECT_EQ(value % 5000, last[value / 5000] + 1);
        last[value / 5000] = value % 5000;
    }
}

TEST(SafePtr, CanBeCopiedWhileItsTargetDies) {
    for (u32 round = 0; round < 300; ++round) {
        auto* target = new KZSafePtrType;
        const KZSafePtr<KZSafePtrType> source = target;
        std::thread killer([target] { delete target; });
        std::vector<KZSafePtr<KZSafePtrType>> copies;
        // Ends once the source reads null or after 5000 copies, if the deletion is slow to come.
        while (source && copies.size() < 5000)
            copies.push_back(source);
        killer.join();
        // A copy made in the middle of the deletion must be null as well, for one that the target
        // missed would still point at freed memory.
        ASSERT_EQ(std::ranges::count(copies, nullptr, &KZSafePtr<KZSafePtrType>::Get), std::ssize(copies));
    }
}

} // namespace
