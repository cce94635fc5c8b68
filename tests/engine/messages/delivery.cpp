/*
 * Checks when, in what order and to whom the message manager delivers. A test subscribes
 * listeners, posts messages now or with a delay, steps the manager with a chosen frame time and
 * compares names. The listeners of a test append to one shared list, so its order is the order of
 * delivery across them. TakeNotes empties that list, and an expectation therefore covers just what
 * has arrived since the previous call.
 */
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/networking/kznetworkmanager.h"
#include "tests/engine/world.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <functional>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Records every message that it receives, and then calls the test's function.
class Listener : public KZMessageTarget {
public:
    Listener(std::string name, std::vector<std::string>* notes) : mNoteName(std::move(name)), mpNotes(notes) {
        gpObjectManager->RegisterObject(this);
    }
    // The name is noted before mAct runs, so whatever mAct posts without delay shows up after it
    // in the notes. mAct can mark the message as handled, which keeps it from the base class.
    void HandleMessage(KZMessage* message) override {
        mpNotes->push_back(mNoteName);
        if (mAct)
            mAct(message);
        if (!message->IsHandled())
            KZMessageTarget::HandleMessage(message);
    }

    std::function<void(KZMessage*)> mAct;

private:
    std::string mNoteName;
    // Belongs to the fixture, which has to outlive the listener.
    std::vector<std::string>* mpNotes;
};

class Messages : public World {
protected:
    // A test may delete a listener itself, as one does with the second of its three. Raw pointers
    // would dangle here after that.
    ~Messages() override {
        for (const KZSafePtr<Listener>& listener : mListeners)
            gpObjectManager->DeleteObject(listener.Get());
    }
    Listener* Listen(const char* name, MessageType type = MessageType::MobWave) {
        auto* listener = new Listener(name, &mNotes);
        listener->Subscribe(type);
        mListeners.push_back(listener);
        return listener;
    }
    // Sends no payload and names no sender. A destination handle reaches one object whether or not
    // it has subscribed to the type.
    static void Post(MessageType type, f32 delay = 0.0f, RuntimeHandle destination = cSubscribers) {
        gpMessageManager->PostMessageData(cNoHandle, destination, type, nullptr, delay);
    }
    static void Pause(bool pause) {
        KZPost<MessageType::EnginePause>(cNoHandle, cSubscribers, pause, false, false);
    }
    std::vector<std::string> TakeNotes() { return std::exchange(mNotes, {}); }

    std::vector<std::string> mNotes;

private:
    std::vector<KZSafePtr<Listener>> mListeners;
};

// A delay of 0 delivers inside the call that posts. A positive delay is time that the frames use
// up: 0.5 at 0.3 a frame has 0.2 left after one update and arrives in the second. A negative delay
// counts updates and is rounded up, so -2.3 takes 3.
TEST_F(Messages, ArriveWhenTheirDelayIsOver) {
    Listen("heard");
    const struct {
        f32 mDelay;
        f32 mFrameTime;
        int mUpdates;
    } cases[] = {
        {0.0f, 1.0f, 0},  {-1.0f, 1.0f, 1}, {-2.0f, 1.0f, 2}, {-0.4f, 1.0f, 1},
        {-2.3f, 1.0f, 3}, {0.5f, 0.3f, 2},  {0.5f, 0.25f, 4}, // exactly 0 left takes two more updates
    };
    for (const auto& test : cases) {
        Post(MessageType::MobWave, test.mDelay);
        int updates = 0;
        // TakeNotes also clears the note for the next case. With no delay the note is there
        // already and the loop body does not run. The limit of 10 turns a lost message into a
        // failure instead of an endless loop.
        while (TakeNotes().empty() && updates < 10) {
            gpMessageManager->Update(test.mFrameTime);
            ++updates;
        }
        EXPECT_EQ(updates, test.mUpdates) << test.mDelay << " at " << test.mFrameTime;
    }
}

TEST_F(Messages, NestInsideTheSenderAndGoRoundInOrder) {
    Listener* first = Listen("first");
    Listener* second = Listen("second");
    Listener* third = Listen("third");
    first->mAct = [&](KZMessage* message) {
        if (message->mType != MessageType::MobWave)
            return;
        message->SetHandled(); // the other subscribers receive it all the same
        Post(MessageType::MobSpawned, 0.0f, third->GetHandle());
        // Waits for the next update, so it is missing from the first set of notes.
        Post(MessageType::MobSpawned, -1.0f, second->GetHandle());
        first->Unsubscribe(MessageType::MobWave);
        third->Unsubscribe(MessageType::MobWave); // takes effect from the next broadcast on
    };
    Post(MessageType::MobWave);
    // The first "third" is the nested message, sent to its handle while the broadcast was still at
    // the first listener. The broadcast then goes on to second and third, although third has lost
    // its subscription by now.
    EXPECT_THAT(TakeNotes(), ElementsAre("first", "third", "second", "third"));
    gpMessageManager->Update(0.1f);
    Post(MessageType::MobWave);
    // One note is the delayed MobSpawned, the other is the new broadcast, for which second is the
    // last subscriber left.
    EXPECT_THAT(TakeNotes(), ElementsAre("second", "second"));

    gpObjectManager->AddToDeleteList(second);
    // The deletion happens here. After it, a broadcast without subscribers is silent, while a
    // message to a handle without an object is reported.
    EndFrame();
    EXPECT_EQ(ReportsOf([&] { Post(MessageType::MobWave); }), "");
    EXPECT_THAT(ReportsOf([&] { Post(MessageType::MobWave, 0.0f, 5); }),
                HasSubstr("Tried to send a message to an object that no longer exists!"));
}

TEST_F(Messages, WaitForTheEndOfAPause) {
    Listener* early = Listen("early", MessageType::MobSpawned);
    Listen("late", MessageType::MobDespawn);
    Post(MessageType::MobSpawned, -1.0f);
    Pause(true);
    EXPECT_TRUE(early->IsPaused());
    TakeNotes();
    Post(MessageType::MobDespawn, -1.0f);
    gpMessageManager->Update(0.1f);
    // The message for early was posted before the pause and stays held, but one that is posted
    // during the pause is delivered.
    EXPECT_THAT(TakeNotes(), ElementsAre("late"));

    Post(MessageType::MobDespawn, -1.0f);
    Pause(false);
    TakeNotes();
    gpMessageManager->Update(0.1f);
    // What was posted during the pause comes first, and the message that the pause had held comes
    // after it.
    EXPECT_THAT(TakeNotes(), ElementsAre("late", "early"));

    // A pause that arrives among due messages delays the rest of them.
    early->mAct = [](KZMessage* message) {
        if (message->mType == MessageType::MobSpawned)
            Pause(true);
    };
    Post(MessageType::MobSpawned, -1.0f);
    Post(MessageType::MobDespawn, -1.0f);
    gpMessageManager->Update(0.1f);
    EXPECT_THAT(TakeNotes(), ElementsAre("early", "early", "late")); // the pause itself twice
}

TEST_F(Messages, CanBeTakenBackWhileTheyWait) {
    Listener* listener = Listen("heard", MessageType::GenericMessage);
    const auto post = [](RuntimeHandle sender, const char* text) {
        KZPostDelayed<MessageType::GenericMessage>(cNextUpdate, sender, cSubscribers, "", text);
    };
    // Each message that is still waiting leaves one note, so the size is the number that was not
    // taken back.
    const auto count = [&] {
        gpMessageManager->Update(0.1f);
        return TakeNotes().size();
    };
    post(7, "a"), post(7, "b"), post(8, "a");
    // Sender and text must both match: of the three messages only "a" from 7 goes, and 2 remain.
    KZPost<MessageType::ClearGenericMessage>(7, cMessageManagerHandle, "a");
    EXPECT_EQ(count(), 2u);

    post(7, "a"), post(7, "b"), post(8, "a");
    gpMessageManager->CancelMessages(MessageType::GenericMessage, 7);
    EXPECT_EQ(count(), 1u);
    post(7, "a"), post(8, "a");
    // Without a sender the call takes back the messages of this type from all senders, here both 7
    // and 8.
    gpMessageManager->CancelMessages(MessageType::GenericMessage, cNoHandle);
    EXPECT_EQ(count(), 0u);
    EXPECT_TRUE(listener->Unsubscribe(MessageType::GenericMessage));
    EXPECT_FALSE(listener->Unsubscribe(MessageType::VideoCompletion));
}

TEST_F(Messages, PassTheNetworkGameOnce) {
    Listen("one", MessageType::PowerCoreExited);
    Listen("two", MessageType::PowerCoreExited);
    Listen("refresh", MessageType::NetworkObjectRefreshAll);
    // The flag says whether the message has been through the network game already.
    // NetworkObjectRefreshAll reaches its listener only with the flag set, PowerCoreExited here
    // without it.
    const auto post = [](MessageType type, bool isPropagated = false) {
        auto* payload = KZCreate<KZMessageData_PropagatedMessage>();
        payload->mPropagated = isPropagated;
        KZMessageDataBase* data = gpMessageManager->CreateMessageData(type);
        KZMessageDataCast<KZMessageData_PropagatedMessage*>(data)->SetValues(payload);
        gpMessageManager->PostMessageData(cNoHandle, cSubscribers, type, data);
    };
    // A player without peers has the authority, with and without a network game.
    post(MessageType::PowerCoreExited);
    post(MessageType::NetworkObjectRefreshAll);
    EXPECT_THAT(TakeNotes(), ElementsAre("one", "two"));

    KZNetworkManager manager;
    ReportsOf([&] { manager.OnLoadComplete(); }); // there are no settings
    gpNetworkManager = &manager;
    post(MessageType::PowerCoreExited);
    post(MessageType::NetworkObjectRefreshAll);
    // The exact list also rules out a second delivery, by way of the network, to a listener that
    // has already heard the message.
    EXPECT_THAT(TakeNotes(), ElementsAre("one", "two"));
    post(MessageType::NetworkObjectRefreshAll, true);
    EXPECT_THAT(TakeNotes(), ElementsAre("refresh"));
    // The manager lives on the stack, so it is shut down and the global pointer is cleared before
    // the test returns.
    manager.Shutdown();
    gpNetworkManager = nullptr;
}

} // namespace
