// A record's list of fields, and what goes through it.
#include "base/fields.h"

#include <gtest/gtest.h>

#include <vector>

#include "base/linear/points.h"

namespace {

enum class Ending : int16_t { Open, Flat, Round };

// The initial values here and in Extrusion matter to the tests: repair falls back on them where a
// number can't be brought into range.
struct Corner {
    double radius = 1;
    int32_t steps = 4;
};
template <class Io>
void fields(Io& io, Corner& corner) {
    io("radius", corner.radius, AtLeast(0));
    // Has no range, so repair leaves even -1 as it is.
    io("steps", corner.steps);
}

struct Extrusion {
    int32_t degree = 3;
    Ending ending = Ending::Flat;
    float sizes[2] = {1, 2};
    qxLinear::Point centre{0.0, 1.0, 2.0};
    std::vector<double> weights;
    Corner corner;
    std::string name;
    std::string note;
    void* owner = nullptr;
};
template <class Io>
void fields(Io& io, Extrusion& e) {
    io("degree", e.degree, Range(1, 9), Code(12), Label("Degree of the sides"));
    io("ending", e.ending, Range(Ending::Open, Ending::Round));
    io("sizes", e.sizes, Range(0.5, 10.0));
    io("centre", e.centre);
    io("weights", e.weights, Range(0.0, 1.0));
    io("corner", e.corner);
    io("name", e.name, NotCopied);
    io("note", e.note);
    // Left out of copying, comparing, printing and finding by name, as the tests below show.
    io("owner", e.owner, ByHand);
}

TEST(Fields, CopiesAndComparisonsLeaveOutWhatARecordHasForItself) {
    Extrusion from, to;
    EXPECT_EQ(qx::differingField(from, to), nullptr);
    from.name = "mine";
    from.owner = &from;
    EXPECT_EQ(qx::differingField(from, to), nullptr);
    from.corner.steps = 5;
    EXPECT_STREQ(qx::differingField(from, to), "corner");
    // Fields are compared in the order they are listed. The corner still differs, but sizes comes
    // before it and is the one named.
    from.sizes[1] = 3;
    EXPECT_STREQ(qx::differingField(from, to), "sizes");

    to.name = "yours";
    qx::copyFields(from, to);
    EXPECT_EQ(qx::differingField(from, to), nullptr);
    EXPECT_EQ(to.sizes[1], 3);
    EXPECT_EQ(to.corner.steps, 5);
    EXPECT_EQ(to.name, "yours");
    EXPECT_EQ(to.owner, nullptr);
}

TEST(Fields, RepairBringsEachNumberIntoItsRange) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    Extrusion e;
    // Finite numbers move to the nearer limit: 40 becomes 9, -3 becomes 0.5 and the weight 7
    // becomes 1.
    e.degree = 40;
    // An ending that doesn't exist isn't moved to the limit, which would be 2, but gets its
    // initial value, Flat, printed as 1.
    e.ending = static_cast<Ending>(7);
    e.sizes[0] = -3;
    // Infinity and values that are no number also get the initial value, here 2. A weight has none
    // of its own and becomes 0.
    e.sizes[1] = std::numeric_limits<float>::infinity();
    e.centre = {5.0, nan, 6.0};
    e.weights = {0.5, 7, nan};
    e.corner = {nan, -1};
    e.name = "kept";
    qx::repairFields(e);
    EXPECT_EQ(
        qx::printFields(e),
        "degree 9, ending 1, sizes (0.5 2), centre (5 1 6), weights (0.5 1 0), corner (radius 1, steps -1), "
        "name \"kept\", note \"\"");
}

TEST(Fields, AreFoundByNameAndByCode) {
    Extrusion e;
    const auto set = [](auto& value, const qx::Field& about) {
        // The lambda is compiled for the type of each field, and strings, arrays and records can't
        // take a 5.
        if constexpr (std::is_arithmetic_v<std::remove_reference_t<decltype(value)>>) value = 5;
        // Fails if a search calls back for a field other than the one meant.
        EXPECT_STREQ(about.label, "Degree of the sides");
    };
    EXPECT_TRUE(qx::findField(e, 12, set));
    EXPECT_EQ(e.degree, 5);
    EXPECT_TRUE(qx::findField(e, "degree", set));
    EXPECT_FALSE(qx::findField(e, "owner", set));
    EXPECT_FALSE(qx::findField(e, -1, set)) << "fields without a code aren't told apart by it";
}

}  // namespace
