#include "commands/trim/windows_in_space.h"

#include <algorithm>
#include <cmath>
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
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/insides.h"

namespace {

/// Of a wall, the line in its middle that leads along the surface, and not away from it.
ZqOwned<zq_spline> courseOf(const Dag_node* source, const qxLinear::Vector& normal) {
    const zq_surface* const wall = DAG_get_zq_surface(source);
    if (!wall) return MO_copy_world_spline(source);
    ZqOwned<zq_spline> course;
    double least = HUGE_VAL;
    for (const bool isAlongU : {true, false}) {
        const zq_surface::Direction& across = isAlongU ? wall->v : wall->u;
        ZqOwned<zq_spline> line =
            MO_copy_world_parameter_line(source, isAlongU, std::midpoint(across.start(), across.end()));
        if (!line) continue;
        qxLinear::Vector way = nurbs::pointAt(*line, line->end()) - nurbs::pointAt(*line, line->start());
        if (!way.normalize()) continue;
        if (const double rise = std::abs(dot(way, normal)); rise < least)
            least = rise, course = std::move(line);
    }
    return course;
}

}  // namespace

std::vector<PieceSide> MO_sides_in_space(const MO_Curve_on_Surface* piece) {
    Dag_node* const surface = piece->surfaceNode;
    const ZqOwned<zq_surface> ground = MO_copy_world_surface(surface);
    const qxLinear::Point uv =
        nurbs::pointAt(*piece->spline, std::midpoint(piece->spline->start(), piece->spline->end()));
    const qxLinear::Vector normal = nurbs::normalAt(*ground, uv[0], uv[1]);
    const MO_Command* const drawer = MO_cos_drawer(piece);
    const auto* const thrown = drawer ? dynamic_cast<const Project*>(drawer->object.get()) : nullptr;
    qxLinear::Vector way = thrown ? thrown->wayThrough() : normal;
    way.normalize();

    CurveDrawings drawings;
    std::vector<const Dag_node*> sources;
    std::vector<ZqOwned<zq_spline>> courses;
    std::vector<std::pair<MO_Curve_on_Surface*, size_t>> pieces;  // with their sources
    for (const MO_Curve_on_Surface* its : MO_pieces_of_window(piece))
        for (const Dag_node* source : drawings.sourcesOf(its)) {
            const size_t number = size_t(std::ranges::find(sources, source) - sources.begin());
            if (number == sources.size()) {
                ZqOwned<zq_spline> course = courseOf(source, normal);
                if (!course) continue;
                sources.push_back(source), courses.push_back(std::move(course));
            }
            const bool isThere =
                its->surfaceNode == surface && !DAG_is_curve_waiting(its) && !DAG_stays_curve_behind(its);
            if (isThere) pieces.emplace_back(const_cast<MO_Curve_on_Surface*>(its), number);
        }
    std::vector<const zq_spline*> all;
    for (const ZqOwned<zq_spline>& course : courses) all.push_back(course.get());
    std::vector<PieceSide> sides;
    for (const RingInPieces& ring : MO_rings_in_pieces(all, way, get_cos_gap()))
        for (const auto& [curve, source] : pieces)
            if (std::ranges::find(ring.pieces, source) != ring.pieces.end())
                sides.push_back({curve, MO_inside_of_curve(*ring.whole, way, *ground, *curve->spline)});
    return sides;
}
