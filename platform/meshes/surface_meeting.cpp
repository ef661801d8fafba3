/*
 * Finds the lines where a mesh and a NURBS surface meet by meeting two meshes first and correcting
 * each point afterwards. The surface is drawn as a mesh, and `meetAllAlong` meets both in the
 * given mesh's space, trying wider borders where a chain may have broken off. A point's parameters
 * start from the corners of its drawn triangle, then `Settler` moves it until mesh and surface
 * agree. Points that fail or fall behind are dropped before a chain is returned.
 */
#include "meshes/surface_meeting.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <tuple>

#include "base/os/tasks.h"
#include "base/progress.h"
#include "meshes/places.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/triangles/tessellate.h"

namespace qxGeom {

namespace {

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

/// The surface as a mesh about a point of its own, and the parameters of each triangle's corners.
struct Drawn {
    CompactMesh mesh;
    // Entry i belongs to `mesh.triangles[i]`, corner by corner. Both must grow together, since
    // `meetSurface` looks parameters up by triangle number.
    std::vector<std::array<std::array<double, 2>, 3>> parameters;
    Point origin;
};
Drawn draw(const zq_ob& surface, double tolerance) {
    nurbs::MeshLimits limits;
    limits.chord = tolerance;
    const nurbs::Tessellation found = tessellate(&surface, limits);
    Drawn drawn;
    for (const nurbs::FaceMesh& face : found.faces) {
        if (face.vertices.empty()) continue;
        if (drawn.mesh.vertices.empty()) drawn.origin = Point(face.vertices[0].point);
        const int32_t first = int32_t(drawn.mesh.vertices.size());
        for (const nurbs::MeshVertex& vertex : face.vertices) {
            const Vector at = Point(vertex.point) - drawn.origin;
            drawn.mesh.vertices.push_back({float(at[0]), float(at[1]), float(at[2])});
        }
        for (const auto& [a, b, c] : face.triangles) {
            drawn.mesh.triangles.push_back({first + a, first + b, first + c});
            const auto uv = [&](int corner) {
                const double* at = face.vertices[corner].uv;
                return std::array{at[0], at[1]};
            };
            drawn.parameters.push_back({uv(a), uv(b), uv(c)});
        }
    }
    return drawn;
}

/// With open borders that reach out a little, each along its surface.
CompactMesh withWiderBorders(CompactMesh mesh, double by) {
    // Vertices that share a number in `first` add up their ways in one entry and move alike, so
    // widening opens no gap between them.
    const MeshPlaces places(mesh);
    std::vector<Vector> ways(mesh.vertices.size());
    for (size_t i = 0; i < mesh.triangles.size(); ++i) {
        const Triangle& t = mesh.triangles[i];
        const auto corner = [&](int k) { return Point(mesh.vertices[t[k % 3]].data()); };
        const Vector normal = cross(corner(1) - corner(0), corner(2) - corner(0));
        for (int k = 0; k < 3; ++k) {
            if (places.across[i][k] >= 0) continue;
            // Points away from the triangle: corners (0,0,0), (1,0,0), (0,1,0) have the normal
            // (0,0,1), and side 0 gives (0,-1,0). As a unit vector it counts alike for long and
            // short sides.
            Vector out = cross(corner(k + 1) - corner(k), normal);
            if (!out.normalize()) continue;
            for (const int end : {k, (k + 1) % 3}) ways[places.first[t[end]]] += out;
        }
    }
    // Off the borders the sum is zero, can't be normalized, and the vertex stays. Where two sides
    // meet at a right angle, each moves out by about 0.71 of `by` there.
    for (size_t i = 0; i < ways.size(); ++i)
        if (Vector way = ways[places.first[i]]; way.normalize())
            for (int k = 0; k < 3; ++k) mesh.vertices[i][k] += float(by * way[k]);
    return mesh;
}

/// All of it, to the side that it faces.
CompactMesh lifted(CompactMesh mesh, double by) {
    const MeshPlaces places(mesh);
    for (size_t i = 0; i < mesh.vertices.size(); ++i)
        for (int k = 0; k < 3; ++k) mesh.vertices[i][k] += float(by * places.outward[places.first[i]][k]);
    return mesh;
}

/// Whether a chain ends where a border of one mesh hardly leaves the other.
bool endsOnGrazingBorder(const MeshChain& chain, const CompactMesh& first, const CompactMesh& second,
                         const AffineMatrix& toFirst, bool isOfFirst) {
    const auto grazes = [&](const MeshChain::Point& end) {
        if (end.isOnSideOfFirst != isOfFirst) return false;
        std::array<Point, 3> ofFirst, ofSecond;
        for (int k = 0; k < 3; ++k) {
            ofFirst[k] = Point(first.vertices[first.triangles[end.first.triangle][k]].data());
            ofSecond[k] = Point(second.vertices[second.triangles[end.second.triangle][k]].data()) * toFirst;
        }
        const auto& [its, other] = isOfFirst ? std::tie(ofFirst, ofSecond) : std::tie(ofSecond, ofFirst);
        const double* const weights = isOfFirst ? end.first.weights : end.second.weights;
        // The side lies opposite the corner of least weight: with 0.3, 0, 0.7 that is corner 1,
        // and the side runs from corner 2 to corner 0.
        const auto far = std::min_element(weights, weights + 3) - weights;
        const Vector normal = cross(other[1] - other[0], other[2] - other[0]),
                     side = its[(far + 2) % 3] - its[(far + 1) % 3];
        constexpr double kHardly = 1e-3;
        // Compares the sine of the angle between side and plane, so less than about 0.06 degrees
        // is grazing. A triangle without area gives 0 < 0, which is false.
        return std::abs(dot(normal, side)) < kHardly * normal.length() * side.length();
    };
    return !chain.isClosed && (grazes(chain.points.front()) || grazes(chain.points.back()));
}

/// Where one ends on the other, rounding has its border now on this side of that, now on the other one: then borders reach out by the
/// tolerance.
std::vector<MeshChain> meetAllAlong(const SortedMesh& first, const SortedMesh& second,
                                    const AffineMatrix& toFirst, double tolerance,
                                    qxUtil::Progress& progress) {
    constexpr double kFirst = 0.5;  // mostly that is all
    qxUtil::Progress part;
    progress.subPhase(kFirst, part);
    std::vector<MeshChain> all = meetMeshes(first, second, toFirst, 0, &part);
    // It may lie on a flat side, or one may end on the other.
    if (all.empty()) all = meetMeshesEitherWay(first, second, toFirst, tolerance, &progress);
    if (progress.cancelled()) return {};
    // `reach` counts in the first mesh's space and is divided by the mean scale for the second's:
    // if the matrix doubles lengths, the determinant is 8, its cube root 2, and the second's
    // borders move by half of `reach`.
    const double reach = std::max(tolerance, 2 * roundingOf(first)),
                 inSecond = reach / std::cbrt(std::abs(toFirst.det3x3()));
    const auto endOnBorder = [&](bool isOfFirst) {
        return std::ranges::any_of(all, [&](const MeshChain& chain) {
            return endsOnGrazingBorder(chain, first.mesh, second.mesh, toFirst, isOfFirst);
        });
    };
    // Wider borders can lengthen a chain a little by themselves, so others win only when over 1
    // percent longer: 102 replaces 100, 100.5 does not.
    const auto takeLonger = [&](std::vector<MeshChain> others) {
        constexpr double kMore = 1.01;
        if (lengthOf(others) > kMore * lengthOf(all)) all = std::move(others);
    };
    // Widened and lifted meshes keep their triangles and only move vertices. So triangle numbers
    // in these chains still fit the mesh as drawn, and its parameters.
    const auto meetSecond = [&](const CompactMesh& changed) {
        const qx::BoxTree tree = meshOctree(changed);
        return meetMeshes(first, {changed, tree}, toFirst, 0, &progress);
    };
    if (all.empty() || endOnBorder(false)) takeLonger(meetSecond(withWiderBorders(second.mesh, inSecond)));
    // Without a chain there is no end to judge by. Shifting the second mesh to both sides shows
    // instead whether it passes within reach of the first.
    const auto comesNear = [&] {
        return !meetSecond(lifted(second.mesh, inSecond)).empty() ||
               !meetSecond(lifted(second.mesh, -inSecond)).empty();
    };
    if (all.empty() ? comesNear() : endOnBorder(true)) {
        const CompactMesh wider = withWiderBorders(first.mesh, reach);
        const qx::BoxTree tree = meshOctree(wider);
        takeLonger(meetMeshes({wider, tree}, second, toFirst, 0, &progress));
    }
    return all;
}

/// A triangle in the surface's space.
struct PlacedTriangle {
    PlacedTriangle(const CompactMesh& mesh, int32_t triangle, const AffineMatrix& place) {
        for (int k = 0; k < 3; ++k)
            corners[k] = Point(mesh.vertices[mesh.triangles[triangle][k]].data()) * place;
    }
    Vector normal() const { return cross(corners[1] - corners[0], corners[2] - corners[0]); }
    TrianglePlace nearest(const Point& point) const {
        const Vector u = corners[1] - corners[0], v = corners[2] - corners[0], p = point - corners[0];
        return nearestOnTriangle(u.data(), v.data(), p.data());
    }
    Point corners[3];
};

// Holds references, so mesh, matrices and surface must outlive it. `settle` changes nothing but
// its `at`, which `meetSurface` needs to call it from parallel tasks.
class Settler {
 public:
    Settler(const SortedMesh& mesh, const AffineMatrix& toSurface, const AffineMatrix& toMesh,
            const zq_ob& surface, double reach)
        : m_mesh(mesh), m_toSurface(toSurface), m_toMesh(toMesh), m_surface(surface), m_reach(reach) {}

    /// Moves a point and its parameters to where mesh and surface agree: along the triangle's side that it lies on, or, inside, at
    /// a right angle to the chain. False when that leads nowhere.
    bool settle(bool isOnSide, const Vector& along, SurfaceChain::Point& at) const {
        constexpr int kTriangles = 6;
        double off = HUGE_VAL;
        for (int i = 0; i < kTriangles; ++i) {
            const PlacedTriangle triangle(m_mesh.mesh, at.onMesh.triangle, m_toSurface);
            Vector way = cross(triangle.normal(), along * m_toSurface);
            if (isOnSide) {
                const int far = int(std::ranges::min_element(at.onMesh.weights) - at.onMesh.weights);
                way = triangle.corners[(far + 2) % 3] - triangle.corners[(far + 1) % 3];
            }
            Point point = Point(at.onMesh.point) * m_toSurface;
            if (!way.normalize() || !move(way, point, at.uv)) return false;
            const TrianglePlace place = triangle.nearest(point);
            const Point onMesh = point * m_toMesh;
            std::copy_n(onMesh.data(), 3, at.onMesh.point);
            std::ranges::copy(place.weights, at.onMesh.weights);
            const double rounding = 1e-11 * (m_reach + Vector(point).length());
            if (place.distance2 <= rounding * rounding) return true;
            // It has left the triangle, and goes on from another one.
            if (!meshClosestPoint(m_mesh.mesh, m_mesh.tree, onMesh.data(), HUGE_VAL, at.onMesh)) return false;
            // The point is on the surface, `onMesh` now the closest place on the mesh. After the
            // last round, the distance between them decides.
            off = distance(Point(at.onMesh.point) * m_toSurface, point);
            isOnSide = false;
        }
        // Over a border there is none, but the mesh's own points lie as near to where they belong as single precision has them.
        return off <= roundingOf(m_mesh) * std::cbrt(std::abs(m_toSurface.det3x3()));
    }

 private:
    // Newton's method for u, v and the length moved, until the surface's point falls on the line.
    // It needs a near start in `uv`, which changes even when this fails.
    bool move(const Vector& way, Point& point, double* uv) const {
        constexpr int kSteps = 12;
        const Point start = point;
        double moved = 0;
        for (int step = 0; step < kSteps; ++step) {
            Point on;
            Vector du, dv;
            if (zq_eval2_1(uv[0], uv[1], &m_surface, on.data(), du.data(), dv.data()) != 0) return false;
            point = start + way * moved;
            const Vector gap = on - point;
            if (gap.length() <= 1e-13 * (m_reach + Vector(point).length())) return true;
            Eigen::Matrix3d ways;
            // The columns are how the gap changes with u, v and the length; the last is negative
            // because the gap is surface minus line. A way within the tangent plane makes the
            // matrix singular.
            ways << du[0], dv[0], -way[0], du[1], dv[1], -way[1], du[2], dv[2], -way[2];
            const Eigen::Vector3d change =
                ways.partialPivLu().solve(Eigen::Vector3d(-gap[0], -gap[1], -gap[2]));
            if (!change.allFinite()) return false;
            uv[0] += change[0], uv[1] += change[1], moved += change[2];
            // Asked this way round, NaN fails as well. The limit keeps a nearly tangent way from
            // leading to a distant part of the surface.
            if (!(std::abs(moved) <= m_reach)) return false;
        }
        return false;
    }

    const SortedMesh& m_mesh;
    const AffineMatrix &m_toSurface, &m_toMesh;
    const zq_ob& m_surface;
    const double m_reach;
};

}  // namespace

std::vector<SurfaceChain> meetSurface(const SortedMesh& mesh, const AffineMatrix& toSurface,
                                      const zq_ob& surface, double tolerance, qxUtil::Progress* progress) {
    qxUtil::Progress unseen;
    qxUtil::Progress& seen = progress ? *progress : unseen;
    const std::optional<AffineMatrix> toMesh = toSurface.inverse();
    if (!toMesh || mesh.tree.isEmpty()) return {};
    const Drawn drawn = draw(surface, tolerance);
    const qx::BoxTree tree = meshOctree(drawn.mesh);
    // Points stand on the left of a matrix, so the order counts: first back from the drawn mesh's
    // origin into the surface's space, then into the mesh's.
    AffineMatrix place;
    place.setTranslation(drawn.origin);
    place.postMult(*toMesh);
    const Settler settler(mesh, toSurface, *toMesh, surface, 100 * tolerance);
    std::vector<SurfaceChain> chains;
    const double inMesh = tolerance * std::cbrt(std::abs(toMesh->det3x3()));
    for (const MeshChain& found : meetAllAlong(mesh, {drawn.mesh, tree}, place, inMesh / 10, seen)) {
        const size_t last = found.points.size() - 1;
        std::vector<SurfaceChain::Point> points(last + 1);
        // `char` and not `bool`, whose vector packs bits that parallel tasks would overwrite for
        // each other. Entries not reached after a stop stay 0, so their points are left out.
        std::vector<char> isSound(last + 1);
        qxUtil::parallelFor(points.size(), 16, [&](size_t i) {
            if (seen.cancelled()) return;
            const MeshChain::Point& point = found.points[i];
            // A closed chain's last point repeats its first and is skipped as a neighbour: of
            // points 0 to 4, both 0 and 4 lie between 3 and 1.
            const size_t before = i > 0            ? i - 1
                                  : found.isClosed ? last - 1
                                                   : 0,
                         behind = i < last         ? i + 1
                                  : found.isClosed ? 1
                                                   : last;
            const Vector along =
                Point(found.points[behind].first.point) - Point(found.points[before].first.point);
            SurfaceChain::Point& at = points[i];
            at = {point.first, {}};
            for (int k = 0; k < 3; ++k)
                for (int axis = 0; axis < 2; ++axis)
                    at.uv[axis] += point.second.weights[k] * drawn.parameters[point.second.triangle][k][axis];
            isSound[i] = settler.settle(point.isOnSideOfFirst, along, at);
            if (isSound[i]) return;
            // The first try may have moved `at`. The second begins at the found place again, with
            // parameters from a search for the surface's closest point.
            at.onMesh = point.first;
            isSound[i] =
                zq_close_point(&surface, (Point(point.first.point) * toSurface).data(), at.uv) == 1 &&
                settler.settle(point.isOnSideOfFirst, along, at);
        });
        SurfaceChain chain{{}, found.isClosed};
        // Where a side meets a side, two points may be one place: the way between them would be rounding.
        const auto wayTo = [&](size_t i) {
            Vector way;
            for (size_t k = i; k > 0 && way.length() < 1e-3 * inMesh; --k)
                way = Point(found.points[i].first.point) - Point(found.points[k - 1].first.point);
            return way;
        };
        // Sides that run nearly along the chain let a point slide far: some come to lie behind the one before.
        const auto isBehind = [&](const SurfaceChain::Point& before, size_t i) {
            // 0.5 is the cosine of 60 degrees: a step that turns further from the chain's way is
            // behind. With a length of zero the comparison is false and the point stays.
            const Vector step = Point(points[i].onMesh.point) - Point(before.onMesh.point), along = wayTo(i);
            constexpr double kAhead = 0.5;
            return dot(step, along) < kAhead * step.length() * along.length();
        };
        for (size_t i = 0; i <= last; ++i) {
            if (!isSound[i]) continue;
            // The last point is kept at the cost of those before it, so that a chain still reaches
            // its end; others are skipped themselves.
            if (i == last)
                while (chain.points.size() > 1 && isBehind(chain.points.back(), i)) chain.points.pop_back();
            else if (!chain.points.empty() && isBehind(chain.points.back(), i))
                continue;
            chain.points.push_back(points[i]);
        }
        if (chain.points.size() < 2) continue;
        if (chain.isClosed && !isSound[0]) chain.points.push_back(chain.points.front());
        // The ends were settled separately and may differ by rounding. They become one place on
        // the mesh, while each keeps its parameters.
        if (chain.isClosed) chain.points.back().onMesh = chain.points.front().onMesh;
        chains.push_back(std::move(chain));
    }
    return chains;
}

}  // namespace qxGeom
