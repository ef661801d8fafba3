#include "commands/fillets/picked_side.h"

#include <algorithm>
#include <numeric>

#include "application/tolerances.h"
#include "commands/trim/trim_surface.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Point;
using qxLinear::Vector;

PickedFaces::PickedFaces(const std::vector<Input<Dag_node*>>& surfaces,
                         const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    for (Dag_node* node : surfaces) {
        std::vector<Output<MO_Curve_on_Surface*>> own;
        std::ranges::copy_if(drawn, std::back_inserter(own),
                             [&](const auto& curve) { return curve.value && curve->surfaceNode == node; });
        const auto shown = MO_faces_to_draw_with(node, own);
        ZqOwnedFaces faces =
            shown ? MO_copy_world_face_list(const_cast<zq_face*>(shown.get()), node) : nullptr;
        if (!shown)
            if (const ZqOwned<zq_surface> surface = MO_copy_world_surface(node))
                faces.reset(zq_face_srf(surface.get()));
        zq_for_ring(faces.get(),
                    [&](const zq_face* face) { m_all.push_back(face), m_nodes.push_back(node); });
        if (faces) m_rings.push_back(std::move(faces));
    }
}

Dag_node* PickedFaces::nodeOf(const zq_surface* surface) const {
    const auto face = std::ranges::find(m_all, surface, &zq_face::surface);
    return face == m_all.end() ? nullptr : m_nodes[face - m_all.begin()];
}

PickedSide::PickedSide(const std::vector<Input<Dag_node*>>& surfaces,
                       const std::vector<Output<MO_Curve_on_Surface*>>& drawn, bool isFlipped)
    : m_faces(surfaces, drawn),
      m_patchwork(MS_patchwork(m_faces.all(), isFlipped,
                               std::max(get_topological_G0(), get_crv_fit_tolerance()),
                               get_continuity_angle_tolerance())) {
    std::vector<SideFace> side;
    for (size_t i = 0; i < m_faces.all().size(); ++i)
        side.push_back(
            {m_faces.all()[i]->surface, m_faces.all()[i], m_patchwork.faces[i] == PatchSense::Turned});
    m_side.emplace(side);
}

void MO_end_at_fillet(SurfaceEnds& ends, Dag_node* surface, FilletContact contact, const zq_surface& fillet,
                      int side) {
    SurfaceEnd& end = ends[surface];
    // A little way behind the contact line, seen from the fillet
    const FaceSide ground(std::array{SideFace{contact.surface}});
    const double t = std::midpoint(contact.line->start(), contact.line->end());
    double uv[3], P[3];
    Vector into, along;
    Foot foot;
    if (zq_eval_bs_0(t, contact.line.get(), uv) == 0 && ground.footAt(0, uv, foot) &&
        zq_eval2_1(side ? fillet.u.end() : fillet.u.start(), t, &fillet, P, into.data(), along.data()) == 0 &&
        into.normalize()) {
        constexpr double kStep = 0.005;
        const zq_mmbox& box = ground.box(0);
        const auto step =
            foot.along((side ? kStep : -kStep) * distance(Point(box.min), Point(box.max)) * into);
        end.behind.emplace_back(uv[0] + step[0], uv[1] + step[1]);
    }
    end.curves.push_back({std::move(contact.line)});
}

SideMarker MO_side_marker(const Dag_node* surface, bool isFlipped) {
    SideMarker marker;
    ZqOwnedFaces face = MO_copy_world_face(surface, 0);
    if (!face)
        if (const ZqOwned<zq_surface> whole = MO_copy_world_surface(surface))
            face.reset(zq_face_srf(whole.get()));
    if (!face) return marker;
    const zq_surface& s = *face->surface;
    double uv[] = {std::midpoint(s.u.start(), s.u.end()), std::midpoint(s.v.start(), s.v.end())};
    double inside[2], P[3], Pu[3], Pv[3];
    if (zq_uv_f_act(face.get(), &inside[0], &inside[1], 100 * ZQ_tol_knot2) == 1) std::copy_n(inside, 2, uv);
    if (zq_eval2_1(uv[0], uv[1], &s, P, Pu, Pv) != 0) return marker;
    marker.point = Point(P), marker.along = Vector(Pu), marker.across = Vector(Pv);
    marker.along.normalize(), marker.across.normalize();
    marker.normal = cross(marker.along, marker.across) * (isFlipped ? -1 : 1);
    marker.normal.normalize();
    return marker;
}
