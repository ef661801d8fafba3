// Points of a surface with all that shaders go by: for renderers that look at surfaces where they hit them.
#pragma once
#include <memory>
#include <optional>

#include "nurbs/build.h"
#include "render/meshes/lengths.h"
#include "render/shading/looks.h"

class AR_SurfacePoints {
 public:
    /// The object tells which side is the outer one, and whether a texture goes by lengths along the surface.
    AR_SurfacePoints(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld,
                     const AR_ObjectInfo& object);

    /// u and v run from 0 to 1, and the widths are what the sample covers of them. Nothing where the surface has no normal.
    std::optional<AR_ShadedPoint> at(float u, float v, float uWidth, float vWidth,
                                     const qxLinear::Point& eye) const;

 private:
    ZqOwned<zq_surface> m_surface;  ///< in the world
    double m_outward;               ///< -1 where its normals lead inwards
    bool m_facesEye;
    std::optional<AR_EvenParameters> m_even;
};
