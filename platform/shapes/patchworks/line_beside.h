// Lines beside others on faces that hang together, as where one goes back from an edge, straight over them.
#pragma once
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "shapes/patchworks/contact_lines.h"

/// A part of the line that one starts from.
struct StartLine {
    int face;
    const zq_spline* uvCurve;
    bool goesLeft;  ///< by the face's own normal
};

struct BesideLine : FaceLine {
    bool isTurned;      ///< the face's normal is on the other side than that of the first start line's face
    bool startsToLeft;  ///< where it came from, by the face's own normal
    bool endsFace;      ///< nothing of the face is left behind it
};
struct LinesBeside {
    std::vector<BesideLine> lines;  ///< one for each face that it runs over
    std::vector<int> passed;        ///< faces that lie before it altogether
    bool hasTooManySpans = false;   ///< why there are no lines
};

/// All places that are so far from the start lines, which follow each other smoothly. Where these end at a border the
/// line does so too, however that slants. No lines where the distance is more than the faces have room for.
LinesBeside MS_lines_beside(std::span<const zq_face* const> faces, std::span<const StartLine> starts,
                            double distance, double tolerance);
