#include "geometry/trims/window_rings.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <optional>
#include <span>
#include <utility>

#include "geometry/trims/loose_ends.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

using Curves = std::vector<MO_Curve_on_Surface*>;

/// Whoever walks along curves, and turns left wherever he can, goes round what they enclose. Where he comes to a place again, that is a ring
/// by itself.
class RingWalk {
 public:
    RingWalk(const Curves& open, const Curves& closed, bool areSidesKnown = true)
        : m_curves(open), m_open(open.size()), m_areSidesKnown(areSidesKnown) {
        constexpr double kNear = 0.01;  // of the shortest one
        m_curves.insert(m_curves.end(), closed.begin(), closed.end());
        m_areGone.assign(2 * m_curves.size(), false);
        if (!m_curves.empty()) m_ground.emplace(*DAG_get_zq_surface(m_curves[0]->surfaceNode));
        for (const MO_Curve_on_Surface* curve : m_curves) {
            UvEnds& its = m_ends.emplace_back(MO_uv_ends_of(*curve->spline));
            for (nurbs::UvPoint& end : its) end = m_ground->inLengths(end);
            m_near = std::min(m_near, kNear * std::hypot(its[1][0] - its[0][0], its[1][1] - its[0][1]));
        }
        for (size_t i = 0; i < m_curves.size(); ++i)
            for (const bool isBack : {false, true}) m_starts.emplace(m_ends[i][isBack][0], Way{i, isBack});
    }

    std::vector<PieceRing> rings() {
        for (size_t i = 0; i < m_open; ++i)
            for (const bool isBack : {false, true})
                if (mayGo({i, isBack})) goFrom({i, isBack});
        return std::move(m_rings);
    }

 private:
    struct Way {
        size_t curve;
        bool isBack;
    };
    /// On the walk, which may go over seams: its curves are moved on then, and no place is come to again by going all round a tube.
    struct Link {
        Way way;
        nurbs::UvPoint moved;
    };
    nurbs::UvPoint endOf(const Link& link, bool isLast) const {
        const nurbs::UvPoint& its = endOf(link.way, isLast);
        return {its[0] + link.moved[0], its[1] + link.moved[1]};
    }
    const nurbs::UvPoint& endOf(const Way& way, bool isLast) const {
        return m_ends[way.curve][way.isBack != isLast];
    }
    bool areOne(const nurbs::UvPoint& a, const nurbs::UvPoint& b) const {
        return std::hypot(a[0] - b[0], a[1] - b[1]) <= m_near;
    }
    /// What a curve is known to enclose lies to the left.
    bool mayGo(const Way& way) const {
        const CosInside inside = m_areSidesKnown ? MO_cos_inside(m_curves[way.curve]) : CosInside::Unknown;
        const bool isRound = inside == CosInside::Unknown ||
                             way.isBack == ((inside == CosInside::Right) == (way.curve < m_open));
        return isRound && !m_areGone[2 * way.curve + way.isBack];
    }

    void goFrom(const Way& first) {
        std::vector<Link> links;
        for (std::optional<Link> next = Link{first, {}}; next;) {
            m_areGone[2 * next->way.curve + next->way.isBack] = true;
            links.push_back(*next);
            const auto start = std::ranges::find_if(
                links, [&](const Link& its) { return areOne(endOf(its, false), endOf(links.back(), true)); });
            if (start != links.end()) {
                addRing({start, links.end()});
                links.erase(start, links.end());
            }
            next.reset();
            while (!next && !links.empty())
                if (next = after(links.back()); !next) links.pop_back();
        }
    }

    /// The first one clockwise from where this one came in.
    std::optional<Link> after(const Link& last) const {
        constexpr double kSame = 1e-3;  // the side of another window leads back there
        const double back = angleOf({last.way.curve, !last.way.isBack});
        std::optional<Link> next;
        double least = HUGE_VAL;
        const nurbs::UvPoint& place = endOf(last.way, true);
        const nurbs::UvPoint there = endOf(last, true);
        const auto look = [&](double u) {
            const auto end = m_starts.upper_bound(u + m_near);
            for (auto its = m_starts.lower_bound(u - m_near); its != end; ++its) {
                const Way& way = its->second;
                if (way.curve == last.way.curve || !mayGo(way)) continue;
                const Link link{way, m_ground->roundTo(there, endOf(way, false))};
                if (!areOne(endOf(link, false), there)) continue;
                double turn = std::remainder(back - angleOf(way), 2 * M_PI);
                if (turn < kSame) turn += 2 * M_PI;
                if (turn < least) least = turn, next = link;
            }
        };
        look(place[0]);
        if (const double round = m_ground->round(0); round > 0)
            look(place[0] - round), look(place[0] + round);
        return next;
    }
    double angleOf(const Way& way) const {
        constexpr double kBeside = 0.01;
        const nurbs::UvPoint at = placeOn(way, kBeside);
        return std::atan2(at[1] - endOf(way, false)[1], at[0] - endOf(way, false)[0]);
    }
    nurbs::UvPoint placeOn(const Way& way, double share) const {
        const zq_spline& its = *m_curves[way.curve]->spline;
        double at[4] = {};
        zq_eval_bs_0(std::lerp(its.start(), its.end(), way.isBack ? 1 - share : share), &its, at);
        return m_ground->inLengths({at[0], at[1]});
    }

    void addRing(std::span<const Link> links) {
        double area = 0;
        bool isAnyOpen = false;
        PieceRing ring;
        for (const Link& link : links) {
            const auto& [way, moved] = link;
            const int steps = 8 * m_curves[way.curve]->spline->spans;
            nurbs::UvPoint from = endOf(link, false);
            for (int i = 1; i <= steps; ++i) {
                const nurbs::UvPoint at = placeOn(way, static_cast<double>(i) / steps),
                                     to{at[0] + moved[0], at[1] + moved[1]};
                area += from[0] * to[1] - from[1] * to[0];
                from = to;
            }
            ring.push_back({m_curves[way.curve], way.isBack ? CosInside::Right : CosInside::Left});
            isAnyOpen |= way.curve < m_open;
        }
        // Two that lie on each other for a moment enclose nothing.
        if (area > m_near * m_near && ring.size() > 1 && isAnyOpen) m_rings.push_back(std::move(ring));
    }

    Curves m_curves;
    std::optional<EndsOnSurface> m_ground;
    const size_t m_open;  ///< so many of them, then the closed ones
    const bool m_areSidesKnown;
    std::vector<UvEnds> m_ends;           ///< in lengths
    std::multimap<double, Way> m_starts;  ///< by where they start along u
    double m_near = HUGE_VAL;
    std::vector<bool> m_areGone;  ///< of each curve: forwards, and back
    std::vector<PieceRing> m_rings;
};

}  // namespace

std::vector<PieceRing> MO_rings_of_pieces(const Curves& open, const Curves& closed) {
    return RingWalk(open, closed).rings();
}
std::vector<PieceRing> MO_rings_of_turned_pieces(const Curves& open) {
    return RingWalk(open, {}, false).rings();
}

void MO_add_rest_of_windows(const Dag_node* surface, Curves& curves) {
    const auto isPiece = [](const MO_Curve_on_Surface* curve) {
        return curve->flags & COS_WINDOW_PIECE && curve->surfaceNode && !DAG_is_curve_waiting(curve) &&
               !DAG_stays_curve_behind(curve);
    };
    const auto isIn = [](const Curves& all, const MO_Curve_on_Surface* curve) {
        return std::ranges::find(all, curve) != all.end();
    };
    Curves pieces, others;
    std::ranges::copy_if(curves, std::back_inserter(pieces), isPiece);
    if (pieces.empty()) return;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (isPiece(curve) && !isIn(pieces, curve)) others.push_back(curve);
    const EndsOnSurface ends(*DAG_get_zq_surface(surface));
    for (size_t i = 0; i < pieces.size(); ++i) {
        const UvEnds its = MO_uv_ends_of(*pieces[i]->spline);
        const auto next = std::ranges::stable_partition(others, [&](const MO_Curve_on_Surface* other) {
            return !ends.doMeet(its, MO_uv_ends_of(*other->spline));
        });
        pieces.insert(pieces.end(), next.begin(), next.end());
        others.erase(next.begin(), next.end());
    }
    for (const PieceRing& ring : MO_rings_of_pieces(pieces))
        if (std::ranges::any_of(ring, [&](const RingPiece& its) { return isIn(curves, its.curve); }))
            for (const RingPiece& its : ring)
                if (!isIn(curves, its.curve)) curves.push_back(its.curve);
}

/// The middle of the curve lies there, as the nearest place of the part tells.
static bool liesOnInside(const MO_Curve_on_Surface& curve, const EndsOnSurface& ground,
                         const std::vector<const MO_Curve_on_Surface*>& part) {
    constexpr int kSteps = 32;
    const auto placeOn = [&](const MO_Curve_on_Surface& its, double share, nurbs::UvPoint* along = nullptr) {
        double at[4] = {}, way[4] = {};
        zq_eval_bs_1(std::lerp(its.spline->start(), its.spline->end(), share), its.spline, at, way);
        if (along) *along = ground.inLengths({way[0], way[1]});
        return ground.inLengths({at[0], at[1]});
    };
    const nurbs::UvPoint middle = placeOn(curve, 0.5);
    double least = HUGE_VAL, leastAside = 0;
    bool isInside = false;
    for (const MO_Curve_on_Surface* its : part)
        for (int i = 0; i <= kSteps; ++i) {
            nurbs::UvPoint along{};
            const nurbs::UvPoint place = placeOn(*its, double(i) / kSteps, &along),
                                 round = ground.roundTo(place, middle);
            const double toU = middle[0] + round[0] - place[0], toV = middle[1] + round[1] - place[1],
                         far = std::hypot(toU, toV),
                         aside = (along[0] * toV - along[1] * toU) / std::hypot(along[0], along[1]);
            // Beyond a sharp corner, the side that it lies farther off tells.
            const bool isAtCorner = std::abs(far - least) <= 1e-6 * far;
            if (isAtCorner ? std::abs(aside) <= std::abs(leastAside) : far > least) continue;
            least = far, leastAside = aside;
            isInside = (aside > 0) == (MO_cos_inside(its) == CosInside::Left);
        }
    return isInside;
}

bool MO_do_bound_one_place(const std::vector<const MO_Curve_on_Surface*>& part,
                           const std::vector<const MO_Curve_on_Surface*>& other) {
    const EndsOnSurface ground(*DAG_get_zq_surface(part[0]->surfaceNode));
    return liesOnInside(*part[0], ground, other) && liesOnInside(*other[0], ground, part);
}
