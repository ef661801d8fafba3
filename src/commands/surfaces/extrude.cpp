#include "commands/surfaces/extrude.h"

#include <cmath>
#include <utility>

#include "commands/directions.h"
#include "commands/registry.h"
#include "geometry/transforms.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "shapes/regions/planar_face.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(Extrude::kNumber, "Extrude", kKeepsDirection | kRestoresDirections,
                     makeCommand<Extrude>);

double distanceAt(const zq_spline& path, double t, const zq_spline& shape) {
    double point[4];
    zq_eval1_0(t, &path, point);
    double nearest, place[4];
    if (!zq_cls_pt_bs(&shape, point, &nearest)) return HUGE_VAL;
    zq_eval1_0(nearest, &shape, place);
    return distance(qxLinear::Point(point), qxLinear::Point(place));
}

}  // namespace

bool Extrude::showCap(Output<Dag_node*>& cap, const zq_spline& outline, const qxLinear::AffineMatrix& place,
                      const char* name) {
    const ZqOwned<zq_spline> moved(zq_bs_copy(&outline));
    double matrix[4][4];
    place.get(matrix);
    MO_transform_zq_spline(matrix, moved.get());
    zq_face* face = MO_new_planar_faces({moved.get()}).release();
    if (!face) return false;
    show(cap, zq_srf_share(face->surface), name);
    MO_cmd_restore_direction(cap, face);
    auto trims = std::make_unique<Trim_info>();
    MO_face_ring_set_first(trims.get(), face);
    DAG_replace_trims(cap, std::move(trims));
    return true;
}

bool Extrude::build() {
    std::vector<MoContact> profiles;
    const int count = takesAllCurves ? DAG_count_splines(shape->node()) : 0;
    for (int i = 1; i <= count; ++i) profiles.emplace_back(shape->instance(), i);
    if (profiles.empty()) profiles.push_back(shape);
    const zq_spline* profile = profiles.front().xyzCurve(true);
    const zq_spline* way = path->xyzCurve(true);
    if (!profile || !way) return false;
    if (std::exchange(decidesDirection, false) && zq_q_bs_clsd(way) != 1)
        isReversed = distanceAt(*way, way->end(), *profile) < distanceAt(*way, way->start(), *profile);
    const ZqOwned<zq_spline> along(zq_bs_copy(way));
    if (isReversed) zq_bs_rev_dir(along.get());

    double begin[4];
    zq_eval1_0(along->start(), along.get(), begin);
    qxLinear::Point centre(begin);
    if (form == ExtrudeForm::TubeAbout && shape->node())
        centre = MO_get_path_rotate_pivot(shape->node(), shape->instance().path());
    Extruded made = MO_extrude_surface(*profile, *along, form, centre, tolerance);
    std::vector<ZqOwned<zq_surface>> others;
    for (size_t i = 1; i < profiles.size(); ++i) {
        const zq_spline* other = profiles[i].xyzCurve(true);
        if (other) others.push_back(MO_extrude_surface(*other, *along, form, centre, tolerance).surface);
        if (!other || !others.back()) return false;
    }
    if (!show(surface, made.surface.release(), "extrude")) return false;
    if (!showAll(otherSurfaces, std::move(others), "extrude")) keepFirst(0, otherSurfaces);

    double normal[3];
    const bool isFlatAndClosed = zq_q_bs_clsd(profile) == 1 && zq_q_bs_planar(profile, normal) == 1;
    if (caps > 0 && !takesAllCurves && !isFlatAndClosed)
        api_prompt_printf("No caps created for non-planar or open extruded curves.");
    const bool canHaveCaps = !takesAllCurves && isFlatAndClosed && zq_q_bs_clsd(way) != 1;
    qxLinear::AffineMatrix start;
    if (form == ExtrudeForm::TubeAbout) start.translate(qxLinear::Point(begin) - centre);
    const bool hasFront = canHaveCaps && caps >= 1 && showCap(frontCap, *profile, start, "front_cap");
    const bool hasBack = canHaveCaps && caps == 2 && showCap(backCap, *profile, made.end, "back_cap");
    if (!hasFront && frontCap) command_fields::remove(std::exchange(frontCap.value, nullptr));
    if (!hasBack && backCap) command_fields::remove(std::exchange(backCap.value, nullptr));

    std::vector<Dag_node*> all = {surface, frontCap, backCap};
    all.insert(all.end(), otherSurfaces.begin(), otherSurfaces.end());
    std::erase(all, nullptr);
    gather(group, all, "extrude");
    return true;
}

int Extrude::run() {
    if (build()) return 0;
    const auto nameOf = [](const MoContact& contact) { return contact.node() ? contact.node()->name : ""; };
    const std::string of = nameOf(shape), along = nameOf(path);
    if (of.empty() || along.empty())
        api_prompt_printf("Extrude failed.");
    else
        api_prompt_printf("Extrude failed on %s with path %s.", of.c_str(), along.c_str());
    return 1;
}
