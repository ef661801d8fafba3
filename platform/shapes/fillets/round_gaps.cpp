// Whether fillets, corners and patches close what the faces have lost. Where they don't, no step before has noticed.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <numeric>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"

using qxLinear::Point;

std::vector<Point> Rounding::looseBorders() const {
    std::vector<zq_face*> pieces;
    const auto addAll = [&](const zq_face* ring) {
        zq_for_ring(ring, [&](const zq_face* face) { pieces.push_back(zq_copy(face)); });
    };
    const auto addWhole = [&](const zq_surface* surface) {
        if (surface) addAll(ZqOwnedFaces(zq_face_srf(surface)).get());
    };
    for (const Rounds::Edge& edge : m_rounds.edges)
        edge.rest ? addAll(edge.rest.get()) : addWhole(edge.fillet.surface.get());
    for (const Rounds::Corner& corner : m_rounds.corners)
        for (const auto* surface : {&corner.surface, &corner.ridge.surface, &corner.beyondRidge})
            addWhole(surface->get());
    for (const ZqOwnedFaces& patch : m_rounds.patches) addAll(patch.get());

    std::vector<Point> loose;
    for (const auto& shell : nurbs::stitched(pieces, reach()))
        zq_for_ring(shell->first, [&](const zq_face* face) {
            zq_for_face_edges(face, [&](const zq_tedge* edge) {
                const nurbs::TrimCurve border(edge);
                double uv[2];
                Point start, middle, end;
                if (edge->twin || !border || !border.at(border.start(), uv, start.data()) ||
                    !border.at(border.end(), uv, end.data()) ||
                    !border.at(std::midpoint(border.start(), border.end()), uv, middle.data()))
                    return;
                if (std::max(distance(start, middle), distance(end, middle)) > 2 * reach())
                    loose.push_back(middle);
            });
        });
    return loose;
}

void Rounding::tellOfGaps() {
    if (m_rounds.corners.empty()) return;
    // Where nothing else is at its end, a fillet may end in the air.
    std::vector<Point> free;
    for (size_t i = 0; i < m_tasks.size(); ++i) {
        const SurfaceFillet& fillet = m_rounds.edges[i].fillet;
        for (const bool atStart : {true, false}) {
            const auto isHere = [=](const Cap& cap) { return cap.atStart == atStart; };
            double P[4];
            if (fillet.surface && !meetsAnother(i, atStart) && std::ranges::none_of(m_caps[i], isHere) &&
                zq_eval_srf_0(std::midpoint(fillet.surface->u.start(), fillet.surface->u.end()),
                              atStart ? fillet.surface->v.start() : fillet.surface->v.end(),
                              fillet.surface.get(), P) == 0)
                free.emplace_back(P);
        }
    }
    for (const Point& place : looseBorders()) {
        const auto isHere = [&](const Point& other) { return distance(other, place) < reach(); };
        if (std::ranges::any_of(free, isHere) || !facesAt(place).empty()) continue;
        Rounds::Corner& corner = *std::ranges::min_element(
            m_rounds.corners, {}, [&](const Rounds::Corner& its) { return distance(its.at, place); });
        corner.isOpen = true;
        for (const int edge : corner.edges) m_rounds.edges[edge].status = RoundStatus::OpenAtCorner;
    }
}
