/*
 * Checks how packs, loose files and mods supply the bytes of an asset. A test writes its packs and
 * loose files, starts an AssetWorld with the options in question and asks Load for the bytes that
 * won. The tests of mods mount the mods folder only after the start, through MountMods, which
 * returns the errors logged meanwhile. Where a test needs damage, it spoils the written files
 * before the world starts.
 */
#include "tests/engine/assets/assetworld.h"
#include "tests/engine/assets/packwriter.h"

#include "engine/assets/kzdataassets.h"
#include "engine/assets/kzpackfileasset.h"
#include "engine/messages/kzpost.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

constexpr u64 cOldTime = 100000000000000000; // older than any file that the test writes
constexpr u64 cNewTime = 200000000000000000; // newer than all of them

// Loads the asset and returns its bytes, or "failed" or "unknown".
std::string Load(AssetWorld* world, const char* name) {
    // The request holds a reference until the release below, so the pointer stays valid over the
    // frames of waiting.
    KZAsset* asset = nullptr;
    world->InUpdate([&] { asset = AssetWorld::Request(name); });
    if (!asset)
        return "unknown";
    // A failure has to end the wait as well, or a damaged asset would be waited for in vain.
    EXPECT_TRUE(
        world->WaitUntil([&] { return asset->IsLoaded() || asset->GetState() == KZAssetState::Failed; }));
    std::string text = "failed";
    world->InUpdate([&] {
        const auto* data = KZCheckedCast<KZBinaryDataAsset>(asset);
        if (asset->IsLoaded())
            text.assign(reinterpret_cast<const char*>(data->GetData()), data->GetStreamSize());
        // A failed asset has been requested too, so it is released just like a loaded one.
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    });
    return text;
}

// Returns the errors in the log.
std::vector<std::string> MountMods(AssetWorld* world) {
    std::vector<std::string> errors;
    world->InUpdate([&] {
        // The listener writes to the local vector, so it has to be removed before this function
        // returns. It covers the mounting alone; errors from the start or from later loads are not
        // collected.
        gpLog->AddListener(
            "test", [&](KZLogCategory, KZLogLevel, const char* text) { errors.emplace_back(text); },
            KZLogLevel::Error);
        gpAssetManager->MountPackFiles("mods\\", true);
        gpLog->RemoveListener("test");
    });
    return errors;
}

TEST(Packs, OptionsChooseBetweenPackAndLooseFile) {
    // In the first three rows the time speaks for the side that loses, which shows that only
    // -preferlatestfiles looks at it.
    const struct {
        const char* options;
        u64 packTime;
        const char* expected;
    } cases[] = {
        {"", cNewTime, "loose"},
        {"-preferpackfiles", cOldTime, "packed"},
        {"-preferpackfiles -preferlocalfiles", cNewTime, "loose"},
        {"-preferlatestfiles", cNewTime, "packed"},
        {"-preferlatestfiles", cOldTime, "loose"},
    };
    for (const auto& c : cases) {
        AssetWorld world;
        world.WriteDatabase();
        // The first entry is stored in 6 bytes and has a size of 6, so it is not compressed; the
        // second is, and unpacks to 11 bytes. The second has no loose file, so it must come from
        // the pack under every option.
        WritePack("data",
                  {{"both", "packed", 6, c.packTime}, {"packed", Compress("only packed"), 11, c.packTime}});
        // The loose file of an asset bears the asset's name with "bin" added.
        WriteFile("bothbin", "loose");
        world.Start(c.options);
        EXPECT_EQ(Load(&world, "both"), c.expected) << c.options;
        EXPECT_EQ(Load(&world, "packed"), "only packed") << c.options;
    }
}

TEST(Packs, AModIsAnnouncedUnlessItIsDamaged) {
    AssetWorld world;
    world.Add("known", "loose", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    for (const char* folder : {"mods", "mods/good", "mods/cut", "mods/lost", "mods/torn", "mods/unmapped"})
        std::filesystem::create_directory(folder);
    WritePack("mods/good/data", {{"new", "from a mod", 10, cNewTime}, {"known", "replaced", 8, cNewTime}});
    const auto damaged = {"cut", "lost", "torn", "unmapped"};
    for (const char* name : damaged)
        WritePack(std::string("mods/") + name + "/data", {{name, "text", 4, cNewTime}});
    // 0001 holds the contents and 0000 the map. Two mods lose part or all of the former, the other
    // two part or all of the latter.
    std::filesystem::resize_file("mods/cut/data0001.kzz", 23);
    std::filesystem::remove("mods/lost/data0001.kzz");
    std::filesystem::resize_file("mods/torn/data0000.kzz", 30);
    std::filesystem::remove("mods/unmapped/data0000.kzz");
    world.Start("-preferpackfiles");

    struct Listener : KZMessageTarget {
        void HandleMessage(KZMessage* message) override {
            if (const auto* added = KZRead<MessageType::AssetAdded>(message))
                mAdded.emplace_back(std::get<KZString>(*added).GetView());
        }
        std::vector<std::string> mAdded;
    };
    Listener* listener = nullptr;
    KZAsset* known = nullptr;
    world.InUpdate([&] {
        listener = KZCreate<Listener>();
        listener->Subscribe(MessageType::AssetAdded);
        // Requested before the mods are mounted, so that the asset is in use when a mod replaces
        // it.
        known = AssetWorld::Request("known");
    });
    ASSERT_TRUE(world.WaitUntil([&] { return known->IsLoaded(); }));
    const std::vector<std::string> errors = MountMods(&world);
    EXPECT_EQ(Load(&world, "new"), "from a mod");
    for (const char* name : damaged) {
        // A damaged mod adds none of its names. A pack that is found at the start is treated
        // differently: if only its contents are damaged, its names stay known and fail on loading,
        // as DamageFailsTheAssetsAlone shows.
        world.InUpdate([&] { EXPECT_EQ(gpAssetManager->FindAssetId(name), cNoRadId) << name; });
        EXPECT_THAT(errors, testing::Contains(testing::HasSubstr(name)));
    }
    const auto isReplaced = [&] {
        const auto* data = static_cast<KZBinaryDataAsset*>(known);
        // The size tells the contents apart: "loose" has 5 bytes and "replaced" has 8.
        return known->IsLoaded() && data->GetStreamSize() == 8;
    };
    EXPECT_TRUE(world.WaitUntil(isReplaced)) << "an asset in use is read again";
    world.InUpdate([&] {
        // Only the name that the database did not have is announced; "known" was there before the
        // mod.
        EXPECT_EQ(listener->mAdded, std::vector<std::string>{"new"});
        known->Release();
        gpObjectManager->AddToDeleteList(listener);
    });
}

TEST(Packs, TwoModsWithOneFileAreBothNamed) {
    AssetWorld world;
    world.Add("of_the_game", "loose", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    for (const char* mod : {"mods/one", "mods/two"}) {
        std::filesystem::create_directories(mod);
        // The crab is in both mods, while the second entry is named after the mod's own path and
        // so clashes with nothing.
        WritePack(std::string(mod) + "/data", {{"crab", "crab", 4, cNewTime}, {mod, "own", 3, cNewTime}});
    }
    std::filesystem::create_directories("mods/other");
    // Replacing a file of the game is not a clash, so this mod adds nothing to the one error
    // expected below.
    WritePack("mods/other/data", {{"of_the_game", "new", 3, cNewTime}});
    world.Start();
    const std::vector<std::string> errors = MountMods(&world);
    ASSERT_EQ(errors.size(), 1u);
    for (const char* name : {"one", "two", "both have the file crab"})
        EXPECT_THAT(errors[0], testing::HasSubstr(name));
}

TEST(Packs, TellVersionsOfAModByTheirContents) {
    std::string gameVersion = "1";
    // Each call builds a new world with the game version of the moment, because gameVersion is
    // captured by reference. The texts "good" and "best" are equally long, so between those calls
    // only the contents of the tower differ, not its size.
    const auto getVersion = [&](const char* text, u64 time, const char* asset = "mission") {
        AssetWorld world;
        world.Add("of_the_game", "loose", KZBinaryDataAsset::cTypeHash);
        world.WriteDatabase(gameVersion);
        std::filesystem::create_directories("mods/one");
        WritePack("mods/one/data",
                  {{"mission", "same", 4, time}, {"tower", text, 4, time}, {"of_the_game", "new", 3, time}});
        world.Start();
        MountMods(&world);
        std::string version;
        world.InUpdate([&] { version = gpAssetManager->GetMatchVersion(asset).GetView(); });
        return version;
    };
    const std::string version = getVersion("good", cOldTime);
    EXPECT_EQ(getVersion("good", cNewTime), version) << "Somebody else has packed it.";
    // The mission is the same in both; a changed tower in the same mod is enough for another
    // version.
    EXPECT_NE(getVersion("best", cOldTime), version);
    // An asset of the game keeps the game's version even if a mod replaces its file.
    EXPECT_EQ(getVersion("good", cOldTime, "of_the_game"), "1");
    gameVersion = "2"; // The mod's missions use its towers, too.
    EXPECT_NE(getVersion("good", cOldTime), version);
}

TEST(Packs, DamageFailsTheAssetsAlone) {
    const ExpectedAssertions expected;
    AssetWorld world;
    world.Add("loose", "loose", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    // The first entry unpacks to 4 bytes where 5 are promised. The second stores 5 bytes for a
    // size of 50, so it is taken for compressed data, which it is not. The third shares their pack
    // and must load all the same.
    WritePack("short", {{"short", Compress("text"), 5, cOldTime},
                        {"noise", "noise", 50, cOldTime},
                        {"fine", "fine", 4, cOldTime}});
    WritePack("tampered", {{"tampered", "text", 4, cOldTime}});
    WriteFile("tampered0001.kzz", std::string(24, 'x'));
    WritePack("missing", {{"missing", "text", 4, cOldTime}});
    std::filesystem::remove("missing0001.kzz");
    WritePack("map", {{"map", "text", 4, cOldTime}});
    std::filesystem::resize_file("map0000.kzz", 30);
    world.Start();
    EXPECT_EQ(Load(&world, "short"), "failed");
    EXPECT_EQ(Load(&world, "noise"), "failed");
    EXPECT_EQ(Load(&world, "fine"), "fine");
    EXPECT_EQ(Load(&world, "tampered"), "failed");
    EXPECT_EQ(Load(&world, "missing"), "failed");
    // Without a readable map the name is never added, so the request itself finds nothing. The
    // assets that failed above were known and failed only on loading.
    EXPECT_EQ(Load(&world, "map"), "unknown");
    EXPECT_EQ(Load(&world, "loose"), "loose");
}

} // namespace
