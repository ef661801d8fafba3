/*
 * Searches one shape for the place with the highest signed distance from another: sign 1 gives the
 * largest deviation, sign -1 the least distance. Spans of the first shape become pieces, which are
 * sampled in parallel rounds. Between rounds a single thread takes over better places, queues the
 * pieces that may still hold a higher value and halves the most promising ones. Lines and edges
 * are searched before sheets, because pieces of a sheet may be left out on the strength of what
 * the edges gave. The result carries a bound along with the place.
 */
#include <algorithm>
#include <queue>

#include "base/os/tasks.h"
#include "nurbs/distances/distances.h"
#include "nurbs/distances/feet.h"
#include "nurbs/distances/peaks.h"
#include "nurbs/meeting/gap_model.h"

// Distances are looked at in 5 by 5 places on a piece of the first shape, and bounded by the quadratic that comes nearest to them.
// The piece with the highest bound is halved next.

namespace nurbs {
namespace {

// Lower than any finite value, so it drops out of every maximum. A piece with this bound isn't
// open even while no value is known, since minus infinity isn't greater than itself.
constexpr double kNothing = -HUGE_VAL;

struct Piece {
    const MeasuredSpan* span;
    Window window;
    double bound =
        HUGE_VAL;      ///< no value on it is higher; `kNothing` for one that needn't be looked at again
    int halvedIn = 0;  ///< the direction
    bool isOnBorder = false;  ///< of what has something beside it

    bool operator<(const Piece& other) const { return bound < other.bound; }
};

/// A value at each place of a shape: the distance from another one, or the same with its sign turned.
class PeakSearch {
 public:
    // Spans point into the first shape, and the rules are kept by reference here and in the
    // counting, so the shapes and the rules must outlive the search.
    PeakSearch(const Measured& from, const Measured& to, const DeviationRules& rules, double sign)
        : m_spans(spansOf(from)), m_ground(to), m_rules(rules), m_counts(from, rules), m_sign(sign) {}

    // Starts from a place found elsewhere, so that only better ones are taken. With sign -1 an
    // infinite distance becomes `kNothing`, the same as knowing no place.
    void know(const Extreme& place) {
        m_best = place;
        m_value = m_sign * place.distance;
    }

    /// Edges come first: with them known, pieces can be left out on which the value only rises.
    std::optional<Extreme> run() {
        double bound = search(true);
        if (!(m_value > m_rules.limit)) bound = std::max(bound, search(false));
        if (m_value == kNothing) return std::nullopt;
        // Pieces within the precision of the best value were not followed, nor were those below a
        // finite limit, so the bound can't be less than either. With sign -1 it turns into a lower
        // one: distance 2 and precision 0.01 give -1.99 here and at most 1.99 in the result.
        bound = std::max({bound, m_leftOut, m_value + m_rules.precision});
        if (std::isfinite(m_rules.limit)) bound = std::max(bound, m_rules.limit);
        m_best.bound = m_sign > 0 ? bound : std::max(0.0, -bound);
        return m_best;
    }

 private:
    static constexpr int kPlaces = GapModel::kSteps;
    static constexpr size_t kMostPieces = 8000;
    static constexpr size_t kAtOnce = 32;
    static constexpr int kFewSpans = 9;  ///< five places still see on them what one control point does

    struct Place {
        Vector3 point;
        double at[2];
        Foot foot;
        bool counts = false;
        double value = 0;
    };
    struct Look {
        Piece piece;
        Place best;  ///< of those that count
    };

    // The value is kept even where the place doesn't count, because bounds need all samples. The
    // small tolerance lets places right on a trim count. Where no foot is found the value is
    // infinite.
    Place placeAt(const MeasuredSpan& span, double u, double v) const {
        Place place{.point = {}, .at = {u, v}, .foot = {}};
        double values[3] = {};
        if (!span.at(place.at, 0, values)) return place;
        place.point = vectorOf(values);
        place.foot = m_ground.footOf(place.point);
        place.value = m_sign * place.foot.distance;
        place.counts = (!span.sheet || span.sheet->contains(u, v, 1e-9)) && m_counts(place.point, place.foot);
        return place;
    }

    /// The highest bound that is left.
    double search(bool onLines) {
        std::vector<Piece> next;
        for (const MeasuredSpan& span : m_spans)
            if ((span.line != nullptr) == onLines) next.push_back({&span, span.window});
        std::priority_queue<Piece> waiting;
        size_t count = 0;
        while (!next.empty()) {
            std::vector<Look> looks(next.size());
            // Looking changes nothing in the search, and each task writes its own entry. The best
            // value changes only after the round.
            qxUtil::parallelFor(next.size(), onLines ? 4 : 1, [&](size_t i) { looks[i] = look(next[i]); });
            count += next.size();
            // All better places are taken before any piece is judged, so each is held against the
            // best value of the whole round.
            for (const Look& look : looks)
                if (look.best.counts && look.best.value > m_value) take(look);
            for (const Look& look : looks)
                if (isOpen(look.piece))
                    waiting.push(look.piece);
                else
                    m_leftOut = std::max(m_leftOut, look.piece.bound);
            next.clear();
            if (count > kMostPieces || m_value > m_rules.limit) break;
            // Halving adds two pieces or none, so a round after the first has at most 32, from 16
            // or more parents.
            while (next.size() < kAtOnce && !waiting.empty() && isOpen(waiting.top())) {
                const Piece piece = waiting.top();
                waiting.pop();
                halve(piece, next);
            }
        }
        return waiting.empty() ? kNothing : waiting.top().bound;
    }

    /// A higher value may lie there, and would matter.
    bool isOpen(const Piece& piece) const {
        // Values end at borders while they still rise: to find the last digits there would take longer than all else.
        constexpr double kShare = 1e-4;
        // With a best value of 10 and a shape of size 1000, a border piece must promise 0.011
        // more. Without the test for `kNothing`, infinities of both signs would add up to NaN and
        // close the piece.
        const double enough = piece.isOnBorder && m_value != kNothing
                                  ? kShare * (std::abs(m_value) + 0.1 * m_ground.size())
                                  : 0;
        return piece.bound > m_value + std::max(m_rules.precision, enough) &&
               (std::isinf(m_rules.limit) || piece.bound > m_rules.limit);
    }

    void take(const Look& look) {
        const Place& place = look.best;
        m_value = place.value;
        m_best.distance = place.foot.distance;
        std::copy_n(place.at, 2, m_best.at[0]);
        std::copy_n(place.foot.at, 2, m_best.at[1]);
        std::copy_n(place.point.data(), 3, m_best.places[0]);
        std::copy_n(place.foot.place.data(), 3, m_best.places[1]);
        const Measured::Line* line = look.piece.span->line;
        // The line of an edge is only a cubic close to it, so parameters and place are read again
        // from the edge itself. The distance stays the one measured from the cubic.
        if (line && line->sheet) line->edge.at(place.at[0], m_best.at[0], m_best.places[0]);
    }

    void halve(const Piece& piece, std::vector<Piece>& halves) const {
        const int d = piece.halvedIn;
        const double from = piece.window.from[d], to = piece.window.to[d];
        const Window& whole = piece.span->window;
        // Stops the halving before the middle can fall together with an end in rounding. Halves
        // keep the parent's bound only until they are looked at.
        if (to - from < 1e-9 * (whole.to[d] - whole.from[d])) return;
        Piece first = piece, second = piece;
        first.window.to[d] = second.window.from[d] = 0.5 * (from + to);
        halves.push_back(first), halves.push_back(second);
    }

    /// The places of a piece, and what they have in common.
    struct Sampled {
        Place places[kPlaces][kPlaces];
        int count = 0, counting = 0, beyond = 0;
        double highest = kNothing, leastBeyond = HUGE_VAL;
        Vector3 min = {HUGE_VAL, HUGE_VAL, HUGE_VAL}, max = -1.0 * min;  ///< of the feet
        double step = 0, way[2] = {};  ///< the longest between neighbours; of all in a row

        void note(const Place& place) {
            ++count;
            counting += place.counts;
            beyond += place.foot.beyond > 0;
            highest = std::max(highest, place.value);
            leastBeyond = std::min(leastBeyond, place.foot.beyond);
            for (int c = 0; c < 3; ++c) {
                min[c] = std::min(min[c], place.foot.place[c]);
                max[c] = std::max(max[c], place.foot.place[c]);
            }
        }
        // A line has one column of places, so only the first direction is measured and the second
        // way stays 0, which also makes lines halve in the first.
        void measureWays(int across) {
            for (int d = 0; d < (across > 1 ? 2 : 1); ++d)
                for (int i = 0; i < (d ? kPlaces : across); ++i) {
                    double row = 0;
                    for (int k = 1; k < kPlaces; ++k) {
                        const double one = length(d ? places[i][k].point - places[i][k - 1].point
                                                    : places[k][i].point - places[k - 1][i].point);
                        step = std::max(step, one), row += one;
                    }
                    way[d] = std::max(way[d], row);
                }
        }
    };

    // Shares run from -1 to 1 across the window: in one from 2 to 4, a share of 0.5 gives 3.5.
    static double atShare(const Piece& piece, int d, double share) {
        return std::lerp(piece.window.from[d], piece.window.to[d], 0.5 + 0.5 * share);
    }
    // The circle around the middle through the corners covers the whole window. If the sheet
    // doesn't come that near to the middle, no place of the piece lies on it.
    static bool isBesideSheet(const Piece& piece) {
        const Window& w = piece.window;
        const double reach = 0.5 * std::hypot(w.to[0] - w.from[0], w.to[1] - w.from[1]);
        return !piece.span->sheet->contains(atShare(piece, 0, 0), atShare(piece, 1, 0), reach);
    }

    // Bounds a piece in steps, from a coarse bound that holds anywhere to a fitted quadratic where
    // few spans lie beneath, and offers the quadratic's peak as one more place. Runs on several
    // threads at once, so it must not touch the best value.
    Look look(const Piece& piece) const {
        const int across = piece.span->directions() == 2 ? kPlaces : 1;
        Look result{piece, {}};
        result.best.value = kNothing;
        // Only the piece is given up. The best place already seen on it stays in the result and is
        // still taken.
        const auto leaveOut = [&] { return result.piece.bound = kNothing, result; };
        if (across > 1 && isBesideSheet(piece)) return leaveOut();

        const auto offer = [&](const Place& place) {
            if (place.counts && place.value > result.best.value) result.best = place;
        };
        Sampled its;
        for (int i = 0; i < kPlaces; ++i)
            for (int j = 0; j < across; ++j) {
                Place& place = its.places[i][j] =
                    placeAt(*piece.span, atShare(piece, 0, GapModel::kPlaces[i]),
                            atShare(piece, 1, GapModel::kPlaces[j]));
                if (!std::isfinite(place.value)) return leaveOut();
                offer(place);
                its.note(place);
            }
        its.measureWays(across);

        // The distance changes by no more than the way does.
        const double farFromPlace = (across > 1 ? 0.75 : 0.55) * its.step;
        result.piece.halvedIn = its.way[1] > its.way[0];
        result.piece.bound = its.highest + farFromPlace;
        if (m_sign < 0) result.piece.bound = std::min(result.piece.bound, 0.0);
        // How far a place is beside the other shape can also change by no more than the way does.
        // If even the least is larger than that, no place between the samples can count. Otherwise
        // a piece without counting places is halved until it is small against the shape.
        const bool allBeside = its.beyond == its.count && !m_rules.withBeyond;
        if (its.counting == 0 &&
            ((allBeside && its.leastBeyond > 1.1 * farFromPlace) || its.step <= 1e-3 * m_ground.size()))
            return leaveOut();
        if (m_sign > 0 && across > 1)
            result.piece.bound = std::min(result.piece.bound, boundBetween(its.places, its.step));
        // With many spans under the feet, five places could miss a bump between them, so the
        // coarse bound stays and halving goes on.
        if (m_ground.hasMoreSpansThan(kFewSpans, its.min, its.max)) return result;

        // Past an edge the distance no longer follows the surface smoothly, while the height does,
        // and a quadratic fits that better.
        const bool byHeight = its.beyond > 0 && !m_rules.withBeyond;
        result.piece.isOnBorder = byHeight || its.counting < its.count;
        const GapModel::Samples samples = samplesOf(its, across, byHeight);
        const GapModel model(samples);
        // The error of the fit widens its range: a high of 2 and an error of 0.01 give 2.04, which
        // replaces a coarse bound of 2.3 but not one of 2.03.
        const double modelled = std::max(result.best.value, model.range().high) + 4 * model.error;
        if (modelled < result.piece.bound) {
            result.piece.bound = modelled;
            if (across > 1) result.piece.halvedIn = isRougherAcross(samples);
        }
        // Where the value rises all across the piece, it has no peak inside, and higher values lie
        // in a neighbour or on an edge, which was searched before. That fails where places stop
        // counting elsewhere than at a known edge, hence the other conditions.
        const bool hasKnownEdges = piece.span->sheet && piece.span->sheet->region;
        if (hasKnownEdges && !byHeight && !m_rules.onlyMutual &&
            model.rises(GapModel::kErrorRise * model.error))
            return leaveOut();
        // The quadratic only proposes the place. The value offered is measured there anew.
        const auto [s, t] = peakOf(model, across > 1);
        offer(placeAt(*piece.span, atShare(piece, 0, s), atShare(piece, 1, t)));
        result.piece.bound = std::max(result.piece.bound, result.best.value);
        return result;
    }

    // For a line the one column is repeated, which makes the model flat in the second direction.
    GapModel::Samples samplesOf(const Sampled& its, int across, bool byHeight) const {
        GapModel::Samples samples;
        for (int i = 0; i < kPlaces; ++i)
            for (int j = 0; j < kPlaces; ++j) {
                const Place& place = its.places[i][across > 1 ? j : 0];
                samples[i][j] = byHeight ? m_sign * place.foot.height : place.value;
            }
        return samples;
    }

    /// Between two hills of the other shape, both are as far away along a ridge, which no quadratic follows. Any mean of their distances
    /// does, and is no less than the lesser one.
    double boundBetween(const Place (&places)[kPlaces][kPlaces], double step) const {
        const auto farthestFrom = [&](const Foot& foot) {
            const Foot* farthest = &foot;
            for (const auto& row : places)
                for (const Place& place : row)
                    if (length(place.foot.place - foot.place) > length(farthest->place - foot.place))
                        farthest = &place.foot;
            return farthest;
        };
        // The foot farthest from any one, and then the farthest from that, give two that lie well
        // apart without comparing all pairs.
        const Foot* hills[2] = {farthestFrom(places[0][0].foot)};
        hills[1] = farthestFrom(*hills[0]);
        // From corner to corner a piece is at most 4 steps down and 4 over. Feet more than 8 steps
        // apart have therefore jumped between separate parts of the other shape.
        const bool areApart = length(hills[0]->place - hills[1]->place) > 8 * step;
        if (!areApart || hills[0]->sheet < 0 || hills[1]->sheet < 0) return HUGE_VAL;
        GapModel::Samples heights[2];
        for (int h = 0; h < 2; ++h) {
            Vector3 min = hills[h]->place, max = min;
            for (int i = 0; i < kPlaces; ++i)
                for (int j = 0; j < kPlaces; ++j) {
                    Foot foot;
                    // Every place is measured from both hills, also where the other one is nearer.
                    // If a walk fails, infinity says that there is no bound from here.
                    if (!m_ground.footFrom(*hills[h], places[i][j].point, foot)) return HUGE_VAL;
                    heights[h][i][j] = foot.distance;
                    for (int c = 0; c < 3; ++c)
                        min[c] = std::min(min[c], foot.place[c]), max[c] = std::max(max[c], foot.place[c]);
                }
            if (m_ground.hasMoreSpansThan(kFewSpans, min, max)) return HUGE_VAL;
        }
        // The mean that rises least.
        const GapModel first(heights[0]), second(heights[1]);
        // Picks the share of the first that leaves the least slope. Slopes of -1 and 3 give a turn
        // of 4 and a share of 12 / 16 = 0.75, and the mean is level. Equal slopes give share 0,
        // kept from dividing by zero by the tiny floor.
        const double turn[2] = {second.slope[0] - first.slope[0], second.slope[1] - first.slope[1]};
        const double share = std::clamp((second.slope[0] * turn[0] + second.slope[1] * turn[1]) /
                                            std::max(turn[0] * turn[0] + turn[1] * turn[1], 1e-300),
                                        0.0, 1.0);
        GapModel::Samples means;
        for (int i = 0; i < kPlaces; ++i)
            for (int j = 0; j < kPlaces; ++j)
                means[i][j] = std::lerp(heights[1][i][j], heights[0][i][j], share);
        const GapModel mean(means);
        return mean.range().high + 4 * mean.error;
    }

    /// Whether the values are less like a quadratic along the second direction.
    static bool isRougherAcross(const GapModel::Samples& samples) {
        // Third differences vanish for a quadratic at even steps: 0, 1, 4, 9 gives 9 - 12 + 3 - 0
        // = 0. What remains shows in which direction halving helps the fit more.
        double rough[2] = {};
        for (int d = 0; d < 2; ++d)
            for (int i = 0; i < kPlaces; ++i)
                for (int k = 3; k < kPlaces; ++k) {
                    const auto at = [&](int n) { return d ? samples[i][n] : samples[n][i]; };
                    rough[d] =
                        std::max(rough[d], std::abs(at(k) - 3 * at(k - 1) + 3 * at(k - 2) - at(k - 3)));
                }
        return rough[1] > rough[0];
    }

    // If the model curves down in all directions, its top is where the slope vanishes: on a line,
    // slope 0.5 and bend -1 put it at 0.5. A top outside the piece, or none, leads to trying a
    // grid in steps of 1/8, borders included.
    static std::pair<double, double> peakOf(const GapModel& model, bool hasTwo) {
        const double det = model.bend[0] * model.bend[1] - model.twist * model.twist;
        if (hasTwo && det > 0 && model.bend[0] < 0) {
            const double s = -(model.slope[0] * model.bend[1] - model.slope[1] * model.twist) / det;
            const double t = -(model.slope[1] * model.bend[0] - model.slope[0] * model.twist) / det;
            if (std::abs(s) <= 1 && std::abs(t) <= 1) return {s, t};
        }
        if (!hasTwo && model.bend[0] < 0)
            if (const double s = -model.slope[0] / model.bend[0]; std::abs(s) <= 1) return {s, 0};
        std::pair<double, double> peak{};
        double highest = kNothing;
        constexpr int kSteps = 16;
        for (int i = 0; i <= kSteps; ++i)
            for (int j = 0; j <= (hasTwo ? kSteps : 0); ++j) {
                const double s = -1 + 2.0 * i / kSteps, t = -1 + 2.0 * j / kSteps;
                if (const double value = model.at(s, t); value > highest) highest = value, peak = {s, t};
            }
        return peak;
    }

    const std::vector<MeasuredSpan> m_spans;
    const Ground m_ground;
    const DeviationRules& m_rules;
    const DeviationCounts m_counts;
    const double m_sign;
    Extreme m_best;
    double m_value = kNothing;
    double m_leftOut = kNothing;  ///< the highest bound of pieces that weren't halved any more
};

}  // namespace

std::optional<Extreme> largestDeviation(const Measured& from, const Measured& to,
                                        const DeviationRules& rules) {
    if (from.isEmpty() || to.isEmpty()) return std::nullopt;
    return PeakSearch(from, to, rules, 1).run();
}

// With the sign turned, the highest value is the least distance. Feet past an edge have to count
// here, since the nearest place may well be on one.
std::optional<Extreme> nearestPlace(const Measured& a, const Measured& b, double precision,
                                    const Extreme& known) {
    const DeviationRules rules{.precision = precision, .withBeyond = true};
    PeakSearch search(a, b, rules, -1);
    search.know(known);
    return search.run();
}

}  // namespace nurbs
