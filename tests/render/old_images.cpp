// Image files of former days, which only these tests write.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "images/blocks.h"
#include "images/unpack.h"

namespace {

// Bits fill a byte from its lowest place upwards, a value's lowest bit first, and a value may run
// over into the next byte. So add(1, 1) and then add(2, 2) make the byte 5: a 1, then a 0 and a 1
// above it.
class BitWriter {
 public:
    void add(unsigned value, int count) {
        for (int i = 0; i < count; ++i, ++m_count) {
            // The zero byte comes before its first bit is set, so back() is never asked of an
            // empty string and unused bits at the end stay zero.
            if (m_count % 8 == 0) bytes += '\0';
            bytes.back() = static_cast<char>(bytes.back() | (value >> i & 1) << (m_count % 8));
        }
    }
    std::string bytes;

 private:
    int m_count = 0;
};

// ---- Packed files

/// With a table that begins anew when it is full.
std::string pack(const std::string& text, int mostBits) {
    BitWriter to;
    std::map<std::pair<int, char>, int> table;
    // Codes up to 255 stand for single bytes and 256 clears the table, so 257 is the first free
    // one.
    int bits = 9, next = 257, written = 0;
    // Pads with zero codes to a multiple of eight before the width changes: three codes of 9 bits
    // get five more, and the 72 bits fill 9 whole bytes. The padding needs the old width, so bits
    // changes last.
    const auto setBits = [&](int wanted) {
        while (written % 8) to.add(0, bits), ++written;
        bits = wanted, written = 0;
    };
    const auto write = [&](int code) { to.add(unsigned(code), bits), ++written; };
    int code = -1;
    for (const char c : text) {
        if (code < 0) {
            code = static_cast<unsigned char>(c);
            continue;
        }
        if (const auto longer = table.find({code, c}); longer != table.end()) {
            code = longer->second;
            continue;
        }
        write(code);
        // The reader learns of each entry a code later.
        if (next >= 1 << bits && bits < std::max(mostBits, 10)) setBits(bits + 1);
        // With 9 bits at most, next stops at 512. The line above has widened the codes to 10 bits
        // by then, so the clearing code goes out that wide.
        if (next < 1 << mostBits) {
            table[{code, c}] = next++;
        } else {
            write(256), setBits(9);
            table.clear(), next = 257;
        }
        // The byte that didn't fit starts the next string, even after the table was cleared, so
        // nothing of the text is lost.
        code = static_cast<unsigned char>(c);
    }
    // The last string is still pending here. An empty text leaves -1 and gives the three bytes of
    // the header alone.
    if (code >= 0) write(code);
    return std::string("\x1f\x9d", 2) + static_cast<char>(0x80 | mostBits) + to.bytes;
}

TEST(OldImages, PackedFilesAreUnpacked) {
    std::mt19937 random(7);
    // In a long run the writer uses an entry right after making it, when the reader, a code
    // behind, doesn't have it whole yet.
    std::string text(200, 'a');
    for (int i = 0; i < 60000; ++i) text += static_cast<char>(random() % (i / 10000 + 2) * 17);
    for (const int bits : {9, 12, 16}) {
        const std::string packed = pack(text, bits);
        ASSERT_TRUE(isPacked(packed));
        EXPECT_TRUE(unpack(packed, text.size()) == text) << bits << " bits";
        // A limit one byte short of the text must give nothing rather than a part of it.
        EXPECT_FALSE(unpack(packed, text.size() - 1));
        for (int i = 0; i < 100; ++i) {
            std::string damaged = packed.substr(0, random() % packed.size());
            // The cut may leave nothing, and a remainder by zero must not be taken.
            if (!damaged.empty()) damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
            unpack(damaged, 1 << 20);  // whatever it says, it ends
        }
    }
}

// ---- Images in blocks

/// Each value of a run stands for itself: all symbols have eight bits, but for the size of the difference.
std::string packBlock(int width, int height, int channels, auto valueAt) {
    BitWriter bits;
    // Writes a full tree, parents first: a 1 for a fork, a 0 and eight bits for a leaf. The way to
    // a leaf spells its symbol from the highest bit down, so each symbol is its own code.
    const auto addTree = [&](auto& self, unsigned prefix, int depth) -> void {
        bits.add(depth < 8, 1);
        if (depth == 8) return bits.add(prefix, 8);
        self(self, prefix, depth + 1);
        self(self, prefix | 128U >> depth, depth + 1);
    };
    addTree(addTree, 0, 0);
    for (int channel = 0; channel < channels; ++channel) {
        int last = 0, run = 0, value = 0;
        const auto flush = [&] {
            if (!run) return;
            int step = value - last;
            // Differences count modulo 256 and are brought into -127 to 128: from 250 to 5 is
            // -245, which becomes 11.
            if (step > 128) step -= 256;
            if (step < -127) step += 256;
            int size = 0;
            while (step != 128 && std::abs(step) >> size) ++size;
            // Five bits hold the run less one, three the size. A run of 5 with a step of 6 (three
            // bits) gives 4 * 8 + 3 = 35. A step of 128 would need size 8, so it shares size 0
            // with a step of 0 and one more bit tells them apart.
            const unsigned symbol = unsigned(run - 1) << 3 | unsigned(size);
            // Highest bit first, as the reader walks down from the root; add() alone would turn
            // the order round.
            for (int i = 7; i >= 0; --i) bits.add(symbol >> i, 1);
            if (size)
                bits.add(unsigned(step > 0 ? step - (1 << (size - 1)) : -step), size);
            else
                bits.add(step == 128, 1);
            last = value, run = 0;
        };
        for (int row = 0; row < height; ++row)
            for (int i = 0; i < width; ++i) {
                // Odd rows go from right to left, so a run can go on round the end of a row.
                const int next = valueAt(row % 2 ? width - 1 - i : i, row, channel);
                // Flushing has to come before value changes, as it writes the old one. Before the
                // first pixel the run is empty and nothing is written.
                if (next != value || run == 32) flush();
                value = next, ++run;
            }
        flush();
    }
    return bits.bytes;
}

int colorAt(int column, int row, int channel) {
    return (column / 3 * 37 + row * (channel + 1)) & 255;
}

std::string blockImage(int width, int height, int channels, int copies) {
    std::string header, table, data;
    const auto add = [](std::string& to, size_t number, int size) {
        for (int i = 0; i < size; ++i) to += static_cast<char>(number >> 8 * i);
    };
    add(header, 0x5555, 2), add(header, size_t(width), 2), add(header, size_t(height), 2);
    add(header, size_t(copies), 1), add(header, size_t(channels), 1), add(header, 0x5555, 2);
    add(header, copies > 0, 2), add(header, 0x5555, 2);
    const int across = (width + 31) / 32, down = (height + 31) / 32;
    // The fields above add up to 14 bytes. The table has one entry more than there are copies and
    // blocks: the end of the data, which bounds the last block.
    const size_t start = 14 + 4 * (size_t(copies) + size_t(across * down) + 1);
    for (int i = 0; i < copies; ++i) add(table, start, 4);  // up to 32 pixels: a block each
    for (int i = 0; i < across * down; ++i) {
        add(table, start + data.size(), 4);
        const int left = i % across * 32, top = i / across * 32;
        // Blocks at the right and lower rim are smaller: 40 pixels make one of 32 and one of 8.
        data += packBlock(std::min(32, width - left), std::min(32, height - top), channels,
                          [&](int x, int y, int channel) { return colorAt(left + x, top + y, channel); });
    }
    add(table, start + data.size(), 4);
    return header + table + data;
}

TEST(OldImages, BlocksMakeUpTheImage) {
    for (const auto [width, height, channels, copies] :
         {std::array{40, 40, 3, 0}, {64, 64, 4, 6}, {33, 7, 1, 0}}) {
        const auto image = decodeBlockImage(blockImage(width, height, channels, copies));
        ASSERT_TRUE(image);
        EXPECT_TRUE(image->width == width && image->height == height && image->channels == channels);
        int wrong = 0;
        // Decoded pixels take four bytes whatever the number of channels, hence 4 * i.
        for (int i = 0; i < width * height; ++i)
            for (int channel = 0; channel < channels; ++channel)
                wrong += image->pixels[size_t(4 * i + channel)] != colorAt(i % width, i / width, channel);
        EXPECT_EQ(wrong, 0) << width << " pixels wide";
    }
}

TEST(OldImages, DamagedBlocksDoNoHarm) {
    const std::string whole = blockImage(40, 40, 3, 0);
    std::string claims = whole;
    for (const size_t place : {2, 3, 4, 5}) claims[place] = '\xff';
    EXPECT_FALSE(decodeBlockImage(claims)) << "65535 pixels each way";
    // Byte 6 holds the number of copies and byte 10 the mark that there are some, but the table
    // was written for none.
    claims = whole, claims[6] = '\xc8', claims[10] = 1;
    EXPECT_FALSE(decodeBlockImage(claims)) << "200 copies";
    EXPECT_FALSE(decodeBlockImage(whole.substr(0, whole.size() - 1)));
    std::mt19937 random(3);
    for (int i = 0; i < 2000; ++i) {
        std::string damaged = whole;
        damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
        // The result may be an image or nothing; what counts is that decoding comes back.
        decodeBlockImage(damaged.substr(0, damaged.size() - random() % 3));
    }
}

}  // namespace
