// Ways on a face: where they come to its border, and where they are still inside.
#pragma once
#include <array>
#include <optional>
#include <utility>

#include "nurbs/build.h"

using FaceUv = std::pair<double, double>;

/// How a way gets out of its face.
struct WayOut {
    bool isOut = false;  ///< false where the border is farther than the reach
    double length = 0;
    ZqOwned<zq_spline> line = nullptr;  ///< null where it is there already
};
/// `bend`: how the way turns.
WayOut MO_way_out(const zq_face& face, const double* from, const std::array<double, 2>& way, double reach,
                  double tolerance, const std::array<double, 2>& bend = {});

/// Within its surface, and no trim has taken the place.
bool MO_is_inside(const zq_face& face, const double* uv);
/// The farthest place of a face on the way from a line's place to the wanted one that is nearer than `room`. Nothing where it would be
/// nearer than `least`.
std::optional<FaceUv> MO_inside_towards(const zq_face& face, const double* from, const double* wanted,
                                        double room, double least);
