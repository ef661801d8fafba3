// What stands in an open packet: items, one after the other.
#include <algorithm>
#include <limits>

#include "base/os/memory.h"
#include "packets/open_packet.h"

using namespace io_detail;

namespace {

// Integer kinds come in pairs of one size, counted from Int8: a distance of 0 or 1 gives 1 byte, 2
// or 3 gives 2, 6 or 7 gives 8. Kinds outside Bool to Double answer 0, which fits and skipItem
// take as "not a plain value".
size_t sizeOf(ioItem value) {
    if (value == ioItem::Float) return 4;
    if (value == ioItem::Double) return 8;
    if (value == ioItem::Bool) return 1;
    if (value > ioItem::Double || value < ioItem::Bool) return 0;
    return size_t{1} << ((static_cast<int>(value) - static_cast<int>(ioItem::Int8)) / 2);
}

/// Integers of one size may take each other's place.
bool fits(ioItem stored, ioItem wanted) {
    // Signedness isn't compared: a stored Int32 is read as UInt32 with the same bits, but not as
    // Int64, since 4 and 8 bytes differ.
    const bool integers = stored <= ioItem::UInt64 && wanted <= ioItem::UInt64;
    return stored == wanted || (integers && sizeOf(stored) != 0 && sizeOf(stored) == sizeOf(wanted));
}

/// Any byte but 0 is true. A `bool` that holds something else than 0 and 1 is no value at all.
void settleBools(void* values, size_t count) {
    // Goes through bytes because looking at a `bool` that holds, say, 7 is undefined behaviour.
    auto* bytes = static_cast<unsigned char*>(values);
    for (size_t i = 0; i < count; ++i) bytes[i] = bytes[i] != 0;
}

}  // namespace

/// Brings the next bytes together. False when the section has fewer.
bool ioReadContext::Impl::need(size_t size) {
    // The size must not exceed kPiece, as there is only one refill. The refill moves the unread
    // bytes to the front of the buffer, so pointers taken from m_at earlier are stale afterwards.
    if (static_cast<size_t>(self.m_stop - self.m_at) >= size) return true;
    if (left() < size) return false;
    const auto kept = static_cast<size_t>(window - self.m_at);
    std::memmove(buffer.data(), self.m_at, kept);
    // Bounded by the packet's length, so the stream is never read into the next packet.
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
    // The short cut above and value() in the header rely on m_stop, so it has to follow each move
    // of the window.
    setStop();
    return true;
}

/// The next bytes, which the section is known to have.
bool ioReadContext::Impl::take(void* destination, uint64_t size) {
    // What the window holds is copied, the rest goes from the stream straight to the destination.
    // For 100 bytes with 30 in the window, 30 are copied, 70 are read and windowEnd grows by 70.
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

// The offset counts from the packet's start and must not lie before position(), or the unsigned
// difference wraps. m_stop isn't renewed here; callers do that with setStop.
bool ioReadContext::Impl::skipTo(uint64_t offset) {
    const uint64_t size = offset - position();
    const uint64_t ready = std::min(size, static_cast<uint64_t>(window - self.m_at));
    self.m_at += ready;
    if (size > ready && !stream.skip(static_cast<int64_t>(size - ready))) return streamFailed();
    windowEnd += size - ready;
    return true;
}

// Seven bits per byte, lowest first; a set high bit says that another byte follows. 0xAC 0x02
// gives 44 + (2 << 7) = 300. A number that hasn't ended after ten bytes, or at the section's end,
// is damage.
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
    // Dividing what is left, instead of multiplying the count, keeps a huge count from
    // overflowing. With 50 bytes left, 2 of padding and values of 4 bytes, 12 values pass and 13
    // don't.
    if (left() < pad || count > (left() - pad) / size) {
        damaged();
        return false;
    }
    if (!skipTo(position() + pad)) return false;
    setStop();
    return true;
}

// The caller has made sure that the byte of the kind is in the window, as nextChunk does through
// itemPresent.
bool ioReadContext::Impl::skipItem() {
    const auto item = static_cast<ioItem>(*self.m_at++);
    uint64_t size = 0;
    if (const size_t value = sizeOf(item)) {
        size = value;
    } else if (const size_t element =
                   sizeOf(static_cast<ioItem>(static_cast<int>(item) ^ static_cast<int>(ioItem::Array)))) {
        if (!arrayHead(element, size)) return false;
        // Can't overflow: arrayHead has checked the count against the bytes left.
        size *= element;
    } else if (item == ioItem::Text) {
        if (!number(size)) return false;
    } else if (item == ioItem::Reference) {
        // A reference is nothing but its number, so there is no content to skip.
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
    // The chunk mark is looked at but not passed, so reads go on finding nothing until nextChunk
    // steps over it.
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
    std::vector<Impl::Section>& sections = m_impl->sections;
    uint64_t length = 0;
    if (itemPresent()) {
        const bool right = *m_at == static_cast<char>(ioItem::SubPacket) && sections.size() <= kDeepest &&
                           m_impl->need(1 + sizeof(length));
        if (right) std::memcpy(&length, m_at + 1, sizeof(length));
        if (right) m_at += 1 + sizeof(length);
        // A sub-packet can't reach past the section around it.
        if (!right || length > m_impl->left()) {
            m_impl->damaged();
            length = 0;
        }
    }
    // Pushed even when there was nothing to read or it was damaged, with length 0: reads inside
    // then find nothing, and endSubPacket has its section to remove.
    sections.push_back({m_impl->position() + length});
    m_impl->setStop();
}

void ioReadContext::endSubPacket() {
    std::vector<Impl::Section>& sections = m_impl->sections;
    // The first section is the packet itself and stays.
    if (sections.size() < 2) return;
    const uint64_t end = sections.back().end;
    sections.pop_back();
    // The end is an offset in the packet, so the outer section goes on behind the sub-packet
    // however much of it was read.
    if (!m_impl->dropped && !m_impl->skipTo(end)) return invalidPacket();
    m_impl->setStop();
}

// The slower way behind value(): for bools, for integers of the other signedness and for items
// that cross the window's end. Without an item the number stays untouched.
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
    // Stays -1 when the item is of another kind, which the range check below then refuses.
    int64_t count = -1;
    int32_t shorter = -1;
    if (sizeOf(static_cast<ioItem>(*m_at)) == sizeof(shorter)) {
        if (value(shorter)) count = shorter;
    } else {
        value(count);
    }
    // With 100 bytes left and 2 for each, 50 is accepted and 51 is damage. This bounds what
    // items() allocates.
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
    // The stored size includes the closing 0: "abc" has size 4, an empty text 1, and 0 stands for
    // null.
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
    // Uses the same text that getString answers from, so an earlier answer of getString is no
    // longer good after this.
    if (!m_impl->readText(m_impl->text, null)) return false;
    // The old text is freed only once a new one was read, so the field must hold null or tracked
    // memory beforehand.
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
