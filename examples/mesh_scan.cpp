// How do I make a surface of scanned points? A ball of 20 cm was scanned at 40,000 places, in no order. Its mesh is closed, and as large as
// the ball.
#include <vorel/VoCloud.h>
#include <vorel/VoMesh.h>
#include <vorel/VoUniverse.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <vector>

#include "check.h"

int main() {
    check(VoUniverse::initialize(), "start");
    constexpr int kPoints = 40000;
    constexpr float kRadius = 20;
    std::vector<float> points;
    for (int i = 0; i < kPoints; ++i) {
        // Slices of equal height cut equal areas from a sphere, so one point per slice spreads
        // them evenly. The half keeps i = 0 off the pole, at 0.999975, and each point turns about
        // 137.5 degrees from the last.
        const double height = 1 - 2 * (i + 0.5) / kPoints, turn = i * std::numbers::pi * (3 - std::sqrt(5.));
        const double width = std::sqrt(1 - height * height);
        for (const double along : {width * std::cos(turn), width * std::sin(turn), height})
            points.push_back(kRadius * static_cast<float>(along));
    }

    VoCloud scan;
    check(scan.create(), "cloud");
    // The count is of points, not floats: the vector holds 120,000.
    check(scan.addPoints(-kRadius, -kRadius, -kRadius, kRadius, kRadius, kRadius, kPoints, points.data()),
          "points");
    VoMesh* made = nullptr;
    check(scan.tessellate(0, 0, 0, 0, made), "mesh");
    const std::unique_ptr<VoMesh> mesh(made);

    double volume = 0;
    const float* const places = mesh->vertices();
    const int* const corners = mesh->triangles();
    for (int i = 0; i < mesh->numberOfTriangles(); ++i) {
        const float* p[3];
        for (int k = 0; k < 3; ++k) p[k] = places + 3 * corners[3 * i + k];
        for (int k = 0; k < 3; ++k) {
            const int l = (k + 1) % 3, m = (k + 2) % 3;
            // Signed volume of the tetrahedron between the origin and this triangle. Over a closed
            // mesh with corners in consistent order, whatever lies outside cancels. The factor 1.
            // makes the products double.
            volume += p[0][k] * (1. * p[1][l] * p[2][m] - 1. * p[1][m] * p[2][l]) / 6;
        }
    }
    std::printf("%d triangles, %.0f cm3\n", mesh->numberOfTriangles(), volume);
    const double whole = 4 * std::numbers::pi / 3 * std::pow(kRadius, 3);
    // The ball has about 33,510 cm3, so 335 may be missing or extra. Triangles facing inwards give
    // a negative sum, and fail too.
    return std::abs(volume / whole - 1) < 0.01 ? 0 : 1;
}
