#pragma once

// Large libraries are used through modules next to the program, which are loaded on demand. The game
// therefore does not pay for them at start-up, and can run without them.

#include <filesystem>
#include <string>

#include <dlfcn.h>

namespace host {

// Modules and helper programs lie beside the program.
inline std::filesystem::path GetProgramFolder() {
    std::error_code ignored;
    return std::filesystem::read_symlink("/proc/self/exe", ignored).parent_path();
}

// Returns the module's function of that name. On failure, it returns null and sets `error`. The module is
// never unloaded.
template <class Function>
Function* LoadModuleFunction(const char* fileName, const char* functionName, std::string* error) {
    void* module = dlopen((GetProgramFolder() / fileName).c_str(), RTLD_NOW | RTLD_LOCAL);
    void* function = module ? dlsym(module, functionName) : nullptr;
    if (!function)
        *error = dlerror();
    return reinterpret_cast<Function*>(function);
}

} // namespace host
