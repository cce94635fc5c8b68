/*
 * Checks how options get their values from the command line, from the saved user settings and from
 * defaults, in that order of precedence. It also checks that unknown options and wrong values are
 * reported without stopping the rest from being read. Each test parses into an object of its own.
 */
#include "engine/fileio/kzserializecontext.h"
#include "engine/fileio/kzstream.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "engine/utilities/kzusersettings.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace {

using testing::HasSubstr;

TEST(CommandLineArgs, ReadsOptionsAndTheirValues) {
    KZCommandLineArgs args;
    // Names ignore case, -20 counts as a value although it starts with a dash, and quotes keep a
    // space inside a value. The surplus 99 is dropped and the second -port replaces the first.
    args.Initialize(
        "-hires -DEV 1 -windowpos -20 10 99 -mission \"My Missions\\one two\" -osc 10.0.0.1 -port 5 -port 6");
    EXPECT_TRUE(args.IsSpecified(KZOption::HiRes) && args.IsSpecified(KZOption::Dev));
    EXPECT_FALSE(args.IsSpecified(KZOption::FullScreen));
    const struct {
        KZOption mOption;
        u32 mIndex;
        const char* mValue;
    } cases[] = {
        {KZOption::HiRes, 0, "1920"},   {KZOption::HiRes, 1, "1080"},
        {KZOption::Dev, 0, "1"},        {KZOption::WindowPos, 0, "-20"},
        {KZOption::WindowPos, 1, "10"}, {KZOption::Mission, 0, "My Missions\\one two"},
        {KZOption::Osc, 0, "10.0.0.1"}, {KZOption::Osc, 1, "7000"},
        {KZOption::Port, 0, "6"},       {KZOption::MaxDX, 0, "11.0"},
    };
    // Values not given come from the defaults, such as the size for -hires and the second one for
    // -osc. MaxDX has its default even though it is not on the line at all.
    for (const auto& test : cases)
        EXPECT_EQ(args.GetParameter(test.mOption, test.mIndex), test.mValue);

    EXPECT_THAT(ReportsOf([&] { EXPECT_EQ(args.GetParameter(KZOption::Port, 1), ""); }),
                HasSubstr("( asked for parameter 1 and there are only 1 parameters )"));
    // This option has two values, so setting only one of them asserts.
    EXPECT_THAT(ReportsOf([&] { args.SetValue(KZOption::WindowPos, "1"); }), HasSubstr("ASSERT"));
    args.SetValue(KZOption::VSync, "TRUE");
    EXPECT_TRUE(args.IsSpecified(KZOption::VSync) && args.GetBool(KZOption::VSync));
}

TEST(CommandLineArgs, GoesOnAfterWhatItDoesNotKnow) {
    KZCommandLineArgs args;
    EXPECT_THAT(ReportsOf([&] {
                    // The quote is never closed, so all that follows it is one stray text and -dev
                    // is not seen as an option.
                    args.Initialize("stray \"-port 7 -nosuch 5 -dev");
                    args.LogFaults();
                }),
                HasSubstr("-port 7 -nosuch 5 -dev"));
    EXPECT_FALSE(args.IsSpecified(KZOption::Dev));
    EXPECT_THAT(
        ReportsOf([&] {
            // The unknown option is skipped along with its 5, and neither it nor the two wrong
            // values keep -dev from being read.
            args.Initialize("-port 7 -nosuch 5 -shadows high -vsync 1 -dev");
            args.LogFaults();
        }),
        testing::AllOf(HasSubstr("Unknown option -nosuch"), HasSubstr("-shadows needs a whole number"),
                       HasSubstr("-vsync needs true or false")));
    EXPECT_TRUE(args.IsSpecified(KZOption::Dev));
    EXPECT_EQ(args.GetInt(KZOption::Port), 7);
}

TEST(CommandLineArgs, TakesValuesFromTheUsersSettings) {
    // XDG_DATA_HOME must be set, because a null from getenv cannot be made part of a string.
    const std::string folder = std::getenv("XDG_DATA_HOME") + std::string("/vorlune2");
    KZUserSettings settings;
    settings.GetSetting("TimeRate", true)->mValues = {"70"};
    settings.GetSetting("windowsize", true)->mValues = {"640", "480", "99"};
    // Writes the version, a key, the type hash and then the object, in the order in which they are
    // read back. The hash is a parameter so that a file of an unknown type can be written too.
    const auto write = [&](u32 typeHash) {
        KZSerializeContext context("settings");
        KZStream stream;
        u64 key = 1;
        stream.Open(KZString(folder.c_str()) + "\\usersettings\\usersettings.userbin", true);
        KZSerializeContext::SerializeVersion(&context, &stream, true);
        stream.Write(&key, sizeof key);
        stream.Write(&typeHash, sizeof typeHash);
        KZSerializeContext::SerializeObject(&context, &stream, true, &settings);
        ASSERT_TRUE(stream.Close());
    };

    KZCommandLineArgs args;
    std::filesystem::create_directories(folder + "/usersettings");
    write(settings.GetTypeHash());
    args.Initialize("-windowsize 800");
    EXPECT_EQ(args.GetInt(KZOption::TimeRate), 70);
    // A value from the settings does not make the option count as specified.
    EXPECT_FALSE(args.IsSpecified(KZOption::TimeRate));
    // The command line gives only the width, so 800 replaces 640 and the height of 480 still comes
    // from the settings.
    EXPECT_EQ(args.GetInt(KZOption::WindowSize, 0), 800);
    EXPECT_EQ(args.GetInt(KZOption::WindowSize, 1), 480);

    write(12345);
    EXPECT_THAT(ReportsOf([&] { args.Initialize(""); }), HasSubstr("Failed to read"));
    // The rate is back at its default and not at the earlier 70, so Initialize starts afresh even
    // when the settings cannot be read.
    EXPECT_EQ(args.GetInt(KZOption::TimeRate), 100);
    std::filesystem::remove_all(folder);
}

} // namespace
