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

/// Writes a BMP file, which everything can show. False when the disk refuses.
inline bool writePicture(const VoMesh& mesh, const char* fileName, int width = 1200, int height = 600) {
    // Where a point lies on the picture, and how near it is.
    const auto project = [](const float* p, double* out) {
        constexpr double kTurn = 0.5, kTilt = 0.25;
        const double x = p[0] * std::cos(kTurn) - p[1] * std::sin(kTurn);
        const double y = p[0] * std::sin(kTurn) + p[1] * std::cos(kTurn);
        out[0] = x;
        out[1] = p[2] * std::cos(kTilt) - y * std::sin(kTilt);
        out[2] = p[2] * std::sin(kTilt) + y * std::cos(kTilt);
    };
    const int count = mesh.numberOfVertices();
    std::vector<double> points(3 * count);
    double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
    for (int i = 0; i < count; ++i) {
        project(mesh.vertices() + 3 * i, &points[3 * i]);
        for (const int k : {0, 1}) {
            low[k] = std::min(low[k], points[3 * i + k]);
            high[k] = std::max(high[k], points[3 * i + k]);
        }
    }
    const double scale = 0.9 * std::min(width / (high[0] - low[0]), height / (high[1] - low[1]));
    for (int i = 0; i < count; ++i) {
        points[3 * i] = width / 2.0 + (points[3 * i] - (low[0] + high[0]) / 2) * scale;
        points[3 * i + 1] = height / 2.0 + (points[3 * i + 1] - (low[1] + high[1]) / 2) * scale;
    }

    std::vector<uint8_t> pixels(3ull * width * height, 255);
    std::vector<double> nearest(1ull * width * height, -HUGE_VAL);
    const float* normals = mesh.normals();
    for (int t = 0; t < mesh.numberOfTriangles(); ++t) {
        const int* corners = mesh.triangles() + 3 * t;
        const double *a = &points[3 * corners[0]], *b = &points[3 * corners[1]], *c = &points[3 * corners[2]];
        const double area = (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
        if (area == 0) continue;
        const auto range = [&](int k, int size, int& from, int& to) {
            from = std::max(0, static_cast<int>(std::min({a[k], b[k], c[k]})));
            to = std::min(size - 1, static_cast<int>(std::max({a[k], b[k], c[k]})) + 1);
        };
        int x0, x1, y0, y1;
        range(0, width, x0, x1);
        range(1, height, y0, y1);
        for (int y = y0; y <= y1; ++y)
            for (int x = x0; x <= x1; ++x) {
                const double v = ((x - a[0]) * (c[1] - a[1]) - (y - a[1]) * (c[0] - a[0])) / area;
                const double w = ((b[0] - a[0]) * (y - a[1]) - (b[1] - a[1]) * (x - a[0])) / area;
                const double u = 1 - v - w, depth = u * a[2] + v * b[2] + w * c[2];
                const size_t pixel = 1ull * y * width + x;
                if (u < 0 || v < 0 || w < 0 || depth <= nearest[pixel]) continue;
                nearest[pixel] = depth;
                double light = 0;
                constexpr double kLight[] = {0.3, 0.6, 0.74};
                for (int k = 0; k < 3; ++k)
                    light += kLight[k] * (u * normals[3 * corners[0] + k] + v * normals[3 * corners[1] + k] +
                                          w * normals[3 * corners[2] + k]);
                const double shade = 60 + 170 * std::abs(light);
                for (int k = 0; k < 3; ++k)
                    pixels[3 * pixel + k] = static_cast<uint8_t>(shade - 12 * (2 - k));
            }
    }

    const uint32_t size = static_cast<uint32_t>(pixels.size());
    const uint32_t header[] = {54 + size, 0, 54, 40, uint32_t(width), uint32_t(height), 1 | 24 << 16, 0, size,
                               0,         0, 0,  0};
    std::FILE* file = std::fopen(fileName, "wb");
    if (!file) return false;
    const bool done = std::fwrite("BM", 2, 1, file) == 1 &&
                      std::fwrite(header, sizeof header, 1, file) == 1 &&
                      std::fwrite(pixels.data(), pixels.size(), 1, file) == 1;
    return std::fclose(file) == 0 && done;
}
