/*
 * Builds a tree of boxed parts over the spans of a shape, refines it on demand, and tells which
 * pairs of parts a search can skip. The constructor turns the cells of a box tree into parts and
 * hangs whole spans below its leaves; `divide` halves those later. Parts name their children by
 * number and their spans, arcs and patches by pointer, so what they point to has to stay in place.
 */
#include "nurbs/distances/parts.h"

#include <algorithm>
#include <numbers>

#include "base/box_tree.h"

namespace nurbs {

PartTree::PartTree(const Measured& shape) : m_spans(spansOf(shape)) {
    const qx::BoxTree tree(
        m_spans.size(), [&](int32_t i) { return m_spans[i].box(); }, 1);
    const std::vector<qx::BoxTree::Cell>& cells = tree.cells();
    for (const qx::BoxTree::Cell& cell : cells) {
        Part& part = m_parts.emplace_back();
        part.min = vectorOf(cell.box.min().data()), part.max = vectorOf(cell.box.max().data());
        part.first = cell.first, part.count = cell.count;
    }
    // Cells have become parts under their own numbers, so `first` of an inner one still fits. That
    // of a leaf counts in the tree's order of spans and is replaced by the number of the first
    // part appended for it.
    for (size_t i = 0; i < cells.size(); ++i) {
        if (!cells[i].isLeaf) continue;
        m_parts[i].first = static_cast<int>(m_parts.size());
        for (int k = 0; k < cells[i].count; ++k) add(m_spans[tree.order()[cells[i].first + k]]);
    }
}

void PartTree::add(const MeasuredSpan& span) {
    const Window& w = span.window;
    if (span.line)
        add(span, m_arcs.emplace_back(span.line->view, span.number[0], w.from[0], w.to[0]));
    else
        add(span, m_patches.emplace_back(span.sheet->view, span.number[0], span.number[1], w));
}

void PartTree::add(const MeasuredSpan& span, const Arc& arc) {
    Part& part = m_parts.emplace_back();
    part.span = &span, part.arc = &arc;
    part.min = arc.min, part.max = arc.max;
    part.points = &arc.points, part.directions = arc.directions;
    part.place[0] = 0.5 * (arc.from + arc.to), part.place[1] = 0;
    double values[6] = {};
    span.at(part.place, 1, values);
    part.middle = vectorOf(values), part.direction = unit(vectorOf(values + 3));
    // Ends made by halving are no edges: the arc has to reach an end of the span's window, and one
    // that isn't smooth.
    part.hasEdge = (arc.from <= span.window.from[0] && !span.endsSmoothly[0][0]) ||
                   (arc.to >= span.window.to[0] && !span.endsSmoothly[0][1]);
}

void PartTree::add(const MeasuredSpan& span, const Patch& patch) {
    Part& part = m_parts.emplace_back();
    part.span = &span, part.patch = &patch;
    part.min = patch.min, part.max = patch.max;
    part.points = &patch.points, part.directions = patch.normals;
    for (int i = 0; i < 2; ++i) {
        part.place[i] = 0.5 * (patch.window.from[i] + patch.window.to[i]);
        part.hasEdge = part.hasEdge ||
                       (patch.window.from[i] <= span.window.from[i] && !span.endsSmoothly[i][0]) ||
                       (patch.window.to[i] >= span.window.to[i] && !span.endsSmoothly[i][1]);
    }
    double values[9] = {};
    span.at(part.place, 1, values);
    part.middle = vectorOf(values);
    part.direction = unit(cross(vectorOf(values + 3), vectorOf(values + 6)));
}

bool PartTree::divide(int number) {
    // This reference is used while parts are added below. A deque keeps it valid when growing at
    // its end; a vector wouldn't.
    Part& part = m_parts[number];
    if (part.count > 0) return true;
    if (part.arc ? !part.arc->canHalve() : !part.patch->canHalve()) return false;
    // Taken before the halves are added: with 10 parts so far, they become 10 and 11.
    part.first = static_cast<int>(m_parts.size()), part.count = 2;
    if (part.arc)
        for (const Arc& half : part.arc->halves()) add(*part.span, m_arcs.emplace_back(half));
    else
        for (const Patch& half : part.patch->halves()) add(*part.span, half);
    return true;
}

bool PartTree::isOutside(int number) const {
    const Part& part = m_parts[number];
    if (!part.patch || !part.span->sheet->region) return false;
    const Window& w = part.patch->window;
    // A circle of this radius around the middle covers the window: 0.5 for one of 0.6 by 0.8.
    const double reach = 0.5 * std::hypot(w.to[0] - w.from[0], w.to[1] - w.from[1]);
    return !part.span->sheet->contains(part.place[0], part.place[1], reach);
}

double apartAtLeast(const Part& a, const Part& b, double enough) {
    double away2 = 0;
    for (int c = 0; c < 3; ++c) {
        const double away = std::max({0.0, a.min[c] - b.max[c], b.min[c] - a.max[c]});
        away2 += away * away;
    }
    double least = std::sqrt(away2);
    if (!a.span || !b.span) return least;
    // Each axis gives a lower bound of its own, so the largest one holds, and a poorly chosen axis
    // costs time but no correctness. Directions of length zero fail the test.
    const auto lookAlong = [&](const Vector3& axis) {
        if (least >= enough || !(dot(axis, axis) > 0.5)) return;
        least = std::max(least, gapAlong(axis, *a.points, *b.points));
    };
    // The way between them stands on both: along a normal, or across a tangent.
    const Vector3 way = unit(b.middle - a.middle);
    for (const Part* part : {&a, &b})
        if (part->patch) lookAlong(part->direction);
    if (a.arc && b.arc) lookAlong(unit(cross(a.direction, b.direction)));
    for (const Part* part : {&a, &b})
        if (part->arc) lookAlong(unit(way - dot(way, part->direction) * part->direction));
    lookAlong(way);
    return least;
}

bool canStandOnBoth(const Part& a, const Part& b) {
    if (!a.span || !b.span) return true;
    const Vector3 way = 0.5 * (b.min + b.max) - 0.5 * (a.min + a.max);
    // `reach` adds the radii of spheres around both boxes, so a way between them turns by at most
    // asin(reach / far). Boxes with the same middle leave here, before the division by `far`.
    const double far = length(way), reach = 0.5 * (a.size() + b.size());
    if (!(reach < 0.7 * far)) return true;
    const double open = std::asin(reach / far);  // by which ways between them may turn from this one
    for (const Part* part : {&a, &b}) {
        const double turn = open + part->directions.angle;
        if (part->hasEdge || turn > 1.5 || !(dot(part->directions.axis, part->directions.axis) > 0.5))
            continue;
        // The way has to be square to a tangent but parallel to a normal, give or take `turn`.
        // With reach / far = 0.5 and a cone of 0.1, `turn` is 0.624: an arc drops out above 0.584,
        // a patch below 0.812.
        const double along = std::abs(dot(part->directions.axis, way)) / far;
        constexpr double kRounding = 1e-12;
        if (part->arc ? along > std::sin(turn) + kRounding : along < std::cos(turn) - kRounding) return false;
    }
    return true;
}

}  // namespace nurbs
