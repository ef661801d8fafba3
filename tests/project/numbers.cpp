// In half of the world's locales numbers have a comma, and a program may have set one: what is read again goes through
// std::to_chars and std::from_chars.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <string>

TEST(Numbers, AreReadTheSameInEveryLocale) {
    namespace fs = std::filesystem;
    const std::regex byLocale(R"(\b(strto[df]|ato[df]|sto[df])\()");
    int files = 0;
    for (const char* folder : {"src", "platform"})
        for (const fs::directory_entry& entry :
             fs::recursive_directory_iterator(fs::path(VOREL_SOURCE_DIR) / folder)) {
            if (!entry.is_regular_file()) continue;
            std::ifstream stream(entry.path());
            const std::string text{std::istreambuf_iterator<char>(stream), {}};
            std::smatch found;
            EXPECT_FALSE(std::regex_search(text, found, byLocale)) << entry.path() << ": " << found.str();
            ++files;
        }
    EXPECT_GT(files, 100);
}
