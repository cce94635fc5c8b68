/*
 * Checks how copying a record treats the objects it owns: a copy into an empty record makes new
 * objects, while a copy over a filled one reuses those whose class still fits. Safe pointers taken
 * before each step show which objects survived, and DestroyOwnedObjects frees what a record owns.
 */
#include "engine/core/app/kzengineclasses.h"
#include "engine/fileio/kzserialize.h"
#include "game/gameclasses.h"
#include "game/core/descriptions/spawnevents.h"
#include "game/core/descriptions/towerdescription.h"
#include "game/core/blocks/blockeditorproperties.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class GameRecords : public testing::Test {
protected:
    // Make creates objects by their type hash, so the factories have to be installed before a test
    // body runs.
    GameRecords() {
        InstallGameFactories();
        InstallEngineFactories();
        KZClassTypes::Create();
        SetPlainSerializableHooks();
    }
};

template <class T>
KZOwned<T> Make() {
    // The cast is not checked; it relies on the factory returning the class that belongs to the
    // hash.
    return static_cast<T*>(CreateSerializableByTypeHash(T::cTypeHash));
}

TEST_F(GameRecords, CopiesOwnObjectsOfTheirOwn) {
    // An event hangs in a record that is held by value, and two owners share it.
    BlockEditorProperties properties;
    properties.mEventsDescription.mEvents.assign(2, Make<Event>());
    Event* event = properties.mEventsDescription.mEvents[0];
    event->mScriptEvents = {Make<SpawnGroundMobsEvent>(), Make<WaitTimeMissionEvent>()};
    static_cast<WaitTimeMissionEvent*>(event->mScriptEvents[1].Get())->mWaitTime = 2.5f;

    BlockEditorProperties copy;
    ASSERT_TRUE(KZCopySerializable(&properties, &copy));
    const KZSafePtr<KZSerializable> original = event;
    // The originals are destroyed before the copy is looked at, so a copy that merely pointed to
    // them would be found out. The list keeps its two places, now empty.
    properties.DestroyOwnedObjects();
    EXPECT_FALSE(original);
    EXPECT_THAT(properties.mEventsDescription.mEvents, ElementsAre(nullptr, nullptr));

    ASSERT_EQ(copy.mEventsDescription.mEvents.size(), 2);
    // Sharing survives the copy: both places hold one new event, not two equal ones.
    EXPECT_EQ(copy.mEventsDescription.mEvents[0].Get(), copy.mEventsDescription.mEvents[1].Get());
    const auto& script = copy.mEventsDescription.mEvents[0]->mScriptEvents;
    ASSERT_EQ(script.size(), 2);
    EXPECT_TRUE(script[0]->IsA(SpawnMobsEvent::ClassType()));
    EXPECT_EQ(static_cast<WaitTimeMissionEvent*>(script[1].Get())->mWaitTime, 2.5f);
    copy.DestroyOwnedObjects();
}

TEST_F(GameRecords, AReloadKeepsTheObjectsWhoseClassStays) {
    const auto makeWait = [](f32 seconds) {
        KZOwned<MissionScriptEvent> event = Make<WaitTimeMissionEvent>().Get();
        static_cast<WaitTimeMissionEvent*>(event.Get())->mWaitTime = seconds;
        return event;
    };
    Event event, file;
    event.mScriptEvents = {makeWait(1), makeWait(2), makeWait(3)};
    file.mScriptEvents = {makeWait(4), Make<SpawnGroundMobsEvent>().Get()};
    // Place 0 has the same class in both lists, place 1 changes its class and place 2 has no
    // counterpart in the file.
    const KZSafePtr<MissionScriptEvent> kept = event.mScriptEvents[0].Get(),
                                        replaced = event.mScriptEvents[1].Get(),
                                        removed = event.mScriptEvents[2].Get();
    ASSERT_TRUE(KZCopySerializable(&file, &event));
    ASSERT_EQ(event.mScriptEvents.size(), 2);
    // The address stays the same and only the value changes from 1 to 4, so pointers held
    // elsewhere remain valid.
    EXPECT_TRUE(kept && event.mScriptEvents[0].Get() == kept.Get());
    EXPECT_EQ(static_cast<WaitTimeMissionEvent*>(kept.Get())->mWaitTime, 4);
    EXPECT_TRUE(event.mScriptEvents[1]->IsA(SpawnGroundMobsEvent::ClassType()));
    EXPECT_FALSE(replaced || removed);

    // An object in two places cannot become two objects.
    Event shared;
    // Both places hold one object, but the file has two with the values 6 and 7. Reusing it twice
    // would let the second value overwrite the first.
    shared.mScriptEvents.assign(2, makeWait(5));
    file.DestroyOwnedObjects();
    file.mScriptEvents = {makeWait(6), makeWait(7)};
    ASSERT_TRUE(KZCopySerializable(&file, &shared));
    EXPECT_NE(shared.mScriptEvents[0].Get(), shared.mScriptEvents[1].Get());
    for (Event* owner : {&event, &file, &shared})
        owner->DestroyOwnedObjects();
}

} // namespace
