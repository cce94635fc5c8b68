// How long towers take to choose their targets: renewing the candidates, ranking them, and testing the best
// ones for range, stealth and line of sight.

#include "bench/ratio.h"
#include "game/core/controllers/towercontroller.h"
#include "game/core/towers/tower.h"
#include "tests/game/simulation.h"

#include <ctime>
#include <random>

namespace {

constexpr f32 cRange = 150.0f;
constexpr f32 cMobSpacing = 10.0f;
constexpr f32 cRoadSpacing = 100.0f; // This puts about 70 mobs in range of each tower.
constexpr u32 cMobsPerTower = 10;

struct FlatMob {
    f32 x, y, z, mHealth;
};

// Rows of towers alternate with roads, on which the mobs stand ten units apart in the order of their arrival.
class Field : public Simulation {
public:
    explicit Field(u32 numTowers) {
        BuildLevel();
        gMobSystem->GetMobDescription("drifter")->mIsImmobile = true;
        KZArray<TowerDescription*> types;
        gTowerSystem->GetTowerDescriptionsForLevel(0, &types);
        for (TowerDescription* type : types) {
            TowerControllerDescription& weapon = *type->mControllerDescriptions[0];
            weapon.mMinimumRange = std::min(weapon.mMinimumRange, 30.0f);
            weapon.mMaximumRange = cRange;
        }

        const u32 numMobs = numTowers * cMobsPerTower;
        const f32 side = std::sqrt(static_cast<f32>(numMobs) * cMobSpacing * cRoadSpacing);
        const auto columns = static_cast<u32>(std::ceil(std::sqrt(numTowers)));
        const auto place = [&](u32 cell) {
            return (static_cast<f32>(cell) + 0.5f) * cRoadSpacing - side / 2;
        };
        for (u32 i = 0; i < numTowers; ++i) {
            Tower* tower = nullptr;
            gTowerSystem->CreateTower(types[i % types.size()]->mTowerTypeName, 0, 1, &tower, nullptr);
            tower->SetWorldPosition({place(i % columns), place(i / columns), 0.0f});
            tower->RequestDeploy();
        }
        RunFor(2);

        std::mt19937 random(1);
        std::uniform_real_distribution<f32> across(-20, 20), health(1000, 2000);
        for (u32 i = 0; i < numMobs; ++i) {
            const f32 along = static_cast<f32>(i) * cMobSpacing;
            const f32 road = std::floor(along / side) * cRoadSpacing;
            const FlatMob mob = {std::fmod(along, side) - side / 2, road - side / 2 + across(random), 0,
                                 health(random)};
            mFlatMobs.push_back(mob);
            SpawnMobAt("drifter", {mob.x, mob.y, mob.z}, mob.mHealth);
        }
        RunFrames(4);
    }

    // It walks over the towers as the object manager's passes do.
    static void ChooseTargets() {
        const std::vector<KZGameObject*> towers(gTowerSystem->GetTowers().begin(),
                                                gTowerSystem->GetTowers().end());
        u32 found = 0;
        KZForEachPrefetched(towers, [&](KZGameObject* tower) {
            TowerController* weapon = static_cast<Tower*>(tower)->GetController(0);
            weapon->RefreshTargetLists();
            found += weapon->AcquireTarget();
        });
        KZ_ASSERT(found > gTowerSystem->GetTowers().size() * 9 / 10, "Only %u towers have a target.", found);
    }

    // Each tower looks at every mob for the weakest one in range.
    void ScanFlatArray() const {
        for (const Tower* tower : gTowerSystem->GetTowers()) {
            const KZVector3 centre = tower->GetWorldPlacement().mPosition;
            const FlatMob* best = nullptr;
            for (const FlatMob& mob : mFlatMobs) {
                const f32 x = mob.x - centre.x, y = mob.y - centre.y, z = mob.z - centre.z;
                if (x * x + y * y + z * z <= cRange * cRange && (!best || mob.mHealth < best->mHealth))
                    best = &mob;
            }
            bench::Keep(best);
        }
    }

private:
    std::vector<FlatMob> mFlatMobs;
};

// The two fields cannot be timed in turns, so this counts processor time, which a busy machine disturbs less.
f64 TimeChoices() {
    std::clock_t best = std::numeric_limits<std::clock_t>::max();
    for (u32 turn = 0; turn < 25; ++turn) {
        const std::clock_t start = std::clock();
        Field::ChooseTargets();
        best = std::min(best, std::clock() - start);
    }
    return static_cast<f64>(best);
}

} // namespace

int main() {
    f64 small = 0.0;
    {
        const Field field(1000);
        bench::Ratio(
            "towers: 1,000 choose targets, to scans of 10,000 mobs", 1.0, [&] { field.ScanFlatArray(); },
            Field::ChooseTargets, 15);
        small = TimeChoices();
    }
    const Field field(4000);
    bench::Report("towers: 4 times the towers and mobs", TimeChoices() / small, 5.0);
}
