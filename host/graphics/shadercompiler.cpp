#include "host/graphics/shadercompiler.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

namespace host::graphics {

namespace {

// A file in memory, to hand text to another program and take its answer.
class MemoryFile {
public:
    MemoryFile() : mDescriptor(memfd_create("shader", MFD_CLOEXEC)) {}
    ~MemoryFile() { close(mDescriptor); }
    MemoryFile(const MemoryFile&) = delete;
    MemoryFile& operator=(const MemoryFile&) = delete;

    int GetDescriptor() const { return mDescriptor; }

    bool Write(const std::string& text) {
        return write(mDescriptor, text.data(), text.size()) == static_cast<ssize_t>(text.size()) &&
               lseek(mDescriptor, 0, SEEK_SET) == 0;
    }
    std::vector<u8> Read() {
        std::vector<u8> bytes(static_cast<std::size_t>(std::max<off_t>(lseek(mDescriptor, 0, SEEK_END), 0)));
        bytes.resize(static_cast<std::size_t>(
            std::max<ssize_t>(pread(mDescriptor, bytes.data(), bytes.size(), 0), 0)));
        return bytes;
    }

private:
    int mDescriptor;
};

} // namespace

std::vector<u8> CompileShader(const std::string& source, const std::string& entryPoint, ShaderStage stage,
                              std::string* errors) {
    std::error_code error;
    const std::filesystem::path self = std::filesystem::read_symlink("/proc/self/exe", error);
    const std::string program = (self.parent_path() / "effectcompiler").string();
    std::string stageNumber = std::to_string(static_cast<u32>(stage));
    std::string entry = entryPoint;
    std::string option = "--shader";
    char* const arguments[] = {const_cast<char*>(program.c_str()), option.data(), stageNumber.data(),
                               entry.data(), nullptr};

    MemoryFile input, output;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, input.GetDescriptor(), STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, output.GetDescriptor(), STDOUT_FILENO);
    pid_t child = 0;
    const bool isStarted = input.Write(source) &&
                           posix_spawn(&child, program.c_str(), &actions, nullptr, arguments, environ) == 0;
    posix_spawn_file_actions_destroy(&actions);
    if (!isStarted) {
        *errors = program + " cannot be run";
        return {};
    }
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    std::vector<u8> answer = output.Read();
    if (WIFEXITED(status) && WEXITSTATUS(status) == 0)
        return answer;
    *errors = WIFEXITED(status) ? std::string(answer.begin(), answer.end())
                                : "the shader compiler died of signal " + std::to_string(WTERMSIG(status));
    return {};
}

} // namespace host::graphics
