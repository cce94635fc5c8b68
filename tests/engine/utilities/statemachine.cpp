/*
 * Checks the order in which a state machine enters, updates, exits and deletes its states. The
 * states append to one shared string: the bare name for an update, and the name after +, - or ~
 * for entering, exiting and deletion. That string outlives a test, so a later test has to clear it
 * first.
 */
#include "engine/utilities/kzstatemachine.h"
#include "engine/utilities/kzstring.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

KZString sCalls;

struct State : KZState {
    State(KZStateMachine* machine, const char* name, KZState* next = nullptr)
        : KZState(machine), mName(name), mpNext(next) {}
    ~State() override { sCalls += "~" + mName; }
    void Enter() override { sCalls += "+" + mName; }
    void Exit() override { sCalls += "-" + mName; }
    void Update(f32) override {
        sCalls += mName;
        if (mpNext)
            GetStateMachine()->SetPendingState(mpNext);
    }
    KZString mName;
    KZState* mpNext;
};

TEST(StateMachine, SwitchesAtTheNextUpdate) {
    KZStateMachine machine;
    EXPECT_THAT(ReportsOf([&] { machine.Update(0); }), HasSubstr("Invalid state"));
    State* b = new State(&machine, "b");
    State* a = new State(&machine, "a", b);
    machine.AddState(a);
    machine.AddState(b);
    machine.SetPendingState(a);
    machine.Update(0);
    EXPECT_EQ(machine.GetCurrentState(), a);
    machine.UpdateSecondary(nullptr);
    EXPECT_EQ(machine.GetPreviousState(), a);
    machine.Update(0);
    machine.Shutdown();
    // The first update enters and updates a, which makes b pending. The second exits a, then
    // enters and updates b.
    EXPECT_EQ(sCalls, "+aa-a+bb-b~a~b");
}

TEST(StateMachine, DeletesItsStatesWithoutShutdown) {
    sCalls = "";
    EXPECT_THAT(ReportsOf([] {
                    KZStateMachine machine;
                    machine.AddState(new State(&machine, "a"));
                }),
                HasSubstr("does not appear to have been shutdown"));
    EXPECT_EQ(sCalls, "~a");
}

} // namespace
