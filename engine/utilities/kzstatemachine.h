#pragma once

// A machine owns its states and is in one of them at a time. A switch is asked for with SetPendingState and
// happens at the next update, so a state may ask for it from its own code.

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

    // Exits the current state and deletes all. Needed before the destructor.
    virtual void Shutdown();
    virtual void Update(f32 dt);
    virtual void UpdateSecondary(KZMessage* message);

    // Takes the state over.
    void AddState(KZState* state);
    void SetPendingState(KZState* state) { mpPendingState = state; }
    KZState* GetCurrentState() const { return mpCurrentState; }
    KZState* GetPreviousState() const { return mpPreviousState; }
    KZState* GetPendingState() const { return mpPendingState; }

protected:
    // Run by the two updates after a switch, before the current state.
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
