// Without a rail, knots lie where they help.
#include "shapes/sweeps/sections.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/sweeps/section_rows.h"
#include "shapes/sweeps/sections_on_rail.h"

using qxLinear::Point;

namespace {

/// A row beside an edge that is off by a little turns the joint by that over its distance, and bends it by that over the square of
/// it. So differences of rows are fitted, as many times too large as they count for more than places do.
class EdgeRows {
 public:
    EdgeRows(const Sections& sections, const JointDeviation& tolerances)
        : m_count(sections.section.cvCount()), m_rows(std::clamp((m_count - 1) / 2, 0, 2)) {
        if (!(tolerances.angle > 0)) {
            m_rows = 0;
            return;
        }
        constexpr int kLooks = 8;
        std::vector<double> points(3 * m_count);
        double nearest = HUGE_VAL, bend = HUGE_VAL;
        for (int i = 0; i <= kLooks; ++i) {
            if (!sections.at(std::lerp(sections.from, sections.to, static_cast<double>(i) / kLooks),
                             points.data()))
                continue;
            for (const bool atEnd : {false, true}) look(points, atEnd, nearest, bend);
        }
        if (!(nearest < HUGE_VAL)) return;
        nearest = std::max(nearest, tolerances.gap);
        m_times[0] = std::max(1.0, tolerances.gap / (tolerances.angle * nearest));
        if (tolerances.curvature > 0 && bend > 0)
            m_times[1] = std::max(1.0, tolerances.gap / (tolerances.curvature * bend * nearest * nearest));
    }

    void apart(double* points) const {
        for (const bool atEnd : {false, true})
            for (int row = rowsBeside(atEnd); row > 0; --row) {
                double *own = at(points, row, atEnd), *before = at(points, row - 1, atEnd);
                for (int c = 0; c < 3; ++c) own[c] = m_times[row - 1] * (own[c] - before[c]);
            }
    }
    void together(double* points) const {
        for (const bool atEnd : {false, true})
            for (int row = 1; row <= rowsBeside(atEnd); ++row) {
                double *own = at(points, row, atEnd), *before = at(points, row - 1, atEnd);
                for (int c = 0; c < 3; ++c) own[c] = before[c] + own[c] / m_times[row - 1];
            }
    }

 private:
    /// The other edge of a straight section goes by its first one.
    int rowsBeside(bool atEnd) const { return m_count == 2 && !atEnd && m_times[0] > 1 ? 1 : m_rows; }
    double* at(double* points, int row, bool atEnd) const {
        return points + 3 * (atEnd ? m_count - 1 - row : row);
    }
    /// The shortest first leg, and the least bend: what is nearly straight is held like an arc over ten lengths of its own.
    void look(std::vector<double>& points, bool atEnd, double& nearest, double& bend) const {
        const auto point = [&](int row) { return Point(at(points.data(), row, atEnd)); };
        const double leg = distance(point(0), point(std::min(1, m_count - 1))),
                     length = distance(point(0), point(m_count - 1));
        if (!(leg > 0) || !(length > 0)) return;  // lines may touch where they end
        nearest = std::min(nearest, leg);
        if (m_rows < 2) return;
        const double turn = cross(point(1) - point(0), point(2) - point(1)).length() / (leg * leg * leg);
        bend = std::min(bend, std::max(turn, 0.1 / length));
    }

    const int m_count;
    int m_rows;  ///< beside each edge
    double m_times[2] = {1, 1};
};

/// Both ends' slopes where sections come back to their start. If they go straight on there, so does the surface.
std::vector<double> slopesAtSeam(const nurbs::FittedFunction& rows, double gap) {
    std::vector<double> first(rows.size), last(rows.size), slopes(2 * rows.size);
    if (rows.periodic || !rows.value(rows.from, first.data()) || !rows.value(rows.to, last.data())) return {};
    for (int i = 0; i < rows.size; ++i)
        if (std::abs(first[i] - last[i]) > gap) return {};
    constexpr double kStep = 1e-5;
    const double step = kStep * (rows.to - rows.from);
    const std::span atStart(slopes.data(), rows.size), atEnd(slopes.data() + rows.size, rows.size);
    const bool areThere =
        slopesBeside(rows.value, rows.from, step, atStart) && slopesBeside(rows.value, rows.to, -step, atEnd);
    return areThere ? slopes : std::vector<double>();
}

int spansWithLength(const nurbs::Polygon& p) {
    const auto first = p.knots.begin() + p.degree - 1;
    int count = 0;
    for (int i = 0; i < p.spans; ++i) count += first[i] < first[i + 1];
    return count;
}

/// Where it bends otherwise all at once a fit has several knots. The spans between them have no length, and nobody who sets a limit counts
/// them.
std::optional<nurbs::Polygon> fitWithin(int mostSpans, const nurbs::FittedFunction& function,
                                        double tolerance, double* deviation) {
    auto made = nurbs::fitFunction(function, tolerance, mostSpans, deviation);
    if (made || function.joints.empty()) return made;
    const int within = (function.degree - 1) * static_cast<int>(function.joints.size());
    made = nurbs::fitFunction(function, tolerance, mostSpans + within, deviation);
    if (made && spansWithLength(*made) > mostSpans) made.reset();
    return made;
}

SectionFit fitFreely(const Sections& sections, const JointDeviation& tolerances, int mostSpans) {
    const EdgeRows edges(sections, tolerances);
    nurbs::FittedFunction function;
    function.value = [&](double t, double* out) {
        if (!sections.at(t, out)) return false;
        edges.apart(out);
        return true;
    };
    function.from = sections.from, function.to = sections.to;
    function.size = 3 * sections.section.cvCount();
    function.periodic = sections.closed, function.joints = sections.joints;
    function.degree = sections.degree;
    constexpr double kStep = 2e-5;  // longer than those by which sections see how their lines run
    const double step = kStep * (function.to - function.from);
    if (sections.leavesJointsExactly)
        function.slopeBeside = [&](double t, bool isBehind, double* slope) {
            return slopesBeside(function.value, t, isBehind ? step : -step,
                                {slope, static_cast<size_t>(function.size)});
        };
    const std::vector<double> slopes = slopesAtSeam(function, tolerances.gap);
    if (!slopes.empty())
        function.startDerivative = slopes.data(), function.endDerivative = slopes.data() + function.size;
    std::optional<EndWays> ends[2];
    if (sections.leavesEndsExactly && slopes.empty() && !function.periodic) {
        const double inwards = function.to - function.from;
        ends[0] = waysAtEnd(function.value, function.from, inwards, function.size);
        ends[1] = waysAtEnd(function.value, function.to, -inwards, function.size);
        if (ends[0])
            function.startDerivative = ends[0]->slopes.data(), function.startBend = ends[0]->bends.data();
        if (ends[1])
            function.endDerivative = ends[1]->slopes.data(), function.endBend = ends[1]->bends.data();
    }
    const auto surfaceThrough = [&](nurbs::Polygon along) {
        for (int i = 0; i < along.cvCount(); ++i) edges.together(along.cv(i));
        return surfaceOf(sections.section, along, sections.closed);
    };
    if (sections.alsoAsked)
        function.alsoAsked = [&](const nurbs::Polygon& along, std::span<double> errors) {
            sections.alsoAsked(*surfaceThrough(along), errors);
        };
    SectionFit made;
    std::optional<nurbs::Polygon> along = fitWithin(mostSpans, function, tolerances.gap, &made.deviation);
    if (along) made.surface = surfaceThrough(std::move(*along));
    return made;
}

}  // namespace

Sections remembered(Sections sections) {
    using Known = std::unordered_map<double, std::vector<double>>;  // nothing where there is no section
    const size_t size = 3 * static_cast<size_t>(sections.section.cvCount());
    sections.at = [at = std::move(sections.at), size, known = std::make_shared<Known>()](double t,
                                                                                         double* points) {
        const auto [place, isNew] = known->try_emplace(t);
        std::vector<double>& its = place->second;
        if (isNew && at(t, points)) its.assign(points, points + size);
        std::ranges::copy(its, points);
        return !its.empty();
    };
    return sections;
}

SectionFit fitSections(const Sections& sections, const JointDeviation& tolerances, int mostSpans) {
    if (sections.section.spans < 1 || !(tolerances.gap > 0)) return {};
    if (!sections.rail) return fitFreely(sections, tolerances, mostSpans);
    if (sections.rail->spans < 1 || !(sections.rail->end() > sections.rail->start())) return {};
    return fitOnRail(sections, tolerances.gap, mostSpans);
}
