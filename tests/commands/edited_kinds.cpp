// No kind of command is forgotten: each has a line in the tables of edited inputs, or a reason why it needs none.
#include <algorithm>

#include "commands/numbers.h"
#include "edited_inputs.h"

namespace commands_test {

namespace {

struct WithoutLine {
    int number;
    const char* why;
};
constexpr const char *kOwnTrims =
                         "its inputs are the curves that a surface is trimmed along: trims_at_random.cpp",
                     *kOfTool = "a run makes nothing: its tool does",
                     *kGraph = "a program of its own makes the results: tests/bridge";

constexpr WithoutLine kWithoutLine[] = {
    {26, "it is the program's: tests/api"},
    {36, kOwnTrims},
    {73, kOfTool},
    {84, kGraph},
    {87, "it answers edits of cages alone: subdivision.cpp"},
    {91, kGraph},
    {92, "its inputs are those of a trim: patchworks_at_random.cpp"},
    {99, kOfTool},
    {101, kOfTool},
    {104, kOwnTrims},
};

/// Some kinds have several numbers.
bool hasLine(const CommandRow& row) {
    const auto isOfKind = [&](const EditedInputs& line) { return MO_cmd_row(line.number)->make == row.make; };
    return std::ranges::any_of(kEditedCurves, isOfKind) || std::ranges::any_of(kEditedFaces, isOfKind) ||
           std::ranges::any_of(kEditedBodies, isOfKind);
}

}  // namespace

TEST(EditedKinds, AllHaveALineOrAReason) {
    for (const auto& [number, name] : kCommandNames)
        if (const CommandRow* row = MO_cmd_row(number)) {
            const bool hasReason =
                std::ranges::find(kWithoutLine, number, &WithoutLine::number) != std::end(kWithoutLine);
            EXPECT_NE(hasLine(*row), hasReason) << number << ' ' << name;
        }
}

}  // namespace commands_test
