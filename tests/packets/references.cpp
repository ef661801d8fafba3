// The calls below the records: packets inside packets, references by hand, packets that are given up.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fixture.h"

namespace {

using testing::ElementsAre;
using testing::Pair;

// Counts living nodes, so the tests can tell which of them a context has freed.
struct Node {
    int id = 0;
    Node* next = nullptr;
    inline static int alive = 0;
    Node() { ++alive; }
    ~Node() { --alive; }
};
void destroyNode(Node* node) {
    delete node;
}

struct Shape {
    virtual ~Shape() = default;
    int sides = 0;
};
struct Named {
    virtual ~Named() = default;
    std::string name;
};
// With `Named` first, turning a square into a shape shifts the address. A reference that kept the
// plain address would end in the wrong half of the object.
struct Square : Named, Shape {};  // the shape doesn't begin where the square does

// The address of the node serves as its identity in the stream, so `next` may name a node that is
// written later.
void writeNode(ioWriteContext& io, const Node& node) {
    io.startPacket("node", &node);
    io.writeInt(node.id);
    io.writeReference(node.next);
    io.endPacket();
}

// The node is defined with its destroyer before its content is read, so the context can free it if
// the packet is given up. `next` may still be null on return and be filled once its target
// arrives. The 3 is the number by which a waiting field is reported.
Node* readNode(ioReadContext& io) {
    auto* node = new Node;
    io.defineReference<destroyNode>(node);
    node->id = io.getInt();
    io.readReference(node->next, 3);
    return node;
}

}  // namespace

// Lets a square be accepted where a reference to a shape is read. A template can't be specialised
// from within the unnamed namespace, so that is closed before this and opened again after it.
template <>
struct ioBaseOf<Square> {
    using type = Shape;
};

namespace {

TEST(References, InnerPacketsArriveBeforeTheOuter) {
    int object = 0;
    Packets packets;
    packets.write([&](ioWriteContext& io) {
        io.startPacket("outer", &object);
        io.writeInt(1);
        io.startSubPacket();
        // An object counts as defined from the start of its packet, so things inside the packet
        // can already refer to it.
        EXPECT_TRUE(io.isReferenceDefined(&object));
        io.startPacket("inner", nullptr);
        io.writeInt(2);
        io.endPacket();
        io.writeInt(3);
        io.endSubPacket();
        io.writeInt(4);
        io.endPacket();
    });
    std::vector<int> seen;
    packets.registry.add("inner", [&](ioClientReadContext& client) { seen.push_back(client.io.getInt()); });
    packets.registry.add("outer", [&](ioClientReadContext& client) {
        seen.push_back(client.io.getInt());
        client.io.startSubPacket();
        seen.push_back(client.io.getInt());
        client.io.endSubPacket();
        seen.push_back(client.io.getInt());
    });
    EXPECT_EQ(packets.read()->getStatus(), ioGood);
    // The inner packet is delivered whole before the outer one begins, so its 2 comes first. The
    // outer reader then gets 1, 3 and 4 without noticing that there was something in between.
    EXPECT_THAT(seen, ElementsAre(2, 1, 3, 4));
}

TEST(References, AddressesThatCameFreeStandForNewObjects) {
    Packets packets;
    packets.write([](ioWriteContext& io) {
        Node node;
        // The same address stands for three nodes in turn, and each user has to get the one
        // written last before it.
        for (node.id = 1; node.id <= 3; ++node.id) {
            writeNode(io, node);
            io.startPacket("user", nullptr);
            io.writeReference(&node);
            io.endPacket();
            // The first is forgotten by hand. The others stay defined, so there the next packet
            // with this address has to replace the old meaning.
            if (node.id == 1) io.forgetReference(&node);
            EXPECT_EQ(io.isReferenceDefined(&node), node.id != 1);
        }
    });
    std::vector<int> seen;
    packets.registry.add("node", [](ioClientReadContext& client) { readNode(client.io); });
    packets.registry.add("user", [&](ioClientReadContext& client) {
        const Node* node = client.io.getReference<Node>();
        seen.push_back(node ? node->id : 0);
    });
    EXPECT_EQ(packets.read()->getStatus(), ioGood);
    EXPECT_THAT(seen, ElementsAre(1, 2, 3));
}

/// The numbers are handed out in one packet, before the objects' own packets come.
TEST(References, ObjectsCanBeDefinedByNumber) {
    Node nodes[2];
    nodes[0].id = 5;
    nodes[0].next = &nodes[1];
    Packets packets;
    packets.write([&](ioWriteContext& io) {
        writeNode(io, {});  // waits for nothing
        io.startPacket("early", nullptr);
        // Refers to the second node before any packet has given it a meaning, so this field has to
        // wait until the numbers are handed out.
        io.writeReference(&nodes[1]);
        io.endPacket();
        io.startPacket("topology", nullptr);
        io.writeInt(2);
        // The second argument marks these references as the place where the objects are defined,
        // so no packet of their own has to follow.
        for (const Node& node : nodes) io.writeReference(&node, true);
        io.endPacket();
        io.startPacket("content", nullptr);
        io.writeReference(&nodes[0]);
        io.writeInt(5);
        io.writeReference(&nodes[1]);
        io.endPacket();
    });

    Node made[2];
    // Starts at the wrong node on purpose, so the check at the end can't pass unless the field was
    // really filled.
    Node* early = made;
    packets.registry.add("early", [&](ioClientReadContext& client) { client.io.readReference(early); });
    packets.registry.add("topology", [&](ioClientReadContext& client) {
        ASSERT_EQ(client.io.getCount(), 2);
        // Ties each number read to an object that the reader already has. Both sides go through
        // their two nodes in the same order, and that alone decides which belongs to which.
        for (Node& node : made) client.io.defineReferenceId(client.io.readReferenceId(), &node);
    });
    packets.registry.add("content", [&](ioClientReadContext& client) {
        Node* node = client.io.getReference<Node>();
        ASSERT_EQ(node, &made[0]);
        node->id = client.io.getInt();
        client.io.readReference(node->next);
    });
    EXPECT_EQ(packets.read()->getStatus(), ioGood);
    EXPECT_EQ(early, &made[1]);
    EXPECT_EQ(made[0].id, 5);
    EXPECT_EQ(made[0].next, &made[1]);
}

TEST(References, OneOwnerTakesAnObject) {
    Node node;
    Packets packets;
    packets.write([&](ioWriteContext& io) {
        writeNode(io, node);
        for (int i = 0; i < 2; ++i) {
            io.startPacket("owner", nullptr);
            io.writeReference(&node);
            io.endPacket();
        }
    });
    std::vector<std::unique_ptr<Node>> owners;
    packets.registry.add("node", [](ioClientReadContext& client) { readNode(client.io); });
    packets.registry.add(
        "owner", [&](ioClientReadContext& client) { owners.emplace_back(client.io.takeReference<Node>()); });
    // The context is gone after this line. The node that was taken has to outlive it, since its
    // owner now frees it.
    packets.read();
    ASSERT_EQ(owners.size(), 2);
    EXPECT_TRUE(owners[0]);
    // An object can be taken once. The second owner gets null, or both would delete the same node.
    EXPECT_FALSE(owners[1]);
}

TEST(References, FieldsOfABaseClassAreFilledAndWrongTypesRefused) {
    Square square;
    Packets packets;
    packets.write([&](ioWriteContext& io) {
        io.startPacket("user", nullptr);
        // Written ahead of the square, so the type can be checked no earlier than when the square
        // is defined.
        io.writeReference(&square);
        io.endPacket();
        io.startPacket("square", &square);
        io.endPacket();
    });
    packets.registry.add("square", [&](ioClientReadContext& client) { client.io.defineReference(&square); });
    Shape* shape = nullptr;
    packets.registry.add("user", [&](ioClientReadContext& client) { client.io.readReference(shape); });
    EXPECT_EQ(packets.read()->getStatus(), ioGood);
    // The comparison turns the square into a shape first, so it holds just if the address was
    // shifted to the right base.
    EXPECT_EQ(shape, &square);

    Node* node = nullptr;
    // Reads the same bytes again with an unrelated type of pointer. The pointer has to stay null
    // and the whole read fails.
    packets.registry.add("user", [&](ioClientReadContext& client) { client.io.readReference(node); });
    EXPECT_EQ(packets.read()->getStatus(), ioUnreadable);
    EXPECT_EQ(node, nullptr);
}

/// Given up while writing, while reading, and freed with fields that still wait: none of them may be written to.
TEST(References, NothingPointsAtDroppedPackets) {
    Node nodes[4];
    for (int i = 0; i < 4; ++i) {
        nodes[i].id = i;
        nodes[i].next = &nodes[(i + 1) % 4];
    }
    Packets packets;
    packets.write([&](ioWriteContext& io) {
        for (const Node& node : nodes) {
            io.startPacket("node", &node);
            io.writeInt(node.id);
            io.writeReference(node.next);
            // The last node is given up after it was begun, so it is missing from the stream, and
            // the reference of node 2 to it can't ever be met.
            if (node.id == 3) io.invalidPacket();
            io.endPacket();
            EXPECT_EQ(io.isReferenceDefined(&node), node.id != 3);
        }
    });

    std::vector<Node*> read;
    packets.registry.add("node", [&](ioClientReadContext& client) {
        Node* node = readNode(client.io);
        // Node 1 arrives but is given up here, so the context frees it. Node 0 pointed at it and
        // must not keep the address.
        if (node->id == 1) client.io.invalidPacket();
        read.push_back(node->id == 1 ? nullptr : node);
    });
    // Includes the four nodes that were written, which are still alive.
    const int before = Node::alive;
    {
        auto context = packets.read();
        ASSERT_EQ(context->getStatus(), ioGood);
        ASSERT_EQ(read.size(), 3);
        // Three nodes were read and one of them was given up, which leaves nodes 0 and 2.
        EXPECT_EQ(Node::alive, before + 2);
        EXPECT_EQ(read[0]->next, nullptr);

        std::vector<std::pair<void*, int>> waiting;
        ioPacketType& type = *packets.registry.find("node");
        const auto note = [&](void* object, int field) { waiting.emplace_back(object, field); };
        context->reportUnresolvedPtrs(type, note);
        // Node 0 waits for node 1 and node 2 for node 3, both with the field number that
        // `readNode` gave.
        EXPECT_THAT(waiting, testing::UnorderedElementsAre(Pair(read[0], 3), Pair(read[2], 3)));
        EXPECT_TRUE(type.isUnresolved());
        EXPECT_EQ(type.getNumUsages(), 3);

        waiting.clear();
        // Has to come before the deletion, for the context still knows the node and would later
        // fill its field and free it again.
        context->forgetReference(read[0]);
        delete read[0];
        context->reportUnresolvedPtrs(type, note);
        EXPECT_THAT(waiting, ElementsAre(Pair(read[2], 3)));
    }
    // Node 2 was still with the context and went with it at the end of the block.
    EXPECT_EQ(Node::alive, before);
}

TEST(References, TextsAreCopiedForTheirOwners) {
    char name[] = "fender";
    Packets packets;
    packets.write([&](ioWriteContext& io) {
        for (int i = 0; i < 2; ++i) {
            io.startPacket("user", nullptr);
            io.writeReference(name);
            io.endPacket();
            // Written once, after the first user. So one reference comes before its text and the
            // other after it, and both have to get a copy.
            if (!io.isReferenceDefined(name)) io.writeCStringPacket(name);
        }
    });
    char* names[2];
    int count = 0;
    packets.registry.add("user",
                         [&](ioClientReadContext& client) { client.io.readReference(names[count++]); });
    const auto before = qx::liveMemory();
    // The context ends here, yet the copies stay valid. Each belongs to its reader, who frees it,
    // and the balance of memory at the end shows that nothing else was left.
    packets.read();
    for (char* copy : names) {
        EXPECT_STREQ(copy, "fender");
        MA_free(copy);
    }
    EXPECT_EQ(qx::liveMemory(), before);
}

TEST(Registry, IsFilledWhenThePacketsBegin) {
    qxRTB::SignalClient client;
    int read = 0;
    Packets packets;
    packets.write([](ioWriteContext& io) { writeNode(io, {}); });
    // Nothing is registered until the signal comes, so the registry can be filled as late as the
    // start of the packets.
    packets.registry.registration.connect(&client, [&](ioSimplePacketRegistry& registry) {
        registry.add("unused");
        registry.add("node", [&](ioClientReadContext&) { ++read; });
    });
    packets.read();
    EXPECT_EQ(read, 1);
    // The numbers are those of the stream and not the order of registration: `node` is the one
    // name in it and gets 1, though `unused` was added first.
    ASSERT_TRUE(packets.registry.lookup(1));
    EXPECT_STREQ(packets.registry.lookup(1)->getName(), "node");
    EXPECT_EQ(packets.registry.lookup(2), nullptr);
}

TEST(Registry, ClientsAreToldOfEachPacketAndCanStop) {
    struct Client : ioClientReadContext {
        using ioClientReadContext::ioClientReadContext;
        void prePacketRead() override { order += "<"; }
        void postPacketRead() override {
            order += ">";
            EXPECT_EQ(io.getInt(), 0);  // the packet is closed
            // Each packet adds three signs, so six mean that two packets are done. The third isn't
            // even begun, as the order shows.
            if (order.size() == 6) io.halt();
        }
        std::string order;
    };
    Packets packets;
    packets.write([](ioWriteContext& io) {
        for (int i = 0; i < 3; ++i) writeNode(io, {});
    });
    // Set up by hand because the fixture reads without a client of its own.
    qxOS::MemoryIOStream memory;
    size_t done = 0;
    memory.write(packets.bytes.data(), packets.bytes.size(), done);
    memory.seek(0);
    ioBufferedStreamInput stream;
    stream.openIOStream(memory);
    auto context = ioReadContextAlloc(stream, &packets.registry);
    Client client(*context);
    // The cast is allowed because `readFile` is given exactly this client, which it passes on to
    // the readers.
    packets.registry.add("node", [&](ioClientReadContext& told) { static_cast<Client&>(told).order += "-"; });
    context->readFile(&client);
    EXPECT_EQ(client.order, "<-><->");
    EXPECT_EQ(context->getStatus(), ioHalted);
}

TEST(Writing, TellsAFullDisk) {
    ioBufferedStreamOutput stream;
    // A device of Linux that can be opened but answers every write as a full disk would.
    ASSERT_TRUE(stream.openFile("/dev/full"));
    auto context = ioWriteContextAlloc(stream, 1);
    context->startFile();
    writeNode(*context, {});
    context->endFile();
    stream.close();
    // So little is written that it may sit in the buffer until the stream is closed, so the status
    // is asked after that.
    EXPECT_EQ(context->getStatus(), ioNoRoom);
}

TEST(Writing, MistakesShow) {
    // Each function breaks one rule about opening and closing. The fixture still ends the file
    // after it, so mistakes that show no earlier than there are caught as well.
    const std::pair<const char*, std::function<void(ioWriteContext&)>> mistakes[] = {
        {"value outside", [](ioWriteContext& io) { io.writeInt(1); }},
        {"open packet", [](ioWriteContext& io) { io.startPacket("x", nullptr); }},
        {"open sub-packet",
         [](ioWriteContext& io) {
             io.startPacket("x", nullptr);
             io.startSubPacket();
             io.endPacket();
         }},
        {"one end too many",
         [](ioWriteContext& io) {
             io.startPacket("x", nullptr);
             io.endSubPacket();
             io.endPacket();
         }},
    };
    for (const auto& [name, mistake] : mistakes) {
        Packets packets;
        packets.write(mistake);
        EXPECT_EQ(packets.status, ioMisuse) << name;
    }
}

}  // namespace
