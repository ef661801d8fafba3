// Pictures in scene files, beside one packet that holds the same bytes.
#include "display/canvases/canvas.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <random>

#include "base/os/files.h"
#include "files/native/packet_file.h"
#include "packets/packets.h"
#include "packets/registry.h"
#include "packets/streams.h"
#include "universe/universe.h"

namespace {

struct File {
    ~File() { std::filesystem::remove(path); }
    const std::string path = qxOS::CreateTemporaryFileName();
};

struct Pixels {
    std::vector<uint32_t> all;
    template <class Io>
    void fields(Io& io) {
        io(all);
    }
};

Pixels noise(int64_t side) {
    std::mt19937 random;
    Pixels pixels;
    pixels.all.resize(static_cast<size_t>(side * side));
    for (uint32_t& pixel : pixels.all) pixel = static_cast<uint32_t>(random());
    return pixels;
}

void storeAndRead(benchmark::State& state, const PaintPicture& picture) {
    VO_setUniverse(nullptr);
    VO_Universe* scene = VO_createUniverse_nostage();
    SID_create("picture", picture, {{}, {1, 0, 0}, {0, 1, 0}});
    const File file;
    for ([[maybe_unused]] auto _ : state) {
        hearthPacketFile out, in;
        if (!out.storeAllModel(file.path, true)) std::abort();
        VO_Universe* read = in.readSceneStream(file.path.c_str());
        if (!read) std::abort();
        VO_freeUniverse(&read, false);
    }
    VO_freeUniverse(&scene, false);
}

void pictureInScene(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    storeAndRead(state, PaintPicture(side, side, noise(side).all.data()));
}
void whitePaperInScene(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    storeAndRead(state, PaintPicture(side, side, PaintPixel{255, 255, 255, 255}));
}

void picturePacket(benchmark::State& state) {
    const Pixels pixels = noise(state.range(0));
    const File file;
    for ([[maybe_unused]] auto _ : state) {
        {
            ioBufferedStreamOutput stream;
            stream.openFile(file.path);
            stream.checksum(true);
            auto out = ioWriteContextAlloc(stream, 1);
            out->startFile();
            out->writeRecord("pixels", pixels);
            out->endFile();
            stream.close();
        }
        ioSimplePacketRegistry registry(true);
        registry.add("pixels", [](ioClientReadContext& client) { client.io.readRecord<Pixels>(); });
        ioBufferedStreamInput stream;
        stream.openFile(file.path);
        stream.checksum(true);
        auto in = ioReadContextAlloc(stream, &registry);
        in->readFile();
        if (!in->isGood()) std::abort();
    }
}

BENCHMARK(pictureInScene)->Arg(1000)->Arg(8000)->Unit(benchmark::kMillisecond);
BENCHMARK(picturePacket)->Arg(1000)->Arg(8000)->Unit(benchmark::kMillisecond);
BENCHMARK(whitePaperInScene)->Arg(8000)->Unit(benchmark::kMillisecond);

}  // namespace
