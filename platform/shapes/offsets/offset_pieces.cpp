#include "shapes/offsets/offset_pieces.h"

#include <algorithm>
#include <array>

#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/rests.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/faces.h"
#include "shapes/offsets/offset_poles.h"
#include "shapes/regions/face_split.h"

namespace {

/// Part of a surface's parameters.
struct Part {
    double from[2], to[2];  ///< u, v

    bool holds(const zq_face& face) const {
        const zq_mmbox* box = zq_box(face.outer);
        for (const int c : {0, 1}) {
            const double middle = box ? (box->min[c] + box->max[c]) / 2 : from[c];
            if (middle < from[c] || middle > to[c]) return false;
        }
        return true;
    }
};

/// The faces, cut along all these lines.
ZqOwnedFaces cutFaces(zq_face* uncutFaces, const std::vector<double> (&cuts)[2]) {
    ZqOwnedFaces faces(TR_face_list_copy(uncutFaces));
    for (const int v : {0, 1})
        for (const double t : cuts[v]) {
            std::vector<zq_face*> uncut;
            zq_for_ring(faces.get(), [&](zq_face* face) { uncut.push_back(face); });
            for (zq_face* face : uncut) MO_face_split_along_line(face, v + 1, t);
        }
    TR_forget_space_curves(faces.get());  // they lie on the surface as it was
    TR_setFaceSurface(faces.get(), nullptr);
    return faces;
}

/// Where a surface stands still there is nothing between two knots, and no normal. It is cut before and behind that.
class Rests {
 public:
    Rests(zq_surface& surface, std::vector<double> (&cuts)[2]) {
        for (const bool v : {false, true}) {
            const zq_surface::Direction& d = nurbs::directionOf(surface, v);
            if (d.form == ZQ_FORM_PERIODIC) continue;
            nurbs::Polygon rows = nurbs::polygonOf(surface, v);
            m_rests[v] = nurbs::settleRests(rows, surface.stride(), surface.rational > 0, ZQ_tol_dist);
            if (m_rests[v].empty()) continue;
            nurbs::setPolygon(surface, v, std::move(rows));
            std::erase_if(m_rests[v], [](const nurbs::Rest& rest) { return !(rest.from < rest.to); });
            for (const nurbs::Rest& rest : m_rests[v]) {
                std::erase_if(cuts[v], [&](double t) {
                    return rest.from - ZQ_tol_knot <= t && t <= rest.to + ZQ_tol_knot;
                });
                for (const double t : {rest.from, rest.to})
                    if (t > d.start() && t < d.end()) cuts[v].push_back(t);
            }
            std::ranges::sort(cuts[v]);
        }
    }

    bool hold(const Part& part) const {
        return std::ranges::any_of(std::array{0, 1}, [&](int v) {
            return std::ranges::any_of(m_rests[v], [&](const nurbs::Rest& rest) {
                return rest.from <= part.from[v] && part.to[v] <= rest.to;
            });
        });
    }

 private:
    std::vector<nurbs::Rest> m_rests[2];
};

}  // namespace

std::vector<SurfacePiece> MS_cut_along_lines(const zq_surface& given, zq_face* faces,
                                             const std::vector<double> (&lines)[2]) {
    const ZqOwned<zq_surface> whole(zq_srf_copy(&given));
    zq_surface& surface = *whole;
    std::vector<double> cuts[2] = {lines[0], lines[1]};
    const Rests rests(surface, cuts);
    std::vector<double> bounds[2];  // behind the start come the cuts, then the end
    for (const int v : {0, 1}) {
        const zq_surface::Direction& d = nurbs::directionOf(surface, v);
        bounds[v] = cuts[v];
        // Nothing has to part at a smooth seam. Trims know where that is, though.
        if (!faces && !cuts[v].empty() && d.form == ZQ_FORM_PERIODIC) {
            bounds[v].push_back(cuts[v][0] + d.end() - d.start());
            continue;
        }
        bounds[v].insert(bounds[v].begin(), d.start());
        bounds[v].push_back(d.end());
    }
    const ZqOwnedFaces all = faces ? cutFaces(faces, cuts) : nullptr;
    std::vector<SurfacePiece> pieces;
    for (size_t j = 1; j < bounds[1].size(); ++j)
        for (size_t i = 1; i < bounds[0].size(); ++i) {
            const Part part{{bounds[0][i - 1], bounds[1][j - 1]}, {bounds[0][i], bounds[1][j]}};
            if (rests.hold(part)) continue;
            SurfacePiece piece;
            zq_face* first = nullptr;
            zq_for_ring(all.get(), [&](const zq_face* face) {
                if (part.holds(*face)) zq_join_ring(first, zq_face_copy(face));
            });
            piece.faces.reset(first);
            if (all && !piece.faces) continue;
            piece.surface.reset(zq_srf_copy(&surface));
            for (const int v : {0, 1})
                if (!cuts[v].empty()) nurbs::partIn(*piece.surface, v, part.from[v], part.to[v]);
            pieces.push_back(std::move(piece));
        }
    return pieces;
}

std::vector<OffsetPiece> MS_offset_pieces(const zq_surface& surface, zq_face* faces,
                                          const PiecewiseOffset& offset) {
    std::vector<double> cuts[2];
    const bool isFaceted = surface.u.degree == 1 && surface.v.degree == 1;
    if (offset.cutCreases && (!isFaceted || offset.cutFacets))
        for (const int v : {0, 1}) cuts[v] = MS_creases(surface, v, MS_crease_angle(offset));
    std::vector<OffsetPiece> made;
    for (SurfacePiece& whole : MS_cut_along_lines(surface, faces, cuts)) {
        std::vector<OffsetPole> poles = MS_offset_poles(*whole.surface, offset.distance, offset.tolerance);
        if (!offset.closesTips) std::erase_if(poles, &OffsetPole::isBeyond);
        SurfacePiece piece = MS_between_poles(*whole.surface, whole.faces.get(), poles);
        MS_lead_to_tips(piece.faces.get(), poles);
        OffsetSurface its;
        its.status = OffsetSurface::Folded;
        if (piece.surface) its = MS_offset_surface_fit(*piece.surface, offset, poles);
        if (its.surface && offset.closesTips)
            its.deviation =
                std::max(its.deviation, MS_widest_open_tip(whole, offset.distance, offset.tolerance, poles));
        made.push_back({std::move(its), std::move(piece.faces)});
    }
    return made;
}
