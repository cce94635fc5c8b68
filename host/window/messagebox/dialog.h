#pragma once

// Shows a message box with GTK. The launcher does so in the game's process, and vorlune2_messagebox for everything else.

#include "host/window/messagebox.h"

#include <gtk/gtk.h>

#include <utility>
#include <vector>

namespace host::window {

// Blocks until the user answers. `attach` receives the box before it is shown, and can put it above another window.
template <class Attach>
Answer RunDialog(const char* title, const char* text, Buttons buttons, Attach attach) {
    std::vector<std::pair<const char*, Answer>> answers = {{"OK", Answer::Ok}};
    if (buttons != Buttons::Ok)
        answers = {{"Yes", Answer::Yes}, {"No", Answer::No}};
    if (buttons == Buttons::YesNoCancel)
        answers.emplace_back("Cancel", Answer::Cancel);

    GtkWidget* box =
        gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_WARNING, GTK_BUTTONS_NONE, "%s", text);
    gtk_window_set_title(GTK_WINDOW(box), title);
    for (const auto& [label, answer] : answers)
        gtk_dialog_add_button(GTK_DIALOG(box), label, static_cast<int>(answer));
    gtk_dialog_set_default_response(GTK_DIALOG(box),
                                    static_cast<int>(buttons == Buttons::Ok ? Answer::Ok : Answer::No));
    attach(box);
    const int answer = gtk_dialog_run(GTK_DIALOG(box));
    gtk_widget_destroy(box);
    // Closing the box gives the last answer.
    return answer < 0 ? answers.back().second : static_cast<Answer>(answer);
}

} // namespace host::window
