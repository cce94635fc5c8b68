/*
 * Checks the way of an asset from the request through loading, failure and reload to its
 * unloading. TestLoader requires assets and records the answers it gets; the tests compare these
 * with the reference counts and with the bytes that GetText returns. Requests and releases are
 * made inside InUpdate or in jobs started there, and the tests wait for the outcome between such
 * calls. A request that is granted has to be matched by a release, and an asset goes away within a
 * few frames of its last one.
 */
#include "tests/engine/assets/assetworld.h"

#include "engine/assets/kzdataassets.h"
#include "engine/assets/kzpackfileasset.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <random>
#include <zlib.h>

using testing::ElementsAre;

namespace {

// The loader drops its own hold on an asset once it has finished loading, but the request made by
// Require remains, so the test has to release whatever is in mAssets.
class TestLoader : public KZAssetLoader {
public:
    void Require(const char* name) {
        mAssets.push_back(AddRequiredAsset(name, 0, nullptr, KZAllocationCategory::Default, false));
    }
    void OnAssetLoaded(KZAsset* asset, bool success) override {
        mAnswers.push_back(std::string(asset->GetFileName().GetView()) + (success ? " ok" : " failed"));
    }
    void OnLoadComplete() override {
        ++mNumCompletions;
        // Taken out before use, so that the next completion does not require it again. Requiring
        // an asset from in here makes the loader wait once more and complete a second time.
        if (const char* more = std::exchange(mMore, nullptr))
            Require(more);
    }

    std::vector<KZAsset*> mAssets;
    std::vector<std::string> mAnswers;
    u32 mNumCompletions = 0;
    const char* mMore = nullptr;
};

std::string GetText(KZAsset* asset) {
    const auto* data = KZCheckedCast<KZBinaryDataAsset>(asset);
    return {reinterpret_cast<const char*>(data->GetData()), data->GetStreamSize()};
}

TEST(AssetPipeline, LoadsWithDependenciesAndUnloads) {
    AssetWorld world;
    world.Add("icon.bytes", "icon", KZBinaryDataAsset::cTypeHash);
    // Ids follow the order of adding, so the {0} makes the screen depend on the icon.
    world.Add("screen.bytes", "screen", KZBinaryDataAsset::cTypeHash, {0});
    world.Add("later.bytes", "later", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    world.Start();

    TestLoader loader;
    loader.mMore = "later.bytes";
    KZAsset* screen = nullptr;
    world.InUpdate([&] {
        loader.Require("screen.bytes");
        screen = loader.mAssets[0];
        EXPECT_EQ(AssetWorld::Request("screen.bytes"), screen);
        EXPECT_EQ(screen->GetRefCount(), 3); // two requests and the loader's own
        EXPECT_FALSE(loader.IsLoaded());
    });
    ASSERT_TRUE(world.WaitUntil([&] { return loader.IsLoaded(); }));
    // The icon is not among the answers: a loader hears of what it required itself, not of the
    // dependencies.
    EXPECT_THAT(loader.mAnswers, ElementsAre("screen.bytes ok", "later.bytes ok"));
    EXPECT_EQ(loader.mNumCompletions, 2u);

    world.InUpdate([&] {
        EXPECT_EQ(GetText(screen), "screen");
        KZBinaryDataAsset* icon = nullptr;
        // A successful GetLoadedAsset takes a reference, which makes two with the one that the
        // screen holds.
        ASSERT_TRUE(gpAssetManager->GetLoadedAsset("icon.bytes", &icon, true));
        EXPECT_EQ(icon->GetRefCount(), 2);
        KZXmlAsset* wrongClass = nullptr;
        // A class that does not fit yields no asset and takes no reference.
        EXPECT_FALSE(gpAssetManager->GetLoadedAsset("icon.bytes", &wrongClass, true));
        EXPECT_EQ(icon->GetRefCount(), 2);

        // An asset that is released and requested again in the same frame must get its dependency back.
        gpAssetManager->ReleaseAsset(icon->GetRadId());
        // The loader has dropped its own hold by now, so the second of these releases is the last
        // one. It gives up the reference to the icon at once, although the screen itself can still
        // be fetched in this frame.
        gpAssetManager->ReleaseAsset(screen->GetRadId());
        gpAssetManager->ReleaseAsset(screen->GetRadId());
        EXPECT_EQ(icon->GetRefCount(), 0);
        KZAsset* again = nullptr;
        EXPECT_TRUE(gpAssetManager->GetLoadedAsset("screen.bytes", &again, true));
        EXPECT_EQ(icon->GetRefCount(), 1);
    });
    // Long enough for an unload that is left over from the releases to show, if fetching the
    // screen again had not stopped it.
    world.WaitFrames(2);
    world.InUpdate([&] {
        EXPECT_EQ(GetText(screen), "screen");
        gpAssetManager->ReleaseAsset(screen->GetRadId());
        gpAssetManager->ReleaseAsset(loader.mAssets[1]->GetRadId());
    });
    world.WaitFrames(2);
    world.InUpdate([&] {
        KZAsset* gone = nullptr;
        EXPECT_FALSE(gpAssetManager->GetLoadedAsset("screen.bytes", &gone, false));
        // The screen held the last reference to the icon, so both are gone.
        EXPECT_FALSE(gpAssetManager->GetLoadedAsset("icon.bytes", &gone, false));
    });
}

TEST(AssetPipeline, FailuresReachTheLoader) {
    const ExpectedAssertions expected;
    AssetWorld world;
    world.Add("missing.bytes", "", KZBinaryDataAsset::cTypeHash);
    // Its own file is there; it is to fail because of asset 0.
    world.Add("needsmissing.bytes", "x", KZBinaryDataAsset::cTypeHash, {0});
    world.Add("damaged.record", "no record", KZSerializedDataAsset::cTypeHash);
    // No object can be made for this hash. A direct request therefore returns null, while an asset
    // that depends on it can be requested and then fails.
    world.Add("noclass.bytes", "x", 0x12345678);
    world.Add("needsnoclass.bytes", "x", KZBinaryDataAsset::cTypeHash, {3});
    world.Add("manifest.xml", "<open>", KZXmlAsset::cTypeHash); // must not end the program
    world.WriteDatabase();
    // The entry stays in the database while its file is gone.
    std::filesystem::remove("missing.bytesbin");
    world.Start();

    TestLoader loader;
    world.InUpdate([&] {
        for (const char* name :
             {"needsmissing.bytes", "damaged.record", "needsnoclass.bytes", "manifest.xml"})
            loader.Require(name);
        EXPECT_EQ(AssetWorld::Request("unknown.bytes"), nullptr);
        EXPECT_EQ(AssetWorld::Request("noclass.bytes"), nullptr);
    });
    ASSERT_TRUE(world.WaitUntil([&] { return loader.IsLoaded(); }));
    // The answers may arrive in any order. A failure is an answer like any other, so the loader
    // still completes, and does so once.
    EXPECT_THAT(loader.mAnswers,
                testing::UnorderedElementsAre("needsmissing.bytes failed", "damaged.record failed",
                                              "needsnoclass.bytes failed", "manifest.xml ok"));
    EXPECT_EQ(loader.mNumCompletions, 1u);
    world.InUpdate([&] {
        // Failed assets are still held by their requests and have to be released, too.
        for (KZAsset* asset : loader.mAssets)
            gpAssetManager->ReleaseAsset(asset->GetRadId());
    });
}

TEST(AssetPipeline, ReloadsInPlace) {
    AssetWorld world;
    world.Add("a.bytes", "old", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    world.Start();
    KZAsset* asset = nullptr;
    world.InUpdate([&] { asset = AssetWorld::Request("a.bytes"); });
    ASSERT_TRUE(world.WaitUntil([&] { return asset->IsLoaded(); }));

    const auto reload = [&](KZAssetState expected) {
        world.InUpdate([&] { EXPECT_TRUE(gpAssetManager->RequestReload("a.bytes")); });
        // Without this frame the wait below could be met by the state from before the reload: the
        // first call expects Loaded of an asset that is loaded already.
        world.WaitFrames(1);
        EXPECT_TRUE(world.WaitUntil([&] { return asset->GetState() == expected; }));
    };
    WriteFile("a.bytesbin", "new");
    reload(KZAssetState::Loaded);
    // The asset is filled again rather than replaced, so the pointer from the first request serves
    // throughout the test.
    world.InUpdate([&] { EXPECT_EQ(GetText(asset), "new"); });

    // A file that is gone for a moment must not keep the asset from coming back.
    std::filesystem::remove("a.bytesbin");
    reload(KZAssetState::Failed);
    world.InUpdate([&] {
        KZAsset* held = nullptr;
        ASSERT_TRUE(gpAssetManager->GetLoadedAsset("a.bytes", &held, true))
            << "until the reload has succeeded";
        // The failed reload has left the last good contents in place.
        EXPECT_EQ(GetText(held), "new");
        gpAssetManager->ReleaseAsset(held->GetRadId());
    });
    WriteFile("a.bytesbin", "newer");
    reload(KZAssetState::Loaded);
    world.InUpdate([&] {
        EXPECT_EQ(GetText(asset), "newer");
        EXPECT_FALSE(gpAssetManager->RequestReload("unknown.bytes"));
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    });
}

// Requests, reloads and releases from many jobs at once must leave nothing behind.
TEST(AssetPipeline, RandomRequestsFromAllJobs) {
    constexpr u32 cNumAssets = 1000;
    AssetWorld world;
    for (u32 i = 0; i < cNumAssets; ++i) {
        // Both dependencies have smaller ids, so there are no cycles, but there are chains and
        // repeats: 5 depends on 2 and 1, and 1 depends on 0 twice. Multiples of 3 have none.
        const std::vector<u32> dependencies = i % 3 ? std::vector<u32>{i / 2, i / 3} : std::vector<u32>{};
        world.Add(std::to_string(i) + ".bytes", std::string(i, 'x'), KZBinaryDataAsset::cTypeHash,
                  dependencies);
    }
    world.WriteDatabase();
    world.Start();

    const auto job = [](void* seed, void*) {
        // The seed travels as the value of the pointer, which is never followed. The seeds run
        // from 1 to 320, a different one for each job.
        std::minstd_rand random(static_cast<u32>(reinterpret_cast<std::uintptr_t>(seed)));
        std::vector<u32> held;
        for (u32 i = 0; i < 50; ++i) {
            const u32 id = static_cast<u32>(random()) % cNumAssets;
            gpAssetManager->RequestAssetById(id, nullptr, 0, KZAllocationCategory::Default, false);
            // An id can be in the list several times, once for each reference that has to be given
            // back.
            held.push_back(id);
            if (random() % 4 == 0)
                gpAssetManager->RequestReload(KZFormat("%u.bytes", id));
            KZAsset* asset = nullptr;
            // If the asset happens to be loaded, this takes one more reference, which goes into
            // the same list.
            if (gpAssetManager->GetLoadedAsset(KZFormat("%u.bytes", static_cast<u32>(random()) % cNumAssets),
                                               &asset, false))
                held.push_back(asset->GetRadId());
        }
        for (const u32 id : held)
            gpAssetManager->ReleaseAsset(id);
    };
    for (std::uintptr_t frame = 0; frame < 40; ++frame) {
        world.InUpdate([&] {
            for (std::uintptr_t i = 1; i <= 8; ++i)
                gpJobQueue->AddJob(job, reinterpret_cast<void*>(frame * 8 + i), nullptr);
        });
    }
    // Gives the last jobs and unloads time to finish before the counts are looked at.
    world.WaitFrames(3);
    world.InUpdate([] {
        KZArray<KZString> names;
        gpAssetManager->GetAllAssetNames("*", &names);
        EXPECT_EQ(names.size(), 1000u);
        for (const KZString& name : names) {
            KZAsset* asset = AssetWorld::Request(name.GetUtf8Ptr());
            // The request just made is the only one, so a reference left behind by a job or by a
            // dependency would show as a higher count.
            EXPECT_EQ(asset->GetRefCount(), 1) << name.GetUtf8Ptr();
            gpAssetManager->ReleaseAsset(asset->GetRadId());
        }
    });
}

TEST(AssetPipeline, CyclesFailAndOutsideNamesAreRefused) {
    constexpr u32 cBytes = KZBinaryDataAsset::cTypeHash;
    AssetWorld world;
    // The ids are 0 and 1, so the two wait for each other.
    world.Add("hen.bytes", "", cBytes, {1});
    world.Add("egg.bytes", "", cBytes, {0});
    world.Add("nest.bytes", "nest", cBytes);
    world.WriteDatabase();
    world.Start();

    KZAsset *hen = nullptr, *nest = nullptr;
    world.InUpdate([&] {
        // Naming itself as a dependency must not make the nest wait for itself; it still loads
        // below.
        gpAssetManager->UpdateRadEntry("nest.bytes", cBytes, {"nest.bytes"}, {cBytes}, false, nullptr);
        // The length of 9 keeps the null character and what follows it in the last name, which
        // would otherwise end at "secret". The number of entries stays at 3 because none of these
        // names is taken.
        for (const KZString& name :
             {KZString("../secret"), KZString("/etc/secret"), KZString("secret\0.x", 9)})
            gpAssetManager->UpdateRadEntry(name, cBytes, {}, {}, false, nullptr);
        EXPECT_EQ(gpAssetManager->GetNumRadEntries(), 3u);
        hen = AssetWorld::Request("hen.bytes");
        nest = AssetWorld::Request("nest.bytes");
    });
    // The cycle has to end in a failure rather than in an endless wait.
    EXPECT_TRUE(world.WaitUntil([&] { return hen->GetState() == KZAssetState::Failed && nest->IsLoaded(); }));
    world.InUpdate([&] {
        hen->Release();
        nest->Release();
    });
}

// In the course of the rounds, the second request interrupts every stage of the first load.
TEST(AssetPipeline, LoadsWhatIsReleasedAndRequestedAgain) {
    AssetWorld world;
    world.Add("icon.bytes", "icon", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    world.Start();

    // Replaces the recording in TestLoader with a check: whenever one of these loaders is
    // answered, the load must have succeeded and the asset must be ready.
    struct Checker : TestLoader {
        void OnAssetLoaded(KZAsset* asset, bool success) override {
            EXPECT_TRUE(success && asset->IsLoaded());
        }
    };
    for (u32 round = 0; round < 200; ++round) {
        Checker first, second;
        world.InUpdate([&] { first.Require("icon.bytes"); });
        // Waits 0 to 3 frames, 50 rounds each, so that the release meets the first load at
        // different points.
        world.WaitFrames(round % 4);
        world.InUpdate([&] {
            // While it waits, a loader has a hold of its own besides the request, so releasing the
            // request alone would leave the asset in use.
            first.StopWaiting();
            first.mAssets[0]->Release();
        });
        world.InUpdate([&] { second.Require("icon.bytes"); });
        ASSERT_TRUE(world.WaitUntil([&] { return second.IsLoaded(); })) << round;
        world.InUpdate([&] { second.mAssets[0]->Release(); });
    }
}

} // namespace
