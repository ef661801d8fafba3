// A section slides along its rail without a change of the surface: that part of an error doesn't count.
//
// Each of the rail's spans gets as many even parts as it takes. That costs a few rows more than knots placed freely, and two or three
// rounds in place of a search. Doubled knots would let the curvature leap.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <optional>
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
#include "nurbs/numbers/span_search.h"
#include "nurbs/numbers/tolerances.h"
#include "shapes/sweeps/section_rows.h"
#include "shapes/sweeps/sections_on_rail.h"
#include "shapes/weights.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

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
        constexpr int kLeast = 5;  // of lower degree a single span has no room for bends at both ends
        if (!sections.leavesEndsExactly || sections.closed || m_size > m_points || m_rail.degree < kLeast)
            return;
        const double from = m_rail.start(), to = m_rail.end(), inwards = to - from;
        m_ends[0] = waysAtEnd(sections.at, from, inwards, m_points);
        m_ends[1] = waysAtEnd(sections.at, to, -inwards, m_points);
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
        holdEnds(equations);
        if (!equations.solve(m_spline)) return false;
        constexpr int kFree = 3;  // below it, rows beside one joint are others' joints, or beside those
        if (m_rail.degree >= kFree) alignParts();
        return measure();
    }

    void holdEnds(nurbs::NormalEquations& equations) {
        for (const bool atEnd : {false, true}) {
            if (!m_ends[atEnd]) continue;
            nurbs::leadEnd(m_spline, atEnd, m_ends[atEnd]->slopes.data(), m_ends[atEnd]->bends.data());
            const int last = atEnd ? m_spline.cvCount() - 1 : 0, step = atEnd ? -1 : 1;
            equations.hold(last + step), equations.hold(last + 2 * step);
        }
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
    std::map<double, Ways> m_ways;     ///< by where they come in
    std::optional<EndWays> m_ends[2];  ///< where the surface leaves them exactly
    std::vector<double> m_errors;      ///< of the rail's spans
    std::vector<double> m_fits,
        m_looks;  ///< where each part is fitted, and where it is only looked at, as shares
    std::vector<double> m_basis, m_off, m_moves;  ///< at one place
};

}  // namespace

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
