/*
 * Drives the object manager through a small world and checks who is called, in which order, and
 * when objects are born and die. Actors and parts append to one list of notes owned by the
 * fixture, so an expected list states both the participants and their order. Update() empties that
 * list, runs one update and returns what was noted. Deletions and new components wait for
 * EndFrame(), so the tests alternate the two calls. The last test needs no world: it compares the
 * handle table with a std::map.
 */
#include "engine/core/kzgameobject3d.h"
#include "engine/messages/kzpost.h"
#include "tests/engine/world.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <functional>
#include <random>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

using Notes = std::vector<std::string>;

class Actor : public KZGameObject3D {
public:
    ~Actor() override {
        // Runs in the midst of a deletion, which lets a test queue another object from there.
        if (mOnEnd)
            mOnEnd();
    }
    bool WantsAsyncUpdate() override { return false; }
    void Update(f32 deltaTime) override {
        // Noted before the base class runs, so whatever the base update triggers stands behind it
        // in the list.
        mpNotes->push_back(mNote);
        KZGameObject3D::Update(deltaTime);
    }
    void HandleMessage(KZMessage* message) override {
        mpNotes->push_back(mNote + " heard");
        KZGameObject3D::HandleMessage(message);
    }

    std::string mNote;
    // Update() and HandleMessage() use this without a null check, so it must be set before the
    // first of them; Make() does so.
    Notes* mpNotes = nullptr;
    std::function<void()> mOnEnd;
};

class Part : public KZComponent {
public:
    void Update(f32) override { mpNotes->push_back("part"); }
    void HandleMessage(KZMessage* message) override {
        mpNotes->push_back("part heard");
        if (mClaims)
            message->SetHandled();
    }

    // AddComponent() leaves this null, so the test fills it in before the part is updated or gets
    // a message.
    Notes* mpNotes = nullptr;
    bool mClaims = false;

    KZ_CLASS(KZComponent, KZSerializable)
};

class Objects : public World {
protected:
    Actor* Make(const char* note) {
        auto* actor = KZCreate<Actor>();
        actor->mNote = note;
        actor->mpNotes = &mNotes;
        return actor;
    }
    Notes Update() {
        mNotes.clear();
        gpObjectManager->UpdateGameObjects(0.1f);
        return mNotes;
    }

    Notes mNotes;
};

TEST_F(Objects, HaveHandlesAndNames) {
    auto* named = KZCreate<KZGameObject>("Lantern Station");
    auto* unnamed = KZCreate<KZGameObject>();
    EXPECT_EQ(named->GetName(), KZString("lantern station"));
    // The default name is built from the handle, and handles are given out in sequence: if the
    // first object got 1000, the second is kzgameobject_1001.
    EXPECT_EQ(unnamed->GetName(), KZFormat("kzgameobject_%u", named->GetHandle() + 1));
    EXPECT_GE(named->GetHandle(), cFirstRuntimeHandle);
    EXPECT_EQ(gpObjectManager->GetObjectByHandle(named->GetHandle()), named);

    // A fixed handle stays with the first object that gets it.
    gpObjectManager->ChangeHandle(named, cGameWorldHandle);
    // The handle is taken by now, so this must not displace the first object, nor may deleting the
    // loser clear the entry of the winner.
    gpObjectManager->ChangeHandle(unnamed, cGameWorldHandle);
    EXPECT_EQ(named->GetName(), KZString("lantern station"));
    gpObjectManager->DeleteObject(unnamed);
    EXPECT_EQ(gpObjectManager->GetObjectByHandle(cGameWorldHandle), named);
    gpObjectManager->DeleteObject(named);
    EXPECT_EQ(gpObjectManager->GetObjectByHandle(cGameWorldHandle), nullptr);
}

TEST_F(Objects, DieOnceAtTheEndOfTheFrame) {
    Actor* actor = Make("actor");
    Actor* heir = Make("heir");
    const KZSafePtr<Actor> pointer = actor;
    const u32 numObjects = gpObjectManager->GetNumLiveObjects();
    int numDeaths = 0;
    actor->mOnEnd = [&] {
        ++numDeaths;
        gpObjectManager->AddToDeleteList(heir); // waits for the next frame
    };
    gpObjectManager->AddToDeleteList(actor);
    // Queued twice on purpose; the destructor may still run only once.
    gpObjectManager->AddToDeleteList(actor);
    // Queued objects still take part in the update of the current frame.
    EXPECT_THAT(Update(), ElementsAre("actor", "heir"));
    EndFrame();
    EXPECT_EQ(pointer, nullptr);
    EXPECT_EQ(numDeaths, 1);
    // Only the actor is gone: the heir was queued during the deletions and still counts as alive.
    EXPECT_EQ(gpObjectManager->GetNumLiveObjects(), numObjects - 1);
    EXPECT_THAT(Update(), ElementsAre("heir"));
    EndFrame();
    EXPECT_THAT(Update(), IsEmpty());

    // More objects than the ring buffer takes. The overflow is reported, yet none is lost:
    // afterwards only the actor and the heir are missing from the first count.
    for (int i = 0; i < 3000; ++i)
        gpObjectManager->AddToDeleteList(KZCreate<KZGameObject>());
    EXPECT_THAT(ReportsOf([] { EndFrame(); }), HasSubstr("Ring buffer overflowed"));
    EXPECT_EQ(gpObjectManager->GetNumLiveObjects(), numObjects - 2);
}

TEST_F(Objects, AreUpdatedInTheOrderMadeAndBehindTheirParents) {
    Actor* a = Make("a");
    Actor* b = Make("b");
    Actor* c = Make("c");
    Actor* d = Make("d");
    a->AttachToParent(b);
    b->AttachToParent(d);
    // Objects without a parent come first, in the order made: c, d. Then follows b, the child of
    // d, and then a, the child of b.
    EXPECT_THAT(Update(), ElementsAre("c", "d", "b", "a"));

    gpObjectManager->AddToDeleteList(c);
    EndFrame();
    Make("e");
    b->AttachToParent(nullptr);
    // As b has no parent now, it is back in front of d. Its child a waits until all objects
    // without a parent are done, so e comes before it. The place of the dead c is not given to e.
    EXPECT_THAT(Update(), ElementsAre("b", "d", "e", "a"));

    // An object whose parent dies is updated by itself again.
    gpObjectManager->AddToDeleteList(b);
    EndFrame();
    EXPECT_THAT(Update(), ElementsAre("a", "d", "e"));
    EXPECT_THAT(ReportsOf([&] { a->AttachToParent(a); }), HasSubstr("Tried to attach an object to itself"));
    d->SetUpdateEnabled(false);
    EXPECT_THAT(Update(), ElementsAre("a", "e"));
    gpObjectManager->DeleteAllGameObjects();
    EXPECT_THAT(Update(), IsEmpty());
}

TEST_F(Objects, GetNewComponentsBetweenFrames) {
    KZClassTypes::InstallFactories<Part>();
    Actor* actor = Make("actor");
    Part* part = actor->AddComponent<Part>();
    part->mpNotes = &mNotes;
    EXPECT_EQ(part->GetOwner(), actor);
    EXPECT_EQ(actor->GetComponent<Part>(), part);
    // The part can be found at once, but its updates begin after the frame has ended.
    EXPECT_THAT(Update(), ElementsAre("actor"));
    EndFrame();
    EXPECT_THAT(Update(), ElementsAre("actor", "part"));

    const auto post = [&] {
        mNotes.clear();
        KZPost<MessageType::MobSpawned>(cNoHandle, actor->GetHandle());
        return mNotes;
    };
    // Components hear a message before their owner, and one that marks it as handled keeps it from
    // the owner.
    EXPECT_THAT(post(), ElementsAre("part heard", "actor heard"));
    part->mClaims = true;
    EXPECT_THAT(post(), ElementsAre("part heard"));
    // The part would still claim the message, so the note of the actor proves that a disabled
    // component is not asked.
    part->SetEnabled(false);
    EXPECT_THAT(post(), ElementsAre("actor heard"));
    EXPECT_EQ(actor->GetComponent<Part>(), nullptr);
    EXPECT_EQ(actor->GetComponent<Part>(true), part);
}

TEST_F(Objects, KeepNamedVariables) {
    Actor* actor = Make("actor");
    const auto set = [&](const char* name, const char* value) {
        KZPost<MessageType::SetLocalVariable>(cNoHandle, actor->GetHandle(), name, value);
    };
    set("door", "open");
    set("door", "");
    set("", "lost");
    EXPECT_EQ(actor->GetLocalVariables().size(), 1u);
    EXPECT_EQ(actor->GetLocalVariables().at("door"), KZString("open"));
}

TEST(HandleTable, AgreesWithAMapWhileItGrowsAndShrinks) {
    KZMessageTarget targets[2];
    KZHandleTable table;
    std::map<RuntimeHandle, KZMessageTarget*> expected;
    std::mt19937 random(1);
    for (u32 step = 0; step < 100000; ++step) {
        // At most 6000 different handles in 100000 steps, so most steps meet a handle that was
        // used before.
        const RuntimeHandle handle =
            (random() % 2 ? cFirstRuntimeHandle : cFirstNetworkHandle) + random() % 3000;
        KZMessageTarget* target = &targets[random() % 2];
        const auto found = expected.find(handle);
        ASSERT_EQ(table.Find(handle), found == expected.end() ? nullptr : found->second) << step;
        // The chance to add falls steadily, from nearly 1 at the start to 3/4 at step 25000 and
        // 1/4 at step 75000, so the table first fills and then drains.
        if (random() % 100000 > step) {
            table.Add(handle, target);
            // Keeps the first target of a handle, as Add() has to.
            expected.try_emplace(handle, target);
        } else {
            table.Remove(handle, target);
            // Removing a handle with the wrong target must leave the entry alone.
            if (found != expected.end() && found->second == target)
                expected.erase(found);
        }
    }
}

} // namespace
