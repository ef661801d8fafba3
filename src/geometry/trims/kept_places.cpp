#include "geometry/trims/kept_places.h"

#include <memory>
#include <utility>
#include <vector>

#include "geometry/trims/trim_records.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "shapes/faces.h"

void MO_keep_trim_place(Dag_node* surface, int stage, uint64_t owner) {
    const Trim_info* const now = DAG_get_trim_face(surface);
    std::unique_ptr<Trim_info> next = MO_trim_record_clone_header(now);
    next->stages.insert(next->stages.begin() + (stage - 1),
                        std::make_shared<const TrimStage>(TrimStage{.owner = owner}));
    if (next->currentStage >= stage) ++next->currentStage;
    if (now->face) next->face = TR_face_list_copy(now->face);
    std::vector<CurveRole> roles;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (static_cast<int>(curve->trimStage) >= stage - (MO_cos_is_trim_boundary(curve) ? 1 : 0))
            roles.push_back({curve, curve->flags, curve->trimStage + 1});
    DAG_replace_trims(surface, std::move(next), std::move(roles), true);
}
