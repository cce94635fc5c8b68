/*
 * Combines the build number with the executable's local modification time, which stays empty if
 * stat fails.
 */
#include "engine/utilities/kzbuild.h"

#include <ctime>

#include <sys/stat.h>

KZString GetBuildString() {
    struct stat file = {};
    char time[32] = "";
    if (stat("/proc/self/exe", &file) == 0)
        std::strftime(time, sizeof time, "%Y/%m/%d %H:%M:%S", std::localtime(&file.st_mtime));
    return KZFormat("%s %s (linux)", cBuildNumber, time);
}
