#include "tools/kzassets/build.h"
#include "tools/kzassets/cache.h"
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
    if (!WriteFile(fileName, asset.mBytes)) {
        std::fprintf(stderr, "%s: cannot be written\n", fileName);
        return 1;
    }
    return 0;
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

int main(int argc, char** argv) {
    StartRecords();
    const std::string command = argc > 1 ? argv[1] : "";
    if (argc == 4 && command == "make")
        return MakeRecord(argv[2], argv[3]);
    if (argc == 3 && command == "show")
        return ShowRecord(argv[2]);
    const bool packs = argc == 5 && std::strcmp(argv[2], "--packs") == 0;
    if (argc == (packs ? 5 : 4) && command == "build")
        return BuildContent(argv[argc - 2], argv[argc - 1], packs);
    std::fputs(
        "kzassets build [--packs] CONTENT PROGRAM   compiles the content tree for the program in that "
        "folder\n"
        "kzassets make RECORD.json FILE             makes the file of one record\n"
        "kzassets show FILE                         prints the record of a file as JSON\n",
        stderr);
    return 2;
}
