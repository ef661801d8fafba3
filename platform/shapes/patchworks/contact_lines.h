// Where a line that is known by its places lies on faces: a piece for each stretch on one of them, in its parameters.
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
    ZqOwned<zq_spline> line;  ///< null where all of the stretch is one place
    double behind[2] = {};    ///< where others take over along the line, a place of what goes on as before
};

struct ContactWay {
    /// Across a seam places may run on beyond the surface's domain, or leap to its other side.
    std::function<std::optional<FacePlace>(double t)> at;
    std::function<const zq_surface*(int face)> surface;
    double from = 0, to = 1;
    double tolerance = 1e-3;
    std::vector<double> joints = {};  ///< where the line may bend or speed up all at once
    /// Where it passes on to another face, in ascending order; sought where nobody knows.
    std::optional<std::vector<double>> passes = {};
};

struct ContactLines {
    std::vector<FaceLine> pieces;  ///< over the way's parameters, in its order. `behind` isn't set.
    bool isWhole = true;   ///< false where there are places without a face, or pieces that can't be followed
    bool isRough = false;  ///< a piece takes too many spans: it is off by more than the tolerance, or missing

    /// All lines or none.
    std::vector<FaceLine> whole() &&;
};
/// Cut where another face takes over, and at seams.
ContactLines MS_contact_lines(const ContactWay& way);
