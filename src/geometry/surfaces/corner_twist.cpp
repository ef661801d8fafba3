/*
 * Computes and sets the mixed derivative at a patch corner through the one vertex that is free
 * once both edges are fixed. closeCorner reads the current twist, replaces its part along the
 * normal with what the two edges ask for, and writes it back by moving p11.
 */
#include "geometry/surfaces/corner_twist.h"

#include <cmath>

#include "nurbs/numbers/vectors.h"

namespace {
double twistScale(const CornerCell& cell) {
    return cell.degreeU * cell.degreeV / (cell.spanU * cell.spanV);
}
}  // namespace

void cornerTwist(const CornerCell& cell, double* twist) {
    for (int i = 0; i < 3; ++i)
        twist[i] = (cell.p11[i] - cell.p10[i] - cell.p01[i] + cell.p00[i]) * twistScale(cell);
}

// Solves the formula of cornerTwist for p11, so the spans must not be zero.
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
    // Parallel or vanishing tangents leave no normal; -1 is returned and the cell stays unchanged.
    if (!(area > 1e-12 * zq_v_len(alongU, 3) * zq_v_len(alongV, 3))) return -1;
    zq_V_aA(1 / area, normal, normal, 3);

    // n . S_v = 0 all along the edge, so n . S_uv = -n_u . S_v; the other edge asks the same with u and v exchanged.
    const double askedU = -zq_v_dot(normalU, alongV, 3), askedV = -zq_v_dot(normalV, alongU, 3);
    cornerTwist(cell, twist);
    // The part within the tangent plane is kept. Demands of 2 and 4 meet at 3, and the result is
    // the half difference 1 divided by the area.
    zq_V_ApbB(twist, (askedU + askedV) / 2 - zq_v_dot(twist, normal, 3), normal, twist, 3);
    setCornerTwist(cell, twist);
    return std::abs(askedU - askedV) / 2 / area;
}
