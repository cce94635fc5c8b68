/*
 * Message data is written to bytes, read back and copied, first for chosen types with known bytes
 * and then for each type that has data. Write and Read wrap a stream around one object. The last
 * test checks at compile time which values fit a message type, and at run time which messages the
 * manager accepts.
 */
#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"
#include "engine/messages/kzgamepayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "tests/engine/world.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::IsEmpty;

// This data is never posted, so the test owns it.
using Data = std::unique_ptr<KZMessageDataBase>;

// Returns just the bytes written, up to the stream's position. Data that needs more than 4096
// bytes fails here.
std::string Write(KZMessageDataBase& data) {
    KZStream stream;
    KZSerializeContext context;
    stream.AllocateBuffer(4096);
    EXPECT_TRUE(data.Serialize(&context, &stream, true));
    return {reinterpret_cast<char*>(stream.GetBuffer()), stream.GetPosition()};
}

// Succeeds only if the data uses up the bytes exactly, so leftover bytes count as a failure too.
bool Read(KZMessageDataBase& data, const std::string& bytes) {
    KZStream stream;
    KZSerializeContext context;
    stream.AttachBuffer(bytes.data(), bytes.size());
    return data.Serialize(&context, &stream, false) && stream.GetBytesLeft() == 0;
}

class MessageData : public World {};

TEST_F(MessageData, TravelsInItsValuesAlone) {
    Data damage(KZNewMessageData(MessageType::MobDamaged));
    KZMessageDataCast<u32, f32>(damage.get())->SetValues(7, 1.0f);
    // The values follow each other without a header: 7 in four little endian bytes, then 1.0 as
    // 0x3F800000. The length is given because a literal with zero bytes would end at the first of
    // them.
    EXPECT_EQ(Write(*damage), std::string("\x07\0\0\0\0\0\x80\x3F", 8));
    Data text(KZNewMessageData(MessageType::TriggerEvent));
    KZMessageDataCast<KZString>(text.get())->SetValues("abc");
    // A string is stored as its length in four bytes, then its letters without a terminator.
    EXPECT_EQ(Write(*text), std::string("\x03\0\0\0abc", 7));
    // One byte is too short for the length, so reading must fail.
    EXPECT_FALSE(Read(*text, "\x09"));

    Data spawn(KZNewMessageData(MessageType::TowerSpawn));
    EXPECT_EQ(Write(*spawn), std::string(8, '\0'));
    EXPECT_EQ(spawn->mDeliveryFlags,
              cNetMessageFlagMask_DeliverOnServer | cNetMessageFlagMask_SendFromServer);

    auto* tower = KZCreate<KZMessageData_TowerSpawn>();
    tower->mBuildPos = {1.0f, 2.0f, 3.0f};
    tower->mLevel = 2;
    tower->mTowerName = "Gun";
    tower->mHandle = 1234;
    tower->mPropagated = true;
    // The test goes on reading tower after this, so spawn has to stay alive until the end.
    KZMessageDataCast<KZMessageData_TowerSpawn*>(spawn.get())->SetValues(tower);
    // Another message type with the same kind of payload, so the copy works across types.
    Data copy(KZNewMessageData(MessageType::RequestTowerSpawn));
    copy->CopyFrom(spawn.get());
    Data received(KZNewMessageData(MessageType::TowerSpawn));
    ASSERT_TRUE(Read(*received, Write(*copy)));
    const KZMessageData_TowerSpawn& result =
        *KZMessageDataCast<KZMessageData_TowerSpawn*>(received.get())->Value();
    // The copy must have a payload of its own, because each message data is destroyed separately.
    EXPECT_NE(copy->GetNetworkData(), spawn->GetNetworkData());
    EXPECT_EQ(result.mBuildPos, tower->mBuildPos);
    EXPECT_EQ(result.mLevel, 2);
    EXPECT_EQ(result.mTowerName, tower->mTowerName);
    EXPECT_EQ(result.mHandle, 1234u);
    // It was set to true on the sender's side, but doesn't survive the copy and the trip through
    // bytes.
    EXPECT_FALSE(result.mPropagated);
}

TEST_F(MessageData, OfEveryTypeComesBackAsItWas) {
    u32 numNetworkTypes = 0, numPropagatedTypes = 0;
    for (u32 i = 0; i < cNumMessageTypes; ++i) {
        const auto type = static_cast<MessageType>(i);
        const Data data(KZNewMessageData(type));
        // Some message types carry no data, and for them there is nothing to compare.
        if (!data)
            continue;
        numNetworkTypes += data->IsNetworkMessage();
        numPropagatedTypes += data->ShouldSendOverNetwork();
        const Data other(KZNewMessageData(type));
        other->CopyFrom(data.get());
        const std::string bytes = Write(*data);
        // The bytes are compared after reading, so a value that is written but not read back, or
        // read in another order, shows up as a difference or as leftover bytes.
        EXPECT_TRUE(Read(*other, bytes)) << KZMessageManager::GetMessageTypeName(type);
        EXPECT_EQ(Write(*other), bytes) << KZMessageManager::GetMessageTypeName(type);
    }
    // Lower limits, so new message types don't break the test, but types that lose their network
    // flags do.
    EXPECT_GE(numNetworkTypes, 43u);
    EXPECT_GE(numPropagatedTypes, 35u);
    EXPECT_STREQ(KZMessageManager::GetMessageTypeName(MessageType::InvalidType), "MessageType::InvalidType");
    // The count itself is the first number past the last type; it must give a fallback name here
    // and no data below.
    EXPECT_STREQ(KZMessageManager::GetMessageTypeName(MessageType{cNumMessageTypes}), "Unknown Message Type");
    EXPECT_EQ(KZNewMessageData(MessageType{cNumMessageTypes}), nullptr);
}

TEST_F(MessageData, MustFitItsTypeAndBePosted) {
    using Dialogue = KZDataOf<MessageType::QueueSoundDialogue>;
    // The values are matched by number, order and type, though a const char* may stand in for a
    // KZString. These checks fail the build, not the run.
    static_assert(cKZFitsData<Dialogue, const char*, bool, f32>);
    static_assert(!cKZFitsData<Dialogue, KZString, bool>, "a value is missing");
    static_assert(!cKZFitsData<Dialogue, KZString, f32, bool>, "two values are swapped");
    static_assert(!cKZFitsData<KZDataOf<MessageType::ResizeWindow>, i32, i32>, "the sign would be lost");

    KZMessage* message = gpMessageManager->CreateMessage();
    message->mData = gpMessageManager->CreateMessageData(MessageType::MobWave);
    EXPECT_THAT(ReportsOf([] {
                    KZMessageManager other;
                    // The message is still alive when its manager shuts down, which causes the
                    // report. The pointer then frees it before the manager is destroyed.
                    const std::unique_ptr<KZMessage> forgotten(other.CreateMessage());
                    other.Shutdown();
                }),
                HasSubstr("Left over message pointers."));
    // Hands both the message and its data over to the manager, so the test must not free either of
    // them.
    message->mFlags = cMessageFlag_ManagerOwned | cMessageFlag_OwnsData;
    message->mType = MessageType::MobWave;
    message->mDestination = cSubscribers;
    EXPECT_THAT(ReportsOf([&] { gpMessageManager->PostMessage(message); }), IsEmpty());

    // Made with plain new, yet flagged as owned by the manager. The manager has to notice that it
    // didn't allocate this message.
    auto* foreign = new KZMessage;
    foreign->mFlags = cMessageFlag_ManagerOwned;
    foreign->mDestination = cSubscribers;
    EXPECT_THAT(ReportsOf([&] { gpMessageManager->PostMessage(foreign); }),
                HasSubstr("that was not allocated in the memory manager."));
}

} // namespace
