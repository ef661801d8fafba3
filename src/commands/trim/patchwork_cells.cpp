/*
 * Answers which things enclose a place on a patchwork. The constructor groups the curves by the
 * sources they are drawn from and paints, for each group alone, what its curves enclose on the
 * patches as they were before the stage; `around` then asks these paintings in turn. As the
 * drawings stay in one list, the sources come out in the same order each time.
 */
#include "commands/trim/patchwork_cells.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "bodies/patchworks.h"
#include "commands/trim/drawers.h"
#include "commands/trim/patchwork_trims.h"
#include "scene/places/instance.h"
#include "scene/shapes/surface_curves.h"

PatchworkCells::PatchworkCells(Dag_node* whole, int stage, std::span<MO_Curve_on_Surface* const> curves) {
    std::vector<std::pair<std::vector<Dag_node*>, std::vector<MO_Curve_on_Surface*>>> drawings;
    CurveDrawings known;
    for (MO_Curve_on_Surface* curve : curves) {
        const std::vector<Dag_node*> sources = known.sourcesOf(curve);
        // One such curve spoils the whole answer: no drawing is built then, and `around` finds
        // nothing anywhere, so `areKnown` has to be asked first.
        if (sources.empty() || MO_cos_inside(curve) == CosInside::Unknown) m_areKnown = false;
        const auto isIts = [&](const auto& drawing) { return drawing.first == sources; };
        auto its = std::ranges::find_if(drawings, isIts);
        if (its == drawings.end()) its = drawings.insert(its, {sources, {}});
        its->second.push_back(curve);
    }
    if (!m_areKnown) return;
    // Earlier trims may have covered some of a curve: it ends at them.
    const auto& patchwork = *qxDMD::MultiSurface::find(whole);
    for (const auto& [sources, its] : drawings) {
        Drawing& drawing =
            m_drawings.emplace_back(sources, whole, MO_msf_before_stage(patchwork, stage, its));
        for (const MO_Curve_on_Surface* curve : its) drawing.inside.paintEnclosed(curve->surfaceNode);
    }
}

std::vector<Dag_node*> PatchworkCells::around(Dag_node* patch, double u, double v) {
    std::vector<Dag_node*> all;
    for (Drawing& drawing : m_drawings)
        if (drawing.inside.isPainted(patch, u, v))
            std::ranges::copy(drawing.sources, std::back_inserter(all));
    return all;
}
