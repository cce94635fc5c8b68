/*
 * Checks how placements of 3D objects follow a parent, how objects pass through a stream in the
 * present and in older forms, and what becomes of effects started by another job. The fixture owns
 * one stream of 4096 bytes. Its Serialize() rewinds that stream first, so a write and the read
 * after it cover the same bytes, and the position afterwards tells how many were used.
 */
#include "engine/core/kzgameobject3d.h"
#include "engine/fileio/kzserialize.h"
#include "engine/fileio/kzstream.h"
#include "engine/graphics/particleeffects/kzparticleeffectdata.h"
#include "tests/engine/world.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

class Places : public World {
protected:
    Places() { mStream.AllocateBuffer(4096); }

    static KZGameObject3D* Make(const KZVector3& position, const KZVector3& forward = KZVector3::cUnitY) {
        auto* object = KZCreate<KZGameObject3D>();
        // Forward is +Y and up is +Z unless a test says otherwise, which makes +X the right-hand
        // side.
        object->GetWorldPlacement().SetOrientation(forward, KZVector3::cUnitZ);
        object->SetPosition(position);
        return object;
    }
    static void ExpectNear(const KZVector3& a, const KZVector3& b) {
        EXPECT_LT((a - b).Length(), 1e-4f) << a.x << " " << a.y << " " << a.z;
    }
    bool Serialize(KZGameObject3D* object, bool isWriting) {
        KZSerializeContext context;
        mStream.SetPosition(0);
        return object->Serialize(&context, &mStream, isWriting);
    }

    KZStream mStream;
};

TEST_F(Places, FollowTheParentAndBack) {
    KZGameObject3D* parent = Make({10, 0, 0}, KZVector3::cUnitX); // turned to the right
    parent->GetWorldPlacement().mScale = {2, 2, 2};
    // The scale was written straight into the field; this carries it into the matrix from which
    // the child's placement is computed.
    parent->GetWorldPlacement().UpdateMatrix();
    KZGameObject3D* child = Make({1, 2, 3}, {0.6f, 0.8f, 0});
    // A copy, because the child's own placement is overwritten below.
    const KZPlacement before = child->GetWorldPlacement();

    child->AttachToParent(parent, -1, true);
    child->UpdateLocalPlacementFromWorldPlacement();
    // Moves the child away, so that the old position can only come back from the local placement.
    child->SetPosition({});
    child->UpdateWorldPlacementFromLocalPlacement();
    ExpectNear(child->GetWorldPlacement().mPosition, before.mPosition);
    ExpectNear(child->GetWorldPlacement().mForward, before.mForward);

    // The parent's matrix is the left factor.
    child->GetLocalPlacement() = KZPlacement();
    child->GetLocalPlacement().mPosition = {0, 1, 0};
    child->GetLocalPlacement().UpdateMatrix();
    child->UpdateWorldPlacementFromLocalPlacement();
    // The local offset is neither turned nor scaled by the parent: (10, 0, 0) + (0, 1, 0) = (10,
    // 1, 0). With the factors swapped, the parent's turn and its scale of 2 would give (12, 0, 0).
    ExpectNear(child->GetWorldPlacement().mPosition, {10, 1, 0});

    child->AttachToParent(nullptr);
    child->UpdateWorldPlacementFromLocalPlacement();
    // Without a parent the local placement is the world placement.
    ExpectNear(child->GetWorldPlacement().mPosition, {0, 1, 0});
    EXPECT_TRUE(parent->GetChildren().empty());
}

TEST_F(Places, AreStoredWithTheirParent) {
    KZClassTypes::InstallFactories<KZGameObject3D>();
    KZGameObject3D* object = Make({1, 2, 3});
    object->AttachToParent(Make({4, 5, 6}));
    object->SetVelocity({7, 8, 9});
    object->mPlayerId = 2;
    EXPECT_TRUE(Serialize(object, true));
    const u64 size = mStream.GetPosition();

    KZGameObject3D* copy = Make({});
    EXPECT_TRUE(Serialize(copy, false));
    // Reading must use up exactly the bytes that writing produced.
    EXPECT_EQ(mStream.GetPosition(), size);
    ExpectNear(copy->GetWorldPlacement().mPosition, {1, 2, 3});
    ExpectNear(copy->GetVelocity(), {7, 8, 9});
    EXPECT_EQ(copy->mPlayerId, 2u);
    ASSERT_NE(copy->GetParent(), nullptr);
    // Reading makes a new parent, whose only child is the copy, instead of joining the parent of
    // the original.
    EXPECT_NE(copy->GetParent(), object->GetParent());
    ExpectNear(copy->GetParent()->GetWorldPlacement().mPosition, {4, 5, 6});
    EXPECT_EQ(copy->GetParent()->GetChildren().size(), 1u);
}

TEST_F(Places, AreReadFromOlderForms) {
    // Builds a stored object by hand, since the engine writes only the present form. Two
    // placements, bone, flag, parent and velocity make up one place; the numbers that follow
    // depend on the version.
    const auto write = [&](u32 version, f32 firstX = 1000) {
        KZSerializeContext context;
        mStream.SetPosition(0);
        const auto writePlace = [&](f32 x) {
            KZPlacement placement;
            placement.mPosition = {x, 1000, 0};
            i32 bone = -1;
            bool flag = false;
            u64 noParent = 0;
            KZVector3 velocity;
            placement.Serialize(&context, &mStream, true);
            placement.Serialize(&context, &mStream, true);
            KZSerialize(&context, &mStream, true, &bone);
            KZSerialize(&context, &mStream, true, &flag);
            KZSerialize(&context, &mStream, true, &noParent);
            KZSerialize(&context, &mStream, true, &velocity);
        };
        // Version 0 has no number in front. It starts with a whole place at firstX instead, and
        // the second place, at 2000, is the one that counts.
        if (version)
            KZSerialize(&context, &mStream, true, &version);
        else
            writePlace(firstX);
        writePlace(2000);
        u32 more[] = {5, 6, 0}; // permissions, player, no children
        // How many of the numbers above each version stores: permissions from 2 on, the player
        // from 3 on, the number of children in 4 alone.
        const u32 counts[] = {0, 0, 1, 2, 3, 2};
        // The version is tested first, because 7 would index past the end of counts.
        for (u32 i = 0; version < 6 && i < counts[version]; ++i)
            KZSerialize(&context, &mStream, true, &more[i]);
        // A marker behind the object, which shows whether the reader took too much or too little.
        u32 end = 0x12345678;
        KZSerialize(&context, &mStream, true, &end);
    };
    for (u32 version = 0; version <= 5; ++version) {
        write(version);
        KZGameObject3D* object = Make({});
        EXPECT_TRUE(Serialize(object, false)) << version;
        EXPECT_EQ(object->GetWorldPlacement().mPosition.x, 2000) << version;
        // Fields that a version lacks keep their defaults, -1 and 0.
        EXPECT_EQ(object->mPlayerPermissions, version >= 2 ? 5 : -1) << version;
        EXPECT_EQ(object->mPlayerId, version >= 3 ? 6u : 0u) << version;
        u32 end = 0;
        EXPECT_TRUE(mStream.ReadU32(&end)); // what follows is left alone
        EXPECT_EQ(end, 0x12345678u) << version;
    }
    write(0, 0); // which looks like a version
    KZGameObject3D* object = Make({});
    EXPECT_TRUE(Serialize(object, false));
    EXPECT_EQ(object->GetWorldPlacement().mPosition.x, 2000);

    write(7);
    object = Make({});
    EXPECT_THAT(ReportsOf([&] { Serialize(object, false); }), HasSubstr("Unexpected version"));
    // A refused version leaves the object where it was.
    EXPECT_EQ(object->GetWorldPlacement().mPosition.x, 0);
}

// An effect that another job starts waits for the object's next update. If the object dies first, so does the effect.
TEST_F(Places, TakeEffectsOfOtherJobsWithThem) {
    KZParticleEffectData effect;
    KZGameObject3D* object = Make({});
    KZGameObject3D* dying = Make({});
    const u32 before = gpObjectManager->GetNumLiveObjects();
    {
        // Makes the two calls below look as if they came from another job, so the effects are put
        // aside and not started.
        const KZFrameJobScope scope(KZFrameJob::None);
        object->PlayEffectOnBone(&effect, 0, false, {});
        dying->PlayEffectOnBone(&effect, 0, false, {});
    }
    // Has to drop the waiting effect too, not just those already attached.
    object->RemoveAttachedEffects(false);
    gpObjectManager->AddToDeleteList(dying);
    EndFrame();
    EndFrame();
    // One less than before is the dying object itself, so neither effect has been left alive.
    EXPECT_EQ(gpObjectManager->GetNumLiveObjects(), before - 1);
}

} // namespace
