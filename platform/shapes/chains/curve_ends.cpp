/*
 * Turns loose curves into ordered runs by looking at nothing but their ends. Each piece is reduced
 * to two end points, in space or through a surface, and `FreeEnds` finds the free ends near them.
 * A piece is taken as soon as it is reached, so it lands in one place only. The functions that
 * rebuild a curve empty it, find chains by index and append the pieces again, so ends must be
 * listed in the order of the released pieces.
 */
#include "shapes/chains/curve_ends.h"

#include <algorithm>
#include <cmath>
#include <deque>

#include "base/join.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/chains/free_ends.h"

using qxLinear::Point;

// A point has room for three numbers, so a spline of higher dimension leaves both ends as they
// were made, as does null.
MC_CurveEnds MC_ends_of(const zq_spline* curve) {
    MC_CurveEnds ends;
    for (const int end : {0, 1})
        if (curve && curve->dim <= 3) zq_set_pt_soe_bs(curve, end, ends[end].data());
    return ends;
}

MC_CurveEnds MC_ends_of(const zq_spline* uvCurve, const zq_surface* surface) {
    MC_CurveEnds ends = MC_ends_of(uvCurve);
    for (Point& end : ends) zq_eval_srf_0(end.x(), end.y(), surface, end.data());
    return ends;
}

// The end of a beside the start of b gives 2 * 0 + 1 + 1 = 2. Only a smaller distance replaces the
// last, so ties keep the pair found first, and ends exactly as far apart as the tolerance give 0.
int MC_nearest_end_pair(const MC_CurveEnds& a, const MC_CurveEnds& b, double tolerance) {
    int nearest = 0;
    double least = tolerance;
    for (const int endB : {0, 1})
        for (const int endA : {0, 1}) {
            const double between = distance(a[endA], b[endB]);
            if (between < least) least = between, nearest = 2 * endB + endA + 1;
        }
    return nearest;
}

// A breadth-first walk from curve 0 over ends that meet; curves it doesn't reach stay
// NOT_CONNECTED.
std::vector<MC_Orientation> MC_orient_by_end_pairs(std::span<const MC_CurveEnds> curves, double tolerance) {
    std::vector<MC_Orientation> found(curves.size(), NOT_CONNECTED);
    if (curves.empty()) return found;
    FreeEnds ends(curves);
    const auto runs = [&](int curve, MC_Orientation way) { ends.take(curve), found[curve] = way; };
    runs(0, RUNS_ALONG);
    for (std::deque<int> waiting{0}; !waiting.empty(); waiting.pop_front()) {
        const int curve = waiting.front();
        for (const Point& place : curves[curve])
            ends.visitFrom(place, tolerance, [&](const FreeEnds::End& other, double) {
                const int pair = MC_nearest_end_pair(curves[curve], curves[other.piece], tolerance);
                if (pair == 0) return tolerance;
                const bool runsOn = pair == 2 || pair == 3;
                // Where an end meets a start, the neighbour keeps the way of the curve it was
                // reached from; where like ends meet, it takes the other. Beside a curve that runs
                // against, one that meets it end to end runs along.
                runs(other.piece, runsOn == (found[curve] == RUNS_ALONG) ? RUNS_ALONG : RUNS_AGAINST);
                waiting.push_back(other.piece);
                return tolerance;
            });
    }
    return found;
}

std::vector<MC_Chain> MC_find_chains(std::span<const MC_CurveEnds> pieces, double tolerance, bool mayTurn,
                                     const MC_MayMeet& mayMeet) {
    FreeEnds ends(pieces);
    // From the end where a piece is left to the nearest free end that may follow, whose piece is
    // taken at once. Hence a closed chain stops instead of coming round to its first piece.
    const auto next = [&](const FreeEnds::End& at) {
        const auto met = ends.nearest(pieces[at.piece][at.end], tolerance, [&](const FreeEnds::End& other) {
            return (other.end != at.end || mayTurn) &&
                   (!mayMeet || mayMeet(at.piece, at.end, other.piece, other.end));
        });
        if (met) ends.take(met->piece);
        return met;
    };

    std::vector<MC_Chain> chains;
    for (int first = 0; first < static_cast<int>(pieces.size()); ++first) {
        if (!ends.isFree(first)) continue;
        ends.take(first);
        std::deque<MC_Link> chain{{first, false}};
        // Each piece is entered at one end and left at the other.
        for (auto met = next({first, 1}); met; met = next({met->piece, 1 - met->end}))
            chain.push_back({met->piece, met->end == 1});
        // The first piece may lie in the middle, so the chain also grows backwards from its start.
        // Here a piece met at its own start is the one to reverse.
        for (auto met = next({first, 0}); met; met = next({met->piece, 1 - met->end}))
            chain.push_front({met->piece, met->end == 0});
        chains.emplace_back(chain.begin(), chain.end());
    }
    return chains;
}

namespace {

/// Takes the pieces out of a curve.
std::vector<zq_spline*> release(zq_curve* curve) {
    std::vector<zq_spline*> pieces;
    if (curve && curve->first) {
        zq_spline* piece = curve->first;
        do {
            pieces.push_back(piece);
            piece = piece->next;
        } while (piece && piece != curve->first);
        // Only now, since the walk above needs the old links.
        for (zq_spline* alone : pieces) alone->next = alone->prev = alone;
        curve->first = nullptr;
        curve->pieces = 0;
    }
    return pieces;
}

/// Puts a chain's pieces back into the curve, joined to the one before where `mayJoin` allows.
template <class MayJoin>
void append(zq_curve* curve, const MC_Chain& chain, const std::vector<zq_spline*>& pieces, MayJoin mayJoin) {
    std::vector<zq_spline*> ordered;
    for (const MC_Link& link : chain) {
        ordered.push_back(pieces[link.piece]);
        // Before joining, which needs the end of one at the start of the next.
        if (link.reversed) zq_bs_dir_rev(ordered.back());
    }
    const auto join = [&](zq_spline* a, zq_spline* b) { return mayJoin(*a, *b) && zq_bs_merge(a, &b) == 0; };
    for (zq_spline* piece : joinNeighbours(std::span(ordered), join)) zq_crv_app_bs(curve, piece);
}

void finish(zq_curve* curve, double start) {
    zq_boxdel(curve);
    zq_crv_re_par(start, curve);
    zq_set_form_crv_invalid(curve);
    zq_set_form_crv(curve);
}

}  // namespace

// With turning forbidden, ends only meet starts, so no link here is reversed. A curve of fewer
// than two pieces isn't moved to `start` either.
void MC_chain_curve_pieces(zq_curve* curve, double tolerance, double start) {
    if (!curve || curve->pieces < 2) return;
    const std::vector<zq_spline*> pieces = release(curve);
    std::vector<MC_CurveEnds> ends;
    for (const zq_spline* piece : pieces) ends.push_back(MC_ends_of(piece));
    for (const MC_Chain& chain : MC_find_chains(ends, tolerance, false))
        append(curve, chain, pieces, [](const zq_spline& a, const zq_spline& b) {
            return a.degree == b.degree && a.rational == b.rational && a.form <= ZQ_FORM_OPEN &&
                   b.form <= ZQ_FORM_OPEN;
        });
    finish(curve, start);
}

void MO_uv_chain_pieces(zq_curve* uvCurve, const zq_surface* surface, double tolerance) {
    if (!uvCurve || uvCurve->pieces < 2 || !surface) return;
    const std::vector<zq_spline*> pieces = release(uvCurve);
    std::vector<MC_CurveEnds> places, onSurface;
    for (const zq_spline* piece : pieces) {
        places.push_back(MC_ends_of(piece));
        onSurface.push_back(MC_ends_of(piece, surface));
    }
    constexpr double kNear = 0.05;  // of the domain
    const double nearU = kNear * (surface->u.end() - surface->u.start()),
                 nearV = kNear * (surface->v.end() - surface->v.start());
    // Ends on both sides of a seam share a place in space but not in the domain: with u from 0 to
    // 10, those at 0 and 10 are further apart than the 0.5 allowed.
    const auto isNear = [&](int a, int endA, int b, int endB) {
        const qxLinear::Vector between = places[a][endA] - places[b][endB];
        return std::abs(between.x()) <= nearU && std::abs(between.y()) <= nearV;
    };
    const double start = pieces.front()->start();
    for (const MC_Chain& chain : MC_find_chains(onSurface, tolerance, true, isNear))
        append(uvCurve, chain, pieces, [](const zq_spline&, const zq_spline&) { return true; });
    finish(uvCurve, start);
}
