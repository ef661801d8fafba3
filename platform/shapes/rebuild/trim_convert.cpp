/*
 * Turns one trimmed face with four corners into a surface without trims. setFace copies the face,
 * keeps its corners as places along the outline and notes for each edge the side it lies on.
 * convert needs that copy: it finds the outline again, gives the corners as points to
 * MS_whole_surface, and turns the result if asked. Spans, degrees and the quarter turn are read
 * only then, so they may be set after the face.
 */
#include "shapes/rebuild/trim_convert.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "application/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/rebuild/whole_surface.h"
#include "shapes/regions/face_outline.h"

void TtrimConvert::setSpans(int u, int v) {
    m_spansU = std::max(u, 1), m_spansV = std::max(v, 1);
}

void TtrimConvert::setDegrees(int u, int v) {
    const auto allowed = [](int degree) { return degree >= 1 && degree <= 15 ? degree : 3; };
    m_degreeU = allowed(u), m_degreeV = allowed(v);
}

int TtrimConvert::setFace(zq_face* face) {
    // Dropped first, so that after a failure convert finds no face instead of the last one.
    m_face.reset(), m_labels.clear(), m_corners.clear();
    if (!face || !face->outer) return 2;
    ZqOwned<zq_face> alone(zq_copy(face));
    const FaceOutline outline(alone.get());
    if (!outline) return 2;
    for (const FaceOutline::Corner& corner : outline.corners())
        if (std::abs(corner.turn) > get_continuity_angle_tolerance()) m_corners.push_back(corner.at);
    if (m_corners.size() != 4) return m_corners.clear(), 2;

    // Both faces are walked in the same order, so edges pair up by number. Labels point to the
    // caller's edges, not the copy's, and are of use only while those live.
    std::unordered_map<const zq_tedge*, const zq_tedge*> originals;
    std::vector<const zq_tedge*> edges;
    zq_for_face_edges(face, [&](const zq_tedge* edge) { edges.push_back(edge); });
    size_t next = 0;
    zq_for_face_edges(alone.get(), [&](const zq_tedge* edge) { originals[edge] = edges[next++]; });
    // The first side may have begun before the outline's start.
    if (m_corners[0] > outline.edges()[0].middle) std::ranges::rotate(m_corners, m_corners.end() - 1);
    for (const FaceOutline::Edge& edge : outline.edges()) {
        const auto wayTo = [&](double at) {
            const double way = at - m_corners[0];
            return way < 0 ? way + outline.length() : way;
        };
        // Ends at 0 at the latest, as corner 0 has no way to itself.
        int side = 3;
        while (wayTo(m_corners[side]) > wayTo(edge.middle)) --side;
        m_labels.push_back({originals[edge.edge], side});
    }
    m_face = std::move(alone);
    return 0;
}

int TtrimConvert::convert() {
    m_result.reset();
    if (!m_face) return 1;
    const FaceOutline outline(m_face.get());
    std::vector<qxLinear::Point> corners;
    for (const double at : m_corners) corners.push_back(outline.pointAt(at));
    WholeSurface whole = MS_whole_surface(m_face.get(), {.corners = corners,
                                                         .degreeU = m_degreeU,
                                                         .degreeV = m_degreeV,
                                                         .spansU = m_spansU,
                                                         .spansV = m_spansV,
                                                         .tolerance = get_crv_fit_tolerance(),
                                                         .angle = get_continuity_angle_tolerance()});
    if (!whole.surface) return 2;
    m_result = std::move(whole.surface);
    if (!m_hasQuarterTurn) return 0;
    // Swapping u and v takes side 1 from the highest u to the highest v; the reversal then brings
    // it to the lowest v.
    zq_srf_trns(m_result.get()), zq_srf_rev_dir_v(m_result.get());
    zq_srf_re_par_v(0, m_result.get());
    return 0;
}
