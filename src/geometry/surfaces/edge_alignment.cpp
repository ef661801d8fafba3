#include "geometry/surfaces/edge_alignment.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/surfaces/surface_knots.h"

namespace {
using Eigen::Vector3d;

constexpr double kInfinite = std::numeric_limits<double>::infinity();

struct SurfacePoint {
    Vector3d p, u, v, uu, uv, vv;
    Vector3d normal;  ///< of length 1, or 0 where there is none

    SurfacePoint(const zq_surface& s, const double* at) {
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
    SurfacePoint opposite(const JointNeighbour& neighbour, double t) const {
        double uv[2];
        neighbour.at(share(t), uv);
        return SurfacePoint(*neighbour.surface, uv);
    }
    /// Parameters spread over each span that isn't empty, its ends among them.
    template <class Visit>
    void sample(int perSpan, Visit visit) const {
        const auto& d = along();
        for (int span = 0; span < d.spans; ++span) {
            const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
            if (to > from)
                for (int k = 0; k <= perSpan; ++k)
                    visit(k == perSpan ? to : from + (to - from) * k / perSpan, span);
        }
    }
};

bool usable(const zq_surface& s, SurfaceEdge edge, const JointNeighbour& neighbour) {
    return nurbs::isSound(&s) && s.dim == 3 && s.rational >= 0 && neighbour.at &&
           nurbs::isSound(neighbour.surface) && neighbour.surface->dim == 3 &&
           (edge.constantV ? s.v : s.u).form != ZQ_FORM_PERIODIC;
}

JointDeviation larger(const JointDeviation& a, const JointDeviation& b) {
    return {std::max(a.gap, b.gap), std::max(a.angle, b.angle), std::max(a.curvature, b.curvature)};
}

bool within(const JointDeviation& d, JointOrder order, const JointDeviation& tolerances) {
    return d.gap <= tolerances.gap && (order < JointOrder::Tangent || d.angle <= tolerances.angle) &&
           (order < JointOrder::Curvature || d.curvature <= tolerances.curvature);
}

JointDeviation compare(const SurfacePoint& own, const SurfacePoint& other, const Vector3d& tangent,
                       double flat) {
    const double gap = (own.p - other.p).norm();
    if (own.normal.isZero() || other.normal.isZero()) return {gap, kInfinite, kInfinite};
    const double cosine = own.normal.dot(other.normal);
    const double angle = std::atan2(own.normal.cross(other.normal).norm(), std::abs(cosine));
    const Vector3d across = other.normal.cross(tangent).normalized();
    const double a = own.bend(across) * (cosine < 0 ? -1 : 1), b = other.bend(across);
    return {gap, angle, std::abs(a - b) / std::max({std::abs(a), std::abs(b), flat})};
}

/// The deviation in each span.
template <class Surface>
std::vector<JointDeviation> measureSpans(const EdgeView<Surface>& view, const JointNeighbour& neighbour) {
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

/// By how much the derivative across the edge has to change, the lower ones being right.
Vector3d missing(const SurfacePoint& own, const SurfacePoint& other, bool constantV, int order) {
    if (order == 0) return other.p - own.p;
    const Vector3d& n = other.normal;
    const Vector3d& first = constantV ? own.v : own.u;
    if (order == 1) {  // turned into the plane, as long as it was
        const Vector3d inPlane = first - first.dot(n) * n;
        const double length = inPlane.norm();
        return length > 0 ? Vector3d(inPlane * (first.norm() / length) - first) : Vector3d::Zero();
    }
    if (n.isZero()) return Vector3d::Zero();
    return (other.bend(first) - n.dot(constantV ? own.vv : own.uu)) * n;
}

/// Fits the row of this order. The rows up to `last` go along with the edge.
bool moveRow(const EdgeView<zq_surface>& view, const JointNeighbour& neighbour, int order, int last) {
    const auto& along = view.along();
    const auto& across = view.across();
    const int p = across.degree, m = along.degree, rational = view.surface.rational;
    double table[(nurbs::kMaxOrder + 1) * (nurbs::kMaxDegree + 1)];
    nurbs::basisDerivatives(across.knots.data(), p, view.edge.atEnd ? across.spans - 1 : 0,
                            view.edge.atEnd ? across.end() : across.start(), order, table);
    const double effect = table[order * (p + 1) + (view.edge.atEnd ? p - order : order)];

    nurbs::Polygon shift{m, along.spans, 3, along.knots, std::vector<double>(3 * along.cvCount())};
    const bool periodic = along.form == ZQ_FORM_PERIODIC;
    nurbs::NormalEquations fit(shift, periodic);
    view.sample(2 * m + 2, [&](double t, int span) {
        double basis[nurbs::kMaxDegree + 1], weight = rational ? 0 : 1;
        nurbs::basisValues(along.knots.data(), m, span, t, basis);
        for (int i = 0; rational && i <= m; ++i) weight += basis[i] * view.cv(0, span + i)[3];
        const Vector3d target =
            missing(view.at(t), view.opposite(neighbour, t), view.edge.constantV, order) * (weight / effect);
        const bool corner = !periodic && (t == along.start() || t == along.end());
        fit.add(span, basis, target.data(), corner ? 1e4 : 1);  // other joints end there
    });
    if (!fit.solve(shift)) return false;
    for (int row = order; row <= std::max(order, last); ++row)
        for (int i = 0; i < along.cvCount(); ++i) {
            double* cv = view.cv(row, i);
            const double share = rational ? cv[3] / view.cv(order, i)[3] : 1;
            for (int c = 0; c < 3; ++c) cv[c] += share * shift.cv(i)[c];
        }
    zq_boxdel(&view.surface);
    return true;
}

}  // namespace

JointDeviation measureJoint(const zq_surface& surface, SurfaceEdge edge, const JointNeighbour& neighbour) {
    if (!usable(surface, edge, neighbour)) return {kInfinite, kInfinite, kInfinite};
    return worst(measureSpans(EdgeView<const zq_surface>{surface, edge}, neighbour));
}

JointAlignment alignEdge(zq_surface& surface, SurfaceEdge edge, const JointNeighbour& neighbour,
                         JointOrder order, const JointDeviation& tolerances, int maxSpans) {
    if (!usable(surface, edge, neighbour)) return {false, {kInfinite, kInfinite, kInfinite}};
    const EdgeView<zq_surface> view{surface, edge};
    const int rows = static_cast<int>(order);
    zq_srf_mek(&surface, edge.constantV ? -2 : 0, edge.constantV ? 0 : -2);
    // One row more than those that move, or the opposite edge would move as well.
    if (view.across().degree < rows + 1 && order != JointOrder::Position)
        zq_srf_up_mu_mv(&surface, edge.constantV ? surface.u.degree : rows + 1,
                        edge.constantV ? rows + 1 : surface.v.degree);
    for (;;) {
        for (int row = 0; row <= rows; ++row)
            if (!moveRow(view, neighbour, row, row == 0 ? rows : row))
                return {false, measureJoint(surface, edge, neighbour)};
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
        std::vector<double> knots;
        for (int i = 0; i < count; ++i)
            if (length(i) > 0 && (!within(spans[i], order, tolerances) || off(i - 1, i) || off(i + 1, i)))
                knots.push_back((ends[i] + ends[i + 1]) / 2);
        if (view.along().spans + static_cast<int>(knots.size()) > maxSpans) return {false, left};
        for (const double t : knots) zq_srf_add_kn(t, 1, edge.constantV ? 0 : 1, &surface, 1e-9);
    }
}
