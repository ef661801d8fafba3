// A section slides along its rail without a change of the surface: that part of an error doesn't count.
//
// On a rail, each of its spans gets as many even parts as it takes. That costs a few rows more than knots placed freely, and two or
// three rounds in place of a search. Doubled knots would let the curvature leap.
#include "shapes/sweeps/sections.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <map>
#include <memory>
#include <numeric>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/finite.h"
#include "base/linear/points.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/quick_basis.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_forms.h"
#include "shapes/weights.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

/// `along` has three numbers for each control point of the section. Where it has a last one more, that is the weight all of them
/// are multiplied by.
ZqOwned<zq_surface> surfaceOf(const zq_spline& section, const nurbs::Polygon& along, bool isClosed) {
    const int count = section.cvCount();
    const bool isWeighted = along.size > 3 * count, isRational = isWeighted || section.rational;
    ZqOwned<zq_surface> made(zq_bld_srf(3, section.degree, along.degree, section.spans, along.spans,
                                        isRational, section.form,
                                        isClosed ? ZQ_FORM_PERIODIC : ZQ_FORM_OPEN));
    if (!made) return made;
    made->u.knots = section.knots, made->v.knots = along.knots;
    for (int j = 0; j < along.cvCount(); ++j)
        for (int i = 0; i < count; ++i) {
            const double weight = section.weight(i);
            double* cv = made->cv(i, j);
            for (int axis = 0; axis < 3; ++axis)
                cv[axis] = along.cv(j)[3 * i + axis] * (isRational ? weight : 1);
            if (isRational) cv[3] = weight * (isWeighted ? along.cv(j)[3 * count] : 1);
        }
    zq_set_formuv(made.get()), zq_set_poleuv(made.get());
    return made;
}

/// How fast control points move beside a place, on the step's side of it: the section there may belong to the other one.
bool slopesBeside(const std::function<bool(double, double*)>& at, double t, double step,
                  std::span<double> slopes) {
    constexpr double kShares[] = {-2.5, 4, -1.5};  // the slope at 0 of a parabola through 1, 2 and 3
    std::vector<double> row(slopes.size());
    std::ranges::fill(slopes, 0);
    for (int k = 0; k < 3; ++k) {
        if (!at(t + (k + 1) * step, row.data())) return false;
        for (size_t i = 0; i < row.size(); ++i) slopes[i] += kShares[k] / step * row[i];
    }
    return true;
}

class FitOnRail {
 public:
    FitOnRail(const Sections& sections, double tolerance, int mostSpans)
        : m_sections(sections),
          m_rail(*sections.rail),
          m_tolerance(tolerance),
          m_mostSpans(mostSpans),
          m_points(3 * sections.section.cvCount()),
          m_size(m_points + MC_is_rational(&m_rail, ZQ_tol_dist10)) {
        readRail();
        choosePlaces();
    }

    SectionFit run() {
        constexpr int kRounds = 16;
        for (int round = 1;; ++round) {
            if (!fit()) return {};
            const double worst = *std::ranges::max_element(m_errors);
            if (!std::isfinite(worst)) return {};
            if (worst <= m_tolerance || round == kRounds || !divide())
                return {surfaceOf(m_sections.section, m_spline, m_sections.closed), worst};
        }
    }

 private:
    struct Span {
        double from, to;
        int copies;  ///< of the knot that it starts at
        double parts = 1;
        int first = 0;  ///< of its parts, among the spans of the spline
        /// The sections at the places that are fitted, and at those that are only looked at, one part after the other. They are kept while
        /// the number of parts is.
        std::vector<double> fitted = {}, seen = {};

        /// Whole, but int may not hold it before `divide` has found that there are too many.
        double count() const { return std::ceil(parts - 1e-9); }
        double partLength() const { return (to - from) / count(); }
    };
    /// On the section, with the share that each control point has there.
    struct Place {
        int first;
        std::vector<double> shares;
    };

    void readRail() {
        const double* knot = m_rail.knots.data() + m_rail.degree - 1;
        int copies = 1;
        for (int i = 0; i < m_rail.spans; ++i) {
            if (!(knot[i + 1] > knot[i])) {
                ++copies;
                continue;
            }
            m_spans.push_back({knot[i], knot[i + 1], m_spans.empty() ? 1 : std::min(copies, m_rail.degree)});
            copies = 1;
        }
        if (m_size == m_points) return;
        m_weights = {m_rail.degree, m_rail.spans, 1, m_rail.knots, {}};
        for (int i = 0; i < m_rail.cvCount(); ++i) m_weights.cvs.push_back(m_rail.weight(i));
    }

    void choosePlaces() {
        const int degree = m_rail.degree, fits = degree + 2;
        for (int k = 0; k < fits; ++k) m_fits.push_back((k + 0.5) / fits);
        // Also where a span starts: what bends all at once there is off the most. What is symmetric is so in the middle.
        m_looks = {0};
        if (fits % 2 == 0) m_looks.push_back(0.5);
        // Not evenly: a section that goes round several times would look the same at each.
        constexpr double kAside[] = {0.382, 0.618};
        for (int k = 0; k <= degree; ++k) m_looks.push_back((k + kAside[k % 2]) / (degree + 1));
        const zq_spline& section = m_sections.section;
        const double* knot = section.knots.data() + section.degree - 1;
        const auto add = [&](int span, double u) {
            Place place{span, std::vector<double>(section.degree + 1)};
            nurbs::basisValues(section.knots.data(), section.degree, span, u, place.shares.data());
            double sum = 0;
            for (int k = 0; k <= section.degree; ++k) sum += place.shares[k] *= section.weight(span + k);
            for (double& share : place.shares) share /= sum;
            m_places.push_back(std::move(place));
        };
        // One span alone can be off to both sides of its middle. Of many, their neighbours tell.
        constexpr int kMany = 4;
        const int perSpan = section.spans < kMany ? std::max(2, 2 * section.degree - 1) : 2;
        int last = 0;
        for (int i = 0; i < section.spans; ++i) {
            if (!(knot[i + 1] > knot[i])) continue;
            for (int k = 0; k < perSpan; ++k)
                add(i, std::lerp(knot[i], knot[i + 1], static_cast<double>(k) / perSpan));
            last = i;
        }
        add(last, knot[last + 1]);
    }

    /// Adds the section at t to those that are kept.
    bool keep(double t, std::vector<double>& kept) const {
        const size_t size = kept.size();
        kept.resize(size + m_points);
        return m_sections.at(t, &kept[size]) && qx::areFinite(&kept[size], m_points);
    }
    /// As the spline has it: multiplied by the rail's weight.
    void weigh(double t, const double* section, double* out) const {
        std::copy_n(section, m_points, out);
        if (m_size == m_points) return;
        double& weight = out[m_points];
        nurbs::evaluatePolygon(m_weights, t, &weight);
        for (int i = 0; i < m_points; ++i) out[i] *= weight;
    }

    bool fit() {
        const int degree = m_rail.degree;
        std::vector<double> knots;
        for (Span& span : m_spans) {
            const int parts = static_cast<int>(span.count());
            knots.insert(knots.end(), span.copies, span.from);
            span.first = static_cast<int>(knots.size()) - 1;
            for (int k = 1; k < parts; ++k)
                knots.push_back(std::lerp(span.from, span.to, static_cast<double>(k) / parts));
        }
        knots.push_back(m_spans.back().to);
        m_spline = nurbs::polygonOver(knots, degree, m_size, m_sections.closed);

        nurbs::NormalEquations equations(m_spline, m_sections.closed);
        std::vector<double> value(m_size);
        for (Span& span : m_spans) {
            const bool isKept = !span.fitted.empty();
            size_t place = 0;
            for (int i = span.first; i < span.first + static_cast<int>(span.count()); ++i)
                for (const double into : m_fits) {
                    const double t = std::lerp(knots[i], knots[i + 1], into);
                    if (!isKept && !keep(t, span.fitted)) return false;
                    weigh(t, &span.fitted[m_points * place++], value.data());
                    equations.add(t, 0, value.data(), knots[i + 1] - knots[i]);
                }
        }
        // Ends and corners are control points themselves.
        std::vector<double> section;
        for (const int joint : joints()) {
            section.clear();
            if (!keep(m_spline.knots[joint], section)) return false;
            weigh(m_spline.knots[joint], section.data(), value.data());
            for (int i = joint % ringCount(); i < m_spline.cvCount(); i += ringCount())
                std::ranges::copy(value, m_spline.cv(i)), equations.hold(i);
        }
        if (!equations.solve(m_spline)) return false;
        constexpr int kFree = 3;  // below it, rows beside one joint are others' joints, or beside those
        if (m_rail.degree >= kFree) alignParts();
        return measure();
    }

    /// The control points that are places of the surface. Round a ring some are there twice, but only one within its knots.
    std::vector<int> joints() const {
        std::vector<int> found;
        for (int i = 0; i < m_spline.cvCount(); ++i) {
            const double t = m_spline.knots[i];
            if (t == m_spline.knots[i + m_spline.degree - 1] &&
                (!m_sections.closed || (t >= m_spline.start() && t < m_spline.end())))
                found.push_back(i);
        }
        return found;
    }
    int ringCount() const { return m_sections.closed ? m_spline.spans : m_spline.cvCount(); }

    /// What lies before a joint is fitted apart from what lies behind it, also where a ring closes. Where the way is smooth they would meet
    /// at an angle that nobody sees, but that balls stumble over.
    void alignParts() {
        const int count = ringCount(), last = count - 1;
        for (const int joint : joints())
            if (const int i = joint % count; m_sections.closed || (i > 0 && i < last))
                align((i + last) % count, i, i, (i + 1) % count, m_spline.knots[joint],
                      m_spline.knots[joint]);
        if (m_sections.closed)
            std::copy_n(m_spline.cv(0), m_spline.degree * m_size,
                        m_spline.cv(count));  // they are there again
        else
            align(last - 1, last, 0, 1, m_spline.end(), m_spline.start());
    }
    static constexpr double kStraight = 1e-3;  ///< nobody would take it for a corner
    /// Knots alone have no corner. A slight one there is what sections leave when their line bends otherwise all at once, as walls do that
    /// lean, and not meant. Rails keep what they have.
    double leastCorner() const { return m_rail.dim == 1 ? 0.02 : kStraight; }
    /// A row may turn within a surface that doesn't, as the far edge of a wall that leans: then both sides run on in one tangent plane.
    /// False where the surface has a corner, too.
    bool layFlat(const Vector& across, Vector& arrives, Vector& leaves) const {
        Vector before = cross(across, arrives), behind = cross(across, leaves);
        if (!before.normalize() || !behind.normalize() || (behind - before).length() > leastCorner())
            return false;
        Vector normal = before + behind;
        normal.normalize();
        for (Vector* const way : {&arrives, &leaves}) {
            *way -= dot(*way, normal) * normal;
            way->normalize();
        }
        return true;
    }
    double weightOf(int row) const { return m_size > m_points ? m_spline.cv(row)[m_points] : 1; }
    /// A row ends in one control point, and the next one starts in another: the same, or there is no joint.
    void align(int before, int end, int start, int after, double from, double to) {
        const auto pointOf = [&](int row, int c) {
            const Vector weighted(m_spline.cv(row) + c);
            return Point() + weighted / weightOf(row);
        };
        const auto moveTo = [&](int row, int c, const Point& place) {
            for (int axis = 0; axis < 3; ++axis) m_spline.cv(row)[c + axis] = place[axis] * weightOf(row);
        };
        for (int c = 0; c < m_points; c += 3) {
            const Point in = pointOf(end, c), out = pointOf(start, c);
            constexpr double kSame = 0.01;  // of the tolerance
            if (distance(in, out) > kSame * m_tolerance) continue;
            // Arcs that are exact stay so.
            const Vector first = in - pointOf(before, c), next = pointOf(after, c) - out;
            constexpr double kExact = 1e-9;
            if (m_size > m_points && cross(first, next).length() <= kExact * first.length() * next.length())
                continue;
            const Ways& ways = waysAt(from, to);
            Vector arrives = ways.in[c / 3], leaves = ways.out[c / 3];
            if ((leaves - arrives).length() <= kStraight) {
                arrives += leaves;
                if (!arrives.normalize()) continue;
                leaves = arrives;
            } else {
                const Vector across =
                    pointOf(end, std::min(c + 3, m_points - 3)) - pointOf(end, std::max(c - 3, 0));
                if (!layFlat(across, arrives, leaves)) continue;
            }
            moveTo(before, c, in - dot(first, arrives) * arrives);
            moveTo(after, c, out + dot(next, leaves) * leaves);
        }
    }

    /// In which directions the section's control points come to one place of the rail, and leave another.
    struct Ways {
        std::vector<Vector> in, out;
    };
    const Ways& waysAt(double from, double to) {
        const auto [found, isNew] = m_ways.try_emplace(from);
        if (isNew) found->second = {waysBeside(from, -1), waysBeside(to, 1)};
        return found->second;
    }
    /// At the joint itself sections may belong to either side. Those that rest, or aren't there, have no direction.
    std::vector<Vector> waysBeside(double at, int side) const {
        std::vector<Vector> ways(m_points / 3);
        double room = HUGE_VAL;
        for (const Span& span : m_spans)
            if (side < 0 ? span.to == at : span.from == at) room = span.to - span.from;
        constexpr double kStep = 1e-4;
        std::vector<double> slopes(m_points);
        if (!slopesBeside(m_sections.at, at, side * kStep * room, slopes)) return ways;
        for (size_t i = 0; i < ways.size(); ++i) ways[i] = Vector(&slopes[3 * i]);
        for (Vector& way : ways)
            if (!way.normalize()) way = Vector();
        return ways;
    }

    /// What is off in the middle of parts, where it is known already, needn't be looked at elsewhere.
    bool measure() {
        m_errors.assign(m_spans.size(), 0.0);
        const size_t fits = m_fits.size(), middle = fits / 2;
        for (size_t s = 0; s < m_spans.size(); ++s) {
            Span& span = m_spans[s];
            double& error = m_errors[s];
            const int parts = static_cast<int>(span.count());
            for (int i = 0; i < parts; ++i)
                look(span.first + i, m_fits[middle], &span.fitted[(i * fits + middle) * m_points], error);
            const bool isOff = error > m_tolerance;
            const std::vector<double>& places = isOff ? m_fits : m_looks;
            std::vector<double>& sections = isOff ? span.fitted : span.seen;
            size_t at = 0;
            for (int i = span.first; i < span.first + parts; ++i)
                for (const double into : places) {
                    if (at == sections.size() && !keep(placeIn(i, into), sections)) return false;
                    look(i, into, &sections[at], error);
                    at += m_points;
                }
        }
        return true;
    }
    double placeIn(int span, double into) const {
        const double* knot = &m_spline.knots[m_spline.degree - 1 + span];
        return std::lerp(knot[0], knot[1], into);
    }
    /// Raises the error to that at one place.
    void look(int span, double into, const double* wanted, double& error) {
        const int order = m_spline.degree + 1;
        m_basis.resize(2 * order);
        nurbs::quickBasisDerivatives(m_spline.knots.data(), m_spline.degree, span, placeIn(span, into), 1,
                                     m_basis.data());
        m_off.assign(m_size, 0), m_moves.assign(m_size, 0);
        for (int r = 0; r < order; ++r) {
            const double *cv = m_spline.cv(span + r), value = m_basis[r], change = m_basis[order + r];
            for (int c = 0; c < m_size; ++c) m_off[c] += value * cv[c], m_moves[c] += change * cv[c];
        }
        if (m_size > m_points) {
            const double weight = m_off[m_points], change = m_moves[m_points] / weight;
            for (int c = 0; c < m_points; ++c)
                m_moves[c] = (m_moves[c] - m_off[c] * change) / weight, m_off[c] /= weight;
        }
        for (int c = 0; c < m_points; ++c) m_off[c] -= wanted[c];
        for (const Place& place : m_places) {
            Vector off = at(place, m_off.data());
            if (off.length2() <= error * error) continue;
            Vector way = at(place, m_moves.data());
            if (way.normalize()) off -= way * dot(off, way);
            error = std::max(error, off.length());
        }
    }
    static Vector at(const Place& place, const double* section) {
        Vector sum;
        for (size_t k = 0; k < place.shares.size(); ++k)
            sum += Vector(section + 3 * (place.first + k)) * place.shares[k];
        return sum;
    }

    /// False where no span can be divided.
    bool divide() {
        constexpr double kAim = 0.45, kMostLonger = 1.6;
        std::vector<double> counts;
        for (const Span& span : m_spans) counts.push_back(span.count());
        for (size_t i = 0; i < m_spans.size(); ++i) {
            if (m_errors[i] <= m_tolerance) continue;
            const double parts = m_spans[i].count(), share = m_errors[i] / (kAim * m_tolerance);
            m_spans[i].parts = std::max(parts + 1, parts * std::pow(share, 1.0 / (m_rail.degree + 1)));
        }
        divideAtBends(counts);
        // A span suffers from much shorter ones beside it: lengths change little by little. What lies behind a joint is apart.
        const auto follow = [&](Span& span, const Span& beside, const Span& later) {
            const double most = kMostLonger * beside.partLength();
            if (later.copies < m_rail.degree && span.partLength() > most)
                span.parts = std::ceil((span.to - span.from) / most - 1e-9);
        };
        for (size_t i = 1; i < m_spans.size(); ++i) follow(m_spans[i], m_spans[i - 1], m_spans[i]);
        if (Span& first = m_spans.front(), &last = m_spans.back(); m_sections.closed)
            follow(first, last, first), follow(last, first, first);
        for (size_t i = m_spans.size() - 1; i-- > 0;) follow(m_spans[i], m_spans[i + 1], m_spans[i + 1]);
        double spans = 0;
        for (size_t i = 0; i < m_spans.size(); ++i) {
            Span& span = m_spans[i];
            spans += span.parts;
            if (span.count() != counts[i]) span.fitted.clear(), span.seen.clear();
        }
        return spans <= m_mostSpans;
    }

    /// Where a span would take more even parts than knots in its bends cost, it goes from bend to bend instead.
    void divideAtBends(std::vector<double>& counts) {
        const int copies = m_rail.degree - 1;
        if (copies < 1) return;
        for (size_t i = 0; i < m_spans.size(); ++i) {
            const Span whole = m_spans[i];
            std::vector<double> ends;
            std::ranges::copy_if(m_sections.bends, std::back_inserter(ends),
                                 [&](double t) { return t > whole.from && t < whole.to; });
            constexpr double kPays = 2, kFewer = 0.3;
            if (ends.empty() || whole.count() <= kPays * (copies * static_cast<double>(ends.size()) + 1))
                continue;
            ends.push_back(whole.to);
            std::vector<Span> parts;
            for (double from = whole.from; const double to : ends) {
                const double share = (to - from) / (whole.to - whole.from);
                parts.push_back({from, to, parts.empty() ? whole.copies : copies,
                                 std::max(1., kFewer * share * whole.parts)});
                from = to;
            }
            m_spans.erase(m_spans.begin() + i), counts.erase(counts.begin() + i);
            m_spans.insert(m_spans.begin() + i, parts.begin(), parts.end());
            counts.insert(counts.begin() + i, parts.size(), 0);
            i += parts.size() - 1;
        }
    }

    const Sections& m_sections;
    const zq_spline& m_rail;
    const double m_tolerance;
    const int m_mostSpans;
    const int m_points, m_size;  ///< numbers, without and with a weight
    nurbs::Polygon m_weights;    ///< the rail's
    std::vector<Span> m_spans;
    std::vector<Place> m_places;
    nurbs::Polygon m_spline;
    std::map<double, Ways> m_ways;  ///< by where they come in
    std::vector<double> m_errors;   ///< of the rail's spans
    std::vector<double> m_fits,
        m_looks;  ///< where each part is fitted, and where it is only looked at, as shares
    std::vector<double> m_basis, m_off, m_moves;  ///< at one place
};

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

/// Sections that move along themselves, but for that much, leave nothing.
constexpr double kEdgewise = 0.05;

/// A place of a section, how its neighbours lie to it, and which side of the surface is up there.
struct Side {
    double u, v;
    Point place;
    Vector along, way, normal;
    double sine;  ///< between both lines; not a number where one of them stands still

    Side(const zq_surface& surface, double atU, double atV) : u(atU), v(atV) {
        double point[4];
        zq_eval2_1(u, v, &surface, point, along.data(), way.data());
        place = Point(point), normal = cross(along, way);
        sine = normal.length() / (along.length() * way.length());
        constexpr double kNone = 1e-9;
        if (!(sine > kNone) || !normal.normalize()) normal = {};
    }
    bool isThere() const { return normal.length2() > 0; }
    bool faces(const Side& other) const { return dot(normal, other.normal) >= 0; }
    /// The section moves along itself here.
    bool isEdgewise() const { return sine <= kEdgewise; }
};

/// Between two places the side changes, though the lines through them go straight on, or straight back. What only bends, or has a corner,
/// shows that from nearer by: but where the section moves along itself, as next to nothing is left of the bend.
bool turnsOver(const zq_surface& surface, Side low, Side high, Vector Side::*line) {
    if (low.faces(high)) return false;
    constexpr int kNearer = 10;
    double edge = 0.5;
    for (int k = 0; k < kNearer && !low.faces(high); ++k) {
        const auto between = [&](double share) {
            return Side(surface, std::lerp(low.u, high.u, share), std::lerp(low.v, high.v, share));
        };
        if (const Side middle = between(0.5); middle.isThere()) {
            (low.faces(middle) ? low : high) = middle;
            continue;
        }
        // It runs edgewise for a while: what counts is how it gets there, and how it goes on.
        edge /= 2;
        const Side sooner = between(edge), later = between(1 - edge);
        if (sooner.isThere() && low.faces(sooner)) low = sooner;
        if (later.isThere() && high.faces(later)) high = later;
    }
    if (low.faces(high)) return low.isEdgewise() || high.isEdgewise();
    constexpr double kStraight = 0.98;  // a cosine
    return std::abs(dot(low.*line, high.*line)) > kStraight * (low.*line).length() * (high.*line).length();
}

/// Four places round a patch. However near one looks, the surface faces all sides there: it turns over about a place between them.
bool turnsAbout(const zq_surface& surface, const std::array<Side, 4>& round, int nearer = 8) {
    Vector mean;
    for (const Side& side : round) mean += side.normal;
    if (std::ranges::all_of(round, [&](const Side& side) { return dot(side.normal, mean) > 0; }))
        return false;
    if (nearer == 0) return true;
    const double u = std::lerp(round[0].u, round[2].u, 0.51), v = std::lerp(round[0].v, round[2].v, 0.51);
    const Side middle(surface, u, v);
    const std::array edges{Side(surface, u, round[0].v), Side(surface, round[2].u, v),
                           Side(surface, u, round[2].v), Side(surface, round[0].u, v)};
    return turnsAbout(surface, {round[0], edges[0], middle, edges[3]}, nearer - 1) ||
           turnsAbout(surface, {edges[0], round[1], edges[1], middle}, nearer - 1) ||
           turnsAbout(surface, {middle, edges[1], round[2], edges[2]}, nearer - 1) ||
           turnsAbout(surface, {edges[3], middle, edges[2], round[3]}, nearer - 1);
}

/// On both sides of a corner. Cut in the plane that halves it, the surface turns there by no more than what leads its edges. Where sections
/// slant it has a ridge that is much sharper.
bool hasRidge(const std::vector<Side>& before, const std::vector<Side>& behind) {
    constexpr double kSharper = 1;  // radians
    const double most = kSharper + std::max(angle(before.front().way, behind.front().way),
                                            angle(before.back().way, behind.back().way));
    for (size_t i = 0; i < before.size(); ++i)
        if (before[i].normal.length() > 0 && behind[i].normal.length() > 0 &&
            angle(before[i].normal, behind[i].normal) > most)
            return true;
    return false;
}

/// Of a section that comes back to its start: how much of its way leads to the side that it faces. Where that becomes less than nothing
/// the surface turns inside out, and where it stays nothing it has no inside. Nothing for other sections.
std::optional<double> advanceOf(const std::vector<Side>& section) {
    constexpr double kClosed = 1e-4, kLeastInside = 0.01;
    const Point& start = section.front().place;
    Vector area;
    double sum = 0, length = 0, all = 0, way = 0;
    for (size_t i = 1; i < section.size(); ++i) {
        const Vector part = cross(section[i - 1].place - start, section[i].place - start),
                     step = section[i - 1].way + section[i].way;
        area += part, all += part.length(), sum += dot(part, step), way = std::max(way, step.length());
        length += distance(section[i - 1].place, section[i].place);
    }
    const bool isRing = distance(start, section.back().place) <= kClosed * length;
    if (!isRing || !(area.length() > kLeastInside * all) || !(way > 0)) return std::nullopt;
    return sum / (area.length() * way);
}

/// A little aside of even places: what is symmetric may have no side there.
constexpr double kAside = 0.01;

std::vector<Side> placesAt(const zq_surface& surface, double v, int inSpan) {
    constexpr double kInside = 1e-6;  // profiles may have corners at their knots
    const double* const knot = surface.u.knots.data() + surface.u.degree - 1;
    std::vector<Side> places;
    for (int i = 0; i < surface.u.spans; ++i)
        for (int k = 0; k <= inSpan && knot[i + 1] > knot[i]; ++k) {
            const double aside = k > 0 && k < inSpan ? kAside : 0;
            const double share = std::clamp((k + aside) / inSpan, kInside, 1 - kInside);
            places.emplace_back(surface, std::lerp(knot[i], knot[i + 1], share), v);
        }
    return places;
}

struct Look {
    double v;
    bool isBehindCorner = false;
};
/// Folds begin in the corners, and may end there: those of the surface, and those of what leads it. Where both sides leave one point, they
/// do so to all sides.
std::vector<Look> looksAlong(const zq_surface& surface, int inSpan) {
    const zq_surface::Direction& along = surface.v;
    const auto isWide = [&](double v) {
        double ends[2][4];
        zq_eval_srf_0(surface.u.start(), v, &surface, ends[0]);
        zq_eval_srf_0(surface.u.end(), v, &surface, ends[1]);
        return !zq_q_dist(ends[0], ends[1], ZQ_tol_dist, 3);
    };
    const int steps = inSpan * along.spans;
    const double step = (along.end() - along.start()) / steps, aside = kAside * step;
    std::vector<Look> looks;
    for (int i = 0; i < steps; ++i) looks.push_back({along.start() + (i + 0.5 + kAside) * step});
    if (isWide(along.start())) looks.push_back({along.start() + aside});
    if (isWide(along.end())) looks.push_back({along.end() - aside});
    constexpr double kCorner = 0.02;  // radians
    const auto hasCorner = [&](double u, double v) {
        return angle(Side(surface, u, v - aside).way, Side(surface, u, v + aside).way) > kCorner;
    };
    for (int i = along.degree; i < along.spans; ++i)
        if (const double v = along.knots[i];
            v == along.knots[i + along.degree - 1] &&
            (hasCorner(surface.u.start(), v) || hasCorner(surface.u.end(), v)))
            looks.insert(looks.end(), {{v - aside}, {v + aside, true}});
    std::ranges::sort(looks, {}, &Look::v);
    return looks;
}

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

/// What a line or an arc can't follow as it is would take many spans of its degree, with creases between them.
SectionFit fitOnRail(const Sections& sections, double tolerance, int mostSpans) {
    constexpr int kSmooth = 3;
    const zq_spline& rail = *sections.rail;
    const bool mayDivide = mostSpans > rail.spans;
    SectionFit made = FitOnRail(sections, tolerance, rail.degree < kSmooth ? rail.spans : mostSpans).run();
    if (rail.degree >= kSmooth || !mayDivide || (made.surface && made.deviation <= tolerance)) return made;
    const ZqOwned<zq_spline> higher(zq_bs_copy(&rail));
    if (zq_set_deg_bs(higher.get(), kSmooth) != 0) return made;
    Sections onHigher = sections;
    onHigher.rail = higher.get();
    return FitOnRail(onHigher, tolerance, mostSpans).run();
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

bool foldsAlong(const zq_surface& surface, const zq_spline& rail, int across) {
    constexpr int kInSpan = 2;
    const auto followsRail = [&](const Side& side) {
        double point[5], way[5];
        zq_eval1_1(side.v, &rail, point, way);
        return dot(side.way, Vector(way)) >= 0;
    };
    const int inSpan = std::max(kInSpan, (across + surface.u.spans - 1) / surface.u.spans);
    const double aWhile = (surface.v.end() - surface.v.start()) / (4 * kInSpan * surface.v.spans);
    const auto staysEdgewise = [&](const Side& side) {
        const double later = std::min(side.v + aWhile, surface.v.end());
        return side.isEdgewise() && Side(surface, side.u, later).isEdgewise();
    };
    std::vector<Side> before;
    std::optional<double> advance;
    for (const auto& [v, isBehindCorner] : looksAlong(surface, kInSpan)) {
        const bool isFirst = before.empty();
        std::vector<Side> section = placesAt(surface, v, inSpan);
        for (size_t i = 1; i < section.size(); ++i) {
            const Side &one = section[i - 1], &next = section[i];
            // The first place of a span lies beside the last one before it: a corner there may be as sharp as it was drawn.
            const int place = static_cast<int>(i) % (inSpan + 1);
            // A place that moves along the section itself doesn't tell which side is up.
            const Side& last = place > 1 && one.isEdgewise() ? section[i - 2] : one;
            if (dot(one.way, next.way) < 0 || (place > 0 && turnsOver(surface, last, next, &Side::along)))
                return true;
            if (staysEdgewise(one) && staysEdgewise(next)) return true;
            if (place > 0 && !isFirst && !isBehindCorner) {
                const std::array round{before[i - 1], before[i], next, one};
                if (std::ranges::all_of(round, &Side::isThere) && turnsAbout(surface, round)) return true;
            }
            // At knots, sections of symmetric profiles may turn into the way for a moment, and lean over.
            const bool isInside = place > 0 && place < inSpan;
            if (isInside && !isFirst && turnsOver(surface, before[i], next, &Side::way)) return true;
        }
        if (isBehindCorner && hasRidge(before, section)) return true;
        const std::optional<double> next = advanceOf(section);
        if (next && advance &&
            (*next * *advance < 0 || std::max(std::abs(*next), std::abs(*advance)) <= kEdgewise))
            return true;
        advance = next;
        if (!isFirst && followsRail(before[0]) != followsRail(section[0])) return true;
        for (size_t i = 0; i < before.size(); ++i)
            if (!section[i].isThere()) section[i] = before[i];
        before = std::move(section);
    }
    return false;
}
