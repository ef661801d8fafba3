/*
 * Finds the foot of a point, the nearest place on a shape made of curves and trimmed surfaces.
 * Free curves are searched first, then sheets, and the smallest distance so far limits each later
 * search. Only the winner is measured in full, which tells how far the point lies past an end or
 * edge. `DeviationCounts` uses this, and the way back to the own shape, to decide whether a place
 * counts.
 */
#include "nurbs/distances/feet.h"

#include <algorithm>

#include "nurbs/records.h"

namespace nurbs {

// The best candidate so far. After a hit either `line` or `sheet` is set and the other is null;
// with a line only `at[0]` matters.
struct Ground::Found {
    double distance = HUGE_VAL;
    const Line* line = nullptr;    ///< also an edge of the sheet
    const Sheet* sheet = nullptr;  ///< where it is inside one
    double at[2] = {};
};

Ground::Ground(const Measured& shape) {
    for (const Measured::Line& line : shape.lines()) {
        const zq_spline& s = *line.record;
        double from[3] = {}, to[3] = {};
        evaluate(line.view, s.start(), 0, from), evaluate(line.view, s.end(), 0, to, Side::Left);
        // The gap allowed in a closed curve grows with the distance from the origin, as rounding
        // does: about 1e-6 at 1000.
        const double open = length(vectorOf(to) - vectorOf(from));
        m_lines.push_back({&line, CurveSearch(line.record), open <= 1e-9 * (1 + length(vectorOf(from)))});
    }
    // Sheets keep pointers into `m_lines`, so it must be complete before this loop and mustn't
    // grow later.
    for (const Measured::Sheet& sheet : shape.sheets()) {
        Sheet& added = m_sheets.emplace_back(&sheet, SurfaceSearch(sheet.record));
        for (const Line& line : m_lines)
            if (line.line->sheet == &sheet) added.edges.push_back(&line);
    }
    qx::Box all;
    for (const MeasuredSpan& span : spansOf(shape)) all.include(m_boxes.emplace_back(span.box()));
    m_spans = qx::BoxTree(m_boxes);
    m_size = all.isEmpty() ? 0 : (all.max() - all.min()).length();
}

bool Ground::hasMoreSpansThan(int many, const Vector3& min, const Vector3& max) const {
    const auto reaches = [&](const qx::Box& box) {
        for (int c = 0; c < 3; ++c)
            if (box.min()[c] > max[c] || box.max()[c] < min[c]) return false;
        return true;
    };
    // `many` counts down and the search stops at the first span too many: with 2, the third one
    // makes it negative. Boxes that only touch count too.
    return m_spans.find(reaches, [&](int32_t i) { return reaches(m_boxes[i]) && --many < 0; });
}

void Ground::lookOn(const Sheet& sheet, const Vector3& point, Found& found) const {
    constexpr double kOnEdge = 1e-9;
    const auto isInside = [&](double u, double v) { return sheet.sheet->contains(u, v, kOnEdge); };
    SurfacePoint place;
    // A trimmed face is never nearer than its whole surface, so if that doesn't beat the distance
    // found so far, edges and interior need no look.
    if (!sheet.search.closest(point.data(), place, found.distance)) return;
    const auto take = [&] { found = {place.distance, nullptr, &sheet, {place.u, place.v}}; };
    if (isInside(place.u, place.v)) return take();
    // The surface comes nearest where the face isn't: its edges, or another of the surface's hills and hollows.
    for (const Line* edge : sheet.edges) {
        CurvePoint there;
        if (edge->search.closest(point.data(), there, found.distance))
            found = {there.distance, edge, nullptr, {there.t, 0}};
    }
    const SurfaceSearch::Accept accept = isInside;
    // The edges may have lowered the limit, so an inner place wins only against them too.
    if (sheet.search.closest(point.data(), place, found.distance, nullptr, &accept)) take();
}

void Ground::measure(const Found& found, const Vector3& point, Foot& foot) const {
    double uv[2] = {found.at[0], found.at[1]}, values[9] = {};
    const Measured::Sheet* sheet = found.sheet ? found.sheet->sheet : found.line->line->sheet;
    bool isOnEdge = false;
    Vector3 along = {};  // a tangent of the curve, or the surface's normal
    if (!sheet) {
        const SplineView& s = found.line->line->view;
        const double from = s.knots[s.degree - 1], to = s.knots[s.degree - 1 + s.spans];
        // No span follows the last knot, so the tangent there is taken from the left.
        evaluate(s, uv[0], 1, values, uv[0] >= to ? Side::Left : Side::Right);
        isOnEdge = !found.line->isClosed && (uv[0] <= from || uv[0] >= to);
        along = unit(vectorOf(values + 3));
    } else {
        double place[3];
        if (found.line) found.line->line->edge.at(found.at[0], uv, place);
        const zq_surface& s = *sheet->record;
        evaluate(sheet->view, uv[0], uv[1], 1, values, uv[0] >= s.u.end() ? Side::Left : Side::Right,
                 uv[1] >= s.v.end() ? Side::Left : Side::Right);
        const Vector3 alongU = vectorOf(values + 3), alongV = vectorOf(values + 6);
        along = unit(cross(alongU, alongV));
        // A pole is no edge, and neither is a seam.
        const auto isBorder = [&](const zq_surface::Direction& d, double t, const Vector3& border) {
            return d.form != ZQ_FORM_CLOSED && d.form != ZQ_FORM_PERIODIC &&
                   (t <= d.start() || t >= d.end()) && length(border) > 1e-9 * m_size;
        };
        isOnEdge = found.line || isBorder(s.u, uv[0], alongV) || isBorder(s.v, uv[1], alongU);
    }
    foot.place = vectorOf(values);
    std::copy_n(uv, 2, foot.at);
    if (found.sheet)
        foot.sheet = static_cast<int>(
            std::ranges::find_if(m_sheets, [&](const Sheet& s) { return &s == found.sheet; }) -
            m_sheets.begin());
    const Vector3 way = point - foot.place;
    foot.distance = foot.height = length(way);
    if (!isOnEdge || along == Vector3{}) return;
    // Splits the way by `along`. For a point 3 past a curve's end and 4 beside its tangent, the
    // distance is 5, `beyond` 3 and `height` 4. On a surface the roles swap, as `along` is the
    // normal there. The limits keep rounding from putting a negative number under the root.
    const double share = std::min(std::abs(dot(way, along)), foot.distance);
    const double rest = std::sqrt(std::max(0.0, foot.distance * foot.distance - share * share));
    const double aside = sheet ? rest : share;
    foot.height = sheet ? share : rest;
    constexpr double kRounding = 1e-7;
    if (aside > kRounding * (foot.distance + m_size)) foot.beyond = aside;
}

// Walks from a known foot to that of another point, on the same sheet only; other sheets and edges
// aren't tried. `start` needs a valid sheet index and must be a different object from `foot`,
// which is cleared before `start.sheet` is read. When false is returned, `foot` is unchanged.
bool Ground::footFrom(const Foot& start, const Vector3& point, Foot& foot) const {
    const Measured::Sheet& sheet = *m_sheets[start.sheet].sheet;
    const zq_surface& s = *sheet.record;
    const Window all = {{s.u.start(), s.v.start()}, {s.u.end(), s.v.end()}};
    const SurfacePoint found =
        walkDown(sheet.view, point.data(), all, start.at[0], start.at[1], 1e-10 * m_size);
    if (!sheet.contains(found.u, found.v, 0)) return false;
    double place[3];
    if (!evaluate(sheet.view, found.u, found.v, 0, place)) return false;
    foot = {};
    foot.place = vectorOf(place);
    foot.distance = foot.height = length(point - foot.place);
    foot.at[0] = found.u, foot.at[1] = found.v, foot.sheet = start.sheet;
    return true;
}

Foot Ground::footOf(const Vector3& point) const {
    Found found;
    for (const Line& line : m_lines) {
        if (line.line->sheet) continue;
        CurvePoint there;
        if (line.search.closest(point.data(), there, found.distance))
            found = {there.distance, &line, nullptr, {there.t, 0}};
    }
    for (const Sheet& sheet : m_sheets) lookOn(sheet, point, found);
    Foot foot;
    if (found.line || found.sheet) measure(found, point, foot);
    return foot;
}

bool DeviationCounts::operator()(const Vector3& place, const Foot& foot) const {
    if (!std::isfinite(foot.distance) || (!m_rules.withBeyond && foot.beyond > m_lean * foot.distance))
        return false;
    constexpr double kMuchNearer = 6;  // by squares
    if (!m_own || foot.distance <= 0) return true;
    // Goes back from the foot to the own shape. At distance 10 a way back of 5 counts, as 6 * 25 =
    // 150 reaches 100; one of 4 gives 96 and doesn't, because another own part is much nearer to
    // the foot.
    const double back = m_own->footOf(foot.place).distance;
    return kMuchNearer * back * back >= foot.distance * foot.distance;
}

}  // namespace nurbs
