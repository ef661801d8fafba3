#include "commands/surfaces/flat_faces.h"

#include <cmath>

#include "commands/directions.h"
#include "geometry/world_copies.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"
#include "shapes/regions/planar_face.h"
#include "warps/rest_box.h"

using qxLinear::AffineMatrix;

namespace {

/// How the shown sheet lies on one that is going to take its place.
struct Lie {
    bool showsOtherSide = false;
    AffineMatrix turn;  ///< in its plane
};

Lie lieOf(const Dag_node* shown, const zq_surface& flat) {
    const ZqOwned<zq_surface> before(MO_copy_world_surface(shown)), now(zq_srf_copy(&flat));
    MO_cmd_restore_direction(shown, now.get());
    double P[4];
    qxLinear::Vector u[2], v[2], normal[2];
    for (const int i : {0, 1}) {
        const zq_surface* const sheet = (i ? now : before).get();
        if (!sheet || zq_eval2_1(sheet->u.start(), sheet->v.start(), sheet, P, u[i].data(), v[i].data()) != 0)
            return {};
        normal[i] = cross(u[i], v[i]);
        if (!u[i].normalize() || !normal[i].normalize()) return {};
    }
    constexpr double kOnePlane = 1 - 1e-9;
    const double side = dot(normal[0], normal[1]);
    Lie lie{side < 0, {}};
    if (side > kOnePlane)
        lie.turn.rotate(qxLinear::Normal(normal[1]),
                        std::atan2(dot(cross(u[1], u[0]), normal[1]), dot(u[1], u[0])));
    return lie;
}

}  // namespace

ZqOwnedFaces MO_flat_faces(FlatSide& side, const DagNodeInstance& outline,
                           const std::vector<const zq_spline*>& curves, double gap, const Dag_node* shown) {
    const AffineMatrix drawn =
        outline.isValid() ? qxWarp::drawnSpace(MO_drawn_to_world(outline)) : AffineMatrix();
    const bool isNew = side.drawn == AffineMatrix(0.);
    if (isNew) side = {drawn, {}};
    const auto lay = [&] {
        AffineMatrix turn = *side.drawn.inverse() * drawn;
        turn.setTranslation({0, 0, 0});
        return MO_new_planar_faces(curves, gap, turn, &side.facing);
    };
    ZqOwnedFaces faces = lay();
    if (!isNew || !faces || !shown) return faces;
    // Those of older files, and of another outline, stay as they lie: they may be trimmed.
    if (lieOf(shown, *faces->surface).showsOtherSide) side.facing = -side.facing, faces = lay();
    if (!faces) return nullptr;
    side.drawn = drawn * *lieOf(shown, *faces->surface).turn.inverse();
    return lay();
}
