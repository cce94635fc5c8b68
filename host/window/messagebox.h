#pragma once

// Message boxes, which block the calling thread until the user answers.

namespace host::window {

enum class Buttons { Ok, YesNo, YesNoCancel };
enum class Answer { Ok, Yes, No, Cancel };

// Shows the text and waits for the answer. On the main thread, the box appears at once. For other threads,
// the window loop shows it between BeginService and EndService. If nobody can answer, the text goes to
// standard error and the result is Ok or No.
Answer ShowMessageBox(const char* title, const char* text, Buttons buttons);

// The main thread calls these when the window loop begins, when it ends, and in each of its iterations.
void BeginService();
void EndService();
void ServeMessageBoxes();

} // namespace host::window
