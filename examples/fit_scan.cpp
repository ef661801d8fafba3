// How do I lay a smooth surface through scanned points that come in no order? A bonnet of 100 by 60 cm was scanned at 30,000 places. Their
// mesh tells how high it is at each crossing of a net, and examples/fit_points.cpp how a surface goes through rows of points.
#include <vorel/VoCloud.h>
#include <vorel/VoMesh.h>
#include <vorel/VoSurface.h>
#include <vorel/VoSurfaceExt.h>
#include <vorel/VoSurfaceNode.h>
#include <vorel/VoUniverse.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "check.h"
#include "picture.h"

// Simulates a scan of a known height function, meshes the noisy points and samples the mesh on a
// regular net. The net's corners become a surface of degree 1, which is rebuilt as a cubic one and
// measured against the function without noise. The arrays `along` and `across` serve both as
// sampling places and as knots, which ties u and v to x and y.
constexpr int kAlong = 41, kAcross = 25;
constexpr double kLength = 100, kWidth = 60, kEdge = 2;  ///< the net stays so far inside the scan

static double bonnet(double x, double y) {
    return 8 * std::sin(x / 40) * std::cos((y - 30) / 50);
}

/// How high the mesh is at each crossing, seen from above.
static std::vector<double> heights(const VoMesh& mesh, const double* along, const double* across) {
    // NAN marks a crossing that no triangle covers; main stops when one is left.
    std::vector<double> found(kAlong * kAcross, NAN);
    for (int t = 0; t < mesh.numberOfTriangles(); ++t) {
        const float* p[3];
        for (int k = 0; k < 3; ++k) p[k] = mesh.vertices() + 3 * mesh.triangles()[3 * t + k];
        const auto [left, right] = std::minmax({p[0][0], p[1][0], p[2][0]});
        const auto [low, high] = std::minmax({p[0][1], p[1][1], p[2][1]});
        // Twice the signed area of the triangle a, b, (x, y), seen from above.
        const auto area = [](const float* a, const float* b, double x, double y) {
            return (b[0] - a[0]) * (y - a[1]) - (b[1] - a[1]) * (x - a[0]);
        };
        const double whole = area(p[0], p[1], p[2][0], p[2][1]);
        // A triangle without area in this view would cause a division by zero below.
        if (whole == 0) continue;
        // Visits only the crossings in the triangle's bounding box, so both arrays must ascend.
        // Net lines along x lie at 2, 4.4, 6.8 and so on: a triangle from 5 to 7 starts at i = 2
        // and ends there.
        for (auto i = std::lower_bound(along, along + kAlong, left) - along; i < kAlong && along[i] <= right;
             ++i)
            for (auto j = std::lower_bound(across, across + kAcross, low) - across;
                 j < kAcross && across[j] <= high; ++j) {
                // Dividing by `whole` cancels the sign, so the triangle may turn either way. b and
                // c are the weights of the second and third corner, and the first gets the rest.
                const double c = area(p[0], p[1], along[i], across[j]) / whole;
                const double b = area(p[2], p[0], along[i], across[j]) / whole;
                // The limits count as inside, so a crossing on a shared edge isn't lost; the later
                // triangle just overwrites the height.
                if (b >= 0 && c >= 0 && b + c <= 1)
                    found[i * kAcross + j] = (1 - b - c) * p[0][2] + b * p[1][2] + c * p[2][2];
            }
    }
    return found;
}

int main() {
    check(VoUniverse::initialize(), "start");
    // The fixed seed gives the same points on each run.
    std::mt19937 random(7);
    const auto between = [&](double from, double to) {
        return std::uniform_real_distribution<double>(from, to)(random);
    };
    std::vector<float> points;
    for (int i = 0; i < 30000; ++i) {
        const double x = between(0, kLength), y = between(0, kWidth);
        for (const double place : {x, y, bonnet(x, y) + between(-0.005, 0.005)})
            points.push_back(static_cast<float>(place));
    }
    VoCloud scan;
    check(scan.create(), "cloud");
    check(scan.addPoints(0, 0, -20, kLength, kWidth, 20, static_cast<int>(points.size() / 3), points.data()),
          "points");
    VoMesh* made = nullptr;
    check(scan.tessellate(0, 0, 0, 0, made), "mesh");
    const std::unique_ptr<VoMesh> mesh(made);

    double along[kAlong], across[kAcross], corners[kAlong * kAcross][4];
    for (int i = 0; i < kAlong; ++i) along[i] = std::lerp(kEdge, kLength - kEdge, 1. * i / (kAlong - 1));
    for (int j = 0; j < kAcross; ++j) across[j] = std::lerp(kEdge, kWidth - kEdge, 1. * j / (kAcross - 1));
    const std::vector<double> high = heights(*mesh, along, across);
    for (int i = 0; i < kAlong * kAcross; ++i) {
        if (std::isnan(high[i])) check(kFailure, "the scan has a hole");
        // v runs faster here, as in `heights`: i = 30 is along[1] and across[5].
        const double corner[] = {along[i / kAcross], across[i % kAcross], high[i], 1};
        std::copy_n(corner, 4, corners[i]);
    }
    VoSurface surface;
    check(surface.create(1, 1, kOpen, kOpen, kAlong, kAcross, along, across, kAlong, kAcross, corners),
          "corners");
    check(VoSurfaceExt::rebuildNonRational(&surface, 3, 3, 0.02, 4, 3), "fit");
    VoSurfaceNode node;
    check(node.create(&surface), "node");
    check(mesh->deleteObject(), "delete the mesh");

    double worst = 0, on[3];
    for (double u = kEdge; u <= kLength - kEdge; u += 1)
        for (double v = kEdge; v <= kWidth - kEdge; v += 1) {
            check(surface.eval(u, v, false, on, nullptr, nullptr, nullptr), "place");
            // Compares at the x and y that came back, so u and v needn't match them exactly.
            worst = std::max(worst, std::abs(on[2] - bonnet(on[0], on[1])));
        }
    std::printf("%d by %d control vertices, off by %.4f cm at most\n", surface.uNumberOfCVs(),
                surface.vNumberOfCVs(), worst);
    return writePicture(*meshOfScene(), "fit_scan.bmp") && worst < 0.02 ? 0 : 1;
}
