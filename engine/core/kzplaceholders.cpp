#include "engine/core/kzplaceholders.h"

KZUIManagerScaleform* gpUIManager = nullptr;
DebugLogUI* gpDebugLogUI = nullptr;
KZVideoPlayerDirectShow* gpVideoPlayer = nullptr;
