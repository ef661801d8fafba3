/*
 * Answers questions about single control nodes and carries out small edits on curves and surfaces.
 * Positions among the knots come from counting links between nodes. Partners on periodic curves
 * and surfaces all come from the index arithmetic in otherPlace, and the canonical functions
 * choose the lower of the partners. The reversal functions exchange hangers pair by pair from both
 * ends. Edits that write points or knots directly finish with zq_boxdel.
 */
#include "geometry/kernel_records.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "geometry/asks.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/node.h"

using nurbs::directionOf;

namespace {

// Follows one link to its end and counts the nodes beyond the given one, which isn't counted
// itself.
template <class Node>
int nodesPassed(const Node* node, Node* Node::*link) {
    int count = 0;
    for (const Node* n = node ? node->*link : nullptr; n; n = n->*link) ++count;
    return count;
}

/// The other place of a point in one periodic direction; -1 where there is none.
int otherPlace(int point, int spans, int degree) {
    if (point < 0) return -1;
    // With 8 spans and degree 3 there are 11 points: 0 to 2 go with 8 to 10 and back again, while
    // 3 to 7 have no partner.
    if (point < degree) return point + spans;
    return point >= spans ? point - spans : -1;
}

}  // namespace

// Places

int MC_node_knot_multiplicity(const zq_cnode* node) {
    return zq_mlt_kn_bs(node);
}
int MS_snode_knot_multiplicity(const zq_snode* node, bool alongV) {
    return zq_mlt_kn_srf(node, alongV);
}

int MC_node_span_index(const zq_cnode* node, const zq_spline* spline, bool fromStart) {
    if (!node || !spline) return 0;
    // The domain begins at the node with degree - 1 others before it. For a cubic the first node
    // gives -2, the third 0 and the fourth 1. From the end the same holds along the next links.
    return 1 - spline->degree + nodesPassed(node, fromStart ? &zq_cnode::prev : &zq_cnode::next);
}
int MS_snode_span_index_u(const zq_snode* node, const zq_surface* surface, bool fromStart) {
    if (!node || !surface) return 0;
    return 1 - surface->u.degree + nodesPassed(node, fromStart ? &zq_snode::prevu : &zq_snode::nextu);
}
int MS_snode_span_index_v(const zq_snode* node, const zq_surface* surface, bool fromStart) {
    if (!node || !surface) return 0;
    return 1 - surface->v.degree + nodesPassed(node, fromStart ? &zq_snode::prevv : &zq_snode::nextv);
}

namespace {

Spline_surface* recordOf(const zq_ob* geometry, const Dag_node* node) {
    // The walk stops at the last record even if that doesn't match, so null means that the node
    // has no record at all. A caller that needs a true match must compare the geometry itself.
    Spline_surface* ss = DAG_get_spline_surface(node);
    while (ss && ss->next && ss->geometry != geometry) ss = ss->next;
    return ss;
}

}  // namespace

Spline_surface* DAG_find_ss_of_cnode(const zq_cnode* cv, const Dag_node* node) {
    return recordOf(cv ? cv->spline : nullptr, node);
}
Spline_surface* DAG_find_ss_of_snode(const zq_snode* cv, const Dag_node* node) {
    return recordOf(cv ? cv->surface : nullptr, node);
}

// Periodic ones

zq_cnode* MC_periodic_wrapped_cv(zq_cnode* node, zq_spline* spline) {
    if (!node || !spline || spline->form != ZQ_FORM_PERIODIC) return nullptr;
    // A point without a partner passes on as index -1, for which zq_cv_node is relied on to give
    // null.
    return zq_cv_node(spline, otherPlace(zq_cv_index(node), spline->spans, spline->degree));
}

zq_cnode* MC_periodic_mirror_node(zq_cnode* node, zq_spline* spline) {
    // Nodes with a control point go by their index. A null node takes this way as well and comes
    // back as null.
    if (!node || node->Pw) return MC_periodic_wrapped_cv(node, spline);
    if (!spline || spline->form != ZQ_FORM_PERIODIC || spline->spans < 1) return nullptr;
    // A knot before the domain: as many nodes before the one that ends it.
    const int before = -MC_node_span_index(node, spline, true);
    // With 8 spans, a node 2 before the start goes with point 6. Nodes at the start or behind it
    // have no partner here.
    return before > 0 ? zq_cv_node(spline, spline->spans - before) : nullptr;
}

MS_WrappedCVs MS_periodic_wrapped_cvs(zq_snode* node, zq_surface* surface) {
    int i, j;
    if (zq_ij_snd(surface, node, &i, &j) != 0) return {};
    // Each direction is judged by its own form, so a surface may be periodic along one and open
    // along the other.
    const auto other = [&](const zq_surface::Direction& d, int place) {
        return d.form == ZQ_FORM_PERIODIC ? otherPlace(place, d.spans, d.degree) : -1;
    };
    // The partner across both needs two valid indices. If only u is periodic, otherJ is -1, and
    // both v and the diagonal one stay null.
    const int otherI = other(surface->u, i), otherJ = other(surface->v, j);
    return {zq_cv_node(surface, otherI, j), zq_cv_node(surface, i, otherJ),
            zq_cv_node(surface, otherI, otherJ)};
}

zq_snode* MS_periodic_mirror_node(zq_snode* node, zq_surface* surface, int direction) {
    const MS_WrappedCVs others = MS_periodic_wrapped_cvs(node, surface);
    return direction == 0 ? others.u : others.v;
}

zq_cnode* MC_periodic_canonical_cv(zq_cnode* cv, const Dag_node* node) {
    if (!cv || !cv->spline) return cv;
    zq_spline* spline = cv->spline;
    if (spline->form != ZQ_FORM_PERIODIC) {
        // Only the last node of the list, the one without a successor, is taken for the first
        // point.
        const bool closesFace = DAG_get_type(node) == DAG_FACE && !cv->next;
        return closesFace ? zq_first_cv_node(spline) : cv;
    }
    zq_cnode* other = MC_periodic_wrapped_cv(cv, spline);
    // The partner wins only if it comes earlier, so both nodes of a pair give the same answer.
    return other && zq_cv_index(other) < zq_cv_index(cv) ? other : cv;
}

zq_snode* MS_periodic_canonical_cv(zq_snode* cv, const Dag_node*) {
    int i, j, otherI = 0, otherJ = 0;
    if (!cv || zq_ij_snd(cv->surface, cv, &i, &j) != 0) return cv;
    const MS_WrappedCVs others = MS_periodic_wrapped_cvs(cv, cv->surface);
    // A partner counts only where its index is lower. With 4 spans and degree 3 in both
    // directions, (5, 4) has lower ones along both and becomes (1, 0), while (5, 0) moves along u
    // alone.
    const bool u = others.u && zq_ij_snd(cv->surface, others.u, &otherI, nullptr) == 0 && otherI < i;
    const bool v = others.v && zq_ij_snd(cv->surface, others.v, nullptr, &otherJ) == 0 && otherJ < j;
    if (u && v) return others.both;
    return u ? others.u : v ? others.v : cv;
}

// Hangers

namespace {

/// Exchanges what hangs on two nodes; the description of the whole stays with `first`.
template <class Node>
void exchange(Node* a, Node* b, int kind, const Node* first) {
    if (!a->hangers && !b->hangers) return;
    geometryAsks.exchangeItems(kind, a, b);
    // The description is first put on the other node, so that the swap of the whole lists brings
    // it back to the first one. The order matters: moved after the swap, it would end up on the
    // far node.
    if (a == first)
        if (Hanger* description = MO_find_hanger(a->hangers, HL_ATTRIBUTES)) {
            a->hangers = MO_unlink_hanger(a->hangers, description);
            b->hangers = MO_hanger_insert_sorted(b->hangers, description);
        }
    std::swap(a->hangers, b->hangers);
}

}  // namespace

bool MC_reverse_swap_cv_hangers(zq_spline* spline) {
    if (!spline || spline->spans < 1) return false;
    if (!spline->nodes) return true;  // nothing can hang anywhere
    const int last = spline->cvCount() - 1;
    // Going only halfway keeps pairs from being exchanged twice. Of 5 points, 0 changes with 4 and
    // 1 with 3, while 2 stays.
    for (int i = 0; i < spline->cvCount() / 2; ++i)
        exchange(zq_cv_node(spline, i), zq_cv_node(spline, last - i), ITEM_CURVE_CV,
                 zq_first_cv_node(spline));
    return true;
}

bool MS_reverse_swap_cv_hangers(int direction, zq_surface* surface) {
    if (!surface || direction < 0 || direction > 1 || surface->u.spans < 1 || surface->v.spans < 1)
        return false;
    if (!surface->nodes) return true;
    // Lines are counted across the reversed direction and points along it. Each line is then
    // reversed on its own, as a curve would be.
    const int lines = directionOf(*surface, !direction).cvCount(),
              points = directionOf(*surface, direction).cvCount();
    const auto at = [&](int line, int i) {
        return direction ? zq_cv_node(surface, line, i) : zq_cv_node(surface, i, line);
    };
    for (int line = 0; line < lines; ++line)
        for (int i = 0; i < points / 2; ++i)
            exchange(at(line, i), at(line, points - 1 - i), ITEM_SURFACE_CV, zq_corner_node(surface));
    return true;
}

// Edits

void MC_set_first_cv(zq_spline* spline, const double* position, double weight) {
    if (!spline || !position || spline->cvs.empty()) return;
    // The position must hold as many numbers as the spline has dimensions. It is copied as given,
    // not multiplied by the weight, which is used only for rational splines.
    std::copy_n(position, spline->dim, spline->cv(0));
    if (spline->rational) spline->cv(0)[spline->dim] = weight;
    zq_boxdel(spline);
}

void MC_set_start_knots(zq_spline* spline, double start, double step) {
    if (!spline || spline->knots.empty()) return;
    // Runs backwards from knot degree - 1, where the domain starts. For degree 3, start 0.5 and
    // step 0.3 the knots become 0, 0.2 and 0.5, the first being held at 0.
    for (int i = 0; i < spline->degree; ++i)
        spline->knots[spline->degree - 1 - i] = std::max(0.0, start - i * step);
    zq_boxdel(spline);
}

void MO_shift_curves_into_period(std::span<zq_curve* const> curves, int coordinate, double origin,
                                 double period) {
    // Written as a negation so that a period that is not a number is refused too.
    if (!(period > 0) || coordinate < 0 || coordinate > 2) return;
    for (zq_curve* curve : curves) {
        double middle[5];
        if (!curve || !curve->first || curve->first->knots.empty() || coordinate >= curve->first->dim)
            continue;
        // The middle of the first spline decides for the whole curve, which moves as one and so
        // keeps its pieces together.
        if (zq_eval_bs_0((curve->first->start() + curve->first->end()) / 2, curve->first, middle) != 0)
            continue;
        // Rounding down also brings values below the origin up. For origin 0 and period 360, a
        // middle of 370 gives 1 and moves to 10, and one of -10 gives -1 and moves to 350.
        const double periods = std::floor((middle[coordinate] - origin) / period);
        if (periods == 0) continue;
        double shift[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
        // The translation stands in the last row of the matrix, as for points written as rows.
        shift[3][coordinate] = -periods * period;
        MO_transform_zq_curve(shift, curve);
    }
}
