// Walks through lists of records, on a list made for the purpose.
#include "api/scene/record_walks.h"

#include "../wrappers.h"
#include "vorel/VoStatusHandler.h"

namespace {

// Six rows in a fixed array serve as the list of records on which RecordWalk is tried. Kind 1 sits
// at places 1, 3 and 4, and kind 2, which refuses to be deleted, at 0, 2 and 5. Deletion only
// clears isThere, so from() steps over the row and the others keep their places. The tests share
// the array, which the constructor of Walks restores before each.
struct Row {
    int kind;
    bool isThere = true;
};
Row rows[] = {{2}, {1}, {2}, {1}, {1}, {2}};

// The start may be the end itself, so that is tested before the row is read.
Row* from(Row* row) {
    while (row != std::end(rows) && !row->isThere) ++row;
    return row == std::end(rows) ? nullptr : row;
}

struct RowThing final : Thing {
    using Thing::Thing;
    VoStatusCode deleteObject() override {
        auto* row = VoFriend::recordOf<Row>(this);
        // Leaves the row as it is, which gives deleteAll a failure to meet.
        if (row->kind == 2) return kFailure;
        row->isThere = false;
        return Thing::deleteObject();
    }
};

// Counting the place from rows turns the const pointer into one that can be changed. After the
// last row, from() gets the end and answers null.
const RecordList<Row> list = {[] { return from(rows); },
                              [](const Row* row) { return from(rows + (row - rows) + 1); }};
// Null makes no wrapper at all, so the end of a walk comes out as nullptr.
const api::RecordWalk<Row, RowThing> ones = {list, [](Row* row) { return row ? new RowThing(row) : nullptr; },
                                             [](const Row* row) { return row->kind == 1; }};

struct Visits final : VoIterator {
    int func(VoObject* object) override {
        places.push_back(VoFriend::recordOf<Row>(object) - rows);
        return places.size() == enough ? 7 : 0;
    }
    std::vector<long> places;
    size_t enough = 0;
};

class Walks : public Wrappers {
 protected:
    Walks() {
        VoUniverse::initialize();
        // Comes after initialize(), so the fixture's universe is current whatever that call did.
        VO_setUniverse(universe);
        for (Row& row : rows) row.isThere = true;
    }
};

TEST_F(Walks, MeetRecordsOfOneKind) {
    Visits all, some;
    some.enough = 2;
    int result = -1;
    EXPECT_EQ(ones.apply(&all, result), kSuccess);
    EXPECT_THAT(all.places, testing::ElementsAre(1, 3, 4));
    EXPECT_EQ(result, 0);
    EXPECT_EQ(ones.apply(&some, result), kSuccess);
    EXPECT_THAT(some.places, testing::ElementsAre(1, 3));
    EXPECT_EQ(result, 7);
    EXPECT_EQ(ones.apply(nullptr, result), kInvalidArgument);
    EXPECT_EQ(ones.count(), 3);
    EXPECT_EQ(ones.next(nullptr), nullptr);
    EXPECT_EQ(std::unique_ptr<RowThing>(ones.next(std::make_unique<RowThing>(rows).get())), nullptr)
        << "it is of another kind";
}

TEST_F(Walks, MoveAWrapperOnUntilTheEnd) {
    const std::unique_ptr<RowThing> thing(ones.first());
    EXPECT_EQ(ones.moveOn(thing.get(), 54017, 54018), kSuccess);
    EXPECT_EQ(ones.moveOn(thing.get(), 54017, 54018), kSuccess);
    // The wrapper went from place 1 to 3 and then 4. With no further row of kind 1, the call
    // reports the second number and leaves it at 4.
    EXPECT_EQ(ones.moveOn(thing.get(), 54017, 54018), kFailure);
    EXPECT_EQ(VoStatusHandler::statusErrorNumber(), 54018);
    EXPECT_EQ(VoFriend::recordOf<Row>(thing.get()), rows + 4);
    thing->invalidate();
    EXPECT_EQ(ones.moveOn(thing.get(), 54017, 54018), kInvalidArgument);
}

TEST_F(Walks, DeleteAllOfAKind) {
    EXPECT_EQ(ones.deleteAll(), kSuccess);
    EXPECT_EQ(ones.count(), 0);
    // Without a third function the walk takes rows of either kind. Only the three of kind 2 are
    // left by now, and they refuse and stay.
    const api::RecordWalk<Row, RowThing> others = {list, ones.construct};
    EXPECT_EQ(others.deleteAll(), kFailure);
    EXPECT_EQ(others.count(), 3);
}

}  // namespace
