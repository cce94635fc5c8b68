#pragma once

// Finds members that are missing or do not fit together, and adds the names that follow from several members.

#include "tools/json/jsonsource.h"
#include "tools/kzassets/compilers.h"
#include "tools/kzassets/record.h"

// The list has the record and all those inside it.
void CheckRecord(const std::filesystem::path& path, const JsonSource& source, KZSerializable* record,
                 const std::vector<ParsedRecord>& records, CompiledAsset* asset);
