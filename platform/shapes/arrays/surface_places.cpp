/*
 * Stands copies in rows that start on a path and lead across the surfaces it lies on. For each
 * station from MS_path_stations a Row measures two Sections, one to either side, which run to the
 * border and on over neighbouring surfaces. columnsOf divides their lengths into numbered ways,
 * and Row::at turns a way back into a spot on a surface. The ground there gives place and normal,
 * CopyFrames and MS_turned the turn. A Row without a start has no sides, so `start` has to be
 * checked before it is asked for spots.
 */
#include "shapes/arrays/surface_places.h"

#include <algorithm>
#include <cmath>

#include "base/linear.h"
#include "base/rounding.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/arrays/grid_places.h"

using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

SurfaceWays waysOn(const SurfaceTrack& track, const SurfaceSpot& spot) {
    return spot.surface < track.ways.size() ? track.ways[spot.surface] : SurfaceWays();
}

struct Ground {
    Point place;
    Vector u, v, normal;
};
Ground groundAt(const SurfaceTrack& track, const SurfaceSpot& spot) {
    double P[3] = {}, u[3] = {}, v[3] = {}, normal[3] = {};
    zq_eval2_1normal(spot.u, spot.v, track.surfaces[spot.surface], ZQ_AFTER, P, u, v, normal);
    const SurfaceWays ways = waysOn(track, spot);
    // Either of the two turns the normal round; both together cancel out.
    const double side = ways.isTurned != ways.isMirrored ? -1 : 1;
    return {Point(P), Vector(u), Vector(v), Vector(normal) * side};
}

/// In parameters, the step whose way in space is the nearest to a direction.
std::array<double, 2> stepTowards(const Ground& ground, const Vector& way) {
    // Least squares: whatever `way` has across the surface's plane drops out. With u = (2, 0, 0),
    // v = (0, 1, 0) and way = (4, 3, 5), the area is 4 and the step (2, 3).
    const double uu = ground.u.length2(), vv = ground.v.length2(), uv = dot(ground.u, ground.v);
    const double area = uu * vv - uv * uv, a = dot(way, ground.u), b = dot(way, ground.v);
    // Where u or v vanishes, or both run the same way, there is no single answer. With a step of 0
    // endOf returns its own start, and the section ends.
    if (!(area > 0)) return {0, 0};
    return {(a * vv - b * uv) / area, (b * uu - a * uv) / area};
}

/// From a place to the surface's border, straight in its parameters, and on from there on its neighbours.
class Section {
 public:
    // Each round adds the part on one surface and crosses to a neighbour, for which neighbourAt
    // rewrites `step`. It is over when there is no headway or no neighbour, or after 32 surfaces.
    Section(const SurfaceTrack& track, SurfaceSpot from, std::array<double, 2> step) : m_track(track) {
        constexpr size_t kMostSurfaces = 32;
        for (size_t i = 0; i < kMostSurfaces; ++i) {
            const SurfaceSpot end = endOf(from, step);
            if (end.u == from.u && end.v == from.v) return;
            addPart(from, end);
            const auto next = neighbourAt(end, step);
            if (!next) return;
            from = *next;
        }
    }
    double length() const { return m_stations.empty() ? 0 : m_stations.back().way; }

    // Needs at least one station. Row::at sees to it: a section without any has length 0, and ways
    // on it are answered there.
    SurfaceSpot at(double way) const {
        const auto next = std::ranges::lower_bound(m_stations, way, {}, &Station::way);
        if (next == m_stations.begin()) return m_stations.front().spot;
        if (next == m_stations.end()) return m_stations.back().spot;
        // Between two stations the way runs nearly evenly. Newton's method does the rest.
        const Station& before = *std::prev(next);
        if (before.spot.surface != next->spot.surface) return next->spot;
        // The search leaves before.way < way <= next->way, so the divisor is above 0. Between
        // stations at 10 and 12, a way of 10.5 starts with a share of 0.25.
        double share = (way - before.way) / (next->way - before.way);
        for (int i = 0; i < 4; ++i) {
            const SurfaceSpot middle = between(before.spot, next->spot, share);
            // How much too far the present share reaches. Divided by the speed there, it is the
            // correction to the share.
            const double off = before.way + wayBetween(before.spot, middle) - way;
            share = std::clamp(share - off / speed(before.spot, next->spot, share), 0., 1.);
        }
        return between(before.spot, next->spot, share);
    }

 private:
    struct Station {
        SurfaceSpot spot;
        double way;
    };

    static SurfaceSpot between(const SurfaceSpot& a, const SurfaceSpot& b, double share) {
        return {a.surface, std::lerp(a.u, b.u, share), std::lerp(a.v, b.v, share)};
    }
    /// Of the straight line from one to the other, which takes a time of 1.
    double speed(const SurfaceSpot& a, const SurfaceSpot& b, double share) const {
        const Ground ground = groundAt(m_track, between(a, b, share));
        return ((b.u - a.u) * ground.u + (b.v - a.v) * ground.v).length();
    }
    // The speed integrated over a time of 1, with weights of 5, 8 and 5 eighteenths at about
    // 0.113, 0.5 and 0.887. Both spots have to be on the same surface.
    double wayBetween(const SurfaceSpot& a, const SurfaceSpot& b) const {
        constexpr double kAside = 0.774596669241483377;  // Gauss's three places
        return (5 * speed(a, b, 0.5 - kAside / 2) + 8 * speed(a, b, 0.5) +
                5 * speed(a, b, 0.5 + kAside / 2)) /
               18;
    }

    SurfaceSpot endOf(const SurfaceSpot& from, const std::array<double, 2>& step) const {
        const zq_surface& surface = *m_track.surfaces[from.surface];
        // The largest multiple of the step that stays within both ranges. From (4, 0.5) with a
        // step of (2, -0.25) and ranges of 0 to 10 and 0 to 1, u allows 3 and v allows 2, so the
        // end is (8, 0).
        double most = HUGE_VAL;
        const auto shareOf = [](double way, const zq_surface::Direction& range) {
            return std::abs(way) / (range.end() - range.start());
        };
        const double share = std::max(shareOf(step[0], surface.u), shareOf(step[1], surface.v));
        const auto limit = [&](double at, double way, const zq_surface::Direction& range) {
            // What runs along a border doesn't leave it there, however it was rounded.
            if (shareOf(way, range) <= qx::kNothing * share) return;
            if (way > 0) most = std::min(most, (range.end() - at) / way);
            if (way < 0) most = std::min(most, (range.start() - at) / way);
        };
        limit(from.u, step[0], surface.u);
        limit(from.v, step[1], surface.v);
        // A start on the border with a step that leads out has no way to go. Returning it
        // unchanged is the sign by which the constructor stops.
        if (!std::isfinite(most) || most <= 0) return from;
        return lastInFace(
            from, {from.surface, std::clamp(from.u + most * step[0], surface.u.start(), surface.u.end()),
                   std::clamp(from.v + most * step[1], surface.v.start(), surface.v.end())});
    }

    /// Rows end where a trim has ended the surface. They run on over its holes.
    SurfaceSpot lastInFace(const SurfaceSpot& from, const SurfaceSpot& to) const {
        if (!m_track.isInFace || m_track.isInFace(to)) return to;
        constexpr int kLooks = 64, kHalvings = 40;
        // Looks from the far end backwards, so that holes nearer to the path are passed over. The
        // far end itself is already known to be outside.
        int last = kLooks - 1;
        const auto isIn = [&](double share) { return m_track.isInFace(between(from, to, share)); };
        while (last >= 0 && !isIn(1. * last / kLooks)) --last;
        if (last < 0) return to;  // the path itself lies where nothing is left
        double inside = 1. * last / kLooks, outside = 1. * (last + 1) / kLooks;
        for (int i = 0; i < kHalvings; ++i) {
            const double middle = (inside + outside) / 2;
            (isIn(middle) ? inside : outside) = middle;
        }
        // `inside` was found in the face each time it moved, so the row ends on what is left of
        // the surface. The halvings have brought the two within 2^-46 of the line.
        return between(from, to, inside);
    }

    void addPart(const SurfaceSpot& from, const SurfaceSpot& to) {
        constexpr int kPerSpan = 8;
        const zq_surface& surface = *m_track.surfaces[from.surface];
        const int parts = kPerSpan * (surface.u.spans + surface.v.spans);
        // A new part starts at the way where the last one ended, so a gap between surfaces adds no
        // length. Ways don't decrease from station to station, which the search in `at` relies on.
        double way = length();
        m_stations.push_back({from, way});
        for (int i = 1; i <= parts; ++i) {
            const SurfaceSpot next = between(from, to, i / static_cast<double>(parts));
            way += wayBetween(m_stations.back().spot, next);
            m_stations.push_back({next, way});
        }
    }

    /// Where it goes on, and which way.
    std::optional<SurfaceSpot> neighbourAt(const SurfaceSpot& end, std::array<double, 2>& step) const {
        const Ground ground = groundAt(m_track, end);
        // The direction in space carries over to the neighbour; steps in parameters don't, since
        // its u and v may run otherwise.
        const Vector way = step[0] * ground.u + step[1] * ground.v;
        for (size_t i = 0; i < m_track.surfaces.size(); ++i) {
            // Surfaces that already have stations are passed over, the present one among them. So
            // a section can't turn back, or circle for ever on a ring of surfaces.
            const auto isThere = [=](const Station& station) { return station.spot.surface == i; };
            double at[2];
            if (std::ranges::any_of(m_stations, isThere) ||
                zq_cls_pt_srf(m_track.surfaces[i], ground.place.data(), at) <= 0)
                continue;
            const SurfaceSpot next{i, at[0], at[1]};
            const Ground there = groundAt(m_track, next);
            // The first surface within the gap is taken, in the track's order, even if a later one
            // is nearer.
            if (distance(there.place, ground.place) > m_track.gap) continue;
            step = stepTowards(there, way);
            return next;
        }
        return {};
    }

    const SurfaceTrack& m_track;
    std::vector<Station> m_stations;
};

/// One begins on the path and leads across the surfaces on both sides.
struct Row {
    Row(const SurfaceTrack& track, double t, SurfacePlaces::Direction direction) : start(track.spotAt(t)) {
        if (!start) return;
        const SurfaceWays ways = waysOn(track, *start);
        std::array<double, 2> step = direction == SurfacePlaces::AlongU ? ways.u : ways.v;
        if (direction == SurfacePlaces::AcrossPath) {
            double P[4] = {}, along[4] = {};
            zq_eval_bs_1(t, &track.path, P, along);
            const Ground ground = groundAt(track, *start);
            // On a mirrored surface groundAt has already turned the normal round. The second
            // change of sign cancels that, so mirroring doesn't swap the two sides of the row.
            step = stepTowards(ground, cross(ground.normal, Vector(along)) * (ways.isMirrored ? -1 : 1));
        }
        sides.emplace_back(track, *start, step);
        sides.emplace_back(track, *start, std::array{-step[0], -step[1]});
    }
    /// Below 0 on the second side. Nothing beyond its ends.
    std::optional<SurfaceSpot> at(double way) const {
        const Section& side = sides[way < 0];
        // Answers for the path itself even where both sections are empty.
        if (std::abs(way) < qx::kNothing) return start;
        if (std::abs(way) > side.length() * (1 + qx::kNothing)) return {};
        return side.at(std::abs(way));
    }

    std::optional<SurfaceSpot> start;
    std::vector<Section> sides;
};

/// The parameter that lies so far on along the path. None beyond the ends of an open one.
std::optional<double> furtherOn(const zq_spline& path, double t, double way) {
    if (way == 0) return t;
    const double whole = zq_crvd_fs_bs(&path, path.end(), ZQ_tol_dist);
    double at = zq_crvd_fs_bs(&path, t, ZQ_tol_dist) + way;
    // Brings the way back into one round, from either end. On a length of 100, 90 + 25 becomes 15,
    // and 5 - 20 becomes 85.
    if (zq_q_bs_clsd(&path)) at -= whole * std::floor(at / whole);
    if (at < -ZQ_tol_dist || at > whole + ZQ_tol_dist) return {};
    zq_crvp_fs_bs(&path, at, ZQ_tol_dist, nullptr, &t);
    return t;
}

// Numbers count from the path: 0 on it, 1, 2 and so on along the first side, -1, -2 and so on
// along the second. The way has the same sign.
struct Column {
    int number = 0;
    double way = 0;
};

std::vector<Column> columnsOf(const SurfaceTrack& track, const Row& row, const SurfacePlaces& across) {
    std::vector<Column> columns = {{}};
    const auto roomOn = [&](int side) {
        const bool isUsed = across.sides == SurfacePlaces::Both || across.sides == side;
        return isUsed ? row.sides[side].length() * across.extent[side] : 0;
    };
    // Round a pipe the last one would stand on the first, or on that of the other side.
    const auto meet = [&](double a, double b) {
        const auto from = row.at(a), to = row.at(b);
        return from && to && distance(groundAt(track, *from).place, groundAt(track, *to).place) < track.gap;
    };
    for (const int side : {0, 1}) {
        const double room = roomOn(side);
        if (!(room > ZQ_tol_dist)) continue;
        // Only where this side alone is in use and its end comes back to the path. It matters for
        // a given count, where the spacing then leaves a gap before the first column.
        const bool isRing = !(roomOn(1 - side) > ZQ_tol_dist) && meet(0, side ? -room : room);
        const double fitting = std::floor(room / across.spacing * (1 + qx::kNothing));
        const bool isByCount = across.across == SurfacePlaces::ByCount;
        // The million keeps the number within an int when the spacing is tiny.
        const double most = across.across == SurfacePlaces::BySpacingAtMost ? across.count : 1e6;
        const int count = isByCount ? across.count - 1 : static_cast<int>(std::min(fitting, most));
        // By count, a room of 60 for 4 columns gives 20, 40 and 60, but 15, 30 and 45 on a ring.
        // By spacing, a room of 10 and a spacing of 3 give 3, 6 and 9, or steps of 3.33 when
        // fitted. A limit of 2 then drops the outermost and doesn't widen the steps.
        const double spacing = isByCount         ? room / (count + isRing)
                               : across.isFitted ? room / fitting
                                                 : across.spacing;
        for (int i = 1; i <= count; ++i) {
            const double way = i * spacing;
            columns.push_back(side ? Column{-i, -way} : Column{i, way});
        }
    }
    const double first = std::ranges::max(columns, {}, &Column::way).way, last = columns.back().way;
    // With both sides in use these are the outermost columns of each. On a pipe with a room of 30
    // either way and a spacing of 10, columns 3 and -3 meet at the back, and -3 goes.
    if (columns.size() > 1 && last != first && meet(first, last)) columns.pop_back();
    return columns;
}

}  // namespace

std::vector<AffineMatrix> MS_surface_places(const SurfaceTrack& track, const PathStretch& rows,
                                            const PathPlaces& inRow, const SurfacePlaces& across) {
    std::vector<AffineMatrix> found;
    const std::vector<double> stations = MS_path_stations(track.path, rows);
    if (stations.empty()) return found;
    const CopyFrames frames(track.path, inRow.turn, stations.front());
    for (size_t r = 0; r < stations.size(); ++r) {
        const Row row(track, stations[r], across.direction);
        if (!row.start) continue;
        // Odd columns start this much further along the path. Where an open path has ended by
        // then, they are left out of the row.
        const std::optional<double> beside = furtherOn(track.path, stations[r], across.stagger);
        const Row staggered(track, beside.value_or(stations[r]), across.direction);
        const std::vector<Column> columns = columnsOf(track, row, across);
        // With a shift of 2, row 3 slides by 6, or by 2 if only every other row is shifted.
        const double shift = across.shift * (across.shiftsEveryOther ? r % 2 : r);
        for (const Column& column : columns) {
            // Compared with 0 because -1 % 2 is -1, and odd columns on the second side count too.
            const bool isStaggered = column.number % 2 != 0;
            if (isStaggered && !beside) continue;
            const Row& own = isStaggered && staggered.start ? staggered : row;
            const auto spot = own.at(column.way + shift);
            if (!spot || (!across.keepsOutside && track.isInFace && !track.isInFace(*spot))) continue;
            const Ground ground = groundAt(track, *spot);
            // Staggered columns also take their turn from the row's own station. The place that
            // comes with it is replaced below.
            AffineMatrix matrix = frames.at(stations[r], ground.normal);
            const SurfaceWays ways = waysOn(track, *spot);
            const auto along = [&](const std::array<double, 2>& way) {
                return Vector(Normal(way[0] * ground.u + way[1] * ground.v));
            };
            // Here the offset goes along the normal, then the surface's two ways, each made a unit
            // vector so that the numbers are lengths.
            const Vector offset = inRow.offset[0] * ground.normal + inRow.offset[1] * along(ways.u) +
                                  inRow.offset[2] * along(ways.v);
            matrix.setTranslation(ground.place + offset);
            PathPlaces its = inRow,
                       besidePath{.rotationStep = {across.rotationStep[0], across.rotationStep[1],
                                                   across.rotationStep[2]}};
            if (ways.isMirrored) its = its.mirrored(), besidePath = besidePath.mirrored();
            matrix.preMult(MS_turned(its.rotation, its.rotationStep, static_cast<double>(r)));
            // The number has a sign, so the second side turns the other way: with a step of 10
            // degrees, column -2 turns by -20.
            matrix.preMult(MS_turned(besidePath.rotation, besidePath.rotationStep, column.number));
            if (stations.size() > 1)
                matrix.scale(std::lerp(1, inRow.endScale, static_cast<double>(r) / (stations.size() - 1)));
            if (columns.size() > 1)
                matrix.scale(std::lerp(1, across.endScale, std::abs(column.number) / (columns.size() - 1.)));
            found.push_back(matrix);
            // Stops with one copy more than kMostCopies, so a caller can tell from the size that
            // there were too many.
            if (found.size() > kMostCopies) return found;
        }
    }
    return found;
}
