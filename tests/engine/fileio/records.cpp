/*
 * Writes engine records into memory streams, reads them back and compares the stored bytes as
 * hexadecimal text. Write and Read wrap KZSerialize for this, and Word spells a 32-bit value as it
 * is stored, so that expected bytes can be put together from sizes, hashes and counts. A record is
 * stored as a block: a size word, a layout hash, then the members and possibly further blocks.
 * Read also calls PostSerialize, which completes a record for lookups such as FindMaterial.
 */
#include "engine/core/app/kzengineclasses.h"
#include "engine/fileio/kzserialize.h"
#include "engine/graphics/models/kzmaterialdescription.h"
#include "engine/graphics/particleeffects/kzparticleeffectdata.h"
#include "engine/messages/kzfogsettings.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kznetworkgamepayloads.h"
#include "engine/messages/kzsettingspayloads.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/online/kzleaderboarddescription.h"
#include "engine/utilities/kzstringpair.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <string>

using testing::ElementsAre;

namespace {

class Records : public testing::Test {
protected:
    Records() {
        InstallEngineFactories();
        KZClassTypes::Create();
        SetPlainSerializableHooks();
    }
    ~Records() override { KZClassTypes::Destroy(); }

    // Returns the stored form of the value as hexadecimal digits.
    template <class T>
    static std::string Write(T* value, bool swap = false) {
        KZStream stream;
        stream.AllocateBuffer(64 * 1024);
        KZSerializeContext context;
        context.mSwapBytes = swap;
        EXPECT_TRUE(KZSerialize(&context, &stream, true, value));
        std::string text;
        for (u64 i = 0; i < stream.GetPosition(); ++i) {
            char digits[3];
            std::snprintf(digits, sizeof digits, "%02x", stream.GetBuffer()[i]);
            text += digits;
        }
        return text;
    }

    // Reads a value from such digits, and checks how many bytes are left after it.
    template <class T>
    static bool Read(const std::string& digits, T* value, u64 bytesLeft = 0, bool swap = false) {
        std::string bytes;
        for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
            bytes += static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
        KZStream stream;
        stream.AttachBuffer(bytes.data(), bytes.size());
        KZSerializeContext context("test");
        context.mSwapBytes = swap;
        const bool ok = KZSerialize(&context, &stream, false, value);
        // Checked after failures too, since the bytes left show how far the reader went before it
        // gave up.
        EXPECT_EQ(stream.GetBytesLeft(), bytesLeft);
        // PostSerialize comes first so that it runs even if reading has failed; with the operands
        // the other way round, && would skip it.
        return context.PostSerialize(false) && ok;
    }
};

// Swapping the bytes before printing gives the stored order of a little-endian word: 12 is
// 0x0000000c and becomes "0c000000". This suits data written without mSwapBytes.
std::string Word(u32 value) {
    char digits[9];
    std::snprintf(digits, sizeof digits, "%08x", __builtin_bswap32(value));
    return digits;
}

TEST_F(Records, AreStoredAsBlocksInBlocks) {
    KZFogSettings fog;
    // The size counts the whole block with its header: 0x29 is 41 bytes, 8 for size and hash and
    // 33 for the members. These follow each other without padding, as the lone byte 00 before
    // ee7c7f3f shows.
    EXPECT_EQ(Write(&fog),
              "29000000295deb77"
              "0000803f0000803f0000803f0000003f"
              "0000803f0000803f00ee7c7f3f00000000");

    KZMessageData_TowerSpawn spawn;
    spawn.mBuildPos = {1, 2, 3};
    spawn.mLevel = -2;
    spawn.mPlayerId = 2;
    spawn.mTowerName = "a";
    spawn.mHandle = 7;
    spawn.mMessageTarget = 9;
    // 0x37 is 55 bytes: 8 of header, 12 for the position, 2 for the level, 4 for the player, 5 for
    // the name with its length, and 24 for the nested block. That one holds the handle and, within
    // its 24 bytes, another block of 12 with the target.
    const std::string bytes =
        "370000000b634897"
        "0000803f0000004000004040feff020000000100000061"
        "18000000fc884c7007000000"
        "0c0000000b272f3609000000";
    EXPECT_EQ(Write(&spawn), bytes);

    KZMessageData_TowerSpawn copy;
    EXPECT_TRUE(Read(bytes, &copy));
    EXPECT_EQ(Write(&copy), bytes);
}

TEST_F(Records, OtherByteOrdersReadAlike) {
    const ExpectedAssertions expected;
    KZParticleEffectData effect;
    effect.mName = "smoke";
    effect.mEmitterData.resize(2);
    effect.mEmitterData[1].mName = "plume";
    effect.mEmitterData[1].mRefPt = {3, 4};
    const f32 times[] = {0, 1}, values[] = {2, 4};
    effect.mEmitterData[1].mSize.SetPoints(2, times, values);

    KZParticleEffectData copy;
    // Both sides need the same swap flag. The copy is then compared in plain order, so a member
    // swapped on one side only would show.
    EXPECT_TRUE(Read(Write(&effect, true), &copy, 0, true));
    EXPECT_EQ(Write(&copy), Write(&effect));
    EXPECT_NE(Write(&effect, true), Write(&effect));

    // The first word of a file tells its byte order.
    for (const u32 word : {0x00000001u, 0x01000000u, 0x00000002u}) {
        KZStream stream;
        stream.AttachBuffer(&word, sizeof word);
        KZSerializeContext context;
        // 1 is accepted as it stands, 0x01000000 is 1 with its bytes reversed and turns swapping
        // on, and 2 is refused.
        EXPECT_EQ(KZSerializeContext::SerializeVersion(&context, &stream, false), word != 2);
        EXPECT_EQ(context.mSwapBytes, word == 0x01000000);
    }
}

TEST_F(Records, SharedObjectsStayShared) {
    KZStream snapshot;
    snapshot.AllocateBuffer(100);
    snapshot.Write("snapshot", 7);
    KZMessageData_NetworkObjectUpdate update;
    // Both elements point to the one stream above, which lives on the stack, so update must not
    // destroy what it points to.
    update.mStreamedSnapshots.assign(2, &snapshot);
    const std::string bytes = Write(&update);
    const std::string key = Word(1) + Word(0);
    // The first element stores a key of two words, the class hash, the size 7 and seven
    // characters, "snapsho". The second stores the key alone, from which the reader knows to reuse
    // the object. The size is 8 + 4 + 8 + 4 + 4 + 7 + 8 = 43, plus 24 for the nested block, which
    // makes 67.
    EXPECT_EQ(bytes, Word(59 + 8) + Word(0x6D4F6316) + Word(2) + key + Word(KZStream::cTypeHash) + Word(7) +
                         "736e617073686f" + key + "18000000fc884c7000000000" + "0c0000000b272f3600000000");

    KZMessageData_NetworkObjectUpdate copy;
    EXPECT_TRUE(Read(bytes, &copy));
    ASSERT_EQ(copy.mStreamedSnapshots.size(), 2);
    EXPECT_EQ(copy.mStreamedSnapshots[0].Get(), copy.mStreamedSnapshots[1].Get());
    EXPECT_EQ(copy.mStreamedSnapshots[0]->GetSize(), 7);
    EXPECT_EQ(copy.mStreamedSnapshots[0]->GetPosition(), 0);
    // The shared stream must be deleted once although two elements point to it.
    copy.DestroyOwnedObjects();
    EXPECT_THAT(copy.mStreamedSnapshots, ElementsAre(nullptr, nullptr));
}

TEST_F(Records, ForeignBlocksAreSkipped) {
    KZMessageData_FogSettings payload; // a record in a record
    payload.mFog.mDensity = 5;
    const std::string bytes = Write(&payload);
    // The hash marks the nested block. The size word stands right before it, so hash - 2 is the
    // last byte of that word.
    const std::size_t hash = bytes.find(Word(KZGBufferFogSettings::RecordType()->mLayoutHash));
    ASSERT_NE(hash, std::string::npos);

    KZMessageData_FogSettings copy;
    std::string other = bytes;
    // A block with a foreign hash or version is stepped over by its size. That counts as success
    // and leaves the member at its default instead of the 5 in the bytes.
    EXPECT_TRUE(Read(other.replace(hash, 8, Word(0)), &copy));
    other = bytes;
    EXPECT_TRUE(Read(other.replace(hash - 2, 2, "01"), &copy)); // the version
    EXPECT_EQ(copy.mFog.mDensity, KZGBufferFogSettings().mDensity);

    // A newer writer may know one more member.
    KZStringPair pair;
    // The 18 bytes are 8 of header, 4 + 1 for "a", 4 for an empty string and 1 unknown byte, which
    // is skipped after the known members so that nothing is left.
    EXPECT_TRUE(Read(Word(18) + Word(0x2088E674) + Word(1) + "61" + Word(0) + "ff", &pair));
    EXPECT_EQ(pair.mKey, "a");
}

TEST_F(Records, DamagedInputFails) {
    const ExpectedAssertions expected;
    const std::string hash = Word(KZMaterialListDescription::RecordType()->mLayoutHash);
    // Sizes of 7 and 13 are refused right after the header, which leaves the 4 bytes of the count.
    // In the last case the stream has enough bytes, but the block of 12 ends after the count, so
    // the element's 8 bytes must stay unread.
    const struct {
        const char* what;
        std::string bytes;
        u64 bytesLeft;
    } cases[] = {
        {"half a header", Word(12), 0},
        {"a size below the header's", Word(7) + hash + Word(0), 4},
        {"a size past the end", Word(13) + hash + Word(0), 4},
        {"a false count", Word(12) + hash + Word(0xFFFFFFFF), 0},
        {"members past the end of the block", Word(12) + hash + Word(1) + Word(8) + Word(0), 8},
    };
    for (const auto& c : cases) {
        KZMaterialListDescription list;
        EXPECT_FALSE(Read(c.bytes, &list, c.bytesLeft)) << c.what;
    }

    // Eight bytes are enough for an element to be skipped, but not for the thousands that it takes in memory.
    std::string emitters;
    // Each element is a header alone, with 9 in the version byte at the top of its size word. The
    // count is refused before the first element is read, so all 8000 bytes stay.
    for (u32 i = 0; i < 1000; ++i)
        emitters += Word(8 | 9u << 24) + Word(0);
    KZArray<KZParticleEmitterData> array;
    EXPECT_FALSE(Read(Word(1000) + emitters, &array, 8000));
    EXPECT_TRUE(array.empty());
}

TEST_F(Records, PointersTakeTheirClassAlone) {
    const ExpectedAssertions expected;
    // Builds a pointer as it is stored the first time: a key of two words, the class hash, then
    // the object's block, 20 bytes in all. A later pointer to the same object is just the key.
    const auto object = [](u32 key, u32 typeHash) {
        return Word(key) + Word(0) + Word(typeHash) + Word(8) + Word(0); // a block that is skipped
    };
    KZLeaderboardDescriptions boards;
    const auto read = [&boards](u32 count, const std::string& elements) {
        return Read(Word(static_cast<u32>(12 + elements.size() / 2)) +
                        Word(KZLeaderboardDescriptions::RecordType()->mLayoutHash) + Word(count) + elements,
                    &boards);
    };
    EXPECT_TRUE(read(2, object(5, KZLeaderboardDescription::cTypeHash) + Word(5) + Word(0)));
    EXPECT_EQ(boards.mLeaderboards[0].Get(), boards.mLeaderboards[1].Get());
    boards.DestroyOwnedObjects();
    // A known class of the wrong kind and an unknown hash both fail, and the element ends up null
    // rather than pointing to an object of another type.
    EXPECT_FALSE(read(1, object(5, KZFogSettings::cTypeHash)));
    EXPECT_FALSE(read(1, object(5, 0x12345678)));
    EXPECT_THAT(boards.mLeaderboards, ElementsAre(nullptr));

    // A pointer to anything takes data, but no manager.
    KZOwned<KZSerializable> anything;
    // Refused after the key and the class hash, which are 12 bytes, so the 8 bytes of the block
    // remain.
    EXPECT_FALSE(Read(object(5, KZClassTypes::FindByName("KZAssetManager")->mTypeHash), &anything, 8));
    EXPECT_TRUE(Read(object(5, KZFogSettings::cTypeHash), &anything));
    ASSERT_TRUE(anything);
    EXPECT_TRUE(anything->IsA(KZFogSettings::ClassType()));
    DestroySerializableObject(anything);
}

TEST_F(Records, MembersAreFoundByName) {
    struct Listener : KZMessageData_PlayerState {
        void OnMemberSerialized(KZSerializeContext*, const KZString&, void* member, bool, bool ok) override {
            mHeard.push_back(ok ? member : nullptr);
        }
        std::vector<void*> mHeard;
    } state;
    const f32 numbers[] = {1, 2, 3, 4};
    const struct {
        const char* name;
        u64 bytesRead; // 0 for a name without a member
    } cases[] = {
        {"mCursorPos", 12}, {"mCursorPos.y", 4}, {"mHandle", 4}, {"mcursorpos", 0}, {"mCursorPos.w", 0},
        {"mPlayerId.x", 0}, {"mCursorPos.", 0},  {"", 0},        {"mCursorPo", 0},
    };
    for (const auto& c : cases) {
        KZStream stream;
        // Each name reads from the first number again. So mCursorPos becomes (1, 2, 3), and
        // mCursorPos.y then takes the 1, which gives (1, 1, 3).
        stream.AttachBuffer(numbers, sizeof numbers);
        KZSerializeContext context;
        EXPECT_EQ(state.SerializeMemberByName(&context, c.name, &stream, false), c.bytesRead > 0) << c.name;
        EXPECT_EQ(stream.GetPosition(), c.bytesRead) << c.name;
    }
    // Setting a single component succeeds without being announced, so mCursorPos.y adds nothing
    // here.
    EXPECT_THAT(state.mHeard, ElementsAre(&state.mCursorPos, &state.mHandle));
    EXPECT_EQ(state.mCursorPos, KZVector3(1, 1, 3));
}

TEST_F(Records, CurvesKeepTheirPoints) {
    const ExpectedAssertions expected;
    const auto make = [](std::initializer_list<f32> times, std::initializer_list<f32> values) {
        KZParticleValue value;
        value.SetPoints(static_cast<u32>(times.size()), times.begin(), values.begin());
        return value;
    };
    // A curve without points yields 1. Otherwise the outer values extend beyond the ends, and
    // values between two points are interpolated: half way from 2 to 4 is 3.
    EXPECT_EQ(KZParticleValue().Evaluate(5), 1);
    EXPECT_EQ(make({2}, {5}).Evaluate(-100), 5);
    const KZParticleValue line = make({0, 1}, {2, 4});
    EXPECT_EQ(line.Evaluate(-1), 2);
    EXPECT_EQ(line.Evaluate(0.5f), 3);
    EXPECT_EQ(line.Evaluate(100), 4);
    EXPECT_EQ(line.GetMaxValue(), 4);
    // Equal times are moved apart, so the third of three points at 1 ends up 0.0002 later. Near
    // 4096 neighbouring floats lie about 0.0005 apart, where so small a step would round away, yet
    // the second time must still be greater.
    EXPECT_FLOAT_EQ(make({1, 1, 1}, {0, 4, 4}).GetTimeAtPoint(2), 1.0002f);
    EXPECT_GT(make({4096, 4096}, {0, 4}).GetTimeAtPoint(1), 4096);

    // A curve skips the points that it has no room for.
    std::string bytes = "0109";
    for (u32 i = 0; i < 9; ++i) {
        bytes += Word(std::bit_cast<u32>(static_cast<f32>(i)));
        bytes += Word(std::bit_cast<u32>(static_cast<f32>(i * i)));
    }
    KZParticleValue many;
    EXPECT_TRUE(Read(bytes, &many));
    EXPECT_EQ(many.GetNumPoints(), 7);
    EXPECT_EQ(many.Evaluate(100), 36);

    // Any mode but 0 means the curve, and is kept.
    KZParticleValue other;
    EXPECT_TRUE(Read("0200", &other));
    EXPECT_EQ(Write(&other), "0200");
}

TEST_F(Records, MaterialsAreFoundOnceRead) {
    KZMaterialListDescription list, copy;
    list.mMaterials.resize(2);
    list.mMaterials[0].mMaterialName = "Sand";
    list.mMaterials[1].mMaterialName = "SAND";
    list.mMaterials[0].mChannels.resize(3);
    list.mMaterials[0].mChannels[0].mChannel = 3;
    list.mMaterials[0].mChannels[1].mChannel = 700;
    // Reading puts both names in lower case, so they collide, and the first material is the one
    // found.
    EXPECT_TRUE(Read(Write(&list), &copy));
    const KZMaterialDescription* sand = copy.FindMaterial("sAND");
    ASSERT_EQ(sand, &copy.mMaterials[0]);
    EXPECT_EQ(sand->mMaterialName, "sand");
    // Channels are found by their number and not by their position: the third element kept the
    // number 0. A channel numbered 700 can be stored but not looked up.
    EXPECT_EQ(sand->GetChannel(3), &sand->mChannels[0]);
    EXPECT_EQ(sand->GetChannel(0), &sand->mChannels[2]);
    EXPECT_EQ(sand->GetChannel(2), nullptr);
    EXPECT_EQ(sand->GetChannel(700), nullptr);
    EXPECT_EQ(copy.FindMaterial("snow"), nullptr);

    // Setting a member by name completes the record again.
    const u32 noMaterials = 0;
    KZStream stream;
    stream.AttachBuffer(&noMaterials, sizeof noMaterials);
    KZSerializeContext context;
    // The zero count empties the array, and PostSerialize then has to bring the lookup up to date,
    // so that it returns no element of the old array.
    EXPECT_TRUE(copy.SerializeMemberByName(&context, "mMaterials", &stream, false) &&
                context.PostSerialize(false));
    EXPECT_EQ(copy.FindMaterial("sand"), nullptr);
}

TEST_F(Records, ClassesAreKnown) {
    EXPECT_EQ(KZClassTypes::FindByTypeHash(0x4C706A27), KZSerializable::ClassType());
    EXPECT_EQ(KZClassTypes::FindByTypeHash(0), nullptr);
    EXPECT_EQ(KZClassTypes::FindByName("kzstream"), nullptr);
    EXPECT_EQ(KZClassTypes::FindByName("kzstream", true), KZStream::ClassType());
    EXPECT_TRUE(KZClassTypes::IsDerivedFrom(KZMessageData_TowerSpawn::cTypeHash, KZSerializable::cTypeHash));
    EXPECT_FALSE(KZClassTypes::IsDerivedFrom(KZSerializable::cTypeHash, KZMessageData_TowerSpawn::cTypeHash));
    // A class can be known by name and still not be created from its hash.
    EXPECT_EQ(CreateSerializableByTypeHash(KZClassTypes::FindByName("KZApplicationMode")->mTypeHash),
              nullptr);
}

} // namespace
