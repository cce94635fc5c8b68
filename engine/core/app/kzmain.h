#pragma once

// The program's entry point. It reads the command line, opens the window and handles window messages.

class KZGame;
namespace host::window {
struct Message;
}

// Runs the game until it ends and returns the program's exit status. Options come from the command line, or
// from the file "commandline.txt" if the working directory has one.
int KZMain(KZGame* game, int argumentCount, const char* const* arguments);

// Shuts the program down and starts it again with these options. Call it on the main thread. Returns false, and
// changes nothing, if the program's file is gone.
bool KZRequestRestart(const char* commandLine);

// Handles one window message. The window loop calls it.
void MainWindowProc(const host::window::Message& message);
