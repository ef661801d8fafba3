#include "commands/trim/beside_sheet.h"

#include <algorithm>
#include <map>

#include "base/in_order.h"
#include "commands/trim/uncut_faces.h"
#include "geometry/trims/cut.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/uv_regions.h"

using DrawnLines = std::vector<Output<MO_Curve_on_Surface*>>;

bool MO_is_sheet_hidden_beside(const UncutFaces& sheet, const DrawnLines& drawn) {
    std::map<const Dag_node*, std::vector<const zq_spline*>> lines;
    for (const MO_Curve_on_Surface* const line : drawn) {
        if (!line || !line->surfaceNode) continue;
        if (!sheet.isHiddenSince(line->surfaceNode) || MO_cos_is_trim_boundary(line)) return false;
        if (!DAG_is_curve_waiting(line)) lines[line->surfaceNode].push_back(line->spline);
    }
    if (!sheet.flush.empty())
        return std::ranges::all_of(sheet.flush,
                                   [&](const Dag_node* its) { return sheet.isHiddenSince(its); });
    return !lines.empty() && std::ranges::all_of(lines, [](const auto& its) {
        const ZqOwnedFaces whole(zq_face_srf(DAG_get_zq_surface(its.first)));
        return MO_uv_regions(whole.get(), its.second, MO_trim_gap(its.first)).size() <= 1;
    });
}

BesideSheet BesideSheet::asMet(const UncutFaces& faces, const DrawnLines& drawn) {
    BesideSheet its;
    its.isBeside = true;
    MapInOrder<Dag_node*, bool> areBeside;
    for (const MO_Curve_on_Surface* const line : drawn)
        if (line && line->surfaceNode) {
            const bool liesBeside = DAG_is_ground_inside(line).has_value();
            const auto [face, isFirst] = areBeside.try_emplace(line->surfaceNode, liesBeside);
            face->second = face->second && liesBeside;
        }
    for (const auto& [face, isBeside] : areBeside)
        if (isBeside) (DAG_is_trimmed_away(face) ? its.gone : its.whole).push_back(face);
    for (const std::vector<Dag_node*>* const there : {&faces.inside, &faces.outside})
        std::ranges::copy_if(*there, std::back_inserter(its.gone), [&](const Dag_node* face) {
            return !areBeside.contains(const_cast<Dag_node*>(face)) && faces.isHiddenThere(face, drawn);
        });
    return its;
}

void BesideSheet::settle(const DrawnLines& drawn, bool isInsideGone,
                         const std::vector<const Dag_node*>* closed) const {
    const auto lie = [&](Dag_node* face, bool isThere) {
        bool hasLines = false;
        for (MO_Curve_on_Surface* const line : drawn)
            if (line && line->surfaceNode == face) {
                DAG_let_curve_lie_beside(line, isInsideGone != isThere);
                hasLines = true;
            }
        if (!hasLines) DAG_set_disp_invisible(face, !isThere);
    };
    for (Dag_node* const face : gone) lie(face, closed && std::ranges::find(*closed, face) == closed->end());
    for (Dag_node* const face : whole) lie(face, true);
}

void BesideSheet::forget(const void* record) {
    std::erase(gone, record), std::erase(whole, record);
}
