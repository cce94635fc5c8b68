#include "game/ui/hud/hudpanels.h"

#include "engine/messages/kzpost.h"
#include "engine/messages/kztowerpayloads.h"
#include "engine/networking/kzplayers.h"
#include "game/core/descriptions/specialweapondescription.h"
#include "game/core/towers/towersystem.h"
#include "game/core/weapons/specialweapon.h"
#include "game/ui/gameui.h"

using enum MessageType;

namespace {

// Whether a player at this machine has been granted what one of these messages tells.
template <MessageType... Types>
bool IsGrantedHere(const KZMessage* message) {
    const auto isGrantedHere = [](const auto* payload) {
        return payload && (!IsOnline() || payload->mPlayerId == GetLocalPlayerId());
    };
    return (isGrantedHere(KZRead<Types>(message)) || ...);
}

} // namespace

void HudStatusPanel::RegisterMessages() {
    Subscribe(AwardBonus);
}

void HudStatusPanel::HandleMessage(KZMessage* message) {
    if (message->mType == AwardBonus)
        Invoke("DoBonusFlash");
    if (!message->IsHandled())
        VLUISceneScaleform::HandleMessage(message);
}

void HudReconPanel::RegisterCallbacks(const KZSceneParams& params) {
    VLUISceneScaleform::RegisterCallbacks(params);
    for (const MessageType type :
         {MobWave, TowerSpawn, TowerUpgrade, TowerSell, BoostAuraSelect, FireSpecialWeapon})
        Subscribe(type);
}

void HudReconPanel::HandleMessage(KZMessage* message) {
    if (message->mType == MobWave)
        AdvanceWave();
    const SpecialWeapon* weapon = gTowerSystem ? gTowerSystem->GetActiveSpecialWeapon() : nullptr;
    if (IsGrantedHere<TowerSpawn, TowerUpgrade, TowerSell, BoostAuraSelect, FireSpecialWeapon>(message))
        ShowRefusal(""); // The player has moved on from what was refused before.
    else if (message->mType == FireSpecialWeapon && weapon && weapon->GetDescription())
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
