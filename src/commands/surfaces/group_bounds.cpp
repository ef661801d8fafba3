#include "commands/surfaces/group_bounds.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "commands/surfaces/drawn_on_each.h"
#include "geometry/trims/region_shapes.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "shapes/patchworks/open_edges.h"
#include "shapes/regions/project.h"
#include "shapes/regions/uv_clip.h"
#include "shapes/regions/uv_regions.h"

namespace {

constexpr double kWide = 100;  ///< times the tolerance: what users take for joined

struct Body {
    zq_mmbox box;
    std::vector<MetSurface> surfaces = {};
    std::optional<bool> isClosed = {};        ///< once somebody has asked
    std::optional<AmongCutters> inside = {};  ///< the same
};

bool isClosed(Body& body, double tolerance) {
    if (body.isClosed) return *body.isClosed;
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    for (const MetSurface& its : body.surfaces)
        for (ZqOwnedFaces& face : MO_faces_in_world(its, its.faces.get()))
            faces.push_back(owned.emplace_back(std::move(face)).get());
    body.isClosed = MS_open_edges(faces, body.box, kWide * tolerance).empty();
    return *body.isClosed;
}

/// Where the body's walls come through the surface.
void addLines(const Body& body, const MetSurface& surface, double tolerance,
              std::vector<ZqOwned<zq_spline>>& lines) {
    for (const MetSurface& wall : body.surfaces) {
        UvCurves onIt, onWall;
        if (!zq_box_box_meet(zq_box(surface.its.surface.get()), zq_box(wall.its.surface.get()), 3) ||
            !MO_intersect_surfaces(*surface.its.surface, *wall.its.surface, tolerance, onIt, onWall))
            continue;
        for (size_t i = 0; i < onIt.size(); ++i)
            for (const CurveStretch& part : MO_meeting_within_faces(
                     nullptr, *onIt[i].spline, wall.faces.get(), *onWall[i].spline, 10 * tolerance))
                if (ZqOwned<zq_spline> its(zq_bs_trim(part.from, part.to, onIt[i].spline.get())); its)
                    lines.push_back(std::move(its));
    }
}

void leaveOutside(MetSurface& surface, const std::vector<Body*>& others, double tolerance) {
    std::vector<ZqOwned<zq_spline>> lines;
    for (const Body* const other : others) addLines(*other, surface, tolerance, lines);
    std::vector<const zq_spline*> cuts;
    for (const auto& line : lines) cuts.push_back(line.get());
    const auto isInOther = [&](const UvRegion& region) {
        double u, v;
        if (!region_shapes::findInside(region.get(), u, v)) return false;
        const qxLinear::Point place = nurbs::pointAt(*surface.its.surface, u, v);
        return std::ranges::any_of(
            others, [&](Body* other) { return other->inside->isBehind(surface, place) == true; });
    };
    std::vector<UvRegion> left;
    bool isAnyInside = false;
    for (const ZqOwnedFaces& face : MO_faces_in_world(surface, surface.faces.get()))
        for (UvRegion& region : MO_uv_regions(face.get(), cuts, kWide * tolerance))
            if (isInOther(region))
                isAnyInside = true;
            else
                left.push_back(std::move(region));
    if (isAnyInside) surface.outside = left.empty() ? nullptr : MO_join_uv_regions(std::move(left));
}

}  // namespace

void MO_tell_what_bounds_group(std::vector<MetSurface>& surfaces, const std::vector<size_t>& bodies,
                               double tolerance) {
    std::map<size_t, Body> all;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (bodies[i] == DrawnOnEach::kNoWindow) continue;
        const MetSurface& its = surfaces[i];
        const zq_mmbox& box = *zq_box(its.its.surface.get());
        Body& body = all.try_emplace(bodies[i], Body{box}).first->second;
        zq_box_box_join(&body.box, &box, &body.box, 3);
        body.surfaces.push_back({its.its, its.faces, its.isTurned});
    }
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const auto own = all.find(bodies[i]);
        std::vector<Body*> others;
        for (auto& [number, other] : all)
            if (own != all.end() && number != bodies[i] &&
                zq_box_box_meet(zq_box(surfaces[i].its.surface.get()), &other.box, 3) &&
                isClosed(own->second, tolerance) && isClosed(other, tolerance)) {
                if (!other.inside) other.inside.emplace(other.surfaces, true, tolerance);
                others.push_back(&other);
            }
        if (!others.empty()) leaveOutside(surfaces[i], others, tolerance);
    }
}
