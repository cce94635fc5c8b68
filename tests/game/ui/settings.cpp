#include "engine/assets/kzassetmanager.h"
#include "engine/audio/kzaudiomanager.h"
#include "engine/audio/kzvolumes.h"
#include "tests/game/ui/screens.h"

namespace {

TEST(Settings, ChangeTheVolumesAtOnceAndForGood) {
    PlayWithoutWarnings([]() -> GameScript {
        gpGameUI->OpenMainMenu(true);
        co_await UntilShown("MainMenu");
        co_await Choose(Device::Keys, "$MENU_SETTINGS");
        co_await UntilShown("OptionsSettings");
        const f32 music = gpAudioManager->GetMusicVolume(), effects = gpAudioManager->GetEffectsVolume();
        co_await Press(Keyboard_DOWN);
        co_await Press(Keyboard_LARROW);
        co_await PressOnPad(host::window::cPadDown);
        co_await PressOnPad(host::window::cPadLeft);
        co_await PressOnPad(host::window::cPadLeft);
        EXPECT_NEAR(gpAudioManager->GetMusicVolume(), music - 0.05f, 0.001f);
        EXPECT_NEAR(gpAudioManager->GetEffectsVolume(), effects - 0.1f, 0.001f);
        co_await ClickOn("findScene('OptionsSettings').defaultFocus");
        EXPECT_NEAR(gpAudioManager->GetMasterVolume(), 0.5f, 0.001f);

        // A key that is held moves the slider on until it is let go or the focus leaves.
        for (const bool isLetGo : {true, false}) {
            const f32 master = gpAudioManager->GetMasterVolume();
            GetDevices().SetKey(Keyboard_LARROW, true);
            co_await Within(5, "several steps",
                            [=] { return gpAudioManager->GetMasterVolume() < master - 0.12f; });
            if (isLetGo)
                GetDevices().SetKey(Keyboard_LARROW, false);
            else
                co_await Press(Keyboard_DOWN);
            co_await Frames(3);
            const f32 reached = gpAudioManager->GetMasterVolume();
            co_await Frames(30);
            EXPECT_EQ(gpAudioManager->GetMasterVolume(), reached);
        }
        GetDevices().SetKey(Keyboard_LARROW, false);
        co_await ClickOn("findScene('OptionsSettings').defaultFocus");
        co_await CheckScreen("Settings");
        co_await GoBack(Device::Keys);
        KZAudioManagerSettings next;
        co_await Within(5, "the saved volumes", [&] {
            KZLoadUserVolumes(&next);
            return next.mMasterVolume > 0.0f;
        });
        EXPECT_NEAR(next.mMasterVolume, 0.5f, 0.001f);
        EXPECT_NEAR(next.mMusicVolume, music - 0.05f, 0.001f);
        EXPECT_NEAR(next.mEffectsVolume, effects - 0.1f, 0.001f);

        bool isReloaded = false;
        const MessageListener listener({MessageType::AssetReloaded},
                                       [&](const KZMessage*) { isReloaded = true; });
        gpAssetManager->RequestReload("Gameplay/settings.engine");
        co_await Within(10, "the game's settings", [&] { return isReloaded; });
        co_await Frames(3);
        EXPECT_NEAR(gpAudioManager->GetMasterVolume(), 0.5f, 0.001f);
    });
}

} // namespace
