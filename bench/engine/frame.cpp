// What the frame costs around the game's own work: delivering a message, updating game objects, making and deleting
// them.

#include "bench/ratio.h"
#include "engine/core/kzgameobject.h"
#include "engine/messages/kzpost.h"
#include "tests/engine/plainworld.h"

#include <filesystem>
#include <memory>
#include <vector>

namespace {

constexpr u32 cNumObjects = 10000;

// Does next to nothing with a message, so that the time is that of the delivery. The sum gives the
// handler an effect.
class Target : public KZMessageTarget {
public:
    void HandleMessage(KZMessage* message) override { mSum += static_cast<u32>(message->mType); }

    u32 mSum = 0;
};

class Component : public KZComponent {
public:
    void Update(f32 deltaTime) override { mTime += deltaTime; }

    f32 mTime = 0.0f;

    KZ_CLASS(KZComponent, KZSerializable)
};

class Object : public KZGameObject {
public:
    bool WantsAsyncUpdate() override { return false; }
};

// The world is not used by name; the parameter shows that one must exist before objects are made
// and messages posted.
void MeasureMessages(PlainWorld&) {
    constexpr u32 cNumMessages = 100000;
    auto* target = KZCreate<Target>();
    KZMessage message;
    bench::Ratio(
        "message posted and delivered / virtual call and allocation", 5.0,
        [&] {
            for (u32 i = 0; i < cNumMessages; ++i) {
                // One allocation for each message, freed at the end of the turn: the least that a
                // queued message might cost.
                const std::unique_ptr<char[]> block(new char[sizeof message]);
                bench::Keep(block.get());
                // Called through the base class, as a delivery would.
                static_cast<KZMessageTarget*>(target)->HandleMessage(&message);
            }
        },
        [&] {
            for (u32 i = 0; i < cNumMessages; ++i)
                KZPost<MessageType::MobSpawned>(cNoHandle, target->GetHandle());
        });
}

void MeasureUpdates(PlainWorld&) {
    KZClassTypes::InstallFactories<Component>();
    std::vector<KZGameObject*> objects;
    std::vector<KZComponent*> components;
    for (u32 i = 0; i < cNumObjects; ++i) {
        objects.push_back(KZCreate<Object>());
        // Both lists share their index, so the bare loop can ask object i and update component i
        // without a lookup.
        components.push_back(objects.back()->AddComponent<Component>());
    }
    // Ends the frame in which the objects were made, so that this is not part of the first
    // measured update.
    PlainWorld::EndFrame();
    bench::Ratio(
        "update of 10,000 game objects / bare loop", 3.0,
        [&] {
            for (u32 i = 0; i < cNumObjects; ++i) {
                if (objects[i]->ShouldUpdate())
                    components[i]->Update(0.1f);
            }
        },
        [] { gpObjectManager->UpdateGameObjects(0.1f); }, 100);
}

// Ten times as many objects may take ten times as long, and a little more for the caches.
void MeasureLives(PlainWorld&) {
    // Takes a batch through its whole life: each object goes on the delete list as soon as it is
    // made, then come one update and the end of the frame.
    const auto live = [](u32 count) {
        for (u32 i = 0; i < count; ++i)
            gpObjectManager->AddToDeleteList(KZCreate<Object>());
        gpObjectManager->UpdateGameObjects(0.1f);
        PlainWorld::EndFrame();
    };
    bench::Ratio(
        "10,000 objects made and deleted / ten times 1,000", 1.5,
        [&] {
            // Ten batches of 1,000 against one of 10,000 make the same number of objects, so a
            // ratio of 1 means that the cost grows in step with the batch.
            for (u32 i = 0; i < 10; ++i)
                live(cNumObjects / 10);
        },
        [&] { live(cNumObjects); });
}

} // namespace

int main() {
    // Must come before the log is set up, whose file goes to the current folder.
    std::filesystem::current_path(std::filesystem::temp_directory_path());
    KZLog::InitializeGlobalLog();
    PlainWorld world;
    gArmorLevel = 4; // as in the program
    MeasureMessages(world);
    MeasureUpdates(world);
    MeasureLives(world);
}
