#include <algorithm>
#include <limits>
#include <new>
#include <stdexcept>
#include <string>
#include <vector>

#include "base/memory.h"
#include "packets/blocks.h"
#include "packets/layout.h"
#include "packets/packets.h"
#include "packets/references.h"
#include "packets/registry.h"
#include "packets/streams.h"

using namespace io_detail;

namespace {

// Packets up to this length are in memory as a whole before their reader sees them. Longer ones are read piece
// by piece, their large arrays straight to where they belong.
constexpr size_t kWholePacket = 64 * 1024;
constexpr size_t kPiece = 4096;

/// An open sub-packet, or the packet itself. Offsets count from the packet's content.
struct Section {
    uint64_t end = 0;
    bool chunkPresent = true;
};

struct Name {
    std::string text;
    ioPacketType* type = nullptr;
};

size_t sizeOf(ioItem value) {
    if (value == ioItem::Float) return 4;
    if (value == ioItem::Double) return 8;
    if (value == ioItem::Bool) return 1;
    if (value > ioItem::Double || value < ioItem::Bool) return 0;
    return size_t{1} << ((static_cast<int>(value) - static_cast<int>(ioItem::Int8)) / 2);
}

/// Integers of one size may take each other's place.
bool fits(ioItem stored, ioItem wanted) {
    const bool integers = stored <= ioItem::UInt64 && wanted <= ioItem::UInt64;
    return stored == wanted || (integers && sizeOf(stored) != 0 && sizeOf(stored) == sizeOf(wanted));
}

/// Any byte but 0 is true. A `bool` that holds something else than 0 and 1 is no value at all.
void settleBools(void* values, size_t count) {
    auto* bytes = static_cast<unsigned char*>(values);
    for (size_t i = 0; i < count; ++i) bytes[i] = bytes[i] != 0;
}

}  // namespace

struct ioReadContext::Impl {
    explicit Impl(ioReadContext& context, ioBufferedStreamInput& input) : self(context), stream(input) {}

    uint64_t position() const { return windowEnd - static_cast<uint64_t>(window - self.m_at); }
    uint64_t left() const { return sections.back().end - position(); }
    void setStop() {
        const auto ready = static_cast<uint64_t>(window - self.m_at);
        self.m_stop = self.m_at + std::min(ready, left());
    }

    bool readPacket(ioClientReadContext& client);
    bool readName(const PacketHeader& header);
    bool open(uint64_t size);
    bool load(uint64_t size);
    bool close();
    bool streamFailed();
    void damaged();

    bool need(size_t size);
    bool take(void* destination, uint64_t size);
    bool skipTo(uint64_t offset);
    bool number(uint64_t& value);
    bool arrayHead(size_t size, uint64_t& count);
    bool skipItem();
    bool readText(std::string& string, bool& null);

    ioReadContext& self;
    ioBufferedStreamInput& stream;
    std::vector<Name> names;
    References references;

    // The open packet. A window of it is in memory; `m_at` and `m_stop` stand in it.
    PacketHeader header;
    ioPacketType* type = nullptr;
    const void* callerFrame = nullptr;
    std::vector<Section> sections =
        std::vector<Section>(1);  // never empty, so that values can always be asked for
    bool dropped = false;
    std::vector<char> buffer;
    const char* window = nullptr;  // its end ...
    uint64_t windowEnd = 0;        // ... as an offset
    std::string text;
};

std::unique_ptr<ioReadContext> ioReadContextAlloc(ioBufferedStreamInput& stream, ioPacketRegistry* registry) {
    return std::make_unique<ioReadContext>(stream, registry);
}

ioReadContext::ioReadContext(ioBufferedStreamInput& stream, ioPacketRegistry* registry)
    : ioContext(registry), m_impl(new Impl(*this, stream)) {}

ioReadContext::~ioReadContext() = default;

int ioReadContext::getStatus() const {
    return m_status;
}

void ioReadContext::keepObjects() {
    m_impl->references.keepAll();
}

void ioReadContext::keepUsedObjects() {
    m_impl->references.keepUsed();
}

void ioReadContext::readFile(ioClientReadContext* client) {
    ioClientReadContext plain(*this);
    if (m_registry) m_registry->registerAllTypes();
    char mark[sizeof(kPacketsMark)];
    if (m_impl->stream.readData(mark, sizeof(mark)) != sizeof(mark)) {
        m_impl->streamFailed();
        return;
    }
    if (std::memcmp(mark, kPacketsMark, sizeof(mark)) != 0) return fail(ioUnreadable);

    while (m_impl->readPacket(client ? *client : plain)) {
    }
    if (isGood()) m_impl->references.report();
}

bool ioReadContext::Impl::streamFailed() {
    const int status = stream.getStatus();
    self.fail(status == ioStreamMismatch ? ioMismatch : status == ioStreamFailed ? ioFailed : ioUnreadable);
    return false;
}

/// Gives the packet up, and with it the file.
void ioReadContext::Impl::damaged() {
    self.fail(ioUnreadable);
    self.invalidPacket();
}

/// False behind the last packet, and after a failure.
bool ioReadContext::Impl::readPacket(ioClientReadContext& client) {
    if (stream.readData(&header, sizeof(header)) != sizeof(header)) return streamFailed();
    if (header.name == kEndOfPackets) {
        if (header.number || header.length) self.fail(ioUnreadable);
        return false;
    }
    if (header.name == kNewName) return readName(header);

    const uint64_t padded = header.length + padding(header.length, 8);
    if (header.name > names.size() || padded < header.length ||
        padded > std::numeric_limits<int64_t>::max()) {
        self.fail(ioUnreadable);
        return false;
    }
    type = names[header.name - 1].type;
    const bool isText = names[header.name - 1].text == kTextPacket;
    if (!type && !isText) return stream.skip(static_cast<int64_t>(padded)) || streamFailed();

    callerFrame = __builtin_frame_address(0);
    bool readable = false;
    try {
        readable = open(padded);
        if (readable && type) {
            ++type->m_usages;
            client.prePacketRead();
            type->read(client);
        } else if (readable) {
            char* copy = nullptr;
            self.text(copy);
            self.defineReference<MA_free>(copy);
        }
    } catch (const std::bad_alloc&) {
        self.fail(ioNoRoom);
        dropped = true;
    } catch (const std::length_error&) {
        self.fail(ioNoRoom);
        dropped = true;
    }
    if (!readable) return false;
    const bool wentWell = close();
    if (type) client.postPacketRead();  // it may halt the read
    return wentWell && self.m_status == ioGood;
}

bool ioReadContext::Impl::readName(const PacketHeader& head) {
    char text[kLongestName + 8];
    const auto padded = static_cast<int64_t>(head.length + padding(head.length, 8));
    if (head.number != names.size() + 1 || head.length > kLongestName) {
        self.fail(ioUnreadable);
        return false;
    }
    if (stream.readData(text, padded) != padded) return streamFailed();
    Name name{std::string(text, head.length)};
    name.type = self.m_registry ? self.m_registry->find(name.text) : nullptr;
    names.push_back(std::move(name));
    return true;
}

/// Makes sure that the packet's bytes exist before anybody believes its counts: they are in the file, or in
/// memory.
bool ioReadContext::Impl::open(uint64_t size) {
    sections.assign(1, {header.length});
    dropped = false;
    references.openPacket(header.number, type);
    windowEnd = 0;
    window = self.m_at = self.m_stop = buffer.data();
    if (size > kWholePacket) {
        const int64_t remaining = stream.remaining();
        if (remaining >= 0 && size > static_cast<uint64_t>(remaining)) {
            self.fail(ioUnreadable);
            return false;
        }
        if (remaining >= 0) {
            if (buffer.size() < kPiece) buffer.resize(kPiece);
            window = self.m_at = self.m_stop = buffer.data();
            return true;
        }
    }
    return load(size);
}

/// Reads the whole packet. Memory is taken as bytes arrive, not as the header promises them.
bool ioReadContext::Impl::load(uint64_t size) {
    if (const char* ready = size ? stream.readInPlace(size) : nullptr) {
        self.m_at = ready;
        window = ready + size;
        windowEnd = size;
        setStop();
        return true;
    }
    uint64_t loaded = 0;
    while (loaded < size) {
        if (loaded == buffer.size() || buffer.empty())
            buffer.resize(std::min<uint64_t>(size, std::max(kWholePacket, buffer.size() * 2)));
        const auto more = static_cast<int64_t>(std::min<uint64_t>(size, buffer.size()) - loaded);
        if (stream.readData(buffer.data() + loaded, more) != more) return streamFailed();
        loaded += static_cast<uint64_t>(more);
    }
    self.m_at = buffer.data();
    window = self.m_at + size;
    windowEnd = size;
    setStop();
    return true;
}

/// Passes over what the reader left, and lets others refer to the packet. Between packets there is nothing to
/// read.
bool ioReadContext::Impl::close() {
    references.closePacket(!dropped);
    if (references.mistaken()) self.fail(ioUnreadable);
    const bool passed = self.m_status == ioGood && skipTo(header.length + padding(header.length, 8));
    sections.assign(1, {});
    window = self.m_at = self.m_stop = nullptr;
    windowEnd = 0;
    return passed;
}

void ioReadContext::invalidPacket() {
    m_impl->dropped = true;
    for (Section& section : m_impl->sections) section.end = m_impl->position();
    m_stop = m_at;
}

/// Brings the next bytes together. False when the section has fewer.
bool ioReadContext::Impl::need(size_t size) {
    if (static_cast<size_t>(self.m_stop - self.m_at) >= size) return true;
    if (left() < size) return false;
    const auto kept = static_cast<size_t>(window - self.m_at);
    std::memmove(buffer.data(), self.m_at, kept);
    const uint64_t more = std::min<uint64_t>(kPiece - kept, header.length - windowEnd);
    self.m_at = buffer.data();
    window = self.m_at + kept;
    if (stream.readData(buffer.data() + kept, static_cast<int64_t>(more)) != static_cast<int64_t>(more)) {
        streamFailed();
        self.invalidPacket();
        return false;
    }
    window += more;
    windowEnd += more;
    setStop();
    return true;
}

/// The next bytes, which the section is known to have.
bool ioReadContext::Impl::take(void* destination, uint64_t size) {
    const uint64_t ready = std::min(size, static_cast<uint64_t>(window - self.m_at));
    if (ready) std::memcpy(destination, self.m_at, ready);
    self.m_at += ready;
    const auto rest = static_cast<int64_t>(size - ready);
    if (rest > 0 && stream.readData(static_cast<char*>(destination) + ready, rest) != rest) {
        streamFailed();
        self.invalidPacket();
        return false;
    }
    windowEnd += static_cast<uint64_t>(rest);
    setStop();
    return true;
}

bool ioReadContext::Impl::skipTo(uint64_t offset) {
    const uint64_t size = offset - position();
    const uint64_t ready = std::min(size, static_cast<uint64_t>(window - self.m_at));
    self.m_at += ready;
    if (size > ready && !stream.skip(static_cast<int64_t>(size - ready))) return streamFailed();
    windowEnd += size - ready;
    return true;
}

bool ioReadContext::Impl::number(uint64_t& value) {
    value = 0;
    for (int shift = 0; shift < 64; shift += 7) {
        if (!need(1)) break;
        const auto byte = static_cast<unsigned char>(*self.m_at++);
        value |= static_cast<uint64_t>(byte & 0x7F) << shift;
        if (byte < 0x80) return true;
    }
    damaged();
    return false;
}

/// The count of an array and the way to its first value. What it counts is there.
bool ioReadContext::Impl::arrayHead(size_t size, uint64_t& count) {
    if (!number(count)) return false;
    const uint64_t pad = padding(position(), size);
    if (left() < pad || count > (left() - pad) / size) {
        damaged();
        return false;
    }
    if (!skipTo(position() + pad)) return false;
    setStop();
    return true;
}

bool ioReadContext::Impl::skipItem() {
    const auto item = static_cast<ioItem>(*self.m_at++);
    uint64_t size = 0;
    if (const size_t value = sizeOf(item)) {
        size = value;
    } else if (const size_t element =
                   sizeOf(static_cast<ioItem>(static_cast<int>(item) ^ static_cast<int>(ioItem::Array)))) {
        if (!arrayHead(element, size)) return false;
        size *= element;
    } else if (item == ioItem::Text) {
        if (!number(size)) return false;
    } else if (item == ioItem::Reference) {
        return number(size);
    } else if (item == ioItem::SubPacket && need(sizeof(size))) {
        take(&size, sizeof(size));
    } else {
        damaged();
        return false;
    }
    if (size > left()) {
        damaged();
        return false;
    }
    if (!skipTo(position() + size)) return false;
    setStop();
    return true;
}

/// False at the end of the packet, sub-packet or chunk.
bool ioReadContext::itemPresent() {
    return m_impl->left() > 0 && m_impl->need(1) && *m_at != static_cast<char>(ioItem::Chunk);
}

bool ioReadContext::nextChunk() {
    while (itemPresent() && m_impl->skipItem()) {
    }
    const bool present = m_impl->left() > 0;
    if (present) ++m_at;
    m_impl->sections.back().chunkPresent = present;
    return present;
}

bool ioReadContext::chunkPresent() const {
    return m_impl->sections.back().chunkPresent;
}

void ioReadContext::startSubPacket() {
    std::vector<Section>& sections = m_impl->sections;
    uint64_t length = 0;
    if (itemPresent()) {
        const bool right = *m_at == static_cast<char>(ioItem::SubPacket) && sections.size() <= kDeepest &&
                           m_impl->need(1 + sizeof(length));
        if (right) std::memcpy(&length, m_at + 1, sizeof(length));
        if (right) m_at += 1 + sizeof(length);
        if (!right || length > m_impl->left()) {
            m_impl->damaged();
            length = 0;
        }
    }
    sections.push_back({m_impl->position() + length});
    m_impl->setStop();
}

void ioReadContext::endSubPacket() {
    std::vector<Section>& sections = m_impl->sections;
    if (sections.size() < 2) return;
    const uint64_t end = sections.back().end;
    sections.pop_back();
    if (!m_impl->dropped && !m_impl->skipTo(end)) return invalidPacket();
    m_impl->setStop();
}

bool ioReadContext::getValue(ioItem item, void* number, size_t size) {
    if (!itemPresent()) return false;
    if (!fits(static_cast<ioItem>(*m_at), item) || !m_impl->need(1 + size)) {
        m_impl->damaged();
        return false;
    }
    std::memcpy(number, m_at + 1, size);
    m_at += 1 + size;
    if (item == ioItem::Bool) settleBools(number, 1);
    return true;
}

bool ioReadContext::startArray(ioItem item, size_t size, size_t& count) {
    if (!itemPresent()) return false;
    const auto stored = static_cast<ioItem>(static_cast<int>(*m_at) ^ static_cast<int>(ioItem::Array));
    if (!fits(stored, item)) {
        m_impl->damaged();
        return false;
    }
    ++m_at;
    return m_impl->arrayHead(size, count);
}

bool ioReadContext::sameCount(size_t stored, size_t wanted) {
    if (stored != wanted) m_impl->damaged();
    return stored == wanted;
}

bool ioReadContext::getArray(void* values, size_t count, ioItem item, size_t size) {
    if (!m_impl->take(values, count * size)) return false;
    if (item == ioItem::Bool) settleBools(values, count);
    return true;
}

size_t ioReadContext::getCount(size_t bytesEach) {
    if (!itemPresent()) return 0;
    int64_t count = -1;
    int32_t shorter = -1;
    if (sizeOf(static_cast<ioItem>(*m_at)) == sizeof(shorter)) {
        if (value(shorter)) count = shorter;
    } else {
        value(count);
    }
    if (count >= 0 && static_cast<uint64_t>(count) <= m_impl->left() / bytesEach)
        return static_cast<size_t>(count);
    m_impl->damaged();
    return 0;
}

bool ioReadContext::Impl::readText(std::string& string, bool& null) {
    if (!self.itemPresent()) return false;
    const bool right = *self.m_at == static_cast<char>(ioItem::Text);
    uint64_t size = 0;
    if (right) ++self.m_at;
    if (!right || !number(size) || size > left()) {
        damaged();
        return false;
    }
    null = size == 0;
    string.resize(size);
    if (null) return true;
    if (!take(string.data(), size)) return false;
    if (string.back() != 0) damaged();
    string.pop_back();
    return true;
}

bool ioReadContext::text(std::string& string) {
    bool null = false;
    return m_impl->readText(string, null);
}

bool ioReadContext::text(char*& string) {
    bool null = false;
    if (!m_impl->readText(m_impl->text, null)) return false;
    MA_free(string);
    string = null ? nullptr : qx::copyText(m_impl->text.c_str());
    return true;
}

const char* ioReadContext::getString() {
    if (!text(m_impl->text)) m_impl->text.clear();
    return m_impl->text.c_str();
}

uint32_t ioReadContext::readReferenceId() {
    if (!itemPresent()) return 0;
    const bool right = *m_at == static_cast<char>(ioItem::Reference);
    uint64_t id = 0;
    if (right) ++m_at;
    if (right && m_impl->number(id) && id <= std::numeric_limits<uint32_t>::max())
        return static_cast<uint32_t>(id);
    m_impl->damaged();
    return 0;
}

bool ioReadContext::readSlot(void* slot, const char* type, int field) {
    void* const null = nullptr;
    std::memcpy(slot, &null, sizeof(null));
    const bool present = itemPresent();
    // The stack grows downwards: between this function and the packet's caller lie the reader's own variables.
    const bool passing = slot > __builtin_frame_address(0) && slot < m_impl->callerFrame;
    m_impl->references.fill(slot, readReferenceId(), type, field, passing);
    if (m_impl->references.mistaken()) m_impl->damaged();
    return present;
}

void* ioReadContext::find(uint32_t id, const char* type) {
    return m_impl->references.find(id, type);
}

void* ioReadContext::look(uint32_t id, const char* type) const {
    return m_impl->references.look(id, type);
}

void* ioReadContext::take(uint32_t id, const char* type) {
    return m_impl->references.take(id, type);
}

void ioReadContext::releaseReferenceId(uint32_t id) {
    m_impl->references.markUsed(id);
}

uint32_t ioReadContext::getPacketReference() const {
    return m_impl->header.number;
}

void ioReadContext::define(uint32_t id, void* object, const Making* making) {
    m_impl->references.define(id, object, making);
}

void ioReadContext::forgetReference(const void* object) {
    m_impl->references.forget(object);
}

void ioReadContext::reportUnresolvedPtrs(const ioPacketType& type,
                                         const std::function<void(void*, int)>& function) const {
    m_impl->references.forUnresolved(type, function);
}
