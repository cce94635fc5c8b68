#pragma once

#include "tools/effectcompiler/effectcompiler.h"

// Does the work of CompileEffect in the calling process.
CompiledEffect BuildEffect(const std::filesystem::path& source);
