// The main function of every test program that links the engine.

#include "engine/utilities/kztypes.h"
#include "tests/playerfolder.h"
#include "tests/reports.h"

#include <gmock/gmock.h>

int main(int argumentCount, char** arguments) {
    const TemporaryPlayerFolder folder;
    testing::InitGoogleMock(&argumentCount, arguments);
    KZSetAssertObserver([](const char* text, const char* sourceFile, u32 line) {
        if (!ExpectedAssertions::AreExpected())
            ADD_FAILURE_AT(sourceFile, static_cast<int>(line)) << "Unexpected assertion: " << text;
    });
    return RUN_ALL_TESTS();
}
