/*
 * Gathers splines, curves, surfaces or faces into lines and sheets, and cuts these into the spans
 * that searches work on. Trimmed faces also add their edges as lines, drawn as cubics that the
 * shape owns. Sheets point to their regions, edge lines to their sheets and spans to both kinds,
 * so lines, sheets and regions must stay where they are while any of these are in use.
 */
#include "nurbs/distances/measured.h"

#include <algorithm>

#include "nurbs/faces/drawn_edge.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"

namespace nurbs {
namespace {

/// Edges are looked for on cubics that stay this close to them. What is found there is then read from the edge itself.
constexpr double kDrawn = 2e-7;

}  // namespace

Measured::Measured(const zq_spline* spline) {
    add(spline);
}

Measured::Measured(const zq_curve* curve) {
    if (curve && curve->first) zq_for_ring(curve->first, [&](const zq_spline* piece) { add(piece); });
}

Measured::Measured(const zq_surface* surface) {
    if (isMeetable(surface)) m_sheets.push_back({surface, SurfaceView(*surface)});
}

Measured::Measured(const zq_face* faces) {
    if (!faces) return;
    zq_for_ring(faces, [&](const zq_face* face) {
        if (!isMeetable(face->surface)) return;
        m_sheets.push_back({face->surface, SurfaceView(*face->surface)});
        Region region(face);
        // A face without a region keeps its sheet but adds no edges.
        if (region.empty()) return;
        m_regions.push_back(std::move(region));
        m_sheets.back().region = &m_regions.back();
        zq_for_face_edges(face, [&](const zq_tedge* edge) { addEdge(*edge, m_sheets.back()); });
    });
}

void Measured::add(const zq_spline* spline) {
    const CurveView view(spline);
    // Only curves in three dimensions are taken, and others are passed over silently.
    if (!view.isEmpty() && view.dim() == 3) m_lines.push_back({spline, view.pieces[0]});
}

void Measured::addEdge(const zq_tedge& edge, const Sheet& sheet) {
    const DrawnEdge drawn(edge, kDrawn);
    if (drawn.pieces().empty()) return;
    ZqOwned<zq_spline> spline = splineOf(drawn);
    if (!spline) return;
    // The line refers to the drawn spline without owning it. The owner is stored right after, and
    // must live as long as the line.
    m_lines.push_back({spline.get(), SplineView(*spline), &sheet, TrimCurve(&edge)});
    m_drawn.push_back(std::move(spline));
}

// Measures the box around the control points, which can be larger than the shape itself. An empty
// shape has size 0.
double Measured::size() const {
    qxLinear::Range3d box;
    for (const MeasuredSpan& span : spansOf(*this)) box.include(span.box());
    return box.isEmpty() ? 0 : (box.max() - box.min()).length();
}

// ---- Spans

namespace {

/// One direction of a span.
struct Run {
    double from, to, smoothFrom, smoothTo;
    bool endsSmoothly[2];
};

/// Walks seldom lead farther than some spans, and other ones start there.
constexpr int kReach = 6;

std::optional<Run> runOf(const double* knots, int degree, int spans, int number) {
    // The first span starts at knot degree - 1. For a cubic with knots 0 0 0 1 2 3 3 3 and 3
    // spans, number 1 lies between knots 3 and 4, from 1 to 2. Its smooth stretch goes from 0 to
    // 3.
    const int first = degree - 1, last = degree - 1 + spans, at = first + number;
    if (!(knots[at] < knots[at + 1])) return std::nullopt;
    // Knots that lie together as often as the degree says let the shape break there.
    const auto follow = [&](int i, int step, bool& smoothly) {
        const int end = step < 0 ? first : last;
        for (int k = 0; k < kReach; ++k) {
            int many = 1;
            int next = i;
            while (next != end && knots[next + step] == knots[i]) next += step, ++many;
            // In a cubic a knot may lie double and still be passed, but a triple one stops the
            // walk, as does the end of the curve.
            const bool isSmooth = next != end && many < degree;
            if (k == 0) smoothly = isSmooth;
            if (!isSmooth) break;
            i = next + step;
        }
        return knots[i];
    };
    Run run{knots[at], knots[at + 1], 0, 0, {}};
    run.smoothFrom = follow(at, -1, run.endsSmoothly[0]);
    run.smoothTo = follow(at + 1, 1, run.endsSmoothly[1]);
    return run;
}

void set(MeasuredSpan& span, int direction, int number, const Run& run) {
    span.number[direction] = number;
    span.window.from[direction] = run.from, span.window.to[direction] = run.to;
    span.smooth.from[direction] = run.smoothFrom, span.smooth.to[direction] = run.smoothTo;
    std::copy_n(run.endsSmoothly, 2, span.endsSmoothly[direction]);
}

}  // namespace

// Spans of no length are left out, yet the others keep their original number, because control
// points are found by it. Lines come before sheets.
std::vector<MeasuredSpan> spansOf(const Measured& shape) {
    std::vector<MeasuredSpan> spans;
    for (const Measured::Line& line : shape.lines())
        for (int i = 0; i < line.view.spans; ++i)
            if (const auto run = runOf(line.view.knots, line.view.degree, line.view.spans, i))
                set(spans.emplace_back(MeasuredSpan{.line = &line}), 0, i, *run);
    for (const Measured::Sheet& sheet : shape.sheets()) {
        const SurfaceView& s = sheet.view;
        std::vector<std::optional<Run>> rows;
        for (int i = 0; i < s.spansU; ++i) rows.push_back(runOf(s.knotsU, s.degreeU, s.spansU, i));
        for (int j = 0; j < s.spansV; ++j) {
            const auto across = runOf(s.knotsV, s.degreeV, s.spansV, j);
            for (int i = 0; across && i < s.spansU; ++i)
                if (rows[i]) {
                    MeasuredSpan& span = spans.emplace_back(MeasuredSpan{.sheet = &sheet});
                    set(span, 0, i, *rows[i]), set(span, 1, j, *across);
                }
        }
    }
    return spans;
}

// Control points enclose the span as long as weights are positive. Stored ones are multiplied by
// their weight, so (2, 4, 6) with weight 2 stands for (1, 2, 3).
qxLinear::Range3d MeasuredSpan::box() const {
    qxLinear::Range3d box;
    const auto include = [&](const double* cv, int stride) {
        const double weight = stride > 3 ? cv[3] : 1;
        box.include(qxLinear::Point(cv[0] / weight, cv[1] / weight, cv[2] / weight));
    };
    if (line) {
        const SplineView& c = line->view;
        for (int i = 0; i <= c.degree; ++i)
            include(c.cvs + static_cast<size_t>(number[0] + i) * c.stride, c.stride);
        return box;
    }
    const SurfaceView& s = sheet->view;
    for (int j = 0; j <= s.degreeV; ++j)
        for (int i = 0; i <= s.degreeU; ++i)
            include(s.cvs + (static_cast<size_t>(number[1] + j) * (s.spansU + s.degreeU) + number[0] + i) *
                                s.stride,
                    s.stride);
    return box;
}

// From the end of the smooth stretch on, the left side is taken, so that a break there gives this
// span's values and not those of the next.
bool MeasuredSpan::at(const double* place, int order, double* out) const {
    const auto side = [&](int i) { return place[i] >= smooth.to[i] ? Side::Left : Side::Right; };
    return line ? evaluate(line->view, place[0], order, out, side(0))
                : evaluate(sheet->view, place[0], place[1], order, out, side(0), side(1));
}

}  // namespace nurbs
