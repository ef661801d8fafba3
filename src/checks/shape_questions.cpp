// What is asked about each shape by itself.
#include <algorithm>
#include <array>
#include <cmath>

#include "application/tolerances.h"
#include "base/text.h"
#include "checks/findings.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/joints/boundary_rows.h"
#include "shapes/joints/knot_breaks.h"

using qxLinear::Point;

namespace {

using Regions = std::span<const McheckShape>;

// The finding carries no text and no places: that it exists is the whole answer.
McheckAnswer fault(bool isThere) {
    return isThere ? McheckAnswer(McheckFinding{}) : std::nullopt;
}
// A curve has one direction, so its v is dropped: "2" for a curve, "u=2, v=0" for a surface.
McheckFinding counted(const McheckShape& shape, int u, int v, std::vector<Point> places = {}) {
    const std::string text =
        shape.isCurve() ? std::to_string(u) : qxString::CString::format("u=%d, v=%d", u, v);
    return {text, true, std::move(places)};
}
// The limit itself still passes. One direction above it is enough, and then both numbers are
// shown: with a limit of 3, degrees 3 and 5 give "u=3, v=5". With a limit of 0 it reports whatever
// was counted.
McheckAnswer moreThan(int most, const McheckShape& shape, int u, int v) {
    if (u <= most && v <= most) return std::nullopt;
    return counted(shape, u, v);
}

Point pointOn(const zq_ob& curve, double t) {
    double place[3] = {};
    zq_eval1_0(t, &curve, place);
    return Point(place);
}
Point pointOn(const zq_surface& surface, double u, double v) {
    double place[3] = {};
    zq_eval_srf_0(u, v, &surface, place);
    return Point(place);
}

// ---- Numbers

McheckAnswer degree(const McheckShape& shape, Regions, const McheckSettings& settings) {
    if (shape.isCurve()) return moreThan(settings.mostDegree, shape, shape.spline->degree, 0);
    return moreThan(settings.mostDegree, shape, shape.surface().u.degree, shape.surface().v.degree);
}
McheckAnswer spans(const McheckShape& shape, Regions, const McheckSettings& settings) {
    if (shape.isCurve()) return moreThan(settings.mostSpans, shape, shape.spline->spans, 0);
    return moreThan(settings.mostSpans, shape, shape.surface().u.spans, shape.surface().v.spans);
}

// Being marked as rational isn't enough, some weight has to differ from 1. The weight follows the
// dim coordinates of each control point, hence the start at dim and the step of one stride.
// Weights from 0.9999 to 1.00001 count as 1.
McheckAnswer rational(const McheckShape& shape, Regions, const McheckSettings&) {
    const auto bends = [](const auto& record) {
        if (record.rational <= 0) return false;
        for (size_t i = record.dim; i < record.cvs.size(); i += record.stride())
            if (record.cvs[i] > 1.00001 || record.cvs[i] < 0.9999) return true;
        return false;
    };
    return fault(shape.isCurve() ? bends(*shape.spline) : bends(shape.surface()));
}
McheckAnswer periodic(const McheckShape& shape, Regions, const McheckSettings&) {
    if (shape.isCurve()) return fault(shape.spline->form == ZQ_FORM_PERIODIC);
    return fault(shape.surface().u.form == ZQ_FORM_PERIODIC || shape.surface().v.form == ZQ_FORM_PERIODIC);
}
// The regions that come with the shape are counted, so a single one is no finding.
McheckAnswer severalRegions(const McheckShape&, Regions regions, const McheckSettings&) {
    if (regions.size() < 2) return std::nullopt;
    return McheckFinding{std::to_string(regions.size())};
}

// ---- Knots

template <class Row>
std::vector<double> innerMultipleKnots(const Row& row) {
    // Each place is listed once, however many knots meet there: a knot is skipped if it lies
    // within the tolerance of the one found last. Knots near the start or the end are left out,
    // since they usually coincide to clamp the row.
    std::vector<double> found;
    const double near = get_knot_tolerance();
    // The domain begins at knots[degree - 1], so the first inner knot is knots[degree]. For degree
    // 3 and 0 0 0 1 1 2 2 2, with 3 spans, only i = 3 is looked at, and it finds the 1.
    for (int i = row.degree; i + 1 < row.degree - 1 + row.spans; ++i)
        if (row.knots[i + 1] - row.knots[i] <= near && row.knots[i] - row.start() > near &&
            row.end() - row.knots[i] > near && (found.empty() || row.knots[i] - found.back() > near))
            found.push_back(row.knots[i]);
    return found;
}

/// A place on each of these lines.
McheckFinding onLines(const McheckShape& shape, const MultiKnots& knots) {
    const zq_surface& surface = shape.surface();
    std::vector<Point> places;
    // A line of constant u is marked where v starts, and a line of constant v where u starts.
    for (const double u : knots.u) places.push_back(pointOn(surface, u, surface.v.start()));
    for (const double v : knots.v) places.push_back(pointOn(surface, surface.u.start(), v));
    return counted(shape, static_cast<int>(knots.u.size()), static_cast<int>(knots.v.size()),
                   std::move(places));
}
std::vector<Point> placesOn(const zq_spline& spline, const std::vector<double>& parameters) {
    std::vector<Point> places;
    for (const double t : parameters) places.push_back(pointOn(spline, t));
    return places;
}

McheckAnswer multipleKnots(const McheckShape& shape, Regions, const McheckSettings&) {
    if (shape.isCurve()) {
        const std::vector<double> found = innerMultipleKnots(*shape.spline);
        if (found.empty()) return std::nullopt;
        return counted(shape, static_cast<int>(found.size()), 0, placesOn(*shape.spline, found));
    }
    // Surfaces go through the shared search for both directions at once, with the same knot
    // tolerance as curves.
    const MultiKnots found = MS_multi_knots(shape.surface(), get_knot_tolerance());
    if (found.u.empty() && found.v.empty()) return std::nullopt;
    return onLines(shape, found);
}

McheckAnswer innerKinks(const McheckShape& shape, Regions regions, const McheckSettings& settings) {
    const MO_tolerance_record& tolerances = settings.tolerances;
    if (shape.isCurve()) {
        // This call takes the cosine of the angle, while the limits for surfaces below take the
        // angle itself, in radians.
        const auto kinks = nurbs::kinks(shape.spline.get(), std::cos(tolerances.continuityAngle));
        if (kinks.empty()) return std::nullopt;
        return McheckFinding{.places = placesOn(*shape.spline, kinks)};
    }
    MS_BreakLimits limits;
    limits.gap = tolerances.maxContinuityGap, limits.normals = tolerances.continuityAngle;
    // A step of 0 leaves the number of checkpoints in a span to decide where the joints are looked
    // at.
    limits.inSpan = tolerances.checkpoints, limits.step = settings.stepAlong();
    MultiKnots breaks;
    // Regions of one surface can report the same knot, which must be marked once. Exact comparison
    // serves here because the values all belong to the knots of that one surface.
    const auto add = [](std::vector<double>& all, const std::vector<double>& more) {
        for (const double knot : more)
            if (std::ranges::find(all, knot) == all.end()) all.push_back(knot);
    };
    // Each trimmed region is searched with its own face, an untrimmed one without any, and the
    // surface has a kink if one of them does.
    for (const McheckShape& region : regions) {
        const MultiKnots its =
            MS_knot_breaks(shape.surface(), limits, region.isTrimmed() ? region.face.get() : nullptr);
        add(breaks.u, its.u), add(breaks.v, its.v);
    }
    if (breaks.u.empty() && breaks.v.empty()) return std::nullopt;
    McheckFinding finding = onLines(shape, breaks);
    // This replaces the counts that onLines wrote, the places stay.
    finding.text = "X";
    return finding;
}

McheckAnswer indistinctKnots(const McheckShape& shape, Regions, const McheckSettings& settings) {
    const auto count = [&](const auto& row) {
        int found = 0;
        // These are the spans of the domain alone, without the knots outside it. Knots that
        // coincide exactly aren't counted, as they are a matter for multipleKnots: with a
        // separation of 1e-6, a gap of 5e-7 counts and a gap of 0 doesn't.
        for (int i = row.degree - 1; i < row.degree - 1 + row.spans; ++i) {
            const double apart = row.knots[i + 1] - row.knots[i];
            found += apart > 0 && apart < settings.knotSeparation;
        }
        return found;
    };
    if (shape.isCurve()) return moreThan(0, shape, count(*shape.spline), 0);
    return moreThan(0, shape, count(shape.surface().u), count(shape.surface().v));
}

// ---- Lengths

McheckAnswer shortEdges(const McheckShape& shape, Regions, const McheckSettings& settings) {
    if (shape.isCurve()) {
        int error = 0;
        const double length = zq_len_bs(shape.spline.get(), get_arc_len_tolerance(), &error);
        // A length that couldn't be measured is no finding, nor is one that equals the limit.
        if (error != 0 || length >= settings.shortEdge) return std::nullopt;
        return McheckFinding{"1", true, {pointOn(*shape.spline, shape.spline->start())}};
    }
    std::vector<Point> places;
    for (const McheckEdge& edge : shape.edges)
        if (edge.length < settings.shortEdge) places.push_back(pointOn(*edge.curve, edge.curve->start()));
    if (places.empty()) return std::nullopt;
    // The braces evaluate from left to right, so the size is read before the places are moved
    // away. With parentheses that order would not be certain.
    return McheckFinding{std::to_string(places.size()), true, std::move(places)};
}

/// Spans that are short on each of these curves, which have the same knots.
int tinySpans(std::span<const ZqOwned<zq_spline>> curves, double least) {
    // The first curve gives the knots for all of them, so there must be at least one entry; if
    // that one is null, nothing is counted.
    int found = 0;
    const zq_spline* first = curves.front().get();
    for (int span = 0; first && span < first->spans; ++span) {
        const double* knot = &first->knots[first->degree - 1 + span];
        const auto isShort = [&](const ZqOwned<zq_spline>& curve) {
            int error = 0;
            // A missing curve gets the limit as its length and thus isn't short, so a line that
            // couldn't be made hides a finding and never causes one. The hundredth of the limit is
            // the accuracy asked for.
            const double length = curve ? zq_len_sp(curve.get(), span, least / 100, &error) : least;
            return error == 0 && length < least;
        };
        // Knots that coincide bound no real span and are passed over.
        found += knot[0] < knot[1] && std::ranges::all_of(curves, isShort);
    }
    return found;
}
McheckAnswer tinySpans(const McheckShape& shape, Regions, const McheckSettings& settings) {
    if (shape.isCurve()) {
        const ZqOwned<zq_spline> copy[] = {ZqOwned<zq_spline>(zq_copy(shape.spline.get()))};
        return moreThan(0, shape, tinySpans(copy, settings.shortSpan), 0);
    }
    // Between two poles both sides are points, and the middle isn't.
    const auto count = [&](const zq_surface::Direction& across, auto* lineAt) {
        std::array<ZqOwned<zq_spline>, 3> lines;
        // Start, middle and end of the other direction: for 0 to 4 these are 0, 2 and 4. The
        // divisor must be a floating point number, or the middle would fall on the start.
        for (int i = 0; i < 3; ++i)
            lines[i].reset(
                lineAt(std::lerp(across.start(), across.end(), i / 2.0), &shape.surface(), nullptr));
        return tinySpans(lines, settings.shortSpan);
    };
    const zq_surface& surface = shape.surface();
    // Lines at constant v run along u and have its knots, so the count for u is taken across v,
    // and the other way round.
    return moreThan(0, shape, count(surface.v, zq_bs_srf_v), count(surface.u, zq_bs_srf_u));
}

// ---- Courses

McheckAnswer nonPlanar(const McheckShape& shape, Regions, const McheckSettings&) {
    double normal[3];
    // Only an answer of 0 is a fault, and surfaces are never one. The normal is needed for the
    // call and not used further.
    return fault(shape.isCurve() && mcheckPlanar(*shape.spline, normal) == 0);
}

ZqOwned<zq_curve> curveOf(const zq_spline& spline) {
    // The curve gets a copy, so the spline of the shape isn't drawn into its ownership.
    return ZqOwned<zq_curve>(zq_crv_bs(zq_copy(&spline)));
}
std::vector<Point> crossings(const zq_spline& spline) {
    const ZqOwned<zq_curve> curve = curveOf(spline);
    const auto search = zq_bld_ccxh(curve.get(), nullptr);
    std::vector<Point> places;
    // A search that fails gives no places and therefore looks the same as a curve without
    // crossings.
    if (search && zq_x_crv_self(search.get()) == 0)
        for (const zq_ccxd& hit : search->hits) places.emplace_back(hit.point);
    return places;
}

// The twin bounds the same face, as where a closed surface meets itself.
bool isSeam(const McheckEdge& edge) {
    return edge.edge->twin && edge.edge->twin->boundary->face == edge.edge->boundary->face;
}
/// Where two edges meet away from the corner that they may share.
std::vector<Point> crossings(const McheckEdge& a, const McheckEdge& b, double tolerance) {
    // Boxes that are further apart than the tolerance on some axis can't meet, which spares the
    // costly search for most distant pairs.
    const zq_mmbox *box = zq_box(a.curve.get()), *other = zq_box(b.curve.get());
    for (int i = 0; i < 3; ++i)
        if (box->min[i] > other->max[i] + tolerance || other->min[i] > box->max[i] + tolerance) return {};
    const ZqOwned<zq_curve> one = curveOf(*a.curve), two = curveOf(*b.curve);
    const auto search = zq_bld_ccxh_eps(one.get(), two.get(), tolerance);
    std::vector<Point> places;
    if (!search || zq_x_crv_crv_eps(search.get()) != 0) return places;
    const bool shareCorner = a.edge->boundary == b.edge->boundary;
    for (const zq_ccxd& hit : search->hits) {
        // An overlap has two ends, and both must lie near the same corner to be excused. Edges
        // that run along each other beyond the corner are still reported.
        const Point place(hit.point), end(hit.overlap ? hit.endPoint : hit.point);
        const auto isCorner = [&](const zq_spline& curve) {
            // Wider than the search tolerance, because hits near a corner scatter: with 0.001 it
            // is at least 0.01.
            const double near = 10 * std::max(tolerance, ZQ_tol_dist);
            for (const double t : {curve.start(), curve.end()})
                if (distance(pointOn(curve, t), place) <= near && distance(pointOn(curve, t), end) <= near)
                    return true;
            return false;
        };
        // Edges of one boundary naturally meet at corners, so such hits are dropped if the place
        // is an end of both. An end of one edge that touches the middle of the other remains a
        // finding.
        if (!(shareCorner && isCorner(*a.curve) && isCorner(*b.curve))) places.push_back(place);
    }
    return places;
}

McheckAnswer found(std::vector<Point> places) {
    if (places.empty()) return std::nullopt;
    return McheckFinding{.places = std::move(places)};
}

McheckAnswer selfIntersection(const McheckShape& shape, Regions regions, const McheckSettings&) {
    if (shape.isCurve()) return found(crossings(*shape.spline));
    std::vector<Point> places;
    const auto add = [&](const std::vector<Point>& more) {
        places.insert(places.end(), more.begin(), more.end());
    };
    // Each edge is compared with itself and then with the later ones of its boundary, so that no
    // pair comes twice. Pairs from different boundaries are left to loopIntersection.
    for (const McheckShape& region : regions)
        for (size_t i = 0; i < region.edges.size(); ++i) {
            const McheckEdge& edge = region.edges[i];
            // The two sides of a seam lie on each other in space and would be reported along their
            // whole length.
            if (isSeam(edge)) continue;
            add(crossings(*edge.curve));
            for (size_t k = i + 1; k < region.edges.size(); ++k)
                if (const McheckEdge& other = region.edges[k];
                    other.edge->boundary == edge.edge->boundary && !isSeam(other))
                    add(crossings(edge, other, ZQ_tol_dist));
        }
    return found(std::move(places));
}

McheckAnswer loopIntersection(const McheckShape& shape, Regions regions, const McheckSettings& settings) {
    if (!shape.isTrimmed()) return std::nullopt;
    // Edges of all regions go into one list, so boundaries of different regions are compared too.
    // The pointers lead into the regions, which must outlive the list.
    std::vector<const McheckEdge*> edges;
    for (const McheckShape& region : regions)
        for (const McheckEdge& edge : region.edges) edges.push_back(&edge);
    std::vector<Point> places;
    for (size_t i = 0; i < edges.size(); ++i)
        for (size_t k = i + 1; k < edges.size(); ++k)
            if (edges[i]->edge->boundary != edges[k]->edge->boundary)
                for (const Point& place : crossings(*edges[i], *edges[k], settings.intersection))
                    places.push_back(place);
    return found(std::move(places));
}

// ---- Control points

struct EdgeRow {
    int coincident = 0;  ///< the longest run of neighbours in one place
    int count = 0, degree = 0;
    // The knots at this end coincide, so the row of control points belongs to the edge of the
    // surface itself.
    bool isClamped = false;
};

// Reads the control points of a surface in space and judges its edges and corners by them. It
// keeps a reference, so the surface must outlive it.
class Net {
 public:
    explicit Net(const zq_surface& surface) : m_surface(surface) {
        const zq_mmbox* box = zq_box(&surface);
        double size2 = 0;
        for (int i = 0; box && i < 3; ++i) size2 += std::pow(box->max[i] - box->min[i], 2);
        // The limit is a squared distance and grows with the model: a box of 3 by 4 by 0 gives 25
        // times ZQ_tol_mach. The floor keeps it above zero for a missing box or one without size.
        m_near2 = std::max(size2 * ZQ_tol_mach, 1e-300);
    }

    Point at(int i, int j) const {
        const double* cv = m_surface.cv(i, j);
        // Stored coordinates are multiplied by their weight. A weight of 0 counts as 1, to avoid a
        // division by zero.
        const double weight = m_surface.weightOf(cv) != 0 ? m_surface.weightOf(cv) : 1;
        return Point(cv[0] / weight, cv[1] / weight, cv[2] / weight);
    }
    /// Along u or v, at the start or the end of the other direction.
    EdgeRow row(bool alongV, bool atEnd) const {
        const auto &along = alongV ? m_surface.v : m_surface.u, &across = alongV ? m_surface.u : m_surface.v;
        const int fixed = atEnd ? across.cvCount() - 1 : 0;
        const auto point = [&](int i) { return alongV ? at(fixed, i) : at(i, fixed); };
        EdgeRow row{0, along.cvCount(), along.degree};
        int run = 0;
        for (int i = 1; i < row.count; ++i) {
            // The run counts steps, not points: a a a b a a gives 1, 2, 0, 0, 1, so the longest is
            // 2 for three points in one place.
            run = (point(i) - point(i - 1)).length2() <= m_near2 ? run + 1 : 0;
            row.coincident = std::max(row.coincident, run);
        }
        // The first or the last knots of the other direction, as many as its degree, decide
        // whether this end is clamped: for degree 3, 0 0 0 is and 0 1 2 isn't.
        const double* knots = atEnd ? &across.knots[across.knotCount() - across.degree] : across.knots.data();
        row.isClamped = knots[across.degree - 1] - knots[0] <= get_knot_tolerance();
        return row;
    }
    /// The edges leave the corner in one line.
    bool isFlatCorner(bool endU, bool endV) const {
        const int i = endU ? m_surface.u.cvCount() - 1 : 0, j = endV ? m_surface.v.cvCount() - 1 : 0;
        const qxLinear::Vector a = at(endU ? i - 1 : 1, j) - at(i, j), b = at(i, endV ? j - 1 : 1) - at(i, j);
        // The absolute value also catches edges that fold back on each other. A side without
        // length would pass as flat, so degenerate asks this only after it has dealt with
        // coincident points on clamped edges.
        return std::abs(dot(a, b)) >= ZQ_tol_parall * a.length() * b.length();
    }

 private:
    const zq_surface& m_surface;
    double m_near2;
};

McheckAnswer degenerate(const McheckShape& shape, Regions, const McheckSettings&) {
    if (shape.isCurve()) return std::nullopt;
    const Net net(shape.surface());
    const char* worst = nullptr;
    int coincident = 0;
    for (const bool alongV : {false, true})
        for (const bool atEnd : {false, true}) {
            const EdgeRow row = net.row(alongV, atEnd);
            if (!row.isClamped) continue;
            // As many steps as there are gaps between points means that the whole edge is one
            // point, the gravest case, which ends the search. With degree 3, a run of 3 is this
            // for 4 points, but a null span for 6, and a run of 1 is merely a duplicate.
            if (row.coincident + 1 == row.count) return McheckFinding{"Singular Edge"};
            if (row.coincident >= row.degree) worst = "Null Span";
            coincident = std::max(coincident, row.coincident);
        }
    if (worst) return McheckFinding{worst};
    if (coincident > 0) return McheckFinding{"Duplicate CVs"};
    // A direction that closes on itself has no corners to judge.
    if (shape.surface().u.form != ZQ_FORM_PERIODIC && shape.surface().v.form != ZQ_FORM_PERIODIC)
        for (const bool endU : {false, true})
            for (const bool endV : {false, true})
                if (net.isFlatCorner(endU, endV)) return McheckFinding{"Bad Corner"};
    return std::nullopt;
}

}  // namespace

// Kinds that no function here answers give null, among them Copies, Duplicates and G0 to G2, so
// callers must test the result before they call it.
McheckQuestion mcheckQuestion(McheckKind kind) {
    switch (kind) {
        case McheckKind::Rational:
            return rational;
        case McheckKind::Periodic:
            return periodic;
        case McheckKind::SeveralRegions:
            return severalRegions;
        case McheckKind::MultipleKnots:
            return multipleKnots;
        case McheckKind::InnerKinks:
            return innerKinks;
        case McheckKind::NonPlanar:
            return nonPlanar;
        case McheckKind::ShortEdges:
            return shortEdges;
        case McheckKind::TinySpans:
            // The return type picks the overload that takes a shape, not the one that takes
            // curves.
            return tinySpans;
        case McheckKind::IndistinctKnots:
            return indistinctKnots;
        case McheckKind::SmallRadius:
            return mcheckSmallRadius;
        case McheckKind::SelfIntersection:
            return selfIntersection;
        case McheckKind::LoopIntersection:
            return loopIntersection;
        case McheckKind::Degree:
            return degree;
        case McheckKind::Spans:
            return spans;
        case McheckKind::Waviness:
            return mcheckWaviness;
        case McheckKind::Degenerate:
            return degenerate;
        default:
            return nullptr;
    }
}
