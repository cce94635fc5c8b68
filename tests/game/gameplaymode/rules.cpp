// The parts of the gameplay mode that need no running mission.

#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "game/core/descriptions/missiondescription.h"
#include "game/gameplaymode/blocktransformations.h"
#include "game/gameplaymode/checkpointstore.h"
#include "game/gameplaymode/missionoutcome.h"
#include "game/ui/components/scoregraph.h"
#include "tests/engine/world.h"
#include "tests/play/gamedriver.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Each checkpoint is filled with the low byte of its own index, so a test can tell from the first
// byte which checkpoints survived. This holds for counts up to 256.
CheckpointStore MakeStore(u32 count, size_t size) {
    CheckpointStore store;
    for (u32 i = 0; i < count; ++i)
        store.Add(std::vector<u8>(size, static_cast<u8>(i)));
    return store;
}

// The length is passed along with the pointer because the file holds zero bytes, at which a plain
// C string would end.
std::string WriteFile(const CheckpointStore& store) {
    KZStream stream;
    stream.OpenGrowingBuffer();
    EXPECT_TRUE(store.WriteResumeFile(&stream));
    return {reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetSize()};
}

// The stream is attached to the bytes of the string, so the string has to live until the read is
// done. A temporary does, as it lasts to the end of the full expression.
bool ReadFile(const std::string& file, CheckpointStore* store) {
    KZStream stream;
    stream.AttachBuffer(file.data(), file.size());
    return store->ReadResumeFile(&stream);
}

TEST(ResumeFile, KeepsTheFirstAndTheLatestCheckpoints) {
    constexpr size_t cMegabyte = 1024 * 1024;
    const struct {
        u32 count;
        size_t size;
        u32 numKept;
    } cases[] = {{1, 1, 1}, {30, 1, 21}, {6, 3 * cMegabyte, 3}, {3, 11 * cMegabyte, 2}};
    // The first checkpoint stays at index 0 and the latest ones follow it. With 30 written and 21
    // kept, index 1 holds 30 - 21 + 1 = 10 and index 20 holds 29. Size limits the number too: of
    // six with 3 MB each, 0, 4 and 5 remain, yet the latest is kept even at 11 MB.
    for (const auto& [count, size, numKept] : cases) {
        CheckpointStore store;
        ASSERT_TRUE(ReadFile(WriteFile(MakeStore(count, size)), &store));
        ASSERT_EQ(store.GetCount(), numKept);
        for (u32 i = 0; i < numKept; ++i)
            EXPECT_EQ(store.Get(i)[0], i == 0 ? 0 : count - numKept + i);
    }
    // The explicit length of 22 is needed because the literal contains zeros. Only the start is
    // compared, since the digest comes after it.
    EXPECT_THAT(WriteFile(MakeStore(2, 1)),
                testing::StartsWith(std::string("\1\0\0\0\1\0\0\0\2\0\0\0\1\0\0\0\0\1\0\0\0\1", 22)));
}

TEST(ResumeFile, ChangesNothingWhenItIsDamaged) {
    const std::string file = WriteFile(MakeStore(3, 5));
    CheckpointStore store = MakeStore(1, 1);
    // Every byte is damaged once by flipping a single bit, the digest included, and the file is
    // also cut at each length from 0 up.
    for (size_t i = 0; i < file.size(); ++i) {
        std::string flipped = file;
        flipped[i] ^= 0x40;
        EXPECT_FALSE(ReadFile(flipped, &store)) << i;
        // Without its digest the file is still whole.
        EXPECT_FALSE(i != file.size() - 20 && ReadFile(file.substr(0, i), &store)) << i;
    }
    // The file holds three checkpoints, so a count of one shows that no failed read replaced what
    // the store had.
    EXPECT_EQ(store.GetCount(), 1u);
}

TEST(Checkpoints, AreCountedBackFromTheLatest) {
    // With three checkpoints, one back is index 2, the latest. Counts beyond the first checkpoint
    // stop at index 0, and so does a negative one.
    for (const auto& [count, index] : {std::pair{1, 2u}, {2, 1u}, {3, 0u}, {5, 0u}, {-1, 0u}})
        EXPECT_EQ(MakeStore(3, 1).GetIndexBack(count), index);
}

TEST(Medals, BeginAtTheirThresholds) {
    MissionDescription mission;
    mission.mBronzeScoreThreshold = 10, mission.mSilverScoreThreshold = 20, mission.mGoldScoreThreshold = 30;
    // A threshold itself already earns its medal: 10 gives bronze and 30 gives gold, while 29.9 is
    // still silver.
    for (const auto& [score, medal] :
         {std::pair{9.9f, "None"}, {10, "Bronze"}, {29.9f, "Silver"}, {30, "Gold"}})
        EXPECT_STREQ(ChooseMedal(mission, score), medal);
}

TEST(ScoreGraph, RoundsItsRangeOutwards) {
    const struct {
        f32 first, last;
        i32 min, max;
    } cases[] = {{0, 42, 0, 100},
                 {9, 250, 0, 300},
                 {1234, 1999, 1000, 2000},
                 {1000, 1000, 1000, 1000},
                 {-5, -1, 0, 100}};
    // The rounding step grows with the scores: 250 goes up to 300, but 1234 goes down to 1000.
    // Negative scores give the range from 0 to 100, and minimum and maximum can be equal, as for
    // 1000.
    for (const auto& [first, last, min, max] : cases) {
        EXPECT_EQ(GetScoreRange(first, last).mMin, min);
        EXPECT_EQ(GetScoreRange(first, last).mMax, max);
    }
}

using Timers = World;

TEST_F(Timers, CreditPlaytimeByTheMinuteAndTheRestAtTheEnd) {
    std::vector<f32> credits;
    const MessageListener listener({MessageType::AwardPlaytimeCredit}, [&](const KZMessage* message) {
        credits.push_back(std::get<1>(*KZRead<MessageType::AwardPlaytimeCredit>(message)));
    });
    MissionOutcome outcome;
    // Full minutes are credited at 60 and 120. The later call with an interval of 0 pays the
    // remaining 130 - 120 = 10.
    for (f32 time = 0; time <= 130; ++time)
        outcome.AwardPlaytime(time, 60, cNoHandle);
    outcome.AwardPlaytime(130, 0, cNoHandle);
    EXPECT_THAT(credits, ElementsAre(60, 60, 10));
}

class Transformations : public World {
protected:
    Transformations() {
        for (const char* name : {"Keyframe0", "open", "close"}) {
            mList.emplace_back().mName = name;
            mList.back().mDuration = 2.0f;
        }
        mList[1].mEvents.emplace_back().mEventName = "dust";
    }

    // Each step lasts one second, so a transformation of the fixture needs two steps for its
    // duration.
    void Run(BlockTransformations* transformations, u32 seconds) const {
        for (u32 i = 0; i < seconds; ++i)
            transformations->FixedUpdate(mList, 1.0f, cNoHandle);
    }

    BlockTransformations::List mList;
    std::vector<std::string> mHeard;
    // This is declared after mHeard, so it is destroyed first and can't write into a list that is
    // already gone.
    MessageListener mListener{
        {MessageType::TriggerBlockTransformation, MessageType::TriggerObjectEvent,
         MessageType::RecalculatePathGraph},
        [this](const KZMessage* message) {
            // KZRead yields null for a message of another type. What is neither of the first two
            // must be RecalculatePathGraph, which carries no name here and is noted as "routes".
            const KZString* name = KZRead<MessageType::TriggerBlockTransformation>(message);
            const auto* event = KZRead<MessageType::TriggerObjectEvent>(message);
            mHeard.emplace_back(name ? name->GetView() : event ? std::get<0>(*event).GetView() : "routes");
        }};
};

TEST_F(Transformations, RecalculateTheRoutesEvenWhenSavedOnTheWay) {
    BlockTransformations saved, loaded;
    // A name that isn't in the list starts nothing, so it leaves no entry in mHeard.
    saved.Start(mList, "unknown");
    saved.Start(mList, "open");
    Run(&saved, 1);
    KZStream stream;
    stream.AllocateBuffer(256);
    KZSerializeContext context;
    ASSERT_TRUE(saved.SerializePendingEvents(&context, &stream, true));
    // Writing left the position at the end of the data, so it has to go back before the same
    // stream is read.
    stream.SetPosition(0);
    ASSERT_TRUE(loaded.SerializePendingEvents(&context, &stream, false));

    Run(&loaded, 1);
    EXPECT_THAT(mHeard, ElementsAre("open", "dust"));
    // mHeard isn't cleared in between, so the longer list also proves that loading repeated
    // neither "open" nor "dust", and that the routes are recalculated just once.
    Run(&loaded, 5);
    EXPECT_THAT(mHeard, ElementsAre("open", "dust", "routes"));
}

TEST_F(Transformations, AreTriedOutInTurn) {
    BlockTransformations transformations;
    transformations.StartTest();
    // Twenty seconds are enough for the whole list. "Keyframe0" is never announced, and the "dust"
    // event of "open" isn't sent during a test.
    Run(&transformations, 20);
    EXPECT_THAT(mHeard, ElementsAre("routes", "open", "routes", "close", "routes"));
}

} // namespace
