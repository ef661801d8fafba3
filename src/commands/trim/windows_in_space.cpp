#include "commands/trim/windows_in_space.h"

#include <algorithm>
#include <cmath>
#include <list>
#include <numeric>
#include <utility>

#include "application/tolerances.h"
#include "base/linear/points.h"
#include "commands/commands.h"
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
        if (const double rise = std::abs(dot(way, normal)); rise < least)
            least = rise, course = std::move(line);
    }
    return course;
}

/// Along which its source is seen from there: as that was thrown, or from above the surface.
Vector wayThrough(const MO_Curve_on_Surface* piece, const zq_surface& ground) {
    const MO_Command* const drawer = MO_cos_drawer(piece);
    const auto* const thrown = drawer ? dynamic_cast<const Project*>(drawer->object.get()) : nullptr;
    const qxLinear::Point uv =
        nurbs::pointAt(*piece->spline, std::midpoint(piece->spline->start(), piece->spline->end()));
    Vector way = thrown ? thrown->wayThrough() : nurbs::normalAt(ground, uv[0], uv[1]);
    way.normalize();
    return way;
}

/// A curve on the surface, and what it is drawn from.
struct PieceThere {
    MO_Curve_on_Surface* curve;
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
                lines.push_back(course.get());
                m_courses.emplace_back(source, std::move(course));
            }
        m_rings = MO_rings_in_pieces(lines, way, get_cos_gap());
    }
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
    const Vector way;

 private:
    std::vector<std::pair<const Dag_node*, ZqOwned<zq_spline>>> m_courses;
    std::vector<RingInPieces> m_rings;
};

}  // namespace

std::vector<RingPiece> MO_sides_in_space(const MO_Curve_on_Surface* piece) {
    Dag_node* const surface = piece->surfaceNode;
    const ZqOwned<zq_surface> ground = MO_copy_world_surface(surface);
    CurveDrawings drawings;
    std::vector<const Dag_node*> sources;
    std::vector<PieceThere> pieces;
    for (const MO_Curve_on_Surface* its : MO_pieces_of_window(piece)) {
        const std::vector<Dag_node*> itsSources = drawings.sourcesOf(its);
        for (const Dag_node* source : itsSources)
            if (std::ranges::find(sources, source) == sources.end()) sources.push_back(source);
        const bool isThere =
            its->surfaceNode == surface && !DAG_is_curve_waiting(its) && !DAG_stays_curve_behind(its);
        if (isThere && !itsSources.empty())
            pieces.push_back({const_cast<MO_Curve_on_Surface*>(its), itsSources[0], itsSources.size() > 1});
    }
    std::list<RingsSeen> all;  // other windows may overlap this one, and were thrown along other ways
    std::vector<RingPiece> sides;
    for (const PieceThere& its : pieces) {
        const Vector way = wayThrough(its.curve, *ground);
        const auto isAlongIt = [&](const RingsSeen& seen) {
            return (seen.way - way).length() <= ZQ_tol_knot;
        };
        auto seen = std::ranges::find_if(all, isAlongIt);
        if (seen == all.end()) seen = all.emplace(seen, sources, way);
        seen->addSides(its, *ground, sides);
    }
    return sides;
}
