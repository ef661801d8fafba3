// Pictures in scene files, beside a scene that carries the same bytes in one packet. Both are put onto the disk and checked.
#include "display/canvases/canvas.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <random>

#include "base/os/files.h"
#include "files/native/packet_file.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "universe/universe.h"

namespace {

// Times a round trip of a scene through a file: stored, read back into a second universe, and that
// one freed. The scene holds a picture of noise, a white picture, or a node that carries as many
// bytes as the noise in a single packet. The temporary file is removed when its owner goes out of
// scope, after the last iteration.
struct File {
    ~File() { std::filesystem::remove(path); }
    const std::string path = qxOS::CreateTemporaryFileName();
};

// The generator has its default seed, so the pictures and the bytes are the same noise in each
// run, and noise leaves compression next to nothing to save.
std::vector<uint32_t> noise(int64_t side) {
    std::mt19937 random;
    std::vector<uint32_t> pixels(static_cast<size_t>(side * side));
    for (uint32_t& pixel : pixels) pixel = static_cast<uint32_t>(random());
    return pixels;
}

// The scene is filled once, before the clock starts. A failure to store or read aborts the
// program, as it would otherwise pass for a very fast round.
template <class Fill>
void storeAndRead(benchmark::State& state, Fill fill) {
    VO_setUniverse(nullptr);
    VO_Universe* scene = VO_createUniverse_nostage();
    fill();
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

void showPicture(const PaintPicture& picture) {
    SID_create("picture", picture, {{}, {1, 0, 0}, {0, 1, 0}});
}
void pictureInScene(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    // The vector is a temporary that lives until showPicture has returned, so its pointer holds
    // while the picture is made.
    storeAndRead(state, [=] { showPicture(PaintPicture(side, side, noise(side).data())); });
}
// The other extreme from noise: each pixel is the same opaque white.
void whitePaperInScene(benchmark::State& state) {
    const int side = static_cast<int>(state.range(0));
    storeAndRead(state, [=] { showPicture(PaintPicture(side, side, PaintPixel{255, 255, 255, 255})); });
}
void bytesInScene(benchmark::State& state) {
    std::vector<uint32_t> pixels = noise(state.range(0));  // the node only knows where they are
    storeAndRead(state, [&] {
        Dag_node* const node = DAG_new_node("bytes");
        DAG_insert_beside(VO_getWorld(), node);
        // The size is in bytes and has to fit 32 bits: a side of 8,000 gives 256,000,000, and
        // 23,170 is the largest side that would still do.
        MO_set_item_int_hanger(ITEM_NODE, node, HL_BLIND_DATA, 1, static_cast<int32_t>(4 * pixels.size()),
                               pixels.data());
    });
}

BENCHMARK(pictureInScene)->Arg(1000)->Arg(8000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(bytesInScene)->Arg(1000)->Arg(8000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(whitePaperInScene)->Arg(8000)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
