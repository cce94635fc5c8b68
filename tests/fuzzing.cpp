// The entry points of every fuzz target: those that libFuzzer calls, or a main function that replays files.

#include "tests/fuzzing.h"

#include "tests/playerfolder.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <random>

namespace fs = std::filesystem;

namespace {

// In the order of their names.
std::vector<fs::path> ListFiles(const fs::path& folder) {
    std::vector<fs::path> paths;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
        if (entry.is_regular_file())
            paths.push_back(entry.path());
    }
    std::ranges::sort(paths);
    return paths;
}

// Copies the bytes into a block of exactly their size, so that the address sanitizer sees a read beyond them.
bool RunCopy(FuzzTarget& target, const std::string& bytes) {
    const std::vector<char> copy(bytes.begin(), bytes.end());
    return target.Run({copy.data(), copy.size()});
}

std::vector<std::string> MakeCheckedSeeds(FuzzTarget& target) {
    const std::vector<std::string> seeds = target.MakeSeeds();
    Require(!seeds.empty(), "There are seeds.");
    for (size_t i = 0; i < seeds.size(); ++i)
        Require(RunCopy(target, seeds[i]), ("Seed " + std::to_string(i + 1) + " is accepted.").c_str());
    std::fprintf(stderr, "All %zu seeds were accepted.\n", seeds.size());
    return seeds;
}

} // namespace

void Require(bool isKept, const char* promise) {
    if (isKept)
        return;
    std::fprintf(stderr, "ERROR: This does not hold: %s\n", promise);
    std::abort();
}

std::vector<std::string> ReadCompiledAssets(std::string_view suffix, size_t maxSize) {
    std::vector<std::string> assets;
    const fs::path programFolder = fs::read_symlink("/proc/self/exe").parent_path();
    for (const fs::path& path : ListFiles(programFolder / "../../compiledassets/win32")) {
        if (path.native().ends_with(std::string(suffix) + "bin") && fs::file_size(path) <= maxSize)
            assets.push_back(ReadFile(path));
    }
    return assets;
}

#ifdef HOUSE_FUZZ

static std::unique_ptr<FuzzTarget> sTarget;

// Writes the seeds into the folder that FUZZ_SEEDS names. Paths must be absolute, because the game changes the
// working folder.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    static const TemporaryPlayerFolder playerFolder;
    sTarget = CreateFuzzTarget();
    if (const char* folder = std::getenv("FUZZ_SEEDS")) {
        size_t number = 0;
        for (const std::string& seed : MakeCheckedSeeds(*sTarget))
            std::ofstream(fs::path(folder) / ("seed" + std::to_string(++number)), std::ios::binary) << seed;
    }
    // Registered this late, it runs before the static objects that the target uses are destroyed.
    std::atexit([] { sTarget.reset(); });
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char* data, size_t size) {
    sTarget->Run({data, size});
    return 0;
}

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

// Our formats hold sizes and offsets, so nearly every insertion or deletion makes the reader give up at once. Most
// mutations therefore keep the size, and some write a number that code tends to forget.
extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    constexpr size_t cWindow = 16;
    // As floats, the last six are NaN, both infinities, the greatest number, 1e9 and -1.
    constexpr uint32_t cWords[] = {0,          1,          2,          3,          255,
                                   0xFFFF,     0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x7FC00000,
                                   0x7F800000, 0xFF800000, 0x7F7FFFFF, 0x4E6E6B28, 0xBF800000};
    std::mt19937 random(seed);
    const unsigned kind = random() % 4;
    if (kind == 0 || size < cWindow)
        return LLVMFuzzerMutate(data, size, maxSize);
    if (kind == 1)
        std::copy_n(reinterpret_cast<const uint8_t*>(&cWords[random() % std::size(cWords)]), 4,
                    data + random() % (size - 3));
    else
        LLVMFuzzerMutate(data + random() % (size - cWindow + 1), cWindow, cWindow);
    return size;
}

#else

// Runs the seeds, and then the files and folders that the arguments name.
int main(int argumentCount, char** arguments) {
    std::vector<fs::path> paths;
    for (int i = 1; i < argumentCount; ++i) {
        const fs::path path = fs::absolute(arguments[i]);
        for (const fs::path& file : fs::is_directory(path) ? ListFiles(path) : std::vector{path})
            paths.push_back(file);
    }
    const TemporaryPlayerFolder playerFolder;
    const std::unique_ptr<FuzzTarget> target = CreateFuzzTarget();
    MakeCheckedSeeds(*target);
    for (const fs::path& path : paths) {
        std::fprintf(stderr, "Running %s\n", path.c_str());
        Require(fs::exists(path), "The input file exists.");
        RunCopy(*target, ReadFile(path));
    }
    return 0;
}

#endif
