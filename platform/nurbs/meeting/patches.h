// Parts of surfaces with what bounds them: the points around them and the directions they take.
#pragma once
#include <memory>

#include "nurbs/closest/surface_walk.h"
#include "nurbs/meeting/arcs.h"

namespace nurbs {

/// Part of one span of a surface in space.
struct Patch {
    Patch(const SurfaceView& surface, int spanU, int spanV, const Window& window);

    /// Both halves of the direction that bends it, until it is flat, and then of the one that is longer in space. Made once:
    /// searches come back to them with every partner.
    const std::vector<Patch>& halves() const;
    double size() const { return length(max - min); }
    /// Large coordinates and weights may keep a patch long when its parameters can't be told apart any more.
    bool canHalve() const;

    const SurfaceView* surface;
    int spanU, spanV;
    Window window;
    std::vector<Vector3> points;  ///< of the Bezier form, v running fastest
    Vector3 min, max;
    double lengthU = 0, lengthV = 0;
    double turnU = 0, turnV = 0;  ///< the angle by which rows in that direction turn
    /// Around the normals of all planes that two chords can span, one of each direction.
    Cone normals;

 private:
    mutable std::shared_ptr<const std::vector<Patch>> m_halves;
};

/// A surface in space with positive weights. False for any other.
bool isMeetable(const zq_surface* surface);

/// Brings a curve and a surface together: x is t, u, v. Answers the distance left.
double approachSurface(const SplineView& curve, const SurfaceView& surface, const double* from,
                       const double* to, double* x);

}  // namespace nurbs
