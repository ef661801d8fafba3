#include "commands/surfaces/flat_faces.h"

#include "commands/directions.h"
#include "geometry/world_copies.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"
#include "shapes/regions/planar_face.h"
#include "warps/rest_box.h"

using qxLinear::AffineMatrix;

namespace {

qxLinear::Vector normalOf(const zq_surface& flat) {
    return nurbs::normalAt(flat, flat.u.start(), flat.v.start());
}

bool showsOtherSide(const Dag_node* shown, const zq_surface& flat) {
    const ZqOwned<zq_surface> before(MO_copy_world_surface(shown)), now(zq_srf_copy(&flat));
    MO_cmd_restore_direction(shown, now.get());
    return before && dot(normalOf(*before), normalOf(*now)) < 0;
}

}  // namespace

ZqOwnedFaces MO_flat_faces(FlatSide& side, const DagNodeInstance& outline,
                           const std::vector<const zq_spline*>& curves, double gap, const Dag_node* shown) {
    const AffineMatrix drawn =
        outline.isValid() ? qxWarp::drawnSpace(MO_drawn_to_world(outline)) : AffineMatrix();
    const bool isNew = side.drawn == AffineMatrix(0.);
    if (isNew) side = {drawn, {}};
    AffineMatrix turn = *side.drawn.inverse() * drawn;
    turn.setTranslation({0, 0, 0});
    ZqOwnedFaces faces = MO_new_planar_faces(curves, gap, turn, &side.facing);
    // Those of older files, and of another outline, stay on their side.
    if (!isNew || !faces || !shown || !showsOtherSide(shown, *faces->surface)) return faces;
    side.facing = -side.facing;
    return MO_new_planar_faces(curves, gap, turn, &side.facing);
}
