/*
 * Builds each packet in memory and hands it to the stream in one piece once its length is known.
 * Items are appended at `m_at`, in the buffer of the packet at the current depth; a packet opened
 * inside another is finished first and so stands before it in the stream. Names and objects get
 * numbers at their first use, and a table by address ties references to packets. The calls run
 * from `startFile` through pairs of `startPacket` and `endPacket` to `endFile`. Once the status is
 * bad, `endPacket` sends nothing more.
 */
#include "packets/writing.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <string>
#include <unordered_map>

#include "packets/blocks.h"
#include "packets/layout.h"
#include "packets/registry.h"
#include "packets/streams.h"
#include "packets/table.h"

using namespace io_detail;

namespace {

// The buffers come from realloc, so delete would be the wrong way to release them.
struct Free {
    void operator()(char* bytes) const { std::free(bytes); }
};

/// A packet under construction. Its bytes begin with the header, so that all go out in one piece.
struct OpenPacket {
    std::unique_ptr<char, Free> bytes;
    size_t capacity = 0;
    size_t filled = 0;  // while another packet is open inside it
    PacketHeader header;
    const void* object = nullptr;
    // Offsets rather than pointers, since the buffer moves when it grows.
    std::vector<size_t> subPackets;  // where each open one begins
    bool dropped = false;
};

// A number that isn't defined was given out by a reference ahead of the object, or its packet was
// dropped. The object's next packet takes it over.
struct Written {
    uint32_t number = 0;
    bool defined = false;
};

struct Name {
    uint32_t number = 0;
    ioPacketType* type = nullptr;
};

/// Finds names without a copy of the text.
struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

// Larger buffers are given back when their packet is written.
constexpr size_t kKeptBuffer = 64 * 1024 * 1024;

}  // namespace

struct ioWriteContext::Impl {
    explicit Impl(ioBufferedStreamOutput& output) : stream(output) {}

    Name nameOf(std::string_view name, const ioPacketRegistry* registry);

    ioBufferedStreamOutput& stream;
    ioClientWriteContext* client = nullptr;
    /// The first stands for no packet at all: what is written there goes nowhere.
    std::vector<std::unique_ptr<OpenPacket>> packets;
    // Packets above this index are closed and keep their buffers for the next one that deep.
    size_t depth = 0;
    std::unordered_map<std::string, Name, TextHash, std::equal_to<>> names;
    Table<Written> objects;
    uint32_t lastNumber = 0;

    OpenPacket& open() { return *packets[depth]; }
    // Begins at 1, since 0 stands for no object.
    uint32_t nextNumber() { return ++lastNumber; }
};

std::unique_ptr<ioWriteContext> ioWriteContextAlloc(ioBufferedStreamOutput& stream, int,
                                                    ioPacketRegistry* registry) {
    return std::make_unique<ioWriteContext>(stream, registry);
}

ioWriteContext::ioWriteContext(ioBufferedStreamOutput& stream, ioPacketRegistry* registry)
    : ioContext(registry), m_impl(new Impl(stream)) {
    m_impl->packets.push_back(std::make_unique<OpenPacket>());
}

ioWriteContext::~ioWriteContext() = default;

int ioWriteContext::getStatus() const {
    // A failure of the context outranks the stream's. Of those, only a full disk keeps its own
    // meaning.
    if (m_status != ioGood || m_impl->stream.isGood()) return m_status;
    return m_impl->stream.getStatus() == ioStreamNoRoom ? ioNoRoom : ioFailed;
}

void ioWriteContext::startFile(ioClientWriteContext* client) {
    m_impl->client = client;
    // Has to come before any name is used: `nameOf` looks a type up once and remembers the answer,
    // even a null.
    if (m_registry) m_registry->registerAllTypes();
    m_impl->stream.writeData(kPacketsMark, sizeof(kPacketsMark));
}

void ioWriteContext::endFile() {
    if (m_impl->depth) fail(ioMisuse);
    const PacketHeader end;
    m_impl->stream.writeData(&end, sizeof(end));
}

/// Writes a name the first time it is used.
Name ioWriteContext::Impl::nameOf(std::string_view text, const ioPacketRegistry* registry) {
    if (const auto known = names.find(text); known != names.end()) return known->second;
    const Name name{static_cast<uint32_t>(names.size() + 1), registry ? registry->find(text) : nullptr};
    names.emplace(text, name);
    const PacketHeader header{kNewName, name.number, text.size()};
    const char zeros[8] = {};
    // Goes straight to the stream, not into an open packet, so the name is there before the first
    // header that uses its number.
    stream.writeData(&header, sizeof(header));
    stream.writeData(text.data(), static_cast<int64_t>(text.size()));
    stream.writeData(zeros, static_cast<int64_t>(padding(text.size(), 8)));
    return name;
}

void ioWriteContext::startPacket(const char* name, const void* object) {
    Impl& impl = *m_impl;
    const Name known = impl.nameOf(name, m_registry);
    if (known.type) ++known.type->m_usages;

    // Both hooks run with the enclosing packet current: this one before the depth rises, the other
    // after it has dropped.
    if (impl.client) impl.client->prePacketWrite();
    // `m_at` serves one buffer at a time, so the outer packet's position is saved for `endPacket`.
    impl.open().filled = static_cast<size_t>(m_at - impl.open().bytes.get());
    if (++impl.depth == impl.packets.size()) impl.packets.push_back(std::make_unique<OpenPacket>());
    OpenPacket& packet = impl.open();
    packet.object = object;
    packet.dropped = false;
    packet.subPackets.clear();
    // The object has its number before its content is written, so a reference to itself inside the
    // packet finds the same one. The length stays 0 until the end.
    packet.header = {known.number, object ? introduce(object) : 0, 0};
    m_at = packet.bytes.get();
    m_end = m_at + packet.capacity;
    room(sizeof(PacketHeader));
}

void ioWriteContext::endPacket() {
    Impl& impl = *m_impl;
    if (!impl.depth) return fail(ioMisuse);
    OpenPacket& packet = impl.open();
    if (!packet.subPackets.empty()) fail(ioMisuse);

    if (packet.dropped || m_status != ioGood) {
        // References already sent keep their number, and a later packet of the object can still
        // fulfil it. Without an object the key is 0, which is never in the table.
        if (Written* written = impl.objects.find(keyOf(packet.object))) written->defined = false;
    } else {
        packet.header.length = static_cast<size_t>(m_at - packet.bytes.get()) - sizeof(PacketHeader);
        std::memcpy(packet.bytes.get(), &packet.header, sizeof(PacketHeader));
        // The length leaves out these zeros: a content of 13 bytes is followed by 3.
        const size_t pad = padding(packet.header.length, 8);
        if (pad) std::memset(room(pad), 0, pad);
        impl.stream.writeData(packet.bytes.get(), m_at - packet.bytes.get());
    }
    if (packet.capacity > kKeptBuffer) {
        packet.bytes.reset();
        packet.capacity = 0;
    }

    --impl.depth;
    // The outer buffer can't have moved meanwhile, because only the innermost packet's buffer
    // grows.
    m_at = impl.open().bytes.get() + impl.open().filled;
    m_end = impl.open().bytes.get() + impl.open().capacity;
    if (impl.client) impl.client->postPacketWrite();
}

void ioWriteContext::invalidPacket() {
    // Concerns the innermost packet alone. Writing into it goes on as usual, and `endPacket`
    // throws the bytes away.
    m_impl->open().dropped = true;
}

void ioWriteContext::writeCStringPacket(const char* string) {
    if (!string) return;
    // The text's address serves as the object, so references to the same pointer lead to this
    // packet.
    startPacket(kTextPacket, string);
    text(string);
    endPacket();
}

/// Gives `m_at` the room, in the first place of the buffer when there is no packet or no memory.
void ioWriteContext::makeRoom(size_t size) {
    // Callers write to the place without asking, so it has to hold `size` bytes even after a
    // failure. They then overwrite the packet's start, which the bad status keeps from being sent.
    // Only a buffer smaller than `size` leaves no way but to throw.
    OpenPacket& packet = m_impl->open();
    if (m_impl->depth == 0) {
        fail(ioMisuse);
        m_at = packet.bytes.get();
    }
    if (reserve(size)) return;
    if (packet.capacity < size) throw std::bad_alloc();
    m_at = packet.bytes.get();
}

bool ioWriteContext::reserve(size_t size) {
    OpenPacket& packet = m_impl->open();
    const size_t filled = static_cast<size_t>(m_at - packet.bytes.get());
    if (packet.capacity - filled >= size) return true;
    // With 4000 of 4096 bytes filled, 200 more double the buffer to 8192, while 10000 more make it
    // 14000.
    const size_t capacity = std::max({size_t{4096}, packet.capacity * 2, filled + size});
    char* larger = static_cast<char*>(std::realloc(packet.bytes.get(), capacity));
    if (!larger) {
        fail(ioNoRoom);
        return false;
    }
    // realloc has already disposed of the old block, so the pointer lets go of it without freeing
    // it again.
    packet.bytes.release();
    packet.bytes.reset(larger);
    packet.capacity = capacity;
    m_at = larger + filled;
    m_end = larger + capacity;
    return true;
}

void ioWriteContext::startChunk() {
    *room(1) = static_cast<char>(ioItem::Chunk);
}

void ioWriteContext::startSubPacket() {
    std::vector<size_t>& open = m_impl->open().subPackets;
    // The level is opened all the same, so that each `endSubPacket` still finds its start.
    if (open.size() == kDeepest) fail(ioMisuse);
    *room(1 + sizeof(uint64_t)) = static_cast<char>(ioItem::SubPacket);
    // Points behind the mark and the eight bytes kept for the length, which `endSubPacket` fills
    // in.
    open.push_back(static_cast<size_t>(m_at - m_impl->open().bytes.get()));
}

void ioWriteContext::endSubPacket() {
    OpenPacket& packet = m_impl->open();
    if (packet.subPackets.empty()) return fail(ioMisuse);
    char* const start = packet.bytes.get() + packet.subPackets.back();
    packet.subPackets.pop_back();
    const auto length = static_cast<uint64_t>(m_at - start);
    std::memcpy(start - sizeof(length), &length, sizeof(length));
}

/// Seven bits a byte, the lowest first; all but the last have the high bit.
void ioWriteContext::putNumber(uint64_t number) {
    // 300 becomes the bytes 0xAC and 0x02.
    for (; number >= 0x80; number >>= 7) *room(1) = static_cast<char>(number | 0x80);
    *room(1) = static_cast<char>(number);
}

void ioWriteContext::putArray(ioItem item, const void* values, size_t count, size_t size) {
    *room(1) = static_cast<char>(arrayOf(item));
    putNumber(count);
    // Aligns the values relative to the packet's first byte: at offset 27, doubles get 5 zeros and
    // begin at 32.
    const size_t pad = padding(static_cast<size_t>(m_at - m_impl->open().bytes.get()), size);
    if (pad) std::memset(room(pad), 0, pad);
    // Asking `reserve` first turns a lack of memory into a status; `room` alone could throw.
    if (count && reserve(count * size)) std::memcpy(room(count * size), values, count * size);
}

void ioWriteContext::putText(const char* string, size_t size) {
    *room(1) = static_cast<char>(ioItem::Text);
    // Counts the closing zero, which leaves 0 for a null pointer: "abc" is announced as 4, an
    // empty text as 1.
    putNumber(size + 1);
    if (reserve(size + 1)) {
        std::memcpy(room(size), string, size);
        *room(1) = 0;
    }
}

void ioWriteContext::text(const char* string) {
    if (string) return putText(string, std::strlen(string));
    *room(1) = static_cast<char>(ioItem::Text);
    putNumber(0);
}

void ioWriteContext::text(const std::string& string) {
    // Zeros within the string survive, since the size is known and not searched for.
    putText(string.data(), string.size());
}

/// The number under which references find the object from now on. One that had a packet before is taken for
/// a new object at an address that came free.
uint32_t ioWriteContext::introduce(const void* object) {
    Written& written = m_impl->objects[keyOf(object)];
    // If a reference gave out 7 beforehand, the first packet takes 7 and a second one gets a fresh
    // number.
    if (!written.number || written.defined) written.number = m_impl->nextNumber();
    written.defined = true;
    return written.number;
}

void ioWriteContext::writeReference(const void* object, bool introduced) {
    uint32_t number = 0;
    if (object && introduced) {
        number = introduce(object);
    } else if (object) {
        Written& written = m_impl->objects[keyOf(object)];
        // Fixes the number ahead of the packet; `introduce` will keep it.
        if (!written.number) written.number = m_impl->nextNumber();
        number = written.number;
    }
    *room(1) = static_cast<char>(ioItem::Reference);
    putNumber(number);
}

bool ioWriteContext::isReferenceDefined(const void* object) const {
    const Written* written = object ? m_impl->objects.find(keyOf(object)) : nullptr;
    // Already true while the object's packet is still open, and false again if that is dropped.
    return written && written->defined;
}

void ioWriteContext::forgetReference(const void* object) {
    // The next mention of this address gets a fresh number, even if references to the old one are
    // still waiting.
    if (object) m_impl->objects.erase(keyOf(object));
}
