/*
 * Finds the sharp edge that a mesh would have without the rounded band along a guide. Planes
 * across the guide, the stations, cut the mesh into lines; each line is split where it leaves the
 * band, a parabola is laid along either flank, and the corner is where the two meet. Stations and
 * sections are parallel lists, by the same index. One entry point sharpens the corners with
 * surfaces over the whole edge and returns them with curves of the flanks; the other draws a
 * steady curve through the corners and brings it down onto the band.
 */
#include "shapes/flanks/sharp_edge.h"

#include <Eigen/LU>
#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <ranges>

#include "base/finite.h"
#include "base/progress.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/numbers/median.h"
#include "shapes/curves/rail_frames.h"
#include "shapes/drawn/point_fit.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// How far beyond the band flanks are read, by its radius: the farther the surer, until they bend otherwise.
constexpr double kReach = 2.2;

using Flat = Eigen::Vector2d;

// A plane across the guide. Points in it are lengths from the guide along the frame's x and y.
// Beyond the ends of an open guide t runs on past the guide's own range, by which such stations
// can be told.
struct Station {
    double t = 0, radius = 0;
    RailFrame frame;
    Point at(const Flat& p) const { return frame.origin + frame.x * p[0] + frame.y * p[1]; }
};

/// A flank in its section: a parabola over the line through its ends.
struct Parabola {
    // All in the section's plane: x is a length along the line from the first point of the flank,
    // and height holds the constant, the linear and the square term over it. Negative x leads back
    // over the band, where the corner is looked for.
    Flat origin, along, up;
    Eigen::Vector3d height;
    double rest = 0;  ///< how far off its points are in the mean

    Flat at(double x) const {
        return origin + along * x + up * (height[0] + x * (height[1] + x * height[2]));
    }
    Flat slope(double x) const { return along + up * (height[1] + 2 * x * height[2]); }
};

// Both sides run outwards from the band. A side with too few points has no flank, and without both
// flanks there is no corner; a section that missed the mesh stays empty but keeps its place in the
// list.
struct Section {
    std::vector<Flat> sides[2];  ///< from where the mesh leaves the band
    std::optional<Parabola> flanks[2];
    std::optional<Flat> corner;
};

/// An open guide is followed beyond its ends, so far by the radius, in so many steps.
constexpr double kBeyond = 2;
// Half a radius each. endAtBorders() counts on exactly this many at either end.
constexpr int kStepsBeyond = 4;

std::vector<Station> stationsAlong(const zq_spline& guide, const std::function<double(double)>& radiusAt,
                                   bool isClosed) {
    constexpr int kFewest = 24, kMost = 400;
    const RailFrames frames(guide);
    const double start = guide.start(), length = guide.end() - start;
    const double radius = radiusAt(start + length / 2);
    // About two stations per radius: a length of 100 with a radius of 2 in the middle gives 100
    // steps, with a radius of 10 the least of 24. Both ends have a station, so on a ring the first
    // and the last are the same place.
    const int steps = qx::wholeWithin(2 * frames.length() / radius, kFewest, kMost);
    std::vector<Station> stations;
    for (int i = 0; i <= steps; ++i) {
        const double t = start + length * i / steps;
        stations.push_back({t, radiusAt(t), frames.at(t)});
    }
    if (isClosed) return stations;
    std::vector<Station> all;
    const auto addBeyond = [&](const Station& end, double side, int step) {
        Station next = end;
        const double way = side * step * kBeyond * end.radius / kStepsBeyond;
        next.frame.origin += end.frame.along * way;
        // The frame goes straight on and keeps its axes and its radius; t grows by the same share
        // of the guide's range as the way is of its length. A radius of 2 puts the four steps at
        // 1, 2, 3 and 4.
        next.t += way / frames.length() * length;
        all.push_back(next);
    };
    for (int step = kStepsBeyond; step > 0; --step) addBeyond(stations.front(), -1, step);
    all.insert(all.end(), stations.begin(), stations.end());
    for (int step = 1; step <= kStepsBeyond; ++step) addBeyond(stations.back(), 1, step);
    return all;
}

/// How much of the straight way from one station to the other leads along the band before the mesh ends. 0 where it doesn't end.
double shareToBorder(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places, const Station& from,
                     const Station& to) {
    const Vector way = to.frame.origin - from.frame.origin;
    const double radius = from.radius;
    constexpr double kOnIt = 1e-3;  // a border at the start is the one before it
    qx::Box box;
    for (const Point& end : {from.frame.origin, to.frame.origin})
        for (const double off : {-radius, radius}) box.include(end + Vector(off, off, off));
    double least = HUGE_VAL;
    const auto look = [&](int32_t triangle) {
        const qxGeom::Triangle& t = mesh.mesh.triangles[triangle];
        for (int k = 0; k < 3; ++k) {
            if (places.across[triangle][k] >= 0) continue;
            const Point start(mesh.mesh.vertices[t[k]].data()),
                end(mesh.mesh.vertices[t[(k + 1) % 3]].data());
            const int steps = 1 + int(2 * distance(start, end) / radius);
            for (int i = 0; i <= steps; ++i) {
                const Point at = start + (end - start) * (double(i) / steps);
                const double share = dot(at - from.frame.origin, way) / way.length2();
                // Counts only ahead of the start, up to the other station, and within a radius of
                // the straight way. The nearest such point wins, as the band ends at the first
                // border it meets.
                if (share > kOnIt && share <= 1 + kOnIt &&
                    distance(at, from.frame.origin + way * share) <= radius)
                    least = std::min(least, share);
            }
        }
        return false;
    };
    mesh.tree.find([&](const qx::Box& cell) { return distance2(cell, box) <= 0; }, look);
    return least < HUGE_VAL ? least : 0;
}

/// Beyond the guide's ends an edge goes on up to the mesh's border. Where there is none ahead, the band may end in a corner.
void endAtBorders(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                  std::vector<Station>& stations) {
    const auto drawIn = [&](auto from, auto to) {
        const double share = shareToBorder(mesh, places, *from, *to);
        // The stations after the first are drawn together by the share: at 1, 2, 3 and 4 with a
        // share of 0.5 they come to 0.5, 1, 1.5 and 2, the last of them on the border. The one
        // they start from stays.
        for (auto each = from; share > 0 && each != to;) {
            ++each;
            each->frame.origin = from->frame.origin + (each->frame.origin - from->frame.origin) * share;
            each->t = std::lerp(from->t, each->t, share);
        }
        return share > 0;
    };
    // The guide itself may end on the border, or just behind it.
    const auto bring = [&](auto end, auto last) { return !drawIn(end - 1, end) && drawIn(end, last); };
    // A border within the guide's last step draws in that one station, and those beyond it are
    // dropped. A border farther on draws in the ones beyond, and they stay. With no border at all
    // they are dropped, too.
    if (!bring(stations.end() - 1 - kStepsBeyond, stations.end() - 1))
        stations.resize(stations.size() - kStepsBeyond);
    // Reverse iterators let the same steps run towards the front, from index 4, the guide's own
    // first station. The size is read anew, as the other end may just have been cut.
    if (!bring(stations.rbegin() + ptrdiff_t(stations.size()) - 1 - kStepsBeyond, stations.rend() - 1))
        stations.erase(stations.begin(), stations.begin() + kStepsBeyond);
}

/// None where the radius vanishes.
std::vector<Station> stationsOn(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                const zq_spline& guide, const std::function<double(double)>& radiusAt,
                                bool isClosed) {
    std::vector<Station> stations = stationsAlong(guide, radiusAt, isClosed);
    // Written so that a radius that is not a number fails, too. It comes before the borders are
    // looked for, as lengths are divided by the radius there.
    if (std::ranges::any_of(stations, [](const Station& station) { return !(station.radius > 0); }))
        return {};
    if (!isClosed) endAtBorders(mesh, places, stations);
    return stations;
}

std::optional<Parabola> parabolaThrough(const std::vector<Flat>& side, double radius) {
    constexpr size_t kFewest = 6;
    const auto end = std::ranges::find_if(
        side, [&](const Flat& p) { return (p - side.front()).norm() > kReach * radius; });
    const size_t count = end - side.begin();
    if (count < kFewest) return {};
    Parabola parabola{side.front(), (side[count - 1] - side.front()).normalized(), {}, {}};
    parabola.up = Flat(-parabola.along[1], parabola.along[0]);
    Eigen::MatrixXd rows(count, 3);
    Eigen::VectorXd heights(count);
    for (size_t i = 0; i < count; ++i) {
        const Flat away = side[i] - parabola.origin;
        // Each stands for the way to it: small triangles count for less.
        const double x = away.dot(parabola.along),
                     weight = i > 0 ? std::sqrt((side[i] - side[i - 1]).norm()) : 0;
        // The weights are roots, because least squares square them again: each point counts by the
        // length of line before it, the first one not at all. Divided by the norm of the weights,
        // what is left over becomes a root mean square along the line.
        rows.row(i) << weight, weight * x, weight * x * x;
        heights[i] = weight * away.dot(parabola.up);
    }
    parabola.height = rows.colPivHouseholderQr().solve(heights);
    if (!parabola.height.allFinite()) return {};
    parabola.rest = (rows * parabola.height - heights).norm() / rows.col(0).norm();
    return parabola;
}

std::optional<Flat> meet(const Parabola& a, const Parabola& b, double radius) {
    constexpr int kSteps = 30;
    // Newton's method, from half a radius before the start of each flank, as the corner lies back
    // over the band. Straight flanks meet after one step; the second step is then next to nothing
    // and confirms it.
    double x = -radius / 2, y = -radius / 2;
    for (int i = 0; i < kSteps; ++i) {
        const Flat gap = a.at(x) - b.at(y), along = a.slope(x), other = b.slope(y);
        Eigen::Matrix2d ways;
        ways << along[0], -other[0], along[1], -other[1];
        const Flat step = ways.fullPivLu().solve(gap);
        x -= step[0], y -= step[1];
        // Nearly parallel flanks send the step far away, and a step that is not a number fails
        // here as well. Further down, a corner 4 radii or more from the guide is refused.
        if (!(step.norm() < 100 * radius)) return {};
        if (step.norm() > 1e-9 * radius) continue;
        const Flat corner = a.at(x);
        if (corner.norm() < 4 * radius) return corner;
        return {};
    }
    return {};
}

/// Lines run one way or the other: the first side goes on as the one that was there before.
void orient(std::vector<Section>& sections) {
    Flat last[2] = {Flat::Zero(), Flat::Zero()};
    for (Section& section : sections) {
        const auto wayOf = [&](int side) {
            return section.sides[side].empty() ? Flat(0, 0) : Flat(section.sides[side].front().normalized());
        };
        const Flat ways[2] = {wayOf(0), wayOf(1)};
        // Compares how well the sides go on crossed and straight. If they pointed to (1, 0) and
        // (0, 1) before and now to (0, 1) and (1, 0), crossed gives 2 and straight 0, so they are
        // swapped. The first section is compared with zeros and stays as it is.
        const bool turns =
            ways[0].dot(last[1]) + ways[1].dot(last[0]) > ways[0].dot(last[0]) + ways[1].dot(last[1]);
        if (turns) {
            std::swap(section.sides[0], section.sides[1]);
            std::swap(section.flanks[0], section.flanks[1]);
        }
        // The ways were taken before the swap, hence the other index. A missing side leaves the
        // last known direction, so a gap doesn't lose the order.
        for (const int side : {0, 1})
            if (const Flat& way = ways[turns ? 1 - side : side]; way.norm() > 0) last[side] = way;
    }
}

/// All planes in one go. Of several lines in a plane the one nearest to the guide counts. Open ends are read a little before them: the
/// mesh may end there, and not quite along the plane.
std::vector<Section> sectionsOf(const qxGeom::SortedMesh& mesh, const std::vector<Station>& stations,
                                bool isClosed, qxUtil::Progress* progress) {
    constexpr double kInset = 0.04;  // by the radius
    qxGeom::CompactMesh planes;
    const Point origin = stations[0].frame.origin;
    for (const Station& station : stations) {
        const int32_t first = int32_t(planes.vertices.size());
        const double half = 1.5 * (1 + kReach) * station.radius;
        const int inward = isClosed ? 0 : (&station == &stations.front()) - (&station == &stations.back());
        const Vector inset = station.frame.along * (inward * kInset * station.radius);
        for (const auto& [x, y] : {std::pair(-half, -half), {half, -half}, {half, half}, {-half, half}}) {
            // Vertices are floats: counted from the first station they keep their digits even far
            // from the origin, and the translation below puts the planes back.
            const Vector corner = station.at(Flat(x, y)) + inset - origin;
            planes.vertices.push_back({float(corner[0]), float(corner[1]), float(corner[2])});
        }
        planes.triangles.push_back({first, first + 1, first + 2});
        planes.triangles.push_back({first, first + 2, first + 3});
    }
    qxLinear::AffineMatrix place;
    place.setTranslation(origin);
    const qx::BoxTree tree = meshOctree(planes);

    std::vector<std::vector<Flat>> nearest(stations.size());
    std::vector<double> distances(stations.size(), HUGE_VAL);
    for (const qxGeom::MeshChain& chain : meetMeshes(mesh, {planes, tree}, place, 0, progress)) {
        // Each station has added two triangles, in the order of the list, so 14 and 15 belong to
        // station 7.
        const size_t number = chain.points[0].second.triangle / 2;
        const RailFrame& frame = stations[number].frame;
        std::vector<Flat> points;
        double away = HUGE_VAL;
        // Large triangles have points between their sides, too: else there would be too few for a flank.
        constexpr int kLeastOnFlank = 12;
        const double most = kReach * stations[number].radius / kLeastOnFlank;
        for (const auto& point : chain.points) {
            const Vector at = Point(point.first.point) - frame.origin;
            const Flat next(dot(at, frame.x), dot(at, frame.y));
            if (!points.empty()) {
                const Flat last = points.back();
                const int steps = static_cast<int>((next - last).norm() / most);
                for (int k = 1; k <= steps; ++k)
                    points.push_back(last + (next - last) * (double(k) / (steps + 1)));
            }
            points.push_back(next);
        }
        for (const Flat& point : points) away = std::min(away, point.norm());
        if (away < distances[number]) distances[number] = away, nearest[number] = std::move(points);
    }

    std::vector<Section> sections(stations.size());
    for (size_t i = 0; i < stations.size(); ++i) {
        const std::vector<Flat>& points = nearest[i];
        // A line that doesn't come within a radius of the guide isn't the band's, so its section
        // stays empty.
        if (points.empty() || distances[i] > stations[i].radius) continue;
        const double radius = stations[i].radius;
        const auto middle = std::ranges::min_element(points, {}, [](const Flat& p) { return p.norm(); });
        const auto leave = [&](auto from, auto to, std::vector<Flat>& side) {
            from = std::find_if(from, to, [&](const Flat& p) { return p.norm() > radius; });
            side.assign(from, to);
        };
        // The point nearest to the guide lies on the band and splits the line. The part before it
        // is walked backwards, so that both sides start at the band, as parabolaThrough() and
        // drawn() expect.
        leave(std::make_reverse_iterator(middle), points.rend(), sections[i].sides[0]);
        leave(middle, points.end(), sections[i].sides[1]);
        for (const int side : {0, 1})
            if (!sections[i].sides[side].empty())
                sections[i].flanks[side] = parabolaThrough(sections[i].sides[side], radius);
        if (sections[i].flanks[0] && sections[i].flanks[1])
            sections[i].corner = meet(*sections[i].flanks[0], *sections[i].flanks[1], radius);
    }
    orient(sections);
    return sections;
}

/// Where both surfaces meet in a plane, from a place on each.
std::optional<Point> meetInPlane(const zq_surface& a, const zq_surface& b, const qxLinear::Plane& plane,
                                 double share, double reach) {
    constexpr int kSteps = 30;
    // Four unknowns, u and v on either surface, and four equations: the points agree in three
    // coordinates and lie in the plane. v goes by the distance from the corner in the sections, so
    // it starts at 0, before the points of the strips begin.
    Eigen::Vector4d at(share, 0, share, 0);
    for (int i = 0; i < kSteps; ++i) {
        Point on[2];
        Vector du[2], dv[2];
        if (zq_eval2_1(at[0], at[1], &a, on[0].data(), du[0].data(), dv[0].data()) != 0 ||
            zq_eval2_1(at[2], at[3], &b, on[1].data(), du[1].data(), dv[1].data()) != 0)
            return {};
        Eigen::Matrix4d ways;
        Eigen::Vector4d gap;
        for (int k = 0; k < 3; ++k) {
            ways.row(k) << du[0][k], dv[0][k], -du[1][k], -dv[1][k];
            gap[k] = on[0][k] - on[1][k];
        }
        ways.row(3) << dot(du[0], plane.normal()), dot(dv[0], plane.normal()), 0, 0;
        gap[3] = plane.eval(on[0]);
        if (gap.norm() < 1e-9 * reach) return on[0];
        const Eigen::Vector4d step = ways.fullPivLu().solve(gap);
        at -= step;
        if (!at.allFinite() || std::abs(at[1]) > reach || std::abs(at[3]) > reach) return {};
    }
    return {};
}

/// In a section flanks are read from a line of points, over the whole edge from all of them: noise counts for little.
void improve(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
             const std::vector<Station>& stations, std::vector<Section>& sections, bool isClosed) {
    std::vector<size_t> numbers;
    for (size_t i = 0; i < sections.size(); ++i)
        if (sections[i].corner) numbers.push_back(i);
    constexpr size_t kFewest = 8;
    if (numbers.size() < kFewest) return;
    // A ring overlaps itself.
    size_t overlap = 0;
    if (isClosed && numbers.size() == sections.size()) {
        numbers.pop_back();
        overlap = numbers.size() / 6;
        const std::vector<size_t> ring = numbers;
        // With 24 places and an overlap of 4 the list becomes 4 + 24 + 5 = 33 long: the ring's
        // end, the ring, and its start again. The surfaces are thus carried across the joint, and
        // the outer parts merely support them; corners are asked for between those.
        numbers.insert(numbers.begin(), ring.end() - overlap, ring.end());
        numbers.insert(numbers.end(), ring.begin(), ring.begin() + overlap + 1);
    }
    std::vector<Point> guide;
    double radius = 0;
    for (const size_t i : numbers) {
        guide.push_back(stations[i].frame.origin);
        radius = std::max(radius, stations[i].radius);
    }
    std::vector<Point> points = MS_mesh_points_near(mesh, places, guide, (1 + kReach) * radius);
    // Takes away what is nearer to the guide than the band's radius, so that the surfaces are laid
    // through points of the flanks.
    std::erase_if(points, [&](const Point& point) {
        return std::ranges::any_of(std::views::iota(size_t(1), guide.size()), [&](size_t i) {
            const Vector way = guide[i] - guide[i - 1];
            const double length2 = way.length2();
            const double share =
                length2 > 0 ? std::clamp(dot(point - guide[i - 1], way) / length2, 0.0, 1.0) : 0;
            const double own = stations[numbers[i]].radius;
            return distance2(point, guide[i - 1] + way * share) < own * own;
        });
    });

    Strip strips[2];
    std::vector<double> shares;
    for (const int side : {0, 1}) {
        // By how far they are from the corner, as that is where the surfaces are asked.
        double from = 0, to = 0;
        // One range for all sections, as a strip has one width: it starts where the band has ended
        // in each of them, and goes on for at least 2.2 of the largest radius.
        for (const size_t i : numbers) {
            from = std::max(from, (sections[i].sides[side].front() - *sections[i].corner).norm());
            to = std::max(to, from + kReach * stations[i].radius);
        }
        std::vector<StripSection> known;
        for (const size_t i : numbers) {
            const Parabola& flank = *sections[i].flanks[side];
            const double corner = (*sections[i].corner - flank.origin).dot(flank.along);
            const auto at = [&](double away) { return stations[i].at(flank.at(corner + away)); };
            known.push_back({at(from), at((from + to) / 2), at(to)});
        }
        strips[side] = MS_lay_strip({known, from, to, 3, 32}, points);
        // Where the edge ends at a corner of a box, the strip has points from around that. Noise is in the sections, too.
        double rest = 0;
        for (const size_t i : numbers) rest += sections[i].flanks[side]->rest / double(numbers.size());
        // Gives up before any corner has been changed, so the ones from the sections stand.
        if (!strips[side].surface || strips[side].rest > 4 * rest + 1e-4 * radius) return;
        shares.assign(1, 0);
        for (size_t i = 1; i < known.size(); ++i)
            shares.push_back(shares.back() + distance(known[i][1], known[i - 1][1]));
    }
    for (size_t k = overlap; k < numbers.size() - overlap; ++k) {
        const Station& station = stations[numbers[k]];
        const qxLinear::Plane plane(station.frame.origin, qxLinear::Normal(station.frame.along));
        const std::optional<Point> better = meetInPlane(*strips[0].surface, *strips[1].surface, plane,
                                                        shares[k] / shares.back(), 4 * station.radius);
        // Far from what the section says, something else was met.
        if (!better || distance(*better, station.at(*sections[numbers[k]].corner)) > station.radius) continue;
        const Vector at = *better - station.frame.origin;
        sections[numbers[k]].corner = Flat(dot(at, station.frame.x), dot(at, station.frame.y));
    }
}

/// Its first points beyond the band, evenly spaced.
ZqOwned<zq_spline> drawn(const std::vector<Flat>& side, const Station& station,
                         const SharpEdgeOptions& options) {
    constexpr int kSteps = 5;
    if (side.size() < 2) return nullptr;
    const double step = station.radius * options.flankLength / kSteps;
    std::vector<Point> points{station.at(side[0])};
    // The way left to the next point is carried over from one stretch of the side to the next.
    // With steps of 0.4 and stretches of 1, points come at 0.4 and 0.8 of the first and then at
    // 0.2 of the second.
    double left = step;
    for (size_t i = 1; i < side.size() && points.size() <= kSteps; ++i) {
        const double way = (side[i] - side[i - 1]).norm();
        double at = 0;
        for (; way - at >= left && points.size() <= kSteps; left = step) {
            at += left;
            points.push_back(station.at(side[i - 1] + (side[i] - side[i - 1]) * (at / way)));
        }
        left -= way - at;
    }
    if (points.size() < 2) return nullptr;
    MO_FitRecord how;
    how.method = FIT_HULL;
    how.degree = options.smoothFlanks ? options.flankDegree : 1;
    how.mostSpans = options.smoothFlanks ? std::max(options.flankSpans, 1) : kSteps;
    return MO_fit_curve_geometry(points, how).curve;
}

/// By shares of the way. What lies far from the others counts for nothing.
ZqOwned<zq_spline> steadyThrough(std::vector<Point> points, std::vector<double> shares, int spans,
                                 double& rest) {
    constexpr int kDegree = 3, kRounds = 3;
    constexpr double kFar = 4;
    ZqOwned<zq_spline> curve(zq_bld_bs_kn(3, nullptr, nullptr, 0, kDegree, spans, 0, ZQ_FORM_OPEN, 1));
    if (!curve || zq_bs_chv_ln(curve.get(), shares.front(), shares.back()) != 0) return nullptr;
    for (int round = 0; round < kRounds; ++round) {
        std::vector<const double*> values;
        for (const Point& point : points) values.push_back(point.data());
        // At least three points for each control point, so a single cubic span with its four needs
        // twelve. It is checked in each round, as points drop out between them.
        if (int(points.size()) < 3 * curve->cvCount() ||
            zq_bs_lsq_fit_1(curve.get(), int(points.size()), values.data(), shares.data(), {}, 1e-9) != 0)
            return nullptr;
        std::vector<double> off;
        for (size_t i = 0; i < points.size(); ++i) {
            Point on;
            zq_eval_bs_0(shares[i], curve.get(), on.data());
            off.push_back(distance(on, points[i]));
        }
        // As it would be with more points
        rest = nurbs::median(std::vector<double>(off)) *
               std::sqrt(double(points.size()) / double(points.size() - curve->cvCount()));
        // Moves the kept ones to the front of both lists, so that each point still has its share.
        // If all are kept, another round would change nothing.
        size_t kept = 0;
        for (size_t i = 0; i < points.size(); ++i)
            if (off[i] <= kFar * rest) points[kept] = points[i], shares[kept++] = shares[i];
        if (kept == points.size()) break;
        points.resize(kept), shares.resize(kept);
    }
    return curve;
}

/// With as many spans as bring it nearer, up to where that is enough.
ZqOwned<zq_spline> steadyThrough(const std::vector<Point>& points, const std::vector<double>& shares,
                                 double enough) {
    ZqOwned<zq_spline> best;
    double least = HUGE_VAL;
    int idle = 0;  // how many times more spans have brought nothing
    for (const int spans : {1, 2, 3, 4, 6, 8, 12, 16, 24, 32, 48}) {
        double rest = 0;
        ZqOwned<zq_spline> next = steadyThrough(points, shares, spans, rest);
        if (!next) break;
        constexpr double kNearer = 0.8;
        // Rests of 1, 0.5, 0.45 and 0.42 for 1, 2, 3 and 4 spans end with 2: both 0.45 and 0.42
        // miss 0.8 * 0.5 = 0.4, and two misses in a row stop the search. Few spans keep noise out
        // of the curve.
        if (rest < kNearer * least)
            best = std::move(next), least = rest, idle = 0;
        else if (++idle == 2)
            break;
        if (least < enough) break;
    }
    return best;
}

}  // namespace

ZqOwned<zq_spline> MS_middle_of_band(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                     const zq_spline& guide, const std::function<double(double)>& radiusAt,
                                     qxUtil::Progress* progress) {
    const bool isClosed = zq_q_bs_clsd(&guide) == 1;
    const std::vector<Station> stations = stationsOn(mesh, places, guide, radiusAt, isClosed);
    if (stations.empty()) return nullptr;
    const std::vector<Section> sections = sectionsOf(mesh, stations, isClosed, progress);
    if (progress && progress->cancelled()) return nullptr;
    std::vector<Point> corners;
    std::vector<double> shares;
    const auto add = [&](double from, double to, double by) {
        for (size_t i = 0; i < stations.size(); ++i) {
            // Stations beyond the guide's ends have shares below 0 or above 1 and are left out
            // here.
            const double share = (stations[i].t - guide.start()) / (guide.end() - guide.start());
            if (!sections[i].corner || share < from || share > to) continue;
            corners.push_back(stations[i].at(*sections[i].corner)), shares.push_back(share + by);
        }
    };
    constexpr double kOverlap = 0.2;  // of a ring
    // A ring gets its last fifth again before its start and its first fifth after its end, at
    // shares from -0.2 to 1.2, so that the curve runs smoothly through the joint. The order of the
    // three calls keeps the shares rising, as steadyThrough() takes its range from the first and
    // the last. The limit just below 1 leaves out the last station, which repeats the first.
    if (isClosed) add(1 - kOverlap, 1 - 1e-9, -1);
    add(0, isClosed ? 1 - 1e-9 : 1, 0);
    if (isClosed) add(0, kOverlap, 1);
    if (corners.size() < stations.size() / 2) return nullptr;

    constexpr double kEnough = 1e-3;
    const ZqOwned<zq_spline> best = steadyThrough(corners, shares, kEnough * stations[0].radius);
    if (!best) return nullptr;
    // Down to the band
    const int count = 4 * (best->spans + 6);
    std::vector<Point> middle;
    shares.clear();
    for (int i = 0; i <= count; ++i) {
        const double share = double(i) / count, t = std::lerp(guide.start(), guide.end(), share);
        Point corner, before;
        zq_eval_bs_0(std::clamp(share, best->start(), best->end()), best.get(), corner.data());
        zq_eval_bs_0(t, &guide, before.data());
        qxGeom::MeshCoordinate foot;
        // A foot farther from the guide than the radius lies on something other than the band; one
        // of them is enough to give up the whole curve.
        if (!meshClosestPoint(mesh.mesh, mesh.tree, corner.data(), HUGE_VAL, foot) ||
            distance(Point(foot.point), before) > radiusAt(t))
            return nullptr;
        middle.emplace_back(foot.point), shares.push_back(share);
    }
    if (isClosed) middle.back() = middle.front();
    double rest = 0;
    ZqOwned<zq_spline> found = steadyThrough(middle, shares, best->spans, rest);
    // The parameters go back from shares to the guide's own range, so that t means about the same
    // place on both.
    if (!found || zq_bs_chv_ln(found.get(), guide.start(), guide.end()) != 0) return nullptr;
    if (isClosed) std::copy_n(found->cv(0), 3, found->cv(found->cvCount() - 1));
    return found;
}

std::vector<EdgeSection> MS_find_sharp_edge(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                                            const zq_spline& guide,
                                            const std::function<double(double)>& radiusAt,
                                            const SharpEdgeOptions& options, qxUtil::Progress* progress) {
    const bool isClosed = zq_q_bs_clsd(&guide) == 1;
    const std::vector<Station> stations = stationsOn(mesh, places, guide, radiusAt, isClosed);
    if (stations.empty()) return {};
    std::vector<Section> sections = sectionsOf(mesh, stations, isClosed, progress);
    if (progress && progress->cancelled()) return {};
    // Needs the sections oriented, as side 0 has to be the same flank all along the edge. It
    // changes nothing but corners; the flanks below are drawn from the cut itself.
    improve(mesh, places, stations, sections, isClosed);
    // One for each station, even where nothing was found: then the corner and perhaps the flanks
    // are empty. The list as a whole is empty if a radius vanishes or the work is cancelled.
    std::vector<EdgeSection> result;
    for (size_t i = 0; i < stations.size(); ++i) {
        const Station& station = stations[i];
        EdgeSection& section = result.emplace_back();
        section.t = station.t;
        section.plane = {station.frame.origin, qxLinear::Normal(station.frame.along)};
        for (const int side : {0, 1}) section.flanks[side] = drawn(sections[i].sides[side], station, options);
        if (sections[i].corner) section.corner = station.at(*sections[i].corner);
    }
    // To the last digit: whoever draws a curve through them knows a ring by that.
    if (isClosed && result.front().corner) result.back().corner = result.front().corner;
    return result;
}
