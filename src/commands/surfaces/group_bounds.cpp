/*
 * Finds what of a group's surfaces lies inside other bodies of that group, and leaves each such
 * surface only its regions outside. Surfaces are gathered into bodies by number, then closed
 * bodies that cross are paired, and last the surfaces of paired bodies are split along the lines
 * where the others' walls come through. One point within a region decides for all of it. A `Body`
 * gathers its faces on first demand and keeps them, and its `inside` has to be set before
 * `leaveOutside` runs.
 */
#include "commands/surfaces/group_bounds.h"

#include <algorithm>
#include <iterator>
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
    std::vector<ZqOwnedFaces> owned = {};     ///< once somebody has asked
    std::vector<const zq_face*> faces = {};   ///< the same
    std::optional<bool> isClosed = {};        ///< the same
    std::optional<AmongCutters> inside = {};  ///< the same
};

// Besides giving the answer this fills `faces`, which `doCross` reads afterwards. The early return
// keeps faces from being added twice.
bool isClosed(Body& body, double tolerance) {
    if (body.isClosed) return *body.isClosed;
    for (const MetSurface& its : body.surfaces)
        for (ZqOwnedFaces& face : MO_faces_in_world(its, its.faces.get()))
            body.faces.push_back(body.owned.emplace_back(std::move(face)).get());
    body.isClosed = MS_open_edges(body.faces, body.box, kWide * tolerance).empty();
    return *body.isClosed;
}

/// A hollow bounds its body.
bool doCross(Body& a, Body& b, double tolerance) {
    // The order counts: boxes that lie apart spare the rest, and both calls of `isClosed` have to
    // come before the faces are read.
    return zq_box_box_meet(&a.box, &b.box, 3) && isClosed(a, tolerance) && isClosed(b, tolerance) &&
           MS_do_cross(a.faces, b.faces, kWide * tolerance);
}

/// Where the body's walls come through the surface.
void addLines(const Body& body, const MetSurface& surface, double tolerance,
              std::vector<ZqOwned<zq_spline>>& lines) {
    for (const MetSurface& wall : body.surfaces) {
        UvCurves onIt, onWall;
        if (!zq_box_box_meet(zq_box(surface.its.surface.get()), zq_box(wall.its.surface.get()), 3) ||
            !MO_intersect_surfaces(*surface.its.surface, *wall.its.surface, tolerance, onIt, onWall))
            continue;
        // Entry i of `onIt` and of `onWall` is the same line, seen on either surface. The
        // surface's own faces come in only when `leaveOutside` splits them.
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
        // A region in which no point is found counts as outside, so it stays.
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
    // `outside` isn't touched where no region lies in another body, and becomes null where all of
    // them do.
    if (isAnyInside) surface.outside = left.empty() ? nullptr : MO_join_uv_regions(std::move(left));
}

}  // namespace

void MO_tell_what_bounds_group(std::vector<MetSurface>& surfaces, const std::vector<size_t>& bodies,
                               double tolerance) {
    // A map keeps its elements in place as it grows, so `crossing` can hold pointers to them.
    std::map<size_t, Body> all;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (bodies[i] == DrawnOnEach::kNoWindow) continue;
        const MetSurface& its = surfaces[i];
        const zq_mmbox& box = *zq_box(its.its.surface.get());
        // Only the first surface of a number starts a body with its box; later ones find it there
        // and widen that box.
        Body& body = all.try_emplace(bodies[i], Body{box}).first->second;
        zq_box_box_join(&body.box, &box, &body.box, 3);
        body.surfaces.push_back({its.its, its.faces, its.isTurned});
    }
    std::map<size_t, std::vector<Body*>> crossing;
    for (auto a = all.begin(); a != all.end(); ++a)
        for (auto b = std::next(a); b != all.end(); ++b)
            if (doCross(a->second, b->second, tolerance)) {
                crossing[a->first].push_back(&b->second), crossing[b->first].push_back(&a->second);
                // Only bodies that cross another get `inside`, and one that crosses several gets
                // it once.
                for (Body* const its : {&a->second, &b->second})
                    if (!its->inside) its->inside.emplace(its->surfaces, true, tolerance);
            }
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const auto others = crossing.find(bodies[i]);
        if (others == crossing.end()) continue;
        // This is a copy, as a body too far from this surface may still be near another one of the
        // same body.
        std::vector<Body*> around = others->second;
        std::erase_if(around, [&](const Body* other) {
            return !zq_box_box_meet(zq_box(surfaces[i].its.surface.get()), &other->box, 3);
        });
        if (!around.empty()) leaveOutside(surfaces[i], around, tolerance);
    }
}
