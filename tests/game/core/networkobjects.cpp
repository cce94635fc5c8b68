/*
 * Checks how a MobNetworkObject sends its fields through a stream and how a copy takes them over.
 * Set marks a changed field in mDirtyMask, a partial snapshot writes the marked fields and clears
 * the mask, and the reader's owner hears in SetUpOnce which fields arrived.
 */
#include "engine/fileio/kzstream.h"
#include "engine/messages/kzmessagetarget.h"
#include "game/core/descriptions/networkobjects.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

struct Owner : KZMessageTarget {
    void SetUpOnce(u32 changed) override { mHeard.push_back(changed); }
    std::vector<u32> mHeard;
};

TEST(NetworkObjects, SnapshotsBringWhatChanged) {
    Owner sender, receiver;
    MobNetworkObject mob, copy;
    mob.SetOwner(&sender);
    copy.SetOwner(&receiver);

    mob.Set(mob.mHealthScale, 1.0f); // no change
    mob.Set(mob.mTargetHousingName, "north");
    mob.Set(mob.mMobName, "crawler");
    // 0x10 stands for mMobName and 0x02 for mTargetHousingName.
    EXPECT_EQ(mob.mDirtyMask, 0x12);

    KZStream stream;
    stream.AllocateBuffer(10240);
    mob.SerializeSnapshot(KZSnapshotKind::Partial, &stream, true);
    // Nine bytes come first, then each string as a length of 4 bytes and its characters: 9 + 9 +
    // 11 = 29.
    EXPECT_EQ(stream.GetPosition(), 4 + 1 + 4 + (4 + 5) + (4 + 7));
    EXPECT_EQ(mob.mDirtyMask, 0);
    // The reader asks for the other kind here and below, yet its owner hears the mask of what was
    // written. The stream decides the kind, not the argument.
    copy.SerializeSnapshot(KZSnapshotKind::Full, &stream, false);
    EXPECT_EQ(copy.mTargetHousingName, "north");
    EXPECT_EQ(copy.mMobName, "crawler");

    // Assigned without Set, so nothing is marked. A full snapshot must bring it anyway.
    mob.mHealthScale = 3;
    mob.SerializeSnapshot(KZSnapshotKind::Full, &stream, true);
    copy.SerializeSnapshot(KZSnapshotKind::Partial, &stream, false);
    EXPECT_EQ(copy.mHealthScale, 3);
    EXPECT_THAT(receiver.mHeard, ElementsAre(0x12, 0xFFFFFFFF));

    // Of a damaged one the owner hears what came through, and nothing of a skipped one.
    const ExpectedAssertions expected;
    receiver.mHeard.clear();
    KZStream damaged;
    mob.Set(mob.mAtCorePickup, true);
    mob.Set(mob.mSpawnEventName, "wave");
    mob.SerializeSnapshot(KZSnapshotKind::Partial, &stream, true);
    // One byte short, which cuts off the last field. Only the one before it arrives, as 0x1.
    damaged.AttachBuffer(stream.GetBuffer(), stream.GetPosition() - 1);
    copy.SerializeSnapshot(KZSnapshotKind::Partial, &damaged, false);
    mob.SerializeSnapshot(KZSnapshotKind::Full, &stream, true);
    stream.GetBuffer()[8] = 9; // the version
    copy.SerializeSnapshot(KZSnapshotKind::Full, &stream, false);
    EXPECT_THAT(receiver.mHeard, ElementsAre(0x1));
}

TEST(NetworkObjects, ChangesThatCannotBeSentStayMarked) {
    const ExpectedAssertions expected;
    Owner owner;
    MobNetworkObject mob;
    mob.SetOwner(&owner);
    mob.Set(mob.mMobName, "a name that does not fit");
    KZStream stream;
    // Too small: the name alone has 24 characters.
    stream.AllocateBuffer(16);
    mob.SerializeSnapshot(KZSnapshotKind::Partial, &stream, true);
    EXPECT_EQ(mob.mDirtyMask, 0x10);
}

} // namespace
