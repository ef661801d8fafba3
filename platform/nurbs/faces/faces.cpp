/*
 * Builds shells, faces, boundaries and trim edges as circular rings, and answers how boundaries
 * lie in the parameter plane. Each builder links the new element into its owner's ring and makes
 * the members handed to it point back, so a model can grow from the inside or from the outside.
 * Direction and outermost boundary rest on one signed area, positive counter-clockwise. Twins may
 * share a single curve in space held by either of them, so the curve and its sense have to be
 * asked for through the pair of functions that look at both.
 */
#include "nurbs/faces/faces.h"

#include <algorithm>
#include <cmath>

#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"

using namespace nurbs;

namespace {

/// Links an element between two neighbours, or at the end of its owner's ring.
template <class Element>
void link(Element* element, Element* next, Element* prev, Element** first) {
    // Without neighbours the element goes in front of the first, which in a ring is the end: in a
    // ring of A and B, a new C gets A as next and B as prev.
    if (!next && !prev && first && *first) next = *first;
    // A neighbour that isn't linked to anything yet serves on both sides.
    if (!next && prev) next = prev->next ? prev->next : prev;
    if (!prev && next) prev = next->prev ? next->prev : next;
    // Alone, an element is its own neighbour, so walks round a ring need no special case for one
    // member.
    element->next = next ? next : element;
    element->prev = prev ? prev : element;
    element->next->prev = element->prev->next = element;
    // Only an empty owner gets a new entry into its ring; otherwise the first member stays first.
    if (first && !*first) *first = element;
}

/// The area that a curve goes round, positive counter-clockwise, by samples dense enough for its sign.
void addArea(const zq_curve* curve, const double* origin, double& area) {
    constexpr int kPerSpan = 8;
    if (!curve) return;
    zq_for_ring(curve->first, [&](const zq_spline* piece) {
        double last[5], p[5];
        if (piece->dim < 2 || zq_eval_bs_0(piece->start(), piece, last) != 0) return;
        for (int i = 0; i < piece->spans; ++i) {
            const double a = piece->knots[piece->degree - 1 + i], b = piece->knots[piece->degree + i];
            if (!(a < b)) continue;
            // Within a span of degree 1 the curve is straight, so a single chord is exact.
            const int steps = piece->degree == 1 ? 1 : kPerSpan;
            for (int k = 1; k <= steps; ++k) {
                // The last step takes the knot itself, which a computed sum might miss by
                // rounding.
                zq_eval_bs_0(k == steps ? b : a + (b - a) * k / steps, piece, p);
                // Adds the signed triangle between the origin and a chord; round a closed curve,
                // whatever lies outside cancels. From (1, 0) to (0, 1) about (0, 0) it is 0.5 * (1
                // * 1 - 0 * 0) = 0.5.
                area += 0.5 * ((last[0] - origin[0]) * (p[1] - origin[1]) -
                               (p[0] - origin[0]) * (last[1] - origin[1]));
                std::copy_n(p, 2, last);
            }
        }
    });
}

double areaOf(const zq_boundary* boundary) {
    double area = 0, origin[5] = {};
    if (!boundary || !boundary->first || !boundary->first->pedge) return 0;
    zq_eval1_0(0, boundary->first->pedge, origin);  // near the curve, where differences are exact
    // The edges have to share one origin, since their triangles cancel only about a common point.
    zq_for_ring(boundary->first, [&](const zq_tedge* edge) { addArea(edge->pedge, origin, area); });
    return area;
}

}  // namespace

zq_shell* zq_bld_sh(int closed, zq_face* faces) {
    auto* shell = new zq_shell;
    shell->closed = closed;
    shell->first = faces;
    zq_for_ring(faces, [&](zq_face* face) { face->shell = shell; });
    return shell;
}

zq_face* zq_bld_face(zq_face* next, zq_face* prev, zq_shell* shell, const zq_surface* surface, int flipNormal,
                     int type, zq_boundary* outer) {
    auto* face = new zq_face;
    link(face, next, prev, shell ? &shell->first : nullptr);
    face->shell = shell;
    face->surface = zq_srf_share(surface);
    face->flipNormal = flipNormal;
    face->type = type;
    face->outer = outer;
    // The whole ring of boundaries changes over to this face, not just the one handed in.
    zq_for_ring(outer, [&](zq_boundary* boundary) { boundary->face = face; });
    return face;
}

zq_boundary* zq_bld_bnd(zq_boundary* next, zq_boundary* prev, zq_face* face, int type, zq_tedge* first) {
    auto* boundary = new zq_boundary;
    link(boundary, next, prev, face ? &face->outer : nullptr);
    boundary->face = face;
    boundary->type = type;
    boundary->first = first;
    zq_for_ring(first, [&](zq_tedge* edge) { edge->boundary = boundary; });
    return boundary;
}

zq_tedge* zq_bld_te(zq_tedge* next, zq_tedge* prev, zq_boundary* boundary, zq_curve* edge, double tol3d,
                    int reversed, int continuity, int monotone, zq_curve* pedge, double tol2d,
                    zq_tedge* twin) {
    auto* built = new zq_tedge;
    link(built, next, prev, boundary ? &boundary->first : nullptr);
    built->boundary = boundary;
    built->edge = edge, built->tol3d = tol3d, built->reversed = reversed;
    built->continuity = continuity, built->monotone = monotone;
    built->pedge = pedge, built->tol2d = tol2d;
    zq_crv_dim_down(pedge);  // curves in the plane and in space don't meet
    built->twin = twin;
    return built;
}

zq_face* zq_face_srf(const zq_surface* surface) {
    return surface ? zq_bld_face(nullptr, nullptr, nullptr, surface, 0, 0) : nullptr;
}

zq_boundary* zq_bld_srf_bnd(const zq_surface* surface, int twins) {
    double d[4];
    if (zq_domain(surface, d) != 0 || !(d[0] < d[2]) || !(d[1] < d[3])) return nullptr;
    // Counter-clockwise from the lowest corner, so the sides are numbered as zq_te_on_srf_e
    // answers them: least v, greatest u, greatest v, least u.
    const double corners[4][2] = {{d[0], d[1]}, {d[2], d[1]}, {d[2], d[3]}, {d[0], d[3]}};
    zq_boundary* boundary = zq_bld_bnd(nullptr, nullptr, nullptr, 0);
    zq_tedge* sides[4];
    // A straight side turns back in neither direction, hence 3 for monotone, both of the bits that
    // zq_set_bnd_mono gives.
    for (int i = 0; i < 4; ++i)
        sides[i] = zq_bld_te(nullptr, nullptr, boundary, nullptr, 0, 0, 0, 3,
                             zq_crv_line_2pt(corners[i], corners[(i + 1) % 4], 2), 0);
    const auto join = [&](int a, int b, ZqForm form) {
        if (twins && (form == ZQ_FORM_CLOSED || form == ZQ_FORM_PERIODIC)) sides[a]->twin = sides[b];
    };
    // A surface closed in v meets itself along the sides of least and greatest v, which are 0 and
    // 2. Closed in u, it is 1 and 3.
    join(0, 2, surface->v.form);
    join(1, 3, surface->u.form);
    return boundary;
}

zq_face* zq_face_crv_uv_arr_t(const zq_surface* surface, int count, zq_curve** curves, double tolerance,
                              int* error) {
    const auto fail = [&] {
        if (error) *error = -1;
        return nullptr;
    };
    if (!surface || count < 1 || !curves) return fail();
    // Nothing is reversed or built until every curve has passed the checks.
    std::vector<double> areas(count);
    for (int i = 0; i < count; ++i) {
        double from[5], to[5];
        if (!curves[i] || zq_set_pt_soe_crv(curves[i], 0, from) != 0 ||
            zq_set_pt_soe_crv(curves[i], 1, to) != 0)
            return fail();
        // Each curve becomes a boundary with a single edge, so it has to close by itself. An end
        // that is NaN is refused too.
        if (!(std::hypot(to[0] - from[0], to[1] - from[1]) <= std::max(tolerance, ZQ_tol_knot)))
            return fail();
        addArea(curves[i], from, areas[i]);
        if (areas[i] == 0 || !std::isfinite(areas[i])) return fail();
    }
    const auto larger = [&](double a, double b) { return std::abs(a) < std::abs(b); };
    const auto outer = std::max_element(areas.begin(), areas.end(), larger) - areas.begin();

    zq_face* face = zq_face_srf(surface);
    for (int i = 0; i < count; ++i) {
        // The outer curve has to run counter-clockwise and the others clockwise. Of the areas 1,
        // -9 and -2 the second is the outer one: the first two are reversed and the third stays.
        if ((areas[i] > 0) != (i == outer)) zq_crv_dir_rev(curves[i]);
        zq_boundary* boundary = zq_bld_bnd(nullptr, nullptr, face, 0);
        zq_bld_te(nullptr, nullptr, boundary, nullptr, 0, 0, 0, 0, curves[i], tolerance);
        // The first boundary built became the entry of the ring, whichever it was, so the entry
        // moves on to the outer one.
        if (i == outer) face->outer = boundary;
    }
    // Success is 1 here, not 0.
    if (error) *error = 1;
    return face;
}

zq_shell* zq_sh_face(zq_face* face) {
    return face ? zq_bld_sh(0, face) : nullptr;
}

zq_shell* zq_sh_srf(const zq_surface* surface) {
    return zq_sh_face(zq_face_srf(surface));
}

void zq_db_face_l(zq_face** faces) {
    if (!faces) return;
    zq_empty_ring(*faces, [](zq_face* face) { delete face; });
}

zq_curve* zq_edge_of_te(const zq_tedge* edge) {
    if (!edge) return nullptr;
    return edge->edge || !edge->twin ? edge->edge : edge->twin->edge;
}

bool zq_te_runs_back(const zq_tedge* edge) {
    if (!edge) return false;
    // Twins run against each other, so the twin's flag is turned round when its curve is the one
    // in use. The choice has to match that of zq_edge_of_te, or the sense would belong to another
    // curve.
    return edge->edge || !edge->twin || !edge->twin->edge ? edge->reversed : !edge->twin->reversed;
}

zq_curve* zq_pedge_of_te(const zq_tedge* edge) {
    return edge ? edge->pedge : nullptr;
}

int zq_get_bnd_dir(const zq_boundary* boundary) {
    const double area = areaOf(boundary);
    // Gives 1 for counter-clockwise, -1 for clockwise and 0 where there is no area.
    return (area > 0) - (area < 0);
}

int zq_bnd_rev_dir(zq_boundary* boundary) {
    if (!boundary || !boundary->first) return -1;
    zq_tedge* edge = boundary->first;
    do {
        zq_crv_dir_rev(edge->pedge);
        // The curve in space stays as it is, so only its sense relative to the edge changes.
        edge->reversed = !edge->reversed;
        std::swap(edge->next, edge->prev);
        // After the swap prev holds the old next, so this goes on in the old order.
        edge = edge->prev;
    } while (edge && edge != boundary->first);
    return 0;
}

zq_curve* zq_crv_bnd_uv(const zq_boundary* boundary) {
    if (!boundary || !boundary->first) return nullptr;
    zq_curve* all = zq_bld_crv(2);
    zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
        // Edges without a plane curve are left out; if nothing remains, the answer is null.
        if (edge->pedge && edge->pedge->first) zq_crv_app_bs(all, zq_bs_crv(edge->pedge));
    });
    if (!all->first) zq_delete(&all);
    return all;
}

int zq_set_bnd_mono(zq_boundary* boundary, int* error) {
    const int status = boundary && boundary->first ? 0 : -1;
    if (error) *error = status;
    if (status) return status;
    zq_for_ring(boundary->first, [](zq_tedge* edge) {
        if (!edge->pedge) return;
        // Both start as possible, and a step the other way by more than the tolerance rules one
        // out. A coordinate turns back when neither is left.
        bool up[2] = {true, true}, down[2] = {true, true};
        // Comparisons with NaN are false, so the first point rules out nothing. From then on the
        // last point carries over between pieces, and a turn where two of them meet is noticed.
        double last[2] = {NAN, NAN};
        const auto turnsBack = [&](int c) { return !up[c] && !down[c]; };
        zq_for_ring(edge->pedge->first, [&](const zq_spline* piece) {
            const int steps = piece->degree == 1 ? piece->spans : 16 * piece->spans;
            for (int i = 0; i <= steps && !(turnsBack(0) && turnsBack(1)); ++i) {
                double p[5];
                // A piece of degree 1 can only turn at its knots, and for that degree its domain
                // begins at knot 0.
                const double t = piece->degree == 1
                                     ? piece->knots[i]
                                     : piece->start() + (piece->end() - piece->start()) * i / steps;
                if (zq_eval_bs_0(t, piece, p) != 0) continue;
                for (const int c : {0, 1}) {
                    up[c] = up[c] && !(p[c] < last[c] - ZQ_tol_knot);
                    down[c] = down[c] && !(p[c] > last[c] + ZQ_tol_knot);
                    last[c] = p[c];
                }
            }
        });
        // Bit 1 stands for u and bit 2 for v: an edge that turns back in u alone gets 2.
        edge->monotone = (turnsBack(0) ? 0 : 1) | (turnsBack(1) ? 0 : 2);
    });
    return 0;
}

int zq_te_on_srf_e(const zq_tedge* edge) {
    double d[4];
    if (!edge || !edge->pedge || !edge->boundary || !edge->boundary->face) return -1;
    if (zq_domain(edge->boundary->face->surface, d) != 0) return -1;
    const zq_mmbox* box = zq_box(edge->pedge);
    if (!box) return -1;
    const auto on = [&](int c, double value) {
        // Both extremes have to lie on the side, so an edge that only ends there doesn't count.
        return std::abs(box->min[c] - value) <= ZQ_tol_knot && std::abs(box->max[c] - value) <= ZQ_tol_knot;
    };
    if (on(1, d[1])) return 0;
    if (on(0, d[2])) return 1;
    if (on(1, d[3])) return 2;
    return on(0, d[0]) ? 3 : -1;
}

int zq_q_bnd_nat(const zq_boundary* boundary) {
    double d[4];
    if (!boundary || !boundary->face || zq_domain(boundary->face->surface, d) != 0) return 0;
    bool allOnSides = boundary->first != nullptr;
    zq_for_ring(boundary->first,
                [&](const zq_tedge* edge) { allOnSides = allOnSides && zq_te_on_srf_e(edge) >= 0; });
    const double whole = (d[2] - d[0]) * (d[3] - d[1]);
    constexpr double kMissing = 1e-6;  // a boundary that leaves out part of a side misses more
    // Lying on the sides isn't enough, as edges might run there and back or leave a part out. The
    // area has to match the domain as well, whichever way the boundary runs.
    return allOnSides && std::abs(std::abs(areaOf(boundary)) - whole) <= kMissing * whole;
}

zq_boundary* zq_outermost(const zq_face* face) {
    // A lone boundary is the outermost without being measured.
    if (!face || !face->outer || face->outer->next == face->outer) return face ? face->outer : nullptr;
    const auto boxOf = [](const zq_boundary* boundary) {
        const zq_mmbox* box = boundary->first ? zq_box(boundary) : nullptr;
        return box ? (box->max[0] - box->min[0]) * (box->max[1] - box->min[1]) : 0;
    };
    double widest = 0, largest = -1;
    zq_for_ring(face->outer,
                [&](const zq_boundary* boundary) { widest = std::max(widest, boxOf(boundary)); });
    // Control points reach farther than curves do, but never that far.
    constexpr double kSurelyHole = 0.1;
    zq_boundary* outer = nullptr;
    zq_for_ring(face->outer, [&](zq_boundary* boundary) {
        // Spares sampling the area of small ones: with boxes of 100, 40 and 5, the last is below
        // 10 and drops out.
        if (boxOf(boundary) < kSurelyHole * widest) return;
        // Since largest starts at -1, even a boundary with area 0 can be chosen.
        if (const double area = std::abs(areaOf(boundary)); area > largest) largest = area, outer = boundary;
    });
    return outer;
}

int zq_sh_set_outer(zq_shell* shell) {
    if (!shell || !shell->first) return -1;
    // This only changes where the ring is entered; the boundaries stay linked in the same order.
    zq_for_ring(shell->first, [](zq_face* face) { face->outer = zq_outermost(face); });
    return 0;
}
