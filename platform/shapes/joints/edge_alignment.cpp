/*
 * Fits the control rows behind one edge of a surface to a neighbour by least squares, and samples
 * how far the joint is still off. `EdgeView` makes one case of the four edges and refers to the
 * surface itself, so each moved row shows in the next evaluation. `alignEdge` prepares the degree
 * and calls `align`, which repeats `fitRows` and `measureSpans` and adds knots until the
 * tolerances are met or `Progress` or the span limit ends it. Rows have to be fitted from the edge
 * inwards, because `missing` takes the lower orders as right. `editPart` lets the same code work
 * on a trimmed copy and carries the rows back.
 */
#include "shapes/joints/edge_alignment.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <map>
#include <optional>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/joint_knots.h"

namespace {
using Eigen::Vector3d;

constexpr double kInfinite = std::numeric_limits<double>::infinity();

struct SurfacePoint {
    Vector3d p, u, v, uu, uv, vv;
    Vector3d normal;  ///< of length 1, or 0 where there is none
    bool pole;        ///< a derivative is 0; the normal is the one that the places beside it tend to

    // Where the evaluation fails, the infinite position makes the gap to a finite point infinite,
    // and the zero derivatives mark the place as a pole.
    SurfacePoint(const zq_surface& s, const double* at) {
        if (zq_eval2_2(at[0], at[1], &s, p.data(), u.data(), v.data(), uu.data(), uv.data(), vv.data()) != 0)
            p.setConstant(kInfinite), u.setZero(), v.setZero();
        normal = u.cross(v);
        const double area = normal.norm();
        // Measured against the longer derivative, so it doesn't depend on the parametrization's
        // scale. Two long derivatives that are parallel are no pole: they get the normal 0 at
        // once, and only a pole asks `zq_eval2_normal`.
        pole = std::min(u.norm(), v.norm()) <= 1e-9 * std::max(u.norm(), v.norm());
        if (!pole && area > 1e-12 * u.norm() * v.norm())
            normal /= area;
        else if (!pole || zq_eval2_normal(at[0], at[1], &s, ZQ_AFTER, normal.data()) != 0)
            normal.setZero();
    }
    /// The second derivative along the normal on a way that leaves with this speed.
    double bend(const Vector3d& speed) const {
        // Solves a * u + b * v = speed within the tangent plane and puts a and b into the second
        // derivatives. With u of length 4 at a right angle to v and normal.uu = 8, a unit speed
        // along u gives a = 1/4 and 8 / 16 = 0.5, the curvature of radius 2. At a pole det is 0,
        // so callers have to rule poles out first.
        const double uu1 = u.dot(u), uv1 = u.dot(v), vv1 = v.dot(v), det = uu1 * vv1 - uv1 * uv1;
        const double a = (vv1 * u.dot(speed) - uv1 * v.dot(speed)) / det;
        const double b = (uu1 * v.dot(speed) - uv1 * u.dot(speed)) / det;
        return normal.dot(a * a * uu + 2 * a * b * uv + b * b * vv);
    }
};

/// A surface seen from one of its edges.
template <class Surface>
struct EdgeView {
    // Not owned: the surface has to outlive the view, and knots or degrees changed on it show here
    // immediately.
    Surface& surface;
    SurfaceEdge edge;

    auto& along() const { return edge.constantV ? surface.u : surface.v; }
    auto& across() const { return edge.constantV ? surface.v : surface.u; }
    // Rows count from the edge inwards. With 6 rows and the edge at the end of the domain, row 1
    // is index 4.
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
    const Vector3d& tangent(const SurfacePoint& p) const { return edge.constantV ? p.u : p.v; }
    const Vector3d& acrossEdge(const SurfacePoint& p) const { return edge.constantV ? p.v : p.u; }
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
            // The ends of the domain are hit exactly, which `moveRow` relies on when it compares t
            // with them to find corners. Inside, a span from 2 to 3 with 4 steps is visited at
            // 2.0000001, 2.25, 2.5, 2.75 and 2.9999999.
            const double first = from == d.start() ? 0 : 1e-7, last = to == d.end() ? 1 : 1 - 1e-7;
            if (to > from)
                for (int k = 0; k <= perSpan; ++k)
                    visit(std::lerp(from, to, std::clamp(static_cast<double>(k) / perSpan, first, last)),
                          span);
        }
    }
};

// A direction across the edge that is periodic has no edge to align. The sum of conditions comes
// before anything is changed, so a refused surface stays untouched.
bool usable(const zq_surface& s, SurfaceEdge edge, const JointNeighbour& neighbour) {
    return nurbs::isSound(&s) && s.dim == 3 && s.rational >= 0 && neighbour.at &&
           nurbs::isSound(neighbour.surface) && neighbour.surface->dim == 3 &&
           (edge.constantV ? s.v : s.u).form != ZQ_FORM_PERIODIC;
}

// Each value is taken by itself, so the three in the result may come from different places along
// the joint.
JointDeviation larger(const JointDeviation& a, const JointDeviation& b) {
    return {std::max(a.gap, b.gap), std::max(a.angle, b.angle), std::max(a.curvature, b.curvature)};
}

bool within(const JointDeviation& d, JointOrder order, const JointDeviation& tolerances) {
    return d.gap <= tolerances.gap && (order < JointOrder::Tangent || d.angle <= tolerances.angle) &&
           (order < JointOrder::Curvature || d.curvature <= tolerances.curvature);
}

/// Seen along the edge with the neighbour's normal up, whether tangents across the edge leave the neighbour to the left (1) or to
/// the right (-1). 0 where it goes on on both sides.
template <class Surface>
double leavingSide(const EdgeView<Surface>& view, const JointNeighbour& neighbour) {
    // Collects votes from three places, away from the corners. Each adds the leftward part of a
    // direction that leads off the neighbour: its `beyond` step, asked in the middle only, and any
    // parameter that lies on the border of its domain. An interior curve without `beyond` gets no
    // vote and ends as 0.
    double side = 0;
    for (const double share : {0.3, 0.5, 0.7}) {
        double uv[2];
        neighbour.at(share, uv);
        const SurfacePoint other(*neighbour.surface, uv);
        const double t = std::lerp(view.along().start(), view.along().end(), share);
        const Vector3d left = other.normal.cross(view.tangent(view.at(t)).normalized());
        if (share == 0.5) side += left.dot(neighbour.beyond[0] * other.u + neighbour.beyond[1] * other.v);
        for (const int c : {0, 1}) {
            const auto& d = c == 0 ? neighbour.surface->u : neighbour.surface->v;
            const double near = 1e-9 * (d.end() - d.start());
            const Vector3d onwards = (c == 0 ? other.u : other.v).normalized();
            if (d.form == ZQ_FORM_PERIODIC || d.form == ZQ_FORM_CLOSED)
                continue;  // it goes on behind its seam
            if (uv[c] > d.end() - near) side += left.dot(onwards);
            // At the start of a domain, growing parameters lead into the neighbour, so the way off
            // it is the opposite one.
            if (uv[c] < d.start() + near) side -= left.dot(onwards);
        }
    }
    if (side == 0 || !std::isfinite(side)) return 0;
    // At the end of the domain the derivative across the edge points out of the own surface, back
    // to the neighbour, so the sign turns: a sum above 0 gives 1 for an edge at the start and -1
    // for one at the end.
    return (side > 0) == view.edge.atEnd ? -1 : 1;
}

/// A surface that turns back over its neighbour has the same tangent plane, but is as far from going on as can be.
JointDeviation compare(const SurfacePoint& own, const SurfacePoint& other, const Vector3d& tangent,
                       bool turnsBack, double flat) {
    const double gap = (own.p - other.p).norm();
    if (own.normal.isZero() || other.normal.isZero()) return {gap, kInfinite, kInfinite};
    const double cosine = own.normal.dot(other.normal);
    const double sine = own.normal.cross(other.normal).norm();
    // Normals may point opposite ways on the same tangent plane, so the cosine counts without its
    // sign. Parallel planes give atan2(0, 1) = 0, or atan2(0, -1) = pi where the surface turns
    // back.
    const double angle = std::atan2(sine, turnsBack ? -std::abs(cosine) : std::abs(cosine));
    // `bend` would divide by 0 at a pole, so no curvature is compared there.
    if (own.pole || other.pole) return {gap, angle, 0};
    const Vector3d across = other.normal.cross(tangent).normalized();
    // Opposite normals see the same bend with opposite signs. Curvatures of 0.5 and 0.4 then
    // deviate by 0.1 / 0.5 = 0.2, unless `flat` is larger than both and takes the place of 0.5.
    const double a = own.bend(across) * (cosine < 0 ? -1 : 1), b = other.bend(across);
    return {gap, angle, std::abs(a - b) / std::max({std::abs(a), std::abs(b), flat})};
}

/// The deviation in each span.
template <class Surface>
std::vector<JointDeviation> measureSpans(const EdgeView<Surface>& view, const JointNeighbour& neighbour) {
    // A first, coarse pass finds the edge's length and the neighbour's largest curvature across
    // it, since the limit for flatness needs both before anything is compared. Length 2 and
    // curvature 1 give max(0.005, 0.1) = 0.1.
    double length = 0, bend = 0;
    Vector3d last = view.at(view.along().start()).p;
    view.sample(4, [&](double t, int) {
        const SurfacePoint own = view.at(t), other = view.opposite(neighbour, t);
        length += (own.p - last).norm();
        last = own.p;
        const Vector3d& tangent = view.tangent(own);
        if (!other.normal.isZero() && !other.pole)
            bend = std::max(bend, std::abs(other.bend(other.normal.cross(tangent).normalized())));
    });
    // Where a curvature changes its sign, the smallest difference would be a large share of it.
    const double flat = std::max(0.01 / length, bend / 10);
    const double side = leavingSide(view, neighbour);
    // Empty spans are never visited and keep their deviation of 0, so they ask for no knots later.
    std::vector<JointDeviation> spans(view.along().spans);
    view.sample(20, [&](double t, int span) {
        const SurfacePoint own = view.at(t), other = view.opposite(neighbour, t);
        const Vector3d& tangent = view.tangent(own);
        // With side 0 the product is 0, so a surface that may leave on both sides never counts as
        // folded back.
        const bool turnsBack = side * other.normal.cross(tangent).dot(view.acrossEdge(own)) < 0;
        spans[span] = larger(spans[span], compare(own, other, tangent, turnsBack, flat));
    });
    return spans;
}

JointDeviation worst(const std::vector<JointDeviation>& spans) {
    JointDeviation all;
    for (const JointDeviation& d : spans) all = larger(all, d);
    return all;
}

/// Where the neighbour's curvature jumps or changes suddenly, it does so in all directions but that of its knot line: only a
/// surface that runs on along this line can follow easily. Its tangents across the edge lean over to it, less and less
/// towards the next such line and the corners.
class Leaning {
 public:
    Leaning(const EdgeView<zq_surface>& view, const JointNeighbour& neighbour,
            const std::vector<Crossing>& crossings) {
        for (const Crossing& crossing : crossings) {
            const double t = std::lerp(view.along().start(), view.along().end(), crossing.share);
            const SurfacePoint own = view.at(t), other = view.opposite(neighbour, t);
            const Vector3d& first = view.acrossEdge(own);
            // A knot line at constant v runs along u. It is turned to the side of `first`, so the
            // signed angle about the neighbour's normal stays within a right angle; lines further
            // off than 1 radian are not followed.
            Vector3d line = crossing.atV ? other.u : other.v;
            if (first.dot(line) < 0) line = -line;
            const double angle = std::atan2(other.normal.dot(first.cross(line)), first.dot(line));
            if (std::abs(angle) < 1) m_angles.insert({crossing.share, angle});
        }
        // `insert` doesn't replace what is there, so a crossing right at a corner keeps its own
        // angle. Without crossings the map stays empty and nothing leans.
        if (!m_angles.empty()) m_angles.insert({{0, 0}, {1, 0}});
    }
    double at(double share) const {
        // An angle of 0.2 at share 0.4 gives 0.1 at share 0.2 and 0.1 again at 0.7. From share 1
        // on, `upper_bound` finds nothing and the lean is 0.
        const auto next = m_angles.upper_bound(share);
        if (next == m_angles.begin() || next == m_angles.end()) return 0;
        const auto last = std::prev(next);
        return std::lerp(last->second, next->second, (share - last->first) / (next->first - last->first));
    }

 private:
    std::map<double, double> m_angles;  ///< by share of the edge
};

/// What becomes of the tangents across the edge.
struct TangentRule {
    double side;                 ///< see `leavingSide`; never 0
    double length;               ///< that they get
    double turn;                 ///< in the neighbour's plane
    std::optional<double> lean;  ///< from the right angle to the edge, wherever they stood
    // Null, or the only line along which vertices may move.
    const double* direction;
};

/// By how much the derivative across the edge has to change, the lower ones being right.
Vector3d missing(const EdgeView<zq_surface>& view, const SurfacePoint& own, const SurfacePoint& other,
                 int order, const TangentRule& rule) {
    const Vector3d& n = other.normal;
    const Vector3d way = rule.direction ? Vector3d(rule.direction).normalized() : n;
    if (order == 0)
        return rule.direction ? Vector3d((other.p - own.p).dot(way) * way) : Vector3d(other.p - own.p);
    if (own.pole || other.pole) return Vector3d::Zero();
    const Vector3d& first = view.acrossEdge(own);
    // Without a direction, `way` is the normal and the slope 1, or 0 where the neighbour has no
    // normal, which also ends here. With a slope of 0.5, a lack of 3 along the normal takes a step
    // of 6 along `way`.
    const double slope = n.dot(way);
    if (std::abs(slope) < 1e-3) return Vector3d::Zero();  // no way leads there
    // The bend is taken for the tangent as it now stands, so the tangent row has to be fitted
    // before this one.
    if (order == 2) return (other.bend(first) - n.dot(view.edge.constantV ? own.vv : own.uu)) / slope * way;
    if (rule.direction) return -first.dot(n) / slope * way;
    // Like a door on its hinge
    const Vector3d left = n.cross(view.tangent(own)).normalized(), hinge = left.cross(n);
    if (rule.lean) return Eigen::AngleAxisd(*rule.lean, n) * left * (rule.side * rule.length) - first;
    const double onHinge = first.dot(hinge);
    // The part along the hinge stays, and all the rest swings into the neighbour's plane with its
    // length kept. Parts of 1 along the hinge, 3 to the left and 4 along the normal become 1 and
    // 5. The side comes from the rule, so a surface that was folded over opens as well.
    const Vector3d open = onHinge * hinge + (first - onHinge * hinge).norm() * rule.side * left;
    const double now = open.norm();
    return now > 0 ? Vector3d(Eigen::AngleAxisd(rule.turn, n) * open * (rule.length / now) - first)
                   : Vector3d::Zero();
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
    // How much this row's basis function adds to the derivative of its order at the edge. For
    // degree 3 on a single span from 0 to 1, the first derivative has 3 at the start and -3 at the
    // end, so a change of 6 moves row 1 by 2 or by -2.
    const double effect = table[order * (p + 1) + (view.edge.atEnd ? p - order : order)];

    nurbs::Polygon shift{m, along.spans, 3, along.knots, std::vector<double>(3 * along.cvCount())};
    const bool periodic = along.form == ZQ_FORM_PERIODIC;
    nurbs::NormalEquations fit(shift, periodic);
    view.sample(2 * m + 2, [&](double t, int span) {
        double basis[nurbs::kMaxDegree + 1], weight = rational ? 0 : 1;
        nurbs::basisValues(along.knots.data(), m, span, t, basis);
        // Vertices of a rational surface are stored multiplied by their weights. The edge's own
        // weight at t therefore scales the asked change before it is fitted.
        for (int i = 0; rational && i <= m; ++i) weight += basis[i] * view.cv(0, span + i)[3];
        const Vector3d target = change(view.at(t), t) * (weight / effect);
        const bool corner = !periodic && (t == along.start() || t == along.end());
        fit.add(span, basis, target.data(), corner ? 1e4 : 1);  // other joints end there
    });
    // A failed fit returns before any vertex has moved.
    if (!fit.solve(shift)) return false;
    if (along.form == ZQ_FORM_CLOSED)  // its seam stays one line
        for (int c = 0; c < 3; ++c) {
            // Both ends of the shift get their mean, so 0.2 and 0.4 become 0.3 on either side of
            // the seam.
            double &a = shift.cv(0)[c], &b = shift.cv(along.cvCount() - 1)[c];
            a = b = (a + b) / 2;
        }
    for (int row = order; row <= std::max(order, last); ++row)
        for (int i = 0; i < along.cvCount(); ++i) {
            double* cv = view.cv(row, i);
            // The same step in space needs a stored step in proportion to the weight: a vertex
            // with half the weight of the one in the fitted row gets half the shift. Weights
            // themselves don't change.
            const double share = rational ? cv[3] / view.cv(order, i)[3] : 1;
            for (int c = 0; c < 3; ++c) cv[c] += share * shift.cv(i)[c];
        }
    zq_boxdel(&view.surface);
    return true;
}

/// Knots that don't help are not worth having: an alignment that comes no nearer ends where it was best.
class Progress {
 public:
    Progress(JointOrder order, const JointDeviation& tolerances) : m_order(order), m_tolerances(tolerances) {}

    bool goesOn(const zq_surface& surface, const JointDeviation& left) {
        // Every deviation counts as a multiple of its tolerance, and the worst decides. An
        // infinite gap tolerance makes a finite gap count as 0.
        double off = left.gap / m_tolerances.gap;
        if (m_order >= JointOrder::Tangent) off = std::max(off, left.angle / m_tolerances.angle);
        if (m_order >= JointOrder::Curvature) off = std::max(off, left.curvature / m_tolerances.curvature);
        // Only a fall below 0.7 of the kept value is progress: after 10, a 6.9 is kept and a 7.5
        // is not. Knots may need several rounds to pay off, so five idle ones in a row pass and
        // the sixth ends the work.
        if (m_best && !(off < 0.7 * m_off)) return ++m_idle < 6;
        m_best.reset(zq_copy(&surface));
        m_left = left, m_off = off, m_idle = 0;
        return true;
    }
    JointDeviation restore(zq_surface& surface) {
        // Needs an earlier `goesOn`, whose first call always keeps a copy. The pointer is released
        // first so that it has no second owner, which leaves nothing to restore a second time.
        zq_surface* best = m_best.release();
        zq_srf_transfer(&best, &surface);
        return m_left;
    }

 private:
    const JointOrder m_order;
    const JointDeviation m_tolerances;
    ZqOwned<zq_surface> m_best;
    JointDeviation m_left;
    double m_off = 0;
    int m_idle = 0;
};

/// As `leavingSide`; where that is open, the one where most of the surface is.
double sideOf(const EdgeView<zq_surface>& view, const JointNeighbour& neighbour) {
    double side = leavingSide(view, neighbour);
    if (side != 0) return side;
    // Sums how far the derivative across the edge already points to the left. A sum of 0 becomes
    // 1, because `missing` multiplies by the side and would lose the tangent with 0.
    view.sample(4, [&](double t, int) {
        const SurfacePoint own = view.at(t);
        const Vector3d left = view.opposite(neighbour, t).normal.cross(view.tangent(own).normalized());
        side += left.dot(view.acrossEdge(own));
    });
    return side < 0 ? -1 : 1;
}

/// All rows that the order needs, from the edge inwards.
bool fitRows(const EdgeView<zq_surface>& view, const JointNeighbour& neighbour, JointOrder order,
             const JointManner& manner, const std::vector<Crossing>& leanTo) {
    const int rows = static_cast<int>(order);
    const auto& along = view.along();
    const auto lengthAt = [&](double t) { return view.acrossEdge(view.at(t)).norm(); };
    for (int row = manner.keepsEdge ? 1 : 0; row <= rows; ++row) {
        const bool mayLean = order == JointOrder::Curvature && row == 1;
        // Built anew for each row, so the angles are measured from the tangents as they stand and
        // a repeated pass turns them only by what is left.
        const Leaning leaning(view, neighbour, mayLean ? leanTo : std::vector<Crossing>());
        // Measured after the edge row has moved and before this row does, so even lengths run
        // between the present lengths at the two corners.
        const double startLength = lengthAt(along.start()), endLength = lengthAt(along.end());
        TangentRule rule{sideOf(view, neighbour), 0, 0, {}, manner.direction};
        const auto change = [&](const SurfacePoint& own, double t) {
            const double share = view.share(t);
            rule.length =
                manner.evenLengths ? std::lerp(startLength, endLength, share) : view.acrossEdge(own).norm();
            rule.turn = leaning.at(share);
            if (manner.leans) rule.lean = std::lerp(manner.leans[0], manner.leans[1], share);
            return missing(view, own, view.opposite(neighbour, t), row, rule);
        };
        // Moving the edge alone would change tangents and curvatures, so the rows that the order
        // needs take the same step first and are then corrected one by one. For Curvature, the
        // shift of row 0 also goes to rows 1 and 2.
        const int last = row > 0 ? row : manner.takesAllRows ? view.across().cvCount() - 1 : rows;
        if (!moveRow(view, row, last, change)) return false;
    }
    return true;
}

/// Adds knots until the rows can do what is asked.
JointAlignment align(const EdgeView<zq_surface>& view, const JointNeighbour& neighbour, JointOrder order,
                     const JointDeviation& tolerances, int maxSpans, const JointManner& manner,
                     const std::vector<Crossing>& crossings, const std::vector<Crossing>& leanTo) {
    zq_surface& surface = view.surface;
    const SurfaceEdge edge = view.edge;
    Progress progress(order, tolerances);
    // Each round fits, measures, and then either returns or gives the edge more freedom. Rounds
    // that bring too little run into the limit in `Progress`, so the loop ends even if no knots
    // are added.
    for (;;) {
        if (!fitRows(view, neighbour, order, manner, leanTo))
            return {false, worst(measureSpans(view, neighbour))};
        const std::vector<JointDeviation> spans = measureSpans(view, neighbour);
        const JointDeviation left = worst(spans);
        if (within(left, order, tolerances)) return {true, left};
        if (!progress.goesOn(surface, left)) return {false, progress.restore(surface)};
        // One degree more bends further than many knots.
        const int degree = std::min(3, std::max(neighbour.surface->u.degree, neighbour.surface->v.degree));
        // An edge of degree 1 beside a neighbour of degrees 2 and 5 goes to 3 and is fitted again
        // before it gets any knots. Beside a neighbour of degree 1 in both directions it stays as
        // it is.
        if (view.along().degree < degree && view.along().spans <= maxSpans) {
            zq_srf_up_mu_mv(&surface, edge.constantV ? degree : surface.u.degree,
                            edge.constantV ? surface.v.degree : degree);
            continue;
        }
        std::vector<char> isOff;
        for (const JointDeviation& span : spans) isOff.push_back(!within(span, order, tolerances));
        const std::vector<double> knots = helpfulKnots(view.along(), isOff, crossings);
        // Checked before any knot goes in: 60 spans and 5 new knots would pass a limit of 64, so
        // the kept state comes back instead.
        if (view.along().spans + static_cast<int>(knots.size()) > maxSpans)
            return {false, progress.restore(surface)};
        // The multiplicity asked for is one more than the present one, so a value that is already
        // a knot gets another at the same place.
        for (const double t : knots)
            zq_srf_add_kn(t, 1 + static_cast<int>(std::ranges::count(view.along().knots, t)),
                          edge.constantV ? 0 : 1, &surface, 1e-9);
    }
}

}  // namespace

JointDeviation measureJoint(const zq_surface& surface, SurfaceEdge edge, const JointNeighbour& neighbour) {
    if (!usable(surface, edge, neighbour)) return {kInfinite, kInfinite, kInfinite};
    return worst(measureSpans(EdgeView<const zq_surface>{surface, edge}, neighbour));
}

JointAlignment alignEdge(zq_surface& surface, SurfaceEdge edge, const JointNeighbour& neighbour,
                         JointOrder order, const JointDeviation& asked, int maxSpans,
                         const JointManner& manner) {
    if (!usable(surface, edge, neighbour)) return {false, {kInfinite, kInfinite, kInfinite}};
    // With the edge kept, its gap can't be mended. The infinite tolerance takes it out of both the
    // test for success and the measure of progress.
    const JointDeviation tolerances{manner.keepsEdge ? kInfinite : asked.gap, asked.angle, asked.curvature};
    const EdgeView<zq_surface> view{surface, edge};
    const int rows = static_cast<int>(order);
    zq_srf_mek(&surface, edge.constantV ? -2 : 0, edge.constantV ? 0 : -2);
    // One row more than those that move, or the opposite edge would move as well.
    if (view.across().degree < rows + 1 && order != JointOrder::Position)
        zq_srf_up_mu_mv(&surface, edge.constantV ? surface.u.degree : rows + 1,
                        edge.constantV ? rows + 1 : surface.v.degree);
    const std::vector<Crossing> crossings = crossedKnots(neighbour);
    const auto upTo = [&](int smooth) {
        std::vector<Crossing> some;
        std::ranges::copy_if(crossings, std::back_inserter(some),
                             [&](const Crossing& c) { return c.smooth <= smooth; });
        return some;
    };
    const std::vector<Crossing> jumps = upTo(1), corners = upTo(2);  // of the neighbour's curvature
    // Copied after the degree is raised and before the first attempt, so both attempts start from
    // the same surface.
    ZqOwned<zq_surface> leaning(zq_copy(&surface));
    const JointAlignment result =
        align({surface, edge}, neighbour, order, tolerances, maxSpans, manner, crossings, jumps);
    // The second attempt differs only in the tangents' turn. A fixed direction or given leans
    // override that turn, and since the jumps are among the corners, equal counts mean equal
    // lists.
    if (order != JointOrder::Curvature || manner.direction || manner.leans || corners.size() == jumps.size())
        return result;

    // Leaning over to all of its knots saves some of our own, or doesn't.
    const EdgeView<zq_surface> other{*leaning, edge};
    const JointAlignment second =
        align(other, neighbour, order, tolerances, maxSpans, manner, crossings, corners);
    // Reaching the tolerances comes first. If both do, fewer spans win, such as 9 against 12; if
    // neither does, the smaller curvature deviation wins. A tie keeps the first result.
    const bool isBetter = second.reached != result.reached ? second.reached
                          : second.reached                 ? other.along().spans < view.along().spans
                                                           : second.left.curvature < result.left.curvature;
    if (!isBetter) return result;
    zq_surface* better = leaning.release();
    zq_srf_transfer(&better, &surface);
    return second;
}

// The caller owns the result. Null also comes back for an unsound surface and where `partIn`
// fails; the given surface is never changed.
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
    // Without a separate part, the edit works directly on the surface and nothing has to be
    // carried back.
    if (!part) return edit(surface);

    const int direction = edge.constantV ? 0 : 1;
    const EdgeView<zq_surface> view{surface, edge};
    zq_srf_mek(&surface, 0, 0);
    // Knots as multiple as the degree, so that no more than the next span goes along
    for (const double t : {from, to}) zq_srf_add_kn(t, view.along().degree, direction, &surface, 1e-9);
    // Trimmed again now that the knots are in, so the part's vertices match those of the surface
    // between `from` and `to`.
    part.reset(MS_trim_to_edge_range(&surface, edge, from, to));
    const auto result = edit(*part);

    const EdgeView<zq_surface> changed{*part, edge};
    // The edit may have raised degrees and added knots. The surface has to get the same ones
    // before any copying, or rows and indices of the two would not correspond.
    zq_srf_up_mu_mv(&surface, part->u.degree, part->v.degree);
    const auto& knots = changed.along().knots;
    // Visits each distinct knot once with its multiplicity: 0 0 0 0.5 1 1 1 gives 0 three times,
    // 0.5 once and 1 three times.
    for (auto t = knots.begin(); t != knots.end(); t = std::upper_bound(t, knots.end(), *t))
        zq_srf_add_kn(*t, static_cast<int>(std::ranges::count(knots, *t)), direction, &surface, 1e-9);
    const auto& own = view.along().knots;
    // With knots as multiple as the degree, the index of the first one at `from` is also that of
    // the vertex on the edge there. For degree 3 and knots 0 0 0 0.5 0.5 0.5 1 1 1, a part from
    // 0.5 starts at vertex 3.
    const int first = static_cast<int>(std::ranges::lower_bound(own, from - 1e-9) - own.begin());
    // Only rows up to the edited order are copied; those further in keep their place. The whole
    // stride is copied, so weights come along.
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
    // Tested here as well as in `alignEdge`, because `editPart` puts knots into the surface before
    // that function gets to see the part.
    if (!usable(surface, edge, neighbour)) return {false, {kInfinite, kInfinite, kInfinite}};
    return editPart(surface, edge, from, to, static_cast<int>(order), [&](zq_surface& part) {
        return alignEdge(part, edge, neighbour, order, tolerances, maxSpans, manner);
    });
}

bool stretchEdge(zq_surface& surface, SurfaceEdge edge, double from, double to, JointOrder order,
                 double atStart, double atEnd) {
    const int row = static_cast<int>(order);
    const auto& across = edge.constantV ? surface.v : surface.u;
    // Position has no tangent row to stretch. All refusals come before the first change to the
    // surface.
    if (row == 0 || !nurbs::isSound(&surface) || surface.dim != 3 || surface.rational < 0 ||
        across.form == ZQ_FORM_PERIODIC || across.cvCount() <= row || across.degree < row)
        return false;
    zq_srf_mek(&surface, edge.constantV ? -2 : 0, edge.constantV ? 0 : -2);
    return editPart(surface, edge, from, to, row, [&](zq_surface& part) {
        const EdgeView<zq_surface> view{part, edge};
        return moveRow(view, row, row, [&](const SurfacePoint& own, double t) {
            // Amounts of 1 and 2 give 1.5 in the middle, which adds half of the tangent to itself.
            // For Curvature, the amount times the tangent is added to the second derivative; that
            // lies in the tangent plane, so the part along the normal stays.
            const double amount = std::lerp(atStart, atEnd, view.share(t));
            return Vector3d(view.acrossEdge(own) * (row == 1 ? amount - 1 : amount));
        });
    });
}
