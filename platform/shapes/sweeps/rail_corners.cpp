#include "shapes/sweeps/rail_corners.h"

#include <algorithm>
#include <utility>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Vector, nurbs::Side;

namespace {

constexpr double kHidden =
    1e-5;  ///< less than that, a cosine, is what the search beside a resting place may be off by

/// Into the plane through a corner, from the side that the frame is on. What lies ahead of its section slides back as well.
Vector slidesInto(const Vector& plane, const RailFrame& frame) {
    const double steep = dot(frame.along, plane);
    return {-dot(frame.x, plane) / steep, -dot(frame.y, plane) / steep, -1};
}

}  // namespace

RailCorners::RailCorners(const zq_spline& rail, Frames frames)
    : m_rail(zq_bs_copy(&rail)), m_frames(std::move(frames)) {
    std::vector<double> ends = nurbs::kinks(m_rail.get(), ZQ_tol_parall);
    // Control points in one place can hide a corner.
    const double* knot = m_rail->knots.data() + m_rail->degree - 1;
    for (int i = 1; i < m_rail->spans; ++i) {
        if (!(knot[i] > knot[i - 1]) || std::ranges::count(ends, knot[i])) continue;
        const Vector in = m_frames(knot[i], Side::Left).along, out = m_frames(knot[i], Side::Right).along;
        if (dot(in, out) < 1 - kHidden) ends.push_back(knot[i]);
    }
    std::ranges::sort(ends);
    m_isEndless = m_rail->form == ZQ_FORM_PERIODIC && ends.empty();
    if (!m_isEndless) zq_bs_mek(m_rail.get(), 0);
    for (const double corner : ends) zq_bs_add_kn(corner, m_rail->degree, m_rail.get());
    ends.push_back(m_rail->end());

    double from = m_rail->start();
    for (const double to : ends) m_stretches.push_back({std::exchange(from, to), to, {}, {}});
    const bool isClosed = zq_q_bs_clsd(m_rail.get()) == 1;
    for (size_t i = isClosed ? 0 : 1; i < m_stretches.size(); ++i) {
        Stretch &behind = m_stretches[i], &before = m_stretches[i ? i - 1 : m_stretches.size() - 1];
        const RailFrame in = m_frames(before.to, Side::Left), out = m_frames(behind.from, Side::Right);
        Vector plane = in.along + out.along;
        const bool isCorner = dot(in.along, out.along) < ZQ_tol_parall;
        if (!isCorner || !plane.normalize()) continue;
        before.atEnd = slidesInto(plane, in), behind.atStart = slidesInto(plane, out);
    }
}

SectionFrame RailCorners::at(double t) const {
    const auto next = std::partition_point(m_stretches.begin() + 1, m_stretches.end(),
                                           [&](const Stretch& stretch) { return stretch.from <= t; });
    const Stretch& stretch = next[-1];
    const RailFrame frame = m_frames(t, t >= stretch.to ? Side::Left : Side::Right);
    const double share = std::clamp((t - stretch.from) / (stretch.to - stretch.from), 0.0, 1.0);
    const Vector slides = stretch.atStart * (1 - share) + stretch.atEnd * share;
    return {frame.origin, frame.x + frame.along * slides.x(), frame.y + frame.along * slides.y(),
            frame.along * (1 + slides.z())};
}
