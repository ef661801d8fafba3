// The small values of the interface: matrices, tables, names, units.
#include <gmock/gmock.h>

#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <numbers>
#include <string>

#include "../wrappers.h"
#include "system/user_messages.h"
#include "vorel/VoDebug.h"
#include "vorel/VoNameItem.h"
#include "vorel/VoObjectTable.h"
#include "vorel/VoPersistentID.h"
#include "vorel/VoPtrTable.h"
#include "vorel/VoTM.h"
#include "vorel/VoUnits.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;

// Tests value types and helpers that need no curve or node: each test makes its objects on the
// stack and compares them with numbers worked out by hand. Matrix tests send a Triple through
// carry(), or through the methods that change coordinates in place, and compare with IsAt. Table
// tests use addresses as keys and follow the count and the size while entries come and go. The
// message test gathers text in the global printed through a callback, which it has to take out
// again.
struct Triple {
    double x, y, z;
};
// Compares by distance, since a quarter turn is never exact: the cosine of the double nearest to
// pi / 2 is about 6e-17, not 0.
MATCHER_P3(IsAt, x, y, z, "") {
    return std::hypot(arg.x - x, arg.y - y, arg.z - z) < 1e-12;
}
// transPoint() writes into its arguments, so the point is taken by value and the changed copy
// returned.
Triple carry(const VoTM& matrix, Triple p) {
    matrix.transPoint(p.x, p.y, p.z);
    return p;
}

TEST(Matrix, CarriesPointsVectorsAndNormals) {
    const double quarter = std::numbers::pi / 2;
    EXPECT_THAT(carry(VoTM::rotateX(quarter), {0, 1, 0}), IsAt(0, 0, 1));
    EXPECT_THAT(carry(VoTM::rotateY(quarter), {0, 0, 1}), IsAt(1, 0, 0));
    EXPECT_THAT(carry(VoTM::rotateZ(quarter), {1, 0, 0}), IsAt(0, 1, 0));
    // The axis needn't have unit length, and the turn runs against that of rotateZ(): the same
    // angle gives y = -1 here and 1 above.
    EXPECT_THAT(carry(VoTM::rotate(0, 0, 9, quarter), {1, 0, 0}), IsAt(0, -1, 0));
    // The left factor acts first: 1 * 2 + 1 = 3 here, and (1 + 1) * 2 = 4 in the next line.
    EXPECT_THAT(carry(VoTM::scale(2) * VoTM::translate(1, 0, 0), {1, 0, 0}), IsAt(3, 0, 0));
    EXPECT_THAT(carry(VoTM::translate(1, 0, 0) * VoTM::scale(2), {1, 0, 0}), IsAt(4, 0, 0));

    // A vector is a direction without a place, so a translation must leave it alone.
    Triple v{1, 2, 3};
    VoTM::translate(1, 2, 3).transVector(v.x, v.y, v.z);
    EXPECT_THAT(v, IsAt(1, 2, 3));

    // A plane x + y = 0, drawn out along x: its normal leans the other way.
    Triple normal{1, 1, 0};
    // Normals take the inverse of the scale, 1 / 2 along x and 1 along y, and aren't brought back
    // to unit length.
    EXPECT_EQ(VoTM::scale_nonp(2, 1, 1).transNormal(normal.x, normal.y, normal.z), kSuccess);
    EXPECT_THAT(normal, IsAt(0.5, 1, 0));
    // A matrix without an inverse makes the call fail, and the arguments keep their values.
    EXPECT_EQ(VoTM::zero().transNormal(normal.x, normal.y, normal.z), kFailure);
    EXPECT_THAT(normal, IsAt(0.5, 1, 0));
}

TEST(Matrix, InvertsAndDecomposes) {
    const VoTM matrix = VoTM::scale_nonp(1, 2, 3) * VoTM::rotateX(0.3) * VoTM::translate(4, 5, 6);
    const VoTM one = matrix * matrix.inverse();
    // i == j turns into 1 on the diagonal and 0 elsewhere, the entries of the identity.
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) EXPECT_NEAR(one[i][j], i == j, 1e-12);
    // A singular matrix gives the zero matrix instead of an error, so callers have to look for it.
    EXPECT_EQ(VoTM::zero().inverse(), VoTM::zero());

    double translation[3], scale[3], rotation[3], shear[3];
    EXPECT_EQ(matrix.decompose(translation, scale, rotation, shear), kSuccess);
    // Can be compared exactly: the translation is applied last, and neither scale nor turn acts on
    // it.
    EXPECT_THAT(translation, ElementsAre(4, 5, 6));
    EXPECT_THAT(scale, ElementsAre(DoubleNear(1, 1e-12), DoubleNear(2, 1e-12), DoubleNear(3, 1e-12)));
    // The angle goes in as radians and comes out as degrees, about 17.19.
    EXPECT_NEAR(rotation[0], 0.3 * 180 / std::numbers::pi, 1e-12);

    VoTM nudged = matrix;
    // The neighbouring double is the smallest possible change, so this shows that comparing
    // matrices has no tolerance.
    nudged[2][1] = std::nextafter(nudged[2][1], 9);
    EXPECT_NE(nudged, matrix);
    EXPECT_EQ(nudged.getTM(nullptr), kInvalidArgument);
    EXPECT_EQ(nudged.setTM(nullptr), kFailure);
}

TEST(PointerTable, FindsTheNewestValueThroughEveryChangeOfSize) {
    VoPtrTable table;
    int keys[1000], values[3];
    void* found = nullptr;
    // Three values under one key: none replaces another, they lie on top of each other.
    for (int& value : values) table.insert(&keys[0], &value);
    for (int i = 1; i < 190; ++i) table.insert(&keys[i], nullptr);
    // 3 values under the first key and 189 other keys make 192, exactly three quarters of 256,
    // which still fits.
    EXPECT_EQ(table.size(), 256);
    table.insert(&keys[190], nullptr);
    EXPECT_EQ(table.size(), 512);  // more than three quarters are taken
    for (int i = 191; i < 1000; ++i) table.insert(&keys[i], nullptr);
    // With 1002 entries the table has doubled twice more, past 384 and past 768.
    EXPECT_EQ(table.size(), 2048);

    // A removal takes the newest value only and uncovers the one before it, so they appear as 2,
    // 1, 0.
    for (int i = 2; i >= 0; --i) {
        ASSERT_EQ(table.find(&keys[0], found), kSuccess);
        EXPECT_EQ(found, &values[i]);
        table.remove(&keys[0]);
    }
    EXPECT_EQ(table.find(&keys[0]), kNotFound);
    for (int i = 1; i < 1000; ++i) ASSERT_EQ(table.remove(&keys[i]), kSuccess);
    EXPECT_EQ(table.used(), 0);
    // Removing gives room back too, and doesn't leave the table at 2048.
    EXPECT_EQ(table.size(), 256);
}

TEST(PointerTable, MergesAndIsFilledAgain) {
    VoPtrTable a(10), b;
    int keys[300];
    EXPECT_EQ(a.size(), 10);
    // Odd indices go to a and even ones to b, 150 keys each with none in common.
    for (int i = 0; i < 300; ++i) (i % 2 ? a : b).insert(&keys[i], &keys[i]);
    EXPECT_EQ(a.merge(&b), kSuccess);
    EXPECT_EQ(a.used(), 300);
    EXPECT_EQ(b.used(), 0);
    for (int& key : keys) EXPECT_EQ(a.find(&key), kSuccess);
    // Adding the same table twice must not double anything: 300 entries, not 600.
    b.add(&a, false);
    b.add(&a, false);
    EXPECT_EQ(b.used(), 300);
    a.clear();
    EXPECT_EQ(a.find(&keys[0]), kNotFound);
    // A cleared table has to be usable again, and so does b, which this merge empties.
    EXPECT_EQ(a.merge(&b), kSuccess);
    EXPECT_EQ(a.used(), 300);
    b.insert(&keys[0], nullptr);
    EXPECT_EQ(b.used(), 1);
}

TEST_F(Wrappers, OfAnObjectShareItsData) {
    int record, data;
    // The table goes by the record and not by the wrapper, so data stored under one is found under
    // the other.
    Thing first(&record), second(&record);
    VoObjectTable table;
    void* found = nullptr;
    EXPECT_EQ(table.insert(&first, &data), kSuccess);
    EXPECT_EQ(table.find(&second, found), kSuccess);
    EXPECT_EQ(found, &data);
    second.invalidate();
    // An invalidated wrapper and a null pointer get the same answer from all three operations.
    for (const VoObject* invalid :
         {static_cast<const VoObject*>(&second), static_cast<const VoObject*>(nullptr)}) {
        EXPECT_EQ(table.find(invalid), kInvalidWrapper);
        EXPECT_EQ(table.insert(invalid, &data), kInvalidWrapper);
        EXPECT_EQ(table.remove(invalid), kInvalidWrapper);
    }
    // Ends the life of the record as far as wrappers know. A later wrapper of the same address
    // must not inherit the data.
    VoFriend::invalidateAll(VoHashKey(&record));
    const Thing next(&record);
    EXPECT_EQ(table.find(&next), kNotFound) << "it only lies where the other one did";
}

TEST(Values, KeepTheirOwnCopies) {
    int a, b, c, d;
    VoPersistentID().id(a, b, c, d);
    EXPECT_THAT((std::vector{a, b, c, d}), ElementsAre(-1, -1, -1, -1));
    EXPECT_EQ(VoPersistentID(1, 2, 3, 4), VoPersistentID(1, 2, 3, 4));
    EXPECT_FALSE(VoPersistentID(1, 2, 3, 4) == VoPersistentID(1, 2, 3, 5));

    char text[] = "Stage";
    const VoNameItem item(text), nameless(nullptr);
    // Changing the buffer afterwards shows that the item holds a copy.
    text[0] = 's';
    EXPECT_STREQ(item.name(), "Stage");
    EXPECT_EQ(nameless.name(), nullptr);
}

TEST(Units, AreThoseOfTheInterface) {
    // The position is the numeric value of the unit, so reordering the enumeration breaks this:
    // unit 3 must give 2.54.
    const double inCentimetres[] = {160934.4, 91.44, 30.48, 2.54, 100000, 100, 1, 0.1, 1};
    for (int i = 0; i < 9; ++i) EXPECT_EQ(VoUnits::linearInCM(VoUnits::LinearUnit(i)), inCentimetres[i]) << i;
    const double inDegrees[] = {180 / std::numbers::pi, 1, 1.0 / 60, 1.0 / 3600, 1.0 / 60};
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(VoUnits::angularInDegrees(VoUnits::AngularUnit(i)), inDegrees[i]) << i;
    EXPECT_EQ(VoUnits::linearUnits(VoUnits::kMain), VoUnits::kCentimeters);
    EXPECT_EQ(VoUnits::linearUnits(VoUnits::kSub), VoUnits::kMillimeters);
    EXPECT_EQ(VoUnits::linearUnits(VoUnits::Type(5)), VoUnits::kCentimeters);
    EXPECT_EQ(VoUnits::angularUnits(VoUnits::kPosition), VoUnits::kSeconds);
    EXPECT_EQ(VoUnits::linearScale(VoUnits::kMain), 1);
}

std::string printed;
void print(const char* format, ...) {
    va_list own;
    // The callback gets a single variadic argument, a pointer to the sender's va_list. The list
    // opened here only serves to fetch that pointer.
    va_start(own, format);
    char line[100];
    std::vsnprintf(line, sizeof line, format, *va_arg(own, va_list*));
    va_end(own);
    printed += line;
}

TEST(UserMessages, GoToTheProgramOrNowhere) {
    printed.clear();
    // No function is set yet, so this text must not turn up in printed; the same goes for the last
    // message.
    api_error_printf("dropped %d\n", 1);
    VoDebug::setErrorReportingFunction(print);
    api_error_printf("%s has %d spans\n", "curve", 3);
    // Percent signs must survive although print() formats what it gets, so the text can't be
    // handed over as the format itself.
    api_message_puts("100% done: %s");
    VoDebug::setErrorReportingFunction(nullptr);
    api_prompt_printf("dropped %d\n", 2);
    EXPECT_EQ(printed, "curve has 3 spans\n100% done: %s");
}

}  // namespace
