/*
 * Applies a pending switch at the start of either update, then runs the current state. A switch
 * exits the old state, records it as the previous one and enters the new one. Requests made during
 * an update wait for the next, and the latest replaces earlier ones.
 */
#include "engine/utilities/kzstatemachine.h"

#include <utility>

KZStateMachine::~KZStateMachine() {
    // Derived parts are already destroyed here, so the base version is named explicitly and no
    // state is exited.
    if (!KZ_ASSERT(mStates.empty(),
                   "This state machine does not appear to have been shutdown before destruction!"))
        KZStateMachine::DeleteStates();
}

void KZStateMachine::Shutdown() {
    ExitCurrentState();
    DeleteStates();
}

void KZStateMachine::DeleteStates() {
    mpCurrentState = mpPreviousState = mpPendingState = nullptr;
    // Empties the list before deleting, so it never holds pointers to deleted states.
    for (KZState* state : std::exchange(mStates, {}))
        delete state;
}

void KZStateMachine::ExitCurrentState() {
    if (mpCurrentState)
        mpCurrentState->Exit();
}

void KZStateMachine::EnterCurrentState() {
    if (mpCurrentState)
        mpCurrentState->Enter();
}

void KZStateMachine::SwitchState() {
    if (mpPendingState == mpCurrentState)
        return;
    ExitCurrentState();
    mpPreviousState = mpCurrentState;
    mpCurrentState = mpPendingState;
    EnterCurrentState();
}

void KZStateMachine::Update(f32 dt) {
    SwitchState();
    OnUpdate(dt);
    if (KZ_ASSERT(mpCurrentState, "Invalid state"))
        mpCurrentState->Update(dt);
}

void KZStateMachine::UpdateSecondary(KZMessage* message) {
    SwitchState();
    if (!mpCurrentState)
        return;
    OnUpdateSecondary(message);
    mpCurrentState->UpdateSecondary(message);
}

void KZStateMachine::AddState(KZState* state) {
    mStates.push_back(state);
}
