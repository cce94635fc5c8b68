/*
 * Checks file names, file lookup, folder listings and streams against a real file system. Names
 * are plain text operations that turn slashes into backslashes, while KZFile maps such names to
 * existing files whatever their case. Streams work on memory or on files, and a file being written
 * replaces the old one only when Close succeeds. The tests use relative names and leave their
 * files in a temporary working folder.
 */
#include "engine/fileio/kzfile.h"
#include "engine/fileio/kzstream.h"
#include "tests/files.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <csignal>

#include <pwd.h>
#include <sys/resource.h>
#include <unistd.h>

using testing::ElementsAre;

namespace {

namespace fs = std::filesystem;

// Gives each test an empty working folder of its own.
class Files : public testing::Test {
    const TemporaryWorkingFolder mFolder;
};

std::string ToStd(const KZString& text) {
    return std::string(text.GetView());
}

TEST_F(Files, NamesComeApart) {
    // Only a dot in the last part begins an extension, so the one in "Mk.2" does not count, and
    // "a.b.c" loses just its last piece.
    const struct {
        const char *name, *directory, *fileName, *extension, *stem;
    } cases[] = {
        {"Towers/Mk.2/laser.tower", "Towers\\Mk.2\\", "laser.tower", "tower", "Towers\\Mk.2\\laser"},
        {"Towers\\Mk.2\\laser", "Towers\\Mk.2\\", "laser", "", "Towers\\Mk.2\\laser"},
        {"a.b.c", "", "a.b.c", "c", "a.b"},
        {"folder/", "folder\\", "", "", "folder\\"},
    };
    for (const auto& c : cases) {
        KZFileName name = c.name;
        EXPECT_EQ(ToStd(name.GetDirectory()), c.directory);
        EXPECT_EQ(ToStd(name.GetFileName()), c.fileName);
        EXPECT_EQ(ToStd(name.GetExtension()), c.extension);
        // Changes the name itself, so it has to come after the other checks.
        name.RemoveExtension();
        EXPECT_EQ(ToStd(name), c.stem);
    }
}

TEST_F(Files, ThePlayersFolderNeverDependsOnTheWorkingFolder) {
    // The home folder from the user database is the last resort, when HOME is unset or not an
    // absolute path. A data folder that is empty or relative is ignored in the same way, and the
    // home folder is used.
    const std::string usual = getpwuid(getuid())->pw_dir;
    const struct {
        const char *data, *home;
        std::string expected;
    } cases[] = {
        {"/data", "/home/ada", "/data/vorlune2"},
        {"data", "/home/ada", "/home/ada/.local/share/vorlune2"},
        {"", "/home/ada", "/home/ada/.local/share/vorlune2"},
        {nullptr, nullptr, usual + "/.local/share/vorlune2"},
        {nullptr, "ada", usual + "/.local/share/vorlune2"},
    };
    // Copied at once, because the pointers from getenv need not survive the setenv calls below.
    const std::string oldData = std::getenv("XDG_DATA_HOME"), oldHome = std::getenv("HOME");
    // Null removes the variable, which is a different case from setting it to an empty text.
    const auto set = [](const char* name, const char* value) {
        value ? setenv(name, value, 1) : unsetenv(name);
    };
    for (const auto& [data, home, expected] : cases) {
        set("XDG_DATA_HOME", data);
        set("HOME", home);
        EXPECT_EQ(KZFile::GetNativeName(KZFile::GetDocumentsFolder()), expected);
    }
    set("XDG_DATA_HOME", oldData.c_str());
    set("HOME", oldHome.c_str());
}

TEST_F(Files, RelativeNames) {
    const ExpectedAssertions expected;
    // Each ".." removes the folder before it. One step above the start remains as ".." when it
    // ends the name, but the whole name becomes empty if something follows.
    const std::pair<const char*, const char*> collapsed[] = {
        {"./a/./b/../c.gfx", "a\\c.gfx"}, {"a/b/../../c", "c"}, {"a/../..", ".."}, {"a/../../b", ""}};
    for (const auto& [from, to] : collapsed) {
        KZFileName name = from;
        name.CollapseRelativePath();
        EXPECT_EQ(ToStd(name), to) << from;
    }

    // The common "UI\" is dropped, and "Engine\" turns into one step up.
    KZFileName movie = "UI/Game/MainMenu.gfx";
    movie.MakeRelativeTo("UI\\Engine\\");
    EXPECT_EQ(ToStd(movie), "..\\Game\\MainMenu.gfx");

    // Dots inside a name are accepted, but a ".." part is refused even in "a/../b", which would
    // not leave the folder.
    for (const char* name : {"UCC/level.vlw", "a..b/c"})
        EXPECT_TRUE(KZFileName(name).IsSafeRelative()) << name;
    for (const char* name : {"", "/etc/passwd", "\\x", "C:\\x", "a/../b", ".."})
        EXPECT_FALSE(KZFileName(name).IsSafeRelative()) << name;
}

TEST_F(Files, FoundWhateverTheCase) {
    WriteFile("UCC/Maps/One.vlw", "1");
    EXPECT_TRUE(KZFile::Exists("ucc\\maps\\ONE.vlw"));
    EXPECT_FALSE(KZFile::Exists("ucc\\maps\\two.vlw"));
    // Parts that exist get their real spelling, and the missing file name stays as it was given.
    EXPECT_EQ(KZFile::GetNativeName("ucc/maps/Two.vlw"), "UCC/Maps/Two.vlw");
    EXPECT_TRUE(KZFile::CreateDirectories("ucc\\maps\\new\\deep"));
    EXPECT_TRUE(fs::is_directory("UCC/Maps/new/deep"));
    EXPECT_TRUE(KZFile::Delete("ucc/maps/one.VLW"));
    EXPECT_FALSE(fs::exists("UCC/Maps/One.vlw"));
}

TEST_F(Files, ListsFolders) {
    for (const char* name : {"b.kzz", "a.KZZ", "a.txt", "deep/c.kzz"})
        WriteFile(name, "");
    KZArray<KZFileName> names;
    // The last two arguments choose whether to search subfolders and whether to keep the folder in
    // the names. The result is sorted, and the extension matches in either case.
    KZFile::GetFileNames(&names, "", "kzz", false, true);
    EXPECT_THAT(names, ElementsAre(KZFileName("a.KZZ"), KZFileName("b.kzz")));
    names.clear();
    KZFile::GetFileNames(&names, "Deep", "kzz", true, true);
    EXPECT_THAT(names, ElementsAre(KZFileName("Deep\\c.kzz")));
    names.clear();
    KZFile::GetFileNames(&names, "", "kzz", true, false);
    EXPECT_THAT(names, ElementsAre(KZFileName("a.KZZ"), KZFileName("b.kzz"), KZFileName("c.kzz")));

    WriteFile("shot0001.png", "");
    u32 number = 0;
    // Number 1 is taken, so the search from 0 ends at 2, which is also handed back through the
    // pointer.
    EXPECT_EQ(ToStd(KZFile::MakeUniqueFileName("shot.png", &number)), "shot0002.png");
    EXPECT_EQ(number, 2u);
}

TEST_F(Files, StreamsServeOnlyTheirDirection) {
    KZStream memory;
    ASSERT_TRUE(memory.AllocateBuffer(8));
    EXPECT_FALSE(memory.AllocateBuffer(8));
    u32 value = 0x01020304;
    EXPECT_TRUE(memory.SerializeBytes(&value, 4, true, true));
    // The bytes are stored with the highest first, so 0x01020304 begins with 1.
    EXPECT_EQ(memory.GetBuffer()[0], 1);
    // Only 4 of the 8 bytes are left. A write that does not fit is refused as a whole and does not
    // move the position.
    EXPECT_FALSE(memory.Write("12345", 5));
    EXPECT_EQ(memory.GetPosition(), 4u);
    EXPECT_EQ(memory.GetBytesLeft(), 4u);
    // Going back too far stops at the start, while going past the end fails and leaves the
    // position alone. The read below therefore finds the first value.
    EXPECT_TRUE(memory.Skip(-100));
    EXPECT_FALSE(memory.Skip(9));
    value = 0;
    EXPECT_TRUE(memory.ReadU32(&value, true));
    EXPECT_EQ(value, 0x01020304u);
    EXPECT_FALSE(memory.Close());

    KZStream attached;
    // An attached buffer can only be read. Asking for 4 of its 3 bytes fails without using any up,
    // so the next read still gets all 3.
    attached.AttachBuffer("abc", 3);
    EXPECT_FALSE(attached.Write("x", 1));
    char text[4];
    EXPECT_FALSE(attached.Read(text, 4));
    EXPECT_TRUE(attached.Read(text, 3));
}

TEST_F(Files, WrittenFilesTakeTheirPlaceWhole) {
    WriteFile("save", "old");
    std::string block(3 << 20, 'x');
    {
        KZStream stream;
        ASSERT_TRUE(stream.Open("Save", true));
        EXPECT_TRUE(stream.Write("size", 4));
        EXPECT_TRUE(stream.Flush());
        EXPECT_TRUE(stream.Write(block.data(), block.size()));
        EXPECT_TRUE(stream.Flush());
        // Goes back over data that has been flushed, as a writer does that learns a size only at
        // the end.
        EXPECT_TRUE(stream.SetPosition(0));
        EXPECT_TRUE(stream.Write("SIZE", 4));
        EXPECT_TRUE(stream.Flush());
        // Flushing must not touch the visible file; readers see the old content until Close.
        EXPECT_EQ(ReadFile("save"), "old");
        EXPECT_TRUE(stream.Close());
    }
    EXPECT_EQ(ReadFile("save"), "SIZE" + block);

    {
        // Destroyed without Close, so the new content is dropped and the previous file stays.
        KZStream dropped;
        ASSERT_TRUE(dropped.Open("save", true));
        EXPECT_TRUE(dropped.Write("new", 3));
    }
    EXPECT_EQ(ReadFile("save").size(), block.size() + 4);

    // Exceeding the file size limit raises this signal, which would end the process. Ignored, it
    // lets the write fail with an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit is lowered, since a lowered hard limit could not be raised again without
    // privileges.
    const rlimit small{1000, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    KZStream full;
    ASSERT_TRUE(full.Open("save", true));
    // The limit is 1000 bytes, yet Write accepts 2000; the failure shows at Close, which then
    // keeps the old file.
    EXPECT_TRUE(full.Write(block.data(), 2000));
    EXPECT_FALSE(full.Close());
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(ReadFile("save").size(), block.size() + 4);
    // The file "save" is the only entry, so neither the dropped nor the failed stream has left a
    // temporary file behind.
    EXPECT_EQ(std::distance(fs::directory_iterator("."), {}), 1);
}

TEST_F(Files, DigestsCoverTheWholeFile) {
    const std::string data(5 << 20, 'd');
    KZStream out;
    ASSERT_TRUE(out.Open("pack", true));
    EXPECT_TRUE(out.Write(data.data(), data.size()));
    EXPECT_TRUE(out.AppendDigest());
    // A stream opened for writing cannot verify, even right after the digest has been appended.
    EXPECT_FALSE(out.VerifyTrailingDigest());
    ASSERT_TRUE(out.Close());

    KZStream in;
    ASSERT_TRUE(in.Open("pack", false));
    EXPECT_TRUE(in.VerifyTrailingDigest());
    // Verifying puts the position back at the start, so the content can be read afterwards.
    EXPECT_EQ(in.GetPosition(), 0u);
    EXPECT_TRUE(in.Close());
    // The buffer is still there after Close, and the check runs on it, so one changed byte is
    // enough to make it fail.
    ++in.GetBuffer()[1];
    EXPECT_FALSE(in.VerifyTrailingDigest());

    KZStream missing;
    EXPECT_FALSE(missing.Open("nothing", false));
    // A folder exists but is not a file, so opening it fails as well.
    EXPECT_FALSE(missing.Open(".", false));
}

} // namespace
