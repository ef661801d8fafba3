/*
 * Leaves out the spans in which a surface's rows of control points lie together, redraws straight
 * runs that slow down to a rest with evenly spread rows, and keeps a table that leads between
 * given and new parameters. The constructor runs a Steadying for u, then for v on the result of
 * the first. Steadying walks the spans in order, gathers straight ones into a leg, and strings
 * untouched parts and redrawn legs together in m_made. The stretches grow in step with it, and the
 * binary searches in givenAt and steadyAt rely on their order.
 */
#include "nurbs/surfaces/steady_surface.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "base/linear/points.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/numbers/roots.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"

namespace nurbs {

using qxLinear::Point;

/// One direction of a surface, taken apart and put together again.
class Steadying {
 public:
    using Stretch = SteadySurface::Stretch;

    Steadying(const zq_surface& s, bool v, double slack)
        : m_surface(s), m_slack(slack), m_rows(polygonOf(s, v)) {}

    /// False where the surface never stands still, or does nothing else.
    bool run() {
        constexpr double kTiny = 20;
        if (m_rows.degree < 2 || !hasCloseRows()) return false;
        m_rows = part(m_rows, m_rows.start(), m_rows.end());
        const int first = m_rows.degree - 1;
        m_evenFrom = m_rows.start();
        for (int span = 0; span < m_rows.spans; ++span) {
            const double from = m_rows.knots[first + span], to = m_rows.knots[first + span + 1];
            // Repeated knots leave spans of no length, in which there is nothing to measure.
            if (!(from < to)) continue;
            const Polygon piece = part(m_rows, from, to);
            const bool rests = isWithin(piece, m_slack);
            // A tiny bend between folds would be a part of its own, in which hardly anything can be found.
            if (!rests && isWithin(piece, kTiny * m_slack)) return false;
            // First and last row of a resting span lie together, so there is no way to take shares
            // of; it gets none and thereby ends the leg.
            const std::vector<double> shares = rests ? std::vector<double>() : sharesOf(piece);
            if (shares.empty() || !goesOn(piece)) endLeg();
            if (!shares.empty()) m_leg.push_back({piece, shares});
            // The rest itself is not copied. With one over [2, 3] of [0, 5] and no leg redrawn,
            // [0, 2] stays and [3, 5] follows it as [2, 4].
            if (rests) addEvenTo(from), m_evenFrom = to;
        }
        endLeg();
        if (!m_changes) return false;
        addEvenTo(m_rows.end());
        // Nothing is made when every span rests.
        return m_made.spans > 0;
    }

    Polygon& made() { return m_made; }
    std::vector<Stretch>& stretches() { return m_stretches; }

 private:
    int points() const { return m_rows.size / m_surface.stride(); }
    double weightAt(const double* row, int i) const {
        return m_surface.rational > 0 ? row[i * m_surface.stride() + m_surface.dim] : 1;
    }
    // Needs three coordinates, multiplied by their weight if there is one; the constructor of
    // SteadySurface turns other surfaces away beforehand.
    Point at(const double* row, int i) const {
        const double *cv = row + i * m_surface.stride(), weight = weightAt(row, i);
        return {cv[0] / weight, cv[1] / weight, cv[2] / weight};
    }
    /// How far apart rows lie where they do most.
    double width(const double* a, const double* b) const {
        double most = 0;
        for (int i = 0; i < points(); ++i) most = std::max(most, distance(at(a, i), at(b, i)));
        return most;
    }
    // Rows in the same place but with different weights don't count as together. The negated test
    // also refuses a weight that is not a number.
    bool agree(const double* a, const double* b, double slack) const {
        constexpr double kSameWeight = 1e-9;
        for (int i = 0; i < points(); ++i)
            if (!(std::abs(weightAt(a, i) - weightAt(b, i)) <= kSameWeight * std::abs(weightAt(a, i))))
                return false;
        return width(a, b) <= slack;
    }

    /// Without them there is no need to look closer.
    bool hasCloseRows() const {
        // Evenly spaced rows have a ratio near 1 and end the work here, while gaps of 0.05 and 1
        // let it go on.
        constexpr double kClose = 0.1;
        double least = HUGE_VAL, most = 0;
        for (int i = 1; i < m_rows.cvCount(); ++i) {
            const double its = width(m_rows.cv(i - 1), m_rows.cv(i));
            least = std::min(least, its), most = std::max(most, its);
        }
        return least <= kClose * most;
    }

    bool isWithin(const Polygon& piece, double slack) const {
        for (int i = 1; i < piece.cvCount(); ++i)
            if (!agree(piece.cv(0), piece.cv(i), slack)) return false;
        return true;
    }

    /// Of the way from a span's first row to its last one, for each row between. None where it doesn't run straight across.
    std::vector<double> sharesOf(const Polygon& piece) const {
        const double *start = piece.cv(0), *end = piece.cv(piece.degree);
        std::vector<double> shares;
        for (int i = 0; i <= piece.degree; ++i) {
            const double share = shareOf(piece.cv(i), start, end);
            // If first and last row are the same, as in a loop, the division is 0 / 0.
            if (!std::isfinite(share)) return {};
            // Shares must not decrease, or givenAt could find several places for one share. So 0,
            // 0.4, 0.38, 1 becomes 0, 0.4, 0.4, 1, and the check below demands that the rows still
            // fit.
            shares.push_back(std::clamp(share, shares.empty() ? 0 : shares.back(), 1.));
        }
        for (int i = 1; i < piece.degree; ++i)
            if (!agree(between(start, end, shares[i]).data(), piece.cv(i), m_slack)) return {};
        return shares;
    }
    double shareOf(const double* row, const double* start, const double* end) const {
        // Projects the row onto the way, over all coordinates of its points at once, weights
        // included. On a way from 0 to 10, a row at 3 gives 30 / 100 = 0.3.
        const std::vector<double> way = difference(end, start), to = difference(row, start);
        return std::inner_product(way.begin(), way.end(), to.begin(), 0.) /
               std::inner_product(way.begin(), way.end(), way.begin(), 0.);
    }
    std::vector<double> between(const double* start, const double* end, double share) const {
        std::vector<double> row(m_rows.size);
        for (int c = 0; c < m_rows.size; ++c) row[c] = std::lerp(start[c], end[c], share);
        return row;
    }

    /// All joints of the leg still lie on the way to the end of this span.
    bool goesOn(const Polygon& piece) const {
        // Each new span moves the end of the line, so earlier joints are tested again. An empty
        // leg passes, which lets a straight span begin one.
        return std::ranges::all_of(m_leg, [&](const Span& span) {
            const double *start = m_leg[0].rows.cv(0), *joint = span.rows.cv(piece.degree),
                         *end = piece.cv(piece.degree);
            const double share = shareOf(joint, start, end);
            return share > 0 && share < 1 && agree(between(start, end, share).data(), joint, m_slack);
        });
    }

    /// A leg that comes to a rest at an end gets rows that are spread evenly.
    void endLeg() {
        constexpr double kAtRest = 0.01;  // of a span's mean speed
        const std::vector<Span> leg = std::exchange(m_leg, {});
        if (leg.empty()) return;
        const int degree = m_rows.degree;
        // Slopes of the shares at both ends of the leg, in units of the mean speed of the span
        // there: shares 0, 1, 1 of degree 2 start at 2 and end at 0.
        const double atStart = degree * leg.front().shares[1],
                     atEnd = degree * (1 - leg.back().shares[degree - 1]);
        const auto restsWithin = [&](const Span& span) {
            return std::min(degree * span.shares[1], degree * (1 - span.shares[degree - 1])) <= kAtRest;
        };
        // Without a rest the leg stays part of what is copied untouched, as m_evenFrom has not
        // moved.
        if (std::ranges::none_of(leg, restsWithin)) return;
        const double *start = leg.front().rows.cv(0), *end = leg.back().rows.cv(degree);
        const double from = leg.front().rows.start(), givenSize = leg.back().rows.end() - from;
        // As long as it takes to run on at the speed of what lies beside it.
        const auto sizeAt = [&](const Span& span, double speed) {
            const double share =
                shareOf(span.rows.cv(degree), start, end) - shareOf(span.rows.cv(0), start, end);
            return (span.rows.end() - span.rows.start()) / (speed * share);
        };
        // A single span over [0, 1] with shares 0, 1, 1 gets 1 / (2 * 1) = 0.5, so the new piece
        // starts as fast as the given one. At rest on both ends, it keeps its given size.
        const double size = atStart > kAtRest ? sizeAt(leg.front(), atStart)
                            : atEnd > kAtRest ? sizeAt(leg.back(), atEnd)
                                              : givenSize;
        Polygon even{degree, 1, m_rows.size, {}, {}};
        even.knots.assign(degree, from), even.knots.insert(even.knots.end(), degree, from + size);
        for (int i = 0; i <= degree; ++i) {
            const std::vector<double> row = between(start, end, static_cast<double>(i) / degree);
            even.cvs.insert(even.cvs.end(), row.begin(), row.end());
        }
        std::vector<Stretch> stretches;
        double done = from;
        for (const Span& span : leg) {
            const double *first = span.rows.cv(0), *last = span.rows.cv(degree);
            // A given span gets as much of the new range as it covers of the way, which keeps the
            // joints in place.
            const double to = from + size * shareOf(last, start, end);
            // The slack as a share of this span's way. More than a half would turn the limits of
            // the clamp in givenAt round.
            stretches.push_back({done, to, span.rows.start(), span.rows.end(), span.shares,
                                 std::min(0.5, m_slack / width(first, last))});
            done = to;
        }
        // What lies before the leg has to be added first, to keep the stretches in order.
        // Afterwards m_evenFrom moves on by the given size, not the new one.
        addEvenTo(from);
        add(even, std::move(stretches));
        m_evenFrom = from + givenSize;
    }
    std::vector<double> difference(const double* a, const double* b) const {
        std::vector<double> all(m_rows.size);
        std::transform(a, a + m_rows.size, b, all.begin(), std::minus());
        return all;
    }

    /// What has been left as it is since the last change.
    void addEvenTo(double to) {
        // A rest at the very start leaves nothing to copy, but is a change all the same.
        m_changes = true;
        if (m_evenFrom < to) add(part(m_rows, m_evenFrom, to), {{m_evenFrom, to, m_evenFrom, to, {}, 0}});
    }
    void add(const Polygon& piece, std::vector<Stretch> stretches) {
        // Pieces follow each other without a gap in the new parameter, so only from and to are
        // shifted; givenFrom and givenTo stay.
        const double shift = m_made.spans > 0 ? m_made.end() - stretches[0].from : 0;
        if (m_made.spans > 0)
            append(m_made, piece);
        else
            m_made = piece;
        for (Stretch& stretch : stretches) {
            stretch.from += shift, stretch.to += shift;
            m_stretches.push_back(std::move(stretch));
        }
    }

    struct Span {
        Polygon rows;
        std::vector<double> shares;
    };

    const zq_surface& m_surface;
    const double m_slack;
    Polygon m_rows, m_made;
    std::vector<Span> m_leg;  ///< spans in a row that run straight on
    double m_evenFrom = 0;
    bool m_changes = false;
    std::vector<Stretch> m_stretches;
};

SteadySurface::SteadySurface(const zq_surface& surface, double slack) : m_given(surface) {
    if (surface.dim != 3 || surface.rational < 0) return;
    // Rows may lie together exactly beside others that only nearly do.
    for (const bool v : {false, true})
        for (const double its : {slack, std::min(slack, ZQ_tol_dist)}) {
            // Starts from what the other direction has made, or that change would be lost.
            Steadying steadying(this->surface(), v, its);
            if (!steadying.run()) continue;
            if (!m_made) m_made.reset(zq_srf_copy(&surface));
            setPolygon(*m_made, v, std::move(steadying.made()));
            // zq_set_formuv lets a periodic mark stand by a test of its own; marked open, the
            // direction is judged afresh.
            directionOf(*m_made, v).form = ZQ_FORM_OPEN;
            m_stretches[v] = std::move(steadying.stretches());
            break;
        }
    if (m_made) zq_set_formuv(m_made.get());
}

std::pair<double, double> SteadySurface::Stretch::wayAt(double x) const {
    // De Casteljau's scheme, with the shares as Bézier coefficients, stopped at two values to read
    // off the slope as well. For 0, 0, 1, 1 at 0.5 these are 0.25 and 0.75, which gives 0.5 and a
    // slope of 3 * 0.5 = 1.5.
    std::vector<double> level = shares;
    for (size_t count = level.size() - 1; count > 1; --count)
        for (size_t i = 0; i < count; ++i) level[i] = std::lerp(level[i], level[i + 1], x);
    return {std::lerp(level[0], level[1], x), (shares.size() - 1) * (level[1] - level[0])};
}

SteadySurface::Place SteadySurface::givenAt(bool v, double t) const {
    if (m_stretches[v].empty()) return {t, 1};
    // All that comes to a rest, from either side, has to come out at the same end of it.
    const double rounding = 1e-12 * (m_stretches[v].back().to - m_stretches[v].front().from);
    const auto behind = std::ranges::upper_bound(m_stretches[v], t + rounding, {}, &Stretch::from);
    const Stretch& s = behind == m_stretches[v].begin() ? *behind : behind[-1];
    if (s.shares.empty()) return {s.givenFrom + (t - s.from), 1};

    const double size = s.to - s.from, givenSize = s.givenTo - s.givenFrom;
    const double atEnd = rounding / size;  // where it would lead much further
    const auto spanAt = [&](double share) {
        // At a rest the inverse is steep: with shares 0, 0, 1 the way is x * x, so a share of
        // 1e-12 would already lead to 1e-6. Shares outside of 0 to 1 end here, too.
        if (share <= atEnd || share >= 1 - atEnd) return share < 0.5 ? 0. : 1.;
        const auto off = [&](double x) {
            const auto [value, slope] = s.wayAt(x);
            return std::pair{value - share, slope};
        };
        return rootNear(off, 0, 1, 0.5, 1e-14);
    };
    const double share = (t - s.from) / size;
    // Only the slope is taken at a distance from the ends, since it may fall to 0 there and the
    // speed would grow without bound; the place uses the share itself.
    const double slope = s.wayAt(spanAt(std::clamp(share, s.least, 1 - s.least))).second;
    return {s.givenFrom + spanAt(share) * givenSize, givenSize / (size * std::max(slope, 1e-12))};
}

double SteadySurface::steadyAt(bool v, double given) const {
    if (m_stretches[v].empty()) return given;
    const auto behind = std::ranges::upper_bound(m_stretches[v], given, {}, &Stretch::givenFrom);
    const Stretch& s = behind == m_stretches[v].begin() ? *behind : behind[-1];
    // A parameter in a rest left out behind this stretch comes out at the stretch's end, here by
    // the minimum, below by the clamp.
    if (s.shares.empty()) return std::min(s.from + (given - s.givenFrom), s.to);
    const double x = std::clamp((given - s.givenFrom) / (s.givenTo - s.givenFrom), 0., 1.);
    return std::lerp(s.from, s.to, s.wayAt(x).first);
}

}  // namespace nurbs
