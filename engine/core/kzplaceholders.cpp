/*
 * Defines the global video player pointer, which starts out null.
 */
#include "engine/core/kzplaceholders.h"

KZVideoPlayerDirectShow* gpVideoPlayer = nullptr;
