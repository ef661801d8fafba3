#include "commands/fillets/side_markers.h"

#include <numeric>

#include "commands/fillets/picked_side.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"

std::vector<SideMarker> MO_side_markers(const PickedSide& side) {
    std::vector<SideMarker> markers;
    const FaceSide& faces = side.faces();
    for (int i = 0; i < faces.count(); ++i) {
        Dag_node* const surface = side.nodeOf(i);
        if (side.patchwork().faces[i] == PatchSense::Apart ||
            (!markers.empty() && markers.back().surface == surface))
            continue;
        const double *const start = faces.domainStart(i), *const end = faces.domainEnd(i);
        double uv[] = {std::midpoint(start[0], end[0]), std::midpoint(start[1], end[1])};
        const zq_face& face = *faces[i].face;
        if (face.outer) zq_uv_f_act(&face, &uv[0], &uv[1], 100 * ZQ_tol_knot2);
        Foot foot;
        if (!faces.footAt(i, uv, foot)) continue;
        foot.du.normalize(), foot.dv.normalize();
        markers.push_back({surface, foot.at, foot.normal, foot.du, foot.dv});
    }
    return markers;
}
