// Where a reader stands: in which packet, and how much of it is in memory.
#pragma once
#include <algorithm>
#include <string>
#include <vector>

#include "packets/layout.h"
#include "packets/reading.h"
#include "packets/references.h"
#include "packets/streams.h"

struct ioReadContext::Impl {
    using References = io_detail::References;

    // Packets up to this length are in memory as a whole before their reader sees them. Longer ones are read piece by piece,
    // their large arrays straight to where they belong.
    static constexpr size_t kWholePacket = 64 * 1024;
    static constexpr size_t kPiece = 4096;

    /// An open sub-packet, or the packet itself. Offsets count from the packet's content.
    struct Section {
        uint64_t end = 0;
        bool chunkPresent = true;
    };
    struct Name {
        std::string text;
        ioPacketType* type = nullptr;
    };

    explicit Impl(ioReadContext& context, ioBufferedStreamInput& input) : self(context), stream(input) {}

    uint64_t position() const { return windowEnd - static_cast<uint64_t>(window - self.m_at); }
    uint64_t left() const { return sections.back().end - position(); }
    void setStop() {
        const auto ready = static_cast<uint64_t>(window - self.m_at);
        self.m_stop = self.m_at + std::min(ready, left());
    }

    // From packet to packet.
    bool readPacket(ioClientReadContext& client);
    bool readName(const io_detail::PacketHeader& head);
    bool open(uint64_t size);
    bool load(uint64_t size);
    bool close();
    bool streamFailed();
    void damaged();

    // Within the open packet.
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
    io_detail::PacketHeader header;
    ioPacketType* type = nullptr;
    const void* callerFrame = nullptr;
    std::vector<Section> sections{Section()};  // never empty, so that values can always be asked for
    bool dropped = false;
    std::vector<char> buffer;
    const char* window = nullptr;  // its end ...
    uint64_t windowEnd = 0;        // ... as an offset
    std::string text;
};
