// Draws a mesh as a shaded picture, seen from the side and a little from the front and above.
#pragma once
#include <vorel/VoMesh.h>
#include <vorel/VoMeshExt.h>
#include <vorel/VoMeshNode.h>
#include <vorel/VoUniverse.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <limits>
#include <memory>
#include <vector>

/// All surfaces and shells that can be seen, as one mesh. It is a new node, the first one of the scene.
inline std::unique_ptr<VoMesh> meshOfScene() {
    VoMeshExt::optimizeForDraw();
    const std::unique_ptr<VoDagNode> newest(VoUniverse::firstDagNode());
    return std::unique_ptr<VoMesh>(newest->asMeshNodePtr()->mesh());
}

struct Picture {
    int width, height;
    std::vector<uint8_t> pixels = std::vector<uint8_t>(3ull * width * height, 255);       ///< white
    std::vector<double> nearest = std::vector<double>(1ull * width * height, -HUGE_VAL);  ///< what is drawn
};

/// Where the vertices lie on the picture, and how near they are. The whole mesh fits in.
inline std::vector<double> placesOnPicture(const VoMesh& mesh, const Picture& picture) {
    constexpr double kTurn = 0.5, kTilt = 0.25;
    std::vector<double> places;
    double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    for (int i = 0; i < mesh.numberOfVertices(); ++i) {
        const float* p = mesh.vertices() + 3 * i;
        const double x = p[0] * std::cos(kTurn) - p[1] * std::sin(kTurn);
        const double y = p[0] * std::sin(kTurn) + p[1] * std::cos(kTurn);
        const double place[] = {x, p[2] * std::cos(kTilt) - y * std::sin(kTilt),
                                p[2] * std::sin(kTilt) + y * std::cos(kTilt)};
        places.insert(places.end(), place, place + 3);
        for (const int k : {0, 1}) low[k] = std::min(low[k], place[k]), high[k] = std::max(high[k], place[k]);
    }
    const double size[] = {1. * picture.width, 1. * picture.height};
    const double scale = 0.9 * std::min(size[0] / (high[0] - low[0]), size[1] / (high[1] - low[1]));
    for (size_t i = 0; i < places.size(); i += 3)
        for (const int k : {0, 1})
            places[i + k] = size[k] / 2 + (places[i + k] - (low[k] + high[k]) / 2) * scale;
    return places;
}

struct Corner {
    const double* place;  ///< on the picture
    const float* normal;
};

inline void drawTriangle(const Corner& a, const Corner& b, const Corner& c, Picture& picture) {
    // Twice the area between two sides; above 0 when they turn to the left.
    const auto area = [](const double* from, const double* to, double x, double y) {
        return (to[0] - from[0]) * (y - from[1]) - (to[1] - from[1]) * (x - from[0]);
    };
    const double whole = area(a.place, b.place, c.place[0], c.place[1]);
    if (whole == 0) return;
    const auto [left, right] = std::minmax({a.place[0], b.place[0], c.place[0]});
    const auto [low, high] = std::minmax({a.place[1], b.place[1], c.place[1]});
    for (int y = std::max(0, int(low)); y <= std::min(picture.height - 1, int(high) + 1); ++y)
        for (int x = std::max(0, int(left)); x <= std::min(picture.width - 1, int(right) + 1); ++x) {
            const double w = area(a.place, b.place, x, y) / whole, v = area(c.place, a.place, x, y) / whole;
            const double u = 1 - v - w, depth = u * a.place[2] + v * b.place[2] + w * c.place[2];
            const size_t pixel = 1ull * y * picture.width + x;
            if (u < 0 || v < 0 || w < 0 || depth <= picture.nearest[pixel]) continue;
            picture.nearest[pixel] = depth;
            constexpr double kLight[] = {0.3, 0.6, 0.74};
            double light = 0;
            for (int k = 0; k < 3; ++k)
                light += kLight[k] * (u * a.normal[k] + v * b.normal[k] + w * c.normal[k]);
            for (int k = 0; k < 3; ++k)
                picture.pixels[3 * pixel + k] = uint8_t(60 + 170 * std::abs(light) - 12 * (2 - k));
        }
}

/// As a BMP file, which everything can show. False when the disk refuses.
inline bool save(const Picture& picture, const char* fileName) {
    const uint32_t size = uint32_t(picture.pixels.size()), width = picture.width, height = picture.height;
    const uint32_t header[] = {54 + size, 0, 54, 40, width, height, 1 | 24 << 16, 0, size, 0, 0, 0, 0};
    std::FILE* file = std::fopen(fileName, "wb");
    if (!file) return false;
    const bool done = std::fwrite("BM", 2, 1, file) == 1 &&
                      std::fwrite(header, sizeof header, 1, file) == 1 &&
                      std::fwrite(picture.pixels.data(), size, 1, file) == 1;
    return std::fclose(file) == 0 && done;
}

/// False when the disk refuses.
inline bool writePicture(const VoMesh& mesh, const char* fileName, int width = 1200, int height = 600) {
    Picture picture{width, height};
    const std::vector<double> places = placesOnPicture(mesh, picture);
    const auto corner = [&](int vertex) { return Corner{&places[3 * vertex], mesh.normals() + 3 * vertex}; };
    for (int t = 0; t < mesh.numberOfTriangles(); ++t) {
        const int* corners = mesh.triangles() + 3 * t;
        drawTriangle(corner(corners[0]), corner(corners[1]), corner(corners[2]), picture);
    }
    return save(picture, fileName);
}
