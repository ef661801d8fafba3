#include "commands/trim/rims_over_joints.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "application/tolerances.h"
#include "base/in_order.h"
#include "commands/fillets/parted_edges.h"
#include "commands/history.h"
#include "commands/places_on.h"
#include "commands/trim/stage_read.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using qxLinear::Point;
using qxLinear::Vector;
using Pieces = std::vector<MO_Curve_on_Surface*>;

namespace {

struct End {
    Point place;
    Vector way;  ///< out of the piece
};
struct Ends {
    End from, to;
};
Ends endsOf(MO_Curve_on_Surface* piece) {
    // What others have cut along it lies where the piece was before.
    const MO_CmdContact all{.type = MO_CmdContact::CurveOnSurface, .curve = piece};
    const MoContact its(PickRecord{all, DagNodeInstance(piece->surfaceNode)},
                        MO_stage_read(piece->surfaceNode));
    const zq_spline* const curve = its.xyzCurve(true);
    if (!curve) return {{Point(HUGE_VAL, 0, 0), {}}, {Point(HUGE_VAL, 0, 0), {}}};
    const auto endAt = [&](double t, double sense) {
        return End{nurbs::pointAt(*curve, t), nurbs::directionAt(*curve, t) * sense};
    };
    return {endAt(curve->start(), -1), endAt(curve->end(), 1)};
}

struct Link {
    MO_Curve_on_Surface* piece;
    bool runsBack;  ///< against the first one
    bool hasInsideOnRight() const { return runsBack != (MO_cos_inside(piece) == CosInside::Right); }
};
/// All that hang together with the first one, over the joints of their surfaces. Two rims may touch each other: neither turns back there,
/// or goes on with its window on the other side.
std::vector<Link> linksThrough(MO_Curve_on_Surface* first, Pieces others) {
    const double near = 2 * get_max_continuity_gap();  // each is fitted on its own surface
    const auto goOn = [=](const End& a, const End& b) {
        constexpr double kBack = 0.999;
        return distance(a.place, b.place) < near && dot(a.way, b.way) < kBack;
    };
    std::vector<Link> links{{first, false}};
    std::erase(others, first);
    for (size_t i = 0; i < links.size(); ++i) {
        const Link its = links[i];
        const Ends own = endsOf(its.piece);
        std::erase_if(others, [&](MO_Curve_on_Surface* other) {
            const Ends ends = endsOf(other);
            const auto isIts = [&](const Link& link) {
                return link.piece->surfaceNode != its.piece->surfaceNode ||
                       link.hasInsideOnRight() == its.hasInsideOnRight();
            };
            const Link along{other, its.runsBack}, against{other, !its.runsBack};
            const bool isAlong = isIts(along) && (goOn(own.to, ends.from) || goOn(own.from, ends.to)),
                       isAgainst =
                           !isAlong && isIts(against) && (goOn(own.to, ends.to) || goOn(own.from, ends.from));
            if (isAlong || isAgainst) links.push_back(isAlong ? along : against);
            return isAlong || isAgainst;
        });
    }
    return links;
}

/// How squarely the window's way meets the surface along the piece: 1, or -1 where it leaves what it has entered at the other pieces, and 0
/// where it runs along the surface.
struct Meeting {
    double least = 1, most = -1;
};
Meeting meetingAt(const Link& link, const Vector& way) {
    const DagNodeInstance ground(link.piece->surfaceNode);
    const zq_surface& surface = *DAG_get_zq_surface(ground.node());
    Vector own = way * ground.inverseWorldMatrix();
    own.normalize();
    // Whoever goes round the rim with the window on his left sees the sides that it comes in by, whichever way normals lead.
    const bool isMirrored = ground.worldMatrix().det3x3() < 0;
    if (link.hasInsideOnRight() != isMirrored) own = -own;
    Meeting its;
    constexpr int kPlaces = 8;
    const zq_spline& line = *link.piece->spline;
    for (int i = 0; i < kPlaces; ++i) {
        const Point uv = nurbs::pointAt(line, std::lerp(line.start(), line.end(), (i + 0.5) / kPlaces));
        const double share = dot(nurbs::normalAt(surface, uv[0], uv[1]), own);
        its.least = std::min(its.least, share), its.most = std::max(its.most, share);
    }
    return its;
}

/// Where the window's way is known, and what hangs together comes in and goes out again, the part of that on the first one's side.
Pieces rimThrough(MO_Curve_on_Surface* first, const Pieces& others, const Vector& way) {
    const std::vector<Link> links = linksThrough(first, others);
    Pieces all, rim;
    for (const Link& link : links) all.push_back(link.piece);
    const auto isOpen = [](const auto* piece) { return MO_cos_inside(piece) == CosInside::Unknown; };
    if (links.size() == 1 || way.length2() == 0 || std::ranges::any_of(all, isOpen)) return all;
    const Meeting own = meetingAt(links[0], way);
    if (own.least < 0 && own.most > 0) return all;
    const Vector inwards = own.most > 0 ? way : -way;
    constexpr double kAside = 0.3;  // of the first one: a body's sides may have a draft angle
    const double enough = kAside * std::min(std::abs(own.least), std::abs(own.most));
    bool isLeft = false;
    for (const Link& link : links) {
        const Meeting its = meetingAt(link, inwards);
        isLeft |= its.most < 0;
        if (its.least >= enough) rim.push_back(link.piece);
    }
    return isLeft ? rim : all;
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

RimsOverJoints::RimsOverJoints(const DrawnWindows& drawn, std::span<const Vector> ways) : m_ways(ways) {
    SetInOrder<Dag_node*> cut;
    for (const DrawnWindow& its : drawn)
        if (MO_cos_is_trim_boundary(its.curve)) cut.insert(its.curve->surfaceNode);
    for (Dag_node* surface : cut)
        MO_leave_trim_edges(surface);  // who has just picked them goes along the curves
    MapInOrder<std::pair<MO_Command*, size_t>, Pieces> read;
    for (const DrawnWindow& its : drawn)
        for (MO_Command* reader : MO_cmd_users(its.curve, NodeUse::Read))
            if (MO_cmd_is_history_type(reader)) read[{reader, its.window}].push_back(its.curve);
    for (const auto& [of, pieces] : read) {
        const auto& [reader, window] = of;
        const auto isAlong = [=](const auto* piece) { return MO_goes_along_all_of(*reader, piece); };
        const Pieces there = thereOf(drawn, window);
        Pieces left = pieces;
        if (!there.empty())  // the others have been left behind
            std::erase_if(left, [&](const auto* piece) { return !isIn(there, piece); });
        while (!left.empty()) {
            MO_Curve_on_Surface* const first = left[0];
            const Pieces rim = rimThrough(first, there.empty() ? left : there, wayThrough(window));
            std::erase_if(left, [&](const auto* piece) { return isIn(rim, piece); });
            if (std::ranges::all_of(rim, isAlong))
                m_rims.push_back({reader, window, rim, MO_middle_in_world(first), MO_cos_sides(first)});
        }
    }
}

Vector RimsOverJoints::wayThrough(size_t window) const {
    return window < m_ways.size() ? m_ways[window] : Vector();
}

void RimsOverJoints::goOn(const DrawnWindows& drawn) const {
    for (const Rim& its : m_rims) {
        if (its.reader->isDeleted || its.reader->isFreed) continue;
        Pieces there = thereOf(drawn, its.window);
        if (there.empty()) continue;
        // Where it has gone to other surfaces with all of its rim, the next one on the same wall is meant.
        const auto far = [&](const MO_Curve_on_Surface* piece) {
            return std::tuple(!isIn(its.rim, piece), !its.sides.areOnWallOf(MO_cos_sides(piece)),
                              distance(MO_middle_in_world(piece), its.middle));
        };
        const auto isRead = [&](const auto* piece) { return MO_cmd_is_constructor(its.reader, piece); };
        const Pieces rim =
            rimThrough(*std::ranges::min_element(there, {}, far), there, wayThrough(its.window));
        const auto next = std::ranges::find_if(rim, isRead);  // it may have gone over to a new surface
        MO_Curve_on_Surface* const standing = next == rim.end() ? its.rim[0] : *next;
        for (MO_Curve_on_Surface* piece : rim)
            if (!isRead(piece) && !MO_goes_along_all_of(*its.reader, piece))  // as stretches of their source
                MO_go_on_along(*its.reader, standing, standing, piece);
    }
}
