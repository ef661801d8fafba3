/*
 * Settles a surface on scanned points in rounds: the points are placed on it, weighed against
 * their neighbours, and then pull its control points. Each step reads what the one before left in
 * the points, so the order is fixed. Once the rounds gain little, the means of small parts of each
 * span tell where a knot is missing, and the rounds begin again on the finer surface. A large scan
 * is settled first by a sample and then by all its points. The work is done on a copy, and the
 * caller's surface changes only on success.
 */
#include "shapes/rebuild/scan_pull.h"

#include <algorithm>
#include <cmath>

#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "nurbs/closest/surface_walk.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/pull.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/surfaces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// It changes the surface that it refers to, which must outlive it. Spans are read anew each time,
// so knots may be added between two runs.
class ScanPull {
 public:
    ScanPull(zq_surface& surface, std::vector<ScanPoint> points, const std::optional<Vector>& along)
        : m_surface(surface), m_points(std::move(points)), m_along(along), m_size(MS_hull_size(surface)) {}

    /// Rounds until nothing more is gained. False where there is too little to lie on.
    bool run(int mostRounds) {
        double before = HUGE_VAL;
        for (int round = 0; round < mostRounds; ++round) {
            place();
            if (!weigh()) return false;
            constexpr double kSettled = 0.01;
            // Less than a hundredth gained ends the rounds: after 0.200, anything above 0.198
            // does.
            if (m_rms > (1 - kSettled) * before) break;
            before = m_rms;
            // What a point is off across its normal hardly counts here, so the surface can slide
            // beneath the points.
            if (!pull(0.01)) return false;
        }
        // The last pull has made heights and weights stale, and both the noise and the misfit are
        // read from them.
        place();
        return weigh();
    }
    /// From parameters that are only rough: all of a distance counts.
    bool begin() { return pull(1); }

    double noise() const { return m_noise; }
    std::vector<ScanPoint>& points() { return m_points; }

    /// How far the means of a span's sixteenths are off beyond what noise explains, at most. Spans where that is too much get a
    /// knot in their middle, in the direction in which it changes.
    double misfit(double tolerance, std::vector<double> (&knots)[2]) const;

 private:
    int spanOf(const zq_surface::Direction& d, double t) const {
        return nurbs::findSpan(d.knots.data(), d.degree, d.spans, t);
    }
    // Blocks run along u first: with 5 spans in u, span 2 in v and 3 in u make block 13. The
    // misfit takes this apart again by remainder and quotient.
    size_t blockOf(const ScanPoint& point) const {
        return size_t(spanOf(m_surface.v, point.v)) * m_surface.u.spans + spanOf(m_surface.u, point.u);
    }

    void place();
    bool weigh();
    bool pull(double aside);

    zq_surface& m_surface;
    std::vector<ScanPoint> m_points;
    const std::optional<Vector> m_along;  ///< the only way to move
    const double m_size;
    double m_rms = 0, m_noise = 0;
};

/// Without its heights along a direction.
ZqOwned<zq_surface> flattened(const zq_surface& surface, const Vector& along) {
    ZqOwned<zq_surface> flat(zq_srf_copy(&surface));
    for (int j = 0; j < flat->v.cvCount(); ++j)
        for (int i = 0; i < flat->u.cvCount(); ++i) {
            double* cv = flat->cv(i, j);
            // The direction must have unit length. The plane leads through the origin, so weighted
            // control points are flattened rightly without a division.
            const double height = dot(Vector(cv), along);
            for (int c = 0; c < 3; ++c) cv[c] -= height * along[c];
        }
    return flat;
}

/// To the nearest place of the surface from where it was, seen along the direction where there is one. Points of an outline stay on
/// their side.
void ScanPull::place() {
    const nurbs::SurfaceView view(m_surface);
    const ZqOwned<zq_surface> flat = m_along ? flattened(m_surface, *m_along) : nullptr;
    const nurbs::SurfaceView seen(flat ? *flat : m_surface);
    const nurbs::Window all{{m_surface.u.start(), m_surface.v.start()},
                            {m_surface.u.end(), m_surface.v.end()}};
    qxUtil::parallelFor(m_points.size(), 256, [&](size_t i) {
        ScanPoint& point = m_points[i];
        // A corner keeps its parameters, but its height and normal are still brought up to date
        // below.
        if (point.rim != ScanRim::Corner) {
            nurbs::Window window = all;
            // A window without width in one direction lets the point slide along its side only.
            if (point.rim == ScanRim::ConstantU) window.from[0] = window.to[0] = point.u;
            if (point.rim == ScanRim::ConstantV) window.from[1] = window.to[1] = point.v;
            // The point is flattened as the surface was, so that heights along the direction have
            // no say in which place is nearest.
            const Point target = m_along ? point.at - *m_along * dot(Vector(point.at), *m_along) : point.at;
            const nurbs::SurfacePoint at =
                nurbs::walkDown(seen, target.data(), window, point.u, point.v, 1e-5 * m_size);
            point.u = at.u, point.v = at.v;
        }
        double derivatives[9];
        // Parameters from the flat copy hold for the real surface, whose place and derivatives are
        // needed for the height.
        nurbs::evaluate(view, point.u, point.v, 1, derivatives);
        const Vector off = point.at - Point(derivatives);
        point.normal =
            qxLinear::Normal(m_along ? *m_along : cross(Vector(derivatives + 3), Vector(derivatives + 6)));
        point.height = dot(off, point.normal);
        const bool isAtEdge =
            point.u <= all.from[0] || point.v <= all.from[1] || point.u >= all.to[0] || point.v >= all.to[1];
        const double aside = (off - point.normal * point.height).length();
        // A point past the edge finds its foot on the edge and lies off sideways: by more than 0.2
        // for a size of 200. It gets no weight, or it would draw the edge outwards.
        point.isBeyond = point.rim == ScanRim::Inside && isAtEdge && aside > 1e-3 * m_size;
    });
}

// The values are reordered, and there must be at least one. Of an even number, the upper middle
// one is taken: 3 of 1, 2, 3, 4.
double medianOf(std::span<float> values) {
    const auto middle = values.begin() + values.size() / 2;
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

/// A stray is one that its neighbours contradict, not one that the surface hasn't reached yet.
bool ScanPull::weigh() {
    constexpr double kStray = 4.685, kDeviation = 1.4826;  // Tukey's; of a median of distances
    std::vector<std::vector<float>> heights(size_t(m_surface.u.spans) * m_surface.v.spans);
    for (const ScanPoint& point : m_points)
        if (!point.isBeyond && point.rim == ScanRim::Inside)
            heights[blockOf(point)].push_back(float(point.height));
    std::vector<double> middles(heights.size()), spreads(heights.size());
    qxUtil::parallelFor(heights.size(), 1, [&](size_t i) {
        if (heights[i].empty()) return;
        middles[i] = medianOf(heights[i]);
        // The heights give way to their distances from the median, whose own median is the spread:
        // 1, 2, 3, 4, 100 have the median 3 and the spread 1, whatever the last one is.
        for (float& height : heights[i]) height = std::abs(height - float(middles[i]));
        spreads[i] = medianOf(heights[i]);
    });
    // Blocks of up to 8 points say too little about the usual spread. Where there are no fuller
    // ones, there is nothing to judge by.
    std::vector<float> all;
    for (size_t i = 0; i < heights.size(); ++i)
        if (heights[i].size() > 8) all.push_back(float(spreads[i]));
    if (all.empty()) return false;
    const double usual = medianOf(all);
    m_noise = kDeviation * usual;
    double squares = 0, weights = 0;
    for (ScanPoint& point : m_points) {
        if (point.rim != ScanRim::Inside) continue;
        point.weight = 0;
        if (point.isBeyond) continue;
        const size_t block = blockOf(point);
        // The usual spread is the least that is allowed for, so a block of few, equal heights
        // doesn't turn its neighbours into strays. For 0.01 the limit is about 0.069. The last
        // term prevents a division by zero on exact data.
        const double spread = kStray * kDeviation * std::max(spreads[block], usual) + 1e-12 * m_size;
        const double off = (point.height - middles[block]) / spread;
        // The weight falls smoothly to 0 at the limit; halfway there it is 0.75 squared, about
        // 0.56.
        if (std::abs(off) < 1) point.weight = std::pow(1 - off * off, 2);
        // Strays are told by the distance from the block's median, but progress by the height over
        // the surface, which is what the pulls reduce.
        squares += point.weight * point.height * point.height, weights += point.weight;
    }
    m_rms = std::sqrt(squares / std::max(weights, 1e-300));
    return weights > 0;
}

bool ScanPull::pull(double aside) {
    constexpr double kCalm = 1e-7;
    std::vector<nurbs::Pull> pulls;
    pulls.reserve(m_points.size());
    // Points without weight are left out. Those on the outline count in full sideways too, as they
    // hold the sides in place.
    for (const ScanPoint& point : m_points)
        if (point.weight > 0)
            pulls.push_back({point.u, point.v, point.at, point.normal, point.weight,
                             point.rim == ScanRim::Inside ? aside : 1});
    // Without a direction this stays empty, and the loop that corrects the control points has
    // nothing to do.
    const std::vector<double> before = m_along ? m_surface.cvs : std::vector<double>();
    if (!pullOnto(m_surface, pulls, {}, kCalm)) return false;
    for (size_t i = 0; i < before.size(); i += m_surface.stride()) {
        double* cv = m_surface.cvs.data() + i;
        // The solution is free to move anywhere, and only the part of each shift along the
        // direction is kept: (1, 2, 3) along (0, 0, 1) becomes (0, 0, 3).
        const Vector was(before.data() + i), is = was + *m_along * dot(Vector(cv) - was, *m_along);
        std::copy_n(is.data(), 3, cv);
    }
    return true;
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
        // A cubic's first span lies between knots 2 and 3. In a span from 2 to 4, parameter 3.1
        // falls into part 2 of 0 to 3.
        const double from = d.knots[d.degree - 1 + span], to = d.knots[d.degree + span];
        return std::clamp(int((t - from) / (to - from) * kParts), 0, kParts - 1);
    };
    for (const ScanPoint& point : m_points) {
        if (!(point.weight > 0) || point.rim != ScanRim::Inside) continue;
        Part& part = blocks[blockOf(point)][partOf(m_surface.v, point.v)][partOf(m_surface.u, point.u)];
        part.sum += point.weight * point.height;
        part.squares += point.weight * point.height * point.height;
        part.weight += point.weight;
    }
    // So many deviations of a mean none of so many parts is off by chance.
    const double sure = 1 + std::sqrt(2 * std::log(double(blocks.size()) * kParts * kParts));
    // A knot runs across the whole surface, so blocks in the same row or column share one mark and
    // ask for one knot only.
    std::vector<char> isCut[2] = {std::vector<char>(countU), std::vector<char>(countV)};
    double worst = 0;
    for (size_t number = 0; number < blocks.size(); ++number) {
        double most = 0, along[2] = {};
        Part sums[2][kParts];
        for (int j = 0; j < kParts; ++j)
            for (int i = 0; i < kParts; ++i) {
                const Part& part = blocks[number][j][i];
                // Each part counts in a strip of its u and in one of its v, to tell later in which
                // direction the misfit changes.
                for (Part* sum : {&sums[0][i], &sums[1][j]}) sum->sum += part.sum, sum->weight += part.weight;
                if (part.weight <= 4) continue;
                const double mean = part.sum / part.weight,
                             spread = std::max(part.squares / part.weight - mean * mean, m_noise * m_noise);
                // With 64 parts, about 3.9 deviations are taken off: a mean of 0.05 with a spread
                // of 0.02 squared and a weight of 16 leaves 0.05 - 3.9 * 0.005, about 0.03.
                most = std::max(most, std::abs(mean) - sure * std::sqrt(spread / part.weight));
            }
        worst = std::max(worst, most);
        if (most <= tolerance) continue;
        for (const int direction : {0, 1})
            for (const Part& sum : sums[direction])
                if (sum.weight > 0) along[direction] += std::pow(sum.sum / sum.weight, 2);
        // A misfit that changes along u shows in the strips of u and evens out in those of v. Sums
        // of 9 and 4 cut only u; 9 and 5 cut both.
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
        // The last refinement is followed by a run too, so the fit that is returned describes the
        // surface as it now is.
        if (fit.deviation <= task.tolerance || i == refinements) return fit;
        bool isFiner = false;
        for (const int direction : {0, 1}) {
            const zq_surface::Direction& d = direction ? surface.v : surface.u;
            // The number of spans grows with each knot added, so the limit is looked at before
            // each one. A new knot alone doesn't change the shape; the next run makes use of it.
            for (const double knot : knots[direction])
                if (d.spans < task.mostSpans) isFiner |= zq_srf_add_kn(knot, 1, direction, &surface, 0) > 0;
        }
        if (!isFiner) return fit;
    }
}

}  // namespace

std::optional<ScanFit> MS_settle_on_scan(zq_surface& surface, std::vector<ScanPoint> points, bool isRough,
                                         const ScanFitTask& task) {
    constexpr uint32_t kEnough = 20'000;
    // Whole division: 50,000 points give 2 and so about half of them, while fewer than 40,000 are
    // all used.
    const uint32_t step = std::max(1U, uint32_t(points.size()) / kEnough);
    std::vector<ScanPoint> some;
    for (uint32_t i = 0; i < points.size(); ++i) {
        const uint32_t anywhere =
            i * 2654435761U >> 8;  // scans come in rows, which an even step might follow
        // Points of the outline stay in the sample, as the surface's sides hang on them.
        if (points[i].rim != ScanRim::Inside || anywhere % step == 0) some.push_back(points[i]);
    }
    const ZqOwned<zq_surface> made(zq_srf_copy(&surface));
    ScanPull rough(*made, std::move(some), task.along);
    if (isRough && !rough.begin()) return {};
    std::optional<ScanFit> result = settle(rough, *made, task, 12, 8);
    if (result && step > 1) {
        // All points start on the surface that the sample has shaped, so fewer rounds and
        // refinements are allowed.
        ScanPull whole(*made, std::move(points), task.along);
        result = settle(whole, *made, task, 3, 3);
    }
    if (!result) return {};
    // Knots and control points have to go over together, since added knots have changed the number
    // of both.
    surface.u = made->u, surface.v = made->v;
    surface.cvs = made->cvs;
    return result;
}
