#include "engine/utilities/kzcommandlineargs.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

TEST(CommandLineArgs, ReadsOptionsAndTheirValues) {
    KZCommandLineArgs args;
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
    for (const auto& test : cases)
        EXPECT_EQ(args.GetParameter(test.mOption, test.mIndex), test.mValue);

    EXPECT_THAT(ReportsOf([&] { EXPECT_EQ(args.GetParameter(KZOption::Port, 1), ""); }),
                HasSubstr("( asked for parameter 1 and there are only 1 parameters )"));
    EXPECT_THAT(ReportsOf([&] { args.SetValue(KZOption::WindowPos, "1"); }), HasSubstr("ASSERT"));
    args.SetValue(KZOption::VSync, "TRUE");
    EXPECT_TRUE(args.IsSpecified(KZOption::VSync) && args.GetBool(KZOption::VSync));
}

TEST(CommandLineArgs, GoesOnAfterWhatItDoesNotKnow) {
    KZCommandLineArgs args;
    EXPECT_THAT(ReportsOf([&] { args.Initialize("stray \"-port 7 -nosuch 5 -dev"); }),
                HasSubstr("-port 7 -nosuch 5 -dev"));
    EXPECT_FALSE(args.IsSpecified(KZOption::Dev));
    EXPECT_THAT(ReportsOf([&] { args.Initialize("-port 7 -nosuch 5 -dev"); }), HasSubstr("-nosuch"));
    EXPECT_TRUE(args.IsSpecified(KZOption::Dev));
    EXPECT_EQ(args.GetInt(KZOption::Port), 7);
}

} // namespace
