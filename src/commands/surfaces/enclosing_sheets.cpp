/*
 * Keeps for some sheets which of them form a ring together, and which have their side flipped.
 * `turnTogether` lets `among` work both out anew when the surfaces it gets don't match the stored
 * ones, then flips these surfaces accordingly. `sheets` and `rings` run in parallel, and a ring
 * goes by one of its sheets, which `forget` has to keep true.
 */
#include "commands/surfaces/enclosing_sheets.h"

#include <numeric>
#include <optional>
#include <set>
#include <utility>

#include "commands/surfaces/drawn_on_each.h"
#include "commands/surfaces/met_surfaces.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/geometry.h"
#include "shapes/patchworks/enclosing_sheets.h"

// Null for an unknown node, for a sheet in no ring, and for all of them while `rings` isn't filled
// to match.
const Dag_node* EnclosingSheets::ringOf(const Dag_node* node) const {
    const auto its = std::ranges::find(sheets, node);
    return its == sheets.end() || rings.size() != sheets.size() ? nullptr : rings[its - sheets.begin()];
}

EnclosingSheets EnclosingSheets::among(const std::vector<MetSurface>& surfaces, double together) const {
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    std::vector<std::optional<bool>> areKnown;
    std::vector<size_t> firsts;
    for (const MetSurface& surface : surfaces) {
        // The side that `turnTogether` would give the surface. One that isn't stored yet goes in
        // as unknown.
        const std::optional<bool> isInwards =
            has(surface.its.node) ? std::optional(turned.has(surface.its.node) != surface.isTurned)
                                  : std::nullopt;
        firsts.push_back(faces.size());
        for (ZqOwnedFaces& face : MO_faces_in_world(surface, surface.faces.get())) {
            faces.push_back(owned.emplace_back(std::move(face)).get());
            areKnown.push_back(isInwards);
        }
    }
    const std::vector<bool> areInwards = MS_sheets_facing_inwards(faces, areKnown, together);
    const std::vector<size_t> ringsOfFaces = MS_sheets_in_rings(faces, together);
    // With `firsts` {0, 2, 3}, the upper bound of face 1 is at position 1, so it belongs to
    // surface 0; face 2 belongs to surface 1.
    const auto surfaceOf = [&](size_t face) {
        return size_t(std::ranges::upper_bound(firsts, face) - firsts.begin()) - 1;
    };
    // Pipes in a row may share parts of their rims, and each encloses something alone.
    std::set<size_t> areClosedByOthers;
    for (size_t i = 0; i < surfaces.size(); ++i)
        if (!nurbs::UvDomain(*surfaces[i].its.surface).closesAnywhere())
            areClosedByOthers.insert(ringsOfFaces[firsts[i]]);
    EnclosingSheets all;
    all.areAsDrawn = true;
    all.areWallsParts = sheets.empty() || areWallsParts;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        Dag_node* const node = surfaces[i].its.node;
        const size_t ring = ringsOfFaces[firsts[i]];
        all.sheets.push_back(node);
        const bool isInRing = areClosedByOthers.contains(ring) && std::ranges::count(ringsOfFaces, ring) > 1;
        // The number of a ring serves as the index of a face, and the surface of that face stands
        // for the ring.
        all.rings.push_back(isInRing ? surfaces[surfaceOf(ring)].its.node : nullptr);
        // Relative to how the surface is turned now, so that the flip in `turnTogether` ends at
        // `areInwards`: if that is true and the surface is turned already, false is stored and it
        // stays turned.
        all.turned.set(node, areInwards[firsts[i]] != surfaces[i].isTurned);
    }
    return all;
}

void EnclosingSheets::turnTogether(std::vector<MetSurface>& surfaces, bool isAnythingDrawn, double together) {
    if (sheets.empty() && isAnythingDrawn) return;
    const auto isKnown = [&](const MetSurface& surface) { return has(surface.its.node); };
    if (surfaces.size() != sheets.size() || rings.size() != sheets.size() ||
        !std::ranges::all_of(surfaces, isKnown))
        *this = among(surfaces, together);
    for (MetSurface& surface : surfaces) {
        surface.isTurned ^= turned.has(surface.its.node);
        surface.isAlone = !areWallsParts || !ringOf(surface.its.node);
    }
}

// The surfaces are the first of the `count` inputs. With A and B in the ring of A, C open and
// alone, and a fourth input, this gives {0, 0, kNoWindow, 3}.
std::vector<size_t> EnclosingSheets::windowsOf(const std::vector<MetSurface>& surfaces, size_t count) const {
    std::vector<size_t> windows(count);
    std::iota(windows.begin(), windows.end(), size_t{0});
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const Dag_node* const ring = ringOf(surfaces[i].its.node);
        const auto first =
            std::ranges::find(surfaces, ring, [](const MetSurface& surface) { return surface.its.node; });
        if (ring && first != surfaces.end())
            windows[i] = size_t(first - surfaces.begin());
        else if (!nurbs::UvDomain(*surfaces[i].its.surface).closesAnywhere())
            windows[i] = DrawnOnEach::kNoWindow;
    }
    return windows;
}

bool EnclosingSheets::doOnlyPart(const DagNodeInstance& whole) const {
    const std::vector<DagNodeInstance> all = MO_surface_nodes_below(whole);
    return !all.empty() && std::ranges::none_of(all, [&](const DagNodeInstance& sheet) {
        return ringOf(sheet.node()) || nurbs::UvDomain(*DAG_get_zq_surface(sheet.node())).closesAnywhere();
    });
}

void EnclosingSheets::forget(const void* record) {
    if (const auto its = std::ranges::find(sheets, record); its != sheets.end()) {
        if (rings.size() == sheets.size()) rings.erase(rings.begin() + (its - sheets.begin()));
        sheets.erase(its);
        // The ring goes by its first sheet.
        if (const auto next = std::ranges::find(rings, record); next != rings.end()) {
            // Both lists are shortened by now, so the index fits. Forgetting A from sheets {A, B,
            // C} with rings {A, A, A} leaves {B, C} and {A, A}, which becomes {B, B}.
            Dag_node* const now = sheets[next - rings.begin()];
            std::ranges::replace_if(
                rings, [=](const Dag_node* ring) { return ring == record; }, now);
        }
    }
    turned.forget(record);
}

void EnclosingSheets::settle(const DagNodeInstance& group) {
    // Only the first call may flip sides, as a second one would flip them back. What `among` has
    // found counts as settled.
    if (std::exchange(areAsDrawn, true)) return;
    for (Dag_node* sheet : sheets)
        if (DagNodeInstance(sheet).isMirrored() != group.isMirrored()) turned.set(sheet, !turned.has(sheet));
}
