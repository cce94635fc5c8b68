#include "engine/core/gameobjecteditorproperties.h"

#include "engine/messages/kzmessagetarget.h"

void GameObjectEditorProperties::AddMessageTarget(const KZMessageTarget* target) {
    if (target)
        mMsgTgtHandles.push_back(target->GetHandle());
}
