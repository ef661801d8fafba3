/*
 * Checks how a name space hands out unique names, built from a base and an optional "#number", and
 * how it takes them back. Each name test makes its own space, and the order of calls decides which
 * number comes next. The last test leaves name spaces aside and runs the number set through random
 * operations beside a std::set as reference.
 */
#include "universe/names.h"

#include <gtest/gtest.h>

#include <random>

#include "base/report.h"

namespace {

std::string take(NameSpace* space, const std::string& request) {
    std::string name;
    Ar_New_Name_Unique(space, request.c_str(), &name);
    return name;
}

TEST(Names, AreGivenOutByTheirBaseAndNumber) {
    const std::string longest(120, 'x');
    // The rows run in order against one space, so each result depends on the rows before it. Once
    // "Lamp#007" has taken 7, the second "Lamp" gets 8, one above the largest, not the free 2. The
    // names must differ from each other, because the release loop gives each back once.
    struct {
        std::string request, name;
        bool changed;
    } const cases[] = {
        {"Shader", "Shader", false},
        {"Shader", "Shader#2", true},
        {"Shader#1", "Shader#3", true},  // number 1 of the space's own name is reserved
        {"Lamp#007", "Lamp#7", false},
        {"Lamp", "Lamp", false},
        {"Lamp", "Lamp#8", true},
        {"Lamp#7", "Lamp#9", true},
        {"3D", "N3D", true},
        {"3D", "N3D#2", true},
        {"a#", "a#", false},
        {"a#-5", "a#-5", false},
        {longest + "and more", longest, false},
        {longest, longest + "#2", true},
        {"big#2147483647", "big#2147483647", false},
        {"big", "big", false},
        {"big", "big#1", true},  // nothing fits above the largest
        {"big#2147483648", "big#2147483648", false},
        {"", "", false},
    };
    const auto space = Ar_New_Name_Space("Shader");
    for (const auto& c : cases) {
        std::string name;
        // The flag is not a plain text comparison: "Lamp#007" becomes "Lamp#7" and an overlong
        // request is cut to 120 characters, yet both expect false.
        EXPECT_EQ(Ar_New_Name_Unique(space.get(), c.request.c_str(), &name), c.changed) << c.request;
        EXPECT_EQ(name, c.name);
        EXPECT_TRUE(Ar_Name_In_Use(space.get(), name.c_str())) << name;
    }
    // Each is released as what it is, the longest with a number too.
    for (const auto& c : cases) {
        EXPECT_TRUE(Ar_Release_Name(space.get(), c.name.c_str())) << c.name;
        EXPECT_FALSE(Ar_Name_In_Use(space.get(), c.name.c_str())) << c.name;
        EXPECT_FALSE(Ar_Release_Name(space.get(), c.name.c_str())) << c.name;
    }
    EXPECT_FALSE(Ar_Release_Name(space.get(), "Shader#1"));
}

TEST(Names, ReleasedNumbersAreReusedUnlessSwitchedOff) {
    const auto space = Ar_New_Name_Space("Space");
    for (const char* name : {"a", "a#2", "a#3"}) EXPECT_EQ(take(space.get(), "a"), name);
    Ar_Release_Name(space.get(), "a#2");
    Ar_Name_Space_set_option(space.get(), false);
    // With reuse off, the free 2 is passed over for 4, one above the largest number in use.
    EXPECT_EQ(take(space.get(), "a#2"), "a#4");
    Ar_Name_Space_set_option(space.get(), true);
    EXPECT_EQ(take(space.get(), "a#2"), "a#2");
}

TEST(Names, SuggestionsAndLockedSpacesTakeNothing) {
    const auto space = Ar_New_Name_Space("Space");
    std::string name;
    for (int i = 0; i < 2; ++i) {
        Ar_Suggest_Name(space.get(), "a", &name);
        EXPECT_EQ(name, "a");
    }
    take(space.get(), "a");
    Ar_Suggest_Name(space.get(), "a", &name);
    EXPECT_EQ(name, "a#2");

    Ar_Name_Space_lock(space.get());
    // A locked space hands the request back unchanged and records nothing. The "a" taken earlier
    // is hidden, not lost, as the check after unlocking shows.
    EXPECT_EQ(take(space.get(), "a"), "a");
    EXPECT_FALSE(Ar_Release_Name(space.get(), "a"));
    EXPECT_FALSE(Ar_Name_In_Use(space.get(), "a"));
    Ar_Name_Space_unlock(space.get());
    EXPECT_TRUE(Ar_Name_In_Use(space.get(), "a"));
}

TEST(Names, AReservedBaseIsReservedOnce) {
    const auto space = Ar_New_Name_Space("Space");
    Ar_Seed_Name_Space(space.get(), "a#1");
    // The capture starts after the first seed, so the text comes from the second alone, which
    // repeats the base "a".
    const qx::ReportCapture report;
    Ar_Seed_Name_Space(space.get(), "a#2");
    EXPECT_EQ(report.text(), "Error: duplicate name in Ar_Seed_Name_Space\n");
    EXPECT_FALSE(Ar_Name_In_Use(space.get(), "a#2"));
}

TEST(Names, NumberSetsMatchAPlainSet) {
    std::mt19937 random(7);
    for (const int range : {10, 300, 5000, 2000000000}) {
        AR_number_set numbers;
        std::set<int32_t> plain;
        for (int i = 0; i < 20000; ++i) {
            const auto number = static_cast<int32_t>(random() % static_cast<unsigned>(range));
            if (random() % 5 < 3)
                ASSERT_EQ(numbers.insert(number), plain.insert(number).second);
            else
                ASSERT_EQ(numbers.erase(number), plain.erase(number) != 0);
            ASSERT_EQ(numbers.empty(), plain.empty());
            // An empty set and one holding only 0 both report 0 here, so empty() has to be
            // compared as well.
            ASSERT_EQ(numbers.largest(), plain.empty() ? 0 : *plain.rbegin());
        }
        while (!plain.empty()) {  // from the top, as undo does
            ASSERT_EQ(numbers.largest(), *plain.rbegin());
            ASSERT_TRUE(numbers.erase(*plain.rbegin()));
            plain.erase(*plain.rbegin());
        }
        ASSERT_TRUE(numbers.empty());
    }
}

}  // namespace
