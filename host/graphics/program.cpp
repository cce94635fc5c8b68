/*
 * Runs a helper program to completion with its standard input and output redirected to in-memory
 * files. The input is written in full before the program starts, and the answer is read only after
 * it has exited, so the two never have to take turns.
 */
#include "host/graphics/program.h"

#include "host/module.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>

namespace host::graphics {

namespace {

// Unlike pipes, in-memory files never make one side block on the other.
class MemoryFile {
public:
    MemoryFile() : mDescriptor(memfd_create("program", MFD_CLOEXEC)) {}
    ~MemoryFile() { close(mDescriptor); }
    MemoryFile(const MemoryFile&) = delete;
    MemoryFile& operator=(const MemoryFile&) = delete;

    int GetDescriptor() const { return mDescriptor; }

    bool Write(std::string_view text) {
        // The child's descriptor shares this file offset. Without the seek back to 0, the child
        // would start at the end and read nothing.
        return write(mDescriptor, text.data(), text.size()) == std::ssize(text) &&
               lseek(mDescriptor, 0, SEEK_SET) == 0;
    }
    std::string Read() {
        std::string text(static_cast<std::size_t>(std::max<off_t>(lseek(mDescriptor, 0, SEEK_END), 0)), '\0');
        // Reading from position 0 ignores the shared offset, which the child's output has moved.
        // The clamps to 0 turn a failed call into an empty string, not a huge size.
        text.resize(
            static_cast<std::size_t>(std::max<ssize_t>(pread(mDescriptor, text.data(), text.size(), 0), 0)));
        return text;
    }

private:
    int mDescriptor;
};

} // namespace

ProgramResult RunProgram(const char* name, std::vector<std::string> arguments, std::string_view input) {
    arguments.insert(arguments.begin(), (GetProgramFolder() / name).string());
    std::vector<char*> pointers;
    // The pointers refer to the strings' own memory, so arguments must not change from here until
    // the spawn.
    for (std::string& argument : arguments)
        pointers.push_back(argument.data());
    pointers.push_back(nullptr);

    MemoryFile given, answer;
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // The duplicates lack the close-on-exec flag, so they survive in the child while the original
    // descriptors close.
    posix_spawn_file_actions_adddup2(&actions, given.GetDescriptor(), STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, answer.GetDescriptor(), STDOUT_FILENO);
    pid_t child = 0;
    const bool isStarted = given.Write(input) &&
                           posix_spawn(&child, pointers[0], &actions, nullptr, pointers.data(), environ) == 0;
    posix_spawn_file_actions_destroy(&actions);
    if (!isStarted)
        return {arguments[0] + " cannot be run"};
    int status = 0;
    // A signal to this process can interrupt the wait, which must then be repeated to collect the
    // child.
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    if (WIFSIGNALED(status))
        return {std::string(name) + " died of signal " + std::to_string(WTERMSIG(status))};
    return {answer.Read(), WEXITSTATUS(status)};
}

} // namespace host::graphics
