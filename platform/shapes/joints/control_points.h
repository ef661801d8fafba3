// Single control points of surfaces, by their numbers in the array: on the same knots, these go together.
#pragma once
#include <Eigen/Core>
#include <algorithm>

#include "nurbs/records.h"

inline Eigen::Vector3d placeOf(const zq_surface& s, int point) {
    const double* cv = &s.cvs[static_cast<size_t>(point) * s.stride()];
    return Eigen::Map<const Eigen::Vector3d>(cv) / s.weightOf(cv);
}
inline void put(zq_surface& s, int point, const Eigen::Vector3d& place) {
    double* cv = &s.cvs[static_cast<size_t>(point) * s.stride()];
    const Eigen::Vector3d stored = place * s.weightOf(cv);
    std::copy_n(stored.data(), 3, cv);
}
inline void copyPoint(zq_surface& to, const zq_surface& from, int point) {
    std::copy_n(&from.cvs[static_cast<size_t>(point) * from.stride()], from.stride(),
                &to.cvs[static_cast<size_t>(point) * to.stride()]);
}

/// Whether it closes is another matter: a joint may have brought two of its edges together.
inline bool haveSameKnots(const zq_surface& a, const zq_surface& b) {
    const auto areSame = [](const zq_surface::Direction& a, const zq_surface::Direction& b) {
        const bool isPeriodic = a.form == ZQ_FORM_PERIODIC;
        return a.degree == b.degree && isPeriodic == (b.form == ZQ_FORM_PERIODIC) && a.knots == b.knots;
    };
    return a.rational == b.rational && areSame(a.u, b.u) && areSame(a.v, b.v);
}
