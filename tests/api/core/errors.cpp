// Errors: what is filed, and who hears of it.
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "api/core/error_texts.h"
#include "api/core/guards.h"
#include "vorel/VoStatusHandler.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> heard;
void first(int number, const char* text) {
    heard.push_back("first " + std::to_string(number) + " " + text);
}
void second(int number, const char*) {
    heard.push_back("second " + std::to_string(number));
}
void once(int number, const char*) {
    heard.push_back("once " + std::to_string(number));
    VoStatusHandler::removeHandler(once);
}

class Errors : public testing::Test {
 protected:
    void SetUp() override {
        heard.clear();
        VoStatusHandler::clear();
    }
    void TearDown() override {
        for (const auto callback : {first, second, once})
            while (VoStatusHandler::removeHandler(callback) == kSuccess) {
            }
    }
};

TEST_F(Errors, AreFiledWithTheirTextAndAnnounced) {
    VoStatusHandler::installHandler(first);
    VoStatusHandler::installHandler(second);
    VoStatusHandler::installHandler(second);
    EXPECT_EQ(fail(56005), kFailure);
    EXPECT_EQ(fail(34000, kInvalidArgument), kInvalidArgument);
    EXPECT_THAT(heard, ElementsAre("first 56005 Error: API Function no longer supported.", "second 56005",
                                   "second 56005", "first 34000 Error: func parameter is null.",
                                   "second 34000", "second 34000"));
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 34000);
    EXPECT_STREQ(VoStatusHandler::statusErrorString(), "Error: func parameter is null.");

    EXPECT_EQ(VoStatusHandler::removeHandler(second), kSuccess);
    heard.clear();
    fail(100);
    EXPECT_THAT(heard, ElementsAre("first 100 Error: api wrapper is invalid.", "second 100"));

    VoStatusHandler::clear();
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 0);
    EXPECT_STREQ(VoStatusHandler::statusErrorString(), "No overloaded error.");
}

TEST_F(Errors, WithoutATextAreTheHandlersOwn) {
    VoStatusHandler::installHandler(first);
    for (const int unknown : {-1, 0, 2, 99, 103, 999, 1006, 56006, 1 << 30}) {
        VoStatusHandler::clear();
        fail(unknown);
        EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 1) << unknown;
    }
    EXPECT_THAT(heard, IsEmpty());
}

TEST_F(Errors, CallbacksMayRemoveThemselves) {
    for (const auto callback : {first, once, second}) VoStatusHandler::installHandler(callback);
    fail(101);
    EXPECT_EQ(heard.size(), 2u);  // the rest hear of the next error only
    heard.clear();
    fail(101);
    EXPECT_THAT(heard,
                ElementsAre("first 101 Error: internal reference to vorel object is invalid.", "second 101"));

    EXPECT_EQ(VoStatusHandler::removeHandler(once), kFailure);
    EXPECT_EQ(VoStatusHandler::removeHandler(nullptr), kInvalidArgument);
    EXPECT_EQ(VoStatusHandler::installHandler(nullptr), kInvalidArgument);
}

}  // namespace
