/*
 * Finds on which side of each of three surfaces a touching ball has its room. Each side is cut
 * into triangles, their corners are measured against the other two sides, and the triangles are
 * split where those heights change sign. The areas become shares of their side, and the room whose
 * three shares have the greatest product wins.
 */
#include "shapes/fillets/ball_room.h"

#include <cmath>
#include <vector>

#include "nurbs/records.h"
#include "nurbs/triangles/tessellate.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Of a flat part of a side.
struct Corner {
    Point at;
    std::array<double, 2> over;  ///< how high above each of both other sides
};
using Polygon = std::vector<Corner>;

/// What of it lies above that one of the others, or below.
Polygon partOn(const Polygon& polygon, int other, bool isBelow) {
    Polygon part;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Corner &from = polygon[i], &to = polygon[(i + 1) % polygon.size()];
        const double first = from.over[other], last = to.over[other];
        // A corner at height 0 goes to both halves, so a triangle lying in the other side counts
        // in full above and below.
        if (isBelow ? first <= 0 : first >= 0) part.push_back(from);
        if (first * last >= 0) continue;
        // Heights 3 and -1 give 3 / 4: the cut is three quarters of the way to the next corner.
        const double share = first / (first - last);
        Corner& between = part.emplace_back(Corner{from.at + (to.at - from.at) * share, {}});
        // The second cut, by the other side, needs a height here too.
        for (const int k : {0, 1}) between.over[k] = std::lerp(from.over[k], to.over[k], share);
    }
    return part;
}

double areaOf(const Polygon& polygon) {
    Vector twice;
    for (size_t i = 2; i < polygon.size(); ++i)
        twice += cross(polygon[i - 1].at - polygon[0].at, polygon[i].at - polygon[0].at);
    return twice.length() / 2;
}

// Negative below, against the normal at the nearest foot. Without a foot it is 0, which partOn
// counts as both above and below.
double heightOver(const FaceSide& side, const Point& place) {
    Foot foot;
    const auto nearest = side.nearest(place, HUGE_VAL);
    return nearest && side.footAt(nearest->face, nearest->uv, foot) ? dot(place - foot.at, foot.normal) : 0;
}

nurbs::Tessellation trianglesOf(const FaceSide& side, int face) {
    constexpr double kEdges = 4, kChords = 200;  // the others may bend below a flat one
    const zq_mmbox& box = side.box(face);
    const double size = distance(Point(box.min), Point(box.max));
    const nurbs::MeshLimits limits{.chord = size / kChords, .maxEdge = size / kEdges};
    return side[face].face ? nurbs::tessellateFace(side[face].face, limits)
                           : nurbs::tessellate(side[face].surface, limits);
}

/// By whether it lies below the first and below the second of the others.
using Shares = std::array<std::array<double, 2>, 2>;

Shares sharesOf(const FaceSide& side, const std::array<const FaceSide*, 2>& others) {
    Shares areas{};
    double all = 0;
    for (int face = 0; face < side.count(); ++face)
        for (const nurbs::FaceMesh& mesh : trianglesOf(side, face).faces) {
            Polygon corners;
            for (const nurbs::MeshVertex& vertex : mesh.vertices) {
                const Point at(vertex.point);
                corners.push_back({at, {heightOver(*others[0], at), heightOver(*others[1], at)}});
            }
            for (const auto& [a, b, c] : mesh.triangles) {
                const Polygon triangle{corners[a], corners[b], corners[c]};
                all += areaOf(triangle);
                for (const int first : {0, 1})
                    for (const int second : {0, 1})
                        areas[first][second] += areaOf(partOn(partOn(triangle, 0, first), 1, second));
            }
        }
    // A side without area gets zeros, which make every product 0 and leave all three unturned.
    for (auto& row : areas)
        for (double& area : row) area = all > 0 ? area / all : 0;
    return areas;
}

}  // namespace

std::array<bool, 3> MS_turned_to_ball(const std::array<const FaceSide*, 3>& sides) {
    constexpr double kEven = 1.01;
    std::array<Shares, 3> shares;
    for (int i = 0; i < 3; ++i) shares[i] = sharesOf(*sides[i], {sides[(i + 1) % 3], sides[(i + 2) % 3]});
    std::array<bool, 3> best{};
    double most = 0;
    for (const bool first : {false, true})
        for (const bool second : {false, true})
            for (const bool third : {false, true}) {
                // Shares of side i are indexed by side i + 1, then i + 2, so side 1 takes third
                // before first.
                const double round =
                    shares[0][second][third] * shares[1][third][first] * shares[2][first][second];
                // Three planes crossing in their middles give 1/4 each, so 1/64 for all eight
                // rooms: none beats the first by over 1 percent, and all stay false.
                if (round > kEven * most) best = {first, second, third}, most = round;
            }
    return best;
}
