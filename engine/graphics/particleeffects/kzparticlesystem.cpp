#include "engine/graphics/particleeffects/kzparticlesystem.h"

#include "engine/assets/kzdataassets.h"
#include "engine/assets/kzassetmanager.h"
#include "engine/graphics/kzgraphicsmanager.h"
#include "engine/graphics/particleeffects/kzparticleemitterinstance.h"
#include "engine/graphics/particleeffects/kzparticlerenderer.h"
#include "engine/messages/kzeffectpayloads.h"
#include "engine/messages/kzpost.h"
#include "engine/threads/kzframeclock.h"
#include "engine/threads/kzframejob.h"
#include "engine/threads/kzparallelfor.h"
#include "engine/utilities/debug/kzjobprofiler.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

KZParticleSystem* gpParticleSystem = nullptr;

namespace {

constexpr u32 cInstancesPerSlice = 64;
constexpr u32 cMostStepsPerFrame = 8;
constexpr u32 cMostInstances = 10000; // Nobody would notice one more.
constexpr u32 cGustCells[] = {32, 32, 4};

// During a rest, an effect and a camera together should come no closer than the margin. A camera that has moved or
// turned by more than its share ends all rests.
constexpr f64 cRestTime = 0.2;
constexpr f32 cViewMargin = 140.0f;
constexpr f32 cMostCameraMovement = 50.0f;
constexpr f32 cMostCameraTurn = 0.02f;    // radians
constexpr f32 cLongestBriefEffect = 2.0f; // seconds

// Effects that never end must not fill the memory. An instance counts as its capacity and a little more.
constexpr u64 cParticleBudget = 1'000'000;
constexpr u32 cInstanceOverhead = 32;

KZParticleEffectData* GetEffectData(const KZAsset* asset) {
    if (!asset->IsA(KZSerializedDataAsset::cTypeHash) || !asset->HasData())
        return nullptr;
    KZSerializable* object = static_cast<const KZSerializedDataAsset*>(asset)->GetObject();
    return object && object->IsA(KZParticleEffectData::cTypeHash) ? static_cast<KZParticleEffectData*>(object)
                                                                  : nullptr;
}

void PrefetchEmitters(const KZParticleEffectInstance& instance) {
    const KZArray<KZParticleEmitterInstance>& emitters = instance.GetEmitters();
    KZPrefetch(emitters.data(), static_cast<u32>(emitters.size() * sizeof emitters[0]));
}

void ParticleEffectJob(void* loop, void* unused) {
    KZParallelForJob(loop, unused);
}

bool HasMovedFar(const KZParticleView& from, const KZParticleView& to) {
    return from.mHasCamera != to.mHasCamera ||
           (to.mPosition - from.mPosition).Length() > cMostCameraMovement ||
           (to.mDirection - from.mDirection).Length() > cMostCameraTurn;
}

} // namespace

KZParticleSystem::KZParticleSystem() : mRenderer(std::make_unique<KZParticleRenderer>()) {
    if (gpJobProfiler)
        gpJobProfiler->RegisterJob(&ParticleEffectJob, "ParticleEffect");
    KZParticleRandom random;
    mGusts.resize(cGustCells[0] * cGustCells[1] * cGustCells[2]);
    std::ranges::generate(mGusts, [&] { return random.NextRandom(); });
}

KZParticleSystem::~KZParticleSystem() = default;

// Effects.

void KZParticleSystem::StartUp() {
    Subscribe(MessageType::AssetAdded);
    Subscribe(MessageType::SpawnParticleEffectAtPos);
    AddRequiredAssetsByExtension(&mEffectAssets, "kzx");
    StartLoad();
}

void KZParticleSystem::OnLoadComplete() {
    KZPost<MessageType::ParticleEffectsLoaded>(GetHandle(), cSubscribers);
}

void KZParticleSystem::ReleaseAssets() {
    StopWaiting();
    mActive.clear();
    mFinished.clear();
    mPending.clear();
    for (const KZAsset* asset : std::exchange(mEffectAssets, {})) {
        if (KZParticleEffectData* effect = GetEffectData(asset))
            effect->ReleaseTextures();
        gpAssetManager->ReleaseAsset(asset->GetRadId());
    }
}

KZParticleEffectData* KZParticleSystem::FindEffectData(const KZString& name) const {
    for (const KZAsset* asset : mEffectAssets) {
        if (KZParticleEffectData* effect = GetEffectData(asset); effect && effect->mName == name)
            return effect;
    }
    return nullptr;
}

bool KZParticleSystem::GetEffectNames(KZArray<KZString>* names) const {
    if (!KZ_ASSERT(names, "Invalid argument!"))
        return false;
    for (const KZAsset* asset : mEffectAssets) {
        if (const KZParticleEffectData* effect = GetEffectData(asset))
            names->push_back(effect->mName);
    }
    return std::ranges::all_of(mEffectAssets, &KZAsset::IsLoaded);
}

void KZParticleSystem::HandleMessage(KZMessage* message) {
    if (const auto* added = KZRead<MessageType::AssetAdded>(message)) {
        const auto& [name, id] = *added;
        if (name.EndsWith(".kzx") && std::ranges::count(mEffectAssets, id, &KZAsset::GetRadId) == 0) {
            KZLogPrintf(KZLogCategory::Particle, KZLogLevel::Info, "Found a new particle effect: %s",
                        name.GetUtf8Ptr());
            // It is not a required asset, so a damaged one does not end the game.
            if (KZAsset* asset = gpAssetManager->RequestAssetById(id, nullptr))
                mEffectAssets.push_back(asset);
        }
    } else if (const auto* spawn = KZRead<MessageType::SpawnParticleEffectAtPos>(message)) {
        KZParticleEffectData* effect =
            spawn->mEffectName.IsEmpty() ? nullptr : FindEffectData(spawn->mEffectName);
        if (effect && std::isfinite(spawn->mPos.LengthSquared())) // another player may have sent it
            PlayEffect(effect, spawn->mPos);
    }
    if (!message->IsHandled())
        KZAssetLoader::HandleMessage(message);
}

// Instances.

KZParticleEffectInstance* KZParticleSystem::CreateInstance(KZParticleEffectData* effect, bool start) {
    auto instance = std::make_unique<KZParticleEffectInstance>();
    if (!instance->Initialize(this, effect))
        return nullptr;
    if (gpLog)
        KZLogPrintf(KZLogCategory::Particle, KZLogLevel::Verbose,
                    "CreateInstance() Creating new effect: 0x%08x ( %s )",
                    static_cast<u32>(reinterpret_cast<u64>(instance.get())), effect->mName.GetUtf8Ptr());
    if (start)
        instance->Start(true);
    const KZScopedLock lock(mLock);
    return mPending.emplace_back(std::move(instance)).get();
}

bool KZParticleSystem::WouldGoUnseen(const KZParticleEffectData& effect, const KZVector3& position,
                                     f32 distance) const {
    if (effect.mStopTime <= 0.0 || effect.mSpawningTime + effect.mLongestLife > cLongestBriefEffect)
        return false;
    return GetInstanceCount() >= cMostInstances ||
           (mWind == KZVector3::cZero && !IsNearView({position, distance + effect.mReach}));
}

void KZParticleSystem::PlayEffect(KZParticleEffectData* effect, const KZVector3& position, f32 scale,
                                  const KZVector3& up) {
    if (!KZ_ASSERT(effect, "Can't play an effect with a null effect data pointer!"))
        return;
    if (GetInstanceCount() >= cMostInstances)
        return;
    KZParticleEffectInstance* instance = CreateInstance(effect, false);
    if (!KZ_ASSERT(instance, "Failed to create a particle effect instance!"))
        return;
    instance->SetPosition(position);
    instance->SetOrientation(up);
    instance->SetScale(scale);
    instance->Start(true);
    instance->Release(false);
}

void KZParticleSystem::EndReleasedEffects() {
    const KZScopedLock lock(mLock);
    for (const Instances* list : {&mActive, &mPending}) {
        for (const auto& instance : *list) {
            if (instance->IsReleased() && !instance->IsEndless())
                instance->Deactivate();
        }
    }
}

void KZParticleSystem::FindInstancesByEffectName(const KZString& name,
                                                 KZArray<KZParticleEffectInstance*>* instances) const {
    const KZScopedLock lock(mLock);
    for (const Instances* list : {&mActive, &mPending}) {
        for (const auto& instance : *list) {
            const KZParticleEffectData* effect = instance->GetEffectData();
            if (effect && KZStrCmp(effect->mName.GetUtf8Ptr(), name.GetUtf8Ptr(), true) == 0)
                instances->push_back(instance.get());
        }
    }
}

u32 KZParticleSystem::GetInstanceCount() const {
    const KZScopedLock lock(mLock);
    return static_cast<u32>(mActive.size() + mPending.size());
}

// The frame.

// An emitter takes one step at most in an update, and reads its rate only once. A long frame is therefore cut into
// several updates, or effects would run slowly and short bursts would be lost.
void KZParticleSystem::Update(f32 deltaTime, bool mayUpdate, bool mayDraw) {
    if (!mayUpdate && !mIsPaused)
        return;
    const f32 time = std::min(deltaTime * gTimeScale, cMostStepsPerFrame * cParticleStep);
    const bool moves = !mIsPaused && time > 0.0f;
    // While time stands still, an update of no length lets effects wake.
    const u32 updateCount = moves ? static_cast<u32>(std::ceil(time / cParticleStep)) : 1;
    const f64 step = moves ? static_cast<f64>(time) / updateCount : 0.0;
    mClock += step * updateCount;
    const bool draws = mayDraw && mIsVisible && gpGraphicsManager && gpGraphicsManager->IsDrawingEnabled();
    if (moves) {
        UpdateQuality(deltaTime);
        UpdateWind();
    }

    mLiveCount = mDrawnCount = 0;
    mReleasedCapacity = 0;
    mFinished.clear();
    const auto updateSlice = [&](u32 first, u32 end) {
        for (u32 i = first; i < end; ++i)
            __builtin_prefetch(mActive[i].get());
        for (u32 i = first; i < end; ++i) {
            if (!mActive[i]->IsResting())
                KZPrefetch(mActive[i].get(), sizeof(KZParticleEffectInstance));
        }
        for (u32 i = first; i < end; ++i) {
            if (!mActive[i]->IsResting())
                PrefetchEmitters(*mActive[i]);
        }
        u32 live = 0, drawn = 0, capacity = 0;
        for (u32 i = first; i < end; ++i) {
            KZParticleEffectInstance& instance = *mActive[i];
            if (!instance.IsResting()) {
                for (u32 update = 0; update < updateCount && !instance.IsResting(); ++update)
                    instance.Update(step);
                live += instance.GetLiveParticleCount();
                drawn += draws ? instance.Submit() : 0;
            }
            if (instance.IsReleased() && !instance.IsActive())
                KZRunAfterJoin([this, i] { mFinished.push_back(i); });
            else if (instance.IsReleased())
                capacity += instance.GetCapacity() + cInstanceOverhead;
        }
        KZRunAfterJoin([=, this] {
            mLiveCount += live;
            mDrawnCount += drawn;
            mReleasedCapacity += capacity;
        });
    };
    KZParallelForSlices(mActive.size(), cInstancesPerSlice, updateSlice, &ParticleEffectJob);
    mRestClock += step * updateCount;
}

// Without a camera, nothing is known to be out of view.
bool KZParticleSystem::IsNearView(const KZSphere& bounds) const {
    return !mViews[0].mHasCamera || gpGraphicsManager->GetScreenSegmentVisibilityMask(
                                        {bounds.mCenter, bounds.mRadius + cViewMargin}, false) != 0;
}

// Each seed has its own point in every period of the rest time.
f64 KZParticleSystem::GetRestEnd(u32 seed) const {
    const f64 phase = (seed * 0x9E3779B9u) * 0x1p-32;
    return (std::floor(mRestClock / cRestTime + phase) + 1.0 - phase) * cRestTime;
}

void KZParticleSystem::UpdateQuality(f32 deltaTime) {
    constexpr f32 cLeastFrameRate = 16.0f;
    mSmoothedFrameRate = std::lerp(mSmoothedFrameRate, 1.0f / deltaTime, 0.05f);
    const f32 change = mSmoothedFrameRate > cLeastFrameRate ? 0.5f * deltaTime : -0.5f * deltaTime;
    mQuality = std::clamp(mQuality * (1.0f + change), 0.15f, 1.0f);
}

void KZParticleSystem::UpdateWind() {
    const KZVector3 phase = mWindPhase + mWind * mWindStep;
    const auto wrap = [&](u32 axis) { return std::fmod(phase[axis], static_cast<f32>(cGustCells[axis])); };
    mWindPhase = {wrap(0), wrap(1), wrap(2)};
}

KZVector3 KZParticleSystem::SampleWind(const KZVector3& position) const {
    if (mWind == KZVector3::cZero)
        return mWind;
    const KZVector3 place = position + mWindPhase;
    u32 cell = 0;
    for (u32 axis = 0; axis < 3; ++axis)
        cell = cell * cGustCells[axis] +
               static_cast<u32>(std::lrint(std::trunc(place[axis]))) % cGustCells[axis];
    return mWind * (mWindStep + mGusts[cell]);
}

void KZParticleSystem::UpdateEffectList() {
    KZ_ASSERT(gFrameJob == KZFrameJob::EndFrame, "%s can only be called from within the End Frame job",
              "KZParticleSystem::UpdateEffectList");
    for (const u32 index : std::exchange(mFinished, {}))
        mActive[index] = nullptr;
    std::erase(mActive, nullptr);
    for (std::unique_ptr<KZParticleEffectInstance>& instance : std::exchange(mPending, {})) {
        if (instance->IsReleased() && !instance->IsActive())
            continue;
        mReleasedCapacity += instance->GetCapacity() + cInstanceOverhead;
        mActive.push_back(std::move(instance));
    }
    if (mReleasedCapacity > cParticleBudget)
        EnforceBudget();
    UpdateViews();
}

// Ends the oldest released effects when the budget is exceeded.
void KZParticleSystem::EnforceBudget() {
    u64 used = 0;
    for (auto instance = mActive.rbegin(); instance != mActive.rend(); ++instance) {
        if (!(*instance)->IsReleased())
            continue;
        used += (*instance)->GetCapacity() + cInstanceOverhead;
        if (used <= cParticleBudget || !(*instance)->IsActive())
            continue;
        const KZParticleEffectData* effect = (*instance)->GetEffectData();
        if (effect && !std::exchange(mHasReportedBudget, true))
            KZLogPrintf(
                KZLogCategory::Particle, KZLogLevel::Warning,
                "Too many particle effects are playing, so the oldest are ended. Does %s ever run out?",
                effect->mName.GetUtf8Ptr());
        (*instance)->Deactivate();
    }
    std::erase_if(mActive,
                  [](const auto& instance) { return !instance->IsActive() && instance->IsReleased(); });
}

void KZParticleSystem::UpdateViews() {
    const u32 segmentCount = gpGraphicsManager ? gpGraphicsManager->GetScreenSegmentCount() : 0;
    for (u32 segment = 0; segment < std::size(mViews); ++segment) {
        mViews[segment] = {};
        KZGameCamera* camera =
            segment < segmentCount ? gpGraphicsManager->GetScreenSegmentCamera(segment) : nullptr;
        if (!camera)
            continue;
        KZPlacement placement;
        camera->GetPlacement(placement);
        mViews[segment] = {placement.mPosition, placement.mForward, placement.mRight, placement.mUp, true};
    }
    if (HasMovedFar(mRestViews[0], mViews[0]) || HasMovedFar(mRestViews[1], mViews[1])) {
        std::ranges::copy(mViews, mRestViews);
        mRestClock += cRestTime;
    }
}

// The editing tool.

KZString KZParticleSystem::HandleRemoteCommand(const KZString& command, const KZString& parameter,
                                               const KZArray<KZString>& words) {
    if (command == "setsingleemitter") {
        const bool hasNames = words.size() == 3 || words.size() == 4;
        ApplyEditorSelection(hasNames ? words[2] : KZString(), words.size() == 4 ? words[3] : KZString());
    } else if (command == "setpaused") {
        mIsPaused = parameter == "true";
    } else if (command == "setvisible") {
        mIsVisible = parameter == "true";
    } else if (command == "particleeditorstate") {
        KZArray<KZString> fields;
        parameter.Tokenize(",", &fields, true);
        if (fields.size() > 2) {
            mIsPaused = fields[0] == "1";
            mIsVisible = fields[1] == "1";
            ApplyEditorSelection(fields[2], fields.size() > 3 ? fields[3] : KZString());
        }
    } else if (command != "emitterschanged") { // instances notice a reload by themselves
        return KZFormat("ERROR: The particle system got an unrecognized command: %s", command.GetUtf8Ptr());
    }
    return {};
}

void KZParticleSystem::ApplyEditorSelection(const KZString& effectName, const KZString& emitterName) {
    if (effectName.IsEmpty()) {
        for (const auto& instance : mActive)
            instance->SetSingleEmitter({});
        return;
    }
    KZArray<KZParticleEffectInstance*> instances;
    FindInstancesByEffectName(effectName, &instances);
    for (KZParticleEffectInstance* instance : instances)
        instance->SetSingleEmitter(emitterName);
}
