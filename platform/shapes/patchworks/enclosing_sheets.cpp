#include "shapes/patchworks/enclosing_sheets.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_map>

#include "base/linear/points.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/patchworks/open_edges.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Sheet {
    explicit Sheet(const zq_face* its) : face(*its), surface(*its->surface), region(its) {}
    bool holds(double u, double v) const { return region.empty() || region.contains(u, v, 0); }

    const zq_face& face;
    const zq_surface& surface;
    nurbs::Region region;
};

/// Who looks out of something meets an even number of sheets.
bool looksInside(const Point& from, const Vector& way, const std::vector<const Sheet*>& sheets) {
    const double own = 10 * ZQ_tol_dist;  // where it looks from
    size_t met = 0;
    std::vector<ZqRayHit> hits;
    for (const Sheet* const sheet : sheets)
        if (zq_is_box_on_ray(zq_box(&sheet->surface), from.data(), way.data(), ZQ_tol_dist) &&
            zq_x_ray_srf_eps(from.data(), way.data(), &sheet->surface, 1, ZQ_tol_dist, &hits) == 0)
            met += std::ranges::count_if(
                hits, [&](const ZqRayHit& hit) { return hit.t > own && sheet->holds(hit.uv[0], hit.uv[1]); });
    return met % 2 == 1;
}

/// Positive where its normals lead outwards, negative where inwards, and 0 where it encloses nothing.
int facesOutwards(const Sheet& sheet, const std::vector<const Sheet*>& all) {
    // No halves or thirds: there the others may be divided.
    constexpr double kPlaces[][2] = {{0.37, 0.59}, {0.71, 0.23}, {0.19, 0.83}};
    int sum = 0;
    bool isAnyHeld = false;
    const auto lookFrom = [&](double u, double v) {
        isAnyHeld = true;
        const Point place = nurbs::pointAt(sheet.surface, u, v);
        const Vector normal = nurbs::normalAt(sheet.surface, u, v);
        sum += int(looksInside(place, -normal, all)) - int(looksInside(place, normal, all));
    };
    for (const auto& [inU, inV] : kPlaces) {
        const double u = std::lerp(sheet.surface.u.start(), sheet.surface.u.end(), inU),
                     v = std::lerp(sheet.surface.v.start(), sheet.surface.v.end(), inV);
        if (sheet.holds(u, v)) lookFrom(u, v);
    }
    // Trims may have left no more than a corner of it.
    if (double u, v; !isAnyHeld && zq_uv_f_act(&sheet.face, &u, &v, 100 * ZQ_tol_knot)) lookFrom(u, v);
    return sum;
}

/// Copies of the sheets, joined where they hang together.
struct JoinedSheets {
    JoinedSheets(std::span<const zq_face* const> faces, double together) {
        std::vector<zq_face*> copies;
        for (const zq_face* face : faces) {
            copies.push_back(zq_face_copy(face));
            copies.back()->flipNormal = false;
            numbers.emplace(copies.back(), numbers.size());
        }
        shells = nurbs::stitched(copies, nurbs::reachAmong(copies, together));
    }
    std::unordered_map<const zq_face*, size_t> numbers;
    std::vector<ZqOwned<zq_shell>> shells;
};

/// Closed bodies that cross have each an inside of its own. One that lies in another one is a hollow of that.
bool doCross(const zq_shell& a, const zq_shell& b, double together) {
    return zq_n_sh_null_twin(&a, 1) == 0 && zq_n_sh_null_twin(&b, 1) == 0 &&
           MS_do_cross(zq_ring_members<zq_face>(a.first), zq_ring_members<zq_face>(b.first), together);
}

}  // namespace

std::vector<bool> MS_sheets_facing_inwards(std::span<const zq_face* const> faces,
                                           std::span<const std::optional<bool>> known, double together) {
    const std::vector<Sheet> sheets(faces.begin(), faces.end());
    const auto [numbers, shells] = JoinedSheets(faces, together);
    std::vector<bool> areInwards(faces.size());
    for (const auto& shell : shells) {
        // By now the faces of a shell show one side.
        const auto sum = [&](const auto& outwards) {
            int all = 0;
            zq_for_ring(shell->first, [&](const zq_face* face) {
                all += (face->flipNormal ? -1 : 1) * outwards(numbers.at(face));
            });
            return all;
        };
        int outwards = sum([&](size_t i) { return known[i] ? (*known[i] ? -1 : 1) : 0; });
        if (outwards == 0) {
            std::vector<const Sheet*> around;
            for (const auto& other : shells)
                if (&other == &shell || !doCross(*shell, *other, together))
                    zq_for_ring(other->first,
                                [&](const zq_face* face) { around.push_back(&sheets[numbers.at(face)]); });
            outwards = sum([&](size_t i) { return facesOutwards(sheets[i], around); });
        }
        zq_for_ring(shell->first, [&](const zq_face* face) {
            const size_t i = numbers.at(face);
            areInwards[i] = known[i].value_or((face->flipNormal != 0) != (outwards < 0));
        });
    }
    return areInwards;
}

/// Where three sheets meet, two of them have each other: the sole of a boss fills the hole in the plate, and its wall hangs on that. Such a
/// one belongs to the ring that it ends on all round. Answers a sheet of that.
static std::optional<size_t> ringAround(const zq_face* sheet, std::span<const zq_face* const> sheets,
                                        const std::vector<bool>& areInRings, double together) {
    ZqOwnedFaces own(zq_face_copy(sheet));
    zq_mmbox reach = *zq_box(sheet->surface);
    for (const int axis : {0, 1, 2}) reach.min[axis] -= together, reach.max[axis] += together;
    std::vector<ZqOwnedFaces> owned;
    std::vector<zq_face*> others;
    std::unordered_map<const zq_face*, size_t> numbers;
    for (size_t i = 0; i < sheets.size(); ++i)
        if (areInRings[i] && zq_box_box_meet(&reach, zq_box(sheets[i]->surface), 3)) {
            others.push_back(owned.emplace_back(zq_face_copy(sheets[i])).get());
            numbers.emplace(others.back(), i);
        }
    nurbs::joinEdges(nurbs::edgesTogether(own.get(), others, together));
    std::optional<size_t> beside;
    bool isOpen = false;
    zq_for_face_edges(own.get(), [&](const zq_tedge* edge) {
        const zq_face* const other = edge->twin ? edge->twin->boundary->face : nullptr;
        if (!other)
            isOpen = true;
        else if (other != own.get())  // else it is a seam
            beside = numbers.at(other);
    });
    return isOpen ? std::nullopt : beside;
}

std::vector<size_t> MS_sheets_in_rings(std::span<const zq_face* const> sheets, double together) {
    std::vector<size_t> firsts(sheets.size());
    std::iota(firsts.begin(), firsts.end(), size_t{0});
    std::vector<bool> areInRings(sheets.size(), false);
    const JoinedSheets joined(sheets, together);
    for (const auto& shell : joined.shells) {
        // Who hangs on one other alone closes nothing, and neither does that one with him. Lids of pipes do so all round.
        std::vector<zq_face*> left = zq_ring_members<zq_face>(shell->first);
        const auto isLoose = [&](const zq_face* face) {
            int joints = 0;
            zq_for_face_edges(face, [&](const zq_tedge* edge) {
                const zq_face* const other = edge->twin ? edge->twin->boundary->face : nullptr;
                if (other == face || std::ranges::find(left, other) == left.end()) return;
                const bool isAllRound = edge->next == edge && edge->boundary == zq_outermost(face);
                joints += isAllRound ? 2 : 1;
            });
            return joints < (nurbs::UvDomain(*face->surface).closesAnywhere() ? 1 : 2);
        };
        for (auto loose = left.end(); (loose = std::ranges::find_if(left, isLoose)) != left.end();)
            left.erase(loose);
        size_t first = SIZE_MAX;
        for (const zq_face* face : left) first = std::min(first, joined.numbers.at(face));
        for (const zq_face* face : left)
            firsts[joined.numbers.at(face)] = first, areInRings[joined.numbers.at(face)] = true;
    }
    for (size_t i = 0; i < sheets.size(); ++i)
        if (!areInRings[i])
            if (const auto beside = ringAround(sheets[i], sheets, areInRings, together))
                firsts[i] = firsts[*beside];
    return firsts;
}

std::vector<size_t> MS_sheets_together(std::span<const zq_face* const> sheets, double together) {
    std::vector<size_t> firsts(sheets.size());
    const JoinedSheets joined(sheets, together);
    for (const auto& shell : joined.shells) {
        size_t first = SIZE_MAX;
        zq_for_ring(shell->first,
                    [&](const zq_face* face) { first = std::min(first, joined.numbers.at(face)); });
        zq_for_ring(shell->first, [&](const zq_face* face) { firsts[joined.numbers.at(face)] = first; });
    }
    return firsts;
}
