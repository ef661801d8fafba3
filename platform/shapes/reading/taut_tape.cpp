/*
 * Lays a taut tape over the front of a section and keeps how long it is at each place of the
 * outline. The constructor turns the curves into polylines, sees them along axes at 45 degrees,
 * and takes what is furthest out at even steps. A stack of touched places then gives the tape's
 * length up to each step. `end` looks for the two neighbouring places between which a length
 * falls.
 */
#include "shapes/reading/taut_tape.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "nurbs/build.h"
#include "shapes/drawn/polylines.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// In the plane, seen from the front and above: `along` runs upwards and back.
struct Seen {
    // A place 1 up and 1 back from the ground's place has `along` 1.41 and `out` 0; one that is 1
    // up and 1 to the front has them the other way round.
    double along, out;
};

// Positive where b lies below the straight line from a to c, for ascending `along`: (0, 0), (1, 0)
// and (2, 1) give 1. Zero means that they are in line.
double turn(const Seen& a, const Seen& b, const Seen& c) {
    return (b.along - a.along) * (c.out - a.out) - (b.out - a.out) * (c.along - a.along);
}

}  // namespace

TautTape::TautTape(std::span<const zq_spline* const> section, const TapeFrame& frame, double step) {
    const Vector along = (frame.up + frame.rearwards) / std::sqrt(2.),
                 out = (frame.up - frame.rearwards) / std::sqrt(2.);
    const auto seen = [&](const Point& point) {
        return Seen{dot(point - frame.ground, along), dot(point - frame.ground, out)};
    };
    std::vector<std::vector<Seen>> lines;
    double first = HUGE_VAL, last = -HUGE_VAL, foremost = HUGE_VAL;
    Vector aside;  // from the ground's place to the section's plane
    for (const zq_spline* curve : section) {
        const ZqOwned<zq_spline> polyline(MC_polyline_within(curve, step * 0.01));
        if (!polyline) continue;
        std::vector<Seen>& line = lines.emplace_back();
        for (int i = 0; i < polyline->cvCount(); ++i) {
            const double* cv = polyline->cv(i);
            const Point point = Point(cv[0], cv[1], cv[2]);
            line.push_back(seen(point));
            first = std::min(first, line.back().along), last = std::max(last, line.back().along);
            const Vector way = point - frame.ground;
            foremost = std::min(foremost, dot(way, frame.rearwards));
            // What is left across the plane is the same for each point of a plane section, so the
            // last one may set it.
            aside = way - dot(way, frame.up) * frame.up - dot(way, frame.rearwards) * frame.rearwards;
        }
    }
    const double count = (last - first) / step;
    constexpr double kMost = 1e6;
    // Without a polyline the count is minus infinity and ends here, too. Written so that numbers
    // that aren't any fail as well.
    if (!(step > 0 && count >= 0 && count < kMost)) return;

    // The outline at even places
    std::vector<double> outline(size_t(count) + 2, -HUGE_VAL);
    for (const std::vector<Seen>& line : lines)
        for (size_t k = 1; k < line.size(); ++k) {
            Seen from = line[k - 1], to = line[k];
            if (from.along > to.along) std::swap(from, to);
            const double width = to.along - from.along;
            // The even places within this piece: with steps of 10 from 0, a piece from 12 to 31
            // covers places 2 and 3. The larger `out` stays where pieces lie one behind the other.
            for (auto i = size_t(std::ceil((from.along - first) / step)); first + i * step <= to.along; ++i) {
                const double share = width > 0 ? (first + i * step - from.along) / width : 0;
                outline[i] = std::max(outline[i], std::lerp(from.out, to.out, share));
            }
        }

    // The tape touches what bulges furthest out: a stack of places, each with its length up to there. Corners count, too: the outline
    // may be steep beside them.
    std::vector<Seen> corners;
    for (const std::vector<Seen>& line : lines) corners.insert(corners.end(), line.begin(), line.end());
    std::ranges::sort(corners, {}, &Seen::along);
    struct Touched {
        Seen at;
        double length;
    };
    std::vector<Touched> tape{{seen(frame.ground + foremost * frame.rearwards), 0}};
    // Takes off the places that the tape no longer touches once it is drawn to `at`. With (0, 0)
    // and (1, 0) on the stack, (2, 1) removes the second, and the length is hypot(2, 1) = 2.24.
    // The start on the ground stays.
    const auto lengthTo = [&](const Seen& at) {
        while (tape.size() > 1 && turn(tape[tape.size() - 2].at, tape.back().at, at) >= 0) tape.pop_back();
        const Touched& before = tape.back();
        tape.push_back({at, before.length + std::hypot(at.along - before.at.along, at.out - before.at.out)});
        return tape.back().length;
    };
    const double fromGround = tape[0].at.along;
    auto corner = std::ranges::upper_bound(corners, fromGround, {}, &Seen::along);
    bool isJoined = false;
    for (size_t i = 0; i < outline.size(); ++i) {
        const Seen at{first + double(i) * step, outline[i]};
        if (at.along <= fromGround) continue;
        // Corners before this step go first, as the stack needs its places in ascending order.
        for (; corner != corners.end() && corner->along < at.along; ++corner) lengthTo(*corner);
        // No curve reaches this step: the next place that has one isn't joined with the last.
        if (at.out == -HUGE_VAL) {
            isJoined = false;
            continue;
        }
        const double length = lengthTo(at);
        m_outline.push_back(
            {frame.ground + aside + at.along * along + at.out * out, length, std::exchange(isJoined, true)});
    }
}

std::optional<Point> TautTape::end(double length) const {
    for (size_t i = 1; i < m_outline.size(); ++i) {
        const Place &before = m_outline[i - 1], &place = m_outline[i];
        // Skips pairs with a gap between them. The first pair that encloses the length is taken.
        if (!place.isJoined || before.length > length || place.length < length) continue;
        const double share =
            place.length > before.length ? (length - before.length) / (place.length - before.length) : 0;
        return before.point + share * (place.point - before.point);
    }
    return {};
}
