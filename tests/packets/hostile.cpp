// Streams that were cut, damaged or invented.
#include <gtest/gtest.h>

#include <random>

#include "fixture.h"

namespace {

/// Counts what is alive, so that nothing that a failed read built stays behind.
struct Part {
    inline static int alive = 0;
    Part() { ++alive; }
    // Copies have to be counted as well, since the destructor counts every object down. Otherwise
    // the number would fall below zero once a vector copies its parts.
    Part(const Part& other) : weight(other.weight), others(other.others) { ++alive; }
    ~Part() { --alive; }

    double weight = 1;
    std::vector<Part*> others;

    template <class Io>
    void fields(Io& io) {
        io(weight, others);
    }
};

// Mixes the ways of holding things that a failed read has to clean up after: `parts`, `core` and
// `inner` own their objects, `heaviest` and `next` just point at others. `taken` is owned too but
// isn't among the fields, and `readByHand` alone fills it.
struct Assembly {
    std::string name;
    char* remark = nullptr;
    std::vector<double> samples;
    std::array<bool, 3> flags{};
    std::vector<Part> parts;
    std::unique_ptr<Part> core;
    Part* heaviest = nullptr;
    Part* taken = nullptr;
    Assembly* next = nullptr;
    std::vector<Assembly> inner;

    Assembly() = default;
    Assembly(Assembly&&) = default;
    ~Assembly() {
        MA_free(remark);
        delete taken;
    }

    template <class Io>
    void fields(Io& io) {
        io(name, remark, samples, flags, parts);
        if (io.chunk()) io(core, heaviest, next, inner);
    }
};

void writeAll(ioWriteContext& io) {
    Part parts[3];
    // Parts 1 and 2 are written after part 0, so these references lead to objects that the reader
    // doesn't know yet.
    parts[0].others = {&parts[1], &parts[2]};
    std::vector<Assembly> assemblies(4);
    for (int i = 0; i < 4; ++i) {
        Assembly& assembly = assemblies[i];
        assembly.name = "assembly " + std::to_string(i);
        assembly.remark = i % 2 ? qx::copyText("remark") : nullptr;
        assembly.samples.assign(i == 3 ? 10'000 : 10, 0.5);  // the last one is read piece by piece
        assembly.parts.resize(2);
        assembly.core = std::make_unique<Part>();
        assembly.heaviest = &parts[i % 3];
        // The four form a ring, 0 to 1 to 2 to 3 and back to 0, so some references lead ahead in
        // the stream and the last one leads back.
        assembly.next = &assemblies[(i + 1) % 4];
        assembly.inner.resize(1);
        // Two levels of assemblies within assemblies make the reader call itself for the same
        // type.
        assembly.inner[0].inner.resize(1);
        io.writeRecord("assembly", assembly);
        // There are four assemblies but three parts. Each part follows the assembly that names it
        // as the heaviest, so those references have to wait as well.
        if (i < 3) io.writeRecord("part", parts[i]);
    }
    io.writeCStringPacket("a text of its own");
    io.startPacket("by hand", nullptr);
    io.writeInt(3);
    for (int i = 0; i < 3; ++i) {
        // Each item is closed off by itself, so damage within one needn't shift the items after
        // it.
        io.startSubPacket();
        io.writeReference(&parts[i]);
        io.writeIntArray(&i, 1);
        io.endSubPacket();
    }
    io.endPacket();
}

/// What a careful reader without `fields` does, down to an owner that frees what it took.
void readByHand(ioReadContext& io) {
    auto* owner = new Assembly;
    // From here on the context knows how to free the owner, so it has to be defined before
    // anything that can fail is read.
    io.defineReference<[](Assembly* assembly) { delete assembly; }>(owner);
    // The size of this vector comes from the stream, so an impossible count has to be refused
    // before memory is asked for.
    std::vector<int> numbers(io.getCount(9));
    for (int& number : numbers) {
        io.startSubPacket();
        if (auto* part = io.takeReference<Part>()) {
            // Taking a part makes this function responsible for it. With three items the first two
            // parts are freed here, and the third goes with the destructor of the owner.
            delete owner->taken;
            owner->taken = part;
        }
        io.readIntArray(&number, 1);
        io.endSubPacket();
    }
    Part* passing = nullptr;
    // The writer puts nothing after the three items, so in a sound stream this reads past the
    // content. That must give no reference and still leave the status good.
    io.readReference(passing);
}

class Hostile : public testing::Test {
 protected:
    Hostile() {
        packets.registry.add("assembly",
                             [](ioClientReadContext& client) { client.io.readRecord<Assembly>(); });
        packets.registry.add("part", [](ioClientReadContext& client) { client.io.readRecord<Part>(); });
        packets.registry.add("by hand", [](ioClientReadContext& client) { readByHand(client.io); });
    }
    Packets packets;
};

// Makes one to three random changes in a copy of the bytes and stops early if nothing is left.
// `original` just supplies the pieces for the last case, and as `bytes` is a copy it may be the
// same string.
std::string damage(std::string bytes, const std::string& original, std::mt19937& random) {
    // A limit of 0 gives 0, because a remainder by zero isn't defined.
    const auto below = [&](size_t limit) { return limit ? random() % limit : 0; };
    for (size_t times = 1 + below(3); times > 0 && !bytes.empty(); --times) {
        // Most of the bytes are samples that hurt nobody.
        const size_t at = below(10) ? below(std::min<size_t>(bytes.size(), 3000)) : below(bytes.size());
        // Held to what is left after `at`, so each case stays inside the string: 10 bytes before
        // the end, a wish for 150 becomes 10.
        const size_t size = std::min(below(200), bytes.size() - at);
        switch (below(7)) {
            case 0:
                bytes[at] = static_cast<char>(bytes[at] ^ (1 << below(8)));
                break;
            case 1:
                bytes[at] = static_cast<char>(below(64));
                break;
            case 2:
                bytes.replace(at, std::min<size_t>(size, 8), std::min<size_t>(size, 8), '\xff');
                break;
            case 3:
                bytes.resize(at);
                break;
            case 4:
                // Rounded down to whole groups of eight, such as 30 to 24, so that what follows
                // keeps its alignment and looks sound for longer. The insertion below does the
                // same.
                bytes.erase(at, size / 8 * 8);
                break;
            case 5:
                bytes.insert(at, bytes.substr(at, size / 8 * 8));
                break;
            case 6:
                // Puts in a piece from another place, which is well formed by itself but wrong
                // where it lands.
                bytes.replace(at, size, original, below(std::min<size_t>(original.size(), 3000)), size);
                break;
        }
    }
    return bytes;
}

/// The bytes as a stream with sound checksums around them.
std::string compressed(const std::string& bytes) {
    qxOS::MemoryIOStream memory;
    ioBufferedStreamOutput out;
    out.openIOStream(memory);
    out.compress(true);
    out.writeData(bytes.data(), static_cast<int64_t>(bytes.size()));
    out.close();
    std::string result;
    for (const auto& block : memory.takeBlocks()) result.append(block->getData(), block->getSize());
    return result;
}

TEST_F(Hostile, DamagedStreamsEndInAStatusAndLeaveNothing) {
    packets.write(writeAll);
    const std::string good = packets.bytes;
    // Taken after writing, so that the texts `writeAll` allocated don't count as lost.
    const auto before = qx::liveMemory();
    // The context is a temporary and is gone at the end of the statement, together with all it
    // read. That is why the counters can be compared right after it.
    ASSERT_EQ(packets.read()->getStatus(), ioGood);
    ASSERT_EQ(Part::alive, 0);
    ASSERT_EQ(qx::liveMemory(), before);

    // A fixed seed makes every run take the same path, so a round number in a message is enough to
    // find the case again.
    std::mt19937 random(7);
    int failures = 0;
    for (int round = 0; round < 40'000; ++round) {
        std::string bad = damage(good, good, random);
        Packets::Packing packing = Packets::Plain;
        if (round % 10 == 0) {
            bad = compressed(bad);
            // Round 10 is damaged inside sound packing, while round 20 has the packed bytes
            // damaged as well.
            if (round % 20 == 0) bad = damage(bad, bad, random);
            packing = Packets::Compressed;
        }
        packets.bytes = std::move(bad);
        const int status = packets.read(packing)->getStatus();
        failures += status != ioGood;
        // Any status but this one is accepted, including a good one.
        ASSERT_NE(status, ioNoRoom) << "round " << round;
        ASSERT_EQ(Part::alive, 0) << "round " << round;
        ASSERT_EQ(qx::liveMemory(), before) << "round " << round;
    }
    // The limits watch over the test itself. Too few failures would mean that the damage is too
    // mild, and nothing but failures that no stream gets far enough to try the later code.
    EXPECT_GT(failures, 20'000);
    EXPECT_LT(failures, 40'000);
}

/// Lies about sizes, each in a stream that is sound otherwise: in memory, and packed, where nobody can know
/// how much there is to come.
TEST_F(Hostile, PromisesAreNotBelieved) {
    // The first bytes of the number as they lie in memory, with the lowest first on a
    // little-endian machine: `number(1, 4)` gives 01 00 00 00. The size can't exceed 8.
    const auto number = [](uint64_t value, int size) {
        return std::string(reinterpret_cast<const char*>(&value), static_cast<size_t>(size));
    };
    // The entry that introduces the name, with its length of 4 and four zeros after it to fill up
    // eight bytes.
    const std::string names = number(0xFFFFFFFF, 4) + number(1, 4) + number(4, 8) + "part" + number(0, 4);
    const auto packet = [&](std::string content, uint64_t length = 0) {
        // A length given by the caller goes into the header in place of the true one, which is how
        // a lie about the size is told. 0 means the truth.
        const uint64_t size = length ? length : content.size();
        // Done after the size was noted: `weight` has 9 bytes, so the header says 9 while the
        // content is filled up to 16.
        content.resize((content.size() + 7) / 8 * 8);
        return names + number(1, 4) + number(1, 4) + number(size, 8) + content;
    };
    const std::string weight = "\x0b" + number(0, 8);
    const std::string huge(9, '\xff');
    // Each entry breaks one thing and leaves the rest in order, so a failure points at the check
    // that is missing.
    const std::pair<const char*, std::string> lies[] = {
        {"packet", packet(weight, uint64_t{1} << 40)},
        {"packet beyond all numbers", packet(weight, ~uint64_t{0})},
        {"items", packet(weight + "\x09" + number(0x7FFFFFFF, 8))},
        {"negative count", packet(weight + "\x08" + number(~uint64_t{0}, 8))},
        {"another type", packet("\x0a" + number(0, 4))},
        {"name", number(0xFFFFFFFF, 4) + number(1, 4) + number(uint64_t{1} << 50, 8)},
        {"name out of turn", number(0xFFFFFFFF, 4) + number(3, 4) + number(0, 8)},
        {"unknown name", number(2, 4) + number(0, 4) + number(0, 8)},
        {"reference", packet(weight + "\x09" + number(1, 8) + "\x11" + huge + "\x01")},
        {"no end", packet(weight)},
    };
    // Writing no packets at all supplies the first 8 bytes of a real stream, which the invented
    // ones need in order to be read at all.
    packets.write([](ioWriteContext&) {});
    const std::string mark = packets.bytes.substr(0, 8);
    for (const auto& [name, lie] : lies) {
        // The closing zeros are left off just for the lie that is about a missing end.
        const std::string end = std::string(name) == "no end" ? "" : std::string(16, 0);
        packets.bytes = mark + lie + end;
        EXPECT_EQ(packets.read()->getStatus(), ioUnreadable) << name;
        // Packs the same lie again, so it has to come after the plain read that needs the bytes as
        // they were.
        packets.bytes = compressed(packets.bytes);
        EXPECT_EQ(packets.read(Packets::Compressed)->getStatus(), ioUnreadable) << name;
    }

    // Takes the place of the reader registered under this name before. An impossible count must
    // leave the vector empty and not partly filled.
    packets.registry.add("part", [](ioClientReadContext& client) {
        std::vector<double> values;
        client.io(values);
        EXPECT_TRUE(values.empty());
    });
    packets.bytes = mark + packet("\x2b" + huge + std::string(20, 0)) + std::string(16, 0);
    EXPECT_EQ(packets.read()->getStatus(), ioUnreadable);
}

TEST_F(Hostile, NestingHasALimitOnBothSides) {
    const auto nested = [](int depth) {
        // The depth is captured by value because the returned function is called after `nested`
        // has ended.
        return [depth](ioWriteContext& io) {
            io.startPacket("deep", nullptr);
            for (int i = 0; i < depth; ++i) io.startSubPacket();
            io.writeInt(depth);
            for (int i = 0; i < depth; ++i) io.endSubPacket();
            io.endPacket();
        };
    };
    int read = 0;
    packets.registry.add("deep", [&](ioClientReadContext& client) {
        for (int i = 0; i < 256; ++i) client.io.startSubPacket();
        // The number lies in the innermost of the 256 sub-packets, so getting it right shows that
        // every level was entered.
        read = client.io.getInt();
        for (int i = 0; i < 256; ++i) client.io.endSubPacket();
    });
    packets.write(nested(256));
    EXPECT_EQ(packets.status, ioGood);
    EXPECT_EQ(packets.read()->getStatus(), ioGood);
    EXPECT_EQ(read, 256);
    packets.write(nested(257));
    // One level more is refused while writing, so no stream is made that the reader would have to
    // turn down.
    EXPECT_EQ(packets.status, ioMisuse);
}

}  // namespace
