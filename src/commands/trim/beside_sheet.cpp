#include "commands/trim/beside_sheet.h"

#include <algorithm>
#include <map>

#include "commands/trim/uncut_faces.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using DrawnLines = std::vector<Output<MO_Curve_on_Surface*>>;

BesideSheet BesideSheet::asMet(const UncutFaces& faces, const DrawnLines& drawn) {
    BesideSheet its;
    its.isBeside = true;
    std::map<Dag_node*, bool> areBeside;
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

void BesideSheet::settle(const DrawnLines& drawn, bool isInsideGone, bool isAllLeft) const {
    const auto lie = [&](Dag_node* face, bool isThere) {
        bool hasLines = false;
        for (MO_Curve_on_Surface* const line : drawn)
            if (line && line->surfaceNode == face) {
                DAG_let_curve_lie_beside(line, isInsideGone != isThere);
                hasLines = true;
            }
        if (!hasLines) DAG_set_disp_invisible(face, !isThere);
    };
    for (Dag_node* const face : gone) lie(face, isAllLeft);
    for (Dag_node* const face : whole) lie(face, true);
}

void BesideSheet::forget(const void* record) {
    std::erase(gone, record), std::erase(whole, record);
}
