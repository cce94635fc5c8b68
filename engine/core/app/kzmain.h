#pragma once

// The program around the engine: its command line, its window and what the window hears.

class KZGame;
namespace host::window {
struct Message;
}

// Runs the game until it ends; the result is the program's exit status. The options are the command line's,
// or those of the file "commandline.txt" in the folder where the program is started.
int KZMain(KZGame* game, int argumentCount, const char* const* arguments);

// Shuts the program down and starts it again with these options. Call it on the main thread. Returns false, and
// changes nothing, if the program's file is gone.
bool KZRequestRestart(const char* commandLine);

// For the window's loop.
void MainWindowProc(const host::window::Message& message);
