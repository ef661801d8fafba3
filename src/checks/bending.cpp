// How shapes bend: too sharply, or to and fro.
#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "checks/findings.h"
#include "display/views/units.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "shapes/reading/curvature.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct Sharpest {
    double curvature = 0;
    Point place;
};

/// Climbs from the sharpest of some places in each span.
template <int directions, class CurvatureAt>
Sharpest climb(const double* start, const double* step, const double* low, const double* high,
               const CurvatureAt& curvatureAt) {
    double at[2] = {start[0], start[directions - 1]}, width[2] = {step[0], step[directions - 1]};
    Sharpest best = curvatureAt(at);
    constexpr int kHalvings = 10;  // next to its top the curvature hardly changes
    for (int halving = 0; halving < kHalvings;) {
        bool hasMoved = false;
        for (int d = 0; d < directions; ++d)
            for (const double way : {-1.0, 1.0}) {
                double next[2] = {at[0], at[1]};
                next[d] = std::clamp(at[d] + way * width[d], low[d], high[d]);
                const Sharpest there = curvatureAt(next);
                if (!(there.curvature > best.curvature * (1 + 1e-9))) continue;
                best = there, at[d] = next[d], hasMoved = true;
            }
        if (!hasMoved) width[0] /= 2, width[1] /= 2, ++halving;
    }
    return best;
}

constexpr int kInSpan = 5;
/// Next to a pole, no curvature can be told from rounding.
constexpr double kFromEnds = 1e-4;

struct Span {
    double low, high;
    double at(int i) const { return std::lerp(low, high, (i + 0.5) / kInSpan); }
    double step() const { return (high - low) / kInSpan / 2; }
};
template <class Row>
std::vector<Span> spansOf(const Row& row) {
    std::vector<Span> spans;
    for (int i = row.degree - 1; i < row.degree - 1 + row.spans; ++i)
        if (const double width = row.knots[i + 1] - row.knots[i]; width > 0)
            spans.push_back({row.knots[i] + width * kFromEnds, row.knots[i + 1] - width * kFromEnds});
    return spans;
}

Sharpest sharpest(const zq_spline& spline) {
    const auto at = [&](const double* t) {
        double point[3] = {}, tangent[3], normal[3], binormal[3], curvature = 0, torsion;
        if (zq_eval_bs_frenet(*t, &spline, tangent, &curvature, normal, binormal, &torsion) != 0)
            return Sharpest{};
        zq_eval_bs_0(*t, &spline, point);
        return Sharpest{std::abs(curvature), Point(point)};
    };
    Sharpest most;
    for (const Span& span : spansOf(spline)) {
        const double step = span.step();
        for (int i = 0; i < kInSpan; ++i) {
            const double start = span.at(i);
            const Sharpest found = climb<1>(&start, &step, &span.low, &span.high, at);
            if (found.curvature > most.curvature) most = found;
        }
    }
    return most;
}

/// Where one of the regions lies.
Sharpest sharpest(std::span<const McheckShape> shapes) {
    const zq_surface& surface = shapes.front().surface();
    std::vector<nurbs::Region> regions;
    for (const McheckShape& shape : shapes)
        if (shape.isTrimmed()) regions.emplace_back(shape.face.get());
    const auto at = [&](const double* uv) {
        PrincipalCurvatures found;
        const auto isIn = [=](const nurbs::Region& region) { return region.contains(uv[0], uv[1], 0); };
        if (!regions.empty() && std::ranges::none_of(regions, isIn)) return Sharpest{};
        if (!MS_principal_curvatures_at_uv(&surface, uv[0], uv[1], found)) return Sharpest{};
        return Sharpest{std::max(std::abs(found.values[0]), std::abs(found.values[1])), Point(found.point)};
    };
    Sharpest most;
    const std::vector<Span> rows = spansOf(surface.v);
    for (const Span& u : spansOf(surface.u))
        for (const Span& v : rows) {
            Sharpest inSpan;
            double start[2] = {};
            for (int i = 0; i < kInSpan; ++i)
                for (int j = 0; j < kInSpan; ++j) {
                    const double place[2] = {u.at(i), v.at(j)};
                    if (const Sharpest here = at(place); here.curvature > inSpan.curvature)
                        inSpan = here, start[0] = place[0], start[1] = place[1];
                }
            if (inSpan.curvature == 0) continue;
            const double step[2] = {u.step(), v.step()}, low[2] = {u.low, v.low}, high[2] = {u.high, v.high};
            const Sharpest found = climb<2>(start, step, low, high, at);
            if (found.curvature > most.curvature) most = found;
        }
    return most;
}

// ---- Waves

/// How often the bends of a row change their side. What hardly bends has none.
class Waves {
 public:
    explicit Waves(double size) : m_flat(1e-3 / size) {}

    void startSpan() { m_inSpan = 0; }
    void add(double curvature) {
        if (!(std::abs(curvature) > m_flat)) return;
        const int side = curvature > 0 ? 1 : -1;
        if (m_side == -side) ++m_all, m_mostInSpan = std::max(m_mostInSpan, ++m_inSpan);
        m_side = side;
    }
    bool isTooMany(const McheckSettings& settings) const {
        return m_all > settings.inflections ||
               (settings.inflectionsInSpan && m_mostInSpan > *settings.inflectionsInSpan);
    }

 private:
    const double m_flat;
    int m_side = 0, m_all = 0, m_inSpan = 0, m_mostInSpan = 0;
};

double sizeOf(const zq_ob& object) {
    const zq_mmbox* box = zq_box(&object);
    double size = 0;
    for (int i = 0; box && i < 3; ++i) size = std::max(size, box->max[i] - box->min[i]);
    return std::max(size, 1e-12);
}

constexpr int kWavesInSpan = 12;

template <class Row, class CurvatureAt>
bool isWavy(const Row& row, double size, const McheckSettings& settings, const CurvatureAt& curvatureAt) {
    Waves waves(size);
    for (const Span& span : spansOf(row)) {
        waves.startSpan();
        for (int i = 0; i <= kWavesInSpan; ++i)
            waves.add(curvatureAt(std::lerp(span.low, span.high, double(i) / kWavesInSpan)));
    }
    return waves.isTooMany(settings);
}

bool isWavy(const zq_spline& spline, const McheckSettings& settings) {
    double normal[3] = {};
    if (zq_q_bs_planar(&spline, normal) != 1) return false;
    return isWavy(spline, sizeOf(spline), settings, [&](double t) {
        double P[3] = {}, first[3] = {}, second[3] = {};
        zq_eval_bs_2(t, &spline, P, first, second);
        const double speed = Vector(first).length();
        return speed > 0 ? dot(cross(Vector(first), Vector(second)), Vector(normal)) / std::pow(speed, 3) : 0;
    });
}

/// Along the sides, and the lines between them.
bool isWavy(const zq_surface& surface, bool alongV, const McheckSettings& settings) {
    constexpr int kLines = 4;
    const auto &along = alongV ? surface.v : surface.u, &across = alongV ? surface.u : surface.v;
    const double size = sizeOf(surface), still = 1e-6 * size / (along.end() - along.start());
    for (int line = 0; line <= kLines; ++line) {
        const double fixed = std::lerp(across.start(), across.end(), double(line) / kLines);
        const auto curvatureAt = [&](double t) {
            const double u = alongV ? fixed : t, v = alongV ? t : fixed;
            double P[3], Pu[3], Pv[3], Puu[3], Puv[3], Pvv[3], N[3];
            if (zq_eval2_2(u, v, &surface, P, Pu, Pv, Puu, Puv, Pvv) != 0 ||
                zq_eval2_normal(u, v, &surface, ZQ_AFTER, N) != 0)
                return 0.0;
            const double speed2 = Vector(alongV ? Pv : Pu).length2();
            // In a pole there is only rounding.
            return speed2 > still * still ? dot(Vector(alongV ? Pvv : Puu), Vector(N)) / speed2 : 0.0;
        };
        if (isWavy(along, size, settings, curvatureAt)) return true;
    }
    return false;
}

}  // namespace

McheckAnswer mcheckSmallRadius(const McheckShape& shape, std::span<const McheckShape> regions,
                               const McheckSettings& settings) {
    const Sharpest found = shape.isCurve() ? sharpest(*shape.spline) : sharpest(regions);
    if (!(found.curvature * settings.leastRadius > 1)) return std::nullopt;
    double radius = 1 / found.curvature;
    UNITS_to_display(0, &radius);
    return McheckFinding{qxString::CString::format("%f", radius), true, {found.place}};
}

McheckAnswer mcheckWaviness(const McheckShape& shape, std::span<const McheckShape>,
                            const McheckSettings& settings) {
    const bool isTooWavy =
        shape.isCurve() ? isWavy(*shape.spline, settings)
                        : isWavy(shape.surface(), false, settings) || isWavy(shape.surface(), true, settings);
    return isTooWavy ? McheckAnswer(McheckFinding{}) : std::nullopt;
}
