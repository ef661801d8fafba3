/*
 * Cuts an offset curve where it meets itself and keeps the parts that hold their distance from the
 * original curve. MC_trim_offset leads: it finds the meetings, lets Parts divide the curve there
 * and link the standing parts into chains, joins each chain into one spline and drops those that
 * are too small. MC_OffsetCheck answers the questions about distance, with heights above the plane
 * taken away. Closed offsets give rings, open ones give chains that only run forward in the
 * parameter. An empty result can mean that nothing stands or that a step failed.
 */
#include "geometry/curves/offset_trim.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>
#include <span>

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
        // The plane goes through the origin, so this also works on points that are stored
        // multiplied by their weight: the weight scales the place and its projection alike. The
        // normal must have length 1.
        const Vector place(flat->cv(i)), low = place - normal * dot(place, normal);
        std::copy_n(low.data(), 3, flat->cv(i));
    }
    zq_boxdel(flat.get());
    return flat;
}

}  // namespace

// The search works on m_flat, so m_flat has to be declared, and thereby built, before m_search.
// The slack keeps an offset from being condemned for its own inexactness: a distance of 10 with a
// deviation of 0.001 gives 0.002 + 0.001 = 0.003.
MC_OffsetCheck::MC_OffsetCheck(const zq_spline& curve, bool closed, const MC_Offset& offset, double deviation)
    : m_flat(flattened(curve, Normal(offset.normal))),
      m_search(m_flat.get()),
      m_normal(Normal(offset.normal)),
      m_distance(offset.distance),
      m_slack(2 * deviation + 1e-4 * std::abs(offset.distance)),
      m_isClosed(closed) {}

bool MC_OffsetCheck::isTooNear(const Vector& place) const {
    nurbs::CurvePoint nearest;
    // The last argument limits the search, so finding anything at all is the answer. With distance
    // 10 and slack 0.003, a place is too near when the curve comes within 9.997.
    return m_search.closest(place.data(), nearest, std::abs(m_distance) - m_slack);
}

bool MC_OffsetCheck::isWrongAt(const zq_spline& moved, double t) const {
    Vector place, tangent;
    if (zq_eval_bs_1(t, &moved, place.data(), tangent.data()) != 0) return true;
    place -= m_normal * dot(place, m_normal);
    if (!isTooNear(place)) return false;
    // For a closed curve being too near is enough; the direction below matters to open ones only.
    if (m_isClosed) return true;
    // The way back along the normal leads to the curve, unless the offset has turned round.
    Vector side = cross(m_normal, tangent);
    // Without a tangent the direction can't be judged, and the place passes.
    if (!side.normalize()) return false;
    // `side` turns round with the tangent. At distance 1, a place that runs the right way leads
    // back to its foot on the curve; one that runs backwards leads to a point 2 away from that
    // foot, where the search below, with its small radius, normally finds nothing.
    const Vector back = place - side * m_distance;
    nurbs::CurvePoint nearest;
    constexpr double kNear = 0.1;
    return !m_search.closest(back.data(), nearest, m_slack + kNear * std::abs(m_distance));
}

double MC_OffsetCheck::leastSize() const {
    // For a ring this is half the chord that cuts a cap as high as the slack from a circle with
    // the distance as radius: distance 10 and slack 0.003 give sqrt(0.06), about 0.245. For an
    // open curve it is the distance itself.
    return m_isClosed ? std::sqrt(2 * std::abs(m_distance) * m_slack) : std::abs(m_distance);
}

double MC_OffsetCheck::freeLength(const zq_spline& moved, const CurveStretch& stretch, double& length) const {
    constexpr int kPlaces = 16;
    double free = 0;
    length = 0;
    Vector before;
    // Takes 33 places, 32 steps apart in all. The length adds up every step, while only the 16 odd
    // places are tested for nearness.
    for (int i = 0; i <= 2 * kPlaces; ++i) {
        Vector place;
        zq_eval_bs_0(std::lerp(stretch.from, stretch.to, i / (2.0 * kPlaces)), &moved, place.data());
        place -= m_normal * dot(place, m_normal);
        const double step = i > 0 ? (place - before).length() : 0;
        length += step;
        // Each place in the middle speaks for the steps on both of its sides.
        if (i % 2 == 1 && !isTooNear(place)) free += 2 * step;
        before = place;
    }
    // Doubling the step before a place can overshoot where the step after it is shorter, so the
    // sum is held to the whole length.
    return std::min(free, length);
}

std::vector<CurveStretch> MC_OffsetCheck::standing(const zq_spline& moved,
                                                   const CurveStretch& stretch) const {
    constexpr int kLeast = 6;
    std::vector<double> places;
    // Six places at the middles of equal shares: a stretch from 0 to 6 is tested at 0.5, 1.5 and
    // so on to 5.5.
    for (int i = 0; i < kLeast; ++i)
        places.push_back(std::lerp(stretch.from, stretch.to, (i + 0.5) / kLeast));
    // Adds the middle between neighbouring knots that both lie strictly inside the stretch, so
    // that a stretch with many spans is tested more closely.
    const auto end = std::ranges::lower_bound(moved.knots, stretch.to);
    for (auto knot = std::ranges::upper_bound(moved.knots, stretch.from); knot < end && knot + 1 < end;
         ++knot)
        places.push_back(std::midpoint(knot[0], knot[1]));
    // The loop below compares neighbours, so both kinds of places must be in one order.
    std::ranges::sort(places);

    // Halves the gap between a wrong and a right place 40 times and returns the right end, so that
    // the bound itself stands. It works in both directions, as either argument may be the greater.
    const auto edge = [&](double wrong, double right) {
        for (int i = 0; i < 40; ++i) {
            const double middle = std::midpoint(wrong, right);
            (isWrongAt(moved, middle) ? wrong : right) = middle;
        }
        return right;
    };
    std::vector<CurveStretch> parts;
    bool isInside = false;
    for (size_t i = 0; i < places.size(); ++i) {
        const bool isWrong = isWrongAt(moved, places[i]);
        if (isWrong && m_isClosed) return {};
        // A part that is right from the first place on begins at exactly stretch.from, and its end
        // stays at exactly stretch.to until a wrong place moves it. Parts::judge relies on these
        // exact values to know a part that stands whole.
        if (!isWrong && !isInside)
            parts.push_back({i > 0 ? edge(places[i - 1], places[i]) : stretch.from, stretch.to});
        if (isWrong && isInside) parts.back().to = edge(places[i], places[i - 1]);
        isInside = !isWrong;
    }
    return parts;
}

namespace {

struct Chain {
    std::vector<CurveStretch> stretches;
    bool hasLoop = false;  ///< that is right
};

/// The parts between all places where an offset meets itself, and how those that stand hang together.
class Parts {
 public:
    // The order matters: cut() sets the bounds, judge() may add more and says which parts stand,
    // and joinPlaces() numbers the places of the final bounds. dropDoubles() needs those bounds
    // and must come before m_leaving is filled, which chooseWays() then reads. Part i runs from
    // bound i to bound i + 1.
    Parts(const zq_spline& moved, const std::vector<zq_ccxd>& meetings, bool closed,
          const MC_OffsetCheck& check)
        : m_isClosed(closed) {
        cut(moved, meetings);
        judge(moved, check);
        joinPlaces(moved, meetings);
        if (count() > 0) dropDoubles(meetings);
        m_leaving.resize(m_bounds.size());
        // Filled in ascending order, so back() of such a list is the latest part that leaves the
        // place. chooseWays() and openChains() depend on that.
        for (int i = 0; i < count(); ++i)
            if (m_stands[i]) m_leaving[place(i)].push_back(i);
        if (!m_isClosed) chooseWays(moved, check);
    }

    std::vector<Chain> chains() const { return m_isClosed ? rings() : openChains(); }

 private:
    // Can be 0 or -1 when the whole offset shrinks to one place; the loops over parts then do
    // nothing.
    int count() const { return static_cast<int>(m_bounds.size()) - 1; }
    // The bound nearest to t, since a meeting's own parameter may have been merged into a
    // neighbour. Needs at least two bounds. With bounds 0, 2, 5 and t = 2.5, `behind` is the 5,
    // but 2 is nearer, so the result is 1.
    int boundAt(double t) const {
        const auto behind =
            std::clamp(std::ranges::lower_bound(m_bounds, t), m_bounds.begin() + 1, m_bounds.end() - 1);
        return static_cast<int>(behind - m_bounds.begin()) - (t - behind[-1] < *behind - t);
    }
    // Follows the links down to the lowest bound at the same place, which stands for all of them.
    // It comes to an end because joinPlaces() links higher bounds to lower ones only.
    int place(int bound) const {
        while (m_places[bound] != bound) bound = m_places[bound];
        return bound;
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
        // The middle is tested as well as the ends: a small loop also comes back to where it
        // began, but its middle lies elsewhere, so it stays a part of its own.
        for (const double t : cuts)
            if (m_bounds.empty() || !(isOnePlace(m_bounds.back(), t) &&
                                      isOnePlace(m_bounds.back(), std::midpoint(m_bounds.back(), t))))
                m_bounds.push_back(t);
        // The curve's end may have been merged into the bound before it; that bound then moves to
        // the end, so that the parts still cover the whole curve.
        if (m_bounds.size() > 1) m_bounds.back() = std::max(m_bounds.back(), moved.end());
    }

    /// Parts stand as a whole, but for the ends of an open curve: no other part may have to go on from there.
    void judge(const zq_spline& moved, const MC_OffsetCheck& check) {
        std::vector<double> bounds;
        const auto add = [&](double to, bool stands) {
            // Skips empty steps, which keeps the bounds strictly ascending and m_stands at one
            // entry for each part.
            if (!(to > bounds.back())) return;
            bounds.push_back(to);
            m_stands.push_back(stands);
        };
        for (int i = 0; i < count(); ++i) {
            const CurveStretch part{m_bounds[i], m_bounds[i + 1]};
            if (i == 0) bounds.push_back(part.from);
            const std::vector<CurveStretch> standing = check.standing(moved, part);
            const bool isEnd = !m_isClosed && (i == 0 || i + 1 == count());
            const bool isWhole =
                !standing.empty() && standing[0].from == part.from && standing[0].to == part.to;
            // An end part from 0 to 4 that stands from 1 on is split into 0 to 1, which falls, and
            // 1 to 4, which stands. A part in between that stands only partly adds nothing here
            // and falls as a whole.
            for (const CurveStretch& some : standing)
                if (isEnd || isWhole) add(some.from, false), add(some.to, true);
            add(part.to, false);
        }
        m_bounds = std::move(bounds);
        // The seam of a closed curve lies within one part.
        if (m_isClosed && count() > 0)
            m_stands.front() = m_stands.back() = m_stands.front() && m_stands.back();
    }

    void joinPlaces(const zq_spline& moved, const std::vector<zq_ccxd>& meetings) {
        m_places.resize(m_bounds.size());
        std::iota(m_places.begin(), m_places.end(), 0);
        if (count() < 1) return;
        const auto join = [&](double a, double b) {
            const auto [low, high] = std::minmax({place(boundAt(a)), place(boundAt(b))});
            // Linking the root of one group to the root of the other joins all the bounds of both.
            m_places[high] = low;
        };
        if (m_isClosed) join(moved.start(), moved.end());
        for (const zq_ccxd& at : meetings) {
            join(at.t1, at.t2);
            if (at.overlap) join(at.end1, at.end2);
        }
    }

    /// What runs along itself is there once.
    void dropDoubles(const std::vector<zq_ccxd>& meetings) {
        for (const zq_ccxd& at : meetings) {
            if (!at.overlap) continue;
            // An overlap that shrinks to a single bound gives from == end, so the division by end2
            // - t2 below isn't reached with equal values.
            const auto [from, end] = std::minmax({boundAt(at.t2), boundAt(at.end2)});
            for (int i = from; i < end; ++i) {
                // Carries the middle of the part over to the other run. If 8 to 6 runs along 0 to
                // 2, then t = 7.5 has the share 0.25 and lands at 0.5; opposite directions thus
                // need no case of their own. The part falls only if its counterpart stands, so one
                // of the two is kept.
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
        std::vector<CurveStretch>& stretches = chain.stretches;
        // Bounds are copied, not computed again, so the exact comparison holds. Parts that follow
        // each other grow into one stretch, and a new stretch begins only where something was left
        // out.
        if (!stretches.empty() && stretches.back().to == m_bounds[i])
            stretches.back().to = m_bounds[i + 1];
        else
            stretches.push_back({m_bounds[i], m_bounds[i + 1]});
    }

    /// How an open offset goes on behind each part. What lies between two passages of a place goes, unless much of that is right:
    /// then the curve has a loop itself, or its ends nearly meet.
    void chooseWays(const zq_spline& moved, const MC_OffsetCheck& check) {
        m_next.assign(m_stands.size(), -1);
        m_isNear.assign(m_stands.size(), false);
        std::vector<double> freeBehind(m_stands.size());
        // Goes from the last part to the first, because the free length behind a part needs that
        // of the parts it may lead to.
        for (int i = count() - 1; i >= 0; --i) {
            if (!m_stands[i]) continue;
            const std::vector<int>& ways = m_leaving[place(i + 1)];
            // The latest way leaves out the most, so it is the one to beat. An earlier way wins
            // only if more than leastSize() is gained: with a least size of 1 and 10 free behind
            // the latest, 14 behind an earlier one wins and 10.5 does not.
            if (!ways.empty() && ways.back() > i) m_next[i] = ways.back();
            for (const int way : ways)
                if (way > i && freeBehind[way] > freeBehind[m_next[i]] + check.leastSize()) m_next[i] = way;
            double length;
            const double free = check.freeLength(moved, {m_bounds[i], m_bounds[i + 1]}, length);
            // Near means that less than a quarter is free: 1.9 of 8 is near, 2 of 8 is not.
            m_isNear[i] = 4 * free < length;
            freeBehind[i] = free + (m_next[i] >= 0 ? freeBehind[m_next[i]] : 0);
        }
    }

    /// Where there is no way on, another chain begins.
    std::vector<Chain> openChains() const {
        std::vector<Chain> chains;
        const auto standingFrom = [&](int i) {
            return static_cast<int>(std::find(m_stands.begin() + i, m_stands.end(), true) - m_stands.begin());
        };
        // Following a chain moves i to its last part, so parts that it jumped over don't begin
        // chains of their own.
        for (int i = standingFrom(0); i < count(); i = standingFrom(i + 1)) {
            std::vector<int> parts{i};
            while (m_next[i] >= 0) parts.push_back(i = m_next[i]);
            // Ends that have crossed each other lie too near to the curve from there on.
            std::span<const int> kept = parts;
            // Takes off one part at each end as long as the first ends where the last begins, and
            // leaves at least one part.
            while (kept.size() > 2 && m_isNear[kept.front()] && m_isNear[kept.back()] &&
                   place(kept.front() + 1) == place(kept.back()))
                kept = kept.subspan(1, kept.size() - 2);
            Chain& chain = chains.emplace_back();
            for (const int part : kept) {
                append(chain, part);
                // It comes back to where it could have left out all until then.
                const int latest = part == kept.back() ? -1 : m_leaving[place(part + 1)].back();
                // Suppose the chain goes on with part 5 while part 9 leaves the same place and the
                // chain ends with part 12: the chain then holds a loop that was kept on purpose,
                // and MC_trim_offset must not cut it.
                chain.hasLoop |= latest > m_next[part] && latest <= kept.back();
            }
        }
        return chains;
    }

    /// The parts from one on until it comes again; none where it never does. Short parts may stand by mistake, so there can be
    /// several ways on: straight first.
    std::vector<int> ringFrom(int first, const std::vector<bool>& isTaken, std::vector<int>& before) const {
        // `open` is a stack for a search in depth. `before` holds the way back and is shared by
        // all searches, so it has to be all -1 at the start; forget() resets just the entries that
        // this search touched.
        std::vector<int> open{first}, seen;
        const auto forget = [&] {
            for (const int i : seen) before[i] = -1;
        };
        while (!open.empty()) {
            const int i = open.back();
            open.pop_back();
            const std::vector<int>& ways = m_leaving[place(i + 1)];
            if (std::ranges::find(ways, first) != ways.end()) {
                // Walks back from the last part to the first, so the ring comes out in reverse;
                // rings() sorts it.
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
            // Pushed last, so it is taken up first: this is what makes straight on the preferred
            // way.
            if (std::ranges::find(ways, i + 1) != ways.end()) goOn(i + 1);
        }
        forget();
        return {};
    }

    std::vector<Chain> rings() const {
        std::vector<int> longestFirst(m_stands.size());
        std::iota(longestFirst.begin(), longestFirst.end(), 0);
        // Length here is length in the parameter. Starting with the longest part keeps short ones
        // that stand by mistake from claiming the others first.
        std::ranges::stable_sort(longestFirst, std::greater(),
                                 [&](int i) { return m_bounds[i + 1] - m_bounds[i]; });
        std::vector<Chain> rings;
        std::vector<bool> isTaken(m_stands.size());
        std::vector<int> before(m_stands.size(), -1);
        for (const int first : longestFirst) {
            if (isTaken[first] || !m_stands[first]) continue;
            std::vector<int> ring = ringFrom(first, isTaken, before);
            // In ascending order neighbouring parts come one after the other, which append() needs
            // to merge them.
            std::ranges::sort(ring);
            // A part belongs to one ring at most.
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
    std::vector<int> m_next;     ///< of an open offset that meets itself, behind each part; -1 for none
    std::vector<bool> m_isNear;  ///< most of the part lies too near to the curve
};

}  // namespace

namespace {

// The diagonal of the bounding box, not the length along the curve.
double sizeOf(const ZqOwned<zq_spline>& piece) {
    const zq_mmbox* box = zq_box(piece.get());
    return zq_v_dist(box->min, box->max, piece->dim);
}

}  // namespace

std::vector<ZqOwned<zq_spline>> MC_trim_offset(ZqOwned<zq_spline> moved, bool closed,
                                               const MC_OffsetCheck& check, double cornerRadius) {
    zq_bs_end_trim(moved.get());
    const auto meetings = MC_self_meetings(moved.get());
    if (!meetings) return {};
    std::vector<ZqOwned<zq_spline>> made;
    std::vector<const zq_spline*> withLoops;
    for (const Chain& chain : Parts(*moved, *meetings, closed, check).chains()) {
        made.push_back(MC_join_stretches(*moved, chain.stretches, closed, cornerRadius));
        if (!made.back()) return {};
        // The pointer stays good while `made` grows, since only the owners move and not the
        // splines. After the erasing below it is merely compared.
        if (chain.hasLoop) withLoops.push_back(made.back().get());
    }
    double least = check.leastSize();
    // An open offset keeps at least its largest piece. With a least size of 5 and pieces of 3 and
    // 1, the limit drops to 3 and the 3 stays; a closed one loses both.
    if (!closed && !made.empty())
        least = std::min(least, std::ranges::max(made | std::views::transform(sizeOf)));
    std::erase_if(made, [&](const auto& piece) { return sizeOf(piece) < least; });

    // Loops that are too small to be told from the deviation
    for (const ZqOwned<zq_spline>& piece : made)
        if (!meetings->empty() && std::ranges::find(withLoops, piece.get()) == withLoops.end() &&
            MC_cut_self_intersections(piece.get(), closed, LOOPS_JOINED, cornerRadius) < 0)
            return {};
    return made;
}
