// Records written and read through one list of their fields, and linked with each other.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/linear/points.h"
#include "fixture.h"

namespace {

using testing::ElementsAre;

// The narrow underlying type shows that an enumeration needn't have the size of an int.
enum class Side : short { Left, Right };

struct Bolt {
    float size = 8;
    std::string grade;

    template <class Io>
    void fields(Io& io) {
        io(size, grade);
    }
};

// Has one field of nearly every kind that the list can carry. The destructor and the unique
// pointer together make it neither copyable nor movable, so wheels are built in place and handled
// by pointer.
struct Wheel {
    double radius = 0.3;
    std::string name;
    char* remark = nullptr;
    Side side = Side::Left;
    bool driven = false;
    std::array<int, 3> sizes{};
    qxLinear::Tuple<double, 3> centre;
    std::vector<qxLinear::Tuple<double, 3>> profile;
    std::vector<float> weights;
    std::vector<Bolt> bolts;
    std::unique_ptr<Bolt> hub;
    Wheel* next = nullptr;
    std::vector<const Wheel*> spares;
    std::vector<std::string> tags;
    int spokes = 5;

    // The text has to come from the matching allocator, which is why the tests fill it through
    // `qx::copyText`.
    ~Wheel() { MA_free(remark); }
};

// One list serves writing and reading, so the two can't drift apart. The order is part of the
// format: the hand-written packet in the second test has no names in it, and its values land in
// the first two fields.
template <class Io>
void fields(Io& io, Wheel& wheel) {
    io("radius", wheel.radius);
    io("name", wheel.name);
    io("remark", wheel.remark);
    io("side", wheel.side);
    io("driven", wheel.driven);
    io("sizes", wheel.sizes);
    io("centre", wheel.centre);
    io("profile", wheel.profile);
    io("weights", wheel.weights);
    io("bolts", wheel.bolts);
    io("hub", wheel.hub);
    io("next", wheel.next);
    io("spares", wheel.spares);
    io("tags", wheel.tags);
    // Packets from before version 2 don't have this field, and it then keeps its default of 5.
    // Values read are brought into the range from 3 to 40.
    io("spokes", wheel.spokes, Range(3, 40), Since(2));
}

/// A ring of two wheels, so that one reference leads ahead and the other back.
TEST(Records, ComeBackLinkedAsTheyWere) {
    Wheel front;
    // Negative zero equals zero in a comparison, so the check below looks at the sign itself.
    front.radius = -0.0;
    // Longer than a 16-bit length could tell, which ends at 65535.
    front.name = std::string(70'000, 'w');
    // An empty text must not come back as null. The other wheel leaves its remark null, so both
    // cases are covered.
    front.remark = qx::copyText("");
    front.side = Side::Right;
    front.driven = true;
    front.sizes = {1, -2, 3};
    front.centre = {1.0, 2.0, 3.0};
    front.profile.assign(5'000, {0.5, 1.5, 2.5});
    front.weights = {1, 2};
    front.bolts = {{6, "A2"}, {10, "A4"}};
    front.hub = std::make_unique<Bolt>(Bolt{20, "hub"});
    front.tags = {"", "x"};
    front.spokes = 7;
    Wheel rear;
    front.next = &rear;
    rear.next = &front;
    // A list of references may hold a null and the object itself, and both have to keep their
    // places.
    rear.spares = {&front, nullptr, &rear};

    Packets packets;
    packets.write([&](ioWriteContext& io) {
        io.writeRecord("wheel", front);
        io.writeRecord("wheel", rear);
    });

    std::vector<Wheel*> wheels;
    packets.registry.add(
        "wheel", [&](ioClientReadContext& client) { wheels.push_back(client.io.readRecord<Wheel>()); });
    // The wheels belong to this context, so it stays in scope until the last check.
    auto context = packets.read();
    ASSERT_EQ(context->getStatus(), ioGood);
    ASSERT_EQ(wheels.size(), 2);
    const Wheel& one = *wheels[0];
    const Wheel& two = *wheels[1];

    EXPECT_TRUE(std::signbit(one.radius));
    EXPECT_EQ(one.name, front.name);
    EXPECT_STREQ(one.remark, "");
    EXPECT_EQ(two.remark, nullptr);
    EXPECT_EQ(one.side, Side::Right);
    EXPECT_TRUE(one.driven);
    EXPECT_EQ(one.sizes, front.sizes);
    EXPECT_EQ(one.centre, front.centre);
    EXPECT_EQ(one.profile, front.profile);
    EXPECT_EQ(one.weights, front.weights);
    EXPECT_THAT(one.bolts, ElementsAre(testing::Field(&Bolt::grade, "A2"), testing::Field(&Bolt::size, 10)));
    ASSERT_TRUE(one.hub);
    EXPECT_EQ(one.hub->grade, "hub");
    EXPECT_FALSE(two.hub);
    EXPECT_EQ(one.tags, front.tags);
    EXPECT_EQ(one.spokes, 7);

    // The second wheel wasn't there yet when the first was read, so this pointer was filled in
    // later. The one in the opposite direction could be set at once.
    EXPECT_EQ(one.next, &two);
    EXPECT_EQ(two.next, &one);
    EXPECT_THAT(two.spares, ElementsAre(&one, nullptr, &two));
}

/// What the first version wrote, and what a later one may write.
TEST(Records, OldAndNewVersionsReadEachOther) {
    Packets packets;
    packets.write([&](ioWriteContext& io) {
        // Stands for the oldest form, with a radius and a name and nothing more. The address just
        // identifies the packet.
        io.startPacket("wheel", &packets);
        io.writeDouble(0.5);
        io.writeString("old");
        io.endPacket();

        // Nobody registers a reader for this name, so the packet has to be skipped without
        // spoiling the status.
        io.writeRecord("unheard.of", Bolt());

        Wheel wheel;
        wheel.spokes = 90;
        io.startPacket("wheel", &wheel);
        io.walkRecord(io, wheel);
        // Plays a later version that adds a sub-packet and a further chunk behind the known
        // fields. The reader doesn't ask for them, and the end of the packet has to pass over
        // them.
        io.startSubPacket();
        io.writeDoubleArray(&wheel.radius, 1);
        io.endSubPacket();
        io.startChunk();
        io.writeInt(1);
        io.endPacket();
    });
    std::vector<Wheel*> wheels;
    packets.registry.add(
        "wheel", [&](ioClientReadContext& client) { wheels.push_back(client.io.readRecord<Wheel>()); });
    auto context = packets.read();
    ASSERT_EQ(context->getStatus(), ioGood);
    ASSERT_EQ(wheels.size(), 2);
    EXPECT_EQ(wheels[0]->name, "old");
    EXPECT_EQ(wheels[0]->spokes, 5);
    EXPECT_EQ(wheels[1]->spokes, 40) << "files can't bring more than the list allows";
}

}  // namespace
