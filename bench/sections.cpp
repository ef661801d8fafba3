// A plane through a shell of 2,000 faces with a hole each, beside Open CASCADE's through the same surfaces without holes. Both
// use all cores. One plane meets every face, the other ten. Then a thousand planes in a row.
#include <benchmark/benchmark.h>

#include <GeomAPI_IntSS.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Plane.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <cmath>

#include "../tests/nurbs/face_fixtures.h"
#include "base/os/tasks.h"
#include "construction/cross_sections.h"
#include "construction/section_cutting.h"
#include "geometry/meshes/meshes.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "universe/universe.h"

namespace {

// Times cuts of one wavy shell by one plane and by a thousand, cuts of a triangle mesh by a
// hundred, and Open CASCADE on surfaces with the same control points as the shell's. place()
// supplies those points to both sides and planeOf() and placeOfPlane() the planes, so the two work
// on the same shapes. The scene benchmarks create a universe first, since the builders insert into
// its world, and let go of what refers to the node before they free it. The number of curves is
// reported beside the time, to show that the cuts found something.
constexpr int kColumns = 200, kRows = 10, kPoints = 8;
constexpr double kSize = 100, kTolerance = 0.001;

/// Waves that pass z = 0 in every face.
double place(int column, int row, int i, int j, int axis) {
    // The last point of a panel has the x of the next one's first: column 2 with i = 7 gives 100 *
    // (2 + 7 / 7) = 300, as does column 3 with i = 0. Dividing by 7.0 keeps the fraction.
    const double x = kSize * (column + i / (kPoints - 1.0)), y = kSize * (row + j / (kPoints - 1.0));
    return axis == 0 ? x : axis == 1 ? y : 8 * std::sin(0.05 * x + 0.3 * column) + 4 * std::sin(0.07 * y);
}

// The flat surface supplies only the knots; its control points are all overwritten. One loop runs
// round the whole parameter square, the other is the hole in its middle. The end of u serves for v
// too, so both directions must have the same range.
Face panel(int column, int row) {
    const Surface surface = makePlane(kPoints, kPoints - 3);
    for (int i = 0; i < kPoints; ++i)
        for (int j = 0; j < kPoints; ++j)
            for (int axis = 0; axis < 3; ++axis) surface->cv(i, j)[axis] = place(column, row, i, j, axis);
    const double end = surface->u.end();
    return makeFace(surface.get(), {makeLoop({{0, 0}, {end, 0}, {end, end}, {0, end}}),
                                    makeCircle(end / 2, end / 2, end / 5)});
}

// The level plane at z = 0.1 goes through the waves of every face. The upright one stands at x =
// 2040, inside column 20, which reaches from 2000 to 2100, and so meets one face in each of the
// ten rows.
qxLinear::Plane planeOf(bool meetsAll) {
    if (meetsAll) return {{0, 0, 0.1}, qxLinear::Normal(0, 0, 1)};
    return {{kSize * 20.4, 0, 0}, qxLinear::Normal(1, 0, 0)};
}

// Needs a current universe, as the node goes below its world. Each face is released into the ring,
// and the shell is made from the whole ring.
Dag_node* makeShell() {
    zq_face* faces = nullptr;
    for (int column = 0; column < kColumns; ++column)
        for (int row = 0; row < kRows; ++row) zq_join_ring(faces, panel(column, row).release());
    Dag_node* node = DAG_new_shell_node(zq_sh_face(faces));
    DAG_insert_below(VO_getWorld(), node);
    return node;
}

void section(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    Dag_node* node = makeShell();
    {
        // The block ends the life of the object and its node instance before the universe is
        // freed.
        XSectionObject object{DagNodeInstance(node)};
        XSection& cut = object.findOrAdd(planeOf(state.range(0) == kColumns * kRows));
        for (auto _ : state) {
            // Without this a later round could find the curves of the one before and have nothing
            // to compute.
            cut.dropCurves();
            cut.computeSections(kTolerance);
        }
        state.counters["curves"] = static_cast<double>(cut.computeSections().size());
    }
    VO_freeUniverse(&universe, false);
}
// Real time counts, because the processor time of the calling thread would leave out the work of
// the others.
BENCHMARK(section)
    ->Name("section, faces met")
    ->Arg(10)
    ->Arg(kColumns* kRows)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

constexpr int kPlanes = 1000;
// Spreads the planes evenly over the shell's width of 20,000: the first at x = 10, then every 20
// up to 19,990. The half step keeps them off the borders between columns, so that x / kSize names
// one column clearly.
double placeOfPlane(int i) {
    return kSize * kColumns * (i + 0.5) / kPlanes;
}

void manySections(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    {
        const DagNodeInstance node(makeShell());
        std::vector<qxLinear::Plane> planes;
        for (int i = 0; i < kPlanes; ++i)
            planes.push_back({{placeOfPlane(i), 0, 0}, qxLinear::Normal(1, 0, 0)});
        size_t curves = 0;
        for (auto _ : state) {
            // Starts again in each round, so that the counter shows the curves of one round and
            // not their sum.
            curves = 0;
            for (const NodeSection& each : MO_cut_with_planes(node, planes, kTolerance))
                curves += each.curves.size();
        }
        state.counters["curves"] = double(curves);
    }
    VO_freeUniverse(&universe, false);
}
BENCHMARK(manySections)->Name("1000 sections")->UseRealTime()->Unit(benchmark::kMillisecond);

/// Hills of a million triangles, 1,000 wide.
Dag_node* makeHills() {
    // 708 points a side make 707 * 707 * 2 = 999,698 triangles.
    constexpr int kSide = 708;
    qxGeom::CompactMesh mesh;
    for (int j = 0; j < kSide; ++j)
        for (int i = 0; i < kSide; ++i)
            mesh.vertices.push_back({float(i * 1000. / kSide), float(j * 1000. / kSide),
                                     float(20 * std::sin(0.05 * i) * std::cos(0.03 * j))});
    for (int j = 0; j + 1 < kSide; ++j)
        for (int i = 0; i + 1 < kSide; ++i) {
            // Points lie row by row, so the one above is kSide further on. The first cell gives 0,
            // 1, 708 and 1, 709, 708: both triangles turn the same way and share the diagonal from
            // 1 to 708.
            const int at = j * kSide + i;
            mesh.triangles.push_back({at, at + 1, at + kSide});
            mesh.triangles.push_back({at + 1, at + kSide + 1, at + kSide});
        }
    Dag_node* node = DAG_new_mesh(MO_meshCreate(std::move(mesh)), "hills");
    DAG_insert_below(VO_getWorld(), node);
    return node;
}

void manyMeshSections(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    {
        const DagNodeInstance node(makeHills());
        std::vector<qxLinear::Plane> planes;
        // The slanted normal moves a plane 100 to the left over 1,000 in y, so it crosses the
        // columns of points instead of running along them.
        for (int i = 0; i < 100; ++i) planes.push_back({{10. * i + 5, 0, 0}, qxLinear::Normal(1, 0.1, 0)});
        size_t curves = 0;
        // Adds to the count, so one call with all planes and a hundred calls with one each end in
        // comparable totals.
        const auto cut = [&](std::span<const qxLinear::Plane> some) {
            for (const NodeSection& each : MO_cut_with_planes(node, some, kTolerance))
                curves += each.curves.size();
        };
        for (auto _ : state) {
            curves = 0;
            // Argument 1 hands over all planes in one call, 0 one plane at a time; the difference
            // is what cutting them together saves.
            if (state.range(0))
                cut(planes);
            else
                for (const qxLinear::Plane& plane : planes) cut({&plane, 1});
        }
        state.counters["curves"] = double(curves);
    }
    VO_freeUniverse(&universe, false);
}
BENCHMARK(manyMeshSections)
    ->Name("100 sections of a mesh, together")
    ->Arg(0)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

Handle(Geom_BSplineSurface) panelOfRival(int column, int row) {
    TColStd_Array1OfReal knots(1, kPoints - 2);
    TColStd_Array1OfInteger times(1, kPoints - 2);
    // A cubic with 8 points needs 8 + 3 + 1 = 12 knots: the first and last of the six values count
    // four times, the four between them once. The arrays start at 1, as their bounds say.
    for (int i = 1; i <= kPoints - 2; ++i) knots(i) = i, times(i) = i == 1 || i == kPoints - 2 ? 4 : 1;
    TColgp_Array2OfPnt points(1, kPoints, 1, kPoints);
    for (int i = 0; i < kPoints; ++i)
        for (int j = 0; j < kPoints; ++j)
            points(i + 1, j + 1) =
                gp_Pnt(place(column, row, i, j, 0), place(column, row, i, j, 1), place(column, row, i, j, 2));
    return new Geom_BSplineSurface(points, knots, knots, times, times, 3, 3);
}

void sectionRival(benchmark::State& state) {
    std::vector<Handle(Geom_BSplineSurface)> surfaces;
    // For the ten faces only column 20 is built, where the plane stands, so the rival spends no
    // time on surfaces that it would miss.
    for (int column = 0; column < kColumns; ++column)
        for (int row = 0; row < kRows; ++row)
            if (state.range(0) != kRows || column == 20) surfaces.push_back(panelOfRival(column, row));
    const qxLinear::Plane cut = planeOf(state.range(0) == kColumns * kRows);
    const qxLinear::Point& at = cut.point();
    const qxLinear::Normal& normal = cut.normal();
    const Handle(Geom_Plane) plane =
        new Geom_Plane(gp_Pnt(at[0], at[1], at[2]), gp_Dir(normal[0], normal[1], normal[2]));
    std::vector<int> curves(surfaces.size());
    for (auto _ : state)
        qxUtil::parallelFor(surfaces.size(), 1, [&](size_t i) {
            // Each task writes to its own element, so no lock is needed; the sum is taken after
            // the loop.
            curves[i] = GeomAPI_IntSS(surfaces[i], plane, kTolerance).NbLines();
        });
    int count = 0;
    for (const int each : curves) count += each;
    state.counters["curves"] = count;
}
BENCHMARK(sectionRival)
    ->Name("section, faces met | Open CASCADE")
    ->Arg(10)
    ->Arg(kColumns* kRows)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void manySectionsRival(benchmark::State& state) {
    std::vector<Handle(Geom_BSplineSurface)> surfaces;
    for (int column = 0; column < kColumns; ++column)
        for (int row = 0; row < kRows; ++row) surfaces.push_back(panelOfRival(column, row));
    std::vector<int> curves(kPlanes * kRows);
    for (auto _ : state)
        qxUtil::parallelFor(curves.size(), 1, [&](size_t i) {  // only those that can meet
            // One index holds plane and row: i = 57 is plane 5 at x = 110 and row 7, which gives
            // column 1 and surface 1 * 10 + 7 = 17. This relies on the surfaces being stored
            // column by column.
            const double x = placeOfPlane(int(i) / kRows);
            const Handle(Geom_Plane) plane = new Geom_Plane(gp_Pnt(x, 0, 0), gp_Dir(1, 0, 0));
            const int column = int(x / kSize), row = int(i) % kRows;
            curves[i] = GeomAPI_IntSS(surfaces[column * kRows + row], plane, kTolerance).NbLines();
        });
    int count = 0;
    for (const int each : curves) count += each;
    state.counters["curves"] = count;
}
BENCHMARK(manySectionsRival)
    ->Name("1000 sections | Open CASCADE")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
