/*
 * Runs the global log in a temporary working folder and checks which lines reach the debugger, the
 * file, the queue and listeners added by the tests. Levels come from loglevels.xml, which has to
 * be written before InitializeGlobalLog. A line must pass the level of its category and then that
 * of each listener. The rest covers logging from inside a listener, the limit on repeated lines
 * and writing from several threads.
 */
#include "engine/messages/kzmessagetypes.h"
#include "engine/utilities/debug/kzlog.h"
#include "tests/files.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

#include <sstream>
#include <thread>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

class Log : public testing::Test {
protected:
    // The body runs before the members are destroyed, so the log is shut down while its folder
    // still exists.
    ~Log() override { KZLog::ShutdownGlobalLog(); }

private:
    const TemporaryWorkingFolder mFolder;
};

TEST_F(Log, SendsLinesToItsListenersByTheirLevels) {
    WriteFile("loglevels.xml", R"(<LogLevels level="verbose"><Category name="UI" level="4"/>
        <Category name="Nothing" level="4"/><Listener name="Debugger" level="error"/>
        <Message name="TowerSpawn" level="1"/><Message name="MobSpawn" level="4"/></LogLevels>)");
    KZLog::InitializeGlobalLog();
    EXPECT_EQ(gpLog->GetLogFileNumber(), 1u);
    // Level 1 on this message is too low for a warning.
    EXPECT_FALSE(gpLog->ShouldLogMessage(MessageType::TowerSpawn, KZLogLevel::Warning));
    EXPECT_TRUE(gpLog->ShouldLogMessage(MessageType::GameWorldReadyToPlay, KZLogLevel::Info));
    // The message itself allows verbose lines, but it passes only if its category does so too.
    EXPECT_FALSE(gpLog->ShouldLogMessage(MessageType::MobSpawn, KZLogLevel::Verbose)) << "by its category";

    const std::string debugger = ReportsOf([] {
        KZLogPrintf(KZLogCategory::General, KZLogLevel::Verbose, "dropped by its category");
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Verbose, "dropped by every listener");
        // The debugger listens for errors only, so this line reaches just the file and the queue,
        // while the failure below reaches the debugger as well.
        KZLogPrintf(KZLogCategory::Jobs, KZLogLevel::Info, "for the %s", "file");
        KZ_FAIL("for all %d", 3);
    });
    // MatchesRegex has to match the whole text, so the ending takes in the further lines of the
    // assertion.
    EXPECT_THAT(debugger, MatchesRegex("[0-9]+\\.[0-9]+\\[3\\]: General: ASSERT: for all 3 \n(.|\n)*"));

    KZArray<KZLogLine> lines;
    gpLog->TakeQueuedLines(&lines);
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0].mCategory, KZLogCategory::Jobs);
    EXPECT_TRUE(lines[0].mText.EndsWith("[2]: Jobs: for the file"));
    const std::string file = ReadFile("logs/log0001.txt");
    EXPECT_THAT(file, HasSubstr("]: Jobs: for the file\n"));
    EXPECT_THAT(file, Not(HasSubstr("dropped")));
}

TEST_F(Log, SurvivesADamagedLevelFile) {
    WriteFile("loglevels.xml", "<LogLevels><Listener name='Debugger' level='1'/><Listener name='File");
    EXPECT_THAT(ReportsOf([] { KZLog::InitializeGlobalLog(); }), HasSubstr("loglevels.xml: line 1"));
    // Without a level file even Info lines reach the debugger, as the next test shows. The silence
    // here means that the listener read before the damage kept its level.
    EXPECT_EQ(ReportsOf([] { KZLogPrintf(KZLogCategory::UI, KZLogLevel::Warning, "not shown"); }), "");
}

TEST_F(Log, ListenersMayLogAndAssertWithoutHearingThemselves) {
    KZLog::InitializeGlobalLog();
    std::vector<std::string> heard;
    // The line and the failure from inside go to the debugger but not back to this listener, which
    // would otherwise call itself without end.
    gpLog->AddListener("Test", [&](KZLogCategory, KZLogLevel, const char* text) {
        heard.push_back(text);
        KZLogPrintf(KZLogCategory::UI, KZLogLevel::Info, "from the listener");
        KZ_FAIL("inside the log");
    });
    const std::string debugger =
        ReportsOf([] { gpLog->Output(KZLogCategory::UI, KZLogLevel::Info, "hello"); });
    EXPECT_THAT(debugger, HasSubstr("from the listener"));
    EXPECT_THAT(debugger, HasSubstr("ASSERT: inside the log"));
    gpLog->RemoveListener("Test");
    // Output passes the text on as it is, without the time and category that KZLogPrintf puts in
    // front.
    EXPECT_EQ(ReportsOf([] { gpLog->Output(KZLogCategory::UI, KZLogLevel::Info, "gone"); }), "gone\n");
    EXPECT_THAT(heard, ElementsAre("hello"));
}

TEST_F(Log, CountsLinesThatDifferOnlyInTheirNumbers) {
    WriteFile("loglevels.xml", "<LogLevels><Listener name='Debugger' level='1'/></LogLevels>");
    KZLog::InitializeGlobalLog();
    int heard = 0;
    gpLog->AddListener("Test", [&](KZLogCategory, KZLogLevel, const char*) { ++heard; });
    for (int i = 0; i < 5000; ++i)
        KZLogPrintf(KZLogCategory::Network, KZLogLevel::Warning, "%d bytes from port %d", i, i % 7);
    KZLogPrintf(KZLogCategory::Network, KZLogLevel::Warning, "something else");
    // Shut down before the file is read, so that the count of left out lines is in it. The fixture
    // shuts the log down again, so a second call must do no harm.
    KZLog::ShutdownGlobalLog();
    const std::string file = ReadFile("logs/log0001.txt");
    // Listeners hear every line, all 5000 and the different one.
    EXPECT_EQ(heard, 5001);
    // The file has the first 100 alike, the different line and the count of the other 4900, which
    // makes 102.
    EXPECT_EQ(std::ranges::count(file, '\n'), 102);
    EXPECT_THAT(file, HasSubstr("]: Network: something else\n4900 lines like this were left out: "));
}

TEST_F(Log, KeepsLinesWholeFromManyThreads) {
    WriteFile("loglevels.xml", "<LogLevels><Listener name='Debugger' level='1'/></LogLevels>");
    KZLog::InitializeGlobalLog();
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([] {
            // Each category gets 20 lines from each thread, 80 in all, which stays below the 100
            // that the file takes of one kind.
            for (int i = 0; i < 500; ++i) // in different categories, because repeated lines are left out
                KZLogPrintf(static_cast<KZLogCategory>(i % 25), KZLogLevel::Info, "%s",
                            "abcdefghijklmnopqrstuvwxyz");
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    std::istringstream file(ReadFile("logs/log0001.txt"));
    int count = 0;
    for (std::string line; std::getline(file, line); ++count)
        ASSERT_THAT(line, MatchesRegex("[0-9.]+\\[[0-9]+\\]: [A-Za-z]+: abcdefghijklmnopqrstuvwxyz"));
    EXPECT_EQ(count, 2000);
    KZArray<KZLogLine> lines;
    gpLog->TakeQueuedLines(&lines);
    // The queue holds on to 1000 of the 2000 lines, while the file has them all.
    EXPECT_EQ(lines.size(), 1000u);
}

} // namespace
