/*
 * Moves the knots of sections so that corners which a surface should join lie at matching or
 * evenly spread parameters, while the sections keep their shape. `Pieces` notes the joints of a
 * section as shares of its domain, and `piecesOf` does so for all sections, or returns nothing
 * where no change is called for. The ways to the corners are then measured, targets are chosen
 * from them, and `pass` writes the new knots. Measuring has to come before `pass`, since the ways
 * refer to the old parameters.
 */
#include "shapes/chains/paired_corners.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "shapes/curves/bends.h"
#include "shapes/curves/rail_ways.h"

using qxLinear::Vector;

namespace {

/// What counts as a corner.
enum class Stops : bool { Corners, Bends };

/// Where a section's pieces end, the last one included. All numbers are shares.
class Pieces {
 public:
    /// `others` are knots that count as corners, too.
    explicit Pieces(const zq_spline& section, Stops stops = Stops::Corners,
                    std::span<const double> others = {}) {
        std::vector<double> corners = MC_corners_along(section);
        // Noted before other knots and ends of arcs join the list: only real corners make a
        // section sharp.
        m_isSharp = !corners.empty();
        corners.insert(corners.end(), others.begin(), others.end());
        if (stops == Stops::Bends)
            for (const CurveBend& bend : MC_bends_along(section)) corners.push_back(bend.t);
        const auto end = section.knots.end() - section.degree;
        for (auto knot = section.knots.begin() + section.degree; knot < end;) {
            const auto next = std::upper_bound(knot, end, *knot);
            // A knot repeated as often as the degree parts two curves: in a cubic, three equal
            // knots make a joint, two don't unless a corner is there. Corners are found by exact
            // comparison, so they have to lie on knots.
            const bool isCorner = std::ranges::count(corners, *knot) > 0,
                       isJoint = isCorner || next - knot >= section.degree;
            if (isJoint && *knot > section.start() && *knot < section.end())
                m_ends.push_back({(*knot - section.start()) / (section.end() - section.start()), isCorner,
                                  isCorner || changesSpeed(section, *knot)});
            knot = next;
        }
        // The beginning of a ring is counted here. The end, added next, isn't, though it is stored
        // as a corner so that the last side has one to run to.
        m_corners = std::ranges::count(m_ends, true, &End::isCorner) +
                    (zq_q_bs_clsd(&section) != 0 && MC_begins_at_corner(section));
        m_ends.push_back({1, true, true});
    }

    /// With that in which a ring begins.
    size_t corners() const { return m_corners; }
    /// A ring with a side in two pieces, or that begins within one, passes it in more than its share. Smooth ones stay as they go together.
    bool mayBeginAtAny() const { return !m_isSharp || m_corners == felt().size(); }
    bool goesWith(const Pieces& other) const {
        constexpr double kSame = 1e-9;
        return std::ranges::equal(felt(), other.felt(), [](const End& a, const End& b) {
            return std::abs(a.at - b.at) < kSame && a.isCorner == b.isCorner;
        });
    }

    std::vector<double> cornerPlaces() const {
        std::vector<double> found;
        for (const End& end : m_ends)
            if (end.isCorner && end.at < 1) found.push_back(end.at);
        return found;
    }
    /// How far it is along the section to its corners, and to its end.
    std::vector<double> waysToCorners(const zq_spline& section, const RailWays& ways) const {
        std::vector<double> found;
        for (const End& end : m_ends)
            if (end.isCorner) found.push_back(ways.shareAt(parameterAt(section, end.at)));
        return found;
    }
    /// Between its corners it turns by the same angles.
    bool turnsLike(const zq_spline& section, const Pieces& other, const zq_spline& its) const {
        return std::ranges::equal(turnsOf(section), other.turnsOf(its), MC_turns_alike);
    }
    /// Takes corners from these ways to those parameters, and what lies between along with them.
    void pass(zq_spline& section, const RailWays& ways, const std::vector<double>& own,
              const std::vector<double>& corners) const {
        // Two matching lists of shares, old and new, between which the knots are interpolated.
        // `own` and `corners` need one entry for each inner corner and one for the end.
        std::vector<double> from{0}, to{0};
        for (size_t side = 0; const End& end : m_ends) {
            const double before = side ? own[side - 1] : 0, start = side ? corners[side - 1] : 0,
                         way = ways.shareAt(parameterAt(section, end.at));
            from.push_back(end.at);
            // A joint keeps its share of the way within its side. With a corner moved from 0.5 to
            // 0.4, a joint at way 0.25 goes to 0.2, and one at 0.75 to 0.7.
            to.push_back(std::lerp(start, corners[side], (way - before) / (own[side] - before)));
            side += end.isCorner;
        }
        zq_bs_mek(&section);
        // With as many knots as the degree at each joint, the curves on both sides are
        // independent, and stretching the knots of each changes its speed but not its shape.
        for (const End& end : m_ends)
            if (end.at < 1) zq_bs_add_kn(parameterAt(section, end.at), section.degree, &section);
        const double start = section.start(), length = section.end() - start;
        for (double& knot : section.knots) {
            const double share = (knot - start) / length;
            // The first knots have share 0, for which the search gives index 0. No stretch lies
            // before that, so they use the first one.
            const size_t next =
                std::clamp<size_t>(std::ranges::lower_bound(from, share) - from.begin(), 1, from.size() - 1);
            knot = start + length * std::lerp(to[next - 1], to[next],
                                              (share - from[next - 1]) / (from[next] - from[next - 1]));
        }
        zq_boxdel(&section);
    }

 private:
    struct End {
        double at;
        bool isCorner, isFelt;
    };
    /// Behind a corner, or a joint of two curves, parameters may run at another speed. A mere point on a line changes nothing.
    std::vector<End> felt() const {
        std::vector<End> ends = m_ends;
        std::erase_if(ends, [](const End& end) { return !end.isFelt; });
        return ends;
    }
    // Compares the way just before the knot with that just behind it, relative to the length of
    // the first, so the size of the section doesn't matter.
    static bool changesSpeed(const zq_spline& section, double t) {
        constexpr double kSame = 1e-6;
        double at[4], way[4];
        zq_eval1_0tk(t, &section, -1, at, way);
        const Vector before(way);
        zq_eval1_0tk(t, &section, 1, at, way);
        return (Vector(way) - before).length() > kSame * before.length();
    }
    std::vector<double> turnsOf(const zq_spline& section) const {
        std::vector<double> turns;
        double from = 0;
        for (const End& end : m_ends)
            if (end.isCorner)
                turns.push_back(MC_turn_between(section, parameterAt(section, std::exchange(from, end.at)),
                                                parameterAt(section, end.at)));
        return turns;
    }
    static double parameterAt(const zq_spline& section, double share) {
        return std::lerp(section.start(), section.end(), share);
    }

    // Ascending, and never empty once built: the last lies at 1.
    std::vector<End> m_ends;
    size_t m_corners = 0;
    bool m_isSharp = false;
};

/// None where they go together as they are, or none of them has a corner. `mayBeginElsewhere`: they have to do so from each corner on.
std::vector<Pieces> piecesOf(std::span<zq_spline* const> sections, bool mayBeginElsewhere) {
    std::vector<Pieces> all;
    const auto take = [&](Stops stops) {
        all.clear();
        for (const zq_spline* section : sections) all.emplace_back(*section, stops);
    };
    // Ends of arcs count only if all sections turn alike between them. One that differs from the
    // first, in number or angle, brings all back to real corners.
    take(Stops::Bends);
    for (size_t i = 1; i < all.size(); ++i)
        if (!all[i].turnsLike(*sections[i], all[0], *sections[0])) {
            take(Stops::Corners);
            break;
        }
    const auto isSmooth = [](const Pieces& its) { return its.corners() == 0; };
    const auto goesWithFirst = [&](const Pieces& its) {
        return its.goesWith(all[0]) && (!mayBeginElsewhere || its.mayBeginAtAny());
    };
    if (std::ranges::all_of(all, isSmooth) || std::ranges::all_of(all, goesWithFirst)) return {};
    return all;
}

}  // namespace

bool MC_begins_at_corner(const zq_spline& ring, double cosine) {
    // Taken just inside the end, where the ring arrives. If either side has no direction, there is
    // no corner. A right angle has the cosine 0 and counts if the limit is above that.
    Vector before = nurbs::wayAt(ring, ring.end() - 1e-9 * (ring.end() - ring.start())),
           behind = nurbs::wayAt(ring, ring.start());
    return before.normalize() && behind.normalize() && dot(before, behind) < cosine;
}

void MC_pass_evenly(std::span<zq_spline* const> sections) {
    const std::vector<Pieces> all = piecesOf(sections, true);
    for (size_t i = 0; i < all.size(); ++i) {
        const RailWays ways(*sections[i]);
        // Shares of the way serve as both old and new places: a rectangle with sides of 3, 1, 3
        // and 1 gets its inner corners at 0.375, 0.5 and 0.875.
        const std::vector<double> corners = all[i].waysToCorners(*sections[i], ways);
        all[i].pass(*sections[i], ways, corners, corners);
    }
}

void MC_pair_corners(std::span<zq_spline* const> sections) {
    const std::vector<Pieces> all = piecesOf(sections, false);
    if (std::ranges::any_of(all, [&](const Pieces& its) { return its.corners() != all[0].corners(); }))
        return;
    std::vector<RailWays> ways;
    std::vector<std::vector<double>> own;
    std::vector<double> corners;  // in the middle of where they all have them
    for (size_t i = 0; i < all.size(); ++i) {
        own.push_back(all[i].waysToCorners(*sections[i], ways.emplace_back(*sections[i])));
        corners.resize(own[0].size());
        // Equal counts aren't enough: a ring with three inner corners that begins at a fourth has
        // four entries, one with four inner corners that begins within a side has five. Nothing
        // has been changed yet, so all sections stay as they were.
        if (own[i].size() != corners.size()) return;
        // Corners at 0.4 and 0.6 of the way in two sections both go to 0.5.
        for (size_t k = 0; k < corners.size(); ++k) corners[k] += own[i][k] / static_cast<double>(all.size());
    }
    for (size_t i = 0; i < all.size(); ++i) all[i].pass(*sections[i], ways[i], own[i], corners);
}

std::vector<double> MC_paired_places(std::span<const zq_spline* const> sections) {
    constexpr double kSame = 1e-9;
    const Pieces first(*sections[0], Stops::Bends);
    std::vector<double> places = first.cornerPlaces();
    const auto goesWithFirst = [&](const zq_spline* section) {
        const Pieces its(*section, Stops::Bends);
        return std::ranges::equal(its.cornerPlaces(), places,
                                  [](double a, double b) { return std::abs(a - b) < kSame; }) &&
               its.turnsLike(*section, first, *sections[0]);
    };
    if (!std::ranges::all_of(sections.subspan(1), goesWithFirst)) places.clear();
    return places;
}

void MC_lead_corners(zq_spline& section, const std::function<double(double)>& lead,
                     std::span<const double> others) {
    zq_bs_mek(&section);
    for (const double t : others) zq_bs_add_kn(t, section.degree, &section);
    const Pieces its(section, Stops::Corners, others);
    const RailWays ways(section);
    const std::vector<double> own = its.waysToCorners(section, ways);
    std::vector<double> corners = own;
    // `lead` has to keep the order of the shares, or the knots would no longer ascend. The end
    // goes to 1 whatever it answers.
    std::ranges::transform(corners, corners.begin(), lead);
    corners.back() = 1;
    its.pass(section, ways, own, corners);
}
