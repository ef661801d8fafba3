// Neighbours with corners tell which of their places belong together, and between these each ring goes by its own way. So every place of one
// ring has one on each of the others. The common parameters are the mean of all their ways: no ring leads. Smooth ones lie between their
// neighbours, and turn to where they go together with both.
#include "shapes/chains/unlike_rings.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/transform.h"
#include "shapes/chains/corners_beside.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/chains/section_ring.h"
#include "shapes/curves/rail_ways.h"

using qxLinear::Vector;

namespace {

constexpr double kSame = 1e-4;  ///< a shorter stretch of a ring would be a sliver

double inTurn(double share) {
    return share - std::floor(share);
}
bool areSame(double a, double b) {
    return std::abs(std::remainder(a - b, 1)) < kSame;
}

/// Places that belong together: a share of the way round each ring.
using Stop = std::vector<double>;

/// One after the other, once round. Between two of them all rings run evenly.
class Stops {
 public:
    explicit Stops(const std::vector<double>& ofFirst) {
        for (const double share : ofFirst) m_all.push_back({share});
    }
    /// By what belongs together on the last ring and on this one.
    void addRing(const std::vector<SharesBeside>& pairs) {
        if (pairs.size() > 1)  // else there is no place from which they run otherwise
            for (const SharesBeside& pair : pairs) add(pair.first);
        for (Stop& stop : m_all) stop.push_back(MC_share_beside(pairs, stop.back()));
    }
    /// On the last ring.
    void add(double share) {
        const size_t last = m_all[0].size() - 1;
        if (std::ranges::any_of(m_all, [&](const Stop& its) { return areSame(its[last], share); })) return;
        Stop stop;
        for (size_t ring = 0; ring < last; ++ring) {
            std::vector<SharesBeside> pairs;
            for (const Stop& its : m_all) pairs.push_back({its[last], its[ring]});
            std::ranges::sort(pairs, {}, &SharesBeside::first);
            stop.push_back(MC_share_beside(pairs, share));
        }
        stop.push_back(share);
        m_all.push_back(std::move(stop));
        std::ranges::sort(m_all, {}, [](const Stop& its) { return its.back(); });
    }
    /// From then on they count from there.
    void beginAt(size_t stop) { std::ranges::rotate(m_all, m_all.begin() + stop); }

    const std::vector<Stop>& all() const { return m_all; }
    std::vector<double> ofRing(size_t ring) const {
        std::vector<double> shares;
        for (const Stop& stop : m_all) shares.push_back(stop[ring]);
        return shares;
    }
    /// How far it is to each of them from the first one, in the mean of these rings.
    std::vector<double> meanOf(const std::vector<size_t>& rings) const {
        std::vector<double> shares(m_all.size());
        for (size_t i = 0; i < m_all.size(); ++i)
            for (const size_t ring : rings)
                shares[i] += inTurn(m_all[i][ring] - m_all[0][ring]) / static_cast<double>(rings.size());
        return shares;
    }

 private:
    std::vector<Stop> m_all;
};

std::vector<SharesBeside> pairsOf(const std::vector<double>& first, const std::vector<double>& second) {
    std::vector<SharesBeside> pairs;
    for (size_t i = 0; i < first.size(); ++i) pairs.push_back({first[i], second[i]});
    return pairs;
}

/// The ring, drawn anew, passes these places of its way at those parameters, and begins at the first one.
void lead(zq_spline& section, const RailWays& drawn, const std::vector<double>& shares,
          const std::vector<double>& parameters) {
    std::vector<double> stops;
    for (const double share : shares)
        stops.push_back(MC_knot_near(section, drawn.parameterAt(inTurn(share) * drawn.length())));
    const double start = stops[0] < section.end() ? stops[0] : section.start(), before = drawn.shareAt(start),
                 once = section.end() - section.start();
    MC_begin_at(section, start);
    std::vector<SharesBeside> pairs{{0, 0}};
    for (size_t i = 1; i < shares.size(); ++i) {
        pairs.push_back({inTurn(shares[i] - before), parameters[i]});
        if (stops[i] < section.start()) stops[i] += once;
    }
    stops.erase(stops.begin());
    // To the last digits where it is a stop: the same for all rings.
    const auto parameterOf = [&](double way) {
        for (size_t i = 1; i < pairs.size(); ++i)
            if (areSame(pairs[i].first, way)) return pairs[i].second;
        return MC_share_beside(pairs, way);
    };
    MC_lead_corners(section, parameterOf, stops);
}

/// The same for a circle, which is turned: one arc from each place to the next.
void leadCircle(zq_spline& section, const SectionRing::Circle& circle, double turn,
                std::vector<double> shares, std::vector<double> parameters) {
    shares.push_back(1), parameters.push_back(1);
    ZqOwned<zq_spline> arcs = circle.inArcs(nurbs::pointAt(section, section.start()), shares);
    if (!arcs) return;
    zq_rotate(arcs.get(), circle.centre.data(), circle.axis.data(), turn);
    const double start = arcs->start(), once = arcs->end() - start;
    for (double& knot : arcs->knots) {
        const double share = (knot - start) / once;
        const size_t next = std::clamp<size_t>(std::ranges::upper_bound(shares, share) - shares.begin(), 1,
                                               shares.size() - 1);
        knot = start + once * std::lerp(parameters[next - 1], parameters[next],
                                        (share - shares[next - 1]) / (shares[next] - shares[next - 1]));
    }
    zq_spline* made = arcs.release();
    zq_bs_transfer(&made, &section);
}

/// Corners of rings that stand for something round go where their ways take them. Where that is all but where another ring has a joint, a
/// span between both would be a sliver.
void shareNearJoints(std::span<zq_spline* const> sections) {
    constexpr double kNear = 1e-6;
    std::vector<double> joints{0, 1};
    for (zq_spline* section : sections) {
        const double start = section->start(), once = section->end() - start;
        const auto end = section->knots.end() - section->degree;
        for (auto knot = section->knots.begin() + section->degree; knot < end;) {
            const auto next = std::upper_bound(knot, end, *knot);
            const double share = (*knot - start) / once;
            const auto near = std::ranges::lower_bound(joints, share - kNear);
            if (next - knot >= section->degree && near != joints.end() && *near < share + kNear)
                std::fill(knot, next, start + once * *near);
            else if (next - knot >= section->degree)
                joints.insert(near, share);
            knot = next;
        }
        zq_boxdel(section);
    }
}

class Row {
 public:
    explicit Row(std::span<zq_spline* const> sections) : m_sections(sections) {
        m_rings.reserve(sections.size());
        for (const zq_spline* section : sections) {
            const zq_spline& drawn = *m_drawn.emplace_back(zq_bs_copy(section));
            const size_t corners =
                m_rings.emplace_back(drawn, RingPairs::ByLength).seenCorners(std::identity()).size();
            if (corners > 0 && corners <= kMostSeenCorners) m_sharp.push_back(m_rings.size() - 1);
        }
        if (m_sharp.empty()) m_sharp.push_back(withFewestCorners());
    }

    void bringTogether() {
        const Stops stops = stopsOfSharpOnes();
        std::vector<size_t> all(m_sharp.size());
        std::iota(all.begin(), all.end(), 0);
        const std::vector<double> parameters = stops.meanOf(all);
        for (size_t i = 0; i < m_rings.size(); ++i) {
            zq_spline& section = *m_sections[i];
            const size_t next = std::ranges::lower_bound(m_sharp, i) - m_sharp.begin();
            if (next < m_sharp.size() && m_sharp[next] == i) {
                lead(section, m_rings[i].ways(), stops.ofRing(next), parameters);
                continue;
            }
            std::vector<size_t> neighbours;
            if (next > 0) neighbours.push_back(next - 1);
            if (next < m_sharp.size()) neighbours.push_back(next);
            std::vector<double> shares = stops.meanOf(neighbours);
            const RingBeside beside = between(stops, shares, neighbours, i);
            if (const auto circle = m_rings[i].circle()) {
                leadCircle(section, *circle, m_rings[i].turnLike(*circle, beside), shares, parameters);
                continue;
            }
            const double start = m_rings[i].ways().shareAt(m_rings[i].startLike(beside));
            for (double& share : shares) share = inTurn(share + start);
            lead(section, m_rings[i].ways(), shares, parameters);
        }
    }

 private:
    /// Of rings that all stand for something round.
    size_t withFewestCorners() const {
        const auto count = [](const SectionRing& ring) { return ring.corners().size() - 1; };  // none is most
        return std::ranges::min_element(m_rings, {}, count) - m_rings.begin();
    }
    /// By the way round.
    std::vector<double> cornersOf(const SectionRing& ring) const {
        std::vector<double> shares;
        for (const SeenCorner& corner : ring.seenCorners(std::identity())) shares.push_back(corner.at);
        if (!shares.empty() && shares.size() <= kMostSeenCorners) return shares;
        shares.clear();
        for (const double t : ring.corners()) shares.push_back(ring.ways().shareAt(t));
        return shares;
    }
    Carry carryAlong(size_t from, size_t to) const {
        std::vector<Carry> steps;
        for (; from != to; from += from < to ? 1 : -1)
            steps.push_back(MC_carry_between(m_rings[from], m_rings[from < to ? from + 1 : from - 1]));
        return [steps = std::move(steps)](Vector v) {
            for (const Carry& step : steps) v = step(v);
            return v;
        };
    }

    std::vector<SharesBeside> pairsBetween(size_t first, size_t second) const {
        const SectionRing &ring = m_rings[second], &before = m_rings[first];
        const Carry carried = carryAlong(first, second);
        std::vector<SharesBeside> pairs =
            MC_corners_beside(before.seenCorners(carried), ring.seenCorners(std::identity()));
        if (!pairs.empty()) return pairs;
        return {{0, ring.ways().shareAt(ring.startLike(MC_carried_beside(before, carried)))}};
    }

    /// Wherever a ring has a corner there is one, and they count from a corner that most rings have: from there all runs on evenly to both
    /// sides.
    Stops stopsOfSharpOnes() const {
        std::vector<std::vector<double>> corners;
        for (const size_t ring : m_sharp) corners.push_back(cornersOf(m_rings[ring]));
        Stops stops(corners[0]);
        for (size_t i = 1; i < m_sharp.size(); ++i) {
            stops.addRing(pairsBetween(m_sharp[i - 1], m_sharp[i]));
            for (const double corner : corners[i]) stops.add(corner);
        }
        const auto cornersAt = [&](const Stop& stop) {
            size_t count = 0;
            for (size_t ring = 0; ring < stop.size(); ++ring)
                count += std::ranges::any_of(corners[ring],
                                             [&](double corner) { return areSame(corner, stop[ring]); });
            return count;
        };
        stops.beginAt(std::ranges::max_element(stops.all(), {}, cornersAt) - stops.all().begin());
        return stops;
    }

    /// What a smooth ring runs beside: its neighbours, by the mean of their ways.
    RingBeside between(const Stops& stops, const std::vector<double>& shares,
                       const std::vector<size_t>& neighbours, size_t smooth) const {
        RingBeside beside;
        struct Neighbour {
            const SectionRing& ring;
            std::vector<SharesBeside> pairs;
            Carry carried;
        };
        std::vector<Neighbour> all;
        for (const size_t sharp : neighbours) {
            const SectionRing& ring = m_rings[m_sharp[sharp]];
            const std::vector<double> own = stops.ofRing(sharp);
            all.push_back({ring, pairsOf(shares, own), carryAlong(m_sharp[sharp], smooth)});
            std::vector<SharesBeside> back = pairsOf(own, shares);
            std::ranges::sort(back, {}, &SharesBeside::first);
            for (const double bound : ring.bounds()) beside.bounds.push_back(MC_share_beside(back, bound));
        }
        beside.bounds.insert(beside.bounds.end(), shares.begin(), shares.end());
        beside.bounds.push_back(1);
        std::ranges::sort(beside.bounds);
        beside.wayTo = [all = std::move(all)](double share) {
            Vector sum;
            for (const Neighbour& its : all)
                sum += its.carried(its.ring.wayTo(MC_share_beside(its.pairs, share)));
            return sum;
        };
        return beside;
    }

    std::span<zq_spline* const> m_sections;
    std::vector<ZqOwned<zq_spline>> m_drawn;
    std::vector<SectionRing> m_rings;  ///< as they were drawn
    std::vector<size_t> m_sharp;       ///< of the rings
};

}  // namespace

void MC_bring_unlike_together(std::span<zq_spline* const> rings) {
    Row(rings).bringTogether();
    shareNearJoints(rings);
}
