#include "images/unpack.h"

#include <algorithm>
#include <cstdint>
#include <vector>

namespace {

constexpr int kLeastBits = 9, kMostBits = 16;
constexpr int kClear = 256;  // begins anew with an empty table

/// Codes of growing width. Whenever that changes, the rest of eight of them is left out.
class Codes {
 public:
    explicit Codes(const std::string& bytes) : m_bytes(bytes) {}
    int bits() const { return m_bits; }
    void setBits(int bits) {
        m_place += static_cast<size_t>((8 - m_count % 8) % 8 * m_bits);
        m_count = 0;
        m_bits = bits;
    }
    /// -1 at the end.
    int next() {
        if (m_place + static_cast<size_t>(m_bits) > 8 * m_bytes.size()) return -1;
        unsigned code = 0;
        for (size_t i = 0; i < 3 && m_place / 8 + i < m_bytes.size(); ++i)
            code |= static_cast<unsigned>(static_cast<unsigned char>(m_bytes[m_place / 8 + i])) << (8 * i);
        code = code >> (m_place % 8) & ((1U << m_bits) - 1);
        m_place += static_cast<size_t>(m_bits);
        ++m_count;
        return static_cast<int>(code);
    }

 private:
    const std::string& m_bytes;
    size_t m_place = 24;  // behind the header
    int m_bits = kLeastBits, m_count = 0;
};

}  // namespace

bool isPacked(const std::string& bytes) {
    return bytes.size() > 3 && bytes.starts_with("\x1f\x9d");
}

std::optional<std::string> unpack(const std::string& bytes, size_t most) {
    if (!isPacked(bytes)) return std::nullopt;
    const int mostBits = bytes[2] & 0x1F;
    const int widest =
        std::max(mostBits, kLeastBits + 1);  // a full table is followed by wider codes, needed or not
    const bool canClear = bytes[2] & 0x80;
    if (mostBits < kLeastBits || mostBits > kMostBits) return std::nullopt;

    /// A code stands for what another one does, and a byte behind it.
    struct Entry {
        int before = -1;
        char last = 0;
    };
    std::vector<Entry> table(size_t{1} << mostBits);
    for (int i = 0; i < 256; ++i) table[size_t(i)].last = static_cast<char>(i);
    const int first = canClear ? kClear + 1 : kClear;
    int count = first, previous = -1;
    Codes codes(bytes);
    std::string result;
    for (;;) {
        if (count >= 1 << codes.bits() && codes.bits() < widest) codes.setBits(codes.bits() + 1);
        const int code = codes.next();
        if (code < 0) return result;
        if (code == kClear && canClear) {
            codes.setBits(kLeastBits);
            count = first, previous = -1;
            continue;
        }
        // The newest code can be used before it is known: it begins and ends with the same byte.
        const bool isNew = code == count && previous >= 0;
        if (code >= count && !isNew) return std::nullopt;
        const size_t start = result.size();
        for (int at = isNew ? previous : code; at >= 0; at = table[size_t(at)].before)
            result += table[size_t(at)].last;
        std::reverse(result.begin() + static_cast<ptrdiff_t>(start), result.end());
        const char begin = result[start];
        if (isNew) result += begin;
        if (result.size() > most) return std::nullopt;
        if (previous >= 0 && count < 1 << mostBits) table[size_t(count++)] = {previous, begin};
        previous = code;
    }
}
