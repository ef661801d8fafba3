// Whether fillets, corners and patches close what the faces have lost. Where they don't, no step before has noticed.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <numeric>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"

using qxLinear::Point;

// Looks for borders among the fillets, corner surfaces and patches that nothing joins, and puts
// each down to a corner. looseBorders gathers the pieces, taking an edge's faces in rest where
// there are some and its whole fillet surface otherwise. tellOfGaps passes over the places where a
// border may be free, then marks the nearest corner and its edges as open.
std::vector<LooseBorder> Rounding::looseBorders() const {
    std::vector<const zq_face*> pieces;
    // Owns the faces made here from bare surfaces. The list above holds only plain pointers to
    // them, so this has to live until MS_loose_borders has returned.
    std::vector<ZqOwnedFaces> wholes;
    const auto addAll = [&](const zq_face* ring) {
        zq_for_ring(ring, [&](const zq_face* face) { pieces.push_back(face); });
    };
    const auto addWhole = [&](const zq_surface* surface) {
        if (surface) pieces.push_back(wholes.emplace_back(zq_face_srf(surface)).get());
    };
    for (const Rounds::Edge& edge : m_rounds.edges)
        edge.rest ? addAll(edge.rest.get()) : addWhole(edge.fillet.surface.get());
    for (const Rounds::Corner& corner : m_rounds.corners)
        for (const auto* surface : {&corner.surface, &corner.ridge.surface, &corner.beyondRidge})
            addWhole(surface->get());
    for (const ZqOwnedFaces& patch : m_rounds.patches) addAll(patch.get());
    return MS_loose_borders(pieces, reach());
}

void Rounding::tellOfGaps() {
    // With no corner there is nothing to mark, and min_element below would give end(), which must
    // not be dereferenced.
    if (m_rounds.corners.empty()) return;
    // Where nothing else is at its end, a fillet may end in the air.
    std::vector<Point> free;
    for (size_t i = 0; i < m_tasks.size(); ++i) {
        const SurfaceFillet& fillet = m_rounds.edges[i].fillet;
        for (const bool atStart : {true, false}) {
            const auto isHere = [=](const Cap& cap) { return cap.atStart == atStart; };
            double P[4];
            // One point stands for the whole end: the middle of u at the first or last v.
            if (fillet.surface && !meetsAnother(i, atStart) && std::ranges::none_of(m_caps[i], isHere) &&
                zq_eval_srf_0(std::midpoint(fillet.surface->u.start(), fillet.surface->u.end()),
                              atStart ? fillet.surface->v.start() : fillet.surface->v.end(),
                              fillet.surface.get(), P) == 0)
                free.emplace_back(P);
        }
    }
    for (const auto& [place, around] : looseBorders()) {
        const auto isHere = [&](const Point& other) { return distance(other, place) < reach(); };
        if (std::ranges::any_of(free, isHere) || !facesAt(place).empty()) continue;
        Rounds::Corner& corner = *std::ranges::min_element(
            m_rounds.corners, {}, [&](const Rounds::Corner& its) { return distance(its.at, place); });
        corner.isOpen = true;
        for (const int edge : corner.edges) m_rounds.edges[edge].status = RoundStatus::OpenAtCorner;
    }
}
