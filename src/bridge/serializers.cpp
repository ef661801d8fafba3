/*
 * Turns values into the bytes of a message and back, packed one after the other in little-endian
 * order. The reader owns its payload and moves a position through it; its reads end in
 * readArray(), which throws when too few bytes are left. The writer appends to its bytes. Nothing
 * in the stream tells types apart, so values must be read in the order and with the types in which
 * they were written.
 */
#include <bit>
#include <cstring>
#include <stdexcept>
#include <type_traits>

#include "vorel/VantorMessages.h"

namespace qxVantor {

// Numbers are copied just as they lie in memory, so a machine with the other byte order would need
// conversions that aren't here.
static_assert(std::endian::native == std::endian::little);

// ---- Reading

ReadSerializer::ReadSerializer(std::vector<char> payload) : m_payload(std::move(payload)) {}

template <class T>
void ReadSerializer::readArray(T* destination, size_t count) {
    // Divides instead of multiplying, because count * sizeof(T) could overflow and pass. With 20
    // bytes left, 20 / 8 = 2 doubles fit and a third is refused.
    if (remaining() / sizeof(T) < count)
        throw std::runtime_error("Reached end of buffer while parsing message data");
    // An empty array may come with a null destination, which memcpy doesn't allow even for no
    // bytes.
    if (count) std::memcpy(destination, m_payload.data() + m_position, count * sizeof(T));
    m_position += count * sizeof(T);
}
template <class T>
T ReadSerializer::read() {
    T value;
    readArray(&value, 1);
    return value;
}

uint8_t ReadSerializer::readU8() {
    return read<uint8_t>();
}
bool ReadSerializer::readBool() {
    return readU8() != 0;
}
uint16_t ReadSerializer::readU16() {
    return read<uint16_t>();
}
int ReadSerializer::readI16() {
    // Widening keeps the sign: the bytes FF FF become -1.
    return read<int16_t>();
}
uint32_t ReadSerializer::readU32() {
    return read<uint32_t>();
}
int64_t ReadSerializer::readI64() {
    return read<int64_t>();
}
double ReadSerializer::readF64() {
    return read<double>();
}
Uuid ReadSerializer::readUuid() {
    // Copies the object as a whole, so Uuid has to consist of just the bytes that writeUuid() puts
    // out.
    return read<Uuid>();
}

// Reads a count and checks that so many elements can still follow, before the caller makes room
// for them. A huge count in a short message thus throws instead of claiming memory. bytesEach must
// not be 0.
size_t ReadSerializer::readSize(size_t bytesEach) {
    const size_t count = readU32();
    if (remaining() / bytesEach < count)
        throw std::runtime_error("Reached end of buffer while parsing message data");
    return count;
}
size_t ReadSerializer::readCount(size_t bytesEach) {
    // Looks at the sign without moving on: in little-endian order it sits in the fourth byte of
    // the count.
    const bool isNegative = remaining() >= sizeof(int32_t) && m_payload[m_position + 3] < 0;
    // A negative count stands for no elements. Its four bytes are read all the same, or the next
    // value would start inside them.
    return isNegative ? (readU32(), 0) : readSize(bytesEach);
}

std::string ReadSerializer::readString() {
    std::string text(readSize(1), '\0');
    readBytes(text.data(), text.size());
    return text;
}

std::wstring ReadSerializer::readWString() {
    std::u16string units(readSize(2), u'\0');
    readArray(units.data(), units.size());
    std::wstring text;
    text.reserve(units.size());
    for (size_t i = 0; i < units.size(); ++i) {
        const char32_t unit = units[i];
        const bool isHigh = unit >= 0xD800 && unit < 0xDC00, isLow = unit >= 0xDC00 && unit < 0xE000;
        // At the end of the text 0 stands in, which is no low half, so a high half there counts as
        // alone.
        const char32_t next = i + 1 < units.size() ? units[i + 1] : 0;
        if (isHigh && next >= 0xDC00 && next < 0xE000) {
            // D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600. The second half is used up
            // as well, hence the extra step.
            text += static_cast<wchar_t>(0x10000 + ((unit - 0xD800) << 10) + (next - 0xDC00));
            ++i;
        } else {
            text += static_cast<wchar_t>(isHigh || isLow ? 0xFFFD : unit);
        }
    }
    return text;
}

void ReadSerializer::readBytes(char* destination, size_t count) {
    readArray(destination, count);
}
void ReadSerializer::readU32Array(uint32_t* destination, size_t count) {
    readArray(destination, count);
}
void ReadSerializer::readF64Array(double* destination, size_t count) {
    readArray(destination, count);
}
void ReadSerializer::readU16Array(uint16_t* destination, size_t count) {
    readArray(destination, count);
}
void ReadSerializer::clear() {
    // Reads index the payload by the position, so both start over together.
    m_payload = {};
    m_position = 0;
}

// ---- Writing

namespace {
template <class T>
void append(std::vector<char>& bytes, const T* source, size_t count) {
    // Only such types may be sent as raw bytes; one with pointers inside would send addresses.
    static_assert(std::is_trivially_copyable_v<T>);
    const char* from = reinterpret_cast<const char*>(source);
    bytes.insert(bytes.end(), from, from + count * sizeof(T));
}
}  // namespace

void WriteSerializer::writeU8(uint8_t value) {
    append(m_bytes, &value, 1);
}
void WriteSerializer::writeBool(bool value) {
    writeU8(value);
}
void WriteSerializer::writeU16(uint16_t value) {
    append(m_bytes, &value, 1);
}
void WriteSerializer::writeU32(uint32_t value) {
    append(m_bytes, &value, 1);
}
void WriteSerializer::writeI64(int64_t value) {
    append(m_bytes, &value, 1);
}
void WriteSerializer::writeF64(double value) {
    append(m_bytes, &value, 1);
}
void WriteSerializer::writeUuid(const Uuid& value) {
    append(m_bytes, value.data(), value.size());
}

void WriteSerializer::writeWString(const std::wstring& text) {
    std::u16string units;
    units.reserve(text.size());
    for (const wchar_t each : text) {
        const auto letter = static_cast<char32_t>(each);
        // Halves of pairs that stand alone pass unchanged here, and readWString() replaces them on
        // arrival.
        if (letter < 0x10000) {
            units += static_cast<char16_t>(letter);
        } else if (letter <= 0x10FFFF) {
            // The reverse of readWString(): 0x1F600 - 0x10000 = 0xF600, whose upper bits 0x3D give
            // D83D and whose lower ten, 0x200, give DE00.
            units += static_cast<char16_t>(0xD800 + ((letter - 0x10000) >> 10));
            units += static_cast<char16_t>(0xDC00 + ((letter - 0x10000) & 0x3FF));
        } else {
            units += u'\xFFFD';
        }
    }
    // Counts units, not letters, so it is known only after the conversion: U+1F600 alone counts 2.
    writeU32(static_cast<uint32_t>(units.size()));
    append(m_bytes, units.data(), units.size());
}
void WriteSerializer::writeString(const std::string& text) {
    writeU32(static_cast<uint32_t>(text.size()));
    append(m_bytes, text.data(), text.size());
}

// Neither this nor the array writers below put a count before the data; the reader has to know it
// otherwise.
void WriteSerializer::writeBytes(const char* source, size_t count) {
    append(m_bytes, source, count);
}
void WriteSerializer::writeU32Array(const uint32_t* source, size_t count) {
    append(m_bytes, source, count);
}
void WriteSerializer::writeF64Array(const double* source, size_t count) {
    append(m_bytes, source, count);
}
void WriteSerializer::writeU16Array(const uint16_t* source, size_t count) {
    append(m_bytes, source, count);
}

}  // namespace qxVantor
