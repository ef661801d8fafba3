#include "geometry/trims/left_behind.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "commands/commands.h"
#include "commands/references.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/trim_records.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

class WholeWindow {
 public:
    explicit WholeWindow(const MO_Curve_on_Surface* piece) {
        add(piece);
        for (size_t i = 0; i < pieces.size(); ++i) addFrom(pieces[i]);
    }
    std::vector<const MO_Curve_on_Surface*> pieces;

 private:
    void add(const MO_Curve_on_Surface* piece) {
        if (piece && piece->surfaceNode && m_known.insert(piece).second) pieces.push_back(piece);
    }
    void addFrom(const MO_Curve_on_Surface* piece) {
        const CurveDrawing its = m_drawings.of(piece);
        for (const MO_CmdReference* made = its.drawer ? its.drawer->targets : nullptr; made;
             made = made->next)
            if (made->curve && made->curve->surfaceNode && m_drawings.of(made->curve) == its)
                add(made->curve);
        const Trim_info* const trims = DAG_get_trim_face(piece->surfaceNode);
        if (!trims) return;
        const EndsOnSurface ends(*DAG_get_zq_surface(piece->surfaceNode));
        for (const auto& stage : trims->stages)
            for (const trim_selector& pick : stage->picks) {
                addNeighbours(piece, pick.edges, ends);
                if (pick.asPicked) addNeighbours(piece, pick.asPicked->edges, ends);
            }
        if (MO_cos_is_trim_boundary(piece) && piece->trimStage < trims->stages.size())
            addThoseItJoined(piece, trims->stages[piece->trimStage]->picks);
    }
    /// It came from beyond the border once the others had been picked, and no pick may have seen it beside them.
    void addThoseItJoined(const MO_Curve_on_Surface* piece, const std::vector<trim_selector>& picks) {
        const auto knows = [=](const std::vector<trim_selector::Edge>& edges) {
            return std::ranges::find(edges, piece, &trim_selector::Edge::curve) != edges.end();
        };
        const auto hasSeen = [&](const trim_selector& pick) {
            return !pick.asPicked || knows(pick.asPicked->edges);
        };
        if (std::ranges::any_of(picks, hasSeen)) return;
        const auto isIts = [&](const trim_selector& pick) { return knows(pick.edges); };
        const bool isKnown = std::ranges::any_of(picks, isIts);
        for (const trim_selector& pick : picks)
            if (!isKnown || isIts(pick))
                for (const trim_selector::Edge& edge : pick.asPicked->edges) add(edge.curve);
    }
    void addNeighbours(const MO_Curve_on_Surface* piece, const std::vector<trim_selector::Edge>& edges,
                       const EndsOnSurface& ends) {
        const auto its = std::ranges::find(edges, piece, &trim_selector::Edge::curve);
        if (its == edges.end()) return;
        const auto endsOf = [](const trim_selector::Edge& edge) {
            return UvEnds{edge.course.start, edge.course.end};
        };
        // Lines that cross each other have their ends elsewhere, and bound the window together.
        const auto runsOn = [&](const trim_selector::Edge& line) {
            const auto isMet = [&](const nurbs::UvPoint& end) {
                return std::ranges::any_of(edges, [&](const trim_selector::Edge& other) {
                    return &other != &line && ends.isMet(end, endsOf(line), endsOf(other));
                });
            };
            return !line.ranges.empty() && !line.course.isClosed() &&
                   !(isMet(line.course.start) && isMet(line.course.end));
        };
        const bool itRunsOn = runsOn(*its);
        for (const trim_selector::Edge& edge : edges)
            if (ends.doMeet(endsOf(*its), endsOf(edge)) || (itRunsOn && runsOn(edge))) add(edge.curve);
    }

    std::unordered_set<const MO_Curve_on_Surface*> m_known;
    CurveDrawings m_drawings;
};

/// Its command finds nowhere to draw anything: of what it has left, this may bound no trim, as what an intersection draws on the cutter.
bool isDrawerAway(const MO_Curve_on_Surface* piece) {
    const MO_Command* const drawer = MO_cos_drawer(piece);
    for (const MO_CmdReference* made = drawer ? drawer->targets : nullptr; made; made = made->next)
        if (made->curve && DAG_stays_curve_behind(made->curve)) return true;
    return false;
}

/// Of a window that was never cut out nothing tells which pieces it has.
bool isAnyPieceThere(const Dag_node* surface) {
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (curve->flags & COS_WINDOW_PIECE && !MO_cos_is_trim_boundary(curve) &&
            !DAG_stays_curve_behind(curve) && !DAG_is_curve_waiting(curve))
            return true;
    return false;
}

}  // namespace

std::vector<const MO_Curve_on_Surface*> MO_pieces_of_window(const MO_Curve_on_Surface* piece) {
    return WholeWindow(piece).pieces;
}

bool MO_is_left_behind(const MO_Curve_on_Surface* curve) {
    if (!DAG_stays_curve_behind(curve)) return false;
    if (!MO_cos_is_trim_boundary(curve)) return isAnyPieceThere(curve->surfaceNode);
    return std::ranges::any_of(MO_pieces_of_window(curve), [](const MO_Curve_on_Surface* piece) {
        return !DAG_stays_curve_behind(piece) && !DAG_is_curve_waiting(piece) && !isDrawerAway(piece);
    });
}
