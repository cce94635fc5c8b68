/*
 * Checks which player owns which device, how long users and their profiles live, and how a
 * bindings asset adds inputs to the binding table. The first test runs in the input world. The
 * second one needs real asset loading, so it sets up the few input globals by itself and must
 * clear them again.
 */
#include "engine/assets/kzdataassets.h"
#include "engine/deviceio/kzinputserializedbindings.h"
#include "tests/engine/assets/assetworld.h"
#include "tests/engine/deviceio/inputworld.h"

namespace {

using Users = InputWorld;

TEST_F(Users, HaveTheirDevices) {
    // The answer counts from 1, and 0 means that nobody owns the device; GetUser counts from 0.
    EXPECT_EQ(gpUserManager->GetPlayerForDeviceMask(cAnyDevice), 0u);
    gpUserManager->OnLoadComplete();
    // A second load must not create a second user.
    gpUserManager->OnLoadComplete();
    ASSERT_EQ(gpUserManager->GetUserCount(), 1);
    EXPECT_EQ(gpUserManager->GetPlayerForDeviceMask(2), 1u);

    gpUserManager->GetUser(0)->mDevices = cKeyboardDevice | cMouseDevice;
    gpUserManager->CreateUser()->mDevices = 1;
    EXPECT_EQ(gpUserManager->GetPlayerForDeviceMask(cKeyboardDevice), 1u);
    EXPECT_EQ(gpUserManager->GetPlayerForDeviceMask(1), 2u);
    EXPECT_EQ(gpUserManager->GetPlayerForDeviceMask(2), 0u);
    EXPECT_EQ(gpUserManager->GetUser(2), nullptr);
    EXPECT_EQ(gpUserManager->GetUser(-1), nullptr);

    // Only the first user has a profile, which is deleted with the users.
    const KZSafePtr<KZUserProfile> profile = gpUserManager->GetUser(0)->mProfile;
    EXPECT_TRUE(static_cast<test::UserProfile*>(profile.Get())->mIsLoaded);
    EXPECT_FALSE(gpUserManager->GetUser(1)->mProfile);
    // Reset empties the places but keeps their number: the count stays 2, GetUser(0) is null, and
    // the next user takes index 0 again.
    gpUserManager->Reset();
    EndFrame();
    EndFrame();
    EXPECT_FALSE(profile);
    EXPECT_EQ(gpUserManager->GetUserCount(), 2);
    EXPECT_EQ(gpUserManager->GetUser(0), nullptr);
    EXPECT_EQ(gpUserManager->CreateUser()->mIndex, 0u);
}

TEST(BindingsFile, AddsInputs) {
    KZInputSerializedBindings file;
    file.mBindingList.resize(2);
    // An unknown name comes first to show that it does not keep the following entry from being
    // added.
    file.mBindingList[0].mGameFunctionName = "No such binding";
    file.mBindingList[1].mGameFunctionName = "Undo";
    file.mBindingList[1].mInputSourceName = "Keyboard_F12";
    AssetWorld world;
    world.Add("my.bindings", AssetWorld::Store(&file), KZSerializedDataAsset::cTypeHash);
    world.WriteDatabase();
    world.Start();
    KZInputTable inputs;
    gpInputTable = &inputs;
    KZInputBindingTable bindings;
    gpInputBindingTable = &bindings;
    KZUserManager users;
    // The user manager is the one that receives the loaded asset and passes its inputs to the
    // table.
    world.InUpdate([&] { AssetWorld::Request("my.bindings", &users); });
    EXPECT_TRUE(world.WaitUntil([&] { return bindings.IsButtonInBinding(Keyboard_F12, KZBindingId::Undo); }));
    // The world is declared before the tables and outlives them, so it is stopped while they still
    // exist.
    world.Stop();
    gpInputBindingTable = nullptr;
    gpInputTable = nullptr;
}

} // namespace
