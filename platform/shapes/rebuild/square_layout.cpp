/*
 * Lays faces out over the unit square and keeps a grid of places on them, each with a face, its
 * parameters and a point. SquareSides translates between the outline and the square's border. The
 * constructor spreads a net of triangles over the square with its border held there, reads the
 * grid from the triangles, closes gaps from their neighbours and last puts the border points on
 * the outline itself. If the net can't be spread or no triangle meets the grid, m_places stays
 * empty, and at must not be called then.
 */
#include "shapes/rebuild/square_layout.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "shapes/rebuild/face_net.h"

using qxGeom::FlatPoint;
using qxLinear::Point;
using qxLinear::Vector;

// ---- Sides

/// Round the outline, in the direction of the corners.
double SquareSides::wayTo(double from, double to) const {
    // On an outline of length 10, the way from 8 to 3 is 3 - 8 = -5, hence 5; backwards, 3 to 8
    // gives 5 as well. Adding the length once is enough for positions within one round.
    const double way = m_isBackwards ? from - to : to - from;
    return way < 0 ? way + m_outline.length() : way;
}

Point SquareSides::at(int side, double share) const {
    // The share counts along u or v, but sides 2 and 3 run against these. On side 2 a share of
    // 0.25 is 0.75 of the way from corner 2, which is u = 0.25.
    const double way = (side < 2 ? share : 1 - share) * lengthOf(side);
    return m_outline.pointAt(m_corners[side] + (m_isBackwards ? -way : way));
}

FlatPoint SquareSides::inSquare(const Point& onOutline) const {
    const double at = m_outline.nearest(onOutline);
    // The first side long enough to reach the position has it, so a corner between two sides
    // counts as the end of the earlier one. Side 3 is taken untested, which is why the share is
    // capped at 1.
    int side = 0;
    while (side < 3 && wayTo(m_corners[side], at) > lengthOf(side)) ++side;
    const double share = std::min(wayTo(m_corners[side], at) / lengthOf(side), 1.0);
    const FlatPoint places[] = {{share, 0}, {1, share}, {1 - share, 1}, {0, 1 - share}};
    return places[side];
}

Point SquareSides::between(double u, double v) const {
    // Goes straight along u between the corners at v = 0 and at v = 1, then straight along v
    // between the two; the middle is the mean of all four corners.
    const Point low = corner(0) + u * (corner(1) - corner(0)), high = corner(3) + u * (corner(2) - corner(3));
    return low + v * (high - low);
}

double SquareSides::longest() const {
    return std::max({lengthOf(0), lengthOf(1), lengthOf(2), lengthOf(3)});
}

namespace {

/// The outline's points in the square. Those next to its corners lie in them.
std::vector<std::pair<int, FlatPoint>> heldBySides(const FaceNet& net, const SquareSides& sides) {
    constexpr FlatPoint kCorners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    std::vector<std::pair<int, FlatPoint>> held;
    for (const int32_t i : net.border(sides.corner(0))) held.emplace_back(i, sides.inSquare(net.points[i]));
    for (int k = 0; k < 4 && !held.empty(); ++k) {
        const Point corner = sides.corner(k);
        // inSquare may leave the net's point nearest to a corner slightly beside it, which would
        // cut the corner off the square. Only places change here, never the points that are
        // measured, so one corner doesn't disturb the search for the next.
        const auto nearest = std::ranges::min_element(
            held, {}, [&](const auto& each) { return distance2(net.points[each.first], corner); });
        for (auto& [point, place] : held)
            if (point == nearest->first) place = kCorners[k];
    }
    return held;
}

}  // namespace

// ---- The net of places

SquareLayout::SquareLayout(const zq_face* faces, const SquareSides& sides) {
    constexpr int kAlongSide = 13;
    nurbs::MeshLimits limits;
    // For a longest side of 26, edges are at most 2 long and the chord limit is 0.5.
    limits.maxEdge = sides.longest() / kAlongSide;
    limits.chord = limits.maxEdge / 4;
    limits.turn = 0.3;
    const FaceNet net(faces, limits);
    const std::vector<FlatPoint> flat =
        qxGeom::meshSpread({net.points, net.triangles}, heldBySides(net, sides));
    if (flat.empty()) return;

    m_places.resize((kSide + 1) * (kSide + 1));
    std::vector<char> isKnown(m_places.size());
    for (size_t t = 0; t < net.triangles.size(); ++t) {
        const FlatPoint &a = flat[net.triangles[t][0]], &b = flat[net.triangles[t][1]],
                        &c = flat[net.triangles[t][2]];
        // Twice the area, with a sign. inB and inC are divided by it, so triangles of either
        // direction work, while a flat one would divide by almost nothing.
        const double area = (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
        if (std::abs(area) < 1e-14) continue;
        const auto range = [&](int k) {
            constexpr double kOn = 1e-6;
            const auto [low, high] = std::minmax({a[k], b[k], c[k]});
            // Grid lines that the triangle spans: from 0.2 to 0.5 with a kSide of 10 these are 2
            // to 5, and kOn keeps both ends despite rounding. The limits reach one beyond the grid
            // so that a triangle outside it gets an empty range, not the border line.
            return std::pair(qx::wholeWithin(std::ceil(low * kSide - kOn), 0, kSide + 1),
                             qx::wholeWithin(std::floor(high * kSide + kOn), -1, kSide));
        };
        const auto [fromU, toU] = range(0);
        const auto [fromV, toV] = range(1);
        for (int j = fromV; j <= toV; ++j)
            for (int i = fromU; i <= toU; ++i) {
                constexpr double kBeyond = 1e-4;
                const double u = double(i) / kSide - a[0], v = double(j) / kSide - a[1];
                // The shares of corners b and c in the grid place, seen from a. For a = (0, 0), b
                // = (1, 0), c = (0, 1) they are just u and v.
                const double inB = (u * (c[1] - a[1]) - v * (c[0] - a[0])) / area,
                             inC = ((b[0] - a[0]) * v - (b[1] - a[1]) * u) / area;
                const size_t at = j * (kSide + 1) + i;
                // The margin keeps a place on an edge between two triangles from being missed by
                // both; the first one to claim it wins.
                if (isKnown[at] || inB < -kBeyond || inC < -kBeyond || inB + inC > 1 + kBeyond) continue;
                const auto& [p, q, r] = net.corners[t];
                const double inA = 1 - inB - inC;
                // The parameters are mixed under the face of p, so they have to come from the
                // triangle's own corners, not from points shared with other faces.
                m_places[at] = {p.face, inA * p.u + inB * q.u + inC * r.u, inA * p.v + inB * q.v + inC * r.v,
                                p.point + inB * (q.point - p.point) + inC * (r.point - p.point)};
                isKnown[at] = true;
            }
    }
    if (!fillGaps(std::move(isKnown), faces->next == faces)) {
        m_places.clear();
        return;
    }
    // Comes after the gaps are filled, since those get means of points. Face and parameters stay
    // as they were.
    for (int i = 0; i <= kSide; ++i) {
        const double share = double(i) / kSide;
        place(i, 0).point = sides.at(0, share), place(i, kSide).point = sides.at(2, share);
        place(0, i).point = sides.at(3, share), place(kSide, i).point = sides.at(1, share);
    }
}

/// Places that no triangle has lie amid those beside them. Inside the square they are in a hole.
bool SquareLayout::fillGaps(std::vector<char> isKnown, bool isOneFace) {
    while (std::ranges::count(isKnown, 0) > 0) {
        // A round reads isKnown and marks in now, so it builds only on places known before it, and
        // the order of the loops doesn't spread a value across the whole gap.
        std::vector<char> now = isKnown;
        for (int j = 0; j <= kSide; ++j)
            for (int i = 0; i <= kSide; ++i) {
                if (isKnown[j * (kSide + 1) + i]) continue;
                int count = 0;
                Vector sum;
                GroundPlace start;
                for (const auto& [di, dj] : {std::pair(-1, 0), {1, 0}, {0, -1}, {0, 1}}) {
                    const int m = i + di, n = j + dj;
                    if (m < 0 || n < 0 || m > kSide || n > kSide || !isKnown[n * (kSide + 1) + m]) continue;
                    // The last known neighbour gives face and parameters, as these can't be
                    // averaged across faces; only the point becomes a mean.
                    start = place(m, n);
                    sum += Vector(start.point), ++count;
                }
                if (count == 0) continue;
                const bool isOnBorder = i == 0 || j == 0 || i == kSide || j == kSide;
                if (!isOneFace && !isOnBorder) start.face = -1;
                start.point = Point(sum / count);
                place(i, j) = start;
                now[j * (kSide + 1) + i] = true;
            }
        // Happens only if nothing was known to begin with: otherwise some unknown place has a
        // known neighbour and each round gains.
        if (now == isKnown) return false;
        isKnown = std::move(now);
    }
    return true;
}

// False for an empty layout too, and for a single face, where fillGaps marks nothing.
bool SquareLayout::hasHoles() const {
    return std::ranges::any_of(m_places, [](const GroundPlace& place) { return place.face < 0; });
}

GroundPlace SquareLayout::at(double u, double v) const {
    // The cell stops at kSide - 1 so that there is a corner beyond it: with a kSide of 10, u = 1
    // lies in cell 9 with s = 1.
    const int i = qx::wholeWithin(u * kSide, 0, kSide - 1), j = qx::wholeWithin(v * kSide, 0, kSide - 1);
    const double s = u * kSide - i, t = v * kSide - j;
    // Face and parameters are those of the nearest grid place, since the cell's corners may lie on
    // different faces. Only the point is blended, as offsets from that place with weights that add
    // up to 1.
    GroundPlace result = place(i + (s > 0.5), j + (t > 0.5));
    const Point from = result.point;
    for (const int m : {0, 1})
        for (const int k : {0, 1}) {
            const GroundPlace& corner = place(i + k, j + m);
            result.point += (k ? s : 1 - s) * (m ? t : 1 - t) * (corner.point - from);
            // One corner in a hole is enough, even if its weight is 0.
            if (corner.face < 0) result.face = -1;
        }
    return result;
}
