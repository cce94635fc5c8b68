// What a step of 100,000 particles in 500 effects costs, against a bare loop that moves as many particles and writes
// the same records; and how the step is shared out among the cores.

#include "bench/ratio.h"
#include "engine/graphics/particleeffects/kzparticleemitterinstance.h"
#include "engine/graphics/particleeffects/kzparticlesystem.h"
#include "engine/threads/kzframejob.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <semaphore>

namespace {

constexpr u32 cEffects = 500;
constexpr u32 cParticlesPerEffect = 200;
constexpr u32 cStepsPerTurn = 10;

// Takes at most three values, since times holds three: a single value makes a curve of one point
// at 0, and three make points at 0, 0.3 and 1.
KZParticleValue Curve(std::vector<f32> values) {
    const f32 times[] = {0.0f, 0.3f, 1.0f};
    KZParticleValue curve;
    curve.SetPoints(static_cast<u32>(values.size()), times, values.data());
    return curve;
}

// Smoke that lives for two seconds, with curves for its size, colour and alpha.
void Describe(KZParticleEffectData* effect) {
    KZParticleEmitterData& smoke = effect->mEmitterData.emplace_back();
    smoke.mEnabled = smoke.mAngleRandom = true;
    smoke.mRandomRange = 6.28f;
    smoke.mMaxParticleCount = cParticlesPerEffect + 10;
    // Half of 200 is 100, which over a life of 2 comes to 200 particles an effect; the limit above
    // leaves room for ten more.
    smoke.mNumber = Curve({cParticlesPerEffect / 2.0f});
    smoke.mLife = smoke.mEmissionRange = smoke.mSpin = smoke.mDrag = Curve({2});
    smoke.mLifeVariation = Curve({0.2f});
    smoke.mShape = KZParticleShape::EllipsoidVolume;
    smoke.mSize = smoke.mInitialSpeed = smoke.mWeight = Curve({20});
    smoke.mSizeOverLife = Curve({0.2f, 0.8f, 1});
    smoke.mColorGradientR = smoke.mColorGradientG = smoke.mColorGradientB = Curve({1, 0.5f, 0.2f});
    smoke.mAlphaGradient = Curve({0.5f, 1, 0.1f});
    effect->mStartTime = 3.0f;
    effect->OnSerializeComplete(nullptr, false);
}

struct BareParticle {
    KZVector3 mPosition, mVelocity;
    f32 mAge, mAngle;
};

// The records must be at least as many as the particles, since record i is written for particle i
// without a check.
void StepBare(std::vector<BareParticle>& particles, std::vector<KZParticleInstanceRecord>& records) {
    for (std::size_t i = 0; i < particles.size(); ++i) {
        auto& [position, velocity, age, angle] = particles[i];
        // A particle that has reached its age starts again at 0 in place, so the loop never adds
        // or removes one.
        age = age < 2.0f ? age + cParticleStep : 0.0f;
        velocity += (KZVector3(0, 0, -20) - velocity * 2.0f) * cParticleStep;
        position += velocity * cParticleStep;
        angle = angle > 0.0f ? angle - 2.0f * cParticleStep : 6.28f;
        // The level runs from 255 at age 0 to about 55 at age 2. It has to fit in a byte, as the
        // product below copies it into all four bytes: 55 is 0x37 and gives 0x37373737.
        const auto level = static_cast<u32>(255.0f - 100.0f * age);
        records[i] = {{position.x, position.y, position.z},
                      level * 0x01010101,
                      std::cos(angle),
                      std::sin(angle),
                      4.0f + 8.0f * age,
                      0.0f,
                      {velocity.x, velocity.y, velocity.z}};
    }
    bench::Keep(records);
}

} // namespace

int main() {
    gpCommandLineArgs->Initialize("");
    KZParticleEffectData effect;
    Describe(&effect);
    KZParticleSystem system;
    gpParticleSystem = &system;
    std::vector<KZParticleEffectInstance*> instances;
    for (u32 i = 0; i < cEffects; ++i)
        instances.push_back(system.CreateInstance(&effect, true));
    {
        const KZFrameJobScope scope(KZFrameJob::EndFrame);
        system.UpdateEffectList();
    }

    std::vector<BareParticle> particles(cEffects * cParticlesPerEffect);
    std::vector<KZParticleInstanceRecord> records(particles.size());
    // Particle 250 starts at age 0.5 and angle 4.58. Ages and angles are spread out like this so
    // that the particles do not all start again in the same step.
    for (std::size_t i = 0; i < particles.size(); ++i)
        particles[i] = {
            {}, {1, 2, 3}, static_cast<f32>(i % 200) / 100.0f, static_cast<f32>(i * 37 % 628) / 100.0f};
    const auto repeat = [](auto step) {
        return [step] {
            for (u32 i = 0; i < cStepsPerTurn; ++i)
                step();
        };
    };
    // Without a job queue the system runs on this thread alone.
    const auto stepAll = repeat([&] { system.Update(cParticleStep); });
    bench::Ratio("100,000 particles on one thread, to a bare loop", 4.0,
                 repeat([&] { StepBare(particles, records); }), stepAll);
    std::printf("%u particles were alive\n", system.GetLiveParticleCount());

    // The first End Frame job queues the measurement as the Update job.
    static std::function<void()> sMeasure;
    std::binary_semaphore isDone(0);
    const double threads = KZJobQueue::GetNumJobThreads();
    sMeasure = [&] {
        const auto stepOneByOne = repeat([&] {
            for (KZParticleEffectInstance* instance : instances)
                instance->Update(cParticleStep);
        });
        // The limit asks for half of the ideal gain: it is 0.25 with eight threads, and 1 with one
        // or two.
        bench::Ratio("100,000 particles on all threads, to one", std::min(2.0 / threads, 1.0), stepOneByOne,
                     stepAll);
        // Only now may main go on to stop the queue, whose threads have been working on data that
        // main owns.
        isDone.release();
    };
    KZJobQueue queue;
    // From here on system.Update finds a queue, so the measurement on one thread has to come
    // before.
    gpJobQueue = &queue;
    queue.StartThreads();
    // The two jobs capture nothing and can reach sMeasure only because it is static.
    const auto endFrame = [](void*, void*) {
        const auto update = [](void*, void*) {
            // std::exchange empties sMeasure before the call, so an Update job that comes later
            // finds nothing to run.
            if (sMeasure)
                std::exchange(sMeasure, nullptr)();
        };
        gpJobQueue->AddJobToThread(cUpdateThreadType, update, nullptr, nullptr);
    };
    queue.Start(endFrame, nullptr, nullptr);
    isDone.acquire();
    queue.Stop();
}
