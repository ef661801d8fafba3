#include "files/iges/reading/file_parameters.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/numbers/tolerances.h"

namespace iges {

namespace {

std::vector<double> distinct(const std::vector<double>& knots) {
    std::vector<double> found;
    for (const double knot : knots)
        if (found.empty() || knot > found.back() + ZQ_tol_knot) found.push_back(knot);
    return found;
}

std::vector<double> breaksOf(const std::vector<double>& knots, int degree) {
    return distinct({knots.begin() + degree - 1, knots.end() - (degree - 1)});
}

}  // namespace

/// In a span of width w an arc of weights passes the angle a at w p / (p + q), for p and q the sines of half the angles to both ends.
/// Whoever runs on across the seam of a whole turn gets round another one.
double FileParameters::Axis::operator()(double t, double& slope) const {
    const double turns = turnsBeyond(t, from, to);
    t -= turns * (to - from);
    slope = (high - low) / (to - from);
    double on = low + slope * (t - from);
    if (countsAngles && knots.size() > 1) {
        const auto next = std::upper_bound(knots.begin() + 1, knots.end() - 1, on);
        const double start = next[-1], width = *next - start, before = (on - start) / 2,
                     behind = width / 2 - before, p = std::sin(before), q = std::sin(behind), sum = p + q;
        on = start + width * p / sum;
        slope *= width * (std::cos(before) * q + p * std::cos(behind)) / (2 * sum * sum);
    }
    slope *= surfaceScale;
    return surfaceStart + (on - low + turns * (high - low)) * surfaceScale;
}

double FileParameters::Axis::turnsBeyond(double t, double start, double end) const {
    const bool isWhole = countsAngles && std::abs(to - from - 2 * std::numbers::pi) < ZQ_tol_knot;
    return isWhole && (t < start || t > end) ? std::floor((t - start) / (end - start)) : 0;
}

double FileParameters::Axis::onSurface(double t) const {
    const double size = (high - low) * surfaceScale;
    return t - size * turnsBeyond(t, surfaceStart, surfaceStart + size);
}

namespace {

enum class Speed { Unknown, AsSpline, Angles };

/// How files count along a curve. In a composite one, each piece goes on where the one before ended.
Speed speedOf(const File& file, const Entity& curve) {
    constexpr int kEllipse = 1;
    constexpr int kAlike[] = {Line::kind.type, SplineCurve::kind.type, CopiousData::kind.type,
                              PowerCurve::kind.type};
    if (std::ranges::count(kAlike, curve.type)) return Speed::AsSpline;
    if (curve.type == CircularArc::kind.type || (curve.type == ConicArc::kind.type && curve.form == kEllipse))
        return Speed::Angles;
    const auto composite = File::as<CompositeCurve>(&curve);
    std::optional<Speed> common;
    for (const Ref ref : composite ? composite->pieces : Refs()) {
        const Entity* const piece = file.at(ref);
        if (!piece || piece->type == CompositeCurve::kind.type) return Speed::Unknown;
        if (piece->type == Point::kind.type) continue;
        const Speed speed = speedOf(file, *piece);
        if (speed != common.value_or(speed)) return Speed::Unknown;
        common = speed;
    }
    return common.value_or(Speed::Unknown);
}

}  // namespace

bool FileParameters::describe(const Shapes& shapes, Ref profile, Axis& axis) {
    const Entity* const entity = shapes.file().at(profile);
    const Spline curve = shapes.wholeCurve(profile);
    if (!entity || !curve) return false;
    axis.from = axis.low = axis.surfaceStart = curve->start();
    axis.to = axis.high = curve->end();
    if (entity->type == CompositeCurve::kind.type) {
        axis.from = 0;
        axis.to -= axis.low;
    }
    if (const auto ellipse = File::as<ConicArc>(entity)) {  // the spline counts from its longer axis
        const auto half = [&](int k) { return std::sqrt(std::abs(ellipse->coefficients[2 * k])); };
        axis.from = std::atan2(ellipse->start[1] * half(1), ellipse->start[0] * half(0));
        if (axis.from < 0) axis.from += 2 * std::numbers::pi;
        axis.to = axis.from + axis.high - axis.low;
    }
    axis.knots = breaksOf(curve->knots, curve->degree);
    const Speed speed = speedOf(shapes.file(), *entity);
    axis.countsAngles = speed == Speed::Angles;
    return speed != Speed::Unknown;
}

FileParameters::FileParameters(const Shapes& shapes, const Entity& entity, const zq_surface& surface)
    : m_surface(surface) {
    if (entity.type == SplineSurface::kind.type || entity.type == PowerSurface::kind.type) {
        m_areKnown = m_areSame = true;
    } else if (const auto revolved = File::as<RevolvedSurface>(&entity)) {
        Axis& around = m_axes[1];
        m_areKnown = describe(shapes, revolved->profile, m_axes[0]);
        around.from = around.low = around.surfaceStart = surface.v.start();
        around.to = around.high = surface.v.end();
        around.countsAngles = true;
        around.knots = breaksOf(surface.v.knots, surface.v.degree);
    } else if (const auto extruded = File::as<ExtrudedSurface>(&entity)) {
        Axis& along = m_axes[0];
        m_areKnown = describe(shapes, extruded->profile, along);
        along.from = along.surfaceStart = 0;
        along.to = 1;
        along.surfaceScale = 1 / (along.high - along.low);
    }
}

/// Some files count angles from another place on.
void FileParameters::turnIntoRange(Splines& loop) const {
    constexpr double kTurn = 2 * std::numbers::pi;
    for (const int k : {0, 1}) {
        if (!m_axes[k].countsAngles) continue;
        double low = HUGE_VAL, high = -HUGE_VAL;
        for (const Spline& curve : loop)
            for (int i = 0; i < curve->cvCount(); ++i) {
                const double t = curve->cv(i)[k] / curve->weight(i);
                low = std::min(low, t);
                high = std::max(high, t);
            }
        const double turns = kTurn * std::round((m_axes[k].from + m_axes[k].to - low - high) / 2 / kTurn);
        for (const Spline& curve : loop)
            for (int i = 0; i < curve->cvCount() && turns != 0; ++i)
                curve->cv(i)[k] += turns * curve->weight(i);
    }
}

Spline FileParameters::convert(const zq_spline& curve, double tolerance) const {
    const nurbs::SplineView view(curve);
    const auto placeAt = [&](double t, double* uv, double* step) {
        double values[6], slopes[2];
        nurbs::evaluate(view, t, 1, values);
        for (const int k : {0, 1}) {
            uv[k] = m_axes[k](values[k], slopes[k]);
            step[k] = slopes[k] * values[curve.dim + k];
        }
    };
    if (curve.degree == 1 && curve.spans == 1) {
        double first[3] = {}, last[3] = {}, step[2];
        placeAt(curve.start(), first, step);
        placeAt(curve.end(), last, step);
        const bool isEven = !m_axes[0].countsAngles && !m_axes[1].countsAngles;
        if (isEven || std::abs(first[0] - last[0]) < ZQ_tol_knot ||
            std::abs(first[1] - last[1]) < ZQ_tol_knot)
            return Spline(zq_bs_line_2pt(first, last, 2));
    }
    const nurbs::SurfaceView surface(m_surface);
    nurbs::HermiteTask task;
    task.dim = 2;
    task.breaks = breaksOf(curve.knots, curve.degree);
    task.tolerance = tolerance;
    task.spans = 1000;
    task.at = [&](double t, const double*, nurbs::HermiteNode& node) {
        node.t = t;
        placeAt(t, node.place, node.before);
        std::copy_n(node.before, 2, node.after);
        return true;
    };
    task.off = [&](double t, const double* uv) {
        double right[2], step[2], a[3], b[3];
        placeAt(t, right, step);
        nurbs::evaluate(surface, m_axes[0].onSurface(right[0]), m_axes[1].onSurface(right[1]), 0, a);
        nurbs::evaluate(surface, m_axes[0].onSurface(uv[0]), m_axes[1].onSurface(uv[1]), 0, b);
        return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
    };
    return Spline(nurbs::hermiteFit(task));
}

bool FileParameters::convert(Splines& loop, double tolerance) const {
    if (m_areSame) return true;
    if (!m_areKnown) return false;
    turnIntoRange(loop);
    for (Spline& curve : loop)
        if (!(curve = convert(*curve, tolerance))) return false;
    return true;
}

}  // namespace iges
