/*
 * Bends one edge of a surface onto a neighbour up to position, tangent plane or curvature, and
 * measures how well they meet. Rows of control vertices are fitted from the edge inwards, since
 * each derivative across the edge builds on the lower ones; then the joint is measured span by
 * span, and spans that are still off get a knot before the next round. All of this sees the
 * surface through a view that counts rows from the chosen edge. For a part of an edge, that part
 * is cut out, changed and copied back into the surface.
 */
#include "geometry/surfaces/edge_alignment.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

namespace {
using Eigen::Vector3d;

constexpr double kInfinite = std::numeric_limits<double>::infinity();
constexpr double kMostParts = 500;  ///< spans shorter than this part of the edge aren't split

struct SurfacePoint {
    Vector3d p, u, v, uu, uv, vv;
    Vector3d normal;  ///< of length 1, or 0 where there is none

    SurfacePoint(const zq_surface& s, const double* at) {
        // A failed evaluation yields an infinite position and no normal. The second derivatives
        // are then not set, so the normal has to be checked before `bend` is used.
        if (zq_eval2_2(at[0], at[1], &s, p.data(), u.data(), v.data(), uu.data(), uv.data(), vv.data()) != 0)
            p.setConstant(kInfinite), u.setZero(), v.setZero();
        normal = u.cross(v);
        const double area = normal.norm();
        if (area > 1e-12 * u.norm() * v.norm())
            normal /= area;
        else
            normal.setZero();
    }
    /// The second derivative along the normal on a way that leaves with this speed.
    double bend(const Vector3d& speed) const {
        // Finds a and b with speed = a * u + b * v from the dot products, which works for tangents
        // that are neither perpendicular nor of length 1. The result grows with the square of the
        // speed; at speed 1 it is the normal curvature. Needs a point that has a normal, or the
        // determinant is zero.
        const double uu1 = u.dot(u), uv1 = u.dot(v), vv1 = v.dot(v), det = uu1 * vv1 - uv1 * uv1;
        const double a = (vv1 * u.dot(speed) - uv1 * v.dot(speed)) / det;
        const double b = (uu1 * v.dot(speed) - uv1 * u.dot(speed)) / det;
        return normal.dot(a * a * uu + 2 * a * b * uv + b * b * vv);
    }
};

/// A surface seen from one of its edges.
template <class Surface>
struct EdgeView {
    Surface& surface;
    SurfaceEdge edge;

    auto& along() const { return edge.constantV ? surface.u : surface.v; }
    auto& across() const { return edge.constantV ? surface.v : surface.u; }
    auto* cv(int row, int i) const {
        if (edge.atEnd) row = across().cvCount() - 1 - row;
        return edge.constantV ? surface.cv(i, row) : surface.cv(row, i);
    }
    double share(double t) const { return (t - along().start()) / (along().end() - along().start()); }
    SurfacePoint at(double t) const {
        const double fixed = edge.atEnd ? across().end() : across().start();
        const double uv[] = {edge.constantV ? t : fixed, edge.constantV ? fixed : t};
        return SurfacePoint(surface, uv);
    }
    // The point of the neighbour that belongs to this parameter. The assignment goes by the share
    // of the edge and not by a search, so a poor assignment shows up as a gap.
    SurfacePoint opposite(const JointNeighbour& neighbour, double t) const {
        double uv[2];
        neighbour.at(share(t), uv);
        return SurfacePoint(*neighbour.surface, uv);
    }
    /// Parameters spread over each span that isn't empty, up to its ends. At knots they stay on its own side: curvatures may
    /// jump there.
    template <class Visit>
    void sample(int perSpan, Visit visit) const {
        const auto& d = along();
        for (int span = 0; span < d.spans; ++span) {
            const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
            // Inner span ends are drawn in by a ten-millionth of the span. With four steps on an
            // inner span from 0 to 1, the places are 1e-7, 0.25, 0.5, 0.75 and 1 - 1e-7.
            const double first = from == d.start() ? 0 : 1e-7, last = to == d.end() ? 1 : 1 - 1e-7;
            if (to > from)
                for (int k = 0; k <= perSpan; ++k)
                    visit(std::lerp(from, to, std::clamp(static_cast<double>(k) / perSpan, first, last)),
                          span);
        }
    }
};

// A direction that is periodic across the edge has no edge there, so such a surface is refused
// together with unsound ones and a neighbour without an assignment.
bool usable(const zq_surface& s, SurfaceEdge edge, const JointNeighbour& neighbour) {
    return nurbs::isSound(&s) && s.dim == 3 && s.rational >= 0 && neighbour.at &&
           nurbs::isSound(neighbour.surface) && neighbour.surface->dim == 3 &&
           (edge.constantV ? s.v : s.u).form != ZQ_FORM_PERIODIC;
}

JointDeviation larger(const JointDeviation& a, const JointDeviation& b) {
    return {std::max(a.gap, b.gap), std::max(a.angle, b.angle), std::max(a.curvature, b.curvature)};
}

// The comparisons rely on the orders being ranked from Position over Tangent to Curvature.
// Deviations above the order asked for are ignored.
bool within(const JointDeviation& d, JointOrder order, const JointDeviation& tolerances) {
    return d.gap <= tolerances.gap && (order < JointOrder::Tangent || d.angle <= tolerances.angle) &&
           (order < JointOrder::Curvature || d.curvature <= tolerances.curvature);
}

// Compares two points that should coincide. Opposite normals count as equal planes, and the
// curvature then changes its sign. Without a normal on one side, angle and curvature are infinite,
// so such a place can't pass as a good joint.
JointDeviation compare(const SurfacePoint& own, const SurfacePoint& other, const Vector3d& tangent,
                       double flat) {
    const double gap = (own.p - other.p).norm();
    if (own.normal.isZero() || other.normal.isZero()) return {gap, kInfinite, kInfinite};
    const double cosine = own.normal.dot(other.normal);
    // The arc tangent stays accurate for tiny angles, where an arc cosine would lose most of its
    // digits.
    const double angle = std::atan2(own.normal.cross(other.normal).norm(), std::abs(cosine));
    const Vector3d across = other.normal.cross(tangent).normalized();
    const double a = own.bend(across) * (cosine < 0 ? -1 : 1), b = other.bend(across);
    // The difference is relative to the larger curvature: 0.10 against 0.08 gives 0.2. The floor
    // keeps two nearly flat surfaces from getting a huge ratio out of tiny values.
    return {gap, angle, std::abs(a - b) / std::max({std::abs(a), std::abs(b), flat})};
}

/// The deviation in each span.
template <class Surface>
std::vector<JointDeviation> measureSpans(const EdgeView<Surface>& view, const JointNeighbour& neighbour) {
    // A polyline over a few places is enough for the length, which only sets the floor for
    // curvatures: that of a radius a hundred times as long as the edge.
    double length = 0;
    Vector3d last = view.at(view.along().start()).p;
    view.sample(4, [&](double t, int) {
        const Vector3d p = view.at(t).p;
        length += (p - last).norm();
        last = p;
    });
    std::vector<JointDeviation> spans(view.along().spans);
    view.sample(20, [&](double t, int span) {
        const SurfacePoint own = view.at(t);
        const Vector3d& tangent = view.edge.constantV ? own.u : own.v;
        spans[span] = larger(spans[span], compare(own, view.opposite(neighbour, t), tangent, 0.01 / length));
    });
    return spans;
}

JointDeviation worst(const std::vector<JointDeviation>& spans) {
    JointDeviation all;
    for (const JointDeviation& d : spans) all = larger(all, d);
    return all;
}

/// Where the joint crosses a knot of the neighbour, as a share of the edge, and how many derivatives go on there.
struct Crossing {
    double share;
    int smooth;
    bool atV;
};
// Follows the path of the joint through the neighbour's parameters in small steps and looks for
// knots between two steps, first in u and then in v. The ends of the neighbour's domain are not
// counted.
std::vector<Crossing> crossedKnots(const JointNeighbour& neighbour) {
    std::vector<Crossing> found;
    for (const int c : {0, 1}) {
        const auto& d = c == 0 ? neighbour.surface->u : neighbour.surface->v;
        const auto parameter = [&](double share) {
            double uv[2];
            neighbour.at(share, uv);
            return uv[c];
        };
        const int steps = 4 * (neighbour.surface->u.spans + neighbour.surface->v.spans) + 16;
        double before = parameter(0);
        for (int i = 1; i <= steps; ++i) {
            const double after = parameter(static_cast<double>(i) / steps);
            const auto [low, high] = std::minmax(before, after);
            // The lower limit is left out and the upper one taken in, so a knot hit exactly by a
            // step on a path that keeps its direction is found once.
            auto knot = std::ranges::upper_bound(d.knots, std::max(low, d.start()));
            while (knot != d.knots.end() && *knot <= high && *knot < d.end()) {
                const auto next = std::upper_bound(knot, d.knots.end(), *knot);
                double from = static_cast<double>(i - 1) / steps, to = static_cast<double>(i) / steps;
                for (int k = 0; k < 50; ++k) {
                    const double middle = (from + to) / 2;
                    ((parameter(middle) < *knot) == (before < after) ? from : to) = middle;
                }
                // `next` is the first larger knot, so the distance is the multiplicity. In degree
                // 3, a single knot lets 2 derivatives go on and a double one 1.
                if (to < 1) found.push_back({to, d.degree - static_cast<int>(next - knot), c == 1});
                knot = next;
            }
            before = after;
        }
    }
    return found;
}

/// Where the neighbour's curvature jumps, it does so in all directions but that of its knot line: only a surface that runs on
/// along this line can follow. Its tangents across the edge lean over to it, less and less towards the next such line and the
/// corners.
class Leaning {
 public:
    Leaning(const EdgeView<zq_surface>& view, const JointNeighbour& neighbour,
            const std::vector<Crossing>& crossings) {
        for (const Crossing& crossing : crossings) {
            // Where two derivatives go on, the curvature doesn't jump and nothing has to lean.
            if (crossing.smooth > 1) continue;
            const double t = std::lerp(view.along().start(), view.along().end(), crossing.share);
            const SurfacePoint own = view.at(t), other = view.opposite(neighbour, t);
            const Vector3d& first = view.edge.constantV ? own.v : own.u;
            // A knot of v is a line of constant v, and that line runs along u.
            Vector3d line = crossing.atV ? other.u : other.v;
            if (first.dot(line) < 0) line = -line;
            // The angle has a sign, seen around the neighbour's normal, and leads from the current
            // tangent to the knot line. Lines more than one radian away are left out, as following
            // them would shear the surface strongly.
            const double angle = std::atan2(other.normal.dot(first.cross(line)), first.dot(line));
            if (std::abs(angle) < 1) m_angles.insert({crossing.share, angle});
        }
        // The corners are held at 0, but only if there is a line to follow; an empty map means no
        // leaning at all.
        if (!m_angles.empty()) m_angles.insert({{0, 0}, {1, 0}});
    }
    // Interpolates between the nearest entries. With an angle of 0.2 at share 0.25 and 0 at the
    // corners, share 0.125 gives 0.1. Outside the entries, and at share 1, the answer is 0.
    double at(double share) const {
        const auto next = m_angles.upper_bound(share);
        if (next == m_angles.begin() || next == m_angles.end()) return 0;
        const auto last = std::prev(next);
        return std::lerp(last->second, next->second, (share - last->first) / (next->first - last->first));
    }

 private:
    std::map<double, double> m_angles;  ///< by share of the edge
};

/// By how much the derivative across the edge has to change, the lower ones being right. A tangent gets this length, and turns
/// in its plane by this angle.
Vector3d missing(const SurfacePoint& own, const SurfacePoint& other, bool constantV, int order, double length,
                 double turn, const double* direction) {
    const Vector3d& n = other.normal;
    // Without a given direction the change goes along the neighbour's normal, and the slope below
    // is 1.
    const Vector3d way = direction ? Vector3d(direction).normalized() : n;
    // With a direction, just the part of the gap along it is closed.
    if (order == 0) return direction ? Vector3d((other.p - own.p).dot(way) * way) : Vector3d(other.p - own.p);
    const Vector3d& first = constantV ? own.v : own.u;
    const double slope = n.dot(way);
    // This also covers a neighbour without a normal. The place then asks for no change, and the
    // deviation remains for the measurement to report.
    if (std::abs(slope) < 1e-3) return Vector3d::Zero();  // no way leads there
    // The neighbour's bend is taken for the surface's own first derivative, which is why the
    // tangent row has to be fitted before. Only the part along the normal is corrected.
    if (order == 2) return (other.bend(first) - n.dot(constantV ? own.vv : own.uu)) / slope * way;
    // Slides the tangent along the way until it lies in the neighbour's plane. For the normal (0,
    // 0, 1), the tangent (1, 0, 0.5) becomes (1, 0, 0).
    const Vector3d inPlane = first - first.dot(n) / slope * way;
    const double now = inPlane.norm();
    // A fixed direction leaves no freedom for length and turn, so they are not used then.
    if (direction || now == 0) return inPlane - first;
    return Eigen::AngleAxisd(turn, n) * inPlane * (length / now) - first;
}

const Vector3d& acrossEdge(const EdgeView<zq_surface>& view, const SurfacePoint& p) {
    return view.edge.constantV ? p.v : p.u;
}

/// How far a tangent across the edge leans over from the right angle, in the neighbour's plane.
double leanOf(const EdgeView<zq_surface>& view, const SurfacePoint& own, const Vector3d& normal) {
    const Vector3d& first = acrossEdge(view, own);
    Vector3d upright = normal.cross(view.edge.constantV ? own.u : own.v);
    // The perpendicular may point away from the surface's tangent, depending on the edge; it is
    // turned to the same side so that the angle stays within a quarter turn.
    if (upright.dot(first) < 0) upright = -upright;
    return std::atan2(normal.dot(upright.cross(first)), upright.dot(first));
}

/// Fits the row of this order to a change of the derivative across the edge. The rows up to `last` go along.
template <class Change>
bool moveRow(const EdgeView<zq_surface>& view, int order, int last, Change change) {
    const auto& along = view.along();
    const auto& across = view.across();
    const int p = across.degree, m = along.degree, rational = view.surface.rational;
    double table[(nurbs::kMaxOrder + 1) * (nurbs::kMaxDegree + 1)];
    nurbs::basisDerivatives(across.knots.data(), p, view.edge.atEnd ? across.spans - 1 : 0,
                            view.edge.atEnd ? across.end() : across.start(), order, table);
    // How strongly this derivative responds to the row of the same number. For one cubic span on
    // [0, 1] the first derivative has 3, so a change by 6 needs a shift of 2. Rows further in have
    // no effect on it as long as the knots at the edge are as multiple as the degree.
    const double effect = table[order * (p + 1) + (view.edge.atEnd ? p - order : order)];

    nurbs::Polygon shift{m, along.spans, 3, along.knots, std::vector<double>(3 * along.cvCount())};
    const bool periodic = along.form == ZQ_FORM_PERIODIC;
    nurbs::NormalEquations fit(shift, periodic);
    view.sample(2 * m + 2, [&](double t, int span) {
        double basis[nurbs::kMaxDegree + 1], weight = rational ? 0 : 1;
        nurbs::basisValues(along.knots.data(), m, span, t, basis);
        // With weights, the vertices hold coordinates multiplied by them. The shift is fitted in
        // that form and has to be larger by the weight that the edge has at this place.
        for (int i = 0; rational && i <= m; ++i) weight += basis[i] * view.cv(0, span + i)[3];
        const Vector3d target = change(view.at(t), t) * (weight / effect);
        // A periodic edge has no corners, so none of its places gets the high weight.
        const bool corner = !periodic && (t == along.start() || t == along.end());
        fit.add(span, basis, target.data(), corner ? 1e4 : 1);  // other joints end there
    });
    // A failed fit returns before any vertex has been touched.
    if (!fit.solve(shift)) return false;
    if (along.form == ZQ_FORM_CLOSED)  // its seam stays one line
        for (int c = 0; c < 3; ++c) {
            double &a = shift.cv(0)[c], &b = shift.cv(along.cvCount() - 1)[c];
            // The first and last vertices are one point of a closed surface, and separate shifts
            // would tear it open.
            a = b = (a + b) / 2;
        }
    for (int row = order; row <= std::max(order, last); ++row)
        for (int i = 0; i < along.cvCount(); ++i) {
            double* cv = view.cv(row, i);
            // Rows that go along have weights of their own. Scaling by their ratio moves their
            // actual points by the same amount as those of the fitted row.
            const double share = rational ? cv[3] / view.cv(order, i)[3] : 1;
            for (int c = 0; c < 3; ++c) cv[c] += share * shift.cv(i)[c];
        }
    zq_boxdel(&view.surface);
    return true;
}

/// The knot that helps a span most: one that the neighbour has there, one more at an end where the neighbour bends
/// suddenly, or else the middle.
double helpfulKnot(const zq_surface::Direction& along, double from, double to,
                   const std::vector<Crossing>& crossings) {
    // Knots right beside each other would leave a span too short to bend.
    const double near = 0.05 * (to - from), middle = (from + to) / 2;
    double best = middle, distance = kInfinite;
    for (const Crossing& crossing : crossings) {
        double t = std::lerp(along.start(), along.end(), crossing.share);
        if (t < from - near || t > to + near) continue;
        // A crossing close to a knot that exists already is treated as lying on it. Another knot
        // there makes sense only where the neighbour's curvature jumps and the multiplicity is
        // still below the degree.
        const auto own = std::ranges::find_if(along.knots, [&](double k) { return std::abs(k - t) < near; });
        if (own != along.knots.end()) {
            t = *own;
            if (crossing.smooth > 1 || std::ranges::count(along.knots, t) >= along.degree) continue;
        }
        // The first fitting crossing beats the plain middle because the distance starts as
        // infinite. In a span from 0 to 1, crossings at 0.3 and 0.6 lead to 0.6.
        if (std::abs(t - middle) < distance) best = t, distance = std::abs(t - middle);
    }
    return best;
}

}  // namespace

JointDeviation measureJoint(const zq_surface& surface, SurfaceEdge edge, const JointNeighbour& neighbour) {
    if (!usable(surface, edge, neighbour)) return {kInfinite, kInfinite, kInfinite};
    return worst(measureSpans(EdgeView<const zq_surface>{surface, edge}, neighbour));
}

// Works in place. A result of false after the first fits still leaves the surface changed, with
// the deviations that remain; an unusable input is returned untouched with infinite ones.
JointAlignment alignEdge(zq_surface& surface, SurfaceEdge edge, const JointNeighbour& neighbour,
                         JointOrder order, const JointDeviation& asked, int maxSpans,
                         const JointManner& manner) {
    if (!usable(surface, edge, neighbour)) return {false, {kInfinite, kInfinite, kInfinite}};
    // An edge that must not move can't close its gap, so the gap isn't held against it.
    const JointDeviation tolerances{manner.keepsEdge ? kInfinite : asked.gap, asked.angle, asked.curvature};
    const EdgeView<zq_surface> view{surface, edge};
    const int rows = static_cast<int>(order);
    zq_srf_mek(&surface, edge.constantV ? -2 : 0, edge.constantV ? 0 : -2);
    // One row more than those that move, or the opposite edge would move as well.
    if (view.across().degree < rows + 1 && order != JointOrder::Position)
        zq_srf_up_mu_mv(&surface, edge.constantV ? surface.u.degree : rows + 1,
                        edge.constantV ? rows + 1 : surface.v.degree);
    const std::vector<Crossing> crossings = crossedKnots(neighbour);
    for (;;) {
        // The order matters: the change asked of a row is computed from the surface as the rows
        // before have left it.
        for (int row = manner.keepsEdge ? 1 : 0; row <= rows; ++row) {
            const Leaning leaning(
                view, neighbour,
                order == JointOrder::Curvature && row == 1 ? crossings : std::vector<Crossing>());
            // Measured again for each row, since moving the edge can change the tangents at its
            // corners.
            const double startLength = acrossEdge(view, view.at(view.along().start())).norm(),
                         endLength = acrossEdge(view, view.at(view.along().end())).norm();
            const auto change = [&](const SurfacePoint& own, double t) {
                const SurfacePoint other = view.opposite(neighbour, t);
                const double share = view.share(t);
                const double length = manner.evenLengths ? std::lerp(startLength, endLength, share)
                                                         : acrossEdge(view, own).norm();
                // Given leans are absolute, so the lean that is there already is subtracted; the
                // angles from crossed knots are measured from the current tangent.
                const double turn = manner.leans ? std::lerp(manner.leans[0], manner.leans[1], share) -
                                                       leanOf(view, own, other.normal)
                                                 : leaning.at(share);
                return missing(own, other, edge.constantV, row, length, turn, manner.direction);
            };
            if (!moveRow(view, row,
                         row > 0               ? row
                         : manner.takesAllRows ? view.across().cvCount() - 1
                                               : rows,
                         change))
                return {false, measureJoint(surface, edge, neighbour)};
        }
        const std::vector<JointDeviation> spans = measureSpans(view, neighbour);
        const JointDeviation left = worst(spans);
        if (within(left, order, tolerances)) return {true, left};
        // A longer span next to one that is off goes as well: its error would swing on into the shorter one.
        const double* ends = &view.along().knots[view.along().degree - 1];
        const int count = view.along().spans;
        const auto length = [&](int i) { return ends[i + 1] - ends[i]; };
        const auto off = [&](int i, int by) {
            return i >= 0 && i < count && !within(spans[i], order, tolerances) &&
                   length(by) > 1.5 * length(i);
        };
        // Where two conditions contradict each other, ever shorter spans would only fold the surface.
        const double shortest = (ends[count] - ends[0]) / kMostParts;
        std::vector<double> knots;
        for (int i = 0; i < count; ++i)
            if (length(i) > shortest &&
                (!within(spans[i], order, tolerances) || off(i - 1, i) || off(i + 1, i)))
                knots.push_back(helpfulKnot(view.along(), ends[i], ends[i + 1], crossings));
        knots.erase(std::ranges::unique(knots).begin(), knots.end());  // two spans can share one
        // Stops when no span may be split any more or the limit would be passed; the surface keeps
        // its last fit.
        if (knots.empty() || view.along().spans + static_cast<int>(knots.size()) > maxSpans)
            return {false, left};
        for (const double t : knots)
            zq_srf_add_kn(t, 1 + static_cast<int>(std::ranges::count(view.along().knots, t)),
                          edge.constantV ? 0 : 1, &surface, 1e-9);
    }
}

// Copies the strip of a surface between two parameters along the edge. Null also stands for a
// range that covers the whole edge, which tells editPart to work on the surface itself. The caller
// owns the strip.
zq_surface* MS_trim_to_edge_range(const zq_surface* surface, SurfaceEdge edge, double from, double to) {
    if (!nurbs::isSound(surface)) return nullptr;
    const auto& d = edge.constantV ? surface->u : surface->v;
    const double near = 1e-9 * (d.end() - d.start());
    if (from <= d.start() + near && to >= d.end() - near) return nullptr;
    ZqOwned<zq_surface> part(zq_copy(surface));
    return nurbs::partIn(*part, !edge.constantV, from, to) == 0 ? part.release() : nullptr;
}

namespace {

/// Changes a part of an edge and so many rows behind it as if it were all there is.
template <class Edit>
auto editPart(zq_surface& surface, SurfaceEdge edge, double from, double to, int rows, Edit edit) {
    ZqOwned<zq_surface> part(MS_trim_to_edge_range(&surface, edge, from, to));
    if (!part) return edit(surface);

    const int direction = edge.constantV ? 0 : 1;
    const EdgeView<zq_surface> view{surface, edge};
    zq_srf_mek(&surface, 0, 0);
    // Knots as multiple as the degree, so that no more than the next span goes along
    for (const double t : {from, to}) zq_srf_add_kn(t, view.along().degree, direction, &surface, 1e-9);
    part.reset(MS_trim_to_edge_range(&surface, edge, from, to));
    const auto result = edit(*part);

    const EdgeView<zq_surface> changed{*part, edge};
    // The edit may have raised degrees and added knots. The surface follows in both, so that the
    // vertices of strip and surface correspond one to one again.
    zq_srf_up_mu_mv(&surface, part->u.degree, part->v.degree);
    const auto& knots = changed.along().knots;
    for (auto t = knots.begin(); t != knots.end(); t = std::upper_bound(t, knots.end(), *t))
        zq_srf_add_kn(*t, static_cast<int>(std::ranges::count(knots, *t)), direction, &surface, 1e-9);
    const auto& own = view.along().knots;
    // At a knot as multiple as the degree, the vertex with the index of its first entry lies on
    // it. For the cubic knots 0 0 0 0.5 0.5 0.5 1 1 1 and a start at 0.5, that is vertex 3.
    const int first = static_cast<int>(std::ranges::lower_bound(own, from - 1e-9) - own.begin());
    // Copies the edge and the rows that the order involves, weights included; the rows behind keep
    // what the surface had.
    for (int row = 0; row <= rows; ++row)
        for (int i = 0; i < changed.along().cvCount(); ++i)
            std::copy_n(changed.cv(row, i), surface.stride(), view.cv(row, first + i));
    zq_boxdel(&surface);
    return result;
}

}  // namespace

JointAlignment alignEdgePart(zq_surface& surface, SurfaceEdge edge, double from, double to,
                             const JointNeighbour& neighbour, JointOrder order,
                             const JointDeviation& tolerances, int maxSpans, const JointManner& manner) {
    if (!usable(surface, edge, neighbour)) return {false, {kInfinite, kInfinite, kInfinite}};
    // The deviations returned are those of the part, not of the whole edge.
    return editPart(surface, edge, from, to, static_cast<int>(order), [&](zq_surface& part) {
        return alignEdge(part, edge, neighbour, order, tolerances, maxSpans, manner);
    });
}

// Changes how the surface leaves the edge without moving the edge, by amounts that run evenly from
// one end of the part to the other. False for order Position, a periodic direction across, or too
// few rows or too low a degree for the order.
bool stretchEdge(zq_surface& surface, SurfaceEdge edge, double from, double to, JointOrder order,
                 double atStart, double atEnd) {
    const int row = static_cast<int>(order);
    const auto& across = edge.constantV ? surface.v : surface.u;
    if (row == 0 || !nurbs::isSound(&surface) || surface.dim != 3 || surface.rational < 0 ||
        across.form == ZQ_FORM_PERIODIC || across.cvCount() <= row || across.degree < row)
        return false;
    zq_srf_mek(&surface, edge.constantV ? -2 : 0, edge.constantV ? 0 : -2);
    return editPart(surface, edge, from, to, row, [&](zq_surface& part) {
        const EdgeView<zq_surface> view{part, edge};
        return moveRow(view, row, row, [&](const SurfacePoint& own, double t) {
            const double amount = std::lerp(atStart, atEnd, view.share(t));
            // For the first derivative the amount is a factor: 1.5 adds half of it and 1 changes
            // nothing. For the second, that multiple of the first is added and 0 changes nothing;
            // being tangential, it leaves the part along the normal alone.
            return Vector3d(acrossEdge(view, own) * (row == 1 ? amount - 1 : amount));
        });
    });
}
