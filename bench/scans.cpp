// A noisy scan of a ball's 120 degrees becomes a surface, beside Open CASCADE's fit, which takes points in rows only.
#include <benchmark/benchmark.h>

#include <GeomAPI_PointsToBSplineSurface.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <random>

#include "../tests/meshes/bodies.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/scans/scan_fit.h"

namespace {

using qxLinear::Point;

// Times the fitting of a degree 3 surface to noisy points on a ball of radius 50 about the origin.
// Both benchmarks get their points from scanned, but fit passes them on with triangles, while the
// rival needs them as a rectangular net. Each reports as "off" how far the surface's middle is
// from the true radius, so that speed can be weighed against accuracy.
constexpr double kNoise = 0.01, kTolerance = 0.002;

std::vector<Point> scanned(int side, std::vector<qxGeom::Triangle>* triangles = nullptr) {
    // A fixed seed, so that runs of the same size get the same noise.
    std::mt19937 random(3);
    std::normal_distribution<double> off(0, kNoise);
    const qxGeom::CompactMesh mesh = sheetMesh(side, side, [](double u, double v) {
        // Both angles go from -1 to 1 radian, about 115 degrees.
        const double a = 2 * u - 1, b = 2 * v - 1;
        return Point(50 * std::cos(b) * std::cos(a), 50 * std::cos(b) * std::sin(a), 50 * std::sin(b));
    });
    std::vector<Point> points;
    for (const qxGeom::Float3& each : mesh.vertices)
        points.push_back(Point(each.data()) + qxLinear::Vector(off(random), off(random), off(random)));
    // The points keep the order of the mesh's vertices, so the triangles' indices hold for them
    // too.
    if (triangles) *triangles = mesh.triangles;
    return points;
}

void fit(benchmark::State& state) {
    std::vector<qxGeom::Triangle> triangles;
    const std::vector<Point> points = scanned(int(std::sqrt(double(state.range(0)))), &triangles);
    double off = 0;
    for (auto _ : state) {
        const ScanSurface found = MS_surface_from_scan({points, triangles}, 3, 3, {.tolerance = kTolerance});
        Point middle;
        zq_eval2_0(0.5, 0.5, found.surface.get(), middle.data());
        off = std::abs(qxLinear::Vector(middle).length() - 50);
    }
    state.counters["off"] = off;
}
BENCHMARK(fit)
    ->Name("scan becomes a surface, points")
    ->Arg(22'500)
    ->Arg(250'000)
    ->Arg(1'000'000)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void fitByRival(benchmark::State& state) {
    // A sheet of 150 squares a side has 151 points a side, so 22,500 stands for 22,801 points.
    const int side = int(std::sqrt(double(state.range(0)))) + 1;
    const std::vector<Point> points = scanned(side - 1);
    TColgp_Array2OfPnt net(1, side, 1, side);
    for (int j = 0; j < side; ++j)
        for (int i = 0; i < side; ++i) {
            const Point& at = points[size_t(j) * side + i];
            // The net counts from 1 and the points from 0.
            net(i + 1, j + 1) = gp_Pnt(at[0], at[1], at[2]);
        }
    double off = 0;
    for (auto _ : state) {
        // The tolerance of 0.03 is three times the noise, so the surface need not follow each
        // stray point.
        const Handle(Geom_BSplineSurface) found =
            GeomAPI_PointsToBSplineSurface(net, 3, 3, GeomAbs_C2, 3 * kNoise).Surface();
        off = std::abs(found->Value(0.5, 0.5).XYZ().Modulus() - 50);
    }
    state.counters["off"] = off;
}
BENCHMARK(fitByRival)
    ->Name("scan becomes a surface, points | Open CASCADE")
    ->Arg(22'500)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
