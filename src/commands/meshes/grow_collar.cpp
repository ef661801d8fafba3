/*
 * Grows a surface from a mesh border or from a curve on the mesh. The candidate lines become
 * polylines in the mesh's space, run picks one by point or by index, and two points cut it down to
 * the part between them. The surface is built in that space and moved to the world before it is
 * shown. A line counts as a ring where its first and last points are equal.
 */
#include "commands/meshes/grow_collar.h"

#include <algorithm>

#include "commands/meshes/mesh_input.h"
#include "commands/new_parameters.h"
#include "commands/registry.h"
#include "commands/surfaces/shapes_below.h"
#include "construction/points/points.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "meshes/mesh_cache.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/walks/walkers.h"

using qxLinear::Point;

namespace {

const CommandRow row(GrowCollar::kNumber, kReadsBranches, makeCommand<GrowCollar>);

using Line = std::vector<Point>;

std::vector<Line> bordersOf(const ReadMesh& input) {
    const qxGeom::CompactMesh joined = meshJoined(input.mesh(), input.places());
    std::vector<Line> borders;
    for (const std::vector<int32_t>& ring : qxGeom::meshBoundaries(joined)) {
        Line& line = borders.emplace_back();
        for (const int32_t vertex : ring) line.emplace_back(joined.vertices[vertex].data());
        // The repeated first point marks a ring; run compares front and back to see whether there
        // are two ways round.
        line.push_back(line.front());
    }
    return borders;
}

std::vector<Line> curvesBelow(const ReadMesh& input, const DagNodeInstance& node, double tolerance) {
    std::vector<Line> curves;
    // A curve that yields no points keeps its place in the list, so the numbers of the others
    // don't shift.
    for (const ZqOwned<zq_spline>& curve : MO_curves_below(node))
        curves.push_back(input.pointsOf(*curve, tolerance));
    return curves;
}

// Of equal distances the first wins, so on a ring it gives 0 and never the closing point, as
// partOf needs. The line mustn't be empty.
size_t nearestTo(const Line& line, const Point& point) {
    return std::ranges::min_element(line, {}, [&](const Point& each) { return distance2(each, point); }) -
           line.begin();
}

/// Its place nearest to the point becomes a corner of the line.
void addCorner(Line& line, const Point& point) {
    double least = HUGE_VAL;
    size_t behind = 0;
    Point corner;
    for (size_t i = 1; i < line.size(); ++i) {
        const qxLinear::Vector way = line[i] - line[i - 1];
        const double length2 = way.length2(),
                     share = length2 > 0 ? std::clamp(dot(point - line[i - 1], way) / length2, 0., 1.) : 0;
        const Point at = line[i - 1] + way * share;
        if (!(distance2(at, point) < least)) continue;
        least = distance2(at, point), corner = at;
        constexpr double kAtEnd = 1e-6;
        // 0 means that the place is a corner already, and nothing is inserted. With a share of 0.4
        // between points 2 and 3, behind is 3 and the corner goes between them.
        behind = share > kAtEnd && share < 1 - kAtEnd ? i : 0;
    }
    if (behind > 0) line.insert(line.begin() + ptrdiff_t(behind), corner);
}

double lengthOf(const Line& line) {
    double length = 0;
    for (size_t i = 1; i < line.size(); ++i) length += distance(line[i], line[i - 1]);
    return length;
}

/// Of a ring from one corner on to the other, past its start where it has to be.
Line partOf(const Line& line, size_t from, size_t to) {
    if (from <= to) return {line.begin() + from, line.begin() + to + 1};
    // On the ring A B C D A, from 3 to 1 gives D A B: the closing A is left out, as the start
    // brings it again.
    Line part(line.begin() + from, line.end() - 1);
    part.insert(part.end(), line.begin(), line.begin() + to + 1);
    return part;
}

}  // namespace

template class CommandOf<GrowCollar>;

int GrowCollar::validate() const {
    // Along a curve somebody has to say how far.
    if (curve && !takesWholeLine && ends.size() < 2) return -2;
    return CommandOf::validate();
}

bool GrowCollar::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    if (!curve || curve->value == node || !parameters.isReversed(false)) return false;
    int32_t number = 0;
    for (DagWalker below(curve->value); below.notAtEnd(); below.next()) {
        if (!DAG_get_zq_spline(below.current())) continue;
        // Only the curve that the collar grows from flips it; reversing another one of the group
        // gives false.
        if (number++ == index) return below.current() == node && (isFlipped = !isFlipped, true);
    }
    return false;
}

int GrowCollar::run() {
    const ReadMesh input = mesh.read();
    if (!input) return 1;
    const auto made = qxGeom::MeshCache::instance().getCharacteristics(input.mesh());
    if (!made->checkGoodTriangles() || !made->checkManifold() || !made->checkOriented()) return 2;

    const std::vector<Line> lines = curve ? curvesBelow(input, *curve, tolerances.lines) : bordersOf(input);
    std::vector<Point> points;
    for (const auto& end : ends) points.push_back((*end)->position() * input.toMesh());
    // A border's number changes with the mesh: points find it again.
    const auto away = [&](const Line& line) {
        return line.empty() ? HUGE_VAL : distance2(line[nearestTo(line, points[0])], points[0]);
    };
    // One point is enough to choose the line. Without points, a negative index gives the first
    // line, and one too large gives the end, which returns 1 below.
    const auto found = points.empty() ? lines.begin() + std::clamp<ptrdiff_t>(index, 0, lines.size())
                                      : std::ranges::min_element(lines, {}, away);
    if (found == lines.end() || found->size() < 2) return 1;
    index = int32_t(found - lines.begin());
    Line line = *found;
    if (points.size() >= 2 && !takesWholeLine) {
        // Both corners go in before either number is read, since the second insertion can shift
        // the first.
        addCorner(line, points[0]), addCorner(line, points[1]);
        const size_t first = nearestTo(line, points[0]), second = nearestTo(line, points[1]);
        if (first == second) return 1;
        if (line.front() == line.back()) {
            Line there = partOf(line, first, second), back = partOf(line, second, first);
            // The exchange clears the flag, so later runs keep this choice even if the lengths
            // change. With 7 there and 3 back, isFlipped becomes true; a tie leaves it false.
            if (std::exchange(decidesSide, false) && !curve) isFlipped = lengthOf(back) < lengthOf(there);
            line = isFlipped && !curve ? back : there;
        } else {
            line = partOf(line, std::min(first, second), std::max(first, second));
        }
    }
    if (curve && isFlipped) std::ranges::reverse(line);

    const auto inMesh = [&](double inWorld) {
        return MO_matrix_scale_length(input.toMesh(), inWorld, false);
    };
    // A copy, because the command's own length stays in world units; scaling the member would
    // shrink or grow it again with each run.
    CollarOptions options = *this;
    options.length = inMesh(length);
    ZqOwned<zq_surface> grown =
        MS_grow_collar(input.sorted(), input.places(), line, options, inMesh(tolerances.gap));
    if (!grown) return 1;
    MO_transform_zq_surface(input.toWorld(), grown.get());
    return show(collar, grown.release(), "collar") ? 0 : 1;
}
