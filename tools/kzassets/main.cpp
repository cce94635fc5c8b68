#include "tools/kzassets/build.h"
#include "tools/kzassets/cache.h"
#include "tools/kzassets/modpack.h"
#include "tools/kzassets/record.h"

#include <cstdio>
#include <cstring>
#include <fstream>

static int MakeRecord(const char* sourceName, const char* fileName) {
    const CompiledAsset asset = CompileAsset("", sourceName);
    for (const std::string& error : asset.mErrors)
        std::fprintf(stderr, "%s\n", error.c_str());
    if (!asset.mErrors.empty())
        return 1;
    return WriteFile(fileName, asset.mBytes) ? 0 : 1;
}

static int ShowRecord(const char* fileName) {
    std::ifstream file(fileName, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    KZSerializable* record = file ? ReadRecordFile(fileName, bytes) : nullptr;
    if (!record) {
        std::fprintf(stderr, "%s: is no file of a record\n", fileName);
        return 1;
    }
    std::fputs(PrintRecord(record).c_str(), stdout);
    DestroySerializableObject(record);
    return 0;
}

static int Explain() {
    std::fputs(
        "kzassets build [--packs] [--reload[=PORT]] CONTENT PROGRAM\n"
        "                                 compiles the content tree for the program in that folder, which\n"
        "                                 looks for its assets in compiledassets/win32, two folders above;\n"
        "                                 with --packs they lie beside it too, with --reload the running\n"
        "                                 game loads what has changed\n"
        "kzassets pack CONTENT MOD FOLDER compiles a mod, which may use the game's content, into packs\n"
        "kzassets make RECORD.json FILE   makes the file of one record\n"
        "kzassets show FILE               prints the record of a file as JSON\n",
        stderr);
    return 2;
}

static int Build(int argc, char** argv) {
    constexpr int cDebugPort = 4000; // unless the game has another -debugport
    bool packs = false;
    int gamePort = 0;
    for (; argc > 2; --argc, ++argv) {
        if (std::strcmp(*argv, "--packs") == 0)
            packs = true;
        else if (std::strcmp(*argv, "--reload") == 0)
            gamePort = cDebugPort;
        else if (std::sscanf(*argv, "--reload=%d", &gamePort) != 1 || gamePort < 1 || gamePort > 0xFFFF)
            return Explain();
    }
    return argc == 2 ? BuildContent(argv[0], argv[1], packs, static_cast<u16>(gamePort)) : Explain();
}

static int Run(int argc, char** argv) {
    const std::string command = argc > 1 ? argv[1] : "";
    if (argc == 4 && command == "make")
        return MakeRecord(argv[2], argv[3]);
    if (argc == 3 && command == "show")
        return ShowRecord(argv[2]);
    if (argc == 5 && command == "pack")
        return BuildModPack(argv[2], argv[3], argv[4]);
    if (command == "build")
        return Build(argc - 2, argv + 2);
    return Explain();
}

int main(int argc, char** argv) {
    StartRecords();
    try {
        return Run(argc, argv);
    } catch (const std::exception& problem) { // for instance a folder that cannot be read
        std::fprintf(stderr, "%s\n", problem.what());
        return 1;
    }
}
