#include "files/native/packet_file.h"

#include <algorithm>
#include <ctime>
#include <memory>
#include <new>
#include <utility>

#include "application/application.h"
#include "application/undo.h"
#include "base/os/large_pages.h"
#include "base/os/system.h"
#include "base/report.h"
#include "files/native/interfaces.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "files/native/safe_save.h"
#include "files/native/scene_file.h"
#include "files/native/usage.h"
#include "packets/registry.h"
#include "packets/streams.h"
#include "system/nesting.h"
#include "universe/universe.h"
#include "vorel/product.h"

namespace {

/// Times the steps of a read or write, for whoever asks with the debug code.
class Timing {
 public:
    Timing(const char* what, const char* name) {
        channel().enable(rptDebugCodeIsSet(3333));
        channel().print("==========================\nstart %s Hearth file: %s\n", what, name);
    }
    void step(const char* done) {
        channel().print("%s : time = %3.1f sec\n", done, m_watch.check());
        m_watch.start();
    }

 private:
    static qxOS::DebugChannel& channel() {
        static qxOS::DebugChannel hpfDebugChannel;
        return hpfDebugChannel;
    }
    qxOS::StopWatch m_watch;
};

/// Makes a universe current, and the one whose windows count, for the time of a file.
class AtWork {
 public:
    explicit AtWork(VO_Universe* universe) {
        VO_setUniverse(universe);
        VO_assignWindowUniverse(universe);
    }
    ~AtWork() {
        VO_setUniverse(m_current);
        VO_assignWindowUniverse(m_window);
    }
    AtWork(const AtWork&) = delete;
    AtWork& operator=(const AtWork&) = delete;

 private:
    VO_Universe* const m_current = VO_getUniverse();
    VO_Universe* const m_window = VO_getWindowUniverse();
};

}  // namespace

hearthPacketFile::hearthPacketFile(int embeddingMode) : m_embeddingMode(embeddingMode) {
    header.setProduct(product_name);
    header.setRelease(version_str);
    header.setCut(cutIdentifier);
    header.setVersion("V10.0");
    header.setWritten(static_cast<int32_t>(std::time(nullptr)));
    header.setScreenX(hpf_windowSize.x);
    header.setScreenY(hpf_windowSize.y);
}

void hearthPacketFile::setProgress(std::function<void(int)> mark, std::function<void()> drain) {
    m_mark = std::move(mark);
    m_drain = std::move(drain);
}

void hearthPacketFile::setStatusFromContext(int status) {
    if (status == ioGood) return;
    const bool known =
        status == ioFailed || status == ioUnreadable || status == ioNoRoom || status == ioHalted;
    m_status = known ? status : status == ioMismatch ? hpfCorrupted : hpfNothingToStore;
}

// ---- Writing

bool hearthPacketFile::storeAllModel(const std::string& fileName, bool checksum) {
    header.setKind(kModelFile);
    return storeSceneFile(VO_getUniverse(), fileName, checksum, {});
}

bool hearthPacketFile::storeActiveModel(const std::string& fileName, bool checksum, bool noBake) {
    header.setKind(kModelFile);
    return storeSceneFile(VO_getUniverse(), fileName, checksum, {.activeOnly = true, .noBake = noBake});
}

bool hearthPacketFile::storeParts(VO_Universe* parts, hpfFileKind kind, const std::string& fileName,
                                  bool checksum, const IR_ShaderEntry* entry) {
    header.setKind(kind);
    if (!parts) m_status = hpfNothingToStore;
    return parts &&
           storeSceneFile(parts, fileName, checksum, {.activeOnly = entry != nullptr, .entry = entry});
}

bool hearthPacketFile::storeLooks(VO_Universe& universe, ioBufferedStreamOutput& stream) {
    header.setKind(kVisualStateFile);
    writeHearthStream(universe, stream, true,
                      {.activeOnly = true, .looksOnly = true, .embedding = m_embeddingMode}, false);
    return isOk();
}

bool hearthPacketFile::storeSceneFile(VO_Universe* universe, const std::string& fileName, bool checksum,
                                      hpfStoreOptions options) {
    if (!universe) {
        m_status = hpfNoUniverse;
        return false;
    }
    options.embedding = m_embeddingMode;
    Timing timing("writing", fileName.c_str());
    VorelTrace(1, "starting file write: %s", fileName.c_str());
    const hpfSceneFileScope scope(fileName);
    const auto write = [&](ioBufferedStreamOutput& stream) {
        writeHearthStream(*universe, stream, checksum, options, true);
        timing.step("write hearth packets");
        return m_status;
    };
    const bool verify = checksum && !qxOS::GetEnv("VOREL_IO_WRITE_NO_CHECKS");
    m_status = saveSafely(fileName, verify, write);
    timing.step("finished writing");
    VorelTrace(1, "finished file write: %s", fileName.c_str());
    return isOk();
}

void hearthPacketFile::setHeader(VO_Universe& universe, bool checksum) {
    header.setChecksummed(checksum);
    header.setCompressed(checksum);
    header.setAuthor(VO_getUniverseAuthor(&universe));
    header.setIopUuid(VO_getUniverseUsdUuid(&universe).asString().c_str());
    header.setIopFileName(VO_getUniverseUsdFileName(&universe));
}

void hearthPacketFile::writeHearthStream(VO_Universe& universe, ioBufferedStreamOutput& stream, bool checksum,
                                         const hpfStoreOptions& options, bool async) {
    stream.associateProgressFunction(m_mark);
    setHeader(universe, checksum);
    writeHeader(header, stream);
    stream.checksum(checksum);
    stream.compress(checksum);
    stream.async(async);

    const auto registry = makePacketRegistry(nullptr);
    const auto context = ioWriteContextAlloc(stream, checksum, registry.get());
    {
        const AtWork atWork(&universe);
        hpfWriteInterface out(*context, *this, options, m_drain);
        context->startFile(&out);
        writeUniverse(out, universe);
        context->endFile();
    }
    stream.compress(false);
    stream.checksum(false);
    setStatusFromContext(context->getStatus());
    dumpPacketUsage(*registry, nullptr);
}

bool hearthPacketFile::storeAllModelToSocket(qxTCP::Socket& socket, bool checksum) {
    return writeSocketStream(socket, checksum, false);
}

bool hearthPacketFile::storeActiveModelToSocket(qxTCP::Socket& socket, bool checksum) {
    return writeSocketStream(socket, checksum, true);
}

bool hearthPacketFile::writeSocketStream(qxTCP::Socket& socket, bool checksum, bool activeOnly) {
    header.setKind(kModelFile);
    ioBufferedStreamOutput stream;
    VO_Universe* const universe = VO_getUniverse();
    if (!universe) m_status = hpfNoUniverse;
    if (universe && !stream.openSocket(socket)) m_status = hpfNoSocket;
    if (!isOk()) return false;
    VorelTrace(1, "starting stream write");
    writeHearthStream(*universe, stream, checksum, {.activeOnly = activeOnly, .embedding = m_embeddingMode},
                      false);
    stream.close();
    if (!isOk() || !stream.isGood()) m_status = hpfSocketFailed;
    VorelTrace(1, "finished stream write");
    return isOk();
}

// ---- Reading

VO_Universe* hearthPacketFile::readSceneStream(const char* fileName) {
    const char* const name = fileName ? fileName : "<stdin>";
    Timing timing("reading", name);
    VorelTrace(1, "starting file read: %s", name);
    ioBufferedStreamInput stream;
    if (fileName ? !stream.openFile(fileName) : !stream.openStandardInput()) {
        m_status = hpfNotOpened;
        return nullptr;
    }
    VO_Universe* const universe = readHearthPackets(stream, fileName, true);
    timing.step("read hearth packets");
    VorelTrace(1, "finished file read: %s", name);
    return universe;
}

VO_Universe* hearthPacketFile::readSocketStream(qxTCP::Socket& socket) {
    ioBufferedStreamInput stream;
    if (!stream.openSocket(socket)) {
        m_status = hpfNoSocket;
        return nullptr;
    }
    VorelTrace(1, "starting stream read");
    VO_Universe* const universe = readHearthPackets(stream, nullptr, false);
    VorelTrace(1, "finished stream read");
    return universe;
}

VO_Universe* hearthPacketFile::readOpenStream(ioBufferedStreamInput& stream) {
    return readHearthPackets(stream, nullptr, false);
}

/// Blocks are verified as they come, and what was built from them goes when one is damaged: nothing has to be read
/// twice.
VO_Universe* hearthPacketFile::readHearthPackets(ioBufferedStreamInput& stream, const char* fileName,
                                                 bool async) {
    const hpfSceneFileScope scope(fileName ? fileName : "");
    stream.associateProgressFunction(m_mark);
    if (!readHeader(header, stream)) {
        m_status = hpfBadHeader;
        return nullptr;
    }
    // Scenes take up somewhat more in memory than in their file, and twice as much when it is packed.
    const auto size = static_cast<size_t>(std::max<int64_t>(stream.remaining(), 0));
    const qx::HeapInLargePages room(size / 2 * (header.getCompressed() ? 6 : 3));
    stream.checksum(true);
    stream.compress(header.getCompressed());
    stream.async(header.getCompressed() && async);
    const qxHearthBase::Unrecorded unrecorded;  // before all that may have to go again
    const nesting::Silence silence;             // what was read is announced when it joins another scene
    const auto context = ioReadContextAlloc(stream);
    hpfReadInterface read(*context, *this, fileName ? fileName : "", m_drain);
    const auto registry = makePacketRegistry(&read);
    context->associateRegistry(registry.get());
    const AtWork atWork(&read.universe());
    // What doesn't fit into the memory has to go again, and that takes memory too. Until then nobody touches it.
    const std::unique_ptr<char[]> reserve(new (std::nothrow) char[size * (header.getCompressed() ? 10 : 5)]);
    if (!reserve) {
        m_status = hpfNoRoom;
        return nullptr;
    }

    context->readFile(&read);
    setStatusFromContext(context->getStatus());
    // The seal behind the last packet tells that no block is missing.
    if (isOk() && header.getChecksummed() && (stream.readChar() >= 0 || stream.getStatus() != ioStreamEnd))
        m_status = hpfCorrupted;
    dumpPacketUsage(*registry, context.get());
    VO_Universe* const universe = isOk() ? read.takeUniverse() : nullptr;
    if (!universe) {
        if (isOk()) m_status = hpfUnreadable;  // the packets end before the scene is complete
        return nullptr;
    }
    read.zq.deleteUnclaimed();  // first: records that go below take the kernel's objects with them
    context->keepUsedObjects();
    VO_setUniverseAuthor(universe, header.getAuthor());
    VO_setUniverseUsdUuid(universe, qxOS::Uuid(header.getIopUuid() ? header.getIopUuid() : ""));
    VO_setUniverseUsdFileName(universe, header.getIopFileName());
    return universe;
}
