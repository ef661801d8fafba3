/*
 * Control points of a surface are moved in place, through a Net that lets the same code run along
 * u and along v. Straightening gathers a Joint for each row at a full knot, decides for the whole
 * knot line and only then writes, while parting goes row by row. Places are compared with the
 * weight divided out and written back multiplied by it, so the weights stay. Each pass reads what
 * earlier passes have moved.
 */
#include "shapes/control_lines.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// The control points along u, or v, with those of the other direction side by side.
struct Net {
    zq_surface& surface;
    const bool v;

    const zq_surface::Direction& along() const { return v ? surface.v : surface.u; }
    int rows() const { return (v ? surface.u : surface.v).cvCount(); }
    double* cv(int i, int row) const { return v ? surface.cv(row, i) : surface.cv(i, row); }
    Point at(int i, int row) const {
        const double* its = cv(i, row);
        const double weight = surface.weightOf(its);
        return {its[0] / weight, its[1] / weight, its[2] / weight};
    }
    void move(int i, int row, const Point& to) const {
        double* its = cv(i, row);
        const double weight = surface.weightOf(its);
        for (int k = 0; k < 3; ++k) its[k] = to[k] * weight;
        zq_boxdel(&surface);
    }
};

/// A control point on a knot, and the way between its neighbours.
struct Joint {
    Point before, at;
    Vector way;

    Joint(const Net& net, int i, int row)
        : before(net.at(i - 1, row)), at(net.at(i, row)), way(net.at(i + 1, row) - before) {}
    // Points that lie together, as at a pole, give no direction. This has to be asked before
    // ratio() or a share is taken, as both divide by the length of the way.
    bool isAny() const { return way.length() > ZQ_tol_dist && (at - before).length() > ZQ_tol_dist; }
    double ratio() const { return (at - before).length() / way.length(); }
    bool isStraight() const {
        constexpr double kStraight = 0.9999999999995;  // cos(1e-6)
        return dot(at - before, way) >= kStraight * (at - before).length() * way.length();
    }
};

/// How all of them divide their ways. Nothing where they don't do so alike.
std::optional<double> commonRatio(const std::vector<Joint>& joints) {
    constexpr double kAlike = 0.01;
    std::optional<double> common;
    for (const Joint& joint : joints) {
        if (!joint.isAny()) continue;
        const double ratio = joint.ratio();
        if (common && std::abs(ratio - *common) > kAlike) return std::nullopt;
        // Each ratio counts half against all before it: 0.5, 0.504 and 0.508 give 0.502 and then
        // 0.505. If no joint has a direction, the result stays empty.
        common = common ? (*common + ratio) / 2 : ratio;
    }
    return common;
}

void straighten(const Net& net, int i, double allowed) {
    constexpr double kSame = 1e-4;
    std::vector<Joint> joints;
    for (int row = 0; row < net.rows(); ++row) joints.emplace_back(net, i, row);
    const std::optional<double> common = commonRatio(joints);
    std::vector<Point> places;
    for (const Joint& joint : joints) {
        places.push_back(joint.at);
        const bool isOne =
            !joint.isAny() || (joint.isStraight() && (!common || std::abs(joint.ratio() - *common) <= kSame));
        if (isOne) continue;
        // Without a common ratio the point drops square onto the line, which is the shortest move.
        // Between 0 and (4, 0, 0), a point at (1, 0.001, 0) gets the share 4 / 16 = 0.25 and comes
        // to (1, 0, 0).
        const double share = common.value_or(dot(joint.at - joint.before, joint.way) / joint.way.length2());
        places.back() = joint.before + share * joint.way;
        if (distance(places.back(), joint.at) > allowed) return;
    }
    for (int row = 0; row < net.rows(); ++row)
        if (places[row] != joints[row].at) net.move(i, row, places[row]);
}

/// From the first point of a row, or back from the last one.
void partEnd(const Net& net, int row, bool fromLast, double allowed) {
    constexpr double kTogether = 1e-6, kApart = 2e-6;
    const int last = net.along().cvCount() - 1, step = fromLast ? -1 : 1, first = fromLast ? last : 0;
    const Point end = net.at(first, row);
    int count = 1;
    while (count <= last && distance(net.at(first + step * count, row), end) <= kTogether) ++count;
    // A row that lies in one point has no way to go. Of three points together the last comes to
    // 4e-6 from the end and was within 1e-6 of it, so it moves by less than the 6e-6 tested here.
    if (count == 1 || count > last || count * kApart > allowed) return;
    const Vector way = net.at(first + step * count, row) - end;
    // Measured from the end point, which stays. As kApart is more than kTogether, a moved point no
    // longer counts as lying with it.
    for (int i = 1; i < count; ++i) net.move(first + step * i, row, end + way * (i * kApart / way.length()));
}

}  // namespace

void MS_straighten_at_knots(zq_surface& surface, double allowed) {
    for (const bool v : {false, true}) {
        const Net net{surface, v};
        const auto& [degree, spans, form, pole, knots] = net.along();
        // With degree 1 the test below would compare a knot with itself and take each inner point.
        if (degree < 2 || form == ZQ_FORM_PERIODIC) continue;
        // The first and last points lack a neighbour. With degree 3 and knots 0 0 0 1 1 1 2 2 2,
        // knots[3] equals knots[5], so point 3 lies on knot 1.
        for (int i = 1; i + 1 < net.along().cvCount(); ++i)
            if (knots[i] == knots[i + degree - 1]) straighten(net, i, allowed);
    }
}

void MS_part_end_points(zq_surface& surface, double allowed) {
    for (const auto& [v, fromLast] :
         {std::pair(false, false), std::pair(true, false), std::pair(true, true), std::pair(false, true)}) {
        const Net net{surface, v};
        for (int row = 0; row < net.rows(); ++row) partEnd(net, row, fromLast, allowed);
    }
}
