/*
 * Opens the debug menu, switches cheats through its selection, and then compares the state of the
 * cheat manager and the messages that a subscriber received with what is expected. The listener
 * notes one letter for each change of visibility, so a single string shows both their number and
 * their order.
 */
#include "engine/core/devtools/kzdebugmenu.h"

#include "engine/core/devtools/kzcheatmanager.h"
#include "engine/messages/kzmessagemanager.h"
#include "engine/messages/kzpost.h"
#include "tests/engine/world.h"

namespace {

struct Listener : KZMessageTarget {
    void RegisterMessages() override { Subscribe(MessageType::DebugMenuVisibilityChanged); }
    void HandleMessage(KZMessage* message) override {
        if (message->mType == MessageType::DebugMenuVisibilityChanged)
            mHeard += *KZRead<MessageType::DebugMenuVisibilityChanged>(message) ? 'o' : 'c';
    }
    std::string mHeard;
};

using DebugMenu = World;

TEST_F(DebugMenu, SwitchesCheats) {
    KZCheatManager cheats;
    gpCheatManager = &cheats;
    auto* listener = KZCreate<Listener>();
    auto* menu = KZCreate<KZDebugMenu>();
    menu->SetOpen(true);
    // The menu is open already, so this call sends nothing and the listener hears a single 'o'.
    menu->SetOpen(true);
    menu->MoveSelection(1);
    menu->ToggleSelectedCheat();
    menu->MoveSelection(100);
    menu->ToggleSelectedCheat();
    menu->SetOpen(false);
    EXPECT_EQ(listener->mHeard, "oc");
    EXPECT_TRUE(cheats.IsCheatOn(KZCheat::DontRenderParticles));
    EXPECT_FALSE(cheats.IsCheatOn(KZCheat::DontUpdateParticles));
    EXPECT_TRUE(cheats.IsCheatOn(KZCheat::InvulnerableMobs));
    cheats.ToggleCheat(KZCheat::InvulnerableMobs);
    cheats.ToggleCheat(KZCheat(99));
    EXPECT_FALSE(cheats.IsCheatOn(KZCheat::InvulnerableMobs));
    // The cheat manager ends with this function, so the global must not point to it any longer.
    gpCheatManager = nullptr;
    gpObjectManager->AddToDeleteList(listener);
    gpObjectManager->AddToDeleteList(menu);
    EndFrame();
}

} // namespace
