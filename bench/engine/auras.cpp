/*
 * Measures two costs of auras: finding objects within a radius through a spatial partition, and
 * stepping the auras that objects carry. The first part compares the partition with a linear scan
 * over the same random points and needs no world. The second serializes an aura description into
 * an asset, loads it in an AssetWorld, stacks it on 5,000 objects and times their property bags
 * directly. Its three goals build on each other, since the auras of one remain for the next.
 */
#include "engine/core/auras/kzaura.h"
#include "engine/core/auras/kzaurasystem.h"
#include "bench/ratio.h"
#include "engine/assets/kzdataassets.h"
#include "engine/core/kzgameobject3d.h"
#include "engine/fileio/kzserialize.h"
#include "tests/engine/assets/assetworld.h"

#include <random>

namespace {

// Queries that find some 20 of 10,000 objects, against looking at all of them.
void MeasureQueries() {
    constexpr u32 cNumObjects = 10000, cNumQueries = 1000;
    // A circle of this radius covers about 801,000 of the 400 million square units of the field,
    // so 10,000 even points give about 20 hits, fewer near the edge.
    constexpr f32 cRadius = 505;
    std::mt19937 random(1);
    std::uniform_real_distribution<f32> coordinate(-9999, 9999);
    KZRect bounds;
    bounds.Set(-10000, -10000, 20000, 20000);
    KZSpatialPartition partition(bounds, 16, 5);
    KZArray<KZSpatialPartition::Entry> entries;
    for (u32 handle = 1; handle <= cNumObjects; ++handle)
        entries.push_back({coordinate(random), coordinate(random), 0, handle});
    partition.Build(entries);

    KZArray<RuntimeHandle> found;
    const auto scan = [&] {
        for (u32 query = 0; query < cNumQueries; ++query) {
            found.clear();
            for (const KZSpatialPartition::Entry& entry : entries) {
                // The first 1,000 entries serve as centres, so each query finds at least its own
                // point.
                const f32 x = entry.x - entries[query].x, y = entry.y - entries[query].y;
                if (x * x + y * y <= cRadius * cRadius)
                    found.push_back(entry.mHandle);
            }
        }
    };
    const auto query = [&] {
        for (u32 i = 0; i < cNumQueries; ++i) {
            found.clear();
            partition.QueryRadius({entries[i].x, entries[i].y, 0}, cRadius, found);
        }
    };
    bench::Ratio("auras: 1,000 radius queries of 20 hits, to a scan of all", 0.05, scan, query);
}

// Writes the version and then the object, in the order the loader is to read them, and copies out
// just the bytes up to the stream's position, not the whole buffer of 4096.
std::string MakeAuraFile() {
    KZAuraDescription description;
    description.mFlags = KZAuraFlags::Mobs;
    description.mTickPeriod = 0.5f;
    description.mDecayPeriod = 1000.0f;
    description.mPersistentEffects.resize(1);
    KZStream stream;
    KZSerializeContext context;
    stream.AllocateBuffer(4096);
    KZSafePtr<KZSerializable> object = &description;
    KZSerializeContext::SerializeVersion(&context, &stream, true);
    KZSerialize(&context, &stream, true, &object);
    return {reinterpret_cast<const char*>(stream.GetBuffer()), stream.GetPosition()};
}

// Fixed steps of 5,000 objects with 1 to 16 auras each, as a share of the 0.03 s that a step stands for.
void MeasureSteps() {
    constexpr f32 cStep = 0.03f;
    // 34 steps of 0.03 s are 1.02 s, long enough for two tick periods of 0.5 s at each goal and
    // far short of the decay period.
    constexpr u32 cNumObjects = 5000, cNumSteps = 34;
    AssetWorld world;
    world.Add("tick.aura", MakeAuraFile(), KZSerializedDataAsset::cTypeHash);
    world.WriteDatabase();
    world.Start();
    KZAsset* asset = nullptr;
    world.InUpdate([&] { asset = AssetWorld::Request("tick.aura"); });
    world.WaitUntil([&] { return asset->IsLoaded(); });
    world.InUpdate([&] {
        KZArray<KZGameObject3D*> objects;
        for (u32 i = 0; i < cNumObjects; ++i) {
            objects.push_back(KZCreate<KZGameObject3D>());
            // The same flag that MakeAuraFile puts into the description.
            objects.back()->GetAuraPropertyBag().mTargetMask = KZAuraFlags::Mobs;
        }
        // Not reset between goals: the loop below adds 1, then 3, then 12 auras to each object,
        // each round with its own number from 1000 up.
        u32 numAuras = 0;
        for (const u32 goal : {1, 4, 16}) {
            for (; numAuras < goal; ++numAuras)
                for (const KZGameObject3D* object : objects)
                    SendAuraStackMessage(object->GetHandle(), "tick.aura", 1, 1000 + numAuras, nullptr,
                                         cNoHandle, true);
            const double seconds = bench::Seconds([&] {
                for (u32 step = 0; step < cNumSteps; ++step)
                    for (KZGameObject3D* object : objects)
                        object->GetAuraPropertyBag().Update(cStep);
            });
            char name[64];
            std::snprintf(name, sizeof name, "auras: a step of 5,000 objects with %u auras, to 0.03 s", goal);
            // Time for one step, divided by the time it stands for: 0.34 s for 34 steps is 0.01 s
            // each, a share of 0.33.
            bench::Report(name, seconds / cNumSteps / static_cast<double>(cStep), goal <= 4 ? 0.33 : 1.0);
        }
        for (KZGameObject3D* object : objects)
            gpObjectManager->AddToDeleteList(object);
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    });
    // Gives the deletions and the release a frame before the world goes.
    world.WaitFrames(1);
}

} // namespace

int main() {
    MeasureQueries();
    MeasureSteps();
}
