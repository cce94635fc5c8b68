#include "game/gameplaymode/contentmistakes.h"

#include "game/core/descriptions/blockdescription.h"
#include "game/core/descriptions/mobdescription.h"
#include "game/core/descriptions/projectiledescription.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/missions/eventssystem.h"
#include "tests/game/simulation.h"

#include <gmock/gmock.h>

#include <algorithm>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(ContentMistakes, AreLoggedForEveryKindOfRecord) {
    Simulation simulation;
    auto* events = KZCreate<EventsSystem>();
    const auto report = [&] {
        ReportContentMistakes(*events);
        return std::exchange(simulation.mComplaints, {});
    };
    EXPECT_THAT(report(), IsEmpty()) << "the game's own content has none";

    TowerDescription* gun = gTowerSystem->GetTowerDescription("gun", 0);
    TowerDescription* cannon = gTowerSystem->GetTowerDescription("cannon", 0);
    SpecialWeaponDescription* salvage = gTowerSystem->GetSpecialWeaponDescription("salvage");
    auto* blast =
        dynamic_cast<ResourceBlastControllerDescription*>(salvage->mControllerDescriptions[0].Get());
    KZArray<BlockDescription*> blocks;
    gBlockContent->GetBlockDescriptions(&blocks);
    const auto mast = std::ranges::find(blocks, "idle", &BlockDescription::mOnLoadAnimationBucketName);
    const struct {
        KZString* mName;
        const char* mReport;
    } cNames[] = {
        {&gun->mYawAimNodeName, "The tower \"gun\" of level 0 names the bone \"wrong\""},
        {&gun->mMobTargetNodeName, "aims at the bone \"wrong\", which no mob has"},
        {&cannon->mControllerDescriptions[0]->mFireProjectileTypeName, "names the projectile \"wrong\""},
        {&gTowerSystem->GetProjectileDescription("meteor")->mStreamerImpactParticleName,
         "The projectile \"meteor\" names the particle effect \"wrong\""},
        {&blast->mMobHitParticleEffect, "\"salvage\" names the particle effect \"wrong\""},
        {&gMobSystem->GetMobDescription("drifter")->mAnimate_Walk,
         "The mob \"drifter\" names the animation \"wrong\""},
        {&(*mast)->mOnLoadAnimationBucketName, "names the animation bucket \"wrong\""},
    };
    for (const auto& [name, text] : cNames) {
        const KZString right = std::exchange(*name, "wrong");
        EXPECT_THAT(report(), ElementsAre(HasSubstr(text)));
        *name = right;
    }
    gpObjectManager->AddToDeleteList(events);
}

} // namespace
