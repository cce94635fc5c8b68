/*
 * Checks how the asset manager reads its database of names, and how lookups and changed
 * dependencies act on it afterwards. A test writes the database first, through AssetWorld or as
 * raw bytes, and then starts the world, because the file is read at the start. Requests, lookups
 * and releases are then made inside InUpdate.
 */
#include "tests/engine/assets/assetworld.h"

#include "engine/assets/kzdataassets.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

// Returns a database of one entry, in either byte order.
std::string MakeDatabase(u32 version, u32 count, bool swapped) {
    // Only one entry is written whatever `count` says, so a caller can make the header promise
    // more than follows. The swap reaches the numbers alone; the name keeps its bytes, and the
    // digest is made last, over the bytes as they will lie in the file.
    std::string bytes;
    const auto append = [&](u32 value) { Append(&bytes, swapped ? __builtin_bswap32(value) : value); };
    append(version);
    append(count);
    append(6);
    bytes += "a/b.xy";
    append(KZBinaryDataAsset::cTypeHash);
    append(1);
    append(0);
    AppendDigest(&bytes);
    return bytes;
}

TEST(AssetDatabase, FindsByNameAndExtension) {
    AssetWorld world;
    // Ids follow the order of adding, from 0, so b/x.TEX is 1 and the name that is added at the
    // end becomes 4.
    for (const char* name : {"a/x.tex", "b/x.TEX", "b/y.tower", "plain"})
        world.Add(name, "", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    world.Start();
    world.InUpdate([] {
        EXPECT_EQ(gpAssetManager->FindAssetId("b/x.TEX"), 1u);
        // This fails for the case of its letters, which the search by extension below ignores.
        // Names come back with backslashes even if they were added with slashes.
        EXPECT_EQ(gpAssetManager->FindAssetId("b\\x.tex"), cNoRadId);
        EXPECT_EQ(gpAssetManager->FindAssetId("x.TEX"), cNoRadId);
        KZArray<KZString> names;
        gpAssetManager->GetAssetNamesByExtension("Tex", &names);
        EXPECT_THAT(names, ElementsAre(KZString("a\\x.tex"), KZString("b\\x.TEX")));
        names.clear();
        gpAssetManager->GetAssetNamesByExtension("tex", &names, "b\\");
        EXPECT_THAT(names, ElementsAre(KZString("b\\x.TEX")));
        names.clear();
        gpAssetManager->GetAllAssetNames("b\\*", &names);
        EXPECT_EQ(names.size(), 2u);

        // A request for an unknown name adds it if it names the class too.
        KZAsset* added = gpAssetManager->RequestAsset("new.tex", nullptr, 0, KZXmlAsset::ClassType());
        ASSERT_TRUE(added);
        EXPECT_EQ(gpAssetManager->FindAssetId("new.tex"), 4u);
        gpAssetManager->ReleaseAsset(4);
    });
}

TEST(AssetDatabase, OnlySoundFilesAreRead) {
    const ExpectedAssertions expected;
    std::string tampered = MakeDatabase(1, 1, false);
    // Changes one bit of the digest, so the entry itself is intact but no longer matches.
    tampered.back() ^= 1;
    const struct {
        const char* what;
        std::string file;
        u32 numEntries;
        bool isSound;
    } cases[] = {
        {"as it should be", MakeDatabase(1, 1, false), 1, true},
        {"the other byte order", MakeDatabase(1, 1, true), 1, true},
        {"another version", MakeDatabase(2, 1, false), 0, false},
        {"too many entries", MakeDatabase(1, KZAssetManager::cMaxNumRADEntries, false), 0, false},
        {"fewer entries than it says", MakeDatabase(1, 2, false), 1, false},
        {"another digest", tampered, 0, false},
        {"nothing", "", 0, false},
    };
    for (const auto& c : cases) {
        AssetWorld world;
        WriteFile("rad.radbin", c.file);
        world.Start();
        EXPECT_EQ(gpAssetManager->GetNumRadEntries(), c.numEntries) << c.what;
        // A file that ends early keeps the entry that could be read, yet still asks to quit: a
        // count of 2 with one entry written gives 1 entry and an unsound file.
        EXPECT_EQ(gpGameManager->IsQuitRequested(), !c.isSound) << c.what;
    }
}

// The editing tool changes the dependencies of an asset that is in use.
TEST(AssetDatabase, DependenciesMayChange) {
    AssetWorld world;
    for (const char* name : {"old", "main"})
        world.Add(name, name, KZBinaryDataAsset::cTypeHash,
                  name[0] == 'm' ? std::vector<u32>{0} : std::vector<u32>{});
    world.WriteDatabase();
    world.Start();
    world.InUpdate([] {
        KZAsset* main = AssetWorld::Request("main");
        KZAsset* old = AssetWorld::Request("old");
        // One reference is the request above, the other belongs to main, which depends on old.
        EXPECT_EQ(old->GetRefCount(), 2);
        // The database does not know the name "new" yet; the update adds it. Main is in use, so
        // its reference moves from the old dependency to the new one at once.
        gpAssetManager->UpdateRadEntry("main", 0, {"new"}, {KZBinaryDataAsset::cTypeHash}, false, nullptr);
        EXPECT_EQ(old->GetRefCount(), 1);
        KZAsset* added = AssetWorld::Request("new");
        EXPECT_EQ(added->GetRefCount(), 2);
        // This is the last reference to main, so main gives up its dependency, and only the
        // request for "new" is left.
        gpAssetManager->ReleaseAsset(main->GetRadId());
        EXPECT_EQ(added->GetRefCount(), 1);
        gpAssetManager->ReleaseAsset(old->GetRadId());
        gpAssetManager->ReleaseAsset(added->GetRadId());
    });
}

} // namespace
