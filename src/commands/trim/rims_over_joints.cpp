#include "commands/trim/rims_over_joints.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "application/tolerances.h"
#include "commands/fillets/parted_edges.h"
#include "commands/history.h"
#include "commands/places_on.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/evaluate/places.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using qxLinear::Point;
using Pieces = std::vector<MO_Curve_on_Surface*>;

namespace {

struct Ends {
    Point from, to;
};
Ends endsOf(MO_Curve_on_Surface* piece) {
    const MoContact its(DagNodeInstance(piece->surfaceNode), piece);
    const zq_spline* const curve = its.xyzCurve(true);
    return curve ? Ends{nurbs::pointAt(*curve, curve->start()), nurbs::pointAt(*curve, curve->end())}
                 : Ends{Point(HUGE_VAL, 0, 0), Point(HUGE_VAL, 0, 0)};
}

/// All that hang together with the first one, over the joints of their surfaces.
Pieces rimThrough(MO_Curve_on_Surface* first, Pieces others) {
    const double near = 2 * get_max_continuity_gap();  // each is fitted on its own surface
    Pieces rim{first};
    for (size_t i = 0; i < rim.size(); ++i) {
        const Ends its = endsOf(rim[i]);
        std::erase_if(others, [&](MO_Curve_on_Surface* other) {
            const Ends ends = endsOf(other);
            const bool goesOn = other == first || distance(its.from, ends.from) < near ||
                                distance(its.from, ends.to) < near || distance(its.to, ends.from) < near ||
                                distance(its.to, ends.to) < near;
            if (goesOn && other != first) rim.push_back(other);
            return goesOn;
        });
    }
    return rim;
}

Pieces thereOf(const DrawnWindows& drawn, size_t window) {
    Pieces there;
    for (const DrawnWindow& its : drawn)
        if (its.window == window && !DAG_is_curve_waiting(its.curve)) there.push_back(its.curve);
    return there;
}
bool isIn(const Pieces& pieces, const MO_Curve_on_Surface* piece) {
    return std::ranges::find(pieces, piece) != pieces.end();
}

}  // namespace

RimsOverJoints::RimsOverJoints(const DrawnWindows& drawn) {
    std::set<Dag_node*> cut;
    for (const DrawnWindow& its : drawn)
        if (MO_cos_is_trim_boundary(its.curve)) cut.insert(its.curve->surfaceNode);
    for (Dag_node* surface : cut)
        MO_leave_trim_edges(surface);  // who has just picked them goes along the curves
    std::map<std::pair<MO_Command*, size_t>, Pieces> read;
    for (const DrawnWindow& its : drawn)
        for (MO_Command* reader : MO_cmd_users(its.curve, NodeUse::Read))
            if (MO_cmd_is_history_type(reader)) read[{reader, its.window}].push_back(its.curve);
    for (const auto& [of, pieces] : read) {
        const Pieces there = thereOf(drawn, of.second);
        const auto standing =
            std::ranges::find_if(pieces, [&](const auto* piece) { return isIn(there, piece); });
        if (standing == pieces.end() && !there.empty()) continue;  // it has been left behind
        MO_Curve_on_Surface* const first = standing == pieces.end() ? pieces[0] : *standing;
        const Pieces rim = rimThrough(first, there);
        if (std::ranges::all_of(rim,
                                [&](const auto* piece) { return MO_goes_along_all_of(*of.first, piece); }))
            m_rims.push_back({of.first, of.second, pieces, MO_middle_in_world(first), MO_cos_sides(first)});
    }
}

void RimsOverJoints::goOn(const DrawnWindows& drawn) const {
    for (const Rim& its : m_rims) {
        if (its.reader->isDeleted || its.reader->isFreed) continue;
        Pieces there = thereOf(drawn, its.window);
        if (there.empty()) continue;
        // Where it has gone to other surfaces with all of its rim, the next one on the same wall is meant.
        const auto far = [&](const MO_Curve_on_Surface* piece) {
            return std::tuple(!isIn(its.pieces, piece), !its.sides.areOnWallOf(MO_cos_sides(piece)),
                              distance(MO_middle_in_world(piece), its.middle));
        };
        std::set<const Dag_node*> known;  // there the reader goes on by itself
        for (const auto* piece : its.pieces)
            if (isIn(there, piece)) known.insert(piece->surfaceNode);
        const auto isRead = [&](const auto* piece) { return MO_cmd_is_constructor(its.reader, piece); };
        const Pieces rim = rimThrough(*std::ranges::min_element(there, {}, far), there);
        const auto next = std::ranges::find_if(rim, isRead);  // it may have gone over to a new surface
        MO_Curve_on_Surface* const standing = next == rim.end() ? its.pieces[0] : *next;
        for (MO_Curve_on_Surface* piece : rim)
            if (!known.contains(piece->surfaceNode) && !isRead(piece))
                MO_go_on_along(*its.reader, standing, standing, piece);
    }
}
