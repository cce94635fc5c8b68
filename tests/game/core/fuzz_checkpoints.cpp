// Restores any bytes as the state of a fight on a small level: blocks, mobs, towers, shots, cores and auras. This is
// the largest part of a resume file, and it runs here many times faster than in fuzz_resume.

#include "engine/core/auras/kzauracontainer.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kztowerpayloads.h"
#include "game/core/world/simulationstep.h"
#include "tests/fuzzing.h"
#include "tests/game/simulation.h"
#include "tests/game/storedfiles.h"

namespace {

// The level is kept from one input to the next, because building it costs time. Only the fight on
// it is cleared, unless an input was rejected.
class Checkpoints : public FuzzTarget, Simulation {
public:
    // Logging is cut off because rejected bytes may be reported in great numbers.
    Checkpoints() : Simulation("-numjobthreads 2") {
        for (const char* listener : {"Screen", "File", "Simulation"})
            gpLog->RemoveListener(listener);
    }

private:
    // Each tower fights another kind of mob, which is about to take a core.
    std::vector<std::string> MakeSeeds() override {
        constexpr std::pair<const char*, const char*> cFights[] = {
            {"gun", "drifter"},      {"inferno", "skitter"},   {"laser", "warden"}, {"cannon", "brute"},
            {"temporal", "strider"}, {"concussion", "mender"}, {"meteor", "brood"}, {"missile", "glider"},
            {"tesla", "colossus"},   {"boost", "shade"}};
        std::vector<std::string> seeds;
        for (const auto& [tower, mob] : cFights) {
            BuildSmallLevel();
            auto* spawn = KZCreate<KZMessageData_TowerSpawn>();
            spawn->mTowerName = tower;
            spawn->mBuildPos = GetPad(0)->GetBuildPosition();
            spawn->mPlayerId = 1;
            KZPost<MessageType::TowerSpawn>(cNoHandle, cSubscribers, spawn);
            RunFor(1.5f);
            SpawnMob(mob, 100.0f);
            // The waits add up, so the two seeds of each fight are saved 1.7 and 4.2 seconds after
            // the mob appears. Ten fights give 20 seeds.
            for (const f32 seconds : {1.7f, 2.5f}) {
                RunFor(seconds);
                seeds.push_back(Save());
            }
            DestroyLevel();
        }
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        if (GetWorld()->mBlocks.empty())
            BuildSmallLevel();
        // What the previous input left behind must go first, or it would mix with the restored
        // fight.
        ClearFight();
        KZStream stream;
        stream.AttachBuffer(bytes.data(), bytes.size());
        // A failed read may already have changed some blocks, so the whole level is destroyed. The
        // next run finds no blocks and builds it anew.
        if (!Serialize(&stream, false)) {
            DestroyLevel();
            return false;
        }
        // The blocks come from the input, so the paths are computed again before any mob moves
        // along them.
        RebuildPaths();
        RunFrames(6);
        // The bytes are not needed. The call checks that a restored fight which has run for some
        // frames can be saved again.
        Save();
        return true;
    }

    void BuildSmallLevel() { BuildLevel({" P....", "G..HH.", "  .HH.", "  ...."}, 2); }

    void ClearFight() {
        ClearSimulation();
        RunFrames(2);
    }

    void DestroyLevel() {
        GetWorld()->DestroyWorldObjects();
        ClearFight();
    }

    std::string Save() {
        KZStream stream;
        stream.OpenGrowingBuffer();
        Require(Serialize(&stream, true), "The fight can be saved.");
        return GetBytes(stream);
    }

    // One chain serves both directions, so its order is the layout of the data and cannot differ
    // between saving and loading. It stops at the first part that fails. When reading, it also
    // refuses a skipped block and bytes left over at the end, and PostSerialize runs only when all
    // this has succeeded.
    bool Serialize(KZStream* stream, bool isWriting) {
        KZSerializeContext context;
        const auto serialize = [&](auto*... systems) {
            // The fold goes through the systems from left to right and stops at the first that
            // fails.
            return (KZSerializeContext::SerializeObject(&context, stream, isWriting, systems) && ...);
        };
        // The list is filled only for writing. When reading, it receives the containers from the
        // stream.
        KZArray<KZAuraContainer*> auras;
        if (isWriting)
            auras.assign(KZAuraContainer::GetAll().begin(), KZAuraContainer::GetAll().end());
        const bool ok = KZSerializeContext::SerializeVersion(&context, stream, isWriting) &&
                        GetWorld()->SerializeCheckpoint(&context, stream, isWriting) &&
                        serialize(gMobSystem, gTowerSystem, gPowerCoreSystem) &&
                        KZSerialize(&context, stream, isWriting, &auras) &&
                        (isWriting || (!context.mSkippedBlock && stream->GetBytesLeft() == 0)) &&
                        context.PostSerialize(isWriting);
        // Objects created by a read that failed halfway belong to no complete fight and would
        // otherwise stay for the next input.
        if (!ok)
            context.DestroyCreatedObjects();
        return ok;
    }
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Checkpoints>();
}
