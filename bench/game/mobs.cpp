// How the cost of mobs grows with their number. They walk on parallel roads, one mob to 10 units of road.

#include "bench/ratio.h"
#include "tests/game/simulation.h"
#include "tests/playerfolder.h"

namespace {

constexpr u32 cMostMobs = 10000;
constexpr u32 cMobsOnARoad = 250;
constexpr f32 cMobSpacing = 10.0f;
constexpr f32 cRoadSpacing = 200.0f;
constexpr f32 cNodeSpacing = 30.0f;
constexpr u32 cNodesOnARoad = 150;
constexpr u32 cNumDeaths = 1000;

class Crowd : public Simulation {
public:
    explicit Crowd(u32 numMobs) {
        BuildLevel();
        const u32 numRoads = numMobs / cMobsOnARoad;
        for (const char* name : {cHousingName, cSpawnName})
            LayRoads(gPathSystem->GetPathGraph(name), numRoads);
        for (u32 i = 0; i < numMobs; ++i)
            SpawnMobAt("drifter", GetPlace(i % numRoads, static_cast<f32>(i / numRoads) * cMobSpacing));
        RunFor(2.0f);
    }

    // Every turn does the same amount of work, so that a busy machine interrupts large and small crowds alike.
    double TimeFrame() {
        const u32 numFrames = cMostMobs / static_cast<u32>(gMobSystem->GetMobs().size());
        double best = 1e30;
        for (u32 turn = 0; turn < 30; ++turn)
            best = std::min(best, bench::Seconds([&] { RunFrames(numFrames); }) / numFrames);
        return best;
    }

    // The hits, the reports of the deaths, and the deletions. The frames between them do not count.
    double TimeDeaths() {
        RunFrames(1);
        KZArray<Mob*> victims;
        const auto& mobs = gMobSystem->GetMobs();
        for (size_t i = 0; i < cNumDeaths; ++i)
            victims.push_back(mobs[i * mobs.size() / cNumDeaths]);
        double seconds = bench::Seconds([&] {
            for (const Mob* mob : victims)
                Damage(mob, 1e6f);
            gMobSystem->Update(0.0f);
        });
        RunFrames(5);
        seconds += bench::Seconds([&] {
            for (const Mob* mob : victims)
                KZPost<MessageType::MobDespawn>(cNoHandle, mob->GetHandle(), mob->GetHandle());
            const KZFrameJobScope scope(KZFrameJob::EndFrame);
            gpObjectManager->ProcessDeleteList(true);
        });
        return seconds;
    }

private:
    static KZVector3 GetPlace(u32 road, f32 distance) {
        return {distance - 2000.0f, static_cast<f32>(road) * cRoadSpacing - 4000.0f, 0.0f};
    }

    // All roads end at one destination, which no mob reaches during the run.
    static void LayRoads(PathGraph* graph, u32 numRoads) {
        graph->Clear();
        PathNode* destination = graph->AddNode({3000.0f, 0.0f, 0.0f});
        for (u32 road = 0; road < numRoads; ++road) {
            PathNode* last = nullptr;
            for (u32 i = 0; i < cNodesOnARoad; ++i) {
                PathNode* node =
                    graph->AddNode(GetPlace(road, static_cast<f32>(i) * cNodeSpacing), PathNodeKind::Road);
                graph->AddEdge(std::exchange(last, node), node, false);
            }
            graph->AddEdge(last, destination, false);
        }
        graph->SetDestinationNode(destination);
    }
};

} // namespace

int main() {
    const TemporaryPlayerFolder folder;
    const u32 sizes[] = {cMostMobs / 4, cMostMobs};
    double frame[] = {1e30, 1e30}, deaths[] = {1e30, 1e30};
    for (u32 turn = 0; turn < 3; ++turn) {
        for (u32 i = 0; i < 2; ++i) {
            Crowd crowd(sizes[i]);
            frame[i] = std::min(frame[i], crowd.TimeFrame());
            deaths[i] = std::min(deaths[i], crowd.TimeDeaths());
        }
    }
    for (u32 i = 0; i < 2; ++i)
        std::printf("%u mobs: a frame %.2f ms, %u deaths %.2f ms\n", sizes[i], frame[i] * 1e3, cNumDeaths,
                    deaths[i] * 1e3);
    bench::Report("mobs: a frame with 10,000 against 2,500", frame[1] / frame[0], 5.0);
    bench::Report("mobs: 1,000 deaths among 10,000 against 2,500", deaths[1] / deaths[0], 2.0);
}
