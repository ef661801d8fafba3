#include "geometry/trims/left_behind.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "application/tolerances.h"
#include "commands/commands.h"
#include "commands/references.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/evaluate/places.h"
#include "scene/places/world_matrices.h"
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
        if (piece->flags & COS_WINDOW_PIECE) addOverJoints(piece, ends, its.drawer);
    }
    /// Where it was cut out up to the border of its plate, and another one from there on. None where several windows end there.
    void addOverJoints(const MO_Curve_on_Surface* piece, const EndsOnSurface& ends,
                       const MO_Command* drawer) {
        std::vector<qxLinear::Point> joints;
        forEachEdgeAsPicked(piece->surfaceNode, [&](const trim_selector::Edge& edge) {
            if (edge.curve != piece) return;
            for (const nurbs::UvPoint& end : {edge.course.start, edge.course.end})
                if (ends.isOnBorder(end)) joints.push_back(inWorld(piece->surfaceNode, end));
        });
        for (const qxLinear::Point& joint : joints) {
            if (endingAt(joint, piece->surfaceNode).size() > 1) continue;
            std::unordered_set<const MO_Curve_on_Surface*> beyond;
            for (const MO_CmdReference* its = drawer ? drawer->constructors : nullptr; its; its = its->next)
                if (its->node && its->isPart && its->node != piece->surfaceNode)
                    beyond.merge(endingAt(joint, its->node));
            if (beyond.size() == 1) add(*beyond.begin());
        }
    }
    static std::unordered_set<const MO_Curve_on_Surface*> endingAt(const qxLinear::Point& place,
                                                                   const Dag_node* plate) {
        std::unordered_set<const MO_Curve_on_Surface*> ending;
        forEachEdgeAsPicked(plate, [&](const trim_selector::Edge& edge) {
            if (distance(place, inWorld(plate, edge.course.start)) <= get_cos_gap() ||
                distance(place, inWorld(plate, edge.course.end)) <= get_cos_gap())
                ending.insert(edge.curve);
        });
        return ending;
    }
    template <class Visit>
    static void forEachEdgeAsPicked(const Dag_node* plate, Visit visit) {
        const Trim_info* const trims = DAG_get_trim_face(plate);
        if (!trims || !DAG_get_zq_surface(plate)) return;
        for (const auto& stage : trims->stages)
            for (const trim_selector& pick : stage->picks)
                for (const trim_selector::Edge& edge : (pick.asPicked ? *pick.asPicked : pick).edges)
                    if (!edge.ranges.empty()) visit(edge);
    }
    static qxLinear::Point inWorld(const Dag_node* plate, const nurbs::UvPoint& uv) {
        return nurbs::pointAt(*DAG_get_zq_surface(plate), uv[0], uv[1]) *
               DagNodeInstance(const_cast<Dag_node*>(plate)).worldMatrix();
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
        // Lines that cross each other have their ends elsewhere, and bound the window together. Sides of windows that overlap do so, too,
        // but each has closed its own.
        const auto runsOn = [&](const trim_selector::Edge& line) {
            const auto isMet = [&](const nurbs::UvPoint& end) {
                return std::ranges::any_of(edges, [&](const trim_selector::Edge& other) {
                    return &other != &line && ends.isMet(end, endsOf(line), endsOf(other));
                });
            };
            return !line.ranges.empty() && !line.course.isClosed() &&
                   !(line.curve->flags & COS_WINDOW_PIECE) &&
                   !(isMet(line.course.start) && isMet(line.course.end));
        };
        const bool itRunsOn = runsOn(*its);
        for (const trim_selector::Edge& edge : edges)
            if (ends.doMeet(endsOf(*its), endsOf(edge)) || (itRunsOn && runsOn(edge))) add(edge.curve);
    }

    std::unordered_set<const MO_Curve_on_Surface*> m_known;
    CurveDrawings m_drawings;
};

/// Its command finds nowhere to draw anything: of what it has left, this may bound no trim, as what an intersection draws on the cutter, or what
/// was thrown onto the other wall of a tube.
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

bool MO_is_piece_there(const MO_Curve_on_Surface* piece) {
    return !DAG_stays_curve_behind(piece) && !DAG_is_curve_waiting(piece) && !isDrawerAway(piece);
}

bool MO_is_left_behind(const MO_Curve_on_Surface* curve) {
    if (!DAG_stays_curve_behind(curve)) return false;
    if (!MO_cos_is_trim_boundary(curve)) return isAnyPieceThere(curve->surfaceNode);
    return std::ranges::any_of(MO_pieces_of_window(curve), MO_is_piece_there);
}
