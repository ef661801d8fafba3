#include "shapes/fillets/fillet_fit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/offsets/offset_surface.h"

using qxLinear::Point;
using qxLinear::Vector;

ZqOwned<zq_spline> MS_empty_section(int degree) {
    ZqOwned<zq_spline> section(zq_bld_bs(3, nullptr, nullptr, 0, degree, 1, 0, ZQ_FORM_OPEN));
    for (int i = 0; i < degree; ++i) section->knots[i] = 0, section->knots[degree + i] = 1;
    return section;
}

ZqOwned<zq_spline> MS_even_rail(double from, double to, int spans, int degree) {
    ZqOwned<zq_spline> rail(zq_bld_bs(3, nullptr, nullptr, 0, degree, spans, 0, ZQ_FORM_OPEN));
    zq_set_bs_unif_kn(from, to, rail.get());
    return rail;
}

namespace {

/// A section, and which way each of its points takes there.
struct MovingSection {
    static constexpr int kMostPoints = 8;
    std::array<Point, kMostPoints> points;
    std::array<Vector, kMostPoints> ways;
};
/// From those a step aside, or at a knot from what lies ahead alone.
std::optional<MovingSection> movingAt(const Sections& sections, double t, double step, bool isKnot) {
    MovingSection made;
    decltype(made.points) before, behind;
    const auto read = [&](double at, auto& row) { return sections.at(at, row[0].data()); };
    if (!read(isKnot ? t : t - step, before) || !read(t + step, behind) ||
        (isKnot && !read(t + 2 * step, made.points)))
        return std::nullopt;
    for (int i = 0; i < sections.section.cvCount(); ++i) {
        const Vector way = behind[i] - before[i];
        made.ways[i] = isKnot ? 4. * way - (made.points[i] - before[i]) : way;
        made.points[i] = isKnot ? before[i] : before[i] + way / 2;
    }
    return made;
}

/// How far a fillet is off its sides: by tangent planes, and from `Curvature` on also by how it bends across them. An edge that is near
/// enough may still sway. Sections run on into their sides, so they tell how these lie and bend.
class BesideSides {
 public:
    BesideSides(const zq_surface& surface, const Sections& sections, JointOrder order)
        : m_surface(surface), m_sections(sections), m_order(order) {
        for (int i = 0; i < surface.v.spans; ++i)
            m_length += distance(nurbs::pointAt(surface, surface.u.start(), knot(i)),
                                 nurbs::pointAt(surface, surface.u.start(), knot(i + 1)));
    }

    /// The largest ones in each span. Few places tell which spans are far from what is allowed.
    std::vector<JointDeviation> inSpans(const JointDeviation& allowed) const {
        constexpr int kFew = 3, kMany = 12;
        constexpr double kNear = 0.6;
        const int count = m_surface.v.spans;
        std::vector<JointDeviation> few, spans;
        for (int i = 0; i < count; ++i) few.push_back(inSpan(i, kFew));
        few.push_back(at(m_surface.v.end(), -kStep * (m_surface.v.end() - knot(count - 1)), true));
        for (int i = 0; i < count; ++i) {
            spans.push_back(largest(std::array{few[i], few[i + 1]}));
            if (shareOf(allowed, spans[i]) > kNear)
                spans[i] = largest(std::array{spans[i], inSpan(i, kMany)});
        }
        return spans;
    }
    static double shareOf(const JointDeviation& allowed, const JointDeviation& off) {
        return std::max(off.angle / allowed.angle, off.curvature / allowed.curvature);
    }

 private:
    static constexpr double kStep = 1e-4;  ///< of a span

    double knot(int span) const { return m_surface.v.knots[m_surface.v.degree - 1 + span]; }

    JointDeviation inSpan(int span, int places) const {
        const double length = knot(span + 1) - knot(span);
        JointDeviation most;
        for (int k = 0; k < places && length > 0; ++k)
            most = largest(std::array{most, at(knot(span) + k * length / places, kStep * length, k == 0)});
        return most;
    }

    JointDeviation at(double v, double step, bool isKnot) const {
        const auto its = movingAt(m_sections, v, step, isKnot);
        JointDeviation off;
        if (!its) return off;
        const int last = m_surface.u.degree;
        for (const bool isSecond : {false, true}) {
            const int edge = isSecond ? last : 0, inwards = isSecond ? -1 : 1;
            const Vector& way = its->ways[edge];
            constexpr double kStill = 1e-3;  // round a corner of its own radius, a fillet rests on the lid
            if (way.length() < kStill * its->ways[last - edge].length()) continue;
            const double uv[] = {isSecond ? m_surface.u.end() : m_surface.u.start(), v};
            const std::optional<JointGround> own = groundOn(m_surface, uv, m_order);
            const Vector into = its->points[edge + inwards] - its->points[edge];
            Vector normal = cross(into, way);
            if (!own || !normal.normalize()) continue;
            off.angle = std::max(off.angle, std::asin(std::min(1., cross(own->normal, normal).length())));
            if (m_order < JointOrder::Curvature) continue;
            const Vector turn = its->points[edge + 2 * inwards] - its->points[edge + inwards] - into;
            const double bend = (last - 1.) / last * dot(own->normal, turn);
            off.curvature = std::max(off.curvature, std::abs(bend - dot(own->height.second(into), into)) /
                                                        (into.length2() * strongest(*own)));
        }
        return off;
    }
    double strongest(const JointGround& ground) const {
        constexpr double kFlat = 0.01;  // as joints have it
        return std::max(ground.height.strongest(), kFlat / m_length);
    }

    const zq_surface& m_surface;
    const Sections& m_sections;
    const JointOrder m_order;
    double m_length = 0;  ///< of the first edge
};

/// How far the surface lies beside the sections at most. One that only slides along their way makes no difference.
double offBeside(const zq_surface& surface, const Sections& sections) {
    const ZqOwned<zq_spline> section(zq_bs_copy(&sections.section));
    const double* const knots = surface.v.knots.data() + surface.v.degree - 1;
    constexpr int kAlong = 8, kAcross = 8;
    double most = 0;
    for (int i = 0; i < kAlong * surface.v.spans; ++i) {
        const int span = i / kAlong;
        const double v = std::lerp(knots[span], knots[span + 1], double(i % kAlong) / kAlong);
        if (!(knots[span] < knots[span + 1]) || !sections.at(v, section->cv(0))) continue;
        for (int k = 0; k <= kAcross; ++k) {
            const double u = std::lerp(surface.u.start(), surface.u.end(), double(k) / kAcross);
            double P[4], exact[4];
            Vector across, along;
            zq_eval2_1(u, v, &surface, P, across.data(), along.data()), zq_eval_bs_0(u, section.get(), exact);
            const Vector off = Point(exact) - Point(P);
            most = std::max(most, along.normalize() ? cross(off, along).length() : off.length());
        }
    }
    return most;
}

}  // namespace

FilletFit MS_fit_fillet(Sections sections, const FilletOptions& options) {
    const bool hasTangents = options.order > SectionOrder::Position,
               meetsBends = options.order > SectionOrder::Tangent;
    // An edge that slides along a corner finds it turned a little. What bends more nearly alike than that takes more spans than it shows.
    constexpr double kOfAngle = 0.9, kOfCurvature = 5;
    const JointDeviation allowed{0, kOfAngle * options.angle, kOfCurvature * options.curvature};
    JointDeviation left;  // of the surface that was looked at last
    const auto look = [&](const zq_surface& surface, std::span<double> errors) {
        const JointOrder order = meetsBends ? JointOrder::Curvature : JointOrder::Tangent;
        const auto spans = BesideSides(surface, sections, order).inSpans(allowed);
        for (size_t i = 0; i < errors.size(); ++i)
            errors[i] = std::max(errors[i], BesideSides::shareOf(allowed, spans[i]));
        left = largest(spans);
    };
    const auto made = [&](SectionFit fit, bool isRough) {
        return FilletFit{std::move(fit.surface), fit.deviation, left.curvature, isRough};
    };
    const auto onEven = [&](int spans) {
        const auto rail = MS_even_rail(sections.from, sections.to, spans);
        sections.rail = rail.get();
        SectionFit fit = fitSections(sections, options.tolerances(), spans);
        if (fit.surface && meetsBends) look(*fit.surface, {});
        return fit;
    };
    if (options.evenSpans > 0) return made(onEven(options.evenSpans), false);
    if (hasTangents) sections.alsoAsked = look;
    JointDeviation tolerances = options.tolerances();
    constexpr double kNearer = 0.5;  // for offsets of what leaves its joints exactly
    if (sections.leavesJointsExactly) tolerances.gap *= kNearer;
    SectionFit fit = fitSections(sections, tolerances, options.mostSpans);
    // Nobody sees so slight a crease, but an offset comes apart there. Those that stay then are the sections' own.
    if (fit.surface && hasTangents && !sections.leavesJointsExactly &&
        !MS_creases(*fit.surface, true, kCloseJoint.angle).empty()) {
        sections.leavesJointsExactly = true, tolerances.gap *= kNearer;
        const JointDeviation before = left;
        SectionFit nearer = fitSections(sections, tolerances, options.mostSpans);
        if (nearer.surface)
            fit = std::move(nearer);
        else
            left = before;
    }
    if (fit.surface || !options.isShownRough) return made(std::move(fit), left.angle > options.angle);
    for (const double looser : {2., 4., 8., 16.}) {
        const JointDeviation within{looser * tolerances.gap, looser * tolerances.angle,
                                    looser * tolerances.curvature, 0};
        if (fit = fitSections(sections, within, options.mostSpans); !fit.surface) continue;
        // The search counts what slides along the way, too, so it may have come near enough all the same.
        const bool isRough =
            meetsBends || offBeside(*fit.surface, sections) > options.gap || left.angle > options.angle;
        return made(std::move(fit), isRough);
    }
    return made(onEven(options.mostSpans), true);
}
