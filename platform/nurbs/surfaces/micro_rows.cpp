/*
 * Finds spans in either direction that are shorter in space than a tolerance all along, and takes
 * them out or closes up their knots. A span is judged on a copy cut down to it. For removal the
 * stretches between such spans are copied out, merged and moved back to the old start. Closing
 * shifts knots alone and leaves the control points as they were.
 */
#include "nurbs/surfaces/micro_rows.h"

#include <cmath>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using nurbs::directionOf;

namespace {

double spanStart(const zq_surface::Direction& d, int span) {
    return d.knots[d.degree - 1 + span];
}

/// Control polygons are at least as long as the curves.
bool isMicroRow(const zq_surface& surface, bool v, int span, double tolerance) {
    const ZqOwned<zq_surface> row(zq_srf_copy(&surface));
    const zq_surface::Direction& d = directionOf(surface, v);
    // Cutting leaves a copy whose control points belong to this span alone, so their polygons
    // bound its length.
    if (nurbs::partIn(*row, v, spanStart(d, span), spanStart(d, span + 1)) != 0) return false;
    const auto place = [&](int along, int across, int c) {
        const double* cv = v ? row->cv(across, along) : row->cv(along, across);
        return cv[c] / row->weightOf(cv);
    };
    for (int across = 0; across < directionOf(*row, !v).cvCount(); ++across) {
        double length = 0;
        for (int along = 1; along < directionOf(*row, v).cvCount(); ++along) {
            double square = 0;
            for (int c = 0; c < row->dim; ++c)
                square += std::pow(place(along, across, c) - place(along - 1, across, c), 2);
            length += std::sqrt(square);
        }
        // One line of control points that isn't short keeps the row, since it must be narrow all
        // along.
        if (!(length < tolerance)) return false;
    }
    return true;
}

/// By their numbers. Empty when no other row would be left.
std::vector<int> microSpans(const zq_surface& surface, bool v, double tolerance) {
    const zq_surface::Direction& d = directionOf(surface, v);
    std::vector<int> found;
    int others = 0;
    for (int span = 0; span < d.spans; ++span) {
        // Empty spans at repeated knots count neither as rows to remove nor as rows that stay.
        if (!(spanStart(d, span + 1) - spanStart(d, span) > ZQ_tol_knot)) continue;
        if (isMicroRow(surface, v, span, tolerance))
            found.push_back(span);
        else
            ++others;
    }
    if (others == 0) found.clear();
    return found;
}

/// What lies between the rows, joined. False, and no change, where that can't be.
bool removeRows(zq_surface& surface, bool v, const std::vector<int>& rows) {
    const zq_surface::Direction& d = directionOf(surface, v);
    std::vector<ZqOwned<zq_surface>> parts;
    const auto addPart = [&](double from, double to) {
        if (!(to - from > ZQ_tol_knot)) return;
        parts.emplace_back(zq_srf_copy(&surface));
        nurbs::partIn(*parts.back(), v, from, to);
    };
    double from = d.start();
    for (const int row : rows) {
        addPart(from, spanStart(d, row));
        from = spanStart(d, row + 1);
    }
    addPart(from, d.end());
    const double start = d.start();
    // There is a first part, since microSpans answers nothing unless a span with some width stays.
    zq_surface* whole = parts[0].release();
    bool isJoined = true;
    for (size_t i = 1; i < parts.size(); ++i) {
        zq_surface* next = parts[i].release();
        // After a failed merge the remaining parts are only deleted, and the surface itself is
        // still untouched.
        isJoined = isJoined && (v ? zq_srf_mrg_v : zq_srf_mrg_u)(whole, &next) == 0;
        zq_delete(&next);
    }
    (v ? zq_srf_re_par_v : zq_srf_re_par_u)(start, whole);
    if (isJoined) zq_srf_transfer(&whole, &surface);
    zq_delete(&whole);
    return isJoined;
}

}  // namespace

int as_srf_rm_micro_rows(zq_surface* surface, double tolerance) {
    if (!nurbs::isSound(surface) || !(tolerance > 0)) return -1;
    int count = 0;
    for (const bool v : {false, true}) {
        // The second direction is searched on what the first one left, so its row numbers fit the
        // changed surface.
        const std::vector<int> rows = microSpans(*surface, v, tolerance);
        if (!rows.empty() && removeRows(*surface, v, rows)) count += static_cast<int>(rows.size());
    }
    return count;
}

int nurbs::closeMicroSpans(zq_surface& surface, double tolerance) {
    // Both directions are measured before a knot moves, so the first can't influence what is found
    // in the second.
    const std::vector<int> rows[] = {microSpans(surface, false, tolerance),
                                     microSpans(surface, true, tolerance)};
    for (const bool v : {false, true}) {
        zq_surface::Direction& d = directionOf(surface, v);
        for (const int row : rows[v]) {
            const size_t first = d.degree + row;
            const double width = d.knots[first] - d.knots[first - 1];
            // With degree 2, knots 0 0 1 1.001 2 2 and row 1, those from index 3 on move by 0.001:
            // 0 0 1 1 1.999 1.999. Later rows keep their width, so their numbers stay good.
            for (size_t i = first; i < d.knots.size(); ++i) d.knots[i] -= width;
        }
    }
    return static_cast<int>(rows[0].size() + rows[1].size());
}
