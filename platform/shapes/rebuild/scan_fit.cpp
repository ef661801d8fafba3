#include "shapes/rebuild/scan_fit.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/surface_walk.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/pull.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/joints/joints.h"

using qxGeom::FlatPoint;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Where a point of an outline may go.
enum class Rim : char { Inside, ConstantU, ConstantV, Corner };

struct Measured {
    Point at;
    double u = 0, v = 0;
    Rim rim = Rim::Inside;
    bool isBeyond = false;  ///< the surface ends before it
    double height = 0;
    qxLinear::Normal normal;
    double weight = 1;
};

double sizeOf(const zq_surface& surface) {
    qxLinear::Range3d box;
    for (int j = 0; j < surface.v.cvCount(); ++j)
        for (int i = 0; i < surface.u.cvCount(); ++i) box.include(Point(surface.cv(i, j)));
    return distance(box.min(), box.max());
}

class ScanPull {
 public:
    ScanPull(zq_surface& surface, std::vector<Measured> points)
        : m_surface(surface), m_points(std::move(points)), m_size(sizeOf(surface)) {}

    /// Rounds until nothing more is gained. False where there is too little to lie on.
    bool run(int mostRounds) {
        double before = HUGE_VAL;
        for (int round = 0; round < mostRounds; ++round) {
            place();
            if (!weigh()) return false;
            constexpr double kSettled = 0.01;
            if (m_rms > (1 - kSettled) * before) break;
            before = m_rms;
            if (!pull(0.01)) return false;
        }
        place();
        return weigh();
    }
    /// From parameters that are only rough: all of a distance counts.
    bool begin() { return pull(1); }

    double noise() const { return m_noise; }
    std::vector<Measured>& points() { return m_points; }

    /// How far the means of a span's sixteenths are off beyond what noise explains, at most. Spans where that is too much get a knot in
    /// their middle, in the direction in which it changes.
    double misfit(double tolerance, std::vector<double> (&knots)[2]) const;

 private:
    int spanOf(const zq_surface::Direction& d, double t) const {
        return nurbs::findSpan(d.knots.data(), d.degree, d.spans, t);
    }
    size_t blockOf(const Measured& point) const {
        return size_t(spanOf(m_surface.v, point.v)) * m_surface.u.spans + spanOf(m_surface.u, point.u);
    }

    void place();
    bool weigh();
    bool pull(double aside);

    zq_surface& m_surface;
    std::vector<Measured> m_points;
    const double m_size;
    double m_rms = 0, m_noise = 0;
};

/// To the nearest place of the surface from where it was. Points of an outline stay on their side.
void ScanPull::place() {
    const nurbs::SurfaceView view(m_surface);
    const nurbs::Window all{{m_surface.u.start(), m_surface.v.start()},
                            {m_surface.u.end(), m_surface.v.end()}};
    qxUtil::parallelFor(m_points.size(), 256, [&](size_t i) {
        Measured& point = m_points[i];
        if (point.rim != Rim::Corner) {
            nurbs::Window window = all;
            if (point.rim == Rim::ConstantU) window.from[0] = window.to[0] = point.u;
            if (point.rim == Rim::ConstantV) window.from[1] = window.to[1] = point.v;
            const nurbs::SurfacePoint at =
                nurbs::walkDown(view, point.at.data(), window, point.u, point.v, 1e-5 * m_size);
            point.u = at.u, point.v = at.v;
        }
        double derivatives[9];
        nurbs::evaluate(view, point.u, point.v, 1, derivatives);
        const Vector off = point.at - Point(derivatives);
        point.normal = qxLinear::Normal(cross(Vector(derivatives + 3), Vector(derivatives + 6)));
        point.height = dot(off, point.normal);
        const bool isAtEdge =
            point.u <= all.from[0] || point.v <= all.from[1] || point.u >= all.to[0] || point.v >= all.to[1];
        const double aside = (off - point.normal * point.height).length();
        point.isBeyond = point.rim == Rim::Inside && isAtEdge && aside > 1e-3 * m_size;
    });
}

double medianOf(std::span<float> values) {
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

/// A stray is one that its neighbours contradict, not one that the surface hasn't reached yet.
bool ScanPull::weigh() {
    constexpr double kStray = 4.685, kDeviation = 1.4826;  // Tukey's; of a median of distances
    std::vector<std::vector<float>> heights(size_t(m_surface.u.spans) * m_surface.v.spans);
    for (const Measured& point : m_points)
        if (!point.isBeyond && point.rim == Rim::Inside)
            heights[blockOf(point)].push_back(float(point.height));
    std::vector<double> middles(heights.size()), spreads(heights.size());
    qxUtil::parallelFor(heights.size(), 1, [&](size_t i) {
        if (heights[i].empty()) return;
        middles[i] = medianOf(heights[i]);
        for (float& height : heights[i]) height = std::abs(height - float(middles[i]));
        spreads[i] = medianOf(heights[i]);
    });
    std::vector<float> all;
    for (size_t i = 0; i < heights.size(); ++i)
        if (heights[i].size() > 8) all.push_back(float(spreads[i]));
    if (all.empty()) return false;
    const double usual = medianOf(all);
    m_noise = kDeviation * usual;
    double squares = 0, weights = 0;
    for (Measured& point : m_points) {
        if (point.rim != Rim::Inside) continue;
        point.weight = 0;
        if (point.isBeyond) continue;
        const size_t block = blockOf(point);
        const double spread = kStray * kDeviation * std::max(spreads[block], usual) + 1e-12 * m_size;
        const double off = (point.height - middles[block]) / spread;
        if (std::abs(off) < 1) point.weight = std::pow(1 - off * off, 2);
        squares += point.weight * point.height * point.height, weights += point.weight;
    }
    m_rms = std::sqrt(squares / std::max(weights, 1e-300));
    return weights > 0;
}

bool ScanPull::pull(double aside) {
    constexpr double kCalm = 1e-7;
    std::vector<nurbs::Pull> pulls;
    pulls.reserve(m_points.size());
    for (const Measured& point : m_points)
        if (point.weight > 0)
            pulls.push_back({point.u, point.v, point.at, point.normal, point.weight,
                             point.rim == Rim::Inside ? aside : 1});
    return pullOnto(m_surface, pulls, {}, kCalm);
}

double ScanPull::misfit(double tolerance, std::vector<double> (&knots)[2]) const {
    constexpr int kParts = 4;
    struct Part {
        double sum = 0, squares = 0, weight = 0;
    };
    const int countU = m_surface.u.spans, countV = m_surface.v.spans;
    std::vector<std::array<std::array<Part, kParts>, kParts>> blocks(size_t(countU) * countV);
    const auto partOf = [&](const zq_surface::Direction& d, double t) {
        const int span = spanOf(d, t);
        const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
        return std::clamp(int((t - from) / (to - from) * kParts), 0, kParts - 1);
    };
    for (const Measured& point : m_points) {
        if (!(point.weight > 0) || point.rim != Rim::Inside) continue;
        Part& part = blocks[blockOf(point)][partOf(m_surface.v, point.v)][partOf(m_surface.u, point.u)];
        part.sum += point.weight * point.height;
        part.squares += point.weight * point.height * point.height;
        part.weight += point.weight;
    }
    // So many deviations of a mean none of so many parts is off by chance.
    const double sure = 1 + std::sqrt(2 * std::log(double(blocks.size()) * kParts * kParts));
    std::vector<char> isCut[2] = {std::vector<char>(countU), std::vector<char>(countV)};
    double worst = 0;
    for (size_t number = 0; number < blocks.size(); ++number) {
        double most = 0, along[2] = {};
        Part sums[2][kParts];
        for (int j = 0; j < kParts; ++j)
            for (int i = 0; i < kParts; ++i) {
                const Part& part = blocks[number][j][i];
                for (Part* sum : {&sums[0][i], &sums[1][j]}) sum->sum += part.sum, sum->weight += part.weight;
                if (part.weight <= 4) continue;
                const double mean = part.sum / part.weight,
                             spread = std::max(part.squares / part.weight - mean * mean, m_noise * m_noise);
                most = std::max(most, std::abs(mean) - sure * std::sqrt(spread / part.weight));
            }
        worst = std::max(worst, most);
        if (most <= tolerance) continue;
        for (const int direction : {0, 1})
            for (const Part& sum : sums[direction])
                if (sum.weight > 0) along[direction] += std::pow(sum.sum / sum.weight, 2);
        if (along[0] >= along[1] / 2) isCut[0][number % countU] = 1;
        if (along[1] >= along[0] / 2) isCut[1][number / countU] = 1;
    }
    for (const int direction : {0, 1}) {
        const zq_surface::Direction& d = direction ? m_surface.v : m_surface.u;
        for (int span = 0; span < d.spans; ++span)
            if (isCut[direction][span])
                knots[direction].push_back((d.knots[d.degree - 1 + span] + d.knots[d.degree + span]) / 2);
    }
    return worst;
}

/// Rounds, and knots between them where they are needed. Nothing where there is too little to lie on.
std::optional<ScanFit> settle(ScanPull& pull, zq_surface& surface, const ScanFitTask& task, int rounds,
                              int refinements) {
    for (int i = 0;; ++i) {
        if (!pull.run(rounds)) return {};
        std::vector<double> knots[2];
        const ScanFit fit{pull.noise(), pull.misfit(task.tolerance, knots)};
        if (fit.deviation <= task.tolerance || i == refinements) return fit;
        bool isFiner = false;
        for (const int direction : {0, 1}) {
            const zq_surface::Direction& d = direction ? surface.v : surface.u;
            for (const double knot : knots[direction])
                if (d.spans < task.mostSpans) isFiner |= zq_srf_add_kn(knot, 1, direction, &surface, 0) > 0;
        }
        if (!isFiner) return fit;
    }
}

/// A part of the points finds the form, all of them the place.
std::optional<ScanFit> fit(zq_surface& surface, std::vector<Measured> points, bool isRough,
                           const ScanFitTask& task) {
    constexpr uint32_t kEnough = 20'000;
    const uint32_t step = std::max(1U, uint32_t(points.size()) / kEnough);
    std::vector<Measured> some;
    for (uint32_t i = 0; i < points.size(); ++i) {
        const uint32_t anywhere =
            i * 2654435761U >> 8;  // scans come in rows, which an even step might follow
        if (points[i].rim != Rim::Inside || anywhere % step == 0) some.push_back(points[i]);
    }
    const ZqOwned<zq_surface> made(zq_srf_copy(&surface));
    ScanPull rough(*made, std::move(some));
    if (isRough && !rough.begin()) return {};
    std::optional<ScanFit> result = settle(rough, *made, task, 12, 8);
    if (result && step > 1) {
        ScanPull whole(*made, std::move(points));
        result = settle(whole, *made, task, 3, 3);
    }
    if (!result) return {};
    surface.u = made->u, surface.v = made->v;
    surface.cvs = made->cvs;
    return result;
}

/// Of a scanned body the other side lies over the surface, too. What counts is within a cell's width of the nearest layer there.
void keepNearestLayer(const zq_surface& surface, std::vector<Measured>& points) {
    constexpr int kCells = 16;
    const double width = sizeOf(surface) / kCells;
    std::vector<double> nearest(kCells * kCells, HUGE_VAL);
    const auto shareOf = [](const zq_surface::Direction& d, double t) {
        return std::clamp(int((t - d.start()) / (d.end() - d.start()) * kCells), 0, kCells - 1);
    };
    const auto cellOf = [&](const Measured& point) {
        return shareOf(surface.v, point.v) * kCells + shareOf(surface.u, point.u);
    };
    for (const Measured& point : points) {
        double& least = nearest[cellOf(point)];
        least = std::min(least, std::abs(point.height));
    }
    std::erase_if(points, [&](const Measured& point) {
        return std::abs(point.height) > nearest[cellOf(point)] + width;
    });
}

}  // namespace

std::optional<ScanFit> MS_fit_to_scan(zq_surface& surface, std::span<const Point> points,
                                      const ScanFitTask& task) {
    const nurbs::SurfaceSearch search(&surface);
    if (!search.isUsable() || surface.dim != 3) return {};
    std::vector<Measured> measured(points.size());
    qxUtil::parallelFor(points.size(), 256, [&](size_t i) {
        nurbs::SurfacePoint at;
        measured[i].at = points[i];
        measured[i].weight = search.closest(points[i].data(), at);
        measured[i].u = at.u, measured[i].v = at.v, measured[i].height = at.distance;
    });
    std::erase_if(measured, [](const Measured& point) { return point.weight == 0; });
    if (measured.empty()) return {};
    keepNearestLayer(surface, measured);
    return fit(surface, std::move(measured), false, task);
}

namespace {

constexpr SurfaceEdge kEdges[] = {{false, false}, {false, true}, {true, false}, {true, true}};

/// Whole edges of two surfaces that run together.
struct Meeting {
    size_t first, second;  ///< the second one comes later
    SurfaceEdge firstEdge, secondEdge;
    bool isReversed;
    JointOrder order;
};

Point onEdge(const zq_surface& surface, SurfaceEdge edge, double share) {
    const auto [u, v] = std::pair(&surface.u, &surface.v);
    const double end = edge.atEnd;
    Point at;
    zq_eval_srf_0(std::lerp(u->start(), u->end(), edge.constantV ? share : end),
                  std::lerp(v->start(), v->end(), edge.constantV ? end : share), &surface, at.data());
    return at;
}

std::vector<Meeting> meetingsOf(std::span<zq_surface* const> surfaces) {
    std::vector<Meeting> meetings;
    for (size_t second = 1; second < surfaces.size(); ++second)
        for (size_t first = 0; first < second; ++first)
            for (const SurfaceEdge a : kEdges)
                for (const SurfaceEdge b : kEdges)
                    for (const bool isReversed : {false, true}) {
                        const zq_surface &one = *surfaces[first], &other = *surfaces[second];
                        const double near = 1e-4 * std::min(sizeOf(one), sizeOf(other));
                        const bool meet =
                            std::ranges::all_of(std::array{0., 0.3, 0.5, 1.}, [&](double share) {
                                const Point there = onEdge(other, b, share);
                                const double along = isReversed ? 1 - share : share;
                                // Their parameters may run differently inside.
                                const double mayBeOff = share == 0 || share == 1 ? near : 0.1 * sizeOf(other);
                                return distance(onEdge(one, a, along), there) < mayBeOff;
                            });
                        if (!meet || distance(onEdge(other, b, 0), onEdge(other, b, 1)) < near) continue;
                        const Joint joint = jointOnEdge(one, a);
                        const JointDeviation now =
                            measureJoint(other, b, isReversed ? reversedJoint(joint) : joint);
                        if (now.gap > near) continue;
                        constexpr double kSmooth = 0.01;
                        meetings.push_back(
                            {first, second, a, b, isReversed,
                             now.angle < kSmooth ? JointOrder::Tangent : JointOrder::Position});
                    }
    return meetings;
}

}  // namespace

std::vector<std::optional<ScanFit>> MS_fit_all_to_scan(std::span<zq_surface* const> surfaces,
                                                       std::span<const Point> points,
                                                       const ScanFitTask& task) {
    const std::vector<Meeting> meetings = meetingsOf(surfaces);
    std::vector<std::optional<ScanFit>> fits;
    for (zq_surface* surface : surfaces) fits.push_back(MS_fit_to_scan(*surface, points, task));
    for (size_t i = 0; i < surfaces.size(); ++i) {
        std::vector<JointTask> tasks;
        for (const Meeting& meeting : meetings) {
            if (meeting.second != i) continue;
            const Joint joint = jointOnEdge(*surfaces[meeting.first], meeting.firstEdge);
            tasks.push_back(
                {meeting.secondEdge, meeting.isReversed ? reversedJoint(joint) : joint, meeting.order});
        }
        constexpr JointDeviation kTolerances{.gap = 1e-4, .angle = 1e-3};
        if (!tasks.empty()) alignEdges(*surfaces[i], tasks, kTolerances, 2 * task.mostSpans);
    }
    return fits;
}

// ---- Regions

namespace {

/// The triangles that hang together with most others, their vertices numbered anew.
struct Part {
    std::vector<Point> points;
    std::vector<qxGeom::Triangle> triangles;
};
Part largestPart(const ScanRegion& region) {
    std::vector<int32_t> up(region.points.size());
    std::iota(up.begin(), up.end(), 0);
    const auto rootOf = [&](int32_t i) {
        while (up[i] != i) i = up[i] = up[up[i]];
        return i;
    };
    for (const qxGeom::Triangle& t : region.triangles)
        for (const int k : {1, 2}) {
            const auto [low, high] = std::minmax({rootOf(t[0]), rootOf(t[k])});
            up[high] = low;
        }
    std::vector<int32_t> counts(up.size());
    for (const qxGeom::Triangle& t : region.triangles) ++counts[rootOf(t[0])];
    const int32_t largest = int32_t(std::ranges::max_element(counts) - counts.begin());
    Part part;
    std::vector<int32_t> numbers(up.size(), -1);
    for (qxGeom::Triangle t : region.triangles) {
        if (rootOf(t[0]) != largest) continue;
        for (int32_t& corner : t) {
            int32_t& number = numbers[corner];
            if (number < 0)
                number = int32_t(part.points.size()), part.points.push_back(region.points[corner]);
            corner = number;
        }
        part.triangles.push_back(t);
    }
    return part;
}

/// The longest way round it.
std::vector<int32_t> outlineOf(const Part& part) {
    qxGeom::CompactMesh mesh;
    mesh.vertices.resize(part.points.size());
    mesh.triangles = part.triangles;
    std::vector<int32_t> longest;
    double most = 0;
    for (std::vector<int32_t>& ring : qxGeom::meshBoundaries(mesh)) {
        double length = distance(part.points[ring.back()], part.points[ring[0]]);
        for (size_t i = 1; i < ring.size(); ++i)
            length += distance(part.points[ring[i]], part.points[ring[i - 1]]);
        if (length > most) most = length, longest = std::move(ring);
    }
    return longest;
}

/// Of the plane that the outline lies in, more or less: its longer side first.
std::array<Vector, 2> axesOf(const Part& part, const std::vector<int32_t>& outline) {
    Eigen::Vector3d middle = Eigen::Vector3d::Zero();
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    const auto at = [&](int32_t v) { return Eigen::Vector3d(part.points[v].data()); };
    for (const int32_t v : outline) middle += at(v) / double(outline.size());
    for (const int32_t v : outline) spread += (at(v) - middle) * (at(v) - middle).transpose();
    const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(spread);
    const auto axis = [&](int i) { return Vector(solver.eigenvectors().col(i).data()); };
    return {axis(2), axis(1)};
}

/// Numbers on the outline, in its order or against it.
std::array<size_t, 4> cornersOn(const Part& part, const std::vector<int32_t>& outline,
                                std::span<const Point> wanted,
                                const std::optional<std::array<Vector, 2>>& axes) {
    std::array<size_t, 4> corners;
    const auto least = [&](auto&& rank) {
        return size_t(std::ranges::min_element(outline, {}, [&](int32_t v) { return rank(part.points[v]); }) -
                      outline.begin());
    };
    if (wanted.size() == 4) {
        for (int i = 0; i < 4; ++i)
            corners[i] = least([&](const Point& point) { return distance2(point, wanted[i]); });
        return corners;
    }
    const auto [x, y] = axes.value_or(axesOf(part, outline));
    qxLinear::Range2d box;
    const auto flat = [x = x, y = y](const Point& p) {
        return qxLinear::Point2(dot(Vector(p), x), dot(Vector(p), y));
    };
    for (const int32_t v : outline) box.include(flat(part.points[v]));
    for (int i = 0; i < 4; ++i) {
        const qxLinear::Point2 corner(i == 0 || i == 3 ? box.min()[0] : box.max()[0],
                                      i < 2 ? box.min()[1] : box.max()[1]);
        corners[i] = least([&](const Point& point) { return distance2(flat(point), corner); });
    }
    return corners;
}

}  // namespace

ScanSurface MS_surface_from_scan(const ScanRegion& region, int degree, int spans, const ScanFitTask& task) {
    ScanSurface result;
    if (region.triangles.empty()) return result;
    const Part part = largestPart(region);
    std::vector<int32_t> outline = outlineOf(part);
    if (outline.size() < 4) return result;
    std::array<size_t, 4> corners = cornersOn(part, outline, region.corners, region.axes);
    int ascents = 0;
    for (int i = 0; i < 4; ++i) ascents += corners[(i + 1) % 4] > corners[i];
    if (ascents == 1) {  // against the outline
        std::ranges::reverse(outline);
        for (size_t& corner : corners) corner = outline.size() - 1 - corner;
        ascents = 3;
    }
    std::array<size_t, 4> sorted = corners;
    std::ranges::sort(sorted);
    if (ascents != 3 || std::ranges::adjacent_find(sorted) != sorted.end()) return result;

    // The outline goes to the sides of a square, by lengths.
    constexpr FlatPoint kSquare[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    std::vector<std::pair<int, FlatPoint>> border;
    std::vector<Measured> points(part.points.size());
    for (int side = 0; side < 4; ++side) {
        const FlatPoint &from = kSquare[side], &to = kSquare[(side + 1) % 4];
        const size_t count = (corners[(side + 1) % 4] + outline.size() - corners[side]) % outline.size();
        const auto at = [&](size_t i) { return outline[(corners[side] + i) % outline.size()]; };
        std::vector<double> ways{0};
        for (size_t i = 1; i <= count; ++i)
            ways.push_back(ways.back() + distance(part.points[at(i)], part.points[at(i - 1)]));
        for (size_t i = 0; i < count; ++i) {
            const double share = ways.back() > 0 ? ways[i] / ways.back() : 0;
            border.emplace_back(
                at(i), FlatPoint{std::lerp(from[0], to[0], share), std::lerp(from[1], to[1], share)});
            points[at(i)].rim = i == 0 ? Rim::Corner : side % 2 ? Rim::ConstantU : Rim::ConstantV;
        }
        result.corners.push_back(part.points[at(0)]);
    }
    const std::vector<FlatPoint> flat = qxGeom::meshSpread({part.points, part.triangles}, border);
    if (flat.empty()) return result;
    for (size_t i = 0; i < points.size(); ++i)
        points[i].at = part.points[i], points[i].u = flat[i][0], points[i].v = flat[i][1];

    ZqOwned<zq_surface> surface(zq_bld_srf(3, degree, degree, spans, spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    if (!surface) return result;
    for (zq_surface::Direction* d : {&surface->u, &surface->v})
        for (int i = 0; i < d->knotCount(); ++i)
            d->knots[i] = std::clamp(i - d->degree + 1, 0, spans) / double(spans);
    // Flat between the corners, to begin with
    const auto middle = [](const zq_surface::Direction& d, int i) {
        return std::accumulate(d.knots.begin() + i, d.knots.begin() + i + d.degree, 0.0) / d.degree;
    };
    for (int j = 0; j < surface->v.cvCount(); ++j)
        for (int i = 0; i < surface->u.cvCount(); ++i) {
            const double u = middle(surface->u, i), v = middle(surface->v, j);
            for (int k = 0; k < 3; ++k)
                surface->cv(i, j)[k] = std::lerp(std::lerp(result.corners[0][k], result.corners[1][k], u),
                                                 std::lerp(result.corners[3][k], result.corners[2][k], u), v);
        }
    const std::optional<ScanFit> found = fit(*surface, std::move(points), true, task);
    if (!found) return result;
    result.fit = *found;
    result.surface = std::move(surface);
    return result;
}
