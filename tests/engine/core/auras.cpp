/*
 * Runs auras on test objects in a small asset world and checks how they change properties, deal
 * damage, spread, end, get stored and take stacks from several threads. A test builds its
 * descriptions as local variables and hands them to Run, which stores them as assets, waits until
 * they are loaded and then calls the test in an Update job. There the test sends stacks and, where
 * time matters, steps the creatures itself. The expected values therefore follow by hand from the
 * numbers in the descriptions.
 */
#include "engine/assets/kzdataassets.h"
#include "engine/core/auras/kzaura.h"
#include "engine/core/auras/kzauracontainer.h"
#include "engine/core/auras/kzaurasystem.h"
#include "engine/fileio/kzserialize.h"
#include "engine/messages/kzmobpayloads.h"
#include "engine/messages/kzpost.h"
#include "tests/engine/assets/assetworld.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

constexpr f32 cStep = 0.25f; // exact in binary
constexpr RuntimeHandle cSource = 77;

class Creature : public KZGameObject3D {
public:
    // Run gives the descriptions the same bit. An object without it takes no aura, like the stones
    // in a later test.
    Creature() { GetAuraPropertyBag().mTargetMask = KZAuraFlags::Mobs; }

    void HandleMessage(KZMessage* message) override {
        if (const auto* damage = KZRead<MessageType::ApplyDamage>(message))
            mDamage += damage->mDamage;
        if (message->mType == MessageType::AuraRemoved)
            ++mRemovedAuras;
        KZGameObject3D::HandleMessage(message);
    }
    void Step(u32 count = 1) {
        for (; count > 0; --count)
            GetAuraPropertyBag().Update(cStep);
    }
    f32 GetSpeed() { return GetAuraPropertyValue(KZAuraProperty::Speed); }

    f32 mDamage = 0.0f;
    u32 mRemovedAuras = 0;
};

class Auras : public testing::Test {
protected:
    // Loads the descriptions under their names, and then runs the test in an Update job. The other function runs in the
    // frame before.
    void Run(
        std::initializer_list<std::pair<const char*, KZAuraDescription*>> descriptions,
        const std::function<void()>& test, const std::function<void()>& frameBefore = [] {}) {
        for (const auto& [name, description] : descriptions) {
            // Flags that a test has set itself, such as ShareStacks, stay. The two added bits let
            // the auras land on Creature and on KZAuraContainer.
            description->mFlags = description->mFlags | KZAuraFlags::Mobs | KZAuraFlags::AuraContainers;
            mWorld.Add(name, AssetWorld::Store(description), KZSerializedDataAsset::cTypeHash);
        }
        mWorld.WriteDatabase();
        mWorld.Start();
        std::vector<KZAsset*> assets;
        mWorld.InUpdate([&] {
            for (const auto& [name, description] : descriptions)
                assets.push_back(AssetWorld::Request(name));
            gpAuraSystem = KZCreate<KZAuraSystem>();
        });
        for (KZAsset* asset : assets)
            EXPECT_TRUE(mWorld.WaitUntil([&] { return asset->IsLoaded(); }));
        mWorld.InUpdate(frameBefore);
        mWorld.InUpdate(test);
        mWorld.InUpdate([&] {
            for (KZAsset* asset : assets)
                gpAssetManager->ReleaseAsset(asset->GetRadId());
            gpObjectManager->AddToDeleteList(gpAuraSystem);
        });
        mWorld.WaitFrames(1);
    }

    static void Apply(const Creature& creature, const char* name, f32 stacks, RuntimeHandle source = cSource,
                      bool allowStacking = true) {
        SendAuraStackMessage(creature.GetHandle(), name, stacks, source, nullptr, cNoHandle, allowStacking);
    }

    AssetWorld mWorld;
};

// For one aura the result is (base + flat * stacks) * (1 + (ratio - 1) * stacks). A ratio of 1
// therefore changes nothing, and one below 1 lowers the value.
KZAuraPersistentEffectDescription Change(KZAuraProperty property, f32 flat, f32 ratio) {
    KZAuraPersistentEffectDescription effect;
    effect.mPropertyType = property;
    effect.mValueFlat = flat;
    effect.mValueRatio = ratio;
    return effect;
}

KZAuraTriggerEffectDescription Trigger(KZAuraTriggerType type, f32 value, const char* aura = "") {
    KZAuraTriggerEffectDescription trigger;
    trigger.mTriggerType = type;
    trigger.mValue = value;
    trigger.mAuraAsset = aura;
    return trigger;
}

TEST_F(Auras, ChangePropertiesWhileTheyLast) {
    KZAuraDescription haste, root;
    haste.mPersistentEffects = {Change(KZAuraProperty::Speed, 5.0f, 1.5f)};
    haste.mMaxStackSize = 3.0f;
    haste.mDecayPeriod = 1.0f;
    root.mPersistentEffects = {Change(KZAuraProperty::Speed, 0.0f, 0.4f)};
    root.mDecayPeriod = -1.0f;
    root.mFlags = KZAuraFlags::ShareStacks;
    Run({{"haste.aura", &haste}, {"root.aura", &root}}, [] {
        auto* creature = KZCreate<Creature>();
        KZAuraPropertyBag& bag = creature->GetAuraPropertyBag();
        bag.SetBaseValue(KZAuraProperty::Speed, 10.0f);
        Apply(*creature, "haste.aura", 1.0f);
        Apply(*creature, "haste.aura", 1.0f); // a second aura, which the next step folds into the first
        // A new aura counts from the next step on, while stacks added to a running one count at
        // once, as further below.
        EXPECT_EQ(creature->GetSpeed(), 10.0f);
        creature->Step();
        // Base 10 plus 2 stacks of 5, times 1 plus 2 stacks of 0.5, is 40.
        EXPECT_EQ(creature->GetSpeed(), (10.0f + 10.0f) * 2.0f);
        EXPECT_EQ(bag.GetAurasAffectingProperty(KZAuraProperty::Speed).size(), 1u);
        // Without stacking, an aura that already runs keeps its 2 stacks. The Apply after this one
        // would bring 11, but the maximum is 3, so the speed is 25 * 2.5 = 62.5.
        Apply(*creature, "haste.aura", 9.0f, cSource, false);
        EXPECT_EQ(creature->GetSpeed(), 40.0f);
        Apply(*creature, "haste.aura", 9.0f);
        EXPECT_EQ(creature->GetSpeed(), (10.0f + 15.0f) * 2.5f);

        // Both sources feed one shared aura. That is why two stacks count in the sum, why cSource
        // can take them away, and why a single removal is reported.
        Apply(*creature, "root.aura", 1.0f, 1);
        Apply(*creature, "root.aura", 1.0f, 2);
        creature->Step();
        // Each root stack takes 1 - 0.4 = 0.6 from the factor. The ratios of both auras are summed
        // before they multiply, so the speed is 25 * 1.3 = 32.5.
        EXPECT_EQ(creature->GetSpeed(), (10.0f + 15.0f) * (1.0f + 1.5f - 1.2f));
        SendAuraRemoveMessage(creature->GetHandle(), "root.aura", 5.0f, cSource);
        creature->Step();
        EXPECT_EQ(creature->mRemovedAuras, 1u);
        // With the two steps before, 3.5 s have passed since that Apply, and the three stacks went
        // at 1, 2 and 3 s.
        creature->Step(12); // it loses one stack a second, the first a second after the last Apply
        EXPECT_EQ(creature->GetSpeed(), 10.0f);
        EXPECT_EQ(creature->mRemovedAuras, 2u);
        gpObjectManager->AddToDeleteList(creature);
    });
}

TEST_F(Auras, TriggersActOnTicksAndOnTheSurroundings) {
    KZAuraDescription burn, blast;
    burn.mTickPeriod = 1.0f;
    burn.mDecayPeriod = -1.0f;
    burn.mOnAuraTick = {Trigger(KZAuraTriggerType::ApplyDamage, 2.0f)};
    blast.mRadius = 100.0f;
    blast.mOnAuraStack = {Trigger(KZAuraTriggerType::AddStacksToOthers, 3.0f, "burn.aura")};
    KZArray<Creature*> creatures;
    const auto makeCreatures = [&] {
        // The blast reaches 100, so the second and third creature are inside and the last is just
        // outside.
        for (const f32 x : {0.0f, 60.0f, 99.0f, 101.0f}) {
            creatures.push_back(KZCreate<Creature>());
            creatures.back()->SetPosition({x, 0, 0});
        }
        gpObjectManager->UpdateGameObjects(0.0f);
        gpAuraSystem->QueueAsyncUpdate();
    };
    const auto test = [&] {
        gRenderBufferIndex ^= 1; // as the end of a frame does
        Apply(*creatures[0], "blast.aura", 1.0f);
        for (Creature* creature : creatures)
            creature->Step(5); // 1.25 s
        EXPECT_EQ(creatures[0]->mDamage, 0.0f);
        // The one tick at 1 s deals 2 damage for each of the 3 stacks. The first creature is the
        // centre of the blast, not one of the others, and gets none.
        EXPECT_EQ(creatures[1]->mDamage, 6.0f);
        EXPECT_EQ(creatures[2]->mDamage, 6.0f);
        EXPECT_EQ(creatures[3]->mDamage, 0.0f);
        // This update reaches 4 s. The triggers run only once for its three ticks.
        creatures[1]->GetAuraPropertyBag().Update(2.75f);
        // The ticks at 2, 3 and 4 s fall into one update and add 6 once, not 18 in all.
        EXPECT_EQ(creatures[1]->mDamage, 12.0f);
        EXPECT_EQ(GetAuraDescription("burn.aura")->GetDamagePerSecond(), 40.0f);
        for (Creature* creature : creatures)
            gpObjectManager->AddToDeleteList(creature);
    };
    Run({{"burn.aura", &burn}, {"blast.aura", &blast}}, test, makeCreatures);
}

// Otherwise a thousand forged mobs that heal each other would stop a client for many seconds.
TEST_F(Auras, SpreadToAFewHundredOthersAtMost) {
    KZAuraDescription mended, mending;
    mended.mOnAuraStack = {Trigger(KZAuraTriggerType::ApplyDamage, 1.0f)};
    mending.mRadius = 100.0f;
    mending.mOnAuraStack = {Trigger(KZAuraTriggerType::AddStacksToOthers, 1.0f, "mended.aura")};
    KZArray<KZGameObject3D*> stones;
    KZArray<Creature*> crowd(1000);
    const auto makeCrowd = [&] {
        for (u32 i = 0; i < 200; ++i) // No aura can land on these, so they do not count.
            stones.push_back(KZCreate<KZGameObject3D>());
        for (Creature*& creature : crowd)
            creature = KZCreate<Creature>();
        gpObjectManager->UpdateGameObjects(0.0f);
        gpAuraSystem->QueueAsyncUpdate();
    };
    const auto test = [&] {
        gRenderBufferIndex ^= 1; // as the end of a frame does
        Apply(*crowd[0], "mending.aura", 1.0f);
        // No Step is needed before counting, because triggers on stacking act while the message is
        // handled. Damage marks those that got mended.aura, since mending.aura itself deals none.
        const auto reached =
            std::ranges::count_if(crowd, [](const Creature* creature) { return creature->mDamage > 0.0f; });
        // The bounds leave the exact limit open. If the stones counted, they could use up places
        // meant for creatures.
        EXPECT_GT(reached, 100);
        EXPECT_LT(reached, 300);
        for (Creature* creature : crowd)
            gpObjectManager->AddToDeleteList(creature);
        for (KZGameObject3D* stone : stones)
            gpObjectManager->AddToDeleteList(stone);
    };
    Run({{"mended.aura", &mended}, {"mending.aura", &mending}}, test, makeCrowd);
}

TEST_F(Auras, TriggersThatSetEachOtherOffEnd) {
    KZAuraDescription ping, pong;
    // Each ping stacks pong twice and each pong stacks ping once, so their number would double
    // with every round if nothing ended it.
    ping.mOnAuraStack = {Trigger(KZAuraTriggerType::AddStacks, 1.0f, "pong.aura"),
                         Trigger(KZAuraTriggerType::AddStacks, 1.0f, "pong.aura")};
    pong.mOnAuraStack = {Trigger(KZAuraTriggerType::AddStacks, 1.0f, "ping.aura"),
                         Trigger(KZAuraTriggerType::ApplyDamage, 1.0f)};
    Run({{"ping.aura", &ping}, {"pong.aura", &pong}}, [] {
        auto* creature = KZCreate<Creature>();
        Apply(*creature, "ping.aura", 1.0f);
        creature->Step();
        EXPECT_GT(creature->mDamage, 0.0f);
        // The result is the 1 of pong's own damage trigger, although pong also leads through ping
        // back to itself.
        EXPECT_EQ(GetAuraDescription("pong.aura")->GetDamagePerSecond(), 1.0f);
        gpObjectManager->AddToDeleteList(creature);
    });
}

TEST_F(Auras, AreStoredWithTheirObject) {
    KZAuraDescription haste;
    haste.mPersistentEffects = {Change(KZAuraProperty::Speed, 5.0f, 1.0f)};
    haste.mDecayPeriod = -1.0f;
    const ExpectedAssertions expected; // The reload fails.
    // Runs in the frame before store. With its file gone the reload fails, and the description
    // loaded earlier must go on working.
    const auto reload = [] {
        gpAuraSystem->StartUp(); // so that the description's name is known
        std::filesystem::remove("haste.aurabin");
        EXPECT_TRUE(gpAssetManager->RequestReload("haste.aura"));
    };
    const auto store = [] {
        auto* container = KZCreate<KZAuraContainer>();
        SendAuraStackMessage(container->GetHandle(), "haste.aura", 2.0f, cSource, nullptr, cNoHandle, true);
        container->GetAuraPropertyBag().SetBaseValue(KZAuraProperty::Speed, 1.0f);
        KZStream stream;
        KZSerializeContext context;
        stream.AllocateBuffer(4096);
        ASSERT_TRUE(container->GetAuraPropertyBag().Serialize(&context, &stream, true));

        KZStream stored;
        KZSerializeContext reading;
        // GetPosition is the number of bytes written, so reading ends there and not at the 4096
        // that were allocated.
        stored.AttachBuffer(stream.GetBuffer(), stream.GetPosition());
        KZAuraPropertyBag bag;
        ASSERT_TRUE(bag.Serialize(&reading, &stored, false));
        f32 speed = 0.0f;
        EXPECT_TRUE(bag.GetValue(KZAuraProperty::Speed, &speed));
        // This is (1 + 2 stacks of 5) * 1, so the base value, the aura and its stacks have all
        // come through.
        EXPECT_EQ(speed, 11.0f);
        EXPECT_EQ(bag.mTargetMask, KZAuraFlags::AuraContainers);
        gpAuraSystem->Shutdown();
        gpObjectManager->AddToDeleteList(container);
        reading.DestroyCreatedObjects(); // The aura was stored with its target.
    };
    Run({{"haste.aura", &haste}}, store, reload);
}

TEST_F(Auras, TakeStacksFromSeveralJobsAtOnce) {
    KZAuraDescription haste;
    haste.mPersistentEffects = {Change(KZAuraProperty::Speed, 1.0f, 1.0f)};
    haste.mDecayPeriod = -1.0f;
    Run({{"haste.aura", &haste}}, [] {
        auto* creature = KZCreate<Creature>();
        creature->GetAuraPropertyBag().SetBaseValue(KZAuraProperty::Speed, 0.0f);
        // The step after this makes the aura run, so that the stacks from the threads join it at
        // once.
        Apply(*creature, "haste.aura", 1.0f);
        creature->Step();
        std::vector<std::thread> jobs;
        for (u32 job = 0; job < 4; ++job)
            jobs.emplace_back([creature] {
                for (u32 i = 0; i < 100; ++i) {
                    Apply(*creature, "haste.aura", 1.0f);
                    // Reading goes on while other threads add stacks, and must not disturb the
                    // sum.
                    creature->GetSpeed();
                }
            });
        for (std::thread& job : jobs)
            job.join();
        // One stack from before and 4 * 100 from the threads, each worth 1 on a base of 0. A lost
        // stack would show as a smaller number.
        EXPECT_EQ(creature->GetSpeed(), 401.0f);
        gpObjectManager->AddToDeleteList(creature);
    });
}

} // namespace
