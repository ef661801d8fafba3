// Packets to a file and back, beside a plain write and read of as many bytes from and to the same arrays.
#include "packets/packets.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <vector>

#include "base/os/files.h"
#include "packets/registry.h"
#include "packets/streams.h"

namespace {

// Times records of doubles on their way to a file and back as packets, with a plain file that
// moves the same arrays as the measure. Patches builds a chain of records once per benchmark, File
// holds a temporary path for as long, and writePackets and readPackets do the work between them.
// The read benchmarks write their file before the clock starts and read into the very records it
// was written from, so the arrays already have their size.
struct Patch {
    int degree = 3;
    std::vector<double> points;
    Patch* next = nullptr;

    // The order of the members here is the order in which readPackets takes them from the stream.
    template <class Io>
    void fields(Io& io) {
        io(degree, points, next);
    }
};

/// Packets of all sizes: most are small, most of the bytes are in large ones.
struct Patches {
    // The argument becomes a number of doubles, dealt out in a cycle of seven sizes. With 10
    // megabytes that is 1,250,000: one cycle takes 1,021,180, six small records 21,180 more, and
    // the fourteenth gets the 207,640 left.
    explicit Patches(int64_t megabytes) {
        size_t left = static_cast<size_t>(megabytes) * 1'000'000 / sizeof(double);
        for (size_t i = 0; left > 0; ++i) {
            const size_t sizes[] = {16, 100, 1'000, 16, 20'000, 48, 1'000'000};
            // Cutting the last record to what is left keeps the total exact and stops left from
            // wrapping below zero.
            const size_t size = std::min(left, sizes[i % std::size(sizes)]);
            all.emplace_back().points.assign(size, 0.1 * static_cast<double>(i));
            left -= size;
        }
        // Linked only once the vector has its final size: growing it moves the records, and
        // pointers taken earlier would dangle. For the same reason nothing may be added to it
        // later.
        for (size_t i = 1; i < all.size(); ++i) all[i - 1].next = &all[i];
    }
    std::vector<Patch> all;
};

struct File {
    ~File() { std::filesystem::remove(path); }
    std::string path = qxOS::CreateTemporaryFileName();
};

// The stream is set up as in readPackets, with compression and async both following the one flag.
// Success is asked for only after the stream is closed, and a failure ends the program instead of
// yielding a time.
void writePackets(const std::string& path, const std::vector<Patch>& patches, bool compressed = false) {
    ioBufferedStreamOutput stream;
    stream.openFile(path);
    stream.checksum(true);
    stream.compress(compressed);
    stream.async(compressed);
    auto context = ioWriteContextAlloc(stream, 1);
    context->startFile();
    for (const Patch& patch : patches) context->writeRecord("patch", patch);
    context->endFile();
    stream.close();
    if (!context->isGood()) std::abort();
}

/// Into the given records, as a plain read does; memory fresh from the system would cost both the same.
void readPackets(const std::string& path, std::vector<Patch>& patches, bool compressed = false) {
    ioSimplePacketRegistry registry(true);
    size_t next = 0;
    // The n-th packet fills the n-th record, so patches must have at least as many records as the
    // file.
    registry.add("patch", [&](ioClientReadContext& client) {
        Patch& patch = patches[next++];
        // The address is made known before the fields are read, since a next refers to a record
        // that comes later in the file.
        client.io.defineReference(&patch);
        patch.fields(client.io);
    });
    ioBufferedStreamInput stream;
    stream.openFile(path);
    stream.checksum(true);
    stream.compress(compressed);
    stream.async(compressed);
    auto context = ioReadContextAlloc(stream, &registry);
    context->readFile();
    // The records hold the right values before the read, so only the count shows that packets were
    // left out.
    if (!context->isGood() || next != patches.size()) std::abort();
}

void count(benchmark::State& state, const Patches& patches) {
    state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(patches.all.size()));
}

void packetsWrite(benchmark::State& state) {
    const Patches patches(state.range(0));
    const File file;
    for (auto _ : state) writePackets(file.path, patches.all);
    count(state, patches);
}

void plainWrite(benchmark::State& state) {
    const Patches patches(state.range(0));
    const File file;
    for (auto _ : state) {
        qxOS::File plain(file.path);
        size_t done = 0;
        (void)plain.open(qxOS::File::Write);
        // Only the arrays are moved, without degree, next or sizes.
        for (const Patch& patch : patches.all)
            (void)plain.write(patch.points.data(), patch.points.size() * sizeof(double), done);
    }
    count(state, patches);
}

void packetsRead(benchmark::State& state) {
    Patches patches(state.range(0));
    const File file;
    writePackets(file.path, patches.all);
    for (auto _ : state) readPackets(file.path, patches.all);
    count(state, patches);
}

void plainRead(benchmark::State& state) {
    Patches patches(state.range(0));
    const File file;
    // The packet file serves merely as enough bytes to read. The doubles that the plain read gets
    // from it mean nothing, and only their number is used afterwards.
    writePackets(file.path, patches.all);
    for (auto _ : state) {
        qxOS::File plain(file.path);
        size_t done = 0;
        (void)plain.open(qxOS::File::Read);
        for (Patch& patch : patches.all)
            (void)plain.read(patch.points.data(), patch.points.size() * sizeof(double), done);
    }
    count(state, patches);
}

void packetsCompressed(benchmark::State& state) {
    Patches patches(state.range(0));
    const File file;
    for (auto _ : state) {
        writePackets(file.path, patches.all, true);
        readPackets(file.path, patches.all, true);
    }
    count(state, patches);
}

void smallPackets(benchmark::State& state) {
    // The records have no points, so the time is that of the packets themselves.
    std::vector<Patch> patches(static_cast<size_t>(state.range(0)));
    for (size_t i = 1; i < patches.size(); ++i) patches[i - 1].next = &patches[i];
    const File file;
    for (auto _ : state) {
        writePackets(file.path, patches);
        readPackets(file.path, patches);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

// Real time, because waiting for the disk and work on other threads do not show in the CPU time of
// this one. The argument is in megabytes, but for smallPackets it is a number of records.
BENCHMARK(plainWrite)
    ->Name("write packets | plain file")
    ->Arg(10)
    ->Arg(100)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(packetsWrite)
    ->Name("write packets")
    ->Arg(10)
    ->Arg(100)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(plainRead)
    ->Name("read packets | plain file")
    ->Arg(10)
    ->Arg(100)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(packetsRead)
    ->Name("read packets")
    ->Arg(10)
    ->Arg(100)
    ->Arg(1000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(packetsCompressed)
    ->Name("write and read packets, compressed")
    ->Arg(100)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(smallPackets)
    ->Name("write and read small packets")
    ->Arg(10'000)
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
