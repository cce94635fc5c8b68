/*
 * Checks how several classes of assets parse their bytes, and how the feature vector library, the
 * string lookup and the content packs use the results. The Make functions build files in the
 * engine's binary formats. A test either has such files loaded through an AssetWorld or hands the
 * bytes to Read, which runs an asset's Load without a file or a database entry. The last test
 * feeds input spoiled by Damage to the readers and asks only that they get through it.
 */
#include "tests/engine/assets/assetworld.h"

#include "engine/assets/featurevectorlibrary.h"
#include "engine/assets/kzdataassets.h"
#include "engine/assets/kzdlcmanager.h"
#include "engine/assets/kzfeaturevectorasset.h"
#include "engine/assets/kzstringtableasset.h"
#include "engine/fileio/kzfile.h"
#include "tests/engine/assets/packwriter.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <random>

using testing::ElementsAre;

namespace {

// Returns an asset that has read the bytes. `success` tells whether it accepted them.
template <class T>
KZSafePtr<T> Read(const std::string& bytes, bool* success = nullptr) {
    // The using declaration makes the member public here, so that the outcome of Load can be read
    // below.
    struct Asset : T {
        using T::mLoadSucceeded;
    };
    auto* asset = new Asset;
    gpObjectManager->RegisterObject(asset);
    KZStream* stream = KZStream::Create();
    stream->AllocateBuffer(bytes.size());
    stream->Write(bytes.data(), bytes.size());
    // Writing has moved the position to the end, where Load would find nothing to read.
    stream->SetPosition(0);
    asset->SetStream(stream);
    bool loadComplete = true;
    asset->Load(&loadComplete);
    // One call has to finish the load, as nothing here calls Load a second time.
    EXPECT_TRUE(loadComplete);
    if (success)
        *success = asset->mLoadSucceeded;
    gpObjectManager->AddToDeleteList(asset); // it lives until the end of the frame
    // The caller therefore has to be done with the asset within the same InUpdate.
    return asset;
}

std::string MakeStringTable(i64 sortKey,
                            std::vector<std::pair<u32, std::pair<std::string, std::string>>> texts) {
    std::string bytes;
    Append(&bytes, 1u);
    Append(&bytes, sortKey);
    Append(&bytes, static_cast<u32>(texts.size()));
    for (const auto& [language, text] : texts) {
        // Each text gets a block of its own, so a table can hold the same language and key twice.
        Append(&bytes, language);
        Append(&bytes, 1u);
        AppendText(&bytes, text.first);
        AppendText(&bytes, text.second);
    }
    return bytes;
}

std::string MakeFeatureVectors(u32 count) {
    std::string bytes;
    Append(&bytes, 1u);
    // The count is whatever the caller claims; one vector follows in any case.
    Append(&bytes, count);
    AppendText(&bytes, "AcidSpit");
    // The first value does not fit into a byte: SmallFormats expects 0x105 to be read as 5.
    for (const u32 value : {0x105u, 1u, 2u, 3u, 4u})
        Append(&bytes, value);
    return bytes;
}

TEST(AssetTypes, FeatureVectorsAreFoundByNameAndTheFirstOneStays) {
    const ExpectedAssertions expected;
    AssetWorld world;
    std::string other = MakeFeatureVectors(1);
    // The lowest byte of the last component, which turns from 4 into 9, so that the value found
    // below tells which of the two files was kept.
    other[other.size() - 4] = 9;
    world.Add("first.csv", MakeFeatureVectors(1), KZFeatureVectorAsset::cTypeHash);
    world.Add("other.csv", other, KZFeatureVectorAsset::cTypeHash);
    world.Add("plain.txt", "text", KZBinaryDataAsset::cTypeHash);
    world.WriteDatabase();
    world.Start();
    FeatureVectorLibrary* library = nullptr;
    world.InUpdate([&] {
        library = KZCreate<FeatureVectorLibrary>();
        // The plain text is of the wrong class, and the library has to finish loading in spite of
        // it.
        for (const char* name : {"plain.txt", "first.csv", "other.csv"}) {
            const KZAsset* asset = AssetWorld::Request(name); // from the test's own folder
            library->AddAsset(name);
            // The library has its own hold by now, so giving back the test's request does not take
            // the asset away.
            gpAssetManager->ReleaseAsset(asset->GetRadId());
        }
    });
    ASSERT_TRUE(world.WaitUntil([&] { return library->IsLoaded(); }));
    world.InUpdate([&] {
        // The files spell the name AcidSpit, so the case of the letters does not matter to the
        // search.
        const KZFeatureVector* vector = library->Find("acidspit");
        EXPECT_EQ(vector ? vector->mComponents[4] : 0, 4);
        library->Reset();
        EXPECT_EQ(library->Find("acidspit"), nullptr);
        gpObjectManager->AddToDeleteList(library);
    });
}

TEST(AssetTypes, StringTablesAreAskedInOrder) {
    const ExpectedAssertions expected;
    AssetWorld world;
    const auto add = [&](const char* name, const std::string& bytes) {
        world.Add(name, bytes, KZStringTableAsset::cTypeHash);
    };
    // The table with the smaller sort key is asked first, so "early" with -2 comes before "late"
    // with 5, although it is requested later. B is in "late" twice, where the first text counts,
    // and C is there only in language 3, which the lookup below does not use.
    add("late", MakeStringTable(
                    5, {{0, {"A", "late"}}, {0, {"B", "first"}}, {0, {"B", "second"}}, {3, {"C", "three"}}}));
    add("early", MakeStringTable(-2, {{0, {"A", "early"}}}));
    // With -9 this table would be asked before the others, but language 6 is not accepted, and
    // that fails the whole asset.
    add("damaged", MakeStringTable(-9, {{6, {"A", "no language"}}}));
    add("twin", MakeStringTable(-2, {{0, {"A", "twin"}}, {0, {"D", "D"}}}));
    world.WriteDatabase();
    world.Start();
    KZAsset* assets[3];
    world.InUpdate([&] {
        for (int i = 0; const char* name : {"late", "early", "damaged"})
            assets[i++] = AssetWorld::Request(name);
    });
    EXPECT_TRUE(world.WaitUntil([&] { return assets[0]->IsLoaded() && assets[1]->IsLoaded(); }));
    EXPECT_TRUE(world.WaitUntil([&] { return assets[2]->GetState() == KZAssetState::Failed; }));
    const auto get = [](const char* key) {
        KZString text;
        const bool found = gpGameManager->GetString(key, &text);
        // GetString fills in a text even when it finds none, so the mark is needed to tell the two
        // cases apart.
        return (found ? "" : "!") + std::string(text.GetView());
    };
    world.InUpdate([&] {
        EXPECT_EQ(get("A"), "early");
        EXPECT_EQ(get("B"), "first");
        EXPECT_EQ(get("C"), "!STRING NOT FOUND");
    });

    std::vector<std::string> reports;
    // Keeps only the messages about duplicates. The vector is local, so the listener is removed
    // again before the test ends.
    gpLog->AddListener("reports", [&](KZLogCategory, KZLogLevel, const char* text) {
        if (std::string_view(text).find("Duplicate") != std::string_view::npos)
            reports.push_back(text);
    });
    KZAsset* twin = nullptr;
    world.InUpdate([&] { twin = AssetWorld::Request("twin"); });
    EXPECT_TRUE(world.WaitUntil([&] { return twin->IsLoaded(); }));
    gpLog->RemoveListener("reports");
    // There is one report: D is in no other table, and A is compared with "early", whose text is
    // shown, not with "late".
    EXPECT_THAT(reports,
                ElementsAre(testing::HasSubstr("\"A\" in \"twin\".  The game shows that of \"early\"")));
    world.InUpdate([&] {
        // With equal sort keys, the table that was there first stays in front.
        EXPECT_EQ(get("A"), "early");
        gpAssetManager->ReleaseAsset(twin->GetRadId());
        gpAssetManager->ReleaseAsset(assets[1]->GetRadId());
    });
    world.WaitFrames(3);
    world.InUpdate([&] {
        // Once "early" and "twin" are unloaded, the next table in the order answers.
        EXPECT_EQ(get("A"), "late");
        gpAssetManager->ReleaseAsset(assets[0]->GetRadId());
        gpAssetManager->ReleaseAsset(assets[2]->GetRadId());
    });
}

TEST(AssetTypes, SmallFormats) {
    const ExpectedAssertions expected;
    AssetWorld world;
    world.WriteDatabase();
    world.Start();
    world.InUpdate([] {
        bool success = false;
        const auto vectors = Read<KZFeatureVectorAsset>(MakeFeatureVectors(1), &success);
        EXPECT_TRUE(success);
        EXPECT_TRUE(vectors->GetFeatureVectors()[0].mName == "acidspit");
        EXPECT_THAT(vectors->GetFeatureVectors()[0].mComponents, ElementsAre(5, 1, 2, 3, 4));
        const auto cut = Read<KZFeatureVectorAsset>(MakeFeatureVectors(0xFFFFFFFF), &success);
        EXPECT_FALSE(success);
        // The count claims 4294967295 vectors, but the bytes end after one. Reading stops at the
        // second, which is left in the list unfinished, so the claimed number is never made.
        EXPECT_EQ(cut->GetFeatureVectors().size(), 2u);

        const auto map = Read<KZMapFileAsset>(
            " 0001:00000010 Start 0x00401010 f i main.obj\n"
            " 0001:00000020 End 00401z20 f main.obj\r\n"
            " 0002:00000000 Data 00500000 main.obj\n");
        // The third line has no f and gives no symbol. In the second line the z spoils the
        // address, which becomes 0, but the symbol is kept. The i in the first line is not taken
        // for the object file.
        ASSERT_EQ(map->GetSymbols().size(), 2u);
        EXPECT_EQ(map->GetSymbols()[0].mAddress, 0x401010u);
        EXPECT_TRUE(map->GetSymbols()[0].mObjectFile == "main.obj");
        EXPECT_EQ(map->GetSymbols()[1].mAddress, 0u);

        // The length is passed because the bytes contain null characters: two numbers of 4 bytes,
        // the second being the length of the text, and the 4 letters.
        const auto tree = Read<KZBehaviorTreeAsset>(std::string("\0\0\0\1\0\0\0\4wait", 12), &success);
        EXPECT_TRUE(success) << "the other byte order";
        EXPECT_TRUE(tree->GetTreeText() == "wait");
    });
}

TEST(AssetTypes, ContentPacksBringTheirAssets) {
    AssetWorld world;
    // The empty second name must not replace the first one.
    const std::string dusk = "<Manifest id='dlc1'><Name>Dusk</Name><Name/></Manifest>";
    const std::string unknown = "<Manifest id='unknown'/>";
    world.Add("DLC/DLC1/manifest.xml", dusk, KZXmlAsset::cTypeHash);
    world.Add("DLC/Other/manifest.xml", unknown, KZXmlAsset::cTypeHash);
    world.WriteDatabase();
    // The manifests are in a pack as well as loose, and -preferpackfiles makes the packed copies
    // the ones that are read.
    WritePack("data", {{"DLC/DLC1/manifest.xml", dusk, static_cast<u32>(dusk.size()), 0},
                       {"DLC/Other/manifest.xml", unknown, static_cast<u32>(unknown.size()), 0}});
    // This asset is neither in the database nor in the pack above, so its name can only become
    // known once the manager has mounted the folder.
    WritePack("DLC/DLC1/data", {{"dusk.bytes", "dusk", 4, 0}});
    world.Start("-preferpackfiles");
    KZDLCManager packs;
    const KZManagerInitParams params;
    world.InUpdate([&] { packs.Initialize(&params); });
    EXPECT_TRUE(world.WaitUntil([&] { return packs.IsLoaded(); }));
    world.InUpdate([&] {
        ASSERT_EQ(packs.GetItems().size(), 2u);
        EXPECT_TRUE(packs.GetItems()[0].mName == "Dusk");
        EXPECT_TRUE(packs.GetItems()[0].mFolder == "DLC\\DLC1\\");
        // An id that the manager does not know still gives an item, but one without a folder.
        EXPECT_TRUE(packs.GetItems()[1].mFolder.IsEmpty());
        EXPECT_NE(gpAssetManager->FindAssetId("dusk.bytes"), cNoRadId);
        packs.Shutdown();
    });
    // The folders are saved for the next start as an ordinary record.
    KZStream settings;
    ASSERT_TRUE(settings.Open("dlcsettings.userbin", false));
    const std::string_view bytes(reinterpret_cast<const char*>(settings.GetBuffer()), settings.GetSize());
    // Nothing was written to this folder, so the record names it whether or not a content pack is
    // there.
    EXPECT_NE(bytes.find("DLC\\DLC2\\"), std::string::npos);
}

// Returns the bytes with some of them changed, cut off or repeated.
std::string Damage(std::string bytes, std::minstd_rand* random) {
    // The bound must not be 0, so the loop below ends as soon as no bytes are left, which a cut at
    // position 0 brings about.
    const auto draw = [&](size_t below) { return static_cast<size_t>((*random)()) % below; };
    for (size_t i = draw(3) + 1; i > 0 && !bytes.empty(); --i) {
        const size_t at = draw(bytes.size());
        switch (draw(4)) {
            case 0:
                bytes.resize(at);
                break;
            case 1:
                // Repeats up to 19 bytes on the spot, or fewer near the end.
                bytes.insert(at, bytes, at, draw(20));
                break;
            case 2:
                // Four bytes of 00 or FF turn a count or a length into 0 or the largest value when
                // they fall on one. Near the end fewer than four bytes are replaced, so the result
                // grows.
                bytes.replace(at, 4, std::string(4, static_cast<char>(draw(2) * 0xFF)));
                break;
            default:
                bytes[at] = static_cast<char>(draw(256));
        }
    }
    return bytes;
}

// A digest protects against accidents only, because anybody who makes a content pack can compute one.
TEST(AssetTypes, DamageIsHarmless) {
    const ExpectedAssertions expected;
    std::string database;
    std::string map;
    {
        AssetWorld world;
        // The dependencies include a cycle and repeats: entry 0 names itself twice, entry 1 names
        // 0 twice, and entry 3 names 1 and 0.
        for (u32 i = 0; i < 4; ++i)
            world.Add("Towers/laser" + std::to_string(i), "", KZBinaryDataAsset::cTypeHash, {i / 2, 0});
        world.WriteDatabase();
        WritePack("data", {{"Towers/laser1", "packed", 6, 0}, {"new", "packed", 6, 0}});
        // The sound files are kept as strings, so that each round below starts from them and
        // damage does not add up.
        database = ReadFile("rad.radbin");
        map = ReadFile("data0000.kzz");
    }
    const std::string table = MakeStringTable(5, {{0, {"A", "late"}}, {3, {"C", "three"}}});
    AssetWorld world;
    world.WriteDatabase();
    world.Start();
    // The fixed seed gives the same damage in each run, so a failure can be repeated. The
    // generator runs on from round to round, which makes the rounds differ.
    std::minstd_rand random(1);
    const auto writeDamaged = [&](const char* name, const std::string& file) {
        // The old digest is cut off first and a matching one is added after the damage. With a
        // wrong digest the file would be turned away before its contents are parsed.
        std::string bytes = Damage(file.substr(0, file.size() - cDigestSize), &random);
        AppendDigest(&bytes);
        WriteFile(name, bytes);
    };
    for (int i = 0; i < 200; ++i) {
        world.InUpdate([&] {
            writeDamaged("rad.radbin", database);
            writeDamaged("data0000.kzz", map);
            // A second manager reads the damaged files, since the one of the world has already
            // started with its own database.
            KZAssetManager manager;
            const KZManagerInitParams params;
            manager.Initialize(&params);
            // Damage can leave nothing at all, and the added x makes sure that there is at least
            // one byte. The result is not looked at, as a damaged file may be accepted or refused.
            Read<KZStringTableAsset>(Damage(table, &random) + "x");
            Read<KZFeatureVectorAsset>(Damage(MakeFeatureVectors(1), &random) + "x");
            Read<KZXmlAsset>(
                Damage("<!DOCTYPE a [<!ENTITY b 'c'>]><a id='1'><b>&amp;<![CDATA[x]]></b></a>", &random) +
                "x");
            Read<KZMapFileAsset>(
                Damage("\xFE\xFF\0a\0 \0b 0001:00000010 Start 0x00401010 f i main.obj\n", &random) + "x");
        });
    }
}

} // namespace
