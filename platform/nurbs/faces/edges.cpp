// Trim edges and what they draw in space: poles, dividing, joining faces along them, and faces turned round.
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/numbers/rounding.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"

using namespace nurbs;

namespace {

/// Puts a new edge behind this one and gives it the part of both curves from t on.
zq_tedge* divide(zq_tedge* edge, const TrimCurve& curve, double t) {
    double uv[2], point[3];
    if (!curve.at(t, uv, point)) return nullptr;
    // The call hands back the part before t and leaves the rest in the curve it was given, so the
    // two have to change places.
    zq_curve* before = zq_crv_div(edge->pedge, t);
    if (!before) return nullptr;
    zq_curve* behind = std::exchange(edge->pedge, before);

    zq_curve* spaceBehind = nullptr;
    double d[2];
    if (edge->edge && zq_domain(edge->edge, d) == 0) {
        // The space curve's parameter of the same point; runs of the two may differ in speed and sense.
        double best = HUGE_VAL, place = d[0], p[3];
        // First 65 places over the whole curve, then 9 in a window around the best. Each window
        // reaches one step of the pass before to either side, so steps shrink to a quarter each
        // time, down to about a millionth of the domain. Sampling first keeps it from settling on
        // a far bend that also comes near.
        for (int pass = 0, steps = 64; pass < 8; ++pass, steps = 8) {
            const double from =
                pass ? std::max(d[0], place - (d[1] - d[0]) / 64 * std::pow(0.25, pass - 1)) : d[0];
            const double to =
                pass ? std::min(d[1], place + (d[1] - d[0]) / 64 * std::pow(0.25, pass - 1)) : d[1];
            for (int i = 0; i <= steps; ++i) {
                const double s = from + (to - from) * i / steps;
                if (zq_eval1_0(s, edge->edge, p) != 0) continue;
                if (const double d2 = zq_v_dist2(p, point, 3); d2 < best) best = d2, place = s;
            }
        }
        if (zq_curve* first = zq_crv_div(edge->edge, place)) {
            // If the space curve runs the other way, its first part belongs to the second half of
            // the edge.
            spaceBehind = edge->reversed ? first : std::exchange(edge->edge, first);
        }
    }
    // The new edge goes between this one and its next, in the same boundary and with the same
    // tolerances. Twins are left to the caller.
    return zq_bld_te(edge->next, edge, edge->boundary, spaceBehind, edge->tol3d, edge->reversed,
                     edge->continuity, edge->monotone, behind, edge->tol2d);
}

// A division closer to an end would leave a part too short to be told from a point.
bool isInside(double t, const TrimCurve& curve) {
    const double margin = std::max(ZQ_tol_knot, kSameParameter * (curve.end() - curve.start()));
    return t > curve.start() + margin && t < curve.end() - margin;
}

void transposeTrims(zq_face* face) {
    zq_for_face_edges(face, [](zq_tedge* edge) {
        if (!edge->pedge) return;
        zq_for_ring(edge->pedge->first, [](zq_spline* piece) {
            // Only the two coordinates change places. A weight is the same for both and stays.
            for (int i = 0; i < piece->cvCount(); ++i) std::swap(piece->cv(i)[0], piece->cv(i)[1]);
        });
        // The stored box still has the old axes.
        zq_boxdel(edge->pedge);
    });
    // Mirrored in the plane, the material would lie to the right.
    zq_for_ring(face->outer, [](zq_boundary* boundary) {
        zq_boxdel(boundary);
        zq_bnd_rev_dir(boundary);
    });
}

}  // namespace

// Places in between are compared as well as the end, since a closed edge also ends where it
// starts. A curve that can't be evaluated doesn't count as a pole.
int zq_q_te_sing(const zq_tedge* edge) {
    const TrimCurve curve(edge);
    double uv[2], first[3], p[3];
    if (!curve || !curve.at(curve.start(), uv, first)) return 0;
    for (int i = 1; i <= 8; ++i)
        if (!curve.at(curve.start() + (curve.end() - curve.start()) * i / 8, uv, p) ||
            !zq_q_dist(p, first, ZQ_tol_dist, 3))
            return 0;
    return 1;
}

int zq_n_sh_null_twin(const zq_shell* shell, int skipPoles) {
    int open = 0;
    if (!shell) return 0;
    zq_for_ring_edges(shell->first,
                      [&](zq_tedge* edge) { open += !edge->twin && !(skipPoles && zq_q_te_sing(edge)); });
    return open;
}

zq_tedge* zq_te_divide(zq_tedge* edge, double t) {
    const TrimCurve own(edge);
    if (!own || !std::isfinite(t) || !isInside(t, own)) return nullptr;
    double uv[2], point[3];
    if (!own.at(t, uv, point)) return nullptr;
    zq_tedge* twin = edge->twin;
    const TrimCurve other(twin);
    if (!twin || !other) return divide(edge, own, t);

    // The twin has parameters of its own, so the place is searched by its point in space. It has
    // to lie inside there too, and this is settled before either edge is changed.
    const double s = other.nearest(point, other.start(), other.end());
    if (!isInside(s, other)) return nullptr;
    // Asked while both curves are whole, as dividing replaces them.
    const bool against = own.runsAgainst(other);

    zq_tedge* behind = divide(edge, own, t);
    if (!behind) return nullptr;
    zq_tedge* twinBehind = divide(twin, other, s);
    if (!twinBehind) {
        edge->twin = nullptr;
        return behind;
    }
    edge->twin = against ? twinBehind : twin;
    behind->twin = against ? twin : twinBehind;
    return behind;
}

int zq_face_trns(zq_face* face) {
    if (!face || !face->surface) return -1;
    if (face->surface->shares > 1) {  // others keep theirs as it is
        zq_surface* own = zq_srf_copy(face->surface);
        zq_db_srf(&face->surface);
        face->surface = own;
    }
    // With u and v exchanged the cross product of the derivatives changes its sign, so the normal
    // turns round. The trims have to follow, or they would cut out the mirrored region.
    zq_srf_trns(face->surface);
    transposeTrims(face);
    return 0;
}

int zq_sh_flipnrm(zq_shell* shell) {
    if (!shell) return -1;
    zq_for_ring(shell->first, [](zq_face* face) { face->flipNormal = !face->flipNormal; });
    return 0;
}

int zq_sh_no_flipnrm(zq_shell* shell) {
    if (!shell) return -1;
    zq_for_ring(shell->first, [](zq_face* face) {
        // Transposing turns the normal itself, so the flag has done its work. It stays where that
        // failed.
        if (face->flipNormal && zq_face_trns(face) == 0) face->flipNormal = 0;
    });
    return 0;
}

int zq_face_join_seams(zq_face* face, double tolerance) {
    // Written this way round, the test also refuses NaN.
    if (!face || !(tolerance >= 0)) return -1;
    return face->outer ? joinEdges(edgesTogether({&face, 1}, tolerance)) : 0;
}

int zq_sh_join_face_e(zq_shell* shell, zq_face* face, double tolerance) {
    if (!shell || !face || face->shell || !(tolerance >= 0)) return -1;
    const zq_mmbox* box = zq_box(face);
    std::vector<zq_face*> near;
    zq_for_ring(shell->first, [&](zq_face* other) {
        const zq_mmbox* its = zq_box(other);
        // Boxes are cheap to compare and leave only faces within reach for the search along edges.
        if (box && its && zq_box_Xover(box, its, 3, std::max(tolerance, ZQ_tol_dist))) near.push_back(other);
    });
    const std::vector<EdgeJoint> joints = edgesTogether(face, near, tolerance);
    double sameSide = 0;  // the length along which they show it
    for (const EdgeJoint& joint : joints) {
        // The edge that isn't on our face: index 1 if the first one is ours, otherwise 0.
        const zq_face* other = joint.edges[joint.edges[0]->boundary->face == face]->boundary->face;
        // Neighbours with the same orientation run through a common edge in opposite senses, and a
        // flipped normal on one of them reverses that. Each joint votes with its length: 5 for and
        // 2 against leave 3, and the face stays as it is.
        const bool isSame = joint.runsAgainst() == (!face->flipNormal == !other->flipNormal);
        sameSide += isSame ? joint.length : -joint.length;
    }
    const int joined = joinEdges(joints);
    // Without a joint the face is left as it came, outside the shell and not flipped.
    if (joined == 0) return 0;
    if (sameSide < 0) face->flipNormal = !face->flipNormal;
    // It has to leave its old ring before it can hang in that of the shell.
    zq_leave_ring(face);
    zq_join_ring(shell->first, face);
    face->shell = shell;
    zq_box_set(shell, nullptr);
    // A pole has no neighbour to be joined to, so it doesn't keep the shell open.
    shell->closed = zq_n_sh_null_twin(shell, 1) == 0;
    return joined;
}
