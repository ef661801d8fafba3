// Faces with four corners, become one surface without trims.
#pragma once
#include <array>
#include <span>

#include "base/linear/points.h"
#include "nurbs/build.h"

struct WholeTask {
    /// Near the outline, in the order in which the surface shall have them: from (0, 0) along u, and on round it. None: the four
    /// sharpest.
    std::span<const qxLinear::Point> corners = {};
    int degreeU = 3, degreeV = 3;
    int spansU = 1, spansV = 1;  ///< to begin with, of even length
    int mostSpans = 64;          ///< in each direction
    double tolerance = 1e-3;     ///< from the faces, and from their outline
    double angle = 0;            ///< between normals, in radians; 0 for any
};

enum class WholeStatus {
    Done,
    NoOutline,  ///< the faces have no way round them that closes
    NoCorners,  ///< fewer than four
    FlatCorner,  ///< the outline hardly turns at one of them, turns back there, or outwards: any surface would fold
    Folds,
    TooFar,  ///< more spans bring it no nearer, or there may be no more of them. This surface is there nevertheless.
};

struct WholeSurface {
    ZqOwned<zq_surface> surface;  ///< null but for `Done` and `TooFar`. Its domain is [0, 1] x [0, 1]
    double deviation = 0;         ///< from the faces and their outline, at most
    double angle = 0;             ///< between its normals and theirs, at most
    std::array<qxLinear::Point, 4> corners;  ///< where they were found, in their order
    WholeStatus status = WholeStatus::Done;
};

/// Of a ring of faces whose common edges are twins. It shows the side that the first face shows, or the other one where corners
/// are given that run the other way round. Holes are filled as what lies around them suggests.
WholeSurface MS_whole_surface(const zq_face* faces, const WholeTask& task);
