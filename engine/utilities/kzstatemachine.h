#pragma once

// A state machine owns its states and is in one of them at a time. SetPendingState requests a switch, which
// happens at the next update, so a state may safely call it.

#include "engine/allocator/kzcontainers.h"

class KZMessage;
class KZStateMachine;

class KZState {
public:
    explicit KZState(KZStateMachine* machine) : mpStateMachine(machine) {}
    virtual ~KZState() = default;
    KZState(const KZState&) = delete;
    KZState& operator=(const KZState&) = delete;

    virtual void Enter() {}
    virtual void Exit() {}
    virtual void Update(f32 /*dt*/) {}
    virtual void UpdateSecondary(KZMessage* /*message*/) {}

    KZStateMachine* GetStateMachine() const { return mpStateMachine; }

private:
    KZStateMachine* mpStateMachine;
};

class KZStateMachine {
public:
    KZStateMachine() = default;
    virtual ~KZStateMachine();
    KZStateMachine(const KZStateMachine&) = delete;
    KZStateMachine& operator=(const KZStateMachine&) = delete;

    // Exits the current state and deletes all states. It must be called before the destructor.
    virtual void Shutdown();
    virtual void Update(f32 dt);
    virtual void UpdateSecondary(KZMessage* message);

    // Takes ownership of the state.
    void AddState(KZState* state);
    void SetPendingState(KZState* state) { mpPendingState = state; }
    KZState* GetCurrentState() const { return mpCurrentState; }
    KZState* GetPreviousState() const { return mpPreviousState; }

protected:
    // The two updates call these after any pending switch and before they update the current state.
    virtual void OnUpdate(f32 /*dt*/) {}
    virtual void OnUpdateSecondary(KZMessage* /*message*/) {}
    virtual void DeleteStates();
    virtual void ExitCurrentState();
    virtual void EnterCurrentState();

private:
    void SwitchState();

    KZState* mpCurrentState = nullptr;
    KZState* mpPreviousState = nullptr;
    KZState* mpPendingState = nullptr;
    KZArray<KZState*> mStates;
};
