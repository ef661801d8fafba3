// Lines over several faces, in the parameters of each.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "nurbs/build.h"

struct FacePlace {
    int face = -1;
    double uv[2] = {};
};
struct FaceLine {
    int face = 0;
    ZqOwned<zq_spline> line;
    double behind[2] = {};  ///< where others take over along the line, a place of what goes on as before
};

/// A line that is known by its places: a piece for each stretch on one face, over the same parameters. Empty where there are places
/// without a face, or pieces that can't be followed within the tolerance. `behind` isn't set. `joints`: where the line may bend or speed up all
/// at once.
std::vector<FaceLine> MS_lines_on_faces(const std::function<std::optional<FacePlace>(double t)>& at,
                                        double from, double to,
                                        const std::function<const zq_surface*(int face)>& surface,
                                        double tolerance, const std::vector<double>& joints = {});
