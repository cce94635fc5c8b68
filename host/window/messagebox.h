#pragma once

// Questions to the user that stop the one who asks, but not the window.

namespace host::window {

enum class Buttons { Ok, YesNo, YesNoCancel };
enum class Answer { Ok, Yes, No, Cancel };

// Shows the text and waits for the answer. The main thread shows it at once; for others its window loop does,
// between BeginService and EndService. Where nobody can answer, the text goes to standard error and the
// answer is Ok or No.
Answer ShowMessageBox(const char* title, const char* text, Buttons buttons);

// On the main thread: the window loop begins and ends, and each of its turns.
void BeginService();
void EndService();
void ServeMessageBoxes();

} // namespace host::window
