#include "game/ui/hud/hudpanels.h"

#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/networking/kzplayers.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/specialweapon.h"
#include "game/ui/gameui.h"

void HudStatusPanel::RegisterMessages() {
    Subscribe(MessageType::AwardBonus);
}

void HudStatusPanel::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::AwardBonus)
        Invoke("DoBonusFlash");
    if (!message->IsHandled())
        VLUISceneScaleform::HandleMessage(message);
}

void HudReconPanel::RegisterCallbacks(const KZSceneParams& params) {
    VLUISceneScaleform::RegisterCallbacks(params);
    Subscribe(MessageType::MobWave);
    Subscribe(MessageType::FireSpecialWeapon);
}

void HudReconPanel::HandleMessage(KZMessage* message) {
    if (message->mType == MessageType::MobWave)
        AdvanceWave();
    const auto* shot = KZRead<MessageType::FireSpecialWeapon>(message);
    const SpecialWeapon* weapon = shot ? gTowerSystem->GetActiveSpecialWeapon() : nullptr;
    if (weapon && weapon->GetDescription() && IsOnline() && shot->mPlayerId != GetLocalPlayerId())
        Invoke("ShowRivalsShot", weapon->GetDescription()->mNameStringTableId);
    if (!message->IsHandled())
        VLUISceneScaleform::HandleMessage(message);
}

void HudReconPanel::Close() {
    Invoke("CleanupFlash");
    VLUISceneScaleform::Close();
}

void HudScorePanel::RegisterCallbacks(const KZSceneParams& params) {
    mGraph = KZCreate<TimelineGraph>();
    BindDataMember("Score.Graph", &mGraph->mClip);
    VLUISceneScaleform::RegisterCallbacks(params);
}

void HudScorePanel::Close() {
    Invoke("CleanupFlash");
    VLUISceneScaleform::Close();
    gpObjectManager->AddToDeleteList(std::exchange(mGraph, nullptr));
}

void HudSubtitlePanel::RegisterMessages() {
    Subscribe(MessageType::StartPlaySoundDialogue);
}

void HudSubtitlePanel::HandleMessage(KZMessage* message) {
    if (const auto* line = KZRead<MessageType::StartPlaySoundDialogue>(message); line && IsActive()) {
        const KZString key = KZString("$") + std::get<KZString>(*line);
        Show(key, GameUI::GetSpeakerDisplayName(key), std::get<f32>(*line));
    }
    if (!message->IsHandled())
        VLUISceneScaleform::HandleMessage(message);
}

void HudSubtitlePanel::RegisterCallbacks(const KZSceneParams& params) {
    VLUISceneScaleform::RegisterCallbacks(params);
    const Subtitle& subtitle = gpGameUI->GetSubtitle();
    Show(subtitle.mText, subtitle.mSpeaker, subtitle.mDuration);
}

void HudSubtitlePanel::Show(const KZString& key, const KZString& speaker, f32 duration) const {
    Invoke("SetSubtitleData", GameUI::GetSpeakerImage(key), speaker, key, duration);
}

void HudSubtitlePanel::Close() {
    Unsubscribe(MessageType::StartPlaySoundDialogue);
    VLUISceneScaleform::Close();
}
