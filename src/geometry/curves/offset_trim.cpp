#include "geometry/curves/offset_trim.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "geometry/curves/loops.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"

using qxLinear::Normal;
using qxLinear::Vector;

namespace {

/// Heights above the plane stay as they are, and don't count.
ZqOwned<zq_spline> flattened(const zq_spline& curve, const Vector& normal) {
    ZqOwned<zq_spline> flat(zq_bs_copy(&curve));
    for (int i = 0; i < flat->cvCount() && flat->dim == 3; ++i) {
        const Vector place(flat->cv(i)), low = place - normal * dot(place, normal);
        std::copy_n(low.data(), 3, flat->cv(i));
    }
    zq_boxdel(flat.get());
    return flat;
}

}  // namespace

MC_OffsetCheck::MC_OffsetCheck(const zq_spline& curve, bool closed, const MC_Offset& offset, double deviation)
    : m_flat(flattened(curve, Normal(offset.normal))),
      m_search(m_flat.get()),
      m_normal(Normal(offset.normal)),
      m_distance(offset.distance),
      m_slack(2 * deviation + 1e-4 * std::abs(offset.distance)),
      m_isClosed(closed) {}

bool MC_OffsetCheck::isWrongAt(const zq_spline& moved, double t) const {
    Vector place, tangent;
    if (zq_eval_bs_1(t, &moved, place.data(), tangent.data()) != 0) return true;
    place -= m_normal * dot(place, m_normal);
    nurbs::CurvePoint nearest;
    if (!m_search.closest(place.data(), nearest, std::abs(m_distance) - m_slack)) return false;
    if (m_isClosed) return true;
    // The way back along the normal leads to the curve, unless the offset has turned round.
    Vector side = cross(m_normal, tangent);
    if (!side.normalize()) return false;
    const Vector back = place - side * m_distance;
    constexpr double kNear = 0.1;
    return !m_search.closest(back.data(), nearest, m_slack + kNear * std::abs(m_distance));
}

double MC_OffsetCheck::leastSize() const {
    return std::sqrt(2 * std::abs(m_distance) * m_slack);
}

std::optional<CurveStretch> MC_OffsetCheck::standing(const zq_spline& moved,
                                                     const CurveStretch& stretch) const {
    constexpr int kLeast = 6;
    std::vector<double> places;
    for (int i = 0; i < kLeast; ++i)
        places.push_back(std::lerp(stretch.from, stretch.to, (i + 0.5) / kLeast));
    const auto end = std::ranges::lower_bound(moved.knots, stretch.to);
    for (auto knot = std::ranges::upper_bound(moved.knots, stretch.from); knot < end && knot + 1 < end;
         ++knot)
        places.push_back(std::midpoint(knot[0], knot[1]));
    std::ranges::sort(places);

    std::vector<bool> isWrong;
    for (const double t : places) {
        isWrong.push_back(isWrongAt(moved, t));
        if (isWrong.back() && m_isClosed) return std::nullopt;
    }
    const auto first = std::ranges::find(isWrong, false);
    const auto last = std::find(first, isWrong.end(), true);
    if (first == isWrong.end() || std::find(last, isWrong.end(), false) != isWrong.end()) return std::nullopt;
    const auto edge = [&](double wrong, double right) {
        for (int i = 0; i < 40; ++i) {
            const double middle = std::midpoint(wrong, right);
            (isWrongAt(moved, middle) ? wrong : right) = middle;
        }
        return right;
    };
    CurveStretch left = stretch;
    const auto from = places.begin() + (first - isWrong.begin()),
               to = places.begin() + (last - isWrong.begin());
    if (from != places.begin()) left.from = edge(from[-1], from[0]);
    if (to != places.end()) left.to = edge(to[0], to[-1]);
    return left;
}

namespace {

using Chain = std::vector<CurveStretch>;

/// The parts between all places where an offset meets itself, and how those that stand hang together.
class Parts {
 public:
    Parts(const zq_spline& moved, const std::vector<zq_ccxd>& meetings, bool closed,
          const MC_OffsetCheck& check)
        : m_isClosed(closed) {
        cut(moved, meetings);
        judge(moved, meetings, check);
        m_leaving.resize(m_bounds.size());
        for (int i = 0; i < count(); ++i)
            if (m_stands[i]) m_leaving[place(i)].push_back(i);
    }

    /// None where there is no telling.
    std::vector<Chain> chains() const { return m_isClosed ? rings() : openChain(); }

 private:
    int count() const { return static_cast<int>(m_bounds.size()) - 1; }
    int boundAt(double t) const {
        const auto behind =
            std::clamp(std::ranges::lower_bound(m_bounds, t), m_bounds.begin() + 1, m_bounds.end() - 1);
        return static_cast<int>(behind - m_bounds.begin()) - (t - behind[-1] < *behind - t);
    }
    int place(int bound) const {
        while (m_places[bound] != bound) bound = m_places[bound];
        return bound;
    }
    void joinPlaces(double a, double b) {
        const auto [low, high] = std::minmax({place(boundAt(a)), place(boundAt(b))});
        m_places[high] = low;
    }

    void cut(const zq_spline& moved, const std::vector<zq_ccxd>& meetings) {
        std::vector<double> cuts{moved.start(), moved.end()};
        for (const zq_ccxd& at : meetings) {
            cuts.insert(cuts.end(), {at.t1, at.t2});
            if (at.overlap) cuts.insert(cuts.end(), {at.end1, at.end2});
        }
        std::ranges::sort(cuts);
        // What is as short as places are exact is none.
        const auto isOnePlace = [&](double a, double b) {
            double from[3], to[3];
            return zq_eval_bs_0(a, &moved, from) == 0 && zq_eval_bs_0(b, &moved, to) == 0 &&
                   zq_q_dist(from, to, 4 * ZQ_tol_dist, moved.dim);
        };
        for (const double t : cuts)
            if (m_bounds.empty() || !(isOnePlace(m_bounds.back(), t) &&
                                      isOnePlace(m_bounds.back(), std::midpoint(m_bounds.back(), t))))
                m_bounds.push_back(t);
        if (m_bounds.size() > 1) m_bounds.back() = std::max(m_bounds.back(), moved.end());

        // Several passages may share a place.
        m_places.resize(m_bounds.size());
        std::iota(m_places.begin(), m_places.end(), 0);
        if (count() < 1) return;
        if (m_isClosed) joinPlaces(moved.start(), moved.end());
        for (const zq_ccxd& at : meetings) {
            joinPlaces(at.t1, at.t2);
            if (at.overlap) joinPlaces(at.end1, at.end2);
        }
    }

    void judge(const zq_spline& moved, const std::vector<zq_ccxd>& meetings, const MC_OffsetCheck& check) {
        if (count() < 1) return;
        CurveStretch ends{m_bounds.front(), m_bounds.back()};
        for (int i = 0; i < count(); ++i) {
            const CurveStretch part{m_bounds[i], m_bounds[i + 1]};
            const auto left = check.standing(moved, part);
            const bool isFirst = i == 0, isLast = i + 1 == count();
            m_stands.push_back(left && (isFirst || left->from == part.from) &&
                               (isLast || left->to == part.to));
            if (m_stands.back() && isFirst) ends.from = left->from;
            if (m_stands.back() && isLast) ends.to = left->to;
        }
        m_bounds.front() = ends.from, m_bounds.back() = ends.to;
        // The seam of a closed curve lies within one part.
        if (m_isClosed) m_stands.front() = m_stands.back() = m_stands.front() && m_stands.back();
        // What runs along itself is there once.
        for (const zq_ccxd& at : meetings) {
            if (!at.overlap) continue;
            const auto [from, end] = std::minmax({boundAt(at.t2), boundAt(at.end2)});
            for (int i = from; i < end; ++i) {
                const double t = std::midpoint(m_bounds[i], m_bounds[i + 1]),
                             share = (t - at.t2) / (at.end2 - at.t2),
                             other = std::lerp(at.t1, at.end1, share);
                const auto behind = std::ranges::upper_bound(m_bounds, other);
                if (m_stands[std::clamp<int>(behind - m_bounds.begin() - 1, 0, count() - 1)])
                    m_stands[i] = false;
            }
        }
    }

    void append(Chain& chain, int i) const {
        if (!chain.empty() && chain.back().to == m_bounds[i])
            chain.back().to = m_bounds[i + 1];
        else
            chain.push_back({m_bounds[i], m_bounds[i + 1]});
    }

    /// What lies between two passages of a place goes.
    std::vector<Chain> openChain() const {
        Chain chain;
        int i = static_cast<int>(std::ranges::find(m_stands, true) - m_stands.begin());
        while (i < static_cast<int>(m_stands.size())) {
            append(chain, i);
            if (i + 1 == count()) break;
            const std::vector<int>& ways = m_leaving[place(i + 1)];
            const auto rest = std::find(m_stands.begin() + i + 1, m_stands.end(), true);
            if (rest == m_stands.end()) break;
            if (ways.empty() || ways.back() <= i) return {};
            i = ways.back();
        }
        return chain.empty() ? std::vector<Chain>() : std::vector<Chain>{chain};
    }

    /// The parts from one on until it comes again; none where it never does. Short parts may stand by mistake, so there can be
    /// several ways on: straight first.
    std::vector<int> ringFrom(int first, const std::vector<bool>& isTaken, std::vector<int>& before) const {
        std::vector<int> open{first}, seen;
        const auto forget = [&] {
            for (const int i : seen) before[i] = -1;
        };
        while (!open.empty()) {
            const int i = open.back();
            open.pop_back();
            const std::vector<int>& ways = m_leaving[place(i + 1)];
            if (std::ranges::find(ways, first) != ways.end()) {
                std::vector<int> ring{i};
                while (ring.back() != first) ring.push_back(before[ring.back()]);
                forget();
                return ring;
            }
            const auto goOn = [&](int next) {
                if (isTaken[next] || before[next] >= 0) return;
                before[next] = i;
                seen.push_back(next);
                open.push_back(next);
            };
            for (const int next : ways)
                if (next != i + 1) goOn(next);
            if (std::ranges::find(ways, i + 1) != ways.end()) goOn(i + 1);
        }
        forget();
        return {};
    }

    std::vector<Chain> rings() const {
        std::vector<int> longestFirst(m_stands.size());
        std::iota(longestFirst.begin(), longestFirst.end(), 0);
        std::ranges::stable_sort(longestFirst, std::greater(),
                                 [&](int i) { return m_bounds[i + 1] - m_bounds[i]; });
        std::vector<Chain> rings;
        std::vector<bool> isTaken(m_stands.size());
        std::vector<int> before(m_stands.size(), -1);
        for (const int first : longestFirst) {
            if (isTaken[first] || !m_stands[first]) continue;
            std::vector<int> ring = ringFrom(first, isTaken, before);
            std::ranges::sort(ring);
            for (const int i : ring) isTaken[i] = true;
            if (ring.empty()) continue;
            append(rings.emplace_back(), ring.front());
            for (size_t i = 1; i < ring.size(); ++i) append(rings.back(), ring[i]);
        }
        return rings;
    }

    const bool m_isClosed;
    std::vector<double> m_bounds;
    std::vector<int> m_places;  ///< of each bound, another bound at the same place, or itself
    std::vector<bool> m_stands;
    std::vector<std::vector<int>> m_leaving;  ///< the parts that stand and begin at a place
};

}  // namespace

std::vector<ZqOwned<zq_spline>> MC_trim_offset(ZqOwned<zq_spline> moved, bool closed,
                                               const MC_OffsetCheck& check, double cornerRadius) {
    zq_bs_end_trim(moved.get());
    std::vector<ZqOwned<zq_spline>> made;
    const auto meetings = MC_self_meetings(moved.get());
    if (!meetings) return made;
    for (const Chain& chain : Parts(*moved, *meetings, closed, check).chains()) {
        made.push_back(MC_join_stretches(*moved, chain, closed, cornerRadius));
        if (!made.back()) return {};
        const zq_mmbox* box = zq_box(made.back().get());
        if (closed && zq_q_dist(box->min, box->max, check.leastSize(), moved->dim)) {
            made.pop_back();
            continue;
        }
        // Loops that are too small to be told from the deviation
        if (!meetings->empty() &&
            MC_cut_self_intersections(made.back().get(), closed, LOOPS_JOINED, cornerRadius) < 0)
            return {};
    }
    return made;
}
