#pragma once

// Message boxes, which block the calling thread until the user answers. Meanwhile the program's window ignores the user.

#include <functional>

namespace host::window {

enum class Buttons { Ok, YesNo, YesNoCancel };
// The program that shows the boxes ends with this status, which must not be that of a failure.
enum class Answer { Ok = 10, Yes, No, Cancel };

// Shows the text and waits for the answer, on any thread, whether or not there is a window. If nobody can answer, the
// text goes to standard error and the result is Ok or No.
Answer ShowMessageBox(const char* title, const char* text, Buttons buttons);

// While another library's window is open, that library must show the boxes above it, or the window would cover them and
// act on every click later. An empty function ends this. Call it on the main thread, which also calls the function.
using ShowBox = std::function<Answer(const char* title, const char* text, Buttons buttons)>;
void SetShowBox(ShowBox show);

// The main thread calls these when the window loop begins, when it ends, and in each of its iterations. In between it
// shows the boxes of the other threads, so that its window ignores the user.
void BeginService();
void EndService();
void ServeMessageBoxes();

} // namespace host::window
