#pragma once

#include "engine/utilities/debug/kzlog.h"

// The name by which loglevels.xml and the log's overlay know the category.
const char* KZGetLogCategoryName(KZLogCategory category);
