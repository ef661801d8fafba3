// Trim edges and what they draw in space: poles, dividing, joining faces along them, and faces turned round.
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/stitch.h"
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
    zq_curve* before = zq_crv_div(edge->pedge, t);
    if (!before) return nullptr;
    zq_curve* behind = std::exchange(edge->pedge, before);

    zq_curve* spaceBehind = nullptr;
    double d[2];
    if (edge->edge && zq_domain(edge->edge, d) == 0) {
        // The space curve's parameter of the same point; runs of the two may differ in speed and sense.
        double best = HUGE_VAL, place = d[0], p[3];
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
            spaceBehind = edge->reversed ? first : std::exchange(edge->edge, first);
        }
    }
    return zq_bld_te(edge->next, edge, edge->boundary, spaceBehind, edge->tol3d, edge->reversed,
                     edge->continuity, edge->monotone, behind, edge->tol2d);
}

bool isInside(double t, const TrimCurve& curve) {
    const double margin = std::max(ZQ_tol_knot, kSameParameter * (curve.end() - curve.start()));
    return t > curve.start() + margin && t < curve.end() - margin;
}

/// The box around its face tells cheaply of most points that they are far from an edge.
bool isFarFrom(const zq_tedge* edge, const double* point, double tolerance) {
    const zq_mmbox* box = edge->boundary ? zq_box(edge->boundary->face) : nullptr;
    for (int c = 0; box && c < 3; ++c)
        if (point[c] < box->min[c] - tolerance || point[c] > box->max[c] + tolerance) return true;
    return false;
}

/// Divides an edge where an end of another one lies on it, once. Answers whether it did.
bool divideAtEnd(zq_tedge* edge, const zq_tedge* other, double tolerance) {
    const TrimCurve its(other);
    for (const double end : {its.start(), its.end()}) {
        double uv[2], point[3], a[3], b[3], distance;
        if (!its.at(end, uv, point)) return false;
        if (isFarFrom(edge, point, tolerance)) continue;
        const TrimCurve own(edge);
        if (!own.at(own.start(), uv, a) || !own.at(own.end(), uv, b)) return false;
        if (zq_v_dist(point, a, 3) <= tolerance || zq_v_dist(point, b, 3) <= tolerance) continue;
        const double t = own.nearest(point, own.start(), own.end(), &distance);
        if (distance <= tolerance && zq_te_divide(edge, t)) return true;
    }
    return false;
}

bool divideOnce(const std::vector<zq_tedge*>& ours, const std::vector<zq_tedge*>& theirs, double tolerance) {
    bool any = false;
    for (zq_tedge* a : ours)
        for (zq_tedge* b : theirs) any = divideAtEnd(a, b, tolerance) || divideAtEnd(b, a, tolerance) || any;
    return any;
}

/// 1 when two edges draw the same curve in opposite senses, -1 in the same sense, 0 when not.
int runTogether(const TrimCurve& a, const TrimCurve& b, double tolerance, int checkpoints) {
    double uv[2], a0[3], a1[3], b0[3], b1[3];
    if (!a.at(a.start(), uv, a0) || !a.at(a.end(), uv, a1) || !b.at(b.start(), uv, b0) ||
        !b.at(b.end(), uv, b1))
        return 0;
    const auto same = [&](const double* p, const double* q) { return zq_q_dist(p, q, tolerance, 3) != 0; };
    const bool against = same(a0, b1) && same(a1, b0), along = same(a0, b0) && same(a1, b1);
    if (!against && !along) return 0;
    // Closed edges begin and end in one point: the inner points tell the sense, and one is needed anyway to tell an
    // arc from its chord.
    const int count = std::max(checkpoints, 3);
    double last = 0;
    int forward = 0;
    for (int i = 1; i <= count; ++i) {
        double p[3], distance;
        if (!a.at(a.start() + (a.end() - a.start()) * i / (count + 1), uv, p)) return 0;
        const double t = b.nearest(p, b.start(), b.end(), &distance);
        if (!(distance <= tolerance)) return 0;
        if (i > 1) forward += t > last ? 1 : -1;
        last = t;
    }
    // An edge no longer than the tolerance lies beside the ends of one that is almost closed.
    double middle[3], distance;
    if (!b.at((b.start() + b.end()) / 2, uv, middle)) return 0;
    a.nearest(middle, a.start(), a.end(), &distance);
    if (!(distance <= tolerance)) return 0;
    return forward < 0 ? 1 : -1;
}

void transposeTrims(zq_face* face) {
    zq_for_face_edges(face, [](zq_tedge* edge) {
        if (!edge->pedge) return;
        zq_for_ring(edge->pedge->first, [](zq_spline* piece) {
            for (int i = 0; i < piece->cvCount(); ++i) std::swap(piece->cv(i)[0], piece->cv(i)[1]);
        });
        zq_boxdel(edge->pedge);
    });
    // Mirrored in the plane, the material would lie to the right.
    zq_for_ring(face->outer, [](zq_boundary* boundary) {
        zq_boxdel(boundary);
        zq_bnd_rev_dir(boundary);
    });
}

/// Two edges of a face can lie close together because its surface comes back to where it began, or because there is next to
/// nothing between them.
bool isStripBetween(const TrimCurve& a, const TrimCurve& b, double tolerance) {
    double here[2], there[2], p[3], q[3];
    if (!a.at((a.start() + a.end()) / 2, here, p)) return false;
    if (!b.at(b.nearest(p, b.start(), b.end()), there, q) || zq_v_dist(p, q, 3) <= ZQ_tol_dist) return false;
    const double middle[2] = {(here[0] + there[0]) / 2, (here[1] + there[1]) / 2};
    return a.onSurface(middle, q) && zq_v_dist(p, q, 3) <= tolerance;
}

}  // namespace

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

    const double s = other.nearest(point, other.start(), other.end());
    if (!isInside(s, other)) return nullptr;
    double p[3], q[3];
    own.at(own.start(), uv, p), other.at(other.end(), uv, q);
    const double gapAgainst = zq_v_dist2(p, q, 3);
    other.at(other.start(), uv, q);
    const bool against = gapAgainst <= zq_v_dist2(p, q, 3);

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
        if (face->flipNormal && zq_face_trns(face) == 0) face->flipNormal = 0;
    });
    return 0;
}

int zq_face_join_seams(zq_face* face, double tolerance, int checkpoints) {
    if (!face || !(tolerance >= 0)) return -1;
    std::vector<zq_tedge*> open;
    zq_for_face_edges(face, [&](zq_tedge* edge) {
        if (!edge->twin && !zq_q_te_sing(edge)) open.push_back(edge);
    });
    int joined = 0;
    for (size_t i = 0; i < open.size(); ++i)
        for (size_t j = i + 1; j < open.size() && !open[i]->twin; ++j) {
            if (open[j]->twin) continue;
            const TrimCurve a(open[i]), b(open[j]);
            if (runTogether(a, b, tolerance, checkpoints) != 1 || isStripBetween(a, b, tolerance)) continue;
            open[i]->twin = open[j];
            ++joined;
        }
    return joined;
}

int nurbs::joinFaces(zq_face* a, zq_face* b, double tolerance, int checkpoints, int& sameSide) {
    const auto openEdges = [](zq_face* owner) {
        std::vector<zq_tedge*> edges;
        zq_for_face_edges(owner, [&](zq_tedge* edge) {
            if (!edge->twin && !zq_q_te_sing(edge)) edges.push_back(edge);
        });
        return edges;
    };
    const zq_mmbox *p = zq_box(a), *q = zq_box(b);
    for (int c = 0; c < 3; ++c)
        if (!p || !q || p->min[c] > q->max[c] + tolerance || q->min[c] > p->max[c] + tolerance) return 0;

    std::vector<zq_tedge*> ours = openEdges(a), theirs = openEdges(b);
    while (divideOnce(ours, theirs, tolerance)) ours = openEdges(a), theirs = openEdges(b);
    int joined = 0;
    for (zq_tedge* own : ours)
        for (zq_tedge* other : theirs) {
            if (own->twin || other->twin) continue;
            const int sense = runTogether(TrimCurve(own), TrimCurve(other), tolerance, checkpoints);
            if (!sense) continue;
            own->twin = other;
            ++joined;
            sameSide += (sense > 0) == (!a->flipNormal == !b->flipNormal) ? 1 : -1;
        }
    return joined;
}

int zq_sh_join_face_e(zq_shell* shell, zq_face* face, double tolerance, int checkpoints) {
    if (!shell || !face || face->shell || !(tolerance >= 0)) return -1;
    const auto bound = [](zq_face* whole) {
        if (whole->outer || !(whole->outer = zq_bld_srf_bnd(whole->surface, 1))) return;
        whole->outer->face = whole;
    };
    bound(face);
    zq_for_ring(shell->first, bound);
    int joined = 0, sameSide = 0;
    for (const double step : nurbs::joiningSteps(tolerance))
        zq_for_ring(shell->first, [&](zq_face* other) {
            joined += nurbs::joinFaces(face, other, step, checkpoints, sameSide);
        });
    if (joined == 0) return 0;
    if (sameSide < 0) face->flipNormal = !face->flipNormal;
    zq_leave_ring(face);
    zq_join_ring(shell->first, face);
    face->shell = shell;
    zq_box_set(shell, nullptr);
    shell->closed = zq_n_sh_null_twin(shell, 1) == 0;
    return joined;
}
