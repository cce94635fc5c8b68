// The native side of the screens.

#include "engine/fileio/kzstream.h"
#include "engine/fileio/kzserializecontext.h"
#include "game/ui/journaltext.h"
#include "game/ui/menus/missionsummary.h"
#include "game/ui/uitext.h"
#include "tests/game/ui/screens.h"
#include "tests/reports.h"

namespace {

using testing::HasSubstr;

class Receiver : public KZMessageTarget {
public:
    KZString Join(const KZString& text, u32 number) { return KZFormat("%s %u", text.GetUtf8Ptr(), number); }
};

TEST(Callbacks, RunOnlyWithTheRightArgumentsAndALivingObject) {
    Play([]() -> GameScript {
        auto* receiver = KZCreate<Receiver>();
        // The object is kept in the movie's global scope because each later RunInMovie call looks
        // it up again as target. Its empty Join would return undefined, so "wave 3" can only come
        // from the native method.
        const KZFlashValue target = RunInMovie("return global.target = {Join: function () {}};");
        KZRegisterCallback(target, "Join", receiver, &Receiver::Join, {"text", "number"});
        const auto join = [](const std::string& arguments) {
            return RunInMovie("return target.Join(" + arguments + ");");
        };
        EXPECT_EQ(join("'wave', uint(3)").GetString(), "wave 3");
        // It lives to the end of the script, so it also covers the call made after the receiver is
        // deleted.
        const ExpectedAssertions expected;
        // Count and types must match exactly: too few, a plain 3 where the u32 needs uint(3), a
        // number for the text, and one too many all yield undefined.
        for (const char* arguments : {"", "'wave'", "'wave', 3", "3, uint(3)", "'wave', uint(3), 1"})
            EXPECT_TRUE(join(arguments).IsUndefined()) << arguments;

        gpObjectManager->AddToDeleteList(receiver);
        co_await Frames(3);
        EXPECT_TRUE(join("'wave', uint(3)").IsUndefined());
    });
}

TEST(Providers, DescribeTheCatalogue) {
    Play([]() -> GameScript {
        // Each answer is compared as text, since String() wraps the whole question. An array
        // therefore joins with commas, giving "story,steadfast", and an unknown chapter gives an
        // empty list of length 0.
        const std::pair<const char*, const char*> answers[] = {
            {"GetChaptersInCampaign('campaign_beta')[0].id", "chapter_seabed"},
            {"GetMissionsInChapter('chapter_seabed')[0].name", "$MISSION_LANDFALL"},
            {"GetMissionDetails('Landfall').chapterid", "chapter_seabed"},
            {"GetLoadoutsInMission('Landfall').map(function (e) { return e.id; })", "story,steadfast"},
            {"GetMissionsInChapter('nowhere').length", "0"},
            {"GetCommandersInMission('Landfall')[0].icon", "SpecialWeapons/Icons/salvage.png"},
            {"IsCommanderAllowedInLoadout('story', 'ilka')", "true"},
        };
        for (const auto& [question, answer] : answers)
            EXPECT_EQ(RunInMovie(std::string("return String(game.") + question + ");").GetString(), answer);
        // Nothing is awaited here, so this statement is what makes the lambda a coroutine.
        co_return;
    });
}

TEST(Selections, AreReadWholeOrNotAtAll) {
    Play([]() -> GameScript {
        GameSelections& chosen = gpGameUI->mSelections;
        chosen.mMissionId = "Landfall";
        chosen.mUserLoadoutItemIds = {4, 7};
        chosen.mDifficultyId = "hard";
        KZSerializeContext context;
        KZStream stream;
        stream.AllocateBuffer(256);
        EXPECT_TRUE(gpGameUI->SerializeSelections(&context, &stream, true));

        chosen = {};
        KZStream cut;
        // The position after writing is the number of bytes written, so this must run before the
        // rewind below. Two bytes less makes the read fail at the end of the data.
        cut.AttachBuffer(stream.GetBuffer(), stream.GetPosition() - 2);
        {
            const ExpectedAssertions expected;
            EXPECT_FALSE(gpGameUI->SerializeSelections(&context, &cut, false));
        }
        // The selections were cleared before the failed read, so an id here would mean that part
        // of the data had been stored.
        EXPECT_TRUE(chosen.mMissionId.IsEmpty());

        stream.SetPosition(0);
        EXPECT_TRUE(gpGameUI->SerializeSelections(&context, &stream, false));
        EXPECT_EQ(chosen.mMissionId, "Landfall");
        EXPECT_THAT(chosen.mUserLoadoutItemIds, testing::ElementsAre(4u, 7u));
        EXPECT_EQ(chosen.mDifficultyId, "hard");
        co_return;
    });
}

TEST(Texts, OfTheStringTableAreNoPrintfFormats) {
    // Only the first %s takes the name, and the inserted "%n" is not read as a format. Other
    // specifiers stay as text, the width in %999d is ignored, and %d cuts 12.25 to 12.
    const std::pair<const char*, const char*> cases[] = {
        {"%s costs %d", "%n costs 12"}, {"%.2f for %s", "12.25 for %n"}, {"%s%s%n%x", "%n%s%n%x"},
        {"100%% %999d", "100% 12"},     {"ends in %", "ends in %"},
    };
    for (const auto& [format, expected] : cases)
        EXPECT_EQ(SubstituteNameAndNumber(format, "%n", 12.25f), expected);
}

TEST(Texts, OfTheJournalAppearInWholeLettersAndTags) {
    const KZString source = "Fähre <b>über</b>";
    for (const bool isAlien : {false, true}) {
        JournalText journal(source, isAlien);
        // 1500 steps of 0.004 add up to 6 seconds, by which time the whole text must be out.
        for (u32 step = 0; step < 1500; ++step) {
            journal.Advance(0.004f);
            const std::string shown(journal.GetShownText().GetView());
            // Only the part before the first font tag has to be a prefix of the source. Without
            // such a tag, find returns npos and substr keeps everything.
            const std::string clear = shown.substr(0, shown.find("<font"));
            ASSERT_TRUE(source.GetView().starts_with(clear));
            ASSERT_EQ(std::ranges::count(clear, '<'), std::ranges::count(clear, '>'));
            // 0xC3 is the first of the two UTF-8 bytes of both ä and ü, so ending on it would mean
            // half a letter.
            ASSERT_FALSE(clear.ends_with('\xC3'));
        }
        EXPECT_EQ(journal.GetShownText(), source);
        EXPECT_FALSE(journal.Advance(1.0f));
    }
}

TEST(Summary, AgreesWithTheAnnouncedWinners) {
    // mWinners works as a bit mask: 3 holds both 1 and 2, hence a tie for either player. With no
    // winner, rivals tie while the others are defeated.
    const struct {
        u32 mWinners, mPlayerId;
        bool mAreRivals;
        const char* mVerdict;
    } cases[] = {
        {1, 1, true, "$VICTORY"}, {1, 2, true, "$DEFEAT"},     {2, 2, true, "$VICTORY"},
        {3, 1, true, "$TIE"},     {3, 2, true, "$TIE"},        {0, 1, true, "$TIE"},
        {0, 1, false, "$DEFEAT"}, {~0u, 1, false, "$VICTORY"},
    };
    // The verdicts are C strings, so they are compared by their characters, not by pointer.
    for (const auto& each : cases)
        EXPECT_STREQ(MissionSummary::Judge(each.mWinners, each.mPlayerId, each.mAreRivals), each.mVerdict);
}

} // namespace
