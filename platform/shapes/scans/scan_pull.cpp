/*
 * Fits a surface to scanned points in rounds: place finds where each point lies on the surface,
 * weigh judges from the heights there which points to believe, and pull moves the control points
 * towards them. That order matters, as each step reads what the one before left in the points.
 * Between such runs, knots are added where the surface is still off by too much. A large scan is
 * settled on a sample first, then on all of its points; where noise could bend the result, it is
 * calmed towards the surface it began as. Work is done on a copy, and the caller's surface changes
 * on success alone.
 */
#include "shapes/scans/scan_pull.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <tuple>

#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "nurbs/closest/surface_walk.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/pull.h"
#include "nurbs/numbers/median.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/scans/scan_misfit.h"
#include "shapes/surfaces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// An edge that nothing holds would creep outwards from round to round, to the points beyond it: seen from above, edges stay where they
/// began.
std::vector<nurbs::Pull> anchorsOf(const zq_surface& surface) {
    // Makes up to 17 anchors on each of the four edges.
    constexpr int kPlaces = 16;
    std::vector<nurbs::Pull> anchors;
    for (const bool v : {false, true})
        for (const bool atEnd : {false, true})
            for (int i = 0; i <= kPlaces; ++i) {
                const zq_surface::Direction &across = v ? surface.v : surface.u,
                                            &along = v ? surface.u : surface.v;
                const double on = std::lerp(along.start(), along.end(), double(i) / kPlaces),
                             edge = atEnd ? across.end() : across.start();
                Point at;
                Vector du, dv;
                nurbs::Pull anchor{v ? on : edge, v ? edge : on, {}, {}, 1, 0};
                if (zq_eval2_1(anchor.u, anchor.v, &surface, at.data(), du.data(), dv.data()) != 0) continue;
                // The normal lies in the surface and points across the edge: at an edge of
                // constant v it is du x (du x dv). With the last value, the share of sideways
                // pull, at 0, an anchor leaves the edge free to rise, sink and slide along itself.
                // Its weight is set later, in pull.
                anchor.to = at, anchor.normal = qxLinear::Normal(cross(v ? du : dv, cross(du, dv)));
                // Where an edge shrinks to a point there is no such direction, and no anchor.
                if (anchor.normal.length2() > 0) anchors.push_back(anchor);
            }
    return anchors;
}

// For normal noise, 1.4826 times the median distance estimates the standard deviation. Weights
// reach 0 at 4.685 of those, which is about 6.9 median distances.
constexpr double kStray = 4.685, kDeviation = 1.4826;  // Tukey's; of a median of distances
constexpr double kHarmless = 10;                       // tolerances: the top of a hill may look like strays

// Keeps its own points, but refers to the surface, the anchors and the joints, which have to
// outlive it. The surface is changed in place; whoever replaces its control points from outside
// has to have the points placed and weighed again before they are used.
class ScanPull {
 public:
    ScanPull(zq_surface& surface, std::vector<ScanPoint> points, const ScanFitTask& task,
             std::span<const nurbs::Pull> anchors, std::span<const JointTask> joints, bool isStiff)
        : m_surface(surface),
          m_points(std::move(points)),
          m_tolerance(task.tolerance),
          m_along(task.along),
          m_anchors(anchors),
          m_joints(joints),
          m_size(MS_hull_size(surface)),
          m_isStiff(isStiff),
          m_hasOutline(haveOutline(m_points)) {}

    /// Rounds until nothing more is gained. False where there is too little to lie on.
    bool run(int mostRounds) {
        // Stops once a round gains less than a hundredth: after 1.0, a value of 0.995 ends it. The
        // first round is compared with infinity and so always goes on.
        double before = HUGE_VAL;
        for (int round = 0; round < mostRounds; ++round) {
            place();
            if (!weigh()) return false;
            constexpr double kSettled = 0.01;
            if (m_rms > (1 - kSettled) * before) break;
            before = m_rms;
            // It would creep along itself from round to round, as long as it has few knots, and in a tube beyond its ends.
            if (!pull(m_isStiff ? 1 : 0.1)) return false;
        }
        // The last pull may have moved the surface, so places, weights and noise are brought up to
        // date for those who ask next.
        place();
        return weigh();
    }
    /// From parameters that are only rough: all of a distance counts.
    bool begin() { return pull(1); }
    bool isUnsure() const;
    std::optional<ScanFit> calmDown(const zq_surface& start);

    double noise() const { return m_noise; }
    /// Joints, and places between the points, need what it leaves of the tolerance.
    double aim() const {
        // With a tolerance of 0.1 and no outline, the surface has to come within 0.07.
        constexpr double kAim = 0.7;
        return m_hasOutline ? m_tolerance : kAim * m_tolerance;
    }
    std::vector<ScanPoint>& points() { return m_points; }

    ScanMisfit misfit() const { return scanMisfit(m_surface, m_points, aim()); }

 private:
    void place();
    nurbs::Window withRowsBeyond(nurbs::Window window) const;
    bool weigh();
    bool pull(double aside, std::optional<nurbs::Fairness> fairness = {});
    std::vector<char> held() const;
    void weighSides();
    void weighNeighbours();
    bool keepOpen(double near);

    zq_surface& m_surface;
    std::vector<ScanPoint> m_points;
    const double m_tolerance;
    const std::optional<Vector> m_along;  ///< the only way to move
    const std::span<const nurbs::Pull> m_anchors;
    const std::span<const JointTask> m_joints;
    const double m_size;
    const bool m_isStiff, m_hasOutline;
    // From the last weighing: the weighted root mean square of the heights of inner points, and
    // the deviation that noise gives them.
    double m_rms = 0, m_noise = 0;
    // In the order start of u, end of u, start of v, end of v, as neighbourAt counts them.
    std::array<bool, 4> m_isOpen = {};  ///< edges beyond which points count, too
};

/// Without its heights along a direction.
ZqOwned<zq_surface> flattened(const zq_surface& surface, const Vector& along) {
    // The direction must have length 1. Moving the control points flattens the whole surface, and
    // its parameters stay the same, so a place found on the flat one holds for the real one.
    ZqOwned<zq_surface> flat(zq_srf_copy(&surface));
    for (int j = 0; j < flat->v.cvCount(); ++j)
        for (int i = 0; i < flat->u.cvCount(); ++i) {
            double* cv = flat->cv(i, j);
            const double height = dot(Vector(cv), along);
            for (int c = 0; c < 3; ++c) cv[c] -= height * along[c];
        }
    return flat;
}

/// Few points lie near a corner, and none of them beyond it but for these.
nurbs::Window ScanPull::withRowsBeyond(nurbs::Window window) const {
    // Points are taken to lie in about as many rows as the root of their number: 10,000 of them
    // make 100 rows, so two rows are 0.02 of the range on both sides. A closed direction has no
    // edge to look beyond.
    constexpr double kRows = 2;
    for (const int direction : {0, 1}) {
        if ((direction ? m_surface.v : m_surface.u).form != ZQ_FORM_OPEN) continue;
        const double reach =
            (window.to[direction] - window.from[direction]) * kRows / std::sqrt(double(m_points.size()));
        window.from[direction] -= reach, window.to[direction] += reach;
    }
    return window;
}

/// To the nearest place of the surface from where it was, seen along the direction where there is one. Points of an outline stay on
/// their side.
void ScanPull::place() {
    // The walk runs on the flattened surface if there is a direction, but heights and normals are
    // measured on the real one.
    const nurbs::SurfaceView view(m_surface);
    const ZqOwned<zq_surface> flat = m_along ? flattened(m_surface, *m_along) : nullptr;
    const nurbs::SurfaceView seen(flat ? *flat : m_surface);
    const nurbs::Window all{{m_surface.u.start(), m_surface.v.start()},
                            {m_surface.u.end(), m_surface.v.end()}};
    const nurbs::Window wider = withRowsBeyond(all);
    const auto walk = [&](ScanPoint& point, nurbs::Window window) {
        // Corners keep their parameters and are just measured.
        if (point.rim != ScanRim::Corner) {
            // A window without width pins the parameter that belongs to the side, so the walk runs
            // along that side alone.
            if (point.rim == ScanRim::ConstantU) window.from[0] = window.to[0] = point.u;
            if (point.rim == ScanRim::ConstantV) window.from[1] = window.to[1] = point.v;
            const Point target = m_along ? point.at - *m_along * dot(Vector(point.at), *m_along) : point.at;
            // The walk starts from the last place, which may lie beyond the edges after a round
            // with neighbours, hence the clamps.
            const nurbs::SurfacePoint at = nurbs::walkDown(
                seen, target.data(), window, std::clamp(point.u, window.from[0], window.to[0]),
                std::clamp(point.v, window.from[1], window.to[1]), 1e-5 * m_size);
            point.u = at.u, point.v = at.v;
        }
        double derivatives[9];
        // Holds the point, the derivative along u and the one along v, three numbers each.
        nurbs::evaluate(view, point.u, point.v, 1, derivatives);
        const Vector off = point.at - Point(derivatives);
        point.normal =
            qxLinear::Normal(m_along ? *m_along : cross(Vector(derivatives + 3), Vector(derivatives + 6)));
        point.height = dot(off, point.normal);
        // The distance from the side within the surface: across the curve of that side, whose
        // direction is du where v is constant and dv where u is.
        if (point.rim == ScanRim::ConstantU || point.rim == ScanRim::ConstantV) {
            const Vector along(derivatives + (point.rim == ScanRim::ConstantV ? 3 : 6));
            point.aside = dot(off, qxLinear::Normal(cross(point.normal, along)));
        }
        // At a true nearest place nothing is left over beside the normal. If the walk was stopped
        // by the edge and something is, the point belongs beyond it.
        const bool isAtEdge = point.u <= window.from[0] || point.v <= window.from[1] ||
                              point.u >= window.to[0] || point.v >= window.to[1];
        const double aside = (off - point.normal * point.height).length();
        point.isBeyond = point.rim == ScanRim::Inside && isAtEdge && aside > 1e-3 * m_size;
    };
    qxUtil::parallelFor(m_points.size(), 256, [&](size_t i) {
        ScanPoint& point = m_points[i];
        // First within the surface; then, if some edge is open, a point that lies beyond gets a
        // second try in the wider window. A point that is past that as well stays beyond and will
        // have no weight. Each task changes its own point only.
        walk(point, all);
        point.neighbourAt = -1;
        if (!point.isBeyond || m_isOpen == std::array<bool, 4>{}) return;
        walk(point, wider);
        if (point.isBeyond) return;
        // A point past a corner counts for the edge in u.
        const bool isAtU = point.u < all.from[0] || point.u > all.to[0];
        point.neighbourAt = isAtU ? point.u > all.to[0] : 2 + (point.v > all.to[1]);
    });
}

/// A stray is one that its neighbours contradict, not one that the surface hasn't reached yet.
bool ScanPull::weigh() {
    // One list for each span, in rows along u.
    std::vector<std::vector<float>> heights(size_t(m_surface.u.spans) * m_surface.v.spans);
    for (const ScanPoint& point : m_points)
        if (!point.isBeyond && point.neighbourAt < 0 && point.rim == ScanRim::Inside)
            heights[spanOf(m_surface, point.u, point.v)].push_back(float(point.height));
    std::vector<double> middles(heights.size()), spreads(heights.size());
    qxUtil::parallelFor(heights.size(), 1, [&](size_t i) {
        if (heights[i].empty()) return;
        middles[i] = nurbs::median(heights[i]);
        // The heights are overwritten by their distances from the middle: their median is the
        // spread.
        for (float& height : heights[i]) height = std::abs(height - float(middles[i]));
        spreads[i] = nurbs::median(heights[i]);
    });
    std::vector<float> all;
    // Spans with eight points or fewer don't say what is usual. If there are no others, there is
    // too little to lie on.
    for (size_t i = 0; i < heights.size(); ++i)
        if (heights[i].size() > 8) all.push_back(float(spreads[i]));
    if (all.empty()) return false;
    const double usual = nurbs::median(all);
    m_noise = kDeviation * usual;
    double squares = 0, weights = 0;
    for (ScanPoint& point : m_points) {
        // Sides are weighed below; corners keep the weight that they came with.
        if (point.rim != ScanRim::Inside) continue;
        point.weight = 0;
        if (point.isBeyond || point.neighbourAt >= 0) continue;
        const size_t block = spanOf(m_surface, point.u, point.v);
        // A span with few points may show hardly any spread by chance, so the usual one is the
        // least. The last term keeps the divisor above 0 when the tolerance is 0.
        const double spread = std::max(kStray * kDeviation * std::max(spreads[block], usual),
                                       kHarmless * m_tolerance + 1e-12 * m_size);
        // Measured from the middle of the span: where the surface is still 5 too low everywhere,
        // its points keep their weight. With a tolerance of 0.1 and little noise the spread is 1,
        // and a point 0.5 from the middle weighs (1 - 0.25)^2, about 0.56.
        const double off = (point.height - middles[block]) / spread;
        if (std::abs(off) < 1) point.weight = std::pow(1 - off * off, 2);
        // Here the full height counts, not the one from the middle, so the rounds see how far the
        // surface still has to go.
        squares += point.weight * point.height * point.height, weights += point.weight;
    }
    if (m_hasOutline) weighSides();
    weighNeighbours();
    m_rms = std::sqrt(squares / std::max(weights, 1e-300));
    return weights > 0;
}

// Gives the points beyond each open edge weights by the spread of their own group. It relies on
// weigh having set them to 0 before, since strays are passed over here. They don't enter the mean
// that decides when rounds end.
void ScanPull::weighNeighbours() {
    for (int edge = 0; edge < 4; ++edge) {
        if (!m_isOpen[edge]) continue;
        std::vector<double> heights;
        for (const ScanPoint& point : m_points)
            if (point.neighbourAt == edge) heights.push_back(point.height);
        if (heights.empty()) continue;
        const double middle = nurbs::median(heights);
        for (double& height : heights) height = std::abs(height - middle);
        const double spread =
            std::max(kStray * kDeviation * nurbs::median(heights), kHarmless * m_tolerance + 1e-12 * m_size);
        for (ScanPoint& point : m_points)
            if (const double off = (point.height - middle) / spread;
                point.neighbourAt == edge && std::abs(off) < 1)
                point.weight = std::pow(1 - off * off, 2);
    }
}

/// Those edges stay open beyond which half of the points lie as near as that. False where one closes.
bool ScanPull::keepOpen(double near) {
    // An edge that is closed stays so, and one without points beyond it closes, so a caller that
    // repeats this until nothing closes comes to an end. Points have to be placed first.
    const std::array<bool, 4> before = m_isOpen;
    for (int edge = 0; edge < 4; ++edge) {
        std::vector<double> heights;
        for (const ScanPoint& point : m_points)
            if (point.neighbourAt == edge) heights.push_back(std::abs(point.height));
        m_isOpen[edge] = m_isOpen[edge] && !heights.empty() && nurbs::median(heights) <= near;
    }
    return m_isOpen == before;
}

/// Strays of an outline would drag the surface's edge along.
void ScanPull::weighSides() {
    // The exact value of the fixed parameter can be a key, because place doesn't change it: it
    // tells the two opposite sides apart.
    std::map<std::tuple<ScanRim, double, int>, std::vector<ScanPoint*>> sides;  // a span of each
    for (ScanPoint& point : m_points) {
        if (point.rim == ScanRim::ConstantU)
            sides[{point.rim, point.u, spanOf(m_surface.v, point.v)}].push_back(&point);
        if (point.rim == ScanRim::ConstantV)
            sides[{point.rim, point.v, spanOf(m_surface.u, point.u)}].push_back(&point);
    }
    for (const auto& [side, points] : sides) {
        for (ScanPoint* point : points) point->weight = 1;
        // Both distances have to be plausible, as their weights are multiplied: 0.56 in height and
        // 0.56 aside leave about 0.32.
        for (const auto off : {&ScanPoint::height, &ScanPoint::aside}) {
            std::vector<double> offs;
            for (const ScanPoint* point : points) offs.push_back(point->*off);
            const double middle = nurbs::median(offs);
            for (double& each : offs) each = std::abs(each - middle);
            const double spread =
                std::max(kStray * kDeviation * nurbs::median(offs), kHarmless * m_tolerance + 1e-12 * m_size);
            for (ScanPoint* point : points) {
                const double far = (point->*off - middle) / spread;
                point->weight *= std::abs(far) < 1 ? std::pow(1 - far * far, 2) : 0;
            }
        }
    }
}

/// The rows that its joints ask for.
std::vector<char> ScanPull::held() const {
    // A flag for each control point, in rows along u, or nothing if there are no joints. A joint
    // of order 1 holds two rows: at the end of six, those are 5 and 4.
    if (m_joints.empty()) return {};
    const int columns = m_surface.u.cvCount(), rows = m_surface.v.cvCount();
    std::vector<char> held(size_t(columns) * rows, 0);
    for (const JointTask& joint : m_joints)
        for (int j = 0; j < rows; ++j)
            for (int i = 0; i < columns; ++i) {
                const int row = joint.edge.constantV ? j : i,
                          last = (joint.edge.constantV ? rows : columns) - 1;
                if ((joint.edge.atEnd ? last - row : row) <= int(joint.order))
                    held[size_t(j) * columns + i] = 1;
            }
    return held;
}

// The parameter aside is how much an inner point's distance within the surface counts beside that
// along the normal. Points of an outline count in full there, since they fix where the edge lies.
bool ScanPull::pull(double aside, std::optional<nurbs::Fairness> fairness) {
    constexpr double kCalm = 1e-7;
    std::vector<nurbs::Pull> pulls;
    pulls.reserve(m_points.size());
    for (const ScanPoint& point : m_points)
        if (point.weight > 0)
            pulls.push_back({point.u, point.v, point.at, point.normal, point.weight,
                             point.rim == ScanRim::Inside ? aside : 1});
    constexpr double kHold = 0.01;
    // Taken before the anchors join the list: together they weigh a hundredth of the points. With
    // 20,000 points and 68 anchors each gets about 2.9.
    const double hold = kHold * double(pulls.size()) / double(std::max<size_t>(m_anchors.size(), 1));
    for (nurbs::Pull anchor : m_anchors) anchor.weight = hold, pulls.push_back(anchor);
    // Where there is a single way to move, the step is solved freely, and then what leads off that
    // direction is taken back from each control point. Without one the copy is empty and the loop
    // below does nothing.
    const std::vector<double> before = m_along ? m_surface.cvs : std::vector<double>();
    if (!pullOnto(m_surface, pulls, held(), kCalm, fairness ? &*fairness : nullptr)) return false;
    for (size_t i = 0; i < before.size(); i += m_surface.stride()) {
        double* cv = m_surface.cvs.data() + i;
        const Vector was(before.data() + i), is = was + *m_along * dot(Vector(cv) - was, *m_along);
        std::copy_n(is.data(), 3, cv);
    }
    return true;
}

/// Few points decide where the corners of a span lie.
bool ScanPull::isUnsure() const {
    // With a noise of 0.05 and 400 points in a span, a corner is unsure by 16 * 0.05 / 20 = 0.04.
    // That is more than a fifth of a tolerance of 0.1, so it needs calming. Fewer than 100 points
    // in a span are reason enough alone.
    constexpr double kCorner = 16;  // one of a cubic is as sure as the mean of n / 16^2 points
    constexpr double kNothing = 0.2, kFew = 100;
    const double perSpan = double(m_points.size()) / m_surface.u.spans / m_surface.v.spans;
    return kCorner * m_noise / std::sqrt(perSpan) > kNothing * m_tolerance || perSpan < kFew;
}

/// What only noise has bent since the start goes again, and the first rows beyond the edges count where the same shape goes on there, and
/// no other one begins.
std::optional<ScanFit> ScanPull::calmDown(const zq_surface& start) {
    // The start is brought to the knots and degrees that the surface has by now, so that their
    // control points match one to one and can be compared. If this fails, the surface stays as the
    // last round left it, and the caller has to put it back.
    const ZqOwned<zq_surface> from(zq_srf_copy(&start)), before(zq_srf_copy(&m_surface));
    for (const bool v : {false, true}) {
        const zq_surface::Direction& d = nurbs::directionOf(m_surface, v);
        nurbs::setPolygon(*from, v, nurbs::onKnots(nurbs::polygonOf(*from, v), d.degree, d.knots));
    }
    // Fixed for all rounds, though weighing updates the member, and above 0 even for points
    // without noise.
    const double noise = std::max(m_noise, 1e-12 * m_size);
    const auto settle = [&] {
        constexpr int kRounds = 6;
        for (int i = 0; i < kRounds; ++i) {
            if (!pull(m_isStiff ? 1 : 0.1, nurbs::Fairness{from->cvs, noise})) return false;
            place();
            if (!weigh()) return false;
        }
        return true;
    };
    constexpr double kMaybe = 10, kSure = 0.3, kNoise = 1.5;
    // With an outline the edges are given, and nothing beyond them counts.
    m_isOpen.fill(!m_hasOutline);
    place();
    // A generous limit first, since the surface isn't calm yet: with a noise of 0.02 and a
    // tolerance of 0.1 an edge stays open up to 1. Afterwards the limit is 0.03.
    keepOpen(kMaybe * std::max(m_noise, m_tolerance));
    bool isCalm = weigh() && settle();
    while (isCalm && !keepOpen(std::max(kNoise * noise, kSure * m_tolerance))) {
        // The points beyond the edge that has just closed have already pulled, so the rounds begin
        // again from the surface as it was. Knots don't change in here, so the control points are
        // enough.
        m_surface.cvs = before->cvs;
        place();
        isCalm = weigh() && settle();
    }
    if (!isCalm) return {};
    return ScanFit{m_noise, misfit().most};
}

/// Rounds, and knots between them where they are needed. Nothing where there is too little to lie on. What is off because joints are,
/// knots can't help: after a few in vain, the surface has those again with which it came nearest.
std::optional<ScanFit> settle(ScanPull& pull, zq_surface& surface, const ScanFitTask& task, int rounds,
                              int refinements, bool hasJoints) {
    // The best result so far and the surface that belongs to it; they are kept only if there are
    // joints.
    std::optional<ScanFit> best;
    ZqOwned<zq_surface> nearest;
    for (int i = 0, inVain = 0;; ++i) {
        if (!pull.run(rounds)) return {};
        const auto [most, knots] = pull.misfit();
        const ScanFit fit{pull.noise(), most};
        if (fit.deviation <= pull.aim()) return fit;
        constexpr double kGain = 0.8;
        constexpr int kMostInVain = 2;
        // A gain has to be a fifth at least: after 1.0, 0.79 counts as one and 0.85 is in vain. A
        // second one in vain, or one in the last pass, brings the kept surface back.
        if (hasJoints && best && fit.deviation > kGain * best->deviation) {
            if (++inVain == kMostInVain || i == refinements) {
                // Knots and control points have to go back together, as their numbers depend on
                // each other.
                surface.u = nearest->u, surface.v = nearest->v, surface.cvs = nearest->cvs;
                return best;
            }
        } else if (hasJoints) {
            best = fit, nearest.reset(zq_srf_copy(&surface)), inVain = 0;
        }
        // Out of refinements, the result may be off by more than the aim: callers have to look at
        // the deviation.
        if (i == refinements) return fit;
        bool isFiner = false;
        for (const int direction : {0, 1}) {
            const zq_surface::Direction& d = direction ? surface.v : surface.u;
            // Knots in a plane would make facets.
            constexpr int kSmooth = 3;
            // A single span of low degree becomes cubic first and gets its knots in a later pass,
            // if it still needs them. The other direction keeps its degree.
            if (!knots[direction].empty() && d.spans == 1 && d.degree < kSmooth) {
                isFiner |= zq_srf_up_mu_mv(&surface, direction ? surface.u.degree : kSmooth,
                                           direction ? kSmooth : surface.v.degree) == 0;
                continue;
            }
            // The reference sees the spans grow as knots go in, so the limit holds within the
            // loop, too.
            for (const double knot : knots[direction])
                if (d.spans < task.mostSpans) isFiner |= zq_srf_add_kn(knot, 1, direction, &surface, 0) > 0;
        }
        // Another pass on the same knots would have nothing new to work with.
        if (!isFiner) return fit;
    }
}

}  // namespace

std::optional<ScanFit> MS_settle_on_scan(zq_surface& surface, std::vector<ScanPoint> points, bool isRough,
                                         const ScanFitTask& task, std::span<const JointTask> joints,
                                         bool isStiff) {
    constexpr uint32_t kEnough = 20'000;
    // 100,000 points give a step of 5, so about a fifth of them is used at first. Below 40,000 the
    // step is 1 and the sample is everything.
    const uint32_t step = std::max(1U, uint32_t(points.size()) / kEnough);
    std::vector<ScanPoint> some;
    for (uint32_t i = 0; i < points.size(); ++i) {
        // The product wraps at 32 bits and its higher bits scatter the numbers, yet the choice is
        // the same each time. Points of an outline are few and stay in any case.
        const uint32_t anywhere =
            i * 2654435761U >> 8;  // scans come in rows, which an even step might follow
        if (points[i].rim != ScanRim::Inside || anywhere % step == 0) some.push_back(points[i]);
    }
    const ZqOwned<zq_surface> made(zq_srf_copy(&surface));
    // Anchors aren't needed where an outline holds the edges, or where points can move along one
    // direction only.
    const std::vector<nurbs::Pull> anchors =
        haveOutline(points) || task.along ? std::vector<nurbs::Pull>() : anchorsOf(surface);
    ScanPull rough(*made, std::move(some), task, anchors, joints, isStiff);
    // Uses the weights that the points came with, as nothing has been weighed yet.
    if (isRough && !rough.begin()) return {};
    std::optional<ScanFit> result = settle(rough, *made, task, 12, 8, !joints.empty());
    std::optional<ScanPull> whole;
    // Begins from the surface that the sample has shaped, so fewer rounds and refinements do. The
    // points are moved away here, and nothing below may read them.
    if (result && step > 1) {
        whole.emplace(*made, std::move(points), task, anchors, joints, isStiff);
        result = settle(*whole, *made, task, 3, 3, !joints.empty());
    }
    if (!result) return {};
    if (ScanPull& last = whole ? *whole : rough; last.isUnsure()) {
        // Calming may fail or make things worse, so the settled surface is kept. The start that it
        // is calmed towards is still in the caller's surface, which hasn't been touched.
        const ZqOwned<zq_surface> before(zq_srf_copy(made.get()));
        std::optional<ScanFit> calm = last.calmDown(surface);
        if (calm && calm->deviation > last.aim()) {  // what lies beyond the edges asks for knots
            calm = settle(last, *made, task, 3, 4, !joints.empty());
            if (calm) calm = last.calmDown(surface);
        }
        // Calm is worth some accuracy, but not the aim: with an aim of 0.07 and 0.05 reached
        // before, 0.06 is accepted and 0.08 is not. If the aim was missed before, calming must not
        // be further off than that.
        if (calm && calm->deviation <= std::max(last.aim(), result->deviation))
            result = calm;
        else
            made->u = before->u, made->v = before->v, made->cvs = before->cvs;
    }
    // Every failure has returned before this, and left the caller's surface as it was.
    surface.u = made->u, surface.v = made->v;
    surface.cvs = made->cvs;
    return result;
}
