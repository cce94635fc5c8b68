#pragma once

#include "engine/utilities/debug/kzlog.h"

// Returns the category's name as used by loglevels.xml and the log overlay.
const char* KZGetLogCategoryName(KZLogCategory category);
