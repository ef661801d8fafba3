#include "commands/surfaces/cut_as_meant.h"

#include <algorithm>
#include <functional>
#include <iterator>

#include "bodies/patchworks.h"
#include "commands/surfaces/other_meetings.h"
#include "commands/trim/cut_by_place.h"
#include "geometry/trims/region_shapes.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "nurbs/evaluate/places.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using Lines = std::vector<MO_Curve_on_Surface*>;

static bool isForUsers(const MetSurface& face, const UncutFaces& uncut) {
    return (face.flush && !face.flush->isLarger) ||
           std::ranges::find(uncut.spared, face.its.node) != uncut.spared.end();
}

/// Users have hidden it where the others were cut off. From now on it is cut like these.
static bool comesOut(Dag_node* face, UncutFaces& uncut) {
    if (!DAG_get_disp_invisible(face) || std::erase(uncut.hiddenAsCut, face) == 0) return false;
    DAG_set_disp_invisible(face, false);
    return true;
}

/// Those along which it was cut, also where that was taken back while another body stood in the place of its own.
static void leaveCuts(Lines& own) {
    const bool isCut = std::ranges::any_of(own, MO_cos_is_trim_boundary);
    std::erase_if(own, std::not_fn(isCut ? MO_cos_is_trim_boundary : MO_has_left_trim));
}

/// The stage that the lines bound, or a further one. 0 where it was cut along others as well, that go another way.
static int stageAlong(const Lines& own, bool hasOthers) {
    Dag_node* const face = own[0]->surfaceNode;
    Lines bound;
    std::ranges::copy_if(own, std::back_inserter(bound), MO_cos_is_trim_boundary);
    if (bound.empty()) std::ranges::copy_if(own, std::back_inserter(bound), MO_has_left_trim);
    if (bound.empty()) return DAG_get_trim_face_list(face) + 1;
    const int stage =
        int((*std::ranges::min_element(bound, {}, &MO_Curve_on_Surface::trimStage))->trimStage) + 1;
    const auto mayBeCut = [&](const MO_Curve_on_Surface* line) {
        return std::ranges::find(own, line) != own.end() || (!hasOthers && MO_is_cut_as_meant(line));
    };
    return std::ranges::all_of(MO_trim_boundaries(face, stage), mayBeCut) ? stage : 0;
}

bool MO_cut_as_meant(const Dag_node* body, const std::vector<MetSurface>& faces,
                     const std::vector<MetSurface>& cutters, double tolerance, const DrawnCurves& drawn,
                     const std::vector<BodyCuts::Other>& others, UncutFaces& uncut, double before,
                     bool doEnclose) {
    if (!uncut.isInsideGone) return true;
    const bool isInsideGone = *uncut.isInsideGone;
    if (!others.empty() && !isInsideGone) return true;  // what lies in any of these bodies stays
    AmongCutters amongCutters(cutters, doEnclose, tolerance);
    bool areAllCut = true;
    for (const MetSurface& face : faces) {
        Dag_node* const node = face.its.node;
        if (face.isCopy() || isForUsers(face, uncut) || qxDMD::MultiSurfacePatch::isMultiSurfacePatch(node))
            continue;
        Lines own;
        for (MO_Curve_on_Surface* const line : drawn)
            if (line && line->surfaceNode == node) own.push_back(line);
        if (!own.empty()) MO_give_back_for_group(body, node);
        MO_cut_before_groups(body, node, own);
        if (std::ranges::all_of(own, DAG_is_curve_waiting)) {
            if (own.empty() || !others.empty()) continue;
            const std::optional<bool> isInside = amongCutters(face).isBehind;
            areAllCut = areAllCut && isInside;  // earlier cuts may have left whole pieces on either side
            if (isInside.value_or(isInsideGone) == isInsideGone || !comesOut(node, uncut)) leaveCuts(own);
            if (const int stage = isInside && !own.empty() ? stageAlong(own, true) : 0; stage > 0)
                MO_cut_by_ground(node, stage, own, isInsideGone, *isInside);
            continue;
        }
        if (DAG_get_disp_invisible(node) && !comesOut(node, uncut)) continue;
        const auto placeAt = [&](double u, double v) {
            const zq_surface& its = *face.its.surface;
            return nurbs::pointAt(its, u, v) +
                   (face.isTurned ? -before : before) * nurbs::normalAt(its, u, v);
        };
        const auto isPartInside = [&](const UvRegion& part, double u, double v) {
            const auto further = [&] {
                std::vector<qxLinear::Point> places;
                for (const auto& [atU, atV] : region_shapes::placesTowardsEdges(part, u, v))
                    places.push_back(placeAt(atU, atV));
                return places;
            };
            return amongCutters.isPartBehind(face, placeAt(u, v), further);
        };
        if (const int stage = stageAlong(own, !others.empty()); stage > 0)
            areAllCut = MO_cut_by_place(node, stage, own, isInsideGone, isPartInside) && areAllCut;
    }
    return areAllCut;
}
