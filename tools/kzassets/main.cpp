#include "tools/kzassets/build.h"

#include <cstdio>
#include <cstring>

int main(int argc, char** argv) {
    const bool packs = argc == 5 && std::strcmp(argv[2], "--packs") == 0;
    if (argc == (packs ? 5 : 4) && std::strcmp(argv[1], "build") == 0)
        return BuildContent(argv[argc - 2], argv[argc - 1], packs);
    std::fputs(
        "kzassets build [--packs] CONTENT PROGRAM   compiles the content tree for the program in that "
        "folder\n",
        stderr);
    return 2;
}
