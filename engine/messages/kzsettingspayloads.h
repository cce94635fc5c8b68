#pragma once

// Payloads that pass settings to the engine.

#include "engine/core/gameobjecteditorproperties.h"
#include "engine/fileio/kzrecord.h"
#include "engine/messages/kzcursorparams.h"
#include "engine/messages/kzfogsettings.h"
#include "engine/messages/kzlightsettings.h"

struct KZMessageData_AmbientLightSettings : KZSerializable {
    KZAmbientLightSettings mAmbient;

    KZ_RECORD(KZMessageData_AmbientLightSettings, KZSerializable, 0, 0xED719292, mAmbient)
};

struct KZMessageData_DirectionalLightSettings : KZSerializable {
    KZDirectionalLightSettings mDirectional;

    KZ_RECORD(KZMessageData_DirectionalLightSettings, KZSerializable, 0, 0xB76837C0, mDirectional)
};

struct KZMessageData_FogSettings : KZSerializable {
    KZGBufferFogSettings mFog;

    KZ_RECORD(KZMessageData_FogSettings, KZSerializable, 0, 0x75AA4789, mFog)
};

struct KZMessageData_CursorParams : KZSerializable {
    KZCursorParams mCursorParams;

    KZ_RECORD(KZMessageData_CursorParams, KZSerializable, 0, 0x4806076E, mCursorParams)
};

struct KZMessageData_GameObjectProperties : KZSerializable {
    KZOwned<GameObjectEditorProperties> mpGameObjectEditorProperties;

    KZ_RECORD(KZMessageData_GameObjectProperties, KZSerializable, 0, 0x66830990, mpGameObjectEditorProperties)
};
