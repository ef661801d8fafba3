/*
 * Cuts faces of a surface by other faces laid onto them and keeps what lies on both, except that
 * parts below the holes of the cutting faces may stay whole. Stencil does the cutting: it divides
 * a part along its own edges and sorts the pieces by one inner point each. MO_learn_holes_above
 * writes into the picks of stages how holes treat their regions, MO_kept_places collects these
 * answers as points, and leftBesideHoles goes by them, so they build on each other in that order.
 */
#include "geometry/trims/stencils.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "geometry/trims/region_shapes.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "shapes/faces.h"
#include "shapes/regions/uv_regions.h"

namespace {

// Works on copies, so the faces passed in keep their holes. Each boundary but the outermost gets a
// negative type, which is what the removal goes by.
ZqOwnedFaces withoutHoles(zq_face* faces) {
    ZqOwnedFaces copies(TR_face_list_copy(faces));
    zq_for_ring(copies.get(), [](zq_face* face) {
        const zq_boundary* const outline = zq_outermost(face);
        zq_for_ring(face->outer,
                    [=](zq_boundary* boundary) { boundary->type = boundary == outline ? 0 : -1; });
        MS_face_remove_negative_boundaries(face);
    });
    return copies;
}

// Keeps a bare pointer to the faces, which cut() reads again, so they must outlive it.
class Stencil {
 public:
    Stencil(zq_face* faces, double gap) : m_faces(faces), m_gap(gap) {
        zq_for_ring(faces, [&](const zq_face* face) { m_insides.emplace_back(face); });
        zq_for_ring(withoutHoles(faces).get(), [&](const zq_face* face) { m_outlines.emplace_back(face); });
    }

    /// What the part has in common with it, and how much of the part lies in holes.
    struct Parts {
        std::vector<UvRegion> left;
        double areaInHoles = 0;
    };
    // Of a part with area 10, of which 3 lie on the stencil's faces, 5 in their holes and 2 beyond
    // their outlines, `left` gets the 3 and `areaInHoles` becomes 5. The other 2 are counted
    // nowhere.
    Parts cut(const zq_face* part) const {
        std::vector<const zq_spline*> outlines;
        zq_for_ring_edges(m_faces, [&](const zq_tedge* edge) {
            zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, [&](const zq_spline* piece) {
                if (MO_runs_through(*piece, part)) outlines.push_back(piece);
            });
        });
        Parts parts{MO_uv_regions(part, outlines, m_gap)};
        // The part was divided along the stencil's edges, so one inner point speaks for a whole
        // piece. The predicate also sums areas, which relies on erase_if calling it once per
        // element.
        std::erase_if(parts.left, [&](const UvRegion& region) {
            double u, v;
            if (!region_shapes::findInside(region.get(), u, v)) return true;
            const auto holds = [=](const nurbs::Region& its) { return its.contains(u, v, 0); };
            if (std::ranges::any_of(m_insides, holds)) return false;
            if (std::ranges::any_of(m_outlines, holds))
                parts.areaInHoles += region_shapes::areaOf(region.get());
            return true;
        });
        return parts;
    }
    /// An outline that was drawn on both comes out a little different on each.
    bool areSeams(const std::vector<UvRegion>& regions) const {
        // True for an empty list as well, so callers return null where nothing is in common, too.
        return std::ranges::all_of(
            regions, [this](const UvRegion& region) { return region_shapes::widthOf(region) < m_gap; });
    }

 private:
    const zq_face* m_faces;
    double m_gap;
    std::vector<nurbs::Region> m_insides, m_outlines;  ///< the latter with their holes
};

// Area beyond the outlines doesn't count: 5 in holes against 3 left is true, while equal areas, or
// a part that misses the stencil, give false.
bool liesInHoles(const Stencil::Parts& part) {
    double left = 0;
    for (const UvRegion& region : part.left) left += region_shapes::areaOf(region.get());
    return part.areaInHoles > left;
}

ZqOwnedFaces joined(std::vector<UvRegion> regions) {
    ZqOwnedFaces faces = MO_join_uv_regions(std::move(regions));
    zq_for_ring_edges(faces.get(), [](zq_tedge* edge) { edge->mark = 0; });
    return faces;
}

}  // namespace

ZqOwnedFaces leftBy(const zq_face* faces, zq_face* stencil, double gap) {
    const Stencil its(stencil, gap);
    std::vector<UvRegion> left = its.cut(faces).left;
    return its.areSeams(left) ? nullptr : joined(std::move(left));
}

std::optional<KeptPlaces> MO_kept_places(std::span<const std::shared_ptr<const TrimStage>> stages) {
    KeptPlaces places;
    for (const std::shared_ptr<const TrimStage>& stage : stages) {
        if (!MO_have_users_kept(*stage)) continue;
        // Picks that are still Unknown go with those marked Cut.
        for (const trim_selector& pick : stage->picks)
            (pick.holesAbove == HolesAbove::Spare ? places.below : places.others)
                .emplace_back(pick.u, pick.v);
    }
    if (places.below.empty()) return std::nullopt;
    return places;
}

ZqOwnedFaces leftBesideHoles(const zq_face* faces, zq_face* stencil, double gap, const KeptPlaces& places) {
    const Stencil its(stencil, gap);
    std::vector<UvRegion> left;
    bool isAnyCut = false;
    for (UvRegion& part : MO_uv_regions(faces, {}, gap)) {
        const auto holdsAny = [&](const KeptPlaces::Places& some) {
            return !MO_uv_region_points(part, some).empty();
        };
        Stencil::Parts parts = its.cut(part.get());
        // A place below wins even if the part holds one of the others too. Without any place the
        // areas decide.
        if (holdsAny(places.below) || (liesInHoles(parts) && !holdsAny(places.others))) {
            left.push_back(std::move(part));
            continue;
        }
        isAnyCut = true;
        std::ranges::move(parts.left, std::back_inserter(left));
    }
    // Parts that stayed whole are in the list too, so a single one of at least the gap's width
    // keeps the result from being null once something was cut.
    return !isAnyCut || its.areSeams(left) ? nullptr : joined(std::move(left));
}

// ---- What lies below holes

namespace {

int holesIn(const zq_face* faces) {
    int count = 0;
    // A face without boundaries counts as 0, not -1; one with three boundaries has 2 holes.
    zq_for_ring(faces, [&](const zq_face* face) { count += std::max(zq_ring_length(face->outer), 1) - 1; });
    return count;
}

/// A region that users have kept, as it would be without holes, and how much of it is seen.
struct KeptPart {
    // Must stay the first member: `area` is measured on it during construction.
    UvRegion outline;
    double area, areaSeen;

    explicit KeptPart(zq_face* seen)
        : outline(withoutHoles(seen)),
          area(region_shapes::areaOf(outline.get())),
          areaSeen(region_shapes::areaOf(seen)) {}
    bool holds(const trim_selector& pick) const {
        const std::pair at(pick.u, pick.v);
        return !MO_uv_region_points(outline, {&at, 1}).empty();
    }
    bool liesIn(zq_face* faces, double gap) const {
        return holesIn(faces) > 0 && liesInHoles(Stencil(faces, gap).cut(outline.get()));
    }
};

}  // namespace

bool MO_learn_holes_above(Trim_info& trims, const zq_face* shown, zq_face* before, zq_face* made,
                          double gap) {
    const int holes = holesIn(made), former = holesIn(before);
    if (holes == 0 && former == 0) return false;
    // The same pointer twice means that nobody knows which holes are new, so all of them count as
    // new.
    const bool isAnyNew = holes > former || before == made;
    std::vector<KeptPart> parts;
    const auto look = [&] {
        for (const UvRegion& seen : MO_uv_regions(shown, {}, gap)) parts.emplace_back(seen.get());
        std::ranges::sort(parts, {}, &KeptPart::area);  // one may lie in another one's hole
    };
    bool isAnyBelow = false;
    for (std::shared_ptr<const TrimStage>& stage : trims.stages) {
        const auto isUnknown = [](const trim_selector& pick) {
            return pick.holesAbove == HolesAbove::Unknown;
        };
        if (!MO_have_users_kept(*stage) || std::ranges::none_of(stage->picks, isUnknown)) continue;
        // Built once, and only if some stage still has an unknown pick.
        if (parts.empty()) look();
        TrimStage its = *stage;
        for (trim_selector& pick : its.picks) {
            // Parts are sorted by area, so the first that holds the pick is the innermost one.
            const auto part =
                std::ranges::find_if(parts, [&](const KeptPart& each) { return each.holds(pick); });
            if (!isUnknown(pick) || part == parts.end()) continue;
            // Less than half is seen, as with 40 of 100 (80 < 100), and the former holes took more
            // than they left: such a region has been cut by holes before, and this rules out
            // Spare.
            const bool isFrame = 2 * part->areaSeen < part->area && part->liesIn(before, gap);
            const bool isBelow = !isFrame && isAnyNew && part->liesIn(made, gap);
            if (isFrame) pick.holesAbove = HolesAbove::Cut;
            if (isBelow) pick.holesAbove = HolesAbove::Spare;
            isAnyBelow |= isBelow;
        }
        // Stages are shared and const, so a changed copy takes the place of the old one, and other
        // holders keep the former picks. Picks that matched neither case stay Unknown and are
        // looked at again by the next call.
        if (!std::ranges::all_of(its.picks, isUnknown))
            stage = std::make_shared<const TrimStage>(std::move(its));
    }
    return isAnyBelow;
}
