#include "files/iges/trims.h"

#include <set>
#include <utility>

#include "files/iges/curves.h"
#include "files/translation/trim_edges.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"
#include "nurbs/transform.h"
#include "shapes/chains/pieces.h"
#include "shapes/faces.h"
#include "shapes/regions/face_split.h"

namespace iges {

namespace {

/// An edge may leave its curve in space to the one of the neighbouring face.
zq_face* copyWithCurves(const zq_face& face) {
    zq_face* const copy = zq_face_copy(&face);
    std::vector<zq_tedge*> copies;
    zq_for_face_edges(copy, [&](zq_tedge* edge) { copies.push_back(edge); });
    size_t i = 0;
    zq_for_face_edges(&face, [&](const zq_tedge* edge) {
        zq_tedge* const own = copies[i++];
        if (own->edge || own->twin || !edge->twin || !edge->twin->edge) return;
        own->edge = zq_crv_copy(edge->twin->edge);
        own->reversed = zq_te_runs_back(edge);
    });
    return copy;
}

void completeBoundaries(zq_face* face) {
    if (face->outer) {
        zq_face_add_seams(face);
        MO_face_detach_periodic(face);
    } else if ((face->outer = zq_bld_srf_bnd(face->surface, 1))) {
        face->outer->face = face;
    }
}

}  // namespace

PlacedFaces::PlacedFaces(const zq_face& face, bool withRing, const Placement& placement,
                         const Options& options)
    : m_faces(zq_bld_sh()) {
    const ZqOwned<zq_surface> surface = preparedCopy(*face.surface, options);
    const bool hasChanged = zq_srf_compare(surface.get(), face.surface, 0, 0, 0) != 0;
    const zq_face* each = &face;
    do {
        zq_face* copy = copyWithCurves(*each);
        TR_setFaceSurface(copy, surface.get());
        zq_for_face_edges(copy, [](zq_tedge* edge) {
            if (!edge->pedge) MS_verify_tedge(edge);
        });
        if (hasChanged) TR_forget_space_curves(copy);
        completeBoundaries(copy);
        zq_empty_ring(copy, [&](zq_face* part) {
            part->shell = m_faces.get();
            zq_join_ring(m_faces->first, part);
        });
        each = each->next;
    } while (withRing && each && each != &face);
    m_isWhole = ZQI_updateNull3dBoundaries(m_faces->first) == 0;
    zq_for_ring(m_faces->first, [&](const zq_face* part) {
        m_isWhole &= part->outer != nullptr;
        zq_for_face_edges(part, [&](const zq_tedge* edge) { m_isWhole &= edge->pedge != nullptr; });
    });
    zq_for_ring(m_faces->first, [&](zq_face* part) { part->flipNormal ^= placement.isFlipped; });
    zq_sh_no_flipnrm(m_faces.get());
    zq_transform(m_faces.get(), placement.matrix);
}

namespace {

/// Writes the edges of one surface's faces.
class EdgeWriter {
 public:
    EdgeWriter(EntityList& list, Ref surface, const Options& options)
        : m_list(list), m_surface(surface), m_options(options) {}

    /// For 144: all edges of a loop as one curve in the parameters, and as one in space.
    Ref addLoop(const zq_boundary& loop) {
        const Ref inSpace =
            m_options.trimSpaces == 1 ? Ref::None : joined(loop, kPart, &EdgeWriter::addInSpace);
        const Ref inParameters = m_options.trimSpaces == 2
                                     ? Ref::None
                                     : joined(loop, kPartInParameters, &EdgeWriter::addInParameters);
        return m_list.add(CurveOnSurface{.surface = m_surface,
                                         .inParameters = inParameters,
                                         .inSpace = inSpace,
                                         .preference = m_options.trimPreference},
                          kPartInParameters);
    }

    /// For 143: each edge by itself.
    Ref addBoundary(const zq_boundary& loop) {
        std::vector<BoundaryEdge> edges;
        zq_for_ring(loop.first, [&](const zq_tedge* edge) {
            const DT_EdgeCurve inSpace = DT_edgeModelCurve(edge, m_withPoles);
            const ZqOwned<zq_spline> whole(MC_merge_to_single_bspline(inSpace.curve));
            if (!whole) return;
            BoundaryEdge& added = edges.emplace_back();
            added.inSpace = addTrimPiece(m_list, *whole, m_options, kPart);
            added.sense = inSpace.reversed ? 2 : 1;
            if (m_options.boundaryParameters) addInParameters(*edge, added.inParameters);
        });
        return m_list.add(Boundary{.hasParameters = m_options.boundaryParameters != 0,
                                   .surface = m_surface,
                                   .edges = std::move(edges)},
                          kPart);
    }

 private:
    using AddEdge = void (EdgeWriter::*)(const zq_tedge&, std::vector<Ref>&);
    Ref joined(const zq_boundary& loop, Role role, AddEdge add) {
        std::vector<Ref> pieces;
        zq_for_ring(loop.first, [&](const zq_tedge* edge) { (this->*add)(*edge, pieces); });
        return addComposite(m_list, pieces, role);
    }

    void addInSpace(const zq_tedge& edge, std::vector<Ref>& pieces) {
        const DT_EdgeCurve found = DT_edgeModelCurve(&edge, m_withPoles);
        const ZqOwned<zq_curve> curve(zq_crv_copy(found.curve));
        if (!curve) return;
        if (found.reversed) zq_crv_dir_rev(curve.get());
        addPieces(*curve, kPart, pieces);
    }

    void addInParameters(const zq_tedge& edge, std::vector<Ref>& pieces) {
        ZqOwned<zq_curve> curve(zq_crv_copy(edge.pedge));
        if (!curve) return;
        if (curve->pieces > 1 && !m_options.keepTrimPieces)
            if (zq_spline* whole = MC_merge_to_single_bspline(curve.get())) curve.reset(zq_crv_bs(whole));
        if (m_options.cubicTrims)
            zq_for_ring(curve->first, [](zq_spline* piece) {
                if (piece->degree == 2) zq_set_deg_bs(piece, 3);
            });
        addPieces(*curve, kPartInParameters, pieces);
    }

    void addPieces(zq_curve& curve, Role role, std::vector<Ref>& pieces) {
        zq_for_ring(curve.first, [&](zq_spline* piece) {
            if (const Ref added = addTrimPiece(m_list, *piece, m_options, role); added != Ref::None)
                pieces.push_back(added);
        });
    }

    EntityList& m_list;
    const Ref m_surface;
    const Options& m_options;
    const bool m_withPoles = (m_options.edges & 1) != 0;
};

}  // namespace

void addFaces(EntityList& list, const PlacedFaces& faces, const Options& options) {
    const bool isBlank = std::exchange(list.isBlank, list.isBlank || options.forCatia);
    constexpr Role kHiddenPart{.subordinate = 3};
    Options withOwnParameters = options;  // the trims are curves in them
    withOwnParameters.uniformPowers = 0;
    const Ref surface =
        addSurface(list, faces.surface(), withOwnParameters, options.forCatia ? kHiddenPart : kPart);
    list.isBlank = isBlank;
    EdgeWriter writer(list, surface, options);
    zq_for_ring(faces.first(), [&](const zq_face* face) {
        Refs loops;
        zq_for_ring(face->outer, [&](const zq_boundary* loop) {
            loops.push_back(options.boundedSurfaces ? writer.addBoundary(*loop) : writer.addLoop(*loop));
        });
        list.setMain(options.boundedSurfaces
                         ? list.add(BoundedSurface{options.boundaryParameters != 0, surface, loops}, {})
                         : list.add(TrimmedSurface{.surface = surface,
                                                   .holes = static_cast<int>(loops.size()) - 1,
                                                   .loops = loops},
                                    {}));
    });
}

int countTrimmedPatches(const zq_face& face) {
    std::set<std::pair<int, int>> patches;
    const zq_surface& surface = *face.surface;
    const auto spanAt = [](const std::vector<double>& knots, double t) {
        return static_cast<int>(std::ranges::upper_bound(knots, t) - knots.begin());
    };
    zq_for_face_edges(&face, [&](const zq_tedge* edge) {
        const nurbs::TrimCurve curve(edge);
        if (!curve) return;
        std::vector<double> places{curve.start(), curve.end()};
        curve.addCrossings(surface.u.knots, 0, places);
        curve.addCrossings(surface.v.knots, 1, places);
        std::ranges::sort(places);
        for (size_t i = 1; i < places.size(); ++i) {
            double uv[2];
            if (curve.at((places[i - 1] + places[i]) / 2, uv, nullptr))
                patches.emplace(spanAt(surface.u.knots, uv[0]), spanAt(surface.v.knots, uv[1]));
        }
    });
    return static_cast<int>(patches.size());
}

}  // namespace iges
