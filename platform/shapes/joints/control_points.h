// Single control points of surfaces, by their numbers in the array.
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
