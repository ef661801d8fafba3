/*
 * Walks from knot to knot, once by parameters and once by control nodes. stepOff serves splines
 * and surface directions alike, as both have a degree, spans and knots. The node walks take a
 * pointer to `next` or `prev`, so one function covers both ways. Nodes belong to the same knot
 * when their knot pointers are equal; the values aren't compared.
 */
#include "shapes/knots/steps.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "nurbs/curves/knots.h"

namespace {

/// Null behind the last knot of the domain.
const double* nextKnot(std::span<const double> knots, double t, KnotSide side) {
    // Strictly behind or before t, so a knot that t lies on, with all its copies, is passed over.
    if (side == KnotSide::Behind) {
        const auto behind = std::ranges::upper_bound(knots, t);
        return behind == knots.end() ? nullptr : &*behind;
    }
    const auto from = std::ranges::lower_bound(knots, t);
    return from == knots.begin() ? nullptr : &*std::prev(from);
}

template <class Row>
std::optional<double> stepOff(const Row& row, double t, KnotSide side, double share) {
    if (row.degree < 1 || row.spans < 1 || std::ssize(row.knots) < row.knotCount() || !std::isfinite(t))
        return std::nullopt;
    const std::span<const double> inside(row.knots.data() + row.degree - 1,
                                         static_cast<size_t>(row.spans) + 1);
    const double* knot = nextKnot(inside, t, side);
    // With knots 0, 1, 3 and t = 3, nothing lies behind, so 1 is taken and a share of 0.5 gives 2.
    if (!knot) knot = nextKnot(inside, t, side == KnotSide::Before ? KnotSide::Behind : KnotSide::Before);
    if (!knot) return std::nullopt;
    // At most half the way, so that the step never comes closer to the next knot than to t.
    return t + (*knot - t) * std::clamp(share, 0.0, 0.5);
}

using Way = zq_cnode* zq_cnode::*;

bool isPeriodic(const zq_cnode* node) {
    return node->spline && node->spline->form == ZQ_FORM_PERIODIC;
}
zq_cnode* otherEnd(const zq_cnode* node, Way way) {
    return way == &zq_cnode::next ? startt_node(node->spline) : endt_node(node->spline);
}

zq_cnode* anotherKnot(const zq_cnode* node, Way way) {
    zq_cnode* each = node->*way;
    while (each && each->knot == node->knot) each = each->*way;
    return each;
}
zq_cnode* nextKnotNode(zq_cnode* node, Way way) {
    if (!node) return nullptr;
    // A periodic curve's two ends are the same place, so the search starts at the other end and
    // passes over its knot too.
    return anotherKnot(!(node->*way) && isPeriodic(node) ? otherEnd(node, way) : node, way);
}

// Goes forward even when the search ran backward, so both ways answer with the same node of a
// knot.
zq_cnode* lastOfKnot(zq_cnode* node) {
    while (node->next && node->next->knot == node->knot) node = node->next;
    return node;
}

// Looks for a knot at least as multiple as the degree. The curve's end is crossed once at most,
// and coming back to the node's own knot stops the search, so it ends even on a curve without such
// a knot.
zq_cnode* nextBreakNode(zq_cnode* node, Way way, bool wrap) {
    if (!node || !node->spline) return nullptr;
    bool isBeyondEnd = false;
    for (zq_cnode* each = anotherKnot(node, way);; each = anotherKnot(each, way)) {
        if (!each) {
            if (isBeyondEnd || !wrap || !isPeriodic(node)) return nullptr;
            isBeyondEnd = true;
            // Unlike in nextKnotNode, the knot at the other end is itself looked at.
            each = otherEnd(node, way);
        }
        if (each->knot == node->knot) return nullptr;  // all round
        if (zq_mlt_kn_bs(each) >= node->spline->degree) return lastOfKnot(each);
    }
}

}  // namespace

std::optional<double> MC_step_off_knot(const zq_spline* spline, double t, KnotSide side, double share) {
    return spline ? stepOff(*spline, t, side, share) : std::nullopt;
}
std::optional<double> MC_step_off_knot(const zq_surface::Direction& direction, double t, KnotSide side,
                                       double share) {
    return stepOff(direction, t, side, share);
}

zq_cnode* MC_next_knot_node(zq_cnode* node) {
    return nextKnotNode(node, &zq_cnode::next);
}
zq_cnode* MC_prev_knot_node(zq_cnode* node) {
    return nextKnotNode(node, &zq_cnode::prev);
}
zq_cnode* MC_next_break_node(zq_cnode* node, bool wrap) {
    return nextBreakNode(node, &zq_cnode::next, wrap);
}
zq_cnode* MC_prev_break_node(zq_cnode* node, bool wrap) {
    return nextBreakNode(node, &zq_cnode::prev, wrap);
}
