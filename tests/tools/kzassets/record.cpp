#include "tools/kzassets/record.h"

#include "engine/messages/kzmessagetarget.h"
#include "tests/files.h"

#include <gmock/gmock.h>

namespace {

class RecordSources : public testing::Test {
protected:
    RecordSources() { StartRecords(); }

    // Returns the record's file, or the mistakes in its text.
    std::string Make(const std::string& json) {
        WriteFile(mSource, json);
        CompiledAsset asset = CompileAsset("", mSource);
        for (const std::string& error : asset.mErrors)
            asset.mBytes += error.substr(mSource.size()) + "\n";
        return asset.mBytes;
    }
    static std::string Show(const std::string& file) {
        KZSerializable* record = ReadRecordFile("test", file);
        const std::string json = record ? PrintRecord(record) : "";
        DestroySerializableObject(record);
        return json;
    }

private:
    const TemporaryFolder mFolder;
    const std::string mSource = mFolder / "record.json";
};

TEST_F(RecordSources, EveryRecordComesBack) {
    u32 count = 0;
    for (const KZClassType& type : KZClassTypes::sRecords) {
        if (!type.mFactory || !KZClassTypes::IsDerivedFrom(type.mTypeHash, KZSerializable::cTypeHash) ||
            KZClassTypes::IsDerivedFrom(type.mTypeHash, KZMessageTarget::cTypeHash))
            continue;
        KZSerializable* record = static_cast<KZSerializable*>(type.NewInstance());
        if (record->GetRecordType()) {
            ++count;
            const std::string file = WriteRecordFile(record);
            EXPECT_EQ(Make(Show(file)), file) << type.mName;
        }
        DestroySerializableObject(record);
    }
    EXPECT_GE(count, 241);
}

TEST_F(RecordSources, ValuesKeepTheirBytes) {
    const std::string file = Make(R"({
        "class": "TowerDescription",
        "mCost": 0.1,
        "mFiringBeamType": "Tracers",
        "mUIIcon": "Grün \"1\"",
        "mControllerDescriptions": [
            { "class": "TeslaLightningControllerDescription", "mFiringBoltColor": [1, 0.3, 0, 1] }, 2, null
        ],
        "mDefaultAuras": [{ "mAura": "slow", "mStacks": 1e-7 }]
    })");
    ASSERT_NE(Show(file), "");
    EXPECT_EQ(Make(Show(file)), file);
    EXPECT_THAT(Show(file), testing::HasSubstr("\"mFiringBoltColor\": [1, 0.3, 0, 1]"));

    const std::string effect = Make(R"({
        "class": "KZParticleEffectData",
        "mLife": 3,
        "mSize": { "disabled": [[0, 1], [2, 1]] },
        "mEmitterData": [{ "mRenderFlags": "Particles | Glow", "mShape": "Ring", "mSize": [[0, 0.1], [0.7, 0.3]] }]
    })");
    ASSERT_NE(Show(effect), "");
    EXPECT_EQ(Make(Show(effect)), effect);
    EXPECT_THAT(Show(effect), testing::HasSubstr("\"mRenderFlags\": \"Particles | Glow\""));
}

TEST_F(RecordSources, MistakesAreToldByLineAndMember) {
    const struct {
        const char* json;
        const char* error;
    } cases[] = {
        {"{\n\"class\": \"Towr\" }", ":2: there is no class Towr"},
        {"{ \"mCost\": 1 }",
         ":1: \"class\" is missing; it must name a kind of record, such as TowerDescription"},
        {R"({ "texts": {} })", ":1: the name of a file of texts must end in .stringtable.json"},
        {"{ \"class\": \"TowerDescription\",\n\"mCost\": 1\n\n\"mUpgrade\": 1 }",
         ":2: Missing ',' or '}' in object declaration"},
        {"[]", ":1: must be an object"},
        {"{ \"class\": \"TowerDescription\",\n\"mCots\": 1 }",
         ":2: mCots: TowerDescription has no such member"},
        {"{ \"class\": \"TowerDescription\",\n\n\"mCost\": \"1\" }", ":3: mCost: must be a number"},
        {"{ \"class\": \"TowerDescription\", \"mUpgrade\": 65536 }",
         ":1: mUpgrade: must be a whole number from 0 to 65535"},
        {"{ \"class\": \"TowerDescription\", \"mFiringBeamType\": \"Tracer\" }",
         ":1: mFiringBeamType: \"Tracer\" is none of None, InternalLaser, Tracers"},
        {"{ \"class\": \"TowerDescription\", \"mDefaultAuras\": [{}, { \"class\": \"KZFogSettings\" }] }",
         ":1: mDefaultAuras[1]: \"class\" must name a KZAuraReference"},
        {"{ \"class\": \"KZMessageData_NetworkObjectUpdate\", \"mStreamedSnapshots\": [{ \"bytes\": \"abc\" "
         "}] }",
         ":1: mStreamedSnapshots[0]: bytes: must be pairs of hexadecimal digits"},
        {"{ \"class\": \"KZFogSettings\", \"mColor\": [1, 2, 3] }",
         ":1: mColor: must be a list of 4 numbers"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Make(c.json), std::string(c.error) + "\n");
}

} // namespace
