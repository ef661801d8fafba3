// Each error that the interface files has a text: one without is reported as a fault of the handler itself.
#include "api/core/error_texts.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <string>

TEST(Errors, HaveTexts) {
    namespace fs = std::filesystem;
    const std::regex filed(R"(\bfail\((\d+))");
    int count = 0;
    for (const fs::directory_entry& entry :
         fs::recursive_directory_iterator(fs::path(VOREL_SOURCE_DIR) / "src/api")) {
        if (!entry.is_regular_file()) continue;
        std::ifstream stream(entry.path());
        const std::string text{std::istreambuf_iterator<char>(stream), {}};
        for (std::sregex_iterator each(text.begin(), text.end(), filed), end; each != end; ++each, ++count)
            EXPECT_TRUE(errorText(std::stoi((*each)[1]))) << entry.path() << ": " << each->str();
    }
    EXPECT_GT(count, 100);
}
