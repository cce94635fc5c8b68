// What the panels say about a tower must be true of the tower.

#include "engine/messages/kztowerpayloads.h"
#include "game/core/controllers/towercontroller.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towerfigures.h"
#include "game/core/towers/towersystem.h"
#include "game/gameplaymode/playerreticles.h"
#include "game/graphics/reticleobject.h"
#include "game/ui/hud/hudtowerpanels.h"
#include "host/movies/movie.h"
#include "tests/game/ui/screens.h"

namespace {

GameScript ShowUpgradePanel(bool show, BuildableBlock& pad) {
    gpGameUI->ShowUpgradeUI(show, 1, show ? pad.GetHandle() : cNoHandle, GetSessionMissionSystem());
    if (show)
        co_await UntilShown("HudTowerUpgradePanel");
    else
        co_await UntilGone("HudTowerUpgradePanel");
}

// Gives each offer the focus in turn, and reads one row of the figures that the panel then shows.
std::string ReadFigures(const std::string& row) {
    return RunInMovie(
               "var shop = findScene('HudTowerUpgradePanel').Pin.Box;"
               "return shop.buttons.map(function (button) {"
               "    setFocus(1, button);"
               "    return shop.details.Bars.visible && readText(shop.details.Bars.children[" +
               row + "].figure); }).join('|');")
        .GetString();
}

TEST(TowerPanels, CountItemsAndBoosts) {
    PlayWithoutWarnings([]() -> GameScript {
        constexpr u32 cLongBarrels = 101, cEmberShells = 104;
        GetLandfall().mTowerTypeArrayMeaning = TowerTypeArrayMeaning::NoRestriction;
        const MissionChoice choice = {.mAssetName = cLandfall.mAssetName,
                                      .mItems = {cLongBarrels, cEmberShells}};
        co_await StartMission(choice);
        gpStatsManager->SetStatValue(1, KZStat::Resources, 2000.0f);
        Build("boost", 0);
        const KZVector2 place = GetGoodPlace(0);
        co_await Within(20, "the boost tower", [=] { return FindPad(place)->CanBuild(); });
        Build("gun", 0);
        BuildableBlock& pad = *FindPad(place);
        co_await Within(20, "the gun",
                        [&] { return pad.GetOccupantTower() && pad.GetOccupantTower()->IsDeployed(); });

        const TowerController& gun = *pad.GetOccupantTower()->GetController(0);
        const TowerDescription& description = *pad.GetOccupantTower()->GetTowerDescription();
        const f32 damage = gun.GetDescription()->mWeaponDamage, range = gun.GetDescription()->mMaximumRange;
        // A power takes the place of the one before.
        const struct {
            const char* mPower;
            f32 mDamage, mRange;
        } cases[] = {
            {"", 1.0f, 1.1f}, {"Auras/farsight.aura", 1.0f, 1.35f}, {"Auras/overdrive.aura", 1.33f, 1.1f}};
        for (const auto& [power, damageFactor, rangeFactor] : cases) {
            const PlanAction choosing = {
                .mKind = PlanAction::Kind::BoostAura, .mPlace = place, .mName = power};
            EXPECT_EQ(TryAction(choosing), *power != '\0');
            co_await Frames(5);
            EXPECT_NEAR(gun.GetDamage(), damage * damageFactor, 0.01f) << power;
            EXPECT_NEAR(gun.GetMaxRange(), range * rangeFactor, 0.1f) << power;
            const TowerFigures figures = GetTowerFigures(description, 1, &pad);
            EXPECT_NEAR(figures.mDamage, gun.GetDamage(), 0.01f) << power;
            EXPECT_NEAR(figures.mMaxRange, gun.GetMaxRange(), 0.1f) << power;
            EXPECT_NEAR(figures.mShotsPerSecond, 4.0f, 0.01f);
        }

        co_await ShowUpgradePanel(true, pad);
        co_await CheckScreen("UpgradeOnBoost");
        const std::string texts = GetShownTexts();
        EXPECT_THAT(texts, testing::HasSubstr("Overdrive\nIn use"));
        EXPECT_THAT(texts, testing::HasSubstr("Far sight\n100"));

        // The next level, the powers and the two sales. Far sight would take the place of Overdrive.
        f32 widestRing = 0.0f;
        const MessageListener listener({MessageType::TowerUIOverChanged}, [&](const KZMessage* message) {
            widestRing = std::max(widestRing, KZRead<MessageType::TowerUIOverChanged>(message)->mMaxRange);
        });
        EXPECT_EQ(ReadFigures("0"), "4.0 → 9.3|4.0|4.0 → 3.0|4.0 → 3.0|4.0|4.0");
        EXPECT_EQ(ReadFigures("1"), "165 → 176|165|165 → 203|165|165|165");
        EXPECT_NEAR(widestRing, range * 1.35f, 0.1f);

        const f32 resources = GetStat(KZStat::Resources);
        co_await Choose(Device::Keys, "$AURA_OVERDRIVE");
        co_await Frames(5);
        EXPECT_GE(GetStat(KZStat::Resources), resources);
        EXPECT_TRUE(gpGameUI->GetTowerUpgradePanel(1)->IsActive()) << "It can be bought twice.";
    });
}

TEST(TowerPanels, OfTwoPlayersLeaveEachOtherAlone) {
    PlayWithoutWarnings([]() -> GameScript {
        const_cast<MissionDescription*>(gpGameUI->FindMissionDescription("SaltGate"))->mMultiplayerMode =
            MultiplayerMode::OfflineTwoPlayers;
        const auto press = [](u32 player, u16 button) {
            GetDevices().SetPad(player - 1, {.mButtons = button});
            GetDevices().SetPad(player - 1, {});
            return Frames(3);
        };
        co_await press(1, 0);
        co_await press(2, 0);
        const MissionChoice saltGate = {.mAssetName = "Beta/SaltGate.mission"};
        co_await StartMission(saltGate);
        RuntimeHandle previewed = cNoHandle;
        bool isRoutePreviewed = false;
        const MessageListener listener(
            {MessageType::TowerUIOverChanged, MessageType::SetDisplayQueryPath},
            [&](const KZMessage* message) {
                if (const auto* preview = KZRead<MessageType::TowerUIOverChanged>(message))
                    previewed = preview->mBlockHandle;
                else
                    isRoutePreviewed = *KZRead<MessageType::SetDisplayQueryPath>(message);
            });
        const auto& pads = GetSessionWorld()->mBuildableBlocks;
        for (const i32 player : {2, 1})
            gpGameUI->ShowBuildUI(true, player, pads[static_cast<u32>(player)]->GetHandle(),
                                  GetSessionMissionSystem());
        co_await UntilShown("HudTowerBuildPanel");
        co_await UntilShown("HudTowerBuildPanelFlipped");
        EXPECT_EQ(previewed, pads[1]->GetHandle());
        co_await press(1, host::window::cPadLeft);
        EXPECT_TRUE(RunInMovie("return findTexts(findScene('HudTowerBuildPanel')).some(function (field) {"
                               "    return field.text.indexOf('pad_b') >= 0; });")
                        .GetBool());
        co_await press(1, host::window::cPadB);
        co_await UntilGone("HudTowerBuildPanel");
        EXPECT_EQ(previewed, pads[2]->GetHandle());
        EXPECT_TRUE(isRoutePreviewed);
        co_await press(2, host::window::cPadB);
        co_await UntilGone("HudTowerBuildPanelFlipped");
        EXPECT_EQ(previewed, cNoHandle);
        EXPECT_FALSE(isRoutePreviewed);

        const f32 resources = GetStat(KZStat::Resources, 1);
        gpGameUI->ShowMasterKeyPanel(true, 2);
        co_await UntilShown("HudMasterKeyPanel");
        co_await press(2, host::window::cPadA);
        co_await Within(2, "the purchase", [=] { return GetStat(KZStat::Resources, 2) < resources; });
        EXPECT_EQ(GetStat(KZStat::Resources, 1), resources);
    });
}

// The ring stays on the pad meanwhile.
TEST(TowerPanels, TakeTheKeysThatSteerTheRing) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        BuildableBlock& pad = *FindPad(GetGoodPlace(0));
        gpGameUI->ShowBuildUI(true, 1, pad.GetHandle(), GetSessionMissionSystem());
        co_await UntilShown("HudTowerBuildPanel");
        const auto getFocus = [] {
            return RunInMovie("return findScene('HudTowerBuildPanel').Pin.Box.buttons.indexOf(getFocus(1));")
                .GetInt();
        };
        const KZVector3 ring = GetGameplayMode().GetReticles()->Get(1)->GetPosition();
        const std::pair<KZInputCode, i32> presses[] = {
            {Keyboard_D, 1}, {Keyboard_D, 2}, {Keyboard_A, 1}, {Keyboard_RARROW, 2}, {Keyboard_LARROW, 1}};
        for (const auto& [key, focus] : presses) {
            co_await Press(key);
            EXPECT_EQ(getFocus(), focus) << key;
        }
        co_await Frames(30);
        EXPECT_LT((GetGameplayMode().GetReticles()->Get(1)->GetPosition() - ring).Length(), 1.0f);
    });
}

// Whatever has the focus, and also without the resources for anything.
TEST(TowerPanels, TellWhatTheTowerAchievesNow) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        gpStatsManager->SetStatValue(1, KZStat::Resources, 0.0f);
        const char* const ranges[] = {"150 → 160|150", "160 → 170|160", "170|170"}; // to upgrade, and to sell
        for (u16 level = 0; level < std::size(ranges); ++level) {
            BuildableBlock& pad = *FindPad(GetGoodPlace(level));
            EXPECT_TRUE(gTowerSystem->PlaceTowerOnBlock("gun", level, 1, &pad));
            co_await Within(20, "the gun",
                            [&] { return pad.GetOccupantTower() && pad.GetOccupantTower()->IsDeployed(); });
            co_await ShowUpgradePanel(true, pad);
            EXPECT_EQ(ReadFigures("1"), ranges[level]);
            co_await CheckScreen("UpgradeLevel" + std::to_string(level + 1));
            co_await ShowUpgradePanel(false, pad);
        }
    });
}

TEST(TowerPanels, AgreeWithThePageOfTowers) {
    PlayWithoutWarnings([]() -> GameScript {
        GetLandfall().mTowerTypeArrayMeaning = TowerTypeArrayMeaning::NoRestriction;
        co_await StartMission(cLandfall);
        gpGameUI->ShowBuildUI(true, 1, FindPad(GetGoodPlace(0))->GetHandle(), GetSessionMissionSystem());
        co_await UntilShown("HudTowerBuildPanel");
        gpUIManager->LoadScene("TowerEncyclopedia", "System", {});
        co_await UntilShown("TowerEncyclopedia");
        EXPECT_EQ(RunInMovie(R"(
            var panel = findScene('HudTowerBuildPanel');
            var page = findScene('TowerEncyclopedia').GetEntries();
            return panel.GetAvailableTowers().filter(function (tower) {
                var levels = page.filter(function (entry) { return entry.icon === tower.icon; })[0].levels;
                return levels.some(function (level, upgrade) {
                    var figures = panel.GetTowerFigures(tower.type, upgrade);
                    return Math.abs(level.damage - figures[0] * figures[2]) > 0.01 || level.range !== figures[1];
                });
            }).map(function (tower) { return tower.type; }).join();)")
                      .GetString(),
                  "");
    });
}

TEST(TowerPanels, BeginOnAWeaponWhereTheLastOneBuiltIsNotOffered) {
    PlayWithoutWarnings([]() -> GameScript {
        GetLandfall().mTowerTypeArrayMeaning = TowerTypeArrayMeaning::Excluded;
        co_await StartMission(cLandfall);
        gpGameUI->ShowBuildUI(true, 1, FindPad(GetGoodPlace(0))->GetHandle(), GetSessionMissionSystem());
        co_await UntilShown("HudTowerBuildPanel");
        EXPECT_EQ(
            RunInMovie("return readText(findScene('HudTowerBuildPanel').Pin.Box.details.Name);").GetString(),
            "Laser")
            << "and not on the boost tower, which comes first";
    });
}

// The bars of the second level, and then those of the third.
TEST(TowerPanels, BarsCompareWithAllTowers) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        const struct {
            const char *mType, *mBars;
        } cases[] = {{"missile", "47 65 40 94 69 34"}, {"meteor", "64 94 0 100 100 0"}};
        for (u32 place = 0; place < std::size(cases); ++place) {
            const auto& [type, bars] = cases[place];
            BuildableBlock& pad = *FindPad(GetGoodPlace(place));
            EXPECT_TRUE(gTowerSystem->PlaceTowerOnBlock(type, 1, 1, &pad));
            co_await ShowUpgradePanel(true, pad);
            EXPECT_EQ(
                RunInMovie("return findScene('HudTowerUpgradePanel').GetAvailableUpgrades().slice(7, 13)"
                           ".map(Math.round).join(' ');")
                    .GetString(),
                bars)
                << type;
            co_await ShowUpgradePanel(false, pad);
        }
    });
}

TEST(TowerPanels, TakeAClickBetweenTwoOffersForTheOneThatIsLit) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        BuildableBlock& pad = *FindPad(GetGoodPlace(0));
        gpGameUI->ShowBuildUI(true, 1, pad.GetHandle(), GetSessionMissionSystem());
        co_await UntilShown("HudTowerBuildPanel");
        // The mouse comes from the first offer, and stops just beside it.
        co_await ClickOn(
            "(function () { var offer = findScene('HudTowerBuildPanel').Pin.Box.buttons[0]; return {"
            "toStage: function () { return offer.toStage(offer.width + 4, offer.height / 2); }}; })()");
        co_await Within(20, "the tower", [&] { return pad.GetOccupantTower() != nullptr; });
    });
}

TEST(TowerPanels, FitIntoTheWindowWithAnyNumberOfOffers) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        gpGameUI->ShowBuildUI(true, 1, FindPad(GetGoodPlace(0))->GetHandle(), GetSessionMissionSystem());
        co_await UntilShown("HudTowerBuildPanel");
        for (const char* columns : {"1", "5"}) {
            for (const char* count : {"9", "30", "60"}) {
                const KZFlashValue fits = RunInMovie(std::string(R"(
                    var shop = findScene('HudTowerBuildPanel').Pin.add({type: 'Shop'});
                    for (var offers = []; offers.length < )") +
                                                     count + R"(;)
                        offers.push({icon: '', name: 'Mast', desc: 'One<br>Two<br>Three', cost: 1, bars: [[1, 1, 1, 1],
                            [1, 1, 1, 1], [1, 1, 1, 1]]});
                    shop.open('', offers, )" + columns +
                                                     R"(, 0);
                    shop.remove();
                    return shop.y >= 0;)");
                EXPECT_TRUE(fits.GetBool()) << count << " in " << columns;
            }
        }
    });
}

// The mouse lay there when the panel was last used, and the game puts the cursor on the first offer in between.
TEST(TowerPanels, SellWhatTheMouseComesBackTo) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        BuildableBlock& pad = *FindPad(GetGoodPlace(0));
        const std::string offers = "findScene('HudTowerBuildPanel').Pin.Box.buttons";
        for (const bool buys : {false, true}) {
            gpGameUI->ShowBuildUI(true, 1, pad.GetHandle(), GetSessionMissionSystem());
            co_await UntilShown("HudTowerBuildPanel");
            PointAt(offers + "[0]");
            PointAt(offers + "[1]");
            if (buys)
                gpGameUI->CurrentFocusSendPressedEvent(1);
            else
                gpGameUI->ShowBuildUI(false, 1, cNoHandle, nullptr);
            co_await UntilGone("HudTowerBuildPanel");
        }
        co_await Within(20, "the tower", [&] { return pad.GetOccupantTower() != nullptr; });
        EXPECT_EQ(pad.GetOccupantTower()->GetTowerDescription()->mTowerTypeName.GetView(), "inferno");
    });
}

} // namespace
