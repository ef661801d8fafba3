// Packets written to memory, and read from there.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "base/os/memory.h"
#include "base/os/streams.h"
#include "packets/packets.h"
#include "packets/registry.h"
#include "packets/streams.h"

// `write` leaves the finished stream in `bytes` and `read` starts from there, so a test can alter
// the bytes in between. The packing isn't noted anywhere, so both calls have to be given the same
// one.
struct Packets {
    enum Packing { Plain, Checked, Compressed };

    void write(const std::function<void(ioWriteContext&)>& body, Packing packing = Plain) {
        qxOS::MemoryIOStream memory;
        ioBufferedStreamOutput stream;
        stream.openIOStream(memory);
        stream.checksum(packing == Checked);
        stream.compress(packing == Compressed);
        auto context = ioWriteContextAlloc(stream, 1);
        context->startFile();
        body(*context);
        context->endFile();
        stream.close();
        // Asked after closing, so that trouble with the last buffered bytes counts too.
        status = context->getStatus();
        bytes.clear();
        for (const auto& block : memory.takeBlocks()) bytes.append(block->getData(), block->getSize());
    }

    /// The context has to be kept as long as the objects are looked at.
    std::unique_ptr<ioReadContext> read(Packing packing = Plain) {
        memory = std::make_unique<qxOS::MemoryIOStream>();
        size_t done = 0;
        memory->write(bytes.data(), bytes.size(), done);
        // Writing has left the position at the end, where nothing could be read.
        memory->seek(0);
        stream.openIOStream(*memory);
        stream.checksum(packing == Checked);
        stream.compress(packing == Compressed);
        auto context = ioReadContextAlloc(stream, &registry);
        context->readFile();
        return context;
    }

    std::string bytes;
    int status = 0;  ///< of the write
    ioSimplePacketRegistry registry{true};
    // The context returned by `read` works on this memory and the stream below, so both are kept
    // here instead of in the function. A second `read` replaces the memory.
    std::unique_ptr<qxOS::MemoryIOStream> memory;
    ioBufferedStreamInput stream;
};
