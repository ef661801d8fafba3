#include "geometry/trims/loose_ends.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"

UvEnds MO_uv_ends_of(const zq_spline& uvCurve) {
    double from[4] = {}, to[4] = {};
    zq_eval_bs_0(uvCurve.start(), &uvCurve, from), zq_eval_bs_0(uvCurve.end(), &uvCurve, to);
    return {{{from[0], from[1]}, {to[0], to[1]}}};
}

EndsOnSurface::EndsOnSurface(const zq_surface& surface) : m_domain(surface) {
    constexpr int kSteps = 8;
    for (const int along : {0, 1}) {
        double length = 0;
        std::optional<qxLinear::Point> last;
        for (int i = 0; i <= kSteps; ++i) {
            nurbs::UvPoint uv{};
            uv[along] = std::lerp(m_domain.start(along), m_domain.end(along), double(i) / kSteps);
            uv[1 - along] = std::midpoint(m_domain.start(1 - along), m_domain.end(1 - along));
            const qxLinear::Point next = nurbs::pointAt(surface, uv[0], uv[1]);
            if (last) length += qxLinear::distance(*last, next);
            last = next;
        }
        m_lengths[along] = length / m_domain.size(along);
    }
}

nurbs::UvPoint EndsOnSurface::roundTo(const nurbs::UvPoint& near, const nurbs::UvPoint& place) const {
    const auto along = [&](int c) {
        return round(c) > 0 ? round(c) * std::round((near[c] - place[c]) / round(c)) : 0;
    };
    return {along(0), along(1)};
}

double EndsOnSurface::distance(const nurbs::UvPoint& a, const nurbs::UvPoint& b) const {
    return std::hypot(m_domain.distance(a[0], b[0], 0) * m_lengths[0],
                      m_domain.distance(a[1], b[1], 1) * m_lengths[1]);
}

double EndsOnSurface::crumb() const {
    constexpr double kCrumb = 1e-5;  // of the surface, as a seam may leave
    return kCrumb * std::min(m_domain.size(0) * m_lengths[0], m_domain.size(1) * m_lengths[1]);
}

bool EndsOnSurface::isMet(const nurbs::UvPoint& end, const UvEnds& own, const UvEnds& other) const {
    constexpr double kNear = 0.01;  // of the shorter one: each is fitted by itself
    const double near = std::max(kNear * std::min(lengthOf(own), lengthOf(other)), crumb());
    return std::ranges::any_of(other, [&](const nurbs::UvPoint& its) { return distance(end, its) <= near; });
}

bool EndsOnSurface::doMeet(const UvEnds& a, const UvEnds& b) const {
    return isMet(a[0], a, b) || isMet(a[1], a, b);
}

bool EndsOnSurface::doMeetWithin(const UvEnds& a, const UvEnds& b) const {
    return std::ranges::any_of(
        a, [&](const nurbs::UvPoint& end) { return !isOnBorder(end) && isMet(end, a, b); });
}

bool EndsOnSurface::isOnBorder(const nurbs::UvPoint& end) const {
    constexpr double kNear = 1e-5;  // of the surface
    const auto isOn = [&](int c) {
        const double share = (end[c] - m_domain.start(c)) / m_domain.size(c);
        return !m_domain.closes(c) && (share < kNear || share > 1 - kNear);
    };
    return isOn(0) || isOn(1);
}

bool EndsOnSurface::isLoose(std::span<const UvEnds> all, size_t curve, size_t end) const {
    const nurbs::UvPoint& its = all[curve][end];
    if (isOnBorder(its)) return false;
    for (size_t other = 0; other < all.size(); ++other)
        if (other != curve && isMet(its, all[curve], all[other])) return false;
    return true;
}
