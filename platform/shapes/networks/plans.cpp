/*
 * Lays a face's outline into the plane across its area vector, then tells from there whether
 * places lie inside and how a thin plate through the outline's heights runs. The constructor fills
 * the axes, flat outline, heights and box that the other methods read. m_size, the root of the
 * area, scales most limits to the face. calmHeight solves for the plate when first asked, and
 * leadsThrough and bendAt share that solution.
 */
#include "shapes/networks/plans.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numbers>

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {

// Sums signed triangles fanned out from the first place, so that what they cover beyond a concave
// outline cancels out.
Vector areaOf(const std::vector<Point>& places) {
    Vector area;
    for (size_t i = 0; i < places.size(); ++i)
        area += cross(places[i] - places[0], places[(i + 1) % places.size()] - places[0]) / 2;
    return area;
}

std::vector<Point> outlineOf(const Graph& graph, const Face& face) {
    constexpr int kSteps = 16;
    std::vector<Point> places;
    for (const Side& side : face.sides)
        for (const Part& part : side.parts)
            for (int k = 0; k < kSteps; ++k) {
                // k stays below kSteps, so a part leaves out its end, where the next one starts:
                // four sides of one part each give 64 places.
                const double share = std::lerp(part.start, part.end, double(k) / kSteps);
                places.emplace_back(derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(share))[0]);
            }
    return places;
}

// Needs at least one place. m_size is taken from m_up before that becomes a unit vector; where it
// can't become one, the outline stays empty and surrounds finds nothing inside.
Plan::Plan(const std::vector<Point>& places)
    : m_origin(places[0]), m_up(areaOf(places)), m_size(std::sqrt(m_up.length())) {
    if (!m_up.normalize()) return;
    m_x = alongOutline(places), m_y = cross(m_up, m_x);
    for (const Point& place : places) {
        m_outline.push_back(flat(place)), m_heights.push_back(heightOf(place));
        m_box.include(place);
    }
    constexpr size_t kMany = 120;
    // Keeps the dense system of calmHeight to 120 places at most: 64 are all taken, of 240 every
    // third, which makes 80.
    for (size_t i = 0; i < places.size(); i += places.size() / kMany + 1) m_known.push_back(i);
}

/// The axes turn with the outline: what goes by them is the same wherever that lies.
Vector Plan::alongOutline(const std::vector<Point>& places) const {
    constexpr double kAway = 0.137;  // no share that drawings have
    for (const Point& place : places) {
        Vector way = place - m_origin;
        way -= dot(way, m_up) * m_up;
        if (way.length() > kAway * m_size && way.normalize()) return way;
    }
    return m_up.orthogonalVector();
}

bool turnsSharply(const Graph& graph, const Face& face) {
    if (face.sides.size() == 4 || face.woven) return false;
    const Plan plan(outlineOf(graph, face));
    return std::ranges::any_of(face.sides, [&](const Side& side) {
        return graph.roundCornerOf(side, plan.up()).has_value() || graph.turnsAtEnd(side);
    });
}

bool Plan::mayHold(const Point& place) const {
    const double room = distance(m_box.min(), m_box.max()) / 2;
    return distance2(m_box, place) < room * room;
}

qx::Box Plan::room() const {
    if (m_box.isEmpty()) return m_box;
    const Vector most = distance(m_box.min(), m_box.max()) / 2 * Vector(1, 1, 1);
    return {m_box.min() - most, m_box.max() + most};
}

bool Plan::surrounds(const Point& place) const {
    constexpr double kBeside = 1e-6;
    const Flat at = flat(place);
    int turns = 0;  // as often as the outline comes over the ray along x from below
    for (size_t i = 0; i < m_outline.size(); ++i) {
        const auto [a, b] = stretchSeenFrom(at, i);
        const double area = a[0] * b[1] - a[1] * b[0], along = a[0] * b[0] + a[1] * b[1];
        // Seen from a place on the stretch, its ends lie in opposite directions and the area is
        // next to nothing. Its sign then can't tell the side, so the angles decide.
        if (along <= 0 && std::abs(area) <= -kBeside * along) return windsRound(at);
        // Crossings count only where x > 0: from (1, -1) to (1, 1) the area is 2 with b above,
        // which adds 1; from (-1, -1) to (-1, 1) it is -2, which adds nothing.
        if ((a[1] > 0) != (b[1] > 0) && (area > 0) == (b[1] > 0)) turns += b[1] > 0 ? 1 : -1;
    }
    return turns > 0;
}

/// Also tells where the place lies on the outline, but takes long.
bool Plan::windsRound(const Flat& at) const {
    double winding = 0;
    for (size_t i = 0; i < m_outline.size(); ++i) {
        const auto [a, b] = stretchSeenFrom(at, i);
        winding += std::atan2(a[0] * b[1] - a[1] * b[0], a[0] * b[0] + a[1] * b[1]);
    }
    return winding > std::numbers::pi;
}

std::array<Flat, 2> Plan::stretchSeenFrom(const Flat& at, size_t i) const {
    const Flat &a = m_outline[i], &b = m_outline[i + 1 < m_outline.size() ? i + 1 : 0];
    return {Flat{a[0] - at[0], a[1] - at[1]}, Flat{b[0] - at[0], b[1] - at[1]}};
}

bool Plan::holdsFlat(const std::vector<Point>& places) const {
    constexpr double kNothing = 1e-4;
    const auto isLow = [&](double height) { return std::abs(height) <= kNothing * m_size; };
    // The cheap tests come first, and one distant place is enough to end it. The places must not
    // be empty.
    return area() > 0 && mayHold(places[0]) && std::ranges::all_of(m_heights, isLow) &&
           std::ranges::all_of(
               places, [&](const Point& place) { return isLow(heightOf(place)) && surrounds(place); });
}

double Plan::apart2(const Flat& a, const Flat& b) const {
    return (std::pow(a[0] - b[0], 2) + std::pow(a[1] - b[1], 2)) / (m_size * m_size);
}

/// Of a thin plate that is held along the outline.
Eigen::VectorXd Plan::row(const Flat& at) const {
    const auto count = static_cast<Eigen::Index>(m_known.size());
    Eigen::VectorXd values(count + 3);
    for (Eigen::Index i = 0; i < count; ++i) {
        const double r2 = apart2(at, m_outline[m_known[i]]);
        // The product tends to 0 at a known place itself, where the logarithm would make it no
        // number.
        values[i] = r2 > 0 ? r2 * std::log(r2) : 0;
    }
    values.tail<3>() << 1, at[0] / m_size, at[1] / m_size;
    return values;
}

double Plan::calmHeight(const Flat& at) const {
    if (m_factors.size() == 0) {
        const auto count = static_cast<Eigen::Index>(m_known.size());
        Eigen::MatrixXd equations = Eigen::MatrixXd::Zero(count + 3, count + 3);
        Eigen::VectorXd heights = Eigen::VectorXd::Zero(count + 3);
        for (Eigen::Index i = 0; i < count; ++i) {
            equations.row(i) = row(m_outline[m_known[i]]);
            // The mirrored entries make the plate's factors sum to 0 without a moment about either
            // axis; the last three factors add a plane.
            equations.col(i).tail<3>() = equations.row(i).tail<3>();
            heights[i] = m_heights[m_known[i]];
        }
        m_factors = equations.partialPivLu().solve(heights);
    }
    return row(at).dot(m_factors);
}

bool Plan::leadsThrough(const std::vector<Point>& places) const {
    constexpr double kMostSlope = 0.4;
    return std::ranges::all_of(places, [&](const Point& place) {
        const Flat at = flat(place);
        double nearest2 = HUGE_VAL;
        for (const Flat& its : m_outline) nearest2 = std::min(nearest2, apart2(at, its));
        // A place 10 away from the nearest outline point has to be less than 4 off the calmest
        // surface.
        return std::abs(heightOf(place) - calmHeight(at)) < kMostSlope * m_size * std::sqrt(nearest2);
    });
}

WorldBend Plan::bendAt(const Point& place) const {
    constexpr double kBeside = 0.05;
    const double step = kBeside * m_size;
    const Flat at = flat(place);
    const auto height = [&](int x, int y) { return calmHeight({at[0] + x * step, at[1] + y * step}); };
    const double slopes[] = {(height(1, 0) - height(-1, 0)) / (2 * step),
                             (height(0, 1) - height(0, -1)) / (2 * step)},
                 by = step * step * std::sqrt(1 + slopes[0] * slopes[0] + slopes[1] * slopes[1]);
    // Besides the squared step, the divisor holds the length of the sloping normal, so these
    // second derivatives are measured along the unit normal.
    const double xx = (height(1, 0) - 2 * height(0, 0) + height(-1, 0)) / by,
                 yy = (height(0, 1) - 2 * height(0, 0) + height(0, -1)) / by,
                 xy = (height(1, 1) - height(1, -1) - height(-1, 1) + height(-1, -1)) / (4 * by);
    return {m_up - slopes[0] * m_x - slopes[1] * m_y, m_x, m_y, xx, xy, yy};
}

}  // namespace curvenet
