#include "host/window/messagebox.h"

#include "host/module.h"
#include "host/types.h"
#include "host/window/signalsendatonce.h"
#include "host/window/window.h"

#include <SDL2/SDL.h>
#include <SDL2/SDL_syswm.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace host::window {
namespace {

struct Question {
    const char* mTitle;
    const char* mText;
    Buttons mButtons;
    Answer mAnswer;
    bool mIsAnswered = false;
};

std::mutex sLock;
std::condition_variable sAnswered;
std::deque<Question*> sQuestions;
bool sIsServed = false;
ShowBox sShowBox;
const std::thread::id sMainThread = std::this_thread::get_id();

Answer WithoutUser(const char* title, const char* text, Buttons buttons) {
    std::fprintf(stderr, "%s: %s\n", title, text);
    return buttons == Buttons::Ok ? Answer::Ok : Answer::No;
}

// Forgets the clicks and keys that were meant for the program's window while it could not react.
void DropInput() {
    SDL_PumpEvents();
    for (const u32 type : {SDL_KEYDOWN, SDL_TEXTINPUT, SDL_MOUSEBUTTONDOWN, SDL_MOUSEWHEEL})
        SDL_FlushEvent(type);
}

u64 GetFocusedWindow() {
    SDL_Window* window = SDL_GetKeyboardFocus();
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    return window && SDL_GetWindowWMInfo(window, &info) && info.subsystem == SDL_SYSWM_X11
               ? info.info.x11.window
               : 0;
}

// The box gets a process of its own. In this one, its library would replace the handlers of X errors and the program's
// environment, and could only be used on one thread.
Answer Ask(const char* title, const char* text, Buttons buttons) {
    const std::string program = GetProgramFolder() / "vorlune2_messagebox";
    const std::string kind = std::to_string(static_cast<int>(buttons));
    const std::string parent = std::to_string(GetFocusedWindow()); // The box stays above it.
    const char* const arguments[] = {program.c_str(), title, text, kind.c_str(), parent.c_str(), nullptr};
    pid_t child = 0;
    if (!HasDisplay() || posix_spawn(&child, arguments[0], nullptr, nullptr,
                                     const_cast<char* const*>(arguments), environ) != 0)
        return WithoutUser(title, text, buttons);

    int status = 0;
    while (waitpid(child, &status, WNOHANG) == 0) {
        // A window that did not react would keep the pointer, and desktops would offer to end the program.
        if (std::this_thread::get_id() == sMainThread)
            DropInput();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    const Answer answer = static_cast<Answer>(WIFEXITED(status) ? WEXITSTATUS(status) : 0);
    return answer >= Answer::Ok && answer <= Answer::Cancel ? answer : WithoutUser(title, text, buttons);
}

// Runs on the main thread.
Answer Show(const char* title, const char* text, Buttons buttons) {
    const SignalsEndAtOnce signals;
    return sShowBox ? sShowBox(title, text, buttons) : Ask(title, text, buttons);
}

} // namespace

Answer ShowMessageBox(const char* title, const char* text, Buttons buttons) {
    if (std::this_thread::get_id() == sMainThread)
        return Show(title, text, buttons);

    std::unique_lock lock(sLock);
    if (!sIsServed) {
        lock.unlock();
        return Ask(title, text, buttons);
    }
    Question question = {title, text, buttons, Answer::No};
    sQuestions.push_back(&question);
    sAnswered.wait(lock, [&] { return question.mIsAnswered; });
    return question.mAnswer;
}

void SetShowBox(ShowBox show) {
    sShowBox = std::move(show);
}

void BeginService() {
    std::lock_guard lock(sLock);
    sIsServed = true;
}

void ServeMessageBoxes() {
    std::unique_lock lock(sLock);
    while (!sQuestions.empty()) {
        Question* question = sQuestions.front();
        sQuestions.pop_front();
        lock.unlock();
        const Answer answer = Show(question->mTitle, question->mText, question->mButtons);
        lock.lock();
        question->mAnswer = answer;
        question->mIsAnswered = true;
        sAnswered.notify_all();
    }
}

void EndService() {
    {
        std::lock_guard lock(sLock);
        sIsServed = false;
    }
    ServeMessageBoxes();
}

} // namespace host::window
