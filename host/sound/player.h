#pragma once

// Plays the events of sound banks. Callers enqueue an event by name and get an instance id; once a frame they
// take a pass over all instances, in which each shows as pending, then playing, then complete exactly once,
// also when it was stopped or could not be played. Without a sound device everything goes on the same,
// unheard.
//
// Coordinates are left-handed. All operations may be called from any thread.

#include "host/sound/bank.h"

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace host::sound {

struct Vector {
    f32 x = 0, y = 0, z = 0;
};

enum class Status : u32 { Pending = 1, Playing = 2, Complete = 4 };

// What went wrong with an instance; each is told in one pass only.
enum ProblemFlags : u32 { cLimitReached = 0x2, cDelayedByLoading = 0x4, cLoadFailed = 0x20 };

struct InstanceInfo {
    u64 id;
    Status status;
    u32 problems;
    std::string name;
    std::vector<u8> userData;
};

class Player {
public:
    // Speakers become Unheard where there is no sound device. Rendered gives the sound to the caller of
    // Render, and time stands still between the calls.
    enum class Output { Speakers, Unheard, Rendered };

    // Null, with the reason in error, when not even an unheard device can be had.
    static std::unique_ptr<Player> Open(Output output, std::string& error);
    ~Player();

    // The bank's events are then named "BANK/EVENT", in any case. 0 when the file is no bank.
    u32 AddSoundBank(const std::string& path, const std::string& name);
    void ReleaseSoundBank(u32 bank);
    std::vector<std::string> GetEventNames(u32 bank) const;
    std::vector<std::string> GetAllEventNames() const; // as BANK/EVENT
    // For each event there is also "cache_EVENT", which only gets the event's samples ready.
    bool FindEvent(u32 bank, std::string_view name) const;

    // The id of the new instance, 0 for an unknown event. With a position the sound comes from there.
    u64 EnqueueEvent(std::string_view name, std::span<const u8> userData, const Vector* position = nullptr,
                     const Vector* velocity = nullptr);
    std::string GetLastError() const;

    // One pass: begin, look at the instances and change them, complete (which starts the pending ones).
    void BeginPass();
    std::vector<InstanceInfo> GetInstances() const;
    void CompletePass();

    // Of an instance; id 0 means all there are.
    void Stop(u64 id);
    void Pause(u64 id);
    void Resume(u64 id);
    void SetVolume(u64 id, f32 volume);
    void SetPlacement(u64 id, const Vector& position, const Vector& velocity);
    void SetDistances(u64 id, f32 maxDistance, f32 minDistance);

    void SetMasterVolume(f32 level);
    // "UserMusicVol", "UserEffectsVol" and "UserDialogueVol" set their bus in decibels; layers follow any
    // other, from 0 to 100.
    void SetVariable(const std::string& name, f32 value);
    void SetListener(const Vector& position, const Vector& velocity, const Vector& forward, const Vector& up);

    // Interleaved stereo at 44,100 Hz; only for Output::Rendered.
    void Render(i16* out, u32 frames);

private:
    struct Sample;
    struct LoadedBank;
    struct Instance;
    class Loader;

    Player();
    const Event* Find(std::string_view name, LoadedBank** bank, bool* cacheOnly) const;
    f64 GetTime() const;
    bool IsReady(Instance& instance);
    void Start(Instance& instance);
    void StopInstance(Instance& instance);
    void UpdateVoices(Instance& instance);
    void ReleaseVoices(Instance& instance);
    template <class Change>
    void ForInstances(u64 id, Change&& change);

    mutable std::mutex mLock;
    void* mDevice = nullptr;
    void* mContext = nullptr;
    Output mOutput = Output::Speakers;
    std::chrono::steady_clock::time_point mOpened = std::chrono::steady_clock::now();
    u64 mRenderedFrames = 0;
    u64 mNextId = 1;
    u32 mNextBank = 1;
    u32 mRandom = 1;
    std::string mLastError;
    std::map<u32, std::unique_ptr<LoadedBank>> mBanks;
    std::map<u64, Instance> mInstances; // by id, so in the order in which they were enqueued
    std::map<std::string, f32> mVariables;
    std::vector<const Event*> mStartedInPass;
    std::vector<u32> mFreeSources;
    std::unique_ptr<Loader> mLoader;
};

} // namespace host::sound
