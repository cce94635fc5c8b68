#include "host/window/messagebox.h"

#include "host/types.h"
#include "host/window/signalsendatonce.h"

#include <SDL2/SDL.h>

#include <condition_variable>
#include <cstdio>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>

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

Answer ShowWithSDL(const char* title, const char* text, Buttons buttons) {
    static constexpr SDL_MessageBoxButtonData cOk[] = {
        {SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT | SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT,
         static_cast<int>(Answer::Ok), "OK"}};
    static constexpr SDL_MessageBoxButtonData cYesNoCancel[] = {
        {0, static_cast<int>(Answer::Yes), "Yes"},
        {SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, static_cast<int>(Answer::No), "No"},
        {SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, static_cast<int>(Answer::Cancel), "Cancel"}};

    const bool isOk = buttons == Buttons::Ok;
    const int count = isOk ? 1 : buttons == Buttons::YesNo ? 2 : 3;
    // The box stays above the window that has the focus.
    const SDL_MessageBoxData box = {SDL_MESSAGEBOX_WARNING,
                                    SDL_GetKeyboardFocus(),
                                    title,
                                    text,
                                    count,
                                    isOk ? cOk : cYesNoCancel,
                                    nullptr};
    int answer = -1;
    if (!SDL_WasInit(SDL_INIT_VIDEO) || SDL_ShowMessageBox(&box, &answer) != 0 || answer < 0)
        return WithoutUser(title, text, buttons);
    DropInput();
    return static_cast<Answer>(answer);
}

Answer Show(const char* title, const char* text, Buttons buttons) {
    const SignalsEndAtOnce signals;
    return sShowBox ? sShowBox(title, text, buttons) : ShowWithSDL(title, text, buttons);
}

} // namespace

Answer ShowMessageBox(const char* title, const char* text, Buttons buttons) {
    if (std::this_thread::get_id() == sMainThread)
        return Show(title, text, buttons);

    std::unique_lock lock(sLock);
    if (!sIsServed)
        return WithoutUser(title, text, buttons);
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
    ServeMessageBoxes();
    std::lock_guard lock(sLock);
    sIsServed = false;
    for (Question* question : sQuestions) {
        question->mAnswer = WithoutUser(question->mTitle, question->mText, question->mButtons);
        question->mIsAnswered = true;
    }
    sQuestions.clear();
    sAnswered.notify_all();
}

} // namespace host::window
