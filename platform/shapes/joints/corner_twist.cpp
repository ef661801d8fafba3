/*
 * Reads and sets the mixed second derivative S_uv at a surface's corners from the four control
 * vertices there. `cornerTwist` and `setCornerTwist` are inverse to each other, with the cell's
 * signed knot spans as their scale. `MS_edge_corner_cells` fills one cell for each end of an edge;
 * the functions after it read twists from the cells, or write the moved diagonal vertices back.
 * `closeCorner` changes its cell alone, so its caller has to put the vertex into the surface.
 */
#include "shapes/joints/corner_twist.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/numbers/vectors.h"

namespace {
// Degrees of 3 and spans of 0.5 give 9 / 0.25 = 36. Spans must not be 0, and their signs count.
double twistScale(const CornerCell& cell) {
    return cell.degreeU * cell.degreeV / (cell.spanU * cell.spanV);
}

/// The vertex this many steps inwards from a corner.
template <class Surface>
auto* vertexAt(Surface& s, bool endU, bool endV, int i, int j) {
    return s.cv(endU ? s.u.cvCount() - 1 - i : i, endV ? s.v.cvCount() - 1 - j : j);
}

/// The corner where an edge starts, or ends: at the end of u, and of v?
std::array<bool, 2> cornerOf(SurfaceEdge edge, bool atEnd) {
    if (edge.constantV) return {atEnd, edge.atEnd};
    return {edge.atEnd, atEnd};
}
}  // namespace

void cornerTwist(const CornerCell& cell, double* twist) {
    for (int i = 0; i < 3; ++i)
        twist[i] = (cell.p11[i] - cell.p10[i] - cell.p01[i] + cell.p00[i]) * twistScale(cell);
}

void setCornerTwist(CornerCell& cell, const double* twist) {
    for (int i = 0; i < 3; ++i)
        cell.p11[i] = cell.p10[i] + cell.p01[i] - cell.p00[i] + twist[i] / twistScale(cell);
}

double closeCorner(CornerCell& cell, const double* normalU, const double* normalV) {
    double alongU[3], alongV[3], normal[3], twist[3];
    zq_V_AmB(cell.p10, cell.p00, alongU, 3);
    zq_V_AmB(cell.p01, cell.p00, alongV, 3);
    zq_V_aA(cell.degreeU / cell.spanU, alongU, alongU, 3);
    zq_V_aA(cell.degreeV / cell.spanV, alongV, alongV, 3);
    zq_V_AxB(alongU, alongV, normal);
    const double area = zq_v_len(normal, 3);
    // Relative to both lengths, so the model's size doesn't matter. The negated form also stops a
    // NaN or a tangent of length 0, before the cell changes.
    if (!(area > 1e-12 * zq_v_len(alongU, 3) * zq_v_len(alongV, 3))) return -1;
    zq_V_aA(1 / area, normal, normal, 3);

    // n . S_v = 0 all along the edge, so n . S_uv = -n_u . S_v; the other edge asks the same with u and v exchanged.
    const double askedU = -zq_v_dot(normalU, alongV, 3), askedV = -zq_v_dot(normalV, alongU, 3);
    cornerTwist(cell, twist);
    // Only the part along the normal is replaced, by the mean of both wishes: 0.4 and 0.2 give
    // 0.3, which leaves each joint 0.1 off before the division by the area.
    zq_V_ApbB(twist, (askedU + askedV) / 2 - zq_v_dot(twist, normal, 3), normal, twist, 3);
    setCornerTwist(cell, twist);
    return std::abs(askedU - askedV) / 2 / area;
}

std::array<CornerCell, 2> MS_edge_corner_cells(const zq_surface& surface, SurfaceEdge edge) {
    std::array<CornerCell, 2> cells;
    for (const bool atEnd : {false, true}) {
        CornerCell& cell = cells[atEnd];
        const auto [endU, endV] = cornerOf(edge, atEnd);
        std::copy_n(vertexAt(surface, endU, endV, 0, 0), 3, cell.p00);
        std::copy_n(vertexAt(surface, endU, endV, 1, 0), 3, cell.p10);
        std::copy_n(vertexAt(surface, endU, endV, 0, 1), 3, cell.p01);
        std::copy_n(vertexAt(surface, endU, endV, 1, 1), 3, cell.p11);
        // Seen from the end, parameters run backwards.
        const auto span = [](const zq_surface::Direction& d, bool end) {
            // Degree 3 with knots 0 0 0 1 1 1 gives index 2 at the start and 3 at the end, so
            // spans of 1 and -1. The sign keeps twists in the surface's own u and v.
            const double* first = &d.knots[end ? d.degree - 1 + d.spans : d.degree - 1];
            return end ? first[-1] - *first : first[1] - *first;
        };
        cell.spanU = span(surface.u, endU), cell.spanV = span(surface.v, endV);
        cell.degreeU = surface.u.degree, cell.degreeV = surface.v.degree;
    }
    return cells;
}

void MS_corner_twist_vectors(const zq_surface& surface, SurfaceEdge edge, double* atStart, double* atEnd) {
    const auto cells = MS_edge_corner_cells(surface, edge);
    cornerTwist(cells[0], atStart);
    cornerTwist(cells[1], atEnd);
}

void MS_corner_twist_apply(zq_surface& surface, SurfaceEdge edge, const double* atStart, const double* atEnd,
                           bool rescale) {
    auto cells = MS_edge_corner_cells(surface, edge);
    for (const bool corner : {false, true}) {
        const double* asked = corner ? atEnd : atStart;
        if (!asked) continue;
        double own[3], twist[3];
        cornerTwist(cells[corner], own);
        const double square = zq_v_dot(asked, asked, 3);
        if (rescale && !(square > 0)) continue;  // there is no direction
        // Rescaling projects the present twist: (3, 4, 0) asked to follow (2, 0, 0) gives the
        // factor 6 / 4 and so (3, 0, 0).
        zq_V_aA(rescale ? zq_v_dot(own, asked, 3) / square : 1, asked, twist, 3);
        setCornerTwist(cells[corner], twist);
        const auto [endU, endV] = cornerOf(edge, corner);
        std::copy_n(cells[corner].p11, 3, vertexAt(surface, endU, endV, 1, 1));
    }
    zq_boxdel(&surface);
}
