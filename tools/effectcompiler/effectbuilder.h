#pragma once

#include "tools/effectcompiler/effectcompiler.h"

// The work of CompileEffect, within this program.
CompiledEffect BuildEffect(const std::filesystem::path& source);
