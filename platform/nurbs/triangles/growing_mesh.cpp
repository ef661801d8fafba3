#include "nurbs/triangles/growing_mesh.h"

#include <algorithm>
#include <cmath>

#include "nurbs/numbers/vectors.h"
#include "nurbs/records.h"

namespace nurbs {

MeshVertex GrowingMesh::vertexAt(double u, double v) const {
    MeshVertex vertex;
    double d[9];
    evaluate(view, u, v, 1, d);
    zq_V_copy(d, vertex.point, 3);
    zq_V_AxB(d + 3, d + 6, vertex.normal);
    // At a pole, and where rounding leads beyond it, one derivative is rounding only, and so is its product with the other.
    const double su = zq_v_len(d + 3, 3) * (rectangle.u1 - rectangle.u0);
    const double sv = zq_v_len(d + 6, 3) * (rectangle.v1 - rectangle.v0);
    const double area = zq_v_len(vertex.normal, 3);
    const double speeds = zq_v_len(d + 3, 3) * zq_v_len(d + 6, 3);
    constexpr double kPole = 1e-6;      // of the other speed
    constexpr double kParallel = 1e-8;  // the sine of the angle between both
    if (std::min(su, sv) > kPole * std::max(su, sv) && area > kParallel * speeds)
        zq_V_aA(1 / area, vertex.normal, vertex.normal, 3);
    else if (zq_eval2_normal(u, v, &m_surface, ZQ_AFTER, vertex.normal) != 0)
        zq_V_set3(0, 0, 1, vertex.normal);
    vertex.uv[0] = u, vertex.uv[1] = v;
    return vertex;
}

}  // namespace nurbs
