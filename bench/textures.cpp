// Samples of textures, solid textures as images, and many images at once.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdio>
#include <random>
#include <vector>

#include "base/os/files.h"
#include "images/encode.h"
#include "images/sampled.h"
#include "meshes/polyset.h"
#include "render/textures/baking.h"
#include "render/textures/prepared.h"
#include "scene/edits.h"
#include "scene/shapes/polysets.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"
#include "system/pictures.h"
#include "universe/universe.h"

namespace {

// Times three uses of textures: samples of an image file beside a hand-written read of the same
// pixels, the baking of a solid texture onto a plate, and the opening of many image files. The
// pixels and the places to sample come from fixed seeds, so runs are alike and both readers visit
// the same places in the same order. Temporary files are written before the timed loops and
// removed after them.
constexpr int kSide = 1024, kPlaces = 4096;

std::vector<unsigned char> paintedPixels(int side) {
    // Four bytes a pixel, also for a caller that encodes three channels and so reads just the
    // first part.
    std::vector<unsigned char> pixels(size_t{4} * size_t(side) * size_t(side));
    std::mt19937 random(1);
    for (unsigned char& byte : pixels) byte = static_cast<unsigned char>(random());
    return pixels;
}
// Pairs in one row: place i has its two coordinates at 2 * i and 2 * i + 1. Made on first use,
// then shared.
const std::vector<float>& places() {
    static const std::vector<float> all = [] {
        std::vector<float> numbers(2 * kPlaces);
        std::mt19937 random(2);
        for (float& number : numbers) number = std::uniform_real_distribution<float>(0, 1)(random);
        return numbers;
    }();
    return all;
}

void sampleFile(benchmark::State& state, bool isTurned) {
    const std::string path = qxOS::CreateTemporaryFileName();
    // The image has to be on disk and the texture fully set up before AR_prepare is called.
    saveWhole(path, encodeImage(ImageFormat::Tiff, paintedPixels(kSide).data(), kSide, kSide, 4));
    const AR_OwnedTexture texture(Ir_CreateTexture("file"));
    texture->data.as<AR_FileTexture>()->image = path;
    texture->blurMultiplier = 1;
    if (isTurned) texture->rotate = 30, texture->uRepeat = 2, texture->mirror = true;
    const auto prepared = AR_prepare(*texture.get());
    const AR_Spot spot;
    for (auto _ : state)
        for (int i = 0; i < kPlaces; ++i)
            benchmark::DoNotOptimize(
                prepared->at(places()[size_t(2 * i)], places()[size_t(2 * i + 1)], 0.0033F, 0.0033F, spot));
    state.SetItemsProcessed(state.iterations() * kPlaces);
    std::remove(path.c_str());
}
// Mixes the four pixels around a place by their distance from it, straight from memory. This is
// the floor against which the samples of a texture are seen.
void readBare(benchmark::State& state) {
    const std::vector<unsigned char> pixels = paintedPixels(kSide);
    constexpr int side = kSide;
    for (auto _ : state)
        for (int i = 0; i < kPlaces; ++i) {
            // Scaled by 1,022, not 1,024, since the mix also reads the next column and the next
            // row. Even a coordinate of 1 gives column 1,022, whose neighbour 1,023 is the last
            // one.
            const float x = places()[size_t(2 * i)] * float(side - 2),
                        y = places()[size_t(2 * i + 1)] * float(side - 2);
            const int column = int(x), row = int(y);
            const float right = x - float(column), up = y - float(row);
            // Column 3 of row 2 starts at byte 4 * (2 * 1024 + 3) = 8204, and the pixel in the
            // next row lies 4,096 bytes further.
            const unsigned char* first = pixels.data() + 4 * (row * side + column);
            const unsigned char* second = first + 4 * side;
            std::array<float, 4> color;
            for (int c = 0; c < 4; ++c)
                color[size_t(c)] = (1 - up) * ((1 - right) * first[c] + right * first[c + 4]) +
                                   up * ((1 - right) * second[c] + right * second[c + 4]);
            benchmark::DoNotOptimize(color);
        }
    state.SetItemsProcessed(state.iterations() * kPlaces);
}
BENCHMARK_CAPTURE(sampleFile, plain, false)->Name("blurred sample of an image");
BENCHMARK(readBare)->Name("blurred sample of an image | bare read");
BENCHMARK_CAPTURE(sampleFile, turned, true)->Name("the same, turned and mirrored");
BENCHMARK(readBare)->Name("the same, turned and mirrored | bare read");

/// A plate of so many triangles gets an image of 1,024 pixels each way.
void bake(benchmark::State& state) {
    // Remembered so that the program is back in its former universe when the benchmark is done.
    VO_Universe* before = VO_getUniverse();
    VO_Universe* universe = VO_createUniverse_nostage();
    // Two triangles to a quad: 1,000 triangles give a side of 22, so 484 quads or 968 triangles.
    const int side = int(std::sqrt(double(state.range(0)) / 2));
    auto* plate = new PS_Polyset;
    for (int i = 0; i <= side; ++i)
        for (int j = 0; j <= side; ++j) {
            const double u = double(i) / side, v = double(j) / side;
            PS_Polyset::Vertex* vertex = plate->getVertexPtr(plate->newVertex(u, v, 0.1 * std::sin(9 * u)));
            // The texture coordinates are the place in the grid, so the plate fills the unit
            // square once, without overlap.
            vertex->st[0] = float(u), vertex->st[1] = float(v);
        }
    for (int i = 0; i < side; ++i)
        for (int j = 0; j < side; ++j) {
            // Relies on vertices being numbered in the order they were made, with j running
            // fastest. For side 22, i = 1 and j = 2 the corners are 25, 48, 49 and 26.
            const int polygon = plate->newPolygon(), corner = i * (side + 1) + j;
            for (const int vertex : {corner, corner + side + 1, corner + side + 2, corner + 1})
                plate->appendVertex(polygon, vertex);
        }
    plate->hasST = true;
    Dag_node* node = DAG_new_polyset(plate);
    DAG_insert_below(VO_getWorld(), node);
    const std::string path = qxOS::CreateTemporaryFileName();
    Ir_get_default_shader();
    for (auto _ : state) {
        // Each pass bakes a shader of its own, so none starts from one that was baked before.
        // Making it is not timed.
        state.PauseTiming();
        AR_ShaderInfo* shader = Ir_new_shader(nullptr);
        Ir_new_shader_entry(shader);
        Ir_map_texture(shader->entry, "color", Ir_CreateTexture("Leather"));
        state.ResumeTiming();
        if (!AR_bake_solid_textures(shader, node, kSide, false, path.c_str()))
            state.SkipWithError("no image");
    }
    // The image is removed under the given path with the name of the mapped channel added.
    std::remove((path + "_color").c_str());
    VO_freeUniverse(&universe, false);
    VO_returnToUniverse(before);
}
BENCHMARK(bake)
    ->Name("solid texture becomes an image")
    ->Arg(1000)
    ->Arg(100000)
    ->Arg(1000000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

/// Each with a file of its own.
void openMany(benchmark::State& state) {
    const std::string base = qxOS::CreateTemporaryFileName();
    // Encoded once and written under many names, so the files differ in name but not in content.
    const std::string image = encodeImage(ImageFormat::Png, paintedPixels(16).data(), 16, 16, 3);
    std::vector<AR_OwnedTexture> textures;
    for (int i = 0; i < state.range(0); ++i) {
        textures.emplace_back(Ir_CreateTexture("file"));
        textures.back()->data.as<AR_FileTexture>()->image = base + std::to_string(i);
        saveWhole(base + std::to_string(i), image);
    }
    // Holds on to what was prepared until the function ends, so the timed loop does not include
    // letting go of images. It grows by one entry for each texture in a pass.
    std::vector<std::shared_ptr<const AR_PreparedTexture>> prepared;
    for (auto _ : state)
        for (const AR_OwnedTexture& texture : textures) prepared.push_back(AR_prepare(*texture.get()));
    state.SetItemsProcessed(state.iterations() * state.range(0));
    for (int i = 0; i < state.range(0); ++i) std::remove((base + std::to_string(i)).c_str());
}
// A single pass, in which each file is opened for the first time.
BENCHMARK(openMany)->Name("image of a texture is opened")->Arg(100)->Arg(10000)->Iterations(1);

}  // namespace
