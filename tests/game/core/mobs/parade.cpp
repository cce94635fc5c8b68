// Every kind of drifter in the running game.

#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/deviceio/kzinputtable.h"
#include "host/window/window.h"
#include "tests/game/gameplaymode/landfall.h"
#include "tests/game/gameplaymode/takepicture.h"

namespace {

// Counts the pixels that have the colour of a health bar.
GameScript CountRed(const char* name, int* count) {
    Picture picture;
    co_await TakePicture(name, &picture);
    *count = 0;
    // Each pixel has four bytes. Green and blue must be close together, which keeps orange out:
    // (230, 60, 50) counts, (230, 130, 30) doesn't.
    for (const u8* pixel = picture.pixels.data(); pixel < picture.pixels.data() + picture.pixels.size();
         pixel += 4)
        *count += pixel[0] > 200 && pixel[0] > pixel[1] + 90 && std::abs(pixel[1] - pixel[2]) < 20;
}

GameScript Parade() {
    co_await StartMission(cLandfall);
    gpGameUI->ShowHud(false);
    std::vector<std::string> complaints;
    // The listener refers to a local list, so it has to be removed before the script ends.
    gpLog->AddListener(
        "Parade",
        [&](KZLogCategory category, KZLogLevel, const char* text) {
            if (category != KZLogCategory::Graphics)
                complaints.push_back(text);
        },
        KZLogLevel::Warning);
    u32 numExits = 0;
    const MessageListener exits({MessageType::MobReachedExit}, [&](const KZMessage*) { ++numExits; });
    gpCheatManager->ToggleCheat(KZCheat::UncapturableCores);

    // The fastest go first, so that the kinds stay apart.
    KZArray<MobDescription*> kinds = gMobSystem->GetMobDescriptions();
    std::erase_if(kinds, [](const MobDescription* kind) { return kind->mIsDropPod; });
    // The sort is stable, so kinds of equal speed keep their order.
    std::ranges::stable_sort(kinds, std::greater(), &MobDescription::mSpeed);
    for (const MobDescription* kind : kinds) {
        SpawnMob(kind->mMobName.GetUtf8Ptr(), 1);
        co_await Frames(35);
    }
    co_await Frames(150);

    // The first picture is taken without health bars and measures the red of the scene, which is
    // subtracted from both later counts.
    int plain = 0, full = 0, hurt = 0;
    co_await CountRed("parade", &plain);
    host::window::Input& input = gpGameManager->GetWindow()->GetInput();
    input.SetActive(true);
    // The key is pressed and released, which brings up the health bars within the next frames.
    input.SetKey(static_cast<u8>(Keyboard_SLASH), true);
    input.SetKey(static_cast<u8>(Keyboard_SLASH), false);
    co_await Frames(3);
    co_await CountRed("parade_health", &full);
    for (Mob* mob : gMobSystem->GetMobs())
        mob->SetBaseHealth(0.4f * mob->GetMaximumHealth());
    co_await CountRed("parade_hurt", &hurt);
    // Enough red must have come with the bars, which also keeps the division below meaningful.
    EXPECT_GT(full - plain, 100);
    // At 40 percent health about 0.4 of the bars' red should remain, and 0.25 to 0.55 is accepted.
    EXPECT_NEAR(static_cast<f32>(hurt - plain) / static_cast<f32>(full - plain), 0.4f, 0.15f);

    // One mob of each kind was sent, so as many exits as kinds mean that all got through.
    co_await Within(200, "the exits", [&] { return numExits == kinds.size(); });
    gpLog->RemoveListener("Parade");
    EXPECT_THAT(complaints, testing::IsEmpty());
}

TEST(Drifters, ShowTheirHealthAndWalkThroughLandfallWithoutAComplaint) {
    Play(Parade, {"-windowsize", "1280", "720"});
}

} // namespace
