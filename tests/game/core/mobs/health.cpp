/*
 * Puts mobs into the simulated game and checks how they lose, keep and regain health, and what
 * their auras, models and messages show of it. A typical test spawns mobs, sends them auras or
 * damage, lets frames pass so that these take effect, and then reads the state. Several tests
 * first rewrite an aura or mob description, which has to happen before the mob or aura that uses
 * it arrives. Message spies cover what the state can't show, such as how often a death is
 * reported.
 */
#include "tests/game/core/mobs/mobtest.h"

#include "engine/core/auras/kzaura.h"
#include "engine/graphics/models/kzgrannydrawable.h"
#include "engine/messages/kzeffectpayloads.h"

namespace {

class Health : public MobTest {
protected:
    Health() { BuildLevel(); }

    // An animation counts as playing only while its blend weight is above 0.9, so in a cross-fade
    // the answer can be false for both the old and the new one.
    static bool IsPlaying(Mob* mob, const char* animation) {
        const KZGrannyDrawable* model = mob->GetModelInstance();
        return model->GetAnimationController()->GetAnimationWeight(
                   model->GetModelInstanceDescription()->GetAnimationBucketIndex(animation)) > 0.9f;
    }
};

TEST_F(Health, ShieldsTakeTheirShareOfAHit) {
    // A hit of 60 meets each row's shields, with bonus, effectiveness and penetration in percent.
    // Penetration 25 lets 15 through, and the shield of 100 pays the other 45. A bonus of 50 first
    // takes 30 off a shield of 70, the remaining 40 stop as much of the hit, and 20 get through.
    // Effectiveness 50 halves the hit to 30 before a shield of 10, which leaves 20 for the health.
    const struct {
        const char* mName;
        f32 mOwn, mLent[2];
        f32 mBonus, mEffectiveness, mPenetration;
        f32 mDamage, mOwnLeft, mTotalLeft;
    } cases[] = {
        {"no shield", 0, {}, 50, 10, 30, 60, 0, 0},
        {"overflow", 20, {}, 0, 100, 0, 40, 0, 0},
        {"lent ones first", 40, {30, 50}, 0, 100, 0, 0, 40, 60},
        {"the own one last", 40, {10, 20}, 0, 100, 0, 0, 10, 10},
        {"penetration", 100, {}, 0, 100, 25, 15, 55, 55},
        {"only the bonus hits the shield", 100, {}, 50, 100, 100, 60, 70, 70},
        {"a surplus bonus is lost", 10, {}, 200, 100, 0, 60, 0, 0},
        {"the bonus weakens the shield for the rest", 70, {}, 50, 100, 0, 20, 0, 0},
        {"effectiveness", 10, {}, 0, 50, 0, 20, 0, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.mName);
        Mob* mob = SpawnMob("drifter", 10);
        // One aura comes from three sources, because the giver decides who pays first. With 40 of
        // its own and 10 and 20 lent, the mob loses the lent 30 and then 30 of its own, which
        // leaves 10.
        Stack(mob, "Auras/shield.aura", test.mOwn, mob->GetHandle());
        Stack(mob, "Auras/shield.aura", test.mLent[0], 71);
        Stack(mob, "Auras/shield.aura", test.mLent[1], 72);
        RunFrames(2);
        auto* hit = KZCreate<KZMessageData_MobDamaged>();
        hit->mDamage = 60;
        hit->mShieldBonusDamage = test.mBonus;
        hit->mShieldEffectiveness = test.mEffectiveness;
        hit->mShieldPenetrationPercentage = test.mPenetration;

        // ComputeDamage must only predict. The same hit is posted afterwards, and would meet a
        // smaller shield if the prediction had spent some of it.
        const f32 total = mob->GetShieldTotal();
        EXPECT_NEAR(mob->ComputeDamage(*hit, true), test.mDamage, 0.01f);
        EXPECT_EQ(mob->GetShieldTotal(), total);
        KZPost<MessageType::ApplyDamage>(cNoHandle, mob->GetHandle(), hit);
        EXPECT_NEAR(mob->GetMaximumHealth() - mob->GetBaseHealth(), test.mDamage, 0.01f);
        EXPECT_NEAR(mob->GetShieldTotal(), test.mTotalLeft, 0.01f);
        f32 own = 0;
        for (const KZAura* aura : mob->GetAuraPropertyBag().GetAurasAffectingProperty(KZAuraProperty::Shield))
            own += aura->GetSource() == mob->GetHandle() ? aura->GetStacks() : 0;
        EXPECT_NEAR(own, test.mOwnLeft, 0.01f);
    }
}

TEST_F(Health, AShieldGrowsWithTheHealthScaleAndCanBeDisabled) {
    // With ShieldEMP active the whole 10 must reach the health, while the shield keeps its stacks:
    // disabled is not the same as used up.
    GetAuraDescription("Auras/stealth.aura")->mPersistentEffects[0].mPropertyType = KZAuraProperty::ShieldEMP;
    Mob* mob = SpawnMob("warden", 2);
    Stack(mob, "Auras/stealth.aura", 1, cNoHandle);
    RunFrames(2);
    Damage(mob, 10);
    EXPECT_EQ(mob->GetBaseHealth(), 2 * Describe("warden").mHealth - 10);
    EXPECT_EQ(mob->GetShieldTotal(), 2 * Describe("warden").mDefaultAuras[0]->mStacks);
}

TEST_F(Health, ABurningMobIsInFlamesAsSoonAsItsShieldIsGone) {
    // Without the shield's own particles, an attached effect can be taken as a sign of the fire.
    GetAuraDescription("Auras/shield.aura")->mParticleEffects.clear();
    Mob *broken = SpawnMob("drifter"), *shorted = SpawnMob("drifter");
    for (const Mob* mob : {broken, shorted}) {
        Stack(mob, "Auras/shield.aura", 50, mob->GetHandle());
        RunFrames(1);
        Stack(mob, "Auras/burn.aura", 12, cNoHandle);
    }
    RunFor(0.6f);
    EXPECT_FALSE(broken->HasAttachedEffects() || shorted->HasAttachedEffects());
    // One shield is used up by a hit of its full 50, the other is put out by an aura without a
    // hit.
    Damage(broken, 50);
    Stack(shorted, "Auras/shorted.aura", 1, cNoHandle);
    RunFor(0.6f); // a tick of the burning
    EXPECT_TRUE(broken->HasAttachedEffects());
    EXPECT_TRUE(shorted->HasAttachedEffects());
}

TEST_F(Health, ACheatProtectsMobsButHitsAreStillReported) {
    Mob* mob = SpawnMob("drifter");
    // The message must carry the player and the full 500 although no health is lost. The count
    // below proves that this check ran at all.
    const MessageSpy hits(MessageType::MobDamaged, [](KZMessage* message) {
        EXPECT_EQ(*KZRead<MessageType::MobDamaged>(message), std::tuple(2u, 500.0f));
    });
    gpCheatManager->ToggleCheat(KZCheat::InvulnerableMobs);
    Damage(mob, 500, 2);
    EXPECT_EQ(mob->GetBaseHealth(), mob->GetMaximumHealth());
    EXPECT_EQ(hits.GetCount(), 1u);
}

TEST_F(Health, AMobAppearsWalksAndDiesOnce) {
    KZArray<KZString> events;
    const MessageSpy triggers(MessageType::TriggerObjectEvent, [&](KZMessage* message) {
        events.push_back(std::get<0>(*KZRead<MessageType::TriggerObjectEvent>(message)));
    });
    // The pointer becomes null once the mob is deleted, which the end of the test relies on.
    KZSafePtr<Mob> mob = SpawnMob("drifter");
    const KZVector3 start = GetPosition(mob);
    RunFor(0.5f);
    EXPECT_TRUE(IsPlaying(mob, "appear"));
    EXPECT_EQ(GetPosition(mob), start);
    RunFor(2);
    EXPECT_TRUE(IsPlaying(mob, "walk"));
    EXPECT_GT((GetPosition(mob) - start).Length(), 50.0f);

    // This subscriber is younger than the system, but must still see the next mobs alive.
    const MessageSpy deaths(MessageType::MobDied, [&](KZMessage* message) {
        const KZMessageData_MobDied* died = KZRead<MessageType::MobDied>(message);
        EXPECT_EQ(std::tuple(died->mHandle, died->mPlayerId, died->mReward, mob->IsDead()),
                  std::tuple(mob->GetHandle(), 2u, Describe("drifter").mReward, false));
    });
    // This one stays unhurt. It accounts for the second mob_appears, and must not add to the
    // deaths.
    SpawnMob("drifter");
    Damage(mob, mob->GetBaseHealth(), 2);
    RunFor(0.2f);
    // The body must lie still from 0.2 s after the blow, and be gone after 1.1 s.
    const KZVector3 end = GetPosition(mob);
    RunFor(0.4f);
    EXPECT_TRUE(IsPlaying(mob, "die"));
    EXPECT_EQ(GetPosition(mob), end);
    RunFor(0.5f);
    EXPECT_FALSE(mob);
    EXPECT_EQ(deaths.GetCount(), 1u);
    EXPECT_THAT(events, testing::UnorderedElementsAre("mob_appears", "mob_appears", "mob_small_dies"));
}

TEST_F(Health, AMobThatDiesInALongFrameStillGetsItsEffects) {
    KZSafePtr<Mob> mob = SpawnMob("drifter");
    RunFor(2);
    // Two seconds after the spawn the appear event has passed, so the single event counted is that
    // of the death.
    const MessageSpy deaths(MessageType::TriggerObjectEvent, [&](KZMessage* message) {
        // The log would warn if the mob were gone.
        KZPostDelayed<MessageType::SpawnParticleEffect>(cNextUpdate, cNoHandle, message->mSender,
                                                        KZMessageData_SpawnParticles());
    });
    Kill(mob);
    // One such frame spans nearly the whole dying, which takes at most 1.1 s in the test above.
    // The mob must still last until the update after its death event, when the delayed effect
    // reaches it.
    mFrameTime = 1.0f;
    RunFrames(4);
    EXPECT_EQ(deaths.GetCount(), 1u);
    EXPECT_FALSE(mob);
}

TEST_F(Health, SupportersHealAndShieldOthersOnly) {
    for (const char* name : {"drifter", "mender", "parasol"})
        Describe(name).mIsImmobile = true;
    // Each supporter has a neighbour one tile away, and the two pairs are four tiles apart, so
    // neither helps the other's drifter.
    Mob* mender = SpawnMobAt("mender", GetTileCenter(1, 1));
    Mob* parasol = SpawnMobAt("parasol", GetTileCenter(7, 1));
    Mob* healed = SpawnMobAt("drifter", GetTileCenter(2, 1));
    Mob* shielded = SpawnMobAt("drifter", GetTileCenter(6, 1));
    // No frame has run yet, so no shield has been lent and the full 10 comes off the health.
    for (const Mob* mob : {mender, healed, shielded})
        Damage(mob, 10);
    RunFor(10);
    EXPECT_EQ(healed->GetBaseHealth(), healed->GetMaximumHealth());
    EXPECT_EQ(mender->GetBaseHealth(), mender->GetMaximumHealth() - 10);
    EXPECT_EQ(shielded->GetBaseHealth(), shielded->GetMaximumHealth() - 10);
    EXPECT_GT(shielded->GetShieldTotal(), 20.0f);
    EXPECT_EQ(parasol->GetShieldTotal() + healed->GetShieldTotal(), 0.0f);
    Kill(parasol);
    RunFor(10);
    EXPECT_EQ(shielded->GetShieldTotal(), 0.0f);
}

TEST_F(Health, AStealthyMobLooksLikeGlassUntilItIsRevealed) {
    // The first effect now adds 1 to Untargetable, whatever it did before. Gaining that must end
    // the glass look.
    GetAuraDescription("Auras/haste.aura")->mPersistentEffects[0].mPropertyType =
        KZAuraProperty::Untargetable;
    GetAuraDescription("Auras/haste.aura")->mPersistentEffects[0].mValueFlat = 1;
    Mob* mob = SpawnMob("shade");
    RunFor(1.5f);
    EXPECT_TRUE(mob->GetModelInstance()->IsGlass());
    Stack(mob, "Auras/haste.aura", 1, cNoHandle);
    RunFrames(3);
    EXPECT_FALSE(mob->GetModelInstance()->IsGlass());
}

TEST_F(Health, ADeathAuraActsWhereTheMobDied) {
    GetAuraDescription("Auras/jammed.aura")->mFlags = KZAuraFlags::Mobs;
    Mob* blister = SpawnMobAt("blister", GetTileCenter(4, 1));
    Mob* near = SpawnMobAt("drifter", GetTileCenter(5, 1));
    Mob* far = SpawnMobAt("drifter", GetTileCenter(1, 1));
    RunFrames(3);
    Kill(blister);
    RunFrames(4);
    // The base value is 0, so the result is purely what auras add.
    EXPECT_EQ(near->GetAuraPropertyBag().GetModifiedValue(KZAuraProperty::Suppression, 0), 1.0f);
    EXPECT_EQ(far->GetAuraPropertyBag().GetModifiedValue(KZAuraProperty::Suppression, 0), 0.0f);
}

TEST_F(Health, RegenerationWaitsUntilTheHitsStop) {
    Mob* mob = SpawnMob("brute");
    RunFor(1);
    // Hits 2 s apart must hold off all healing. By 5 s after the last one, more than 10 must have
    // come back.
    for (u32 i = 0; i < 3; ++i) {
        Damage(mob, 30);
        RunFor(2);
    }
    EXPECT_EQ(mob->GetBaseHealth(), mob->GetMaximumHealth() - 90);
    RunFor(3);
    EXPECT_GT(mob->GetBaseHealth(), mob->GetMaximumHealth() - 80);
}

TEST_F(Health, AChargerRunsOnTheStraightAndWalksAfterATurn) {
    Mob* mob = SpawnMob("strider");
    const f32 baseSpeed = Describe("strider").mSpeed;
    RunFor(4.5f);
    EXPECT_EQ(mob->GetAuraPropertyValue(KZAuraProperty::Speed), 2 * baseSpeed);
    EXPECT_TRUE(IsPlaying(mob, "run"));
    EXPECT_TRUE(RunUntil([&] { return IsPlaying(mob, "walk"); }, 5));
    EXPECT_EQ(mob->GetAuraPropertyValue(KZAuraProperty::Speed), baseSpeed);
}

// An aura may pick its target at random, so the effects on show would otherwise change the game.
TEST_F(Health, AurasFindNoParticleEffects) {
    const Mob* mob = SpawnMobAt("warden", {-500, -500, 0});
    RunFrames(3);
    // Without effects on show, the query below would prove nothing.
    ASSERT_TRUE(mob->HasAttachedEffects());
    KZArray<RuntimeHandle> found;
    gpAuraSystem->QueryRadius(mob->GetWorldPlacement().mPosition, 100, found);
    EXPECT_EQ(found, KZArray<RuntimeHandle>{mob->GetHandle()});
}

} // namespace
