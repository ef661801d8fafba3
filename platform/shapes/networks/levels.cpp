/*
 * Finds planes in which the outlines of a sheet's walls lie, such that each face keeps exactly two
 * sides that lead between them. Corners and bends of the faces propose planes, and a proposal has
 * to hold on every face. One direction at any height is tried first, then pairs of planes with
 * heights, unless no line was a rim before. linesOf runs before upsOf, which relies on what it has
 * checked.
 */
#include "shapes/networks/levels.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

using qxLinear::Vector;

namespace curvenet {
namespace {

Vector middleWay(const Graph& graph, const Side& side) {
    const ZqOwned<zq_spline> curve = graph.curveOf(side);
    return curve ? unit(derivativesAt(*curve, 0.5)[1]) : Vector();
}

struct Plane {
    Vector up;
    double height;
};

/// In which two sides of a face lie that follow each other, or one of them alone.
std::vector<Plane> planesAt(const Graph& graph, const Face& face) {
    constexpr double kInLine = 0.1;
    std::vector<Plane> planes;
    const std::vector<Side>& sides = face.sides;
    for (size_t i = 0; i < sides.size(); ++i) {
        const Vector place(graph.groundAt(sides[i], 1, JointOrder::Position).place);
        // The way at the end of side i is crossed with its own start, its own middle and the start
        // of the next side. A straight side gives nothing with itself, so there the corner
        // decides.
        for (const Vector& before : {wayAt(graph, sides[i].parts.front(), false), middleWay(graph, sides[i]),
                                     wayAt(graph, sides[(i + 1) % sides.size()].parts.front(), false)}) {
            // For unit ways the length is the sine of their angle, so those within about 5.7
            // degrees of one line are skipped: they hardly tell a direction.
            Vector up = cross(wayAt(graph, sides[i].parts.back(), true), before);
            if (up.length() > kInLine && up.normalize()) planes.push_back({up, dot(up, place)});
        }
    }
    return planes;
}

/// What all outlines of a sheet lie in. The wall round a box's corner alone doesn't tell which of its sides are outlines: lines stand between walls.
/// Else they are those of which there are two.
class LevelFinder {
 public:
    LevelFinder(const Graph& graph, const std::vector<int>& faces, double gap)
        : m_graph(graph), m_faces(faces), m_gap(gap) {}
    /// None where nothing is level.
    Levels found() {
        if (std::ranges::any_of(m_faces, [&](int f) { return m_graph.faces[f].endsInPoint(); })) return {};
        std::vector<Vector> tried;
        for (const int f : m_faces)
            for (const Plane& its : planesAt(m_graph, m_graph.faces[f])) {
                // The height is left open here, so parallel planes propose the same direction,
                // which needs one test.
                if (std::ranges::any_of(tried, [&](const Vector& up) { return isSame(up, its.up); }))
                    continue;
                tried.push_back(its.up);
                tryLevels({{its.up, std::nullopt}});
            }
        if (m_fewest > 0) tryTilted();
        return std::move(m_best);
    }

 private:
    static bool isSame(const Vector& one, const Vector& other) {
        constexpr double kSame = 1e-6;
        return cross(one, other).length() < kSame;
    }
    /// The face with most sides knows both planes, if any does. All of them but two lines lie there.
    void tryTilted() {
        const auto sidesOf = [&](int f) { return m_graph.faces[f].sides.size(); };
        const Face& face = m_graph.faces[*std::ranges::max_element(m_faces, {}, sidesOf)];
        std::vector<ZqOwned<zq_spline>> curves;
        for (const Side& side : face.sides) curves.push_back(m_graph.curveOf(side));
        if (std::ranges::any_of(curves, [](const auto& curve) { return !curve; })) return;
        struct Found {
            Level level;
            std::ptrdiff_t sides;
        };
        std::vector<Found> found;
        for (const Plane& its : planesAt(m_graph, face)) {
            // The dot product turns the height's sign between opposite directions: (0, 0, 1) at 2
            // and (0, 0, -1) at -2 are one plane, as -1 * -2 = 2.
            const auto isIts = [&](const Found& other) {
                return isSame(its.up, other.level.up) &&
                       std::abs(dot(its.up, other.level.up) * *other.level.height - its.height) <= m_gap;
            };
            if (std::ranges::any_of(found, isIts)) continue;
            const Level level{its.up, its.height};
            found.push_back({level, std::ranges::count_if(curves, [&](const auto& curve) {
                                 return level.holds(*curve, m_gap);
                             })});
        }
        for (size_t i = 0; i < found.size(); ++i)
            for (size_t k = 0; k < i; ++k) {
                // Spares the test on all faces: of four sides, planes with one side each pass, as
                // 1 + 1 + 2 = 4. The counts may include lines, so tryLevels still decides.
                if (found[i].sides + found[k].sides + 2 < std::ssize(curves)) continue;
                Level other = found[k].level;
                // Negating both keeps the plane, and upsOf then hands on directions that don't
                // oppose each other.
                if (dot(found[i].level.up, other.up) < 0) other = {-other.up, -*other.height};
                tryLevels({found[i].level, other});
            }
    }
    void tryLevels(const Levels& levels) {
        std::ptrdiff_t rims = 0;
        bool hasBothOutlines = false;
        for (const int f : m_faces) {
            const Face& face = m_graph.faces[f];
            const auto lines = linesOf(m_graph, face, levels, m_gap);
            if (!lines || !upsOf(m_graph, face, *lines, levels, m_gap)) return;
            // Between tilted outlines others tell nothing. A plane may also hold a line and a side.
            const auto isStraightOne = [&](int line) {
                return isStraight(*m_graph.curveOf(face.sides[line]));
            };
            if (levels.size() > 1 && !std::ranges::all_of(*lines, isStraightOne)) return;
            rims += std::ranges::count_if(
                *lines, [&](int line) { return m_graph.edges[face.sides[line].parts[0].edge].isRim(); });
            hasBothOutlines |= areBetweenOutlines(face, *lines);
        }
        if (rims < m_fewest && (rims < 2 * std::ssize(m_faces) || hasBothOutlines))
            m_fewest = rims, m_best = levels;
    }

    const Graph& m_graph;
    const std::vector<int>& m_faces;
    double m_gap;
    std::ptrdiff_t m_fewest = std::numeric_limits<std::ptrdiff_t>::max();
    Levels m_best;
};

}  // namespace

bool Level::holds(const zq_spline& curve, double gap) const {
    constexpr int kSteps = 8;
    double low = HUGE_VAL, high = -HUGE_VAL;
    for (int k = 0; k <= kSteps; ++k) {
        const double its = dot(up, derivativesAt(curve, double(k) / kSteps)[0]);
        low = std::min(low, its), high = std::max(high, its);
    }
    return high - low <= gap && (!height || std::abs(low - *height) <= gap);
}

std::optional<std::array<int, 2>> linesOf(const Graph& graph, const Face& face, const Levels& levels,
                                          double gap) {
    std::vector<int> lines;
    const int count = static_cast<int>(face.sides.size());
    for (int i = 0; i < count; ++i) {
        const ZqOwned<zq_spline> curve = graph.curveOf(face.sides[i]);
        if (!curve) return std::nullopt;
        if (std::ranges::none_of(levels, [&](const Level& its) { return its.holds(*curve, gap); }))
            lines.push_back(i);
    }
    // The two indices ascend, which upsOf and areBetweenOutlines count on. A face of two sides
    // would have no outline left.
    if (lines.size() != 2 || count == 2) return std::nullopt;
    return std::array{lines[0], lines[1]};
}

std::optional<std::array<Vector, 2>> upsOf(const Graph& graph, const Face& face,
                                           const std::array<int, 2>& lines, const Levels& levels,
                                           double gap) {
    if (levels.size() == 1) return std::array{levels[0].up, levels[0].up};
    const int count = static_cast<int>(face.sides.size());
    std::array<std::optional<int>, 2> found;
    for (int i = 0; i < count; ++i) {
        if (i == lines[0] || i == lines[1]) continue;
        // With the same levels and gap, linesOf has found a curve here that one of them holds. A
        // side in both counts as the first.
        const int level = levels[0].holds(*graph.curveOf(face.sides[i]), gap) ? 0 : 1;
        std::optional<int>& its = found[i < lines[0] || i > lines[1]];
        if (its && *its != level) return std::nullopt;
        its = level;
    }
    // Where the lines meet, one run is empty and takes the level that the other leaves. Both can't
    // be, as linesOf wants more than two sides.
    const int first = found[0] ? *found[0] : 1 - *found[1];
    if (found[1] && *found[1] == first) return std::nullopt;
    return std::array{levels[first].up, levels[1 - first].up};
}

bool areBetweenOutlines(const Face& face, const std::array<int, 2>& lines) {
    return lines[1] - lines[0] > 1 && lines[0] + static_cast<int>(face.sides.size()) - lines[1] > 1;
}

Levels levelsOf(const Graph& graph, const std::vector<int>& faces, double gap) {
    return LevelFinder(graph, faces, gap).found();
}

}  // namespace curvenet
