// Targets of rigs as shapes, and what a warp makes of them.
#pragma once
#include <array>
#include <memory>
#include <vector>

#include "base/linear/matrix.h"
#include "commands/deform/settings.h"
#include "meshes/compact_mesh.h"
#include "nurbs/fitting/warp.h"

class DagNodeInstance;

/// A target as it stands in the world, or a result: one of these.
struct DeformShape {
    ZqOwned<zq_surface> surface;
    ZqOwned<zq_spline> curve;
    std::unique_ptr<qxGeom::CompactMesh> mesh;
    double off = 0;  ///< from the warp, at most

    explicit operator bool() const { return surface || curve || mesh; }
    DeformShape copy() const;
    void transform(const qxLinear::AffineMatrix& matrix);

    /// Places that tell how it lies.
    std::vector<qxLinear::Point> places() const;
    /// All lies between them: control points, or vertices.
    std::vector<qxLinear::Point> corners() const;
    /// From a curve's start to its end, or along a surface's u; and across that, along v. 0 for closed ones and for meshes.
    std::array<qxLinear::Vector, 2> ways() const;
    /// Across a surface, and as long as it is large; roughly, where it is curved. 0 for curves, and for meshes that are closed.
    qxLinear::Vector area() const;
};

DeformShape deformShapeOf(const DagNodeInstance& target, bool endsAtTrims);

struct DeformFit {
    nurbs::WarpKnots knots;
    int degree, spans;
    int mostSpans;
    double tolerance;
    std::span<const nurbs::WarpFocus> foci;
};
/// None where the warp has no place for it, or can't be followed. Where only the number of spans keeps it from that, `off` tells.
DeformShape deformFitted(const DeformShape& shape, const nurbs::Warp& warp, const DeformFit& how);
/// On all cores: there may be millions of vertices.
DeformShape deformWarpedMesh(const qxGeom::CompactMesh& mesh, const nurbs::Warp& warp);
