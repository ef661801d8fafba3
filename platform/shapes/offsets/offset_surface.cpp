#include "shapes/offsets/offset_surface.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "application/tolerances.h"
#include "base/linear/points.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/lines.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/offsets/calm_extension.h"
#include "shapes/surfaces.h"

using nurbs::SurfaceView;
using qxLinear::Vector;
using Direction = zq_surface::Direction;

namespace {

/// How far the offset is away, at each place.
class Distances {
 public:
    Distances(const zq_surface& surface, const SurfaceOffset& offset)
        : m_start{surface.u.start(), surface.v.start()},
          m_length{surface.u.end() - surface.u.start(), surface.v.end() - surface.v.start()} {
        m_corners.fill(offset.distance);
        if (offset.corners) m_corners = *offset.corners;
    }
    double at(double u, double v) const {
        const double s = (u - m_start[0]) / m_length[0], t = (v - m_start[1]) / m_length[1];
        return std::lerp(std::lerp(m_corners[0], m_corners[1], s), std::lerp(m_corners[3], m_corners[2], s),
                         t);
    }
    double most() const {
        return std::abs(std::ranges::max(m_corners, {}, [](double d) { return std::abs(d); }));
    }
    bool areFinite() const {
        return std::ranges::all_of(m_corners, [](double d) { return std::isfinite(d); });
    }
    bool areEven() const {
        return std::ranges::all_of(m_corners, [&](double d) { return d == m_corners[0]; });
    }

 private:
    std::array<double, 4> m_corners;
    double m_start[2], m_length[2];
};

/// The exact offset, line by line.
nurbs::SurfaceFunction exactOffset(const zq_surface& surface, const Distances& distances) {
    const auto makeLine = [&surface, distances](bool alongV, std::vector<double> places) {
        std::vector<double> values(9 * places.size());
        return [=, &surface, lines = nurbs::SurfaceLines(surface, alongV, std::move(places)),
                values = std::move(values)](double constant, double* out) mutable {
            lines.at(constant, true, values.data());
            const double* d = values.data();
            for (const double t : lines.places()) {
                const Vector alongU(d + 3), acrossU(d + 6);
                Vector normal = cross(alongU, acrossU), point(d);
                // Poles have a normal too, though not from derivatives.
                constexpr double kStill = 1e-10;
                const double length = normal.length();
                if (length > kStill * (alongU.length2() + acrossU.length2()))
                    normal /= length;
                else if (zq_eval2_0normal(alongV ? constant : t, alongV ? t : constant, &surface,
                                          point.data(), normal.data()) != 0)
                    return false;
                const Vector moved =
                    point + normal * distances.at(alongV ? constant : t, alongV ? t : constant);
                out = std::copy_n(moved.data(), 3, out);
                d += 9;
            }
            return true;
        };
    };
    return {surface, makeLine, true};
}

/// What is left of the smaller radius of curvature at the distance, as a share of it. 0 or less where the offset folds. Rings round a pole
/// that are shorter than `point` don't count: patches in corners may bend there as they like, and nobody sees it.
double roomAt(const zq_surface& surface, const SurfaceView& view, double u, double v, double distance,
              double point) {
    double d[18];
    if (!nurbs::evaluate(view, u, v, 2, d)) return 1;
    const Vector Pu(d + 3), Pv(d + 6), across = cross(Pu, Pv);
    const double E = Pu.length2(), F = dot(Pu, Pv), G = Pv.length2(), area2 = across.length2();
    constexpr double kPole = 1e-12;
    if (!(area2 > kPole * (E + G) * (E + G)) ||
        std::sqrt(E) * (surface.u.end() - surface.u.start()) < point ||
        std::sqrt(G) * (surface.v.end() - surface.v.start()) < point)
        return 1;
    const Vector normal = across / std::sqrt(area2);
    const double L = dot(Vector(d + 9), normal), M = dot(Vector(d + 12), normal),
                 N = dot(Vector(d + 15), normal);
    // Half the sum and the product of 1 - distance * curvature, for both curvatures
    const double sum = 1 - distance * (E * N - 2 * F * M + G * L) / (2 * area2);
    const double product = 2 * sum - 1 + distance * distance * (L * N - M * M) / area2;
    return sum - std::sqrt(std::max(0.0, sum * sum - product));
}

/// Places in all spans, those next to knots among them: there curvatures may jump.
std::vector<double> placesFor(const Direction& d) {
    std::vector<double> places;
    const double* knot = d.knots.data() + d.degree - 1;
    for (int i = 0; i < d.spans; ++i)
        for (const double share : {0.001, 0.333, 0.667, 0.999})
            if (knot[i] < knot[i + 1]) places.push_back(std::lerp(knot[i], knot[i + 1], share));
    return places;
}

struct Place {
    double room, u, v;
};

/// The one with the least room on each line round a pole.
std::vector<Place> leastOnRings(const std::vector<Place>& places, size_t countInU, bool poleInV) {
    std::vector<Place> least(poleInV ? places.size() / countInU : countInU, {HUGE_VAL, 0, 0});
    for (size_t i = 0; i < places.size(); ++i) {
        Place& its = least[poleInV ? i / countInU : i % countInU];
        if (places[i].room < its.room) its = places[i];
    }
    return least;
}

bool isFolded(const zq_surface& surface, const Distances& distances, double tolerance,
              std::span<const OffsetPole> poles) {
    const SurfaceView view(surface);
    constexpr double kPoint = 4;  // tolerances
    const auto roomThere = [&](double u, double v) {
        return roomAt(surface, view, u, v, distances.at(u, v), kPoint * tolerance);
    };
    const std::vector<double> inU = placesFor(surface.u), inV = placesFor(surface.v);
    std::vector<Place> places;
    for (const double v : inV)
        for (const double u : inU) places.push_back({roomThere(u, v), u, v});

    // From where there is the least room, downhill to where there is even less.
    // Beside a pole of its own an offset has little in any case, which says nothing about the rest.
    const auto own = std::ranges::find(poles, false, &OffsetPole::isBeyond);
    const bool hasOwn = own != poles.end();
    if (hasOwn) places = leastOnRings(places, inU.size(), own->inV);
    constexpr size_t kStarts = 8;
    const auto starts = places.begin() + (hasOwn ? places.size() : std::min(kStarts, places.size()));
    std::partial_sort(places.begin(), starts, places.end(),
                      [](const Place& a, const Place& b) { return a.room < b.room; });
    constexpr double kLeast = 1e-6;
    for (auto start = places.begin(); start != starts; ++start) {
        Place best = *start;
        double stepU = (surface.u.end() - surface.u.start()) / static_cast<double>(inU.size()),
               stepV = (surface.v.end() - surface.v.start()) / static_cast<double>(inV.size());
        for (int halvings = 0; halvings < 12 && best.room > kLeast;) {
            const Place from = best;
            for (const auto& [du, dv] : {std::pair(1, 0), {-1, 0}, {0, 1}, {0, -1}}) {
                const double u = std::clamp(from.u + du * stepU, surface.u.start(), surface.u.end()),
                             v = std::clamp(from.v + dv * stepV, surface.v.start(), surface.v.end());
                const double room = roomThere(u, v);
                if (room < best.room) best = {room, u, v};
            }
            if (best.room < from.room - 1e-3 * std::abs(from.room)) continue;
            stepU /= 2, stepV /= 2, ++halvings;
        }
        if (best.room <= kLeast) return true;
    }
    return false;
}

/// Whether the tangent planes on both sides differ somewhere by more than the angle. The sides are those before and behind a knot, or
/// both ends of a closed direction.
bool isCrease(const zq_surface& surface, bool inV, double before, double behind, double angle) {
    const auto normalAt = [&](double t, double across, int quadrant, Vector& normal) {
        return zq_eval2_normal(inV ? across : t, inV ? t : across, &surface, quadrant, normal.data()) == 0;
    };
    return std::ranges::any_of(placesFor(nurbs::directionOf(surface, !inV)), [&](double across) {
        Vector a, b;
        return normalAt(before, across, inV ? ZQ_BEFORE_V : ZQ_BEFORE_U, a) &&
               normalAt(behind, across, ZQ_AFTER, b) &&
               (a - b).length() > 2 * std::sin(std::min(angle, M_PI) / 2);
    });
}

/// A surface within the tolerance may have slight creases where the original has none. People see a tenth of a degree.
bool isAsSmooth(const zq_surface& made, const zq_surface& original) {
    const double seen = qxLinear::toRadians(0.05);
    for (const bool inV : {false, true}) {
        const Direction& d = nurbs::directionOf(made, inV);
        if (MS_creases(made, inV, seen).size() > MS_creases(original, inV, seen).size()) return false;
        if (d.form == ZQ_FORM_CLOSED && isCrease(made, inV, d.end(), d.start(), seen) &&
            !isCrease(original, inV, d.end(), d.start(), seen))
            return false;
    }
    return true;
}

/// The bicubic within the tolerance or, with too few spans for that, the nearest that they can do.
ZqOwned<zq_surface> fitSmoothly(const nurbs::SurfaceFunction& exact, const SurfaceOffset& offset,
                                double& deviation) {
    constexpr int kFewest = 8;  // who draws with fewer spans counts as having so many
    constexpr int kCoarser = 30, kFiner = 4;
    const auto most = [&](const Direction& d) {
        return static_cast<int>(std::min(offset.spanFactor, 1e3) * std::max(kFewest, d.spans));
    };
    const auto fit = [&](double tolerance, double& off) {
        return nurbs::fitFunction(exact, tolerance, most(exact.over.u), most(exact.over.v), off);
    };
    double tolerance = offset.tolerance;
    ZqOwned<zq_surface> best = fit(tolerance, deviation);
    for (int i = 0; i < kCoarser && !best; ++i) best = fit(tolerance *= 2, deviation);

    // The offset's speed jumps where the curvature does. There the fit may have a crease, which goes as it comes nearer.
    for (int i = 0; i < kFiner && best && !isAsSmooth(*best, exact.over); ++i) {
        double off = 0;
        ZqOwned<zq_surface> finer = fit(tolerance /= 4, off);
        if (!finer) break;
        best = std::move(finer), deviation = off;
    }
    return best;
}

/// The facets of a net, each moved along its own normal and as large as it has to be to meet its neighbours.
OffsetSurface offsetFacets(const zq_surface& surface, double distance) {
    OffsetSurface made;
    ZqOwned<zq_surface> net(zq_srf_copy(&surface));
    if (!MO_offset_control_net(*net, distance)) return made;
    const std::vector<double> inU = placesFor(surface.u);
    for (const double v : placesFor(surface.v))
        for (const double u : inU) {
            Vector P, N, Q, M;
            if (zq_eval2_0normal(u, v, &surface, P.data(), N.data()) != 0 ||
                zq_eval2_0normal(u, v, net.get(), Q.data(), M.data()) != 0)
                continue;
            if (!(dot(N, M) > 0)) {
                made.status = OffsetSurface::Folded;
                return made;
            }
            made.deviation = std::max(made.deviation, std::abs(dot(Q - P, N) - distance));
        }
    made.surface = std::move(net);
    made.status = OffsetSurface::Made;
    return made;
}

/// Those that it begins or ends at.
bool isPoleAt(std::span<const OffsetPole> poles, bool inV, bool atEnd) {
    return std::ranges::any_of(
        poles, [=](const OffsetPole& pole) { return pole.inV == inV && pole.atEnd == atEnd; });
}

/// As far as its offset needs room beside poles of its own.
ZqOwned<zq_surface> besidePoles(const zq_surface& surface, std::span<const OffsetPole> poles) {
    ZqOwned<zq_surface> made(zq_srf_copy(&surface));
    for (const OffsetPole& pole : poles) {
        if (pole.isBeyond()) continue;
        const Direction& d = nurbs::directionOf(*made, pole.inV);
        nurbs::partIn(*made, pole.inV, pole.atEnd ? d.start() : pole.room, pole.atEnd ? pole.room : d.end());
    }
    return made;
}

/// Poles stay poles, though a fit leaves a tiny hole there: an edge that nobody else has.
void closePoles(const zq_surface& original, std::span<const OffsetPole> poles, zq_surface& made,
                double tolerance) {
    for (const bool inV : {false, true})
        for (const bool atEnd : {false, true})
            if (isPoleAt(poles, inV, atEnd) ||
                (MS_has_pole(original, inV, atEnd, ZQ_tol_dist) && MS_has_pole(made, inV, atEnd, tolerance)))
                MS_close_pole(made, inV, atEnd);
}

}  // namespace

OffsetSurface MS_offset_surface_fit(const zq_surface& surface, const SurfaceOffset& offset,
                                    std::span<const OffsetPole> poles) {
    OffsetSurface made;
    if (!nurbs::isSound(&surface) || surface.dim != 3 || surface.rational < 0 ||
        !Distances(surface, offset).areFinite() || !(offset.tolerance > 0))
        return made;
    const Distances distances(surface, offset);
    // A ring with a crease where it begins comes apart there.
    const auto opens = [&](bool inV) {
        const Direction& d = nurbs::directionOf(surface, inV);
        return d.form == ZQ_FORM_PERIODIC &&
               (!distances.areEven() || isCrease(surface, inV, d.end(), d.start(), MS_crease_angle(offset)));
    };
    if (opens(false) || opens(true)) {
        const ZqOwned<zq_surface> open(zq_srf_copy(&surface));
        for (const bool inV : {false, true}) {
            const Direction& d = nurbs::directionOf(surface, inV);
            if (opens(inV)) nurbs::partIn(*open, inV, d.start(), d.end());
        }
        return MS_offset_surface_fit(*open, offset, poles);
    }
    const auto finish = [&](ZqOwned<zq_surface> result) {
        made.surface = std::move(result);
        made.status = made.surface ? OffsetSurface::Made : OffsetSurface::Failed;
        for (const OffsetPole& pole : poles)
            if (made.surface && pole.isBeyond())
                MS_extend_straight(*made.surface, pole.inV, pole.atEnd, pole.at);
        if (made.surface) closePoles(surface, poles, *made.surface, offset.tolerance);
        zq_set_formuv(made.surface.get());  // seams with a crease come apart
        return std::move(made);
    };
    if (distances.most() == 0) return finish(ZqOwned<zq_surface>(zq_srf_copy(&surface)));
    if (isFolded(*besidePoles(surface, poles), distances, offset.tolerance, poles)) {
        made.status = OffsetSurface::Folded;
        return made;
    }

    for (const bool inV : {false, true})
        if (!MS_creases(surface, inV, MS_crease_angle(offset)).empty()) {
            if (surface.u.degree == 1 && surface.v.degree == 1 && distances.areEven())
                return offsetFacets(surface, distances.at(surface.u.start(), surface.v.start()));
            made.status = OffsetSurface::Creased;
            return made;
        }

    // Offsets of planes, cylinders, cones, spheres and tori have the same knots and weights, and many others nearly so.
    const nurbs::SurfaceFunction exact = exactOffset(surface, distances);
    ZqOwned<zq_surface> like = nurbs::fitLike(surface, exact, made.deviation);
    if (like && !isAsSmooth(*like, surface)) like.reset();
    if (like && made.deviation <= offset.tolerance) return finish(std::move(like));

    double off = 0;
    ZqOwned<zq_surface> fit = fitSmoothly(exact, offset, off);
    if (!fit || (like && made.deviation <= off)) return finish(std::move(like));
    made.deviation = off;
    return finish(std::move(fit));
}

double MS_crease_angle(const SurfaceOffset& offset) {
    double most = std::abs(offset.distance);
    if (offset.corners)
        most = std::abs(std::ranges::max(*offset.corners, {}, [](double d) { return std::abs(d); }));
    return std::min(qxLinear::toRadians(1), offset.tolerance / most);
}

std::vector<double> MS_creases(const zq_surface& surface, bool inV, double angle) {
    return nurbs::creasesWhere(surface, inV, [angle](const zq_surface& s, bool v, double knot) {
        return isCrease(s, v, knot, knot, angle);
    });
}

std::vector<double> MS_cuts_between_parts(const zq_surface& surface, bool inV, double angle) {
    std::vector<double> cuts = MS_creases(surface, inV, angle);
    if (cuts.size() > 1) return cuts;
    const Direction& d = nurbs::directionOf(surface, inV);
    const double middle = std::midpoint(d.start(), d.end()), half = middle - d.start();
    if (d.form == ZQ_FORM_PERIODIC && !cuts.empty()) {
        cuts.push_back(cuts[0] + (cuts[0] < middle ? half : -half));
        std::ranges::sort(cuts);
    }
    if (cuts.empty() && nurbs::UvDomain(surface).closes(inV) &&
        isCrease(surface, inV, d.end(), d.start(), angle))
        cuts = {middle};
    return cuts;
}

namespace {

/// The control points of a surface as a net that goes on where the surface does.
class Net {
 public:
    explicit Net(const zq_surface& surface) : m_surface(surface) {
        for (const bool v : {false, true}) {
            const Direction& d = nurbs::directionOf(surface, v);
            // Periodic ones repeat their first points, closed ones their first one.
            m_period[v] = d.form == ZQ_FORM_PERIODIC ? d.spans
                          : d.form == ZQ_FORM_CLOSED ? d.cvCount() - 1
                                                     : 0;
        }
    }

    Vector at(int i, int j) const {
        const double *cv = m_surface.cv(i, j), weight = m_surface.weightOf(cv);
        return Vector(cv) / weight;
    }

    /// From a point towards the first one that lies elsewhere, of length 1; zero where there is none.
    Vector edge(int i, int j, bool alongV, int step) const {
        const Vector from = at(i, j);
        const int count = nurbs::directionOf(m_surface, alongV).cvCount(), period = m_period[alongV];
        int& moving = alongV ? j : i;
        for (int steps = 1; steps < count; ++steps) {
            moving += step;
            if (period > 0)
                moving = (moving + period) % period;
            else if (moving < 0 || moving >= count)
                return {};
            Vector way = at(i, j) - from;
            constexpr double kSame = 1e-6;
            if (way.length() > kSame && way.normalize()) return way;
        }
        return {};
    }

    /// Where the net's facets around a point meet again once each has moved by 1. Zero where there are none.
    Vector offset(int i, int j) const {
        const Vector right = edge(i, j, false, 1), up = edge(i, j, true, 1), left = edge(i, j, false, -1),
                     down = edge(i, j, true, -1);
        std::vector<Vector> normals{cross(right, up), cross(up, left), cross(left, down), cross(down, right)};
        const bool isRowPoint = right.length2() + left.length2() == 0,
                   isColumnPoint = up.length2() + down.length2() == 0;
        if (isRowPoint != isColumnPoint) normals = facetsOfPole(i, j, isColumnPoint);

        Eigen::Matrix3d products = Eigen::Matrix3d::Zero();
        Eigen::Vector3d sum = Eigen::Vector3d::Zero();
        for (Vector& normal : normals)
            if (normal.normalize()) {
                const Eigen::Map<const Eigen::Vector3d> n(normal.data());
                products += n * n.transpose(), sum += n;
            }
        const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(products);
        Eigen::Vector3d way = Eigen::Vector3d::Zero();
        // Facets that all but agree say nothing about the way along them.
        constexpr double kFlat = 1e-6;
        for (int k = 0; k < 3; ++k)
            if (const double share = solver.eigenvalues()[k]; share > kFlat)
                way += solver.eigenvectors().col(k) * (solver.eigenvectors().col(k).dot(sum) / share);
        return Vector(way.data());
    }

 private:
    /// Between the pole and the row (or column) beside it.
    std::vector<Vector> facetsOfPole(int i, int j, bool isColumn) const {
        const bool isStart = (isColumn ? i : j) == 0;
        const int beside = isStart ? 1 : (isColumn ? m_surface.u : m_surface.v).cvCount() - 2;
        const int count = (isColumn ? m_surface.v : m_surface.u).cvCount();
        const Vector pole = at(i, j);
        std::vector<Vector> normals;
        for (int k = 0; k + 1 < count; ++k) {
            const Vector a = (isColumn ? at(beside, k) : at(k, beside)) - pole,
                         b = (isColumn ? at(beside, k + 1) : at(k + 1, beside)) - pole;
            normals.push_back(isColumn == isStart ? cross(a, b) : cross(b, a));
        }
        return normals;
    }

    const zq_surface& m_surface;
    int m_period[2];
};

}  // namespace

bool MO_offset_control_net(zq_surface& surface, double distance) {
    if (!nurbs::isSound(&surface) || surface.dim != 3 || !std::isfinite(distance)) return false;
    const Net net(surface);
    std::vector<Vector> ways;
    for (int j = 0; j < surface.v.cvCount(); ++j)
        for (int i = 0; i < surface.u.cvCount(); ++i) {
            ways.push_back(net.offset(i, j) * distance);
            if (distance != 0 && !(ways.back().length2() > 0)) return false;
        }
    double* cv = surface.cvs.data();
    for (const Vector& way : ways) {
        for (int c = 0; c < 3; ++c) cv[c] += way[c] * surface.weightOf(cv);
        cv += surface.stride();
    }
    zq_boxdel(&surface);
    return true;
}
