#include "images/blocks.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace {

constexpr int kSide = 32;  // of a block
constexpr size_t kHeader = 14;
constexpr unsigned kMark = 0x5555;

unsigned numberAt(const std::string& bytes, size_t place, int size) {
    unsigned number = 0;
    for (int i = size; i-- > 0;) number = number << 8 | static_cast<unsigned char>(bytes[place + size_t(i)]);
    return number;
}

/// The lowest bit of each byte comes first.
class Bits {
 public:
    explicit Bits(std::span<const char> bytes) : m_bytes(bytes) {}
    bool isOver() const { return m_isOver; }
    unsigned next() {
        if (m_place >= 8 * m_bytes.size()) return m_isOver = true, 0;
        const unsigned bit = static_cast<unsigned char>(m_bytes[m_place / 8]) >> (m_place % 8) & 1;
        ++m_place;
        return bit;
    }
    unsigned next(int count) {
        unsigned bits = 0;
        for (int i = 0; i < count; ++i) bits |= next() << i;
        return bits;
    }

 private:
    std::span<const char> m_bytes;
    size_t m_place = 0;
    bool m_isOver = false;
};

/// Which bits stand for which byte.
class Code {
 public:
    /// False for more nodes than 256 different bytes can have.
    bool read(Bits& bits) {
        std::vector<int> open = {add()};  // nodes whose content comes next
        while (!open.empty() && !bits.isOver()) {
            const int node = open.back();
            open.pop_back();
            if (!bits.next()) {
                m_nodes[size_t(node)].symbol = static_cast<int>(bits.next(8));
                continue;
            }
            if (m_nodes.size() + 2 > kMostNodes) return false;
            const int first = add(), second = add();
            m_nodes[size_t(node)].next = {first, second};
            open.insert(open.end(), {second, first});
        }
        return !bits.isOver();
    }
    unsigned next(Bits& bits) const {
        int node = 0;
        while (m_nodes[size_t(node)].symbol < 0) node = m_nodes[size_t(node)].next[bits.next()];
        return static_cast<unsigned>(m_nodes[size_t(node)].symbol);
    }

 private:
    static constexpr size_t kMostNodes = 511;
    struct Node {
        int symbol = -1;
        std::array<int, 2> next{};
    };
    int add() {
        m_nodes.emplace_back();
        return static_cast<int>(m_nodes.size()) - 1;
    }
    std::vector<Node> m_nodes;
};

/// One channel of a block: runs of equal values, each told by how it differs from the last, there and back row by row.
bool readPlane(Bits& bits, const Code& code, int width, int height, unsigned char* to, size_t stride) {
    unsigned value = 0;
    int left = 0;  // of the run
    for (int row = 0; row < height; ++row)
        for (int i = 0; i < width; ++i, --left) {
            if (left == 0) {
                const unsigned symbol = code.next(bits), size = symbol & 7;
                const unsigned more = bits.next(std::max(1, static_cast<int>(size)));
                const bool isLess = size && more >> (size - 1) & 1;
                value += !size ? 128 * more : isLess ? -more : more + (1U << (size - 1));
                left = static_cast<int>(symbol >> 3) + 1;
                if (bits.isOver()) return false;
            }
            to[size_t(row) * stride + 4 * size_t(row % 2 ? width - 1 - i : i)] =
                static_cast<unsigned char>(value);
        }
    return true;
}

/// How many blocks the smaller copies have: those up to 32 pixels one each.
size_t blocksOfCopies(int copies) {
    size_t blocks = 0;
    for (int i = 0; i < copies; ++i) blocks += i <= 5 ? 1 : size_t{1} << (2 * (i - 5));
    return blocks;
}

}  // namespace

bool isBlockImage(const std::string& bytes) {
    return bytes.size() >= kHeader && numberAt(bytes, 0, 2) == kMark && numberAt(bytes, 8, 2) == kMark &&
           numberAt(bytes, 12, 2) == kMark;
}

std::optional<DecodedImage> decodeBlockImage(const std::string& bytes) {
    if (!isBlockImage(bytes)) return std::nullopt;
    const int width = static_cast<int>(numberAt(bytes, 2, 2)),
              height = static_cast<int>(numberAt(bytes, 4, 2));
    const int copies = numberAt(bytes, 10, 2) ? static_cast<int>(numberAt(bytes, 6, 1)) : 0;
    const int channels = static_cast<int>(numberAt(bytes, 7, 1));
    if (!width || !height || copies > 16 || (channels != 1 && channels != 3 && channels != 4))
        return std::nullopt;
    const int across = (width + kSide - 1) / kSide, down = (height + kSide - 1) / kSide;
    const size_t first = blocksOfCopies(copies), blocks = first + size_t(across) * size_t(down);
    const size_t table = kHeader + 4 * (blocks + 1);
    if (table > bytes.size() || int64_t{width} * height > kMostPixels) return std::nullopt;

    DecodedImage image{.width = width, .height = height, .channels = channels, .pixels = {}};
    const size_t stride = size_t{4} * size_t(width);
    image.pixels.assign(stride * size_t(height), 255);
    for (size_t i = first; i < blocks; ++i) {
        const size_t begin = numberAt(bytes, kHeader + 4 * i, 4),
                     end = numberAt(bytes, kHeader + 4 * i + 4, 4);
        if (begin < table || end < begin || end > bytes.size()) return std::nullopt;
        Bits bits(std::span<const char>(bytes).subspan(begin, end - begin));
        Code code;
        if (!code.read(bits)) return std::nullopt;
        const int left = int((i - first) % size_t(across)) * kSide,
                  top = int((i - first) / size_t(across)) * kSide;
        unsigned char* corner = image.pixels.data() + size_t(top) * stride + 4 * size_t(left);
        for (int channel = 0; channel < channels; ++channel)
            if (!readPlane(bits, code, std::min(kSide, width - left), std::min(kSide, height - top),
                           corner + channel, stride))
                return std::nullopt;
    }
    if (channels == 1)
        for (size_t i = 0; i < image.pixels.size(); i += 4)
            image.pixels[i + 1] = image.pixels[i + 2] = image.pixels[i];
    return image;
}
