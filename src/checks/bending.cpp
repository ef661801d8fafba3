// How shapes bend: too sharply, or to and fro.
#include <algorithm>
#include <cmath>

#include "application/tolerances.h"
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

// An empty one, with curvature 0, also stands for no answer, as where evaluation fails or the
// place is trimmed off. Since only a greater curvature wins, it never replaces a real find.
struct Sharpest {
    double curvature = 0;
    Point place;
};

/// Climbs from the sharpest of some places in each span.
template <int directions, class CurvatureAt>
Sharpest climb(const double* start, const double* step, const double* low, const double* high,
               const CurvatureAt& curvatureAt) {
    // With one direction, `directions - 1` is 0, so the second entry repeats the first instead of
    // reading behind the caller's single number.
    double at[2] = {start[0], start[directions - 1]}, width[2] = {step[0], step[directions - 1]};
    Sharpest best = curvatureAt(at);
    constexpr int kHalvings = 10;  // next to its top the curvature hardly changes
    // Walks by whole widths while that helps, and halves them only after a round without gain. A
    // width of 0.1 is tried down to 0.1 / 512, about 0.0002, before the tenth halving ends the
    // climb.
    for (int halving = 0; halving < kHalvings;) {
        bool hasMoved = false;
        for (int d = 0; d < directions; ++d)
            for (const double way : {-1.0, 1.0}) {
                double next[2] = {at[0], at[1]};
                next[d] = std::clamp(at[d] + way * width[d], low[d], high[d]);
                const Sharpest there = curvatureAt(next);
                // Asks for a gain of more than a billionth, else rounding on a circle could keep
                // the walk going to and fro. Negated so that NaN is refused as well.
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

// Cuts the span into five equal parts and starts in their middles: from 0 to 1 these are 0.1, 0.3,
// 0.5, 0.7 and 0.9. The step of 0.1 is half a part, so first steps from neighbouring places meet.
struct Span {
    double low, high;
    double at(int i) const { return std::lerp(low, high, (i + 0.5) / kInSpan); }
    double step() const { return (high - low) / kInSpan / 2; }
};
/// What of them lies between two parameters. On a surface that closes these may run on over its end.
template <class Row>
std::vector<Span> spansOf(const Row& row, double from, double to) {
    std::vector<Span> spans;
    const bool closes = row.form != ZQ_FORM_OPEN;
    const double period = row.end() - row.start();
    // The whole periods that `from` lies past the start. With a row from 0 to 4 and a window from
    // 3 to 5, the first pass has 0 here and gives 3 to 4, the second has 4 and gives 0 to 1,
    // margins aside: the parts are in the row's own range.
    double beyond = closes ? period * std::floor((from - row.start()) / period) : 0;
    // More than one turn would look at the same spans twice.
    if (closes) to = std::min(to, from + period);
    do {
        for (int i = row.degree - 1; i < row.degree - 1 + row.spans; ++i) {
            const double width = row.knots[i + 1] - row.knots[i];
            const Span part{std::max(row.knots[i] + width * kFromEnds, from - beyond),
                            std::min(row.knots[i + 1] - width * kFromEnds, to - beyond)};
            // Leaves out spans beside the window, and those without width, which repeated knots
            // make.
            if (part.low < part.high) spans.push_back(part);
        }
        beyond += period;
    } while (closes && row.start() + beyond < to);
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
    for (const Span& span : spansOf(spline, spline.start(), spline.end())) {
        const double step = span.step();
        for (int i = 0; i < kInSpan; ++i) {
            const double start = span.at(i);
            const Sharpest found = climb<1>(&start, &step, &span.low, &span.high, at);
            if (found.curvature > most.curvature) most = found;
        }
    }
    return most;
}

Sharpest sharpest(const McheckShape& shape) {
    const zq_surface& surface = shape.surface();
    const nurbs::Region region(shape.face.get());
    const auto at = [&](const double* uv) {
        PrincipalCurvatures found;
        // Trimmed-off places count as flat, so that a climb can't settle on a sharper spot outside
        // the region.
        if (shape.isTrimmed() && !region.contains(uv[0], uv[1], 0)) return Sharpest{};
        if (!MS_principal_curvatures_at_uv(&surface, uv[0], uv[1], found)) return Sharpest{};
        return Sharpest{std::max(std::abs(found.values[0]), std::abs(found.values[1])), Point(found.point)};
    };
    Sharpest most;
    const auto climbFrom = [&](const double* start, const double* step, const double* low,
                               const double* high) {
        const Sharpest found = climb<2>(start, step, low, high, at);
        if (found.curvature > most.curvature) most = found;
    };
    const double *min = region.min(), *max = region.max();
    const std::vector<Span> rows = spansOf(surface.v, min[1], max[1]);
    for (const Span& u : spansOf(surface.u, min[0], max[0]))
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
            climbFrom(start, step, low, high);
        }
    // A strip that runs aslant may lie between all these places.
    double inside[2];
    if (shape.isTrimmed() && zq_uv_f_act(shape.face.get(), &inside[0], &inside[1], 0) != 0) {
        // Steps and limits come from the whole window here, not from one span, so this climb may
        // cross knots.
        const double step[2] = {(max[0] - min[0]) / kInSpan / 2, (max[1] - min[1]) / kInSpan / 2};
        climbFrom(inside, step, min, max);
    }
    return most;
}

// ---- Waves

/// How often the bends of a row change their side. What hardly bends has none.
class Waves {
 public:
    // A radius over 1000 times the size counts as flat: for size 200 the limit is 0.000005, a
    // radius of 200000. Otherwise rounding on straight parts would pass for changes of side.
    explicit Waves(double size) : m_flat(1e-3 / size) {}

    // The last side is kept, so a change across a knot still counts, for the span that begins
    // there.
    void startSpan() { m_inSpan = 0; }
    void add(double curvature) {
        if (!(std::abs(curvature) > m_flat)) return;
        const int side = curvature > 0 ? 1 : -1;
        // The side is 0 until the first real bend, which therefore changes nothing. Flat samples
        // have returned above and leave the side as it was: +, 0, -, + makes two changes.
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

// The longest side of the box. Callers divide by it or by what follows from it, so a point, or a
// shape without a box, gets 1e-12 and not 0.
double sizeOf(const zq_ob& object) {
    const zq_mmbox* box = zq_box(&object);
    double size = 0;
    for (int i = 0; box && i < 3; ++i) size = std::max(size, box->max[i] - box->min[i]);
    return std::max(size, 1e-12);
}

constexpr int kWavesInSpan = 12;

template <class CurvatureAt>
bool isWavy(const std::vector<Span>& spans, double size, const McheckSettings& settings,
            const CurvatureAt& curvatureAt) {
    Waves waves(size);
    for (const Span& span : spans) {
        waves.startSpan();
        for (int i = 0; i <= kWavesInSpan; ++i)
            waves.add(curvatureAt(std::lerp(span.low, span.high, double(i) / kWavesInSpan)));
    }
    return waves.isTooMany(settings);
}

bool isWavy(const zq_spline& spline, const McheckSettings& settings) {
    double normal[3] = {};
    // The side of a bend is told against the normal of one plane, so curves with any answer but 1
    // pass as not wavy.
    if (mcheckPlanar(spline, normal) != 1) return false;
    const std::vector<Span> spans = spansOf(spline, spline.start(), spline.end());
    return isWavy(spans, sizeOf(spline), settings, [&](double t) {
        double P[3] = {}, first[3] = {}, second[3] = {};
        zq_eval_bs_2(t, &spline, P, first, second);
        const double speed = Vector(first).length();
        return speed > 0 ? dot(cross(Vector(first), Vector(second)), Vector(normal)) / std::pow(speed, 3) : 0;
    });
}

/// Along the sides of a region's window, and the lines between them.
bool isWavy(const zq_surface& surface, const nurbs::Region& region, bool alongV,
            const McheckSettings& settings) {
    constexpr int kLines = 4;
    const double *min = region.min(), *max = region.max();
    const auto& along = alongV ? surface.v : surface.u;
    const std::vector<Span> spans = spansOf(along, min[alongV], max[alongV]);
    // `still` is a millionth of the speed that crosses the whole size within the parameter range:
    // size 100 over 0 to 2 gives 0.00005.
    const double size = sizeOf(surface), still = 1e-6 * size / (along.end() - along.start());
    for (int line = 0; line <= kLines; ++line) {
        const double fixed = std::lerp(min[!alongV], max[!alongV], double(line) / kLines);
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
        if (isWavy(spans, size, settings, curvatureAt)) return true;
    }
    return false;
}

}  // namespace

int mcheckPlanar(const zq_spline& spline, double* normal) {
    // The smaller limit wins, so that a tiny curve isn't planar just because it fits into the
    // tolerance: at size 0.1 the limit is at most 0.00001.
    constexpr double kMost = 1e-4;  // of its size
    return zq_q_bs_planar(&spline, normal, std::min(get_crv_fit_tolerance(), kMost * sizeOf(spline)));
}

McheckAnswer mcheckSmallRadius(const McheckShape& shape, std::span<const McheckShape> regions,
                               const McheckSettings& settings) {
    // Goes over all regions of the node, so each of its shapes gets the same answer, with the
    // sharpest place of them all.
    Sharpest found;
    for (const McheckShape& region : regions) {
        const Sharpest its = shape.isCurve() ? sharpest(*shape.spline) : sharpest(region);
        if (its.curvature > found.curvature) found = its;
    }
    // Compared without a division, so flat shapes end here and the radius below is finite.
    // Curvature 0.5 with a least radius of 3 gives 1.5, thus a finding with radius 2. Display
    // units come in afterwards, for the text alone.
    if (!(found.curvature * settings.leastRadius > 1)) return std::nullopt;
    double radius = 1 / found.curvature;
    UNITS_to_display(0, &radius);
    return McheckFinding{qxString::CString::format("%f", radius), true, {found.place}};
}

McheckAnswer mcheckWaviness(const McheckShape& shape, std::span<const McheckShape> regions,
                            const McheckSettings& settings) {
    const auto isWavyIn = [&](const McheckShape& its) {
        const nurbs::Region region(its.face.get());
        return isWavy(its.surface(), region, false, settings) ||
               isWavy(its.surface(), region, true, settings);
    };
    const bool isTooWavy =
        shape.isCurve() ? isWavy(*shape.spline, settings) : std::ranges::any_of(regions, isWavyIn);
    return isTooWavy ? McheckAnswer(McheckFinding{}) : std::nullopt;
}
