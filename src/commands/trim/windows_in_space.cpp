/*
 * Finds what a window encloses when its pieces on the surface no longer close, by closing the ring
 * in space from the shapes they are drawn from. WindowInSpace gathers those sources and the pieces
 * that its caller means; RingsSeen joins the sources into rings as seen along one direction, and
 * is made on demand for a piece's own direction and then shared. The three functions at the end
 * ask these rings which side of a piece is inside, whether the whole surface lies within the
 * window, and which drawn pieces belong together. Sources must be complete before the first rings
 * are made, since these are not built again.
 */
#include "commands/trim/windows_in_space.h"

#include <algorithm>
#include <cmath>
#include <list>
#include <numeric>
#include <optional>
#include <utility>

#include "application/tolerances.h"
#include "base/linear/points.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/references.h"
#include "commands/surfaces/project.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/left_behind.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/insides.h"

namespace {

using qxLinear::Vector;

/// Of a wall, the line in its middle that leads along the surface, and not away from it.
ZqOwned<zq_spline> courseOf(const Dag_node* source, const Vector& normal) {
    // Null where the source gives no line, or where neither middle line of a wall has a direction
    // from start to end, as when both are closed.
    const zq_surface* const wall = DAG_get_zq_surface(source);
    if (!wall) return MO_copy_world_spline(source);
    ZqOwned<zq_spline> course;
    double least = HUGE_VAL;
    for (const bool isAlongU : {true, false}) {
        const zq_surface::Direction& across = isAlongU ? wall->v : wall->u;
        ZqOwned<zq_spline> line =
            MO_copy_world_parameter_line(source, isAlongU, std::midpoint(across.start(), across.end()));
        if (!line) continue;
        Vector way = nurbs::pointAt(*line, line->end()) - nurbs::pointAt(*line, line->start());
        if (!way.normalize()) continue;
        // The chord's share along the normal decides: a line straight up from the surface has 1,
        // one that runs along it 0, so the latter wins. On a tie the line along u stays, as it is
        // tried first.
        if (const double rise = std::abs(dot(way, normal)); rise < least)
            least = rise, course = std::move(line);
    }
    return course;
}

/// Along which its source is seen from there: as that was thrown, or from above the surface.
Vector wayThrough(const MO_Curve_on_Surface* piece, const zq_surface& ground) {
    const MO_Command* const drawer = MO_cos_drawer(piece);
    // Null for commands of another kind as well as for curves without one; both then fall back to
    // the normal.
    const auto* const thrown = drawer ? dynamic_cast<const Project*>(drawer->object.get()) : nullptr;
    const qxLinear::Point uv =
        nurbs::pointAt(*piece->spline, std::midpoint(piece->spline->start(), piece->spline->end()));
    Vector way = thrown ? thrown->wayThrough() : nurbs::normalAt(ground, uv[0], uv[1]);
    // Unit length lets seenFrom compare two ways by the length of their difference.
    way.normalize();
    return way;
}

/// A curve on the surface, and what it is drawn from.
struct PieceThere {
    MO_Curve_on_Surface* curve;
    // The first source, where the curve has several.
    const Dag_node* source;
    bool isOfWholeRing;  ///< its command has thrown all of that, and nobody knows which part this is
};

/// What the sources of some pieces close, seen along one way.
class RingsSeen {
 public:
    RingsSeen(const std::vector<const Dag_node*>& sources, const Vector& itsWay) : way(itsWay) {
        std::vector<const zq_spline*> lines;
        for (const Dag_node* source : sources)
            if (ZqOwned<zq_spline> course = courseOf(source, way)) {
                // Lines and courses grow in step, and a source without a course is left out of
                // both: the piece numbers in a ring thus also index m_courses. The pointer stays
                // good when its owner is moved on the next line.
                lines.push_back(course.get());
                m_courses.emplace_back(source, std::move(course));
            }
        m_rings = MO_rings_in_pieces(lines, way, get_cos_gap());
    }
    // Adds one entry for each place that the source has in a ring, and nothing where it is in
    // none.
    void addSides(const PieceThere& its, const zq_surface& ground, std::vector<RingPiece>& sides) const {
        const zq_spline& image = *its.curve->spline;
        for (const RingInPieces& ring : m_rings)
            for (size_t i = 0; i < ring.pieces.size(); ++i)
                if (const auto& [source, course] = m_courses[ring.pieces[i]]; source == its.source)
                    sides.push_back(
                        {its.curve, its.isOfWholeRing
                                        ? MO_inside_of_curve(*ring.whole, way, ground, image)
                                        : MO_inside_of_piece(ring, i, *course, way, ground, image)});
    }
    /// Whether the place lies within what the source closes, alone or with others. Nothing where that is no ring.
    std::optional<bool> isWithin(const Dag_node* source, const qxLinear::Point& place) const {
        if (const RingInPieces* ring = ringOf(source)) return MO_lies_within(place, *ring->whole, way);
        const auto its = std::ranges::find(m_courses, source, &Course::first);
        // A source in no ring is tried alone, as it may be closed by itself.
        return its == m_courses.end() ? std::nullopt : MO_lies_within(place, *its->second, way);
    }
    bool areInOneRing(const Dag_node* source, const Dag_node* other) const {
        const RingInPieces* const ring = ringOf(source);
        // Two sources without a ring both give null, which must not count as being joined.
        return ring && ring == ringOf(other);
    }
    const Vector way;

 private:
    using Course = std::pair<const Dag_node*, ZqOwned<zq_spline>>;
    // The address serves as the ring's identity, which holds because m_rings doesn't change after
    // construction.
    const RingInPieces* ringOf(const Dag_node* source) const {
        const auto isOf = [&](size_t piece) { return m_courses[piece].first == source; };
        const auto its = std::ranges::find_if(
            m_rings, [&](const RingInPieces& ring) { return std::ranges::any_of(ring.pieces, isOf); });
        return its == m_rings.end() ? nullptr : &*its;
    }
    std::vector<Course> m_courses;
    std::vector<RingInPieces> m_rings;
};

/// All pieces of a window on one surface, and what they are drawn from there and elsewhere.
class WindowInSpace {
 public:
    /// Those that are meant, of the piece's window and of what may belong to it.
    template <class IsMeant>
    WindowInSpace(const MO_Curve_on_Surface* piece, IsMeant isMeant)
        : ground(MO_copy_world_surface(piece->surfaceNode)) {
        std::vector<const MO_Curve_on_Surface*> all = MO_pieces_of_window(piece);
        // Before the loop below, so that what it appends to the list is gone through as well.
        addThoseBeside(piece, all);
        CurveDrawings drawings;
        for (const MO_Curve_on_Surface* its : all) {
            const std::vector<Dag_node*> itsSources = drawings.sourcesOf(its);
            // Sources count even for curves that aren't meant or lie on other surfaces: without
            // them the ring in space would stay open. Only the pieces are filtered.
            for (const Dag_node* source : itsSources) add(source);
            if (its->surfaceNode == piece->surfaceNode && isMeant(its) && !itsSources.empty())
                pieces.push_back(
                    {const_cast<MO_Curve_on_Surface*>(its), itsSources[0], itsSources.size() > 1});
        }
    }
    /// Other windows may overlap this one, and were thrown along other ways.
    const RingsSeen& seenFrom(const PieceThere& piece) {
        const Vector way = wayThrough(piece.curve, *ground);
        const auto isAlongIt = [&](const RingsSeen& seen) {
            // Opposite ways differ by a length of 2, so they get rings of their own.
            return (seen.way - way).length() <= ZQ_tol_knot;
        };
        const auto seen = std::ranges::find_if(m_seen, isAlongIt);
        return seen != m_seen.end() ? *seen : m_seen.emplace_back(m_sources, way);
    }

    const ZqOwned<zq_surface> ground;
    std::vector<PieceThere> pieces;

 private:
    /// Commands of their own may throw the rest, also where they find nothing to draw. What another trim is cut along is of another window.
    void addThoseBeside(const MO_Curve_on_Surface* piece, std::vector<const MO_Curve_on_Surface*>& all) {
        const MO_Command* const drawer = MO_cos_drawer(piece);
        const auto isOfAnother = [=](const MO_CmdReference& made) {
            return made.curve && made.curve->surfaceNode == piece->surfaceNode &&
                   !DAG_stays_curve_behind(made.curve) && MO_cos_is_trim_boundary(made.curve) &&
                   made.curve->trimStage != piece->trimStage;
        };
        for (const MO_Command* other : MO_cmd_users(piece->surfaceNode, NodeUse::Read)) {
            // Without a drawer there is no row to compare, and nothing is added.
            if (!drawer || other->row.number != drawer->row.number) continue;
            bool isMeant = true;
            for (const MO_CmdReference* its = other->targets; its; its = its->next)
                isMeant = isMeant && !isOfAnother(*its);
            // One target cut in another stage rules out the whole command, its sources included.
            if (!isMeant) continue;
            // Taken from the inputs, as a command that draws nothing here has no curve to lead to
            // its source.
            for (const MO_CmdReference* its = other->constructors; its; its = its->next)
                if (MO_is_source_of(*its, piece)) add(its->node);
            for (const MO_CmdReference* its = other->targets; its; its = its->next)
                if (its->curve && its->curve->surfaceNode == piece->surfaceNode &&
                    std::ranges::find(all, its->curve) == all.end())
                    all.push_back(its->curve);
        }
    }
    void add(const Dag_node* source) {
        if (std::ranges::find(m_sources, source) == m_sources.end()) m_sources.push_back(source);
    }
    std::vector<const Dag_node*> m_sources;
    // A list, so that references handed out by seenFrom survive when another way is added.
    std::list<RingsSeen> m_seen;
};

}  // namespace

std::vector<RingPiece> MO_sides_in_space(const MO_Curve_on_Surface* piece) {
    WindowInSpace window(piece, [](const MO_Curve_on_Surface* its) {
        return !DAG_is_curve_waiting(its) && !DAG_stays_curve_behind(its);
    });
    std::vector<RingPiece> sides;
    for (const PieceThere& its : window.pieces) window.seenFrom(its).addSides(its, *window.ground, sides);
    return sides;
}

std::unordered_map<const MO_Curve_on_Surface*, bool> MO_ground_beside_window(
    const MO_Curve_on_Surface* piece) {
    WindowInSpace window(piece, DAG_stays_curve_behind);
    const zq_surface& ground = *window.ground;
    // One point can stand for the whole surface: with the pieces gone from it, no border of the
    // window runs across.
    const qxLinear::Point middle = nurbs::pointAt(ground, std::midpoint(ground.u.start(), ground.u.end()),
                                                  std::midpoint(ground.v.start(), ground.v.end()));
    std::unordered_map<const MO_Curve_on_Surface*, bool> beside;
    for (const PieceThere& its : window.pieces) {
        const RingsSeen& seen = window.seenFrom(its);
        const std::optional<bool> isWithin = seen.isWithin(its.source, middle);
        CosInside inside = MO_cos_inside(its.curve);
        // Asked before the side is filled in from the rings below, since it decides what the
        // answer means.
        const bool isTold = inside != CosInside::Unknown;
        if (std::vector<RingPiece> sides; !isTold) {
            seen.addSides(its, ground, sides);
            if (!sides.empty()) inside = sides[0].inside;
        }
        // A curve that knows its inside gets "within" as it is. Otherwise it is turned into "to
        // the left": with the middle within the window and the inside on the right, true == false
        // gives false, so the surface lies to the right. Pieces for which either is unknown are
        // left out.
        if (isWithin && inside != CosInside::Unknown)
            beside.emplace(its.curve, isTold ? *isWithin : *isWithin == (inside == CosInside::Left));
    }
    return beside;
}

std::vector<MO_Curve_on_Surface*> MO_others_of_window(const MO_Curve_on_Surface* piece) {
    // Takes even pieces that have left, as the given one has and its source is needed; those not
    // there are dropped in the loop below.
    WindowInSpace window(piece, [](const MO_Curve_on_Surface*) { return true; });
    std::vector<MO_Curve_on_Surface*> others;
    const auto its = std::ranges::find(window.pieces, piece, &PieceThere::curve);
    // So it is for a piece without sources.
    if (its == window.pieces.end()) return others;
    const RingsSeen& seen = window.seenFrom(*its);
    const CosWall wall = MO_cos_sides(piece).wall;
    const auto isInOtherWall = [=](const MO_Curve_on_Surface* other) {
        // With an unknown wall nothing is held back.
        return wall != CosWall::Unknown && MO_cos_sides(other).wall == MO_other_wall(wall);
    };
    for (const PieceThere& other : window.pieces)
        if (MO_is_piece_there(other.curve) && !isInOtherWall(other.curve) &&
            seen.areInOneRing(its->source, other.source))
            others.push_back(other.curve);
    return others;
}
