/*
 * Checks that a KZAssetReference holds one reference for as long as it points at an asset, however
 * often it is told to find or request it. The test keeps a request of its own until the end, so a
 * count of 1 means that no reference object holds the icon any more.
 */
#include "tests/engine/assets/assetworld.h"

#include "engine/assets/kzassetreference.h"
#include "engine/assets/kzdataassets.h"

#include <gtest/gtest.h>

namespace {

TEST(AssetReference, CountsOnceForEachHolder) {
    AssetWorld world;
    world.Add("icon.bytes", "icon", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    world.Start();
    KZAsset* icon = nullptr;
    world.InUpdate([&] { icon = AssetWorld::Request("icon.bytes"); });
    ASSERT_TRUE(world.WaitUntil([&] { return icon->IsLoaded(); }));

    world.InUpdate([&] {
        KZAssetReference<KZBinaryDataAsset> reference;
        reference.Find("icon.bytes");
        EXPECT_EQ(reference.Get(), icon);
        // Finding the same asset again must not add to the count: one is the test's request, one
        // the reference.
        reference.Find("icon.bytes");
        EXPECT_EQ(icon->GetRefCount(), 2);
        {
            KZAssetReference<KZBinaryDataAsset> copy = reference;
            EXPECT_EQ(icon->GetRefCount(), 3);
            // Assigning to itself must not drop the hold. The *& keeps compilers from warning
            // about it.
            copy = *&copy;
            EXPECT_EQ(icon->GetRefCount(), 3);
        }
        KZAssetReference<KZXmlAsset> wrongClass;
        wrongClass.Find("icon.bytes");
        EXPECT_FALSE(wrongClass);
        // The copy has given up its hold on leaving the block, and the wrong class never took one.
        EXPECT_EQ(icon->GetRefCount(), 2);
        KZAssetReference<KZAsset> requested;
        requested.Request("icon.bytes");
        requested.Request("icon.bytes");
        EXPECT_EQ(icon->GetRefCount(), 3);
        requested.Release();
        // A search that finds nothing still lets go of the asset held before.
        reference.Find("unknown");
        EXPECT_FALSE(reference);
        EXPECT_EQ(icon->GetRefCount(), 1);
        gpAssetManager->ReleaseAsset(icon->GetRadId());
    });
}

} // namespace
