// Packets, one after the other.
#include <algorithm>
#include <limits>
#include <new>
#include <stdexcept>

#include "base/os/memory.h"
#include "packets/blocks.h"
#include "packets/open_packet.h"
#include "packets/registry.h"

using namespace io_detail;

std::unique_ptr<ioReadContext> ioReadContextAlloc(ioBufferedStreamInput& stream, ioPacketRegistry* registry) {
    return std::make_unique<ioReadContext>(stream, registry);
}

ioReadContext::ioReadContext(ioBufferedStreamInput& stream, ioPacketRegistry* registry)
    : ioContext(registry), m_impl(new Impl(*this, stream)) {}

ioReadContext::~ioReadContext() = default;

int ioReadContext::getStatus() const {
    return m_status;
}

void ioReadContext::keepUsedObjects() {
    m_impl->references.keepUsed();
}

void ioReadContext::readFile(ioClientReadContext* client) {
    ioClientReadContext plain(*this);
    // Has to come before the first packet, because `readName` looks each type up once, when its
    // name arrives.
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
    // The packets end with a header of their own, so a stream that merely ends before it was cut
    // off and counts as unreadable.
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
    // Names count from 1. A length of 2^64 - 3 gets a padding of 3 and wraps round to 0, which the
    // second comparison catches; the third keeps the cast to a signed size valid.
    if (header.name > names.size() || padded < header.length ||
        padded > std::numeric_limits<int64_t>::max()) {
        self.fail(ioUnreadable);
        return false;
    }
    type = names[header.name - 1].type;
    const bool isText = names[header.name - 1].text == kTextPacket;
    // Packets of unknown types are passed over, and reading goes on. Text packets need no
    // registered type.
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
            // Without a registered type, the text itself becomes the packet's object, to be freed
            // with `MA_free` if the read comes to nothing.
            char* copy = nullptr;
            self.text(copy);
            self.defineReference<MA_free>(copy);
        }
    } catch (const std::bad_alloc&) {
        self.fail(ioNoRoom);
        // Keeps a half-read object from being offered to references when `close` runs.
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
    // Packets refer to names by number, so names have to come in turn: after two of them only
    // number 3 will do. The length is checked before anything is read into `text`.
    if (head.number != names.size() + 1 || head.length > kLongestName) {
        self.fail(ioUnreadable);
        return false;
    }
    if (stream.readData(text, padded) != padded) return streamFailed();
    Name name{std::string(text, head.length)};
    // A name without a type is kept too, or the numbers of later names would no longer fit.
    name.type = self.m_registry ? self.m_registry->find(name.text) : nullptr;
    names.push_back(std::move(name));
    return true;
}

/// Makes sure that the packet's bytes exist before anybody believes its counts: they are in the file, or in
/// memory.
bool ioReadContext::Impl::open(uint64_t size) {
    // The section ends with the content, not with the padding, so readers never see the padding as
    // values.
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
        // With a known rest, a long packet starts with an empty window and is read piece by piece.
        // If the rest is unknown, as with compression, the packet is loaded whole, which proves
        // its length.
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
    // The window then lies in the stream's own block, so the stream mustn't be read further while
    // the packet is in use.
    if (const char* ready = size ? stream.readInPlace(size) : nullptr) {
        self.m_at = ready;
        window = ready + size;
        windowEnd = size;
        setStop();
        return true;
    }
    uint64_t loaded = 0;
    // For 200 KB an empty buffer grows to 64, 128 and then 200 KB, each step only once the bytes
    // before it have come. A false length thus fails before much memory is taken.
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
    // Has to run while the window still stands. It includes the padding, so that the next header
    // is read from a multiple of 8.
    const bool passed = self.m_status == ioGood && skipTo(header.length + padding(header.length, 8));
    sections.assign(1, {});
    window = self.m_at = self.m_stop = nullptr;
    windowEnd = 0;
    return passed;
}

void ioReadContext::invalidPacket() {
    m_impl->dropped = true;
    // Every open section ends here, the outer ones too, so nothing is left to read at any depth.
    // The bytes themselves are passed over later, in `close`.
    for (Impl::Section& section : m_impl->sections) section.end = m_impl->position();
    m_stop = m_at;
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

// It is 0 for a packet without an object.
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
