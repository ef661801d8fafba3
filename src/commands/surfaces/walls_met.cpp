#include "commands/surfaces/walls_met.h"

#include <algorithm>

#include "nurbs/curves/points.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/regions/insides.h"

using qxLinear::Vector;

/// Walls stand round it.
std::vector<Vector> MO_ways_through(const std::vector<MetSurface>& cutters,
                                    const std::vector<size_t>& windows) {
    std::vector<Vector> ways(windows.size());
    for (size_t window = 0; window < windows.size(); ++window) {
        std::vector<Vector> normals;
        for (size_t i = 0; i < cutters.size(); ++i)
            if (windows[i] == window)
                for (const Vector& its : cutters[i].normals) normals.push_back(its), normals.push_back(-its);
        std::vector<const double*> ends;
        for (const Vector& its : normals) ends.push_back(its.data());
        Vector way;
        constexpr double kAside = 0.3;
        const auto isRound = [&](const Vector& its) { return std::abs(dot(its, way)) < kAside; };
        if (zq_plane_pts(ends.data(), int(ends.size()), nullptr, way.data()) == 0 &&
            std::ranges::all_of(normals, isRound))
            ways[window] = way;
    }
    return ways;
}

void MO_keep_ways(std::vector<Vector>& ways, const std::vector<size_t>& windows, DrawnSources& sources) {
    const auto wayOf = [&](size_t i) { return windows[i] < ways.size() ? &ways[windows[i]] : nullptr; };
    for (size_t i = 0; i < windows.size(); ++i)
        if (Vector* const way = wayOf(i); way && dot(*way, sources[i].through) < 0) *way = -*way;
    for (size_t i = 0; i < windows.size(); ++i)
        if (const Vector* const way = wayOf(i); way && *way != Vector()) sources[i].through = *way;
}

void MO_tell_walls_met(std::vector<MetSurface>& surfaces, const std::vector<size_t>& windows,
                       const std::vector<Vector>& ways) {
    for (MetSurface& surface : surfaces) {
        const zq_surface& ground = *surface.its.surface;
        if (surface.lines.empty() || !nurbs::UvDomain(ground).closesAnywhere()) continue;
        for (MetLine& line : surface.lines) {
            const size_t window = windows[line.cutter];
            if (window >= ways.size()) continue;
            const CosWall wall = MO_wall_met(ways[window], ground, *line.curve.spline);
            line.curve.sides.wall = surface.its.isMirrored ? MO_other_wall(wall) : wall;
        }
    }
}

bool MO_are_on_both_walls(const UvCurves& now, const DrawnCurves& before) {
    const auto isAnyOn = [&](CosWall wall) {
        return std::ranges::any_of(now, [=](const UvCurve& its) { return its.sides.wall == wall; }) ||
               std::ranges::any_of(before,
                                   [=](const auto& its) { return its && MO_cos_sides(its).wall == wall; });
    };
    return isAnyOn(CosWall::Against) && isAnyOn(CosWall::Along);
}
