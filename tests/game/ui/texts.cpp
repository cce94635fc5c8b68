// Reads everything that the game can say, as a player does who looks at each tower, item, drifter and mission.

#include "engine/assets/kzdataassets.h"
#include "engine/online/kzitems.h"
#include "engine/online/kzonlinemanager.h"
#include "game/core/descriptions/descriptionassets.h"
#include "game/core/descriptions/itemdescription.h"
#include "game/core/descriptions/masterkeydescription.h"
#include "game/core/descriptions/missionevents.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/missions/missionsystem.h"
#include "game/core/mobs/mob.h"
#include "game/core/towers/tower.h"
#include "game/core/towers/towersystem.h"
#include "tests/game/ui/screens.h"

namespace {

constexpr const char* cBuildPanel = "HudTowerBuildPanel";
constexpr const char* cUpgradePanel = "HudTowerUpgradePanel";
constexpr const char* cOffers = "scene.Pin.Box.buttons";
constexpr const char* cOfferTexts = "[scene.Pin.Box.details.Name, scene.Pin.Box.details.Text]";

// Gives each of the scene's controls the focus in turn. Each must fill the fields. One script for all of them would run for
// too long under the address sanitizer.
void ReadAll(const std::string& sceneName, const std::string& controls, const std::string& fields) {
    const std::string scene = "var scene = findScene('" + sceneName + "'); return ";
    const auto count = static_cast<u32>(RunInMovie(scene + "num(" + controls + ".length)").GetNumber());
    EXPECT_GT(count, 0u) << sceneName;
    for (u32 index = 0; index < count; ++index) {
        const std::string control = controls + "[" + std::to_string(index) + "]";
        EXPECT_EQ(RunInMovie(scene + "readControl(" + control + ", " + fields + ");").GetString(), "")
            << sceneName << ", control " << index;
    }
}

GameScript ReadPanel(const char* name, BuildableBlock& pad) {
    const auto show = name == cBuildPanel ? &GameUI::ShowBuildUI : &GameUI::ShowUpgradeUI;
    (gpGameUI->*show)(true, 1, pad.GetHandle(), GetSessionMissionSystem());
    co_await UntilShown(name);
    ReadAll(name, cOffers, cOfferTexts);
    (gpGameUI->*show)(false, 1, cNoHandle, nullptr);
    co_await UntilGone(name);
}

TEST(Texts, OfEveryTowerOnABoostTower) {
    PlayWithoutWarnings([]() -> GameScript {
        constexpr u16 cNumLevels = 3;
        GetLandfall().mTowerTypeArrayMeaning = TowerTypeArrayMeaning::NoRestriction;
        co_await StartMission(cLandfall);
        co_await ReadPanel(cBuildPanel, *FindPad(GetGoodPlace(0)));
        for (u16 level = 0; level < cNumLevels; ++level)
            Build("boost", level);
        const auto getPad = [](u16 level) { return FindPad(GetGoodPlace(level)); };
        const auto areAll = [=](auto&& condition) {
            return [=] { return condition(*getPad(0)) && condition(*getPad(1)) && condition(*getPad(2)); };
        };
        KZArray<TowerDescription*> types;
        gTowerSystem->GetTowerDescriptionsForLevel(0, &types);
        for (const TowerDescription* type : types) {
            co_await Within(30, "free pads",
                            areAll([](const BuildableBlock& pad) { return pad.CanBuild(); }));
            co_await ReadPanel(cBuildPanel, *getPad(0));
            for (u16 level = 0; level < cNumLevels; ++level)
                EXPECT_TRUE(gTowerSystem->PlaceTowerOnBlock(type->mTowerTypeName, level, 1, getPad(level)));
            co_await Within(30, "the towers", areAll([](const BuildableBlock& pad) {
                                return pad.GetOccupantTower() && pad.GetOccupantTower()->IsDeployed();
                            }));
            for (u16 level = 0; level < cNumLevels; ++level) {
                co_await ReadPanel(cUpgradePanel, *getPad(level));
                gTowerSystem->SellTower(getPad(level), false);
            }
            gMobSystem->DespawnAllMobs();
        }
    });
}

TEST(Texts, OfEveryItemCommanderAndMission) {
    PlayWithoutWarnings([]() -> GameScript {
        constexpr u32 cFirstItem = 101, cLastItem = 110;
        for (u32 id = cFirstItem; id <= cLastItem; ++id)
            gpOnlineManager->GetItems()->AwardInternalItem(id);
        gpGameUI->OpenMainMenu(true);
        co_await UntilShown("MainMenu");
        co_await Choose(Device::Keys, "$MENU_PLAY");
        co_await UntilShown("MissionSelect");
        ReadAll("MissionSelect", "scene.Missions.List.rows.filter(function (row) { return row.visible; })",
                "[scene.Details.Name, scene.Details.Text]");
        co_await Choose(Device::Keys, "$MISSION_LANDFALL");
        co_await UntilShown("MissionMode");
        co_await Choose(Device::Keys, "$CONTINUE");
        co_await UntilShown("MissionLoadout");
        const std::string box = "scene.Container.Choices.";
        ReadAll("MissionLoadout", box + "Commanders.buttons.concat(" + box + "Items.buttons)",
                "[" + box + "Name, " + box + "Text]");
    });
}

TEST(Texts, OfEveryPageOfTheEncyclopedias) {
    PlayWithoutWarnings([]() -> GameScript {
        gTowerSystem->GetTowerDescription("gun", 0)->mLongDescriptionStringTableId = ""; // as in most mods
        for (const std::string name : {"TowerEncyclopedia", "AlienEncyclopedia"}) {
            gpUIManager->LoadScene(name.c_str(), "System", {});
            co_await UntilShown(name.c_str());
            ReadAll(name, "scene.Book.grid.buttons",
                    "[scene.Book.page.Name, scene.Book.page.Type, scene.Book.page.Text]");
            gpUIManager->RemoveAllScenesByName(name.c_str());
        }
    });
}

TEST(Texts, OfTheMasterKey) {
    PlayWithoutWarnings([]() -> GameScript {
        MissionChoice saltGate = {.mAssetName = "Beta/SaltGate.mission", .mCommander = "ilka"};
        co_await StartMission(saltGate);
        co_await Frames(10);
        gpStatsManager->SetStatValue(1, KZStat::TowersBuilt, 1.0f); // Otherwise there is nothing to save.
        co_await LeaveMission();
        // The saved game keeps its commander's weapon.
        saltGate.mCommander = "bram";
        saltGate.mResume = true;
        co_await StartMission(saltGate);
        gpGameUI->ShowMasterKeyPanel(true, 1);
        co_await UntilShown("HudMasterKeyPanel");
        EXPECT_EQ(
            RunInMovie("return translate(findScene('HudMasterKeyPanel').GetGeneralDetails().commandername);")
                .GetString(),
            "Scout Ilka");
        ReadAll("HudMasterKeyPanel", cOffers, cOfferTexts);

        gpGameUI->ShowMasterKeyPanel(false, 1);
        co_await UntilGone("HudMasterKeyPanel");
        GetSessionMissionSystem()->GetMasterKeyDescription()->mMasterKeyEventDescriptions[0]->mNameLocalized =
            "Open the gate";
        gpGameUI->ShowMasterKeyPanel(true, 1);
        co_await UntilShown("HudMasterKeyPanel");
        EXPECT_THAT(GetShownTexts(), testing::HasSubstr("Open the gate\nThis can be done only once."));
    });
}

TEST(Texts, OfEveryDrifter) {
    PlayWithoutWarnings([]() -> GameScript {
        co_await StartMission(cLandfall);
        for (const MobDescription* kind : gMobSystem->GetMobDescriptions()) {
            gMobSystem->DespawnAllMobs();
            co_await Frames(2);
            SpawnMob(kind->mMobName.GetUtf8Ptr(), 1.0f);
            co_await Within(5, "the drifter", [] { return !gMobSystem->GetMobs().empty(); });
            gpGameUI->ShowMobInfo(true, 1, gMobSystem->GetMobs()[0]);
            co_await UntilShown("MobInfo");
            ReadAll("MobInfo", "[null]", "[scene.Pin.Box.Name, scene.Pin.Box.Text]");
        }
    });
}

// The subtitle of a line has the name of its cue.
TEST(Texts, OfEveryLineThatIsSpoken) {
    Play([]() -> GameScript {
        KZArray<KZString> names;
        for (const char* pattern : {"*.script", "*.events"})
            gpAssetManager->GetAllAssetNames(pattern, &names);
        u32 numLines = 0;
        const auto read = [&](const auto& events) {
            for (const MissionScriptEvent* event : events) {
                const auto* line = dynamic_cast<const PlaySoundMissionEvent*>(event);
                if (!line || !line->mHasSubtitle)
                    continue;
                KZString text;
                EXPECT_TRUE(gpGameManager->GetString(line->mCueName, &text) && !text.IsEmpty())
                    << line->mCueName.GetUtf8Ptr();
                ++numLines;
            }
        };
        for (const KZString& name : names) {
            KZAssetReference<KZSerializedDataAsset> asset;
            asset.Request(name);
            co_await Until([&] { return asset->IsLoaded(); });
            if (const auto* script = GetRecord<MissionScriptDescription>(asset.Get()))
                read(script->mScriptEvents);
            if (const auto* events = GetRecord<EventsDescription>(asset.Get())) {
                for (const Event* event : events->mEvents)
                    read(event->mScriptEvents);
            }
        }
        EXPECT_GT(numLines, 20u);
    });
}

} // namespace
