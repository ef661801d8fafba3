/*
 * Finds the control points that a pulled place moves, and writes the equations that keep smooth
 * joints and poles intact. The constructors read the points once and look for joints and poles in
 * them. Calls of follow() add up their marks in m_follows; release() spreads these to tied points
 * in m_moves and makes those the model's variables. holdTogether() reads m_moves, so it needs
 * release() to have run, and takes its factors from the points as first read.
 */
#include "shapes/rebuild/pulled_net.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "shapes/rebuild/shape_pull.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

using Direction = zq_surface::Direction;

constexpr double kStay = 1;
constexpr double kSameWay = 1.5e-3;  // about a twelfth of a degree

/// The mean of what decides about a control point.
double middleOf(const Direction& row, int point) {
    // For a cubic on the knots 0 0 0 1 1 1, point 1 gets (0 + 0 + 1) / 3.
    const auto first = row.knots.begin() + point;
    return std::accumulate(first, first + row.degree, 0.0) / row.degree;
}

struct PointRange {
    int first, last;
};

/// So many of the range's points that lie nearest to a place, and whether only these do.
std::pair<PointRange, bool> nearestOf(const Direction& row, double t, const PointRange& range, int wanted) {
    // Windows of `wanted` neighbouring points are compared by the mean of their middles. Distances
    // within this margin count as equal, or rounding would pick a side in an even layout.
    const double same = 1e-9 * (row.end() - row.start());
    PointRange nearest{};
    double least = HUGE_VAL;
    bool isOnlyOne = true;
    for (int first = range.first; first + wanted <= range.last + 1; ++first) {
        double middle = 0;
        for (int i = first; i < first + wanted; ++i) middle += middleOf(row, i) / wanted;
        const double off = std::abs(middle - t);
        if (off > least + same) continue;
        isOnlyOne = off < least - same;
        nearest = {first, first + wanted - 1}, least = off;
    }
    return {nearest, isOnlyOne};
}

/// On a knot that is next to it: shares of a shape that was turned round are rounded.
double onKnot(const Direction& row, double t) {
    // The knot's exact value is returned because deciding() counts its copies by equality.
    const auto next = std::ranges::lower_bound(row.knots, t - ZQ_tol_knot);
    return next != row.knots.end() && *next <= t + ZQ_tol_knot ? *next : t;
}

/// The control points that have a say at a place, as far as they are wanted. Where as many lie on either side, neither side is pulled more.
PointRange deciding(const Direction& row, double place, int reach, bool hasTangents) {
    const double t = onKnot(row, place);
    int span = row.spans - 1;  // the last one that begins before t, or there
    while (span > 0 && (row.knots[span + row.degree - 1] > t ||
                        row.knots[span + row.degree] <= row.knots[span + row.degree - 1]))
        --span;
    // At a knot, as many points of the span lose their influence as the knot has copies: the last
    // ones, or at the shape's end the first ones. A cubic is left with three points at a single
    // knot, and with one at a threefold knot.
    const auto copies = int(std::ranges::count(row.knots, t));
    PointRange range{span, span + row.degree};
    if (t >= row.end())
        range.first = range.last - row.degree + std::min(copies, row.degree);
    else
        range.last -= std::min(copies, row.degree);
    const int least = hasTangents ? 2 : 1, size = range.last - range.first + 1;
    if (size < least) {
        // One point can't set a tangent, so the next one joins it, or at the shape's end the one
        // before.
        t < row.end() ? ++range.last : --range.first;
    } else if (reach > 0 && std::max(reach, least) < size) {
        const int wanted = std::max(reach, least);
        // When two windows are equally near, the count changes by one. At a single knot of an even
        // cubic, a reach of 2 finds two such pairs and takes the middle point alone; with tangents
        // two is the least, so all three are taken.
        const auto [nearest, isOnlyOne] = nearestOf(row, t, range, wanted);
        return isOnlyOne ? nearest : nearestOf(row, t, range, wanted > least ? wanted - 1 : wanted + 1).first;
    }
    return range;
}

// Equal weights cancel out, so a rational shape whose weights all match the first counts as
// unweighted.
template <class Shape>
bool isWeighted(const Shape& shape) {
    const int stride = shape.stride();
    for (size_t i = 0; shape.rational > 0 && i < shape.cvs.size(); i += stride)
        if (std::abs(shape.cvs[i + shape.dim] - shape.cvs[shape.dim]) > 1e-12) return true;
    return false;
}

}  // namespace

PulledNet::PulledNet(const zq_spline& curve) : m_counts{curve.cvCount(), 1}, m_follows(curve.cvCount()) {
    m_directions[0] = {curve.degree, curve.spans, curve.form, 0, curve.knots};
    for (int i = 0; i < m_counts[0]; ++i) m_points.push_back(nurbs::controlPoint(curve, i));
    findJoints(false, isWeighted(curve));
}

PulledNet::PulledNet(const zq_surface& surface)
    : m_directions{surface.u, surface.v},
      m_counts{surface.u.cvCount(), surface.v.cvCount()},
      m_follows(size_t(m_counts[0]) * m_counts[1]) {
    for (int j = 0; j < m_counts[1]; ++j)
        for (int i = 0; i < m_counts[0]; ++i) m_points.push_back(nurbs::controlPoint(surface, i, j));
    for (const bool alongV : {false, true}) findJoints(alongV, isWeighted(surface));
    for (const int edge : {0, 1, 2, 3})
        if (zq_q_srf_sing(&surface, edge)) findPole(edge);
}

// Where `degree` knots coincide, the shape passes through a control point. On a cubic with knots 0
// 0 0 1 1 1 2 2 2 these are points 0, 3 and 6, and 3 may be a joint. The ends count only as the
// seam of a closed row, and a row whose ends lack such knots gets no joints at all.
void PulledNet::findJoints(bool alongV, bool isWeighted) {
    const Direction& row = m_directions[alongV];
    const int last = row.cvCount() - 1;
    if (row.degree < 2) return;
    std::vector<int> places;
    for (int i = 0; i <= last; ++i)
        if (row.knots[i] == row.knots[i + row.degree - 1]) places.push_back(i);
    if (places.empty() || places.front() != 0 || places.back() != last) return;
    const bool isRing = row.form == ZQ_FORM_CLOSED;
    for (size_t n = isRing ? 0 : 1; n + 1 < places.size(); ++n) {
        const int at = places[n], before = n == 0 ? last : at;  // the same place
        Joint joint{{before - 2, before - 1, at, at + 1, at + 2}, {}};
        if (!runsOn(alongV, joint)) continue;
        constexpr int kRoom = 5;  // for what keeps the curvature here and at the next one
        // Curvature takes two points on either side. At five apart, neighbouring joints have their
        // own; at four, both would claim the same one. Weighted shapes are left out, as the
        // factors are those of plain polynomials.
        const int next = places[n + 1] - at, previous = before - (n == 0 ? places.end()[-2] : places[n - 1]);
        if (std::min(next, previous) >= kRoom && !isWeighted) keepCurvature(alongV, before, joint);
        m_joints[alongV].push_back(std::move(joint));
    }
}

/// Finds out how much longer the control polygon's legs are behind the joint. False where it has a corner.
bool PulledNet::runsOn(bool alongV, Joint& joint) const {
    double products = 0, squares = 0;
    for (int across = 0; across < m_counts[!alongV]; ++across) {
        const auto [arriving, leaving] = legs(alongV, joint, across);
        const double along = dot(arriving, leaving), lengths = arriving.length() * leaving.length();
        if (lengths <= ZQ_tol_dist * ZQ_tol_dist) continue;  // in a pole
        if (along <= 0 || cross(arriving, leaving).length() > kSameWay * lengths) return false;
        products += along, squares += arriving.length2();
    }
    if (!(squares > 0)) return false;
    // One ratio serves all rows, by least squares. Legs of 2 and then 3 in a line give 1.5 and the
    // factors -1.5, 2.5, -1, which on points 0, 2 and 5 add up to 0.
    const double ratio = products / squares;
    joint.conditions.push_back({0, -ratio, 1 + ratio, -1, 0});
    return true;
}

/// Where the curvature runs on as well, its condition is added.
void PulledNet::keepCurvature(bool alongV, int before, Joint& joint) const {
    const Direction& row = m_directions[alongV];
    const int at = joint.points[2];
    // runsOn() has stored the negative ratio there, so it has to come first.
    const double ratio = -joint.conditions[0][1];
    const double behind =
        (row.knots[at + row.degree] - row.knots[at]) / (row.knots[at + row.degree + 1] - row.knots[at]);
    const double ahead =
        (row.knots[before] - row.knots[before - 1]) / (row.knots[before] - row.knots[before - 2]);
    // This is the second derivative after the joint less the one before it, brought to the same
    // speed by the squared ratio. The factors add up to zero, so shifting the whole shape changes
    // nothing. Ratio 1 and even knots give -0.5, 1.5, 0, -1.5, 0.5.
    std::array<double, 5> bend{-ratio * ratio * ahead, ratio * ratio * (1 + ahead), 1 - ratio * ratio,
                               -1 - behind, behind};
    // Speeds may change within the same curve.
    const auto jump = [&](int across) {
        Vector sum;
        for (int k = 0; k < 5; ++k) sum += Vector(point(alongV, joint.points[k], across)) * bend[k];
        return sum;
    };
    double products = 0, squares = 0;
    for (int across = 0; across < m_counts[!alongV]; ++across) {
        const Vector leaving = legs(alongV, joint, across).second;
        products += dot(jump(across), leaving), squares += leaving.length2();
    }
    // A jump along the tangent changes speed, not curvature. Its share of the leaving leg is taken
    // out through points 2 and 3, and what remains has to vanish in each row, or the joint keeps
    // its line alone.
    const double faster = products / squares;
    bend[2] += faster, bend[3] -= faster;
    for (int across = 0; across < m_counts[!alongV]; ++across)
        if (jump(across).length() >
            kSameWay * legs(alongV, joint, across).second.length() + ZQ_tol_dist * kSameWay)
            return;
    joint.conditions.push_back(bend);
}

void PulledNet::findPole(int edge) {
    // Edges 0 and 2 are the start and end of v, 3 and 1 those of u.
    const bool alongV = edge % 2 == 0, atEnd = edge == 1 || edge == 2;
    const int last = m_counts[alongV] - 1, count = m_counts[!alongV];
    Pole pole{alongV, atEnd ? last : 0, atEnd ? last - 1 : 1};
    const auto leg = [&](int across) {
        return point(alongV, pole.ring, across) - point(alongV, pole.row, across);
    };
    for (int i = 0; i < count; ++i)
        if (leg(i).length2() > leg(pole.axes[0]).length2()) pole.axes[0] = i;
    // The second axis is the leg that spans the largest area with the longest one. The normal's
    // length is what is compared, so it is normalised only after the loop.
    for (int i = 0; i < count; ++i) {
        const Vector normal = cross(leg(pole.axes[0]), leg(i));
        if (normal.length2() > pole.normal.length2()) pole.normal = normal, pole.axes[1] = i;
    }
    // There is no plane where all legs lie in one line, and none is kept where a leg rises from it
    // by more than 0.0015 of the longest.
    pole.isTip = m_directions[alongV].degree < 2 || !pole.normal.normalize();
    for (int i = 0; i < count; ++i)
        pole.isTip |= std::abs(dot(leg(i), pole.normal)) > kSameWay * leg(pole.axes[0]).length();
    m_poles.push_back(pole);
}

/// Points on a joint go with their neighbours, so that these follow in their place.
std::vector<int> PulledNet::followers(bool alongV, double t, const PullPlace& place) const {
    const Direction& row = m_directions[alongV];
    const PointRange range = deciding(row, t, alongV ? place.reachV : place.reachU, place.hasTangents);
    int nearest = range.first;
    for (int i = range.first; i <= range.last; ++i)
        if (std::abs(middleOf(row, i) - t) < std::abs(middleOf(row, nearest) - t)) nearest = i;
    std::vector<int> found;
    for (int i = range.first; i <= range.last; ++i) {
        const auto joint = std::ranges::find_if(m_joints[alongV], [&](const Joint& joint) {
            return joint.points[2] == i || (joint.points[2] == 0 && i == m_counts[alongV] - 1);
        });
        if (joint == m_joints[alongV].end()) {
            found.push_back(i);
            continue;
        }
        // Neighbours are marked in place of the joint's own point, which spread() then frees. A
        // joint that keeps only its line adds nothing unless it is nearest or tangents are told.
        const bool isRound = joint->conditions.size() > 1;
        if (i == nearest || isRound || place.hasTangents)
            found.insert(found.end(), {joint->points[1], joint->points[3]});
        // Line and curvature are two conditions on the three inner points, which leaves one to
        // choose: too little for a place and its tangents. The outer two make up for that.
        if (isRound && place.hasTangents) found.insert(found.end(), {joint->points[0], joint->points[4]});
    }
    return found;
}

bool PulledNet::follow(const PullPlace& place) {
    const auto isInside = [](const Direction& row, double t) { return t >= row.start() && t <= row.end(); };
    const bool isCurve = m_directions[1].degree == 0;
    // Checked before anything is marked, so a refused place changes nothing. Closed shapes don't
    // wrap round here.
    if (!isInside(m_directions[0], place.u) || (!isCurve && !isInside(m_directions[1], place.v)))
        return false;
    const std::vector<int> along = followers(false, place.u, place),
                           across = isCurve ? std::vector{0} : followers(true, place.v, place);
    for (const int j : across)
        for (const int i : along) m_follows[index(false, i, j)] = true;
    for (const Pole& pole : m_poles) {  // whatever is nearest to one takes all of it along
        const Direction& row = m_directions[pole.alongV];
        const double t = pole.alongV ? place.v : place.u;
        if (std::abs(middleOf(row, pole.row) - t) > std::abs(middleOf(row, pole.ring) - t)) continue;
        for (int i = 0; i < m_counts[!pole.alongV]; ++i) {
            m_follows[index(pole.alongV, pole.row, i)] = true;
            if (!pole.isTip) m_follows[index(pole.alongV, pole.ring, i)] = true;
        }
    }
    m_turns |= place.hasTangents;
    return true;
}

/// What is tied to points that move has to be free as well.
void PulledNet::spread() {
    // m_follows stays as it was, since holdPole() has to tell points that a place asked for from
    // those taken along.
    m_moves = m_follows;
    const auto moves = [&](bool alongV, int along, int across) -> char& {
        return m_moves[index(alongV, along, across)];
    };
    for (const Pole& pole : m_poles) {
        const int count = m_counts[!pole.alongV];
        bool isPulled = false;
        for (int i = 0; i < count; ++i)
            isPulled |= moves(pole.alongV, pole.row, i) || (!pole.isTip && moves(pole.alongV, pole.ring, i));
        for (int i = 0; i < count && isPulled; ++i) {
            moves(pole.alongV, pole.row, i) = true;
            if (!pole.isTip) moves(pole.alongV, pole.ring, i) = true;
        }
    }
    for (const bool alongV : {false, true}) {
        const int form = m_directions[alongV].form, count = m_counts[alongV];
        // Points this far apart are the same: a periodic cubic of 8 spans has 11 points, and 8, 9
        // and 10 repeat 0, 1 and 2. For open rows the loop over them is empty.
        const int apart = form == ZQ_FORM_PERIODIC ? m_directions[alongV].spans
                          : form == ZQ_FORM_CLOSED ? count - 1
                                                   : count;
        for (int across = 0; across < m_counts[!alongV]; ++across) {
            for (const Joint& joint : m_joints[alongV]) {
                const auto at = [&](int k) -> char& { return moves(alongV, joint.points[k], across); };
                // The curvature condition ties the outer points too, so an inner one has to give
                // way when the outer one beside it moves.
                if (joint.conditions.size() > 1) at(1) |= at(0), at(3) |= at(4);
                at(2) |= at(1) | at(3);
            }
            for (int i = apart; i < count; ++i) {  // the same points
                char &one = moves(alongV, i, across), &other = moves(alongV, i - apart, across);
                one = other = one | other;
            }
        }
    }
}

void PulledNet::release(zq_mvls* model) {
    spread();
    for (int j = 0; j < m_counts[1]; ++j)
        for (int i = 0; i < m_counts[0]; ++i)
            if (m_moves[index(false, i, j)]) zq_mvls_var_mx(model, 0, i, j);
}

void PulledNet::holdTogether(zq_mvls* model) const {
    const auto term = [](bool alongV, int along, int across, double factor) {
        return ZqEquation::ControlPoint{0, alongV ? across : along, alongV ? along : across, factor};
    };
    for (const bool alongV : {false, true})
        for (const Joint& joint : m_joints[alongV])
            for (int across = 0; across < m_counts[!alongV]; ++across) {
                // The own point moves with either neighbour after spread(), so where it stays
                // there is nothing to hold.
                if (!m_moves[index(alongV, joint.points[2], across)]) continue;
                for (const auto& factors : joint.conditions) {
                    std::vector<ZqEquation::ControlPoint> sum;
                    for (int k = 0; k < 5; ++k)
                        if (factors[k] != 0) sum.push_back(term(alongV, joint.points[k], across, factors[k]));
                    zq_mvls_hc_stay(model, sum);
                }
            }
    // Point 0 speaks for the whole row, as spread() frees all of a pole or none of it.
    for (const Pole& pole : m_poles)
        if (m_moves[index(pole.alongV, pole.row, 0)]) holdPole(model, pole);
}

/// The ring keeps to the pole's tangent plane, which only turns where tangents are told.
void PulledNet::holdPole(zq_mvls* model, const Pole& pole) const {
    const auto term = [&](int along, int across, double factor) {
        return ZqEquation::ControlPoint{0, pole.alongV ? across : along, pole.alongV ? along : across,
                                        factor};
    };
    const auto leg = [&](int i) {
        return point(pole.alongV, pole.ring, i) - point(pole.alongV, pole.row, i);
    };
    const Vector x = leg(pole.axes[0]), y = leg(pole.axes[1]), across = cross(x, y);
    for (int i = m_counts[!pole.alongV] - 1; i >= 0; --i) {
        // These were freed only to keep the pole whole, so they are asked to stay where they are.
        for (const int row : {pole.row, pole.ring})
            if (!m_follows[index(pole.alongV, row, i)])
                zq_mvls_sc_stay(model, std::array{term(row, i, 1)}, kStay);
        if (pole.isTip) continue;
        // Without tangents the plane stands still: only the leg's part along the normal is held,
        // and the ring may shift within the plane.
        if (!m_turns) {
            zq_mvls_hc_stay(model, std::array{term(pole.ring, i, 1), term(pole.row, i, -1)},
                            pole.normal.data());
            continue;
        }
        // These write the leg as a sum of the two axes. A leg opposite to x has -1 and 0, so its
        // ring point gets 1, the pole -2 and the axis point 1: the pole stays midway between them
        // while the plane turns.
        const double alongX = dot(cross(leg(i), y), across) / across.length2(),
                     alongY = dot(cross(x, leg(i)), across) / across.length2();
        zq_mvls_hc_stay(model, std::array{term(pole.ring, i, 1), term(pole.row, i, alongX + alongY - 1),
                                          term(pole.ring, pole.axes[0], -alongX),
                                          term(pole.ring, pole.axes[1], -alongY)});
    }
}
