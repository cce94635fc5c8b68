// vorlune2_messagebox TITLE TEXT BUTTONS PARENT: shows a message box above the X11 window PARENT, which may be 0. The exit
// status is the Answer. Any other status means that the user has not given one.

#include "host/window/messagebox/dialog.h"

#include <gdk/gdkx.h>

#include <csignal>
#include <cstdlib>

#include <sys/prctl.h>
#include <unistd.h>

namespace {

void PutAbove(GtkWidget* box, Window parent) {
    gtk_widget_realize(box);
    GdkWindow* window = gtk_widget_get_window(box);
    if (!parent || !GDK_IS_X11_WINDOW(window))
        return;
    if (GdkWindow* other = gdk_x11_window_foreign_new_for_display(gdk_window_get_display(window), parent))
        gdk_window_set_transient_for(window, other);
}

} // namespace

int main(int count, char** arguments) {
    using namespace host::window;
    prctl(PR_SET_PDEATHSIG, SIGKILL); // The box closes when the program that asks ends.
    g_set_prgname("vorlune2");        // Desktops group the box with the game's window.
    gdk_set_allowed_backends("x11,*");
    if (count != 5 || !gtk_init_check(nullptr, nullptr))
        return 1;
    const Window parent = std::strtoul(arguments[4], nullptr, 10);
    const Answer answer = RunDialog(arguments[1], arguments[2], static_cast<Buttons>(std::atoi(arguments[3])),
                                    [&](GtkWidget* box) { PutAbove(box, parent); });
    _exit(static_cast<int>(answer));
}
