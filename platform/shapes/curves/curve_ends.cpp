#include "shapes/curves/curve_ends.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <numeric>
#include <optional>

#include "base/join.h"
#include "nurbs/build.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Point;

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

namespace {

struct End {
    int piece, end;
};

/// The ends of all pieces by their places.
class EndSearch {
 public:
    EndSearch(std::span<const MC_CurveEnds> pieces, double tolerance)
        : m_pieces(pieces), m_tolerance(tolerance) {
        for (int i = 0; i < static_cast<int>(pieces.size()); ++i)
            for (const int end : {0, 1}) m_ends.push_back({i, end});
        // Along a direction that ends of drawings and grids don't share.
        std::ranges::sort(m_ends, {}, [this](const End& e) { return along(e); });
        m_next.resize(m_ends.size() + 1);
        std::iota(m_next.begin(), m_next.end(), 0);
    }

    const Point& placeOf(const End& e) const { return m_pieces[e.piece][e.end]; }

    /// Visits the ends next to one, until `visit` answers false. Pieces that are done are passed over from then on, so that
    /// many may meet in one place; that of `at` has to be one of them.
    template <class IsDone, class Visit>
    void forNear(const End& at, IsDone isDone, Visit visit) {
        const double place = along(at), width = m_tolerance * 1.0001;
        const auto first =
            std::ranges::lower_bound(m_ends, place - width, {}, [this](const End& e) { return along(e); });
        for (size_t i = waitingFrom(first - m_ends.begin()); i < m_ends.size(); i = waitingFrom(i + 1)) {
            const End& e = m_ends[i];
            if (along(e) > place + width) return;
            if (isDone(e.piece))
                m_next[i] = i + 1;
            else if (distance(placeOf(e), placeOf(at)) <= m_tolerance && !visit(e))
                return;
        }
    }

 private:
    double along(const End& e) const {
        const Point& p = placeOf(e);
        return 0.6180 * p.x() + 0.5437 * p.y() + 0.5679 * p.z();
    }
    size_t waitingFrom(size_t i) {
        while (m_next[i] != i) i = m_next[i] = m_next[m_next[i]];
        return i;
    }
    const std::span<const MC_CurveEnds> m_pieces;
    const double m_tolerance;
    std::vector<End> m_ends;
    std::vector<size_t> m_next;  ///< itself, or one further on behind a piece that is done
};

}  // namespace

std::vector<MC_Orientation> MC_orient_by_end_pairs(std::span<const MC_CurveEnds> curves, double tolerance) {
    std::vector<MC_Orientation> found(curves.size(), NOT_CONNECTED);
    if (curves.empty()) return found;
    EndSearch search(curves, tolerance);
    const auto isFound = [&](int curve) { return found[curve] != NOT_CONNECTED; };
    found[0] = RUNS_ALONG;
    for (std::deque<int> waiting{0}; !waiting.empty(); waiting.pop_front()) {
        const int curve = waiting.front();
        for (const int end : {0, 1})
            search.forNear({curve, end}, isFound, [&](const End& other) {
                const int pair = MC_nearest_end_pair(curves[curve], curves[other.piece], tolerance);
                if (pair == 0) return true;
                const bool runsOn = pair == 2 || pair == 3;
                found[other.piece] = runsOn == (found[curve] == RUNS_ALONG) ? RUNS_ALONG : RUNS_AGAINST;
                waiting.push_back(other.piece);
                return true;
            });
    }
    return found;
}

std::vector<MC_Chain> MC_find_chains(std::span<const MC_CurveEnds> pieces, double tolerance, bool mayTurn,
                                     const MC_MayMeet& mayMeet) {
    EndSearch search(pieces, tolerance);
    std::vector<char> isTaken(pieces.size(), 0);
    const auto next = [&](const End& at) {
        std::optional<End> nearest;
        double least = HUGE_VAL;
        search.forNear(
            at, [&](int piece) { return isTaken[piece]; },
            [&](const End& other) {
                const double between = distance(search.placeOf(at), search.placeOf(other));
                if (between < least && (other.end != at.end || mayTurn) &&
                    (!mayMeet || mayMeet(at.piece, at.end, other.piece, other.end)))
                    least = between, nearest = other;
                return least > 0;
            });
        if (nearest) isTaken[nearest->piece] = 1;
        return nearest;
    };

    std::vector<MC_Chain> chains;
    for (int first = 0; first < static_cast<int>(pieces.size()); ++first) {
        if (isTaken[first]) continue;
        isTaken[first] = 1;
        std::deque<MC_Link> chain{{first, false}};
        // Each piece is entered at one end and left at the other.
        for (auto met = next({first, 1}); met; met = next({met->piece, 1 - met->end}))
            chain.push_back({met->piece, met->end == 1});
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
    const auto isNear = [&](int a, int endA, int b, int endB) {
        const qxLinear::Vector between = places[a][endA] - places[b][endB];
        return std::abs(between.x()) <= nearU && std::abs(between.y()) <= nearV;
    };
    const double start = pieces.front()->start();
    for (const MC_Chain& chain : MC_find_chains(onSurface, tolerance, true, isNear))
        append(uvCurve, chain, pieces, [](const zq_spline&, const zq_spline&) { return true; });
    finish(uvCurve, start);
}
