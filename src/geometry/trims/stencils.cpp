#include "geometry/trims/stencils.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

#include "geometry/trims/region_shapes.h"
#include "geometry/trims/replay.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "shapes/faces.h"
#include "shapes/regions/uv_regions.h"

namespace {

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
    Parts cut(const zq_face* part) const {
        std::vector<const zq_spline*> outlines;
        zq_for_ring_edges(m_faces, [&](const zq_tedge* edge) {
            zq_for_ring(edge->pedge ? edge->pedge->first : nullptr, [&](const zq_spline* piece) {
                if (MO_runs_through(*piece, part)) outlines.push_back(piece);
            });
        });
        Parts parts{MO_uv_regions(part, outlines, m_gap)};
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
        return std::ranges::all_of(
            regions, [this](const UvRegion& region) { return region_shapes::widthOf(region) < m_gap; });
    }

 private:
    const zq_face* m_faces;
    double m_gap;
    std::vector<nurbs::Region> m_insides, m_outlines;  ///< the latter with their holes
};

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

ZqOwnedFaces leftBesideHoles(const zq_face* faces, zq_face* stencil, double gap) {
    const Stencil its(stencil, gap);
    std::vector<UvRegion> left;
    bool isAnyCut = false;
    for (UvRegion& part : MO_uv_regions(faces, {}, gap)) {
        Stencil::Parts parts = its.cut(part.get());
        if (liesInHoles(parts)) {
            left.push_back(std::move(part));
            continue;
        }
        isAnyCut = true;
        std::ranges::move(parts.left, std::back_inserter(left));
    }
    return !isAnyCut || its.areSeams(left) ? nullptr : joined(std::move(left));
}

bool isAnyInHoles(const zq_face* faces, zq_face* stencil, double gap) {
    const Stencil its(stencil, gap);
    return std::ranges::any_of(MO_uv_regions(faces, {}, gap),
                               [&](const UvRegion& part) { return liesInHoles(its.cut(part.get())); });
}
