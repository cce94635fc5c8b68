#pragma once

// Finds mistakes that show only in several members of a record together, and adds the names that follow from them.

#include "tools/json/jsonsource.h"
#include "tools/kzassets/compilers.h"

class KZSerializable;

void CheckRecord(const std::filesystem::path& path, const JsonSource& source, KZSerializable* record,
                 CompiledAsset* asset);
