// What is left of a face is cut into triangles on a surface that never stands still: beside a fold of rows that lie together, all of them
// would be slivers in the parameters.
#pragma once
#include <optional>

#include "nurbs/surfaces/steady_surface.h"
#include "nurbs/triangles/mesh_face.h"

namespace nurbs {

class MeshGround {
 public:
    /// Steps for each span mean those that were drawn: then it is the given surface.
    MeshGround(const zq_surface& given, const MeshLimits& limits);

    const zq_surface& surface() const { return m_steady ? m_steady->surface() : m_given; }
    void toGround(double* uv) const;
    void toGiven(FaceMesh& mesh) const;

 private:
    const zq_surface& m_given;
    std::optional<SteadySurface> m_steady;  ///< none where the given one is as good
};

}  // namespace nurbs
