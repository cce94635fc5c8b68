/*
 * Checks what a failing assertion reports and returns, first without and then with the option that
 * asks the user.
 */
#include "engine/utilities/kzcommandlineargs.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

TEST(Assert, AsksOnlyWhoWantsToBeAsked) {
    bool isPlain = true;
    const auto failTwice = [&] {
        // Both 0 and 1 fail the condition. The assertion stands left of the &&, so it still runs
        // once isPlain is false.
        for (int i = 0; i < 2; ++i)
            isPlain = KZ_ASSERT(i > 5, "Only %d towers", i) && isPlain;
    };
    EXPECT_THAT(ReportsOf(failTwice), AllOf(HasSubstr("ASSERT: Only 1 towers \n" __FILE__ "( "),
                                            Not(HasSubstr("We have encountered"))));
    EXPECT_FALSE(isPlain);

    gpCommandLineArgs->Initialize("-assert true"); // nobody is there to answer, which counts as No
    // The count belongs to the assertion and runs on from the first pass, so these failures are
    // the third and fourth.
    EXPECT_THAT(ReportsOf(failTwice), AllOf(HasSubstr("We have encountered an unexpected error ( 3 times ):"),
                                            HasSubstr("unexpected error ( 4 times ):")));
    gpCommandLineArgs->Initialize("");
}

} // namespace
