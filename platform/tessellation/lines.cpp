/*
 * Draws curves, surfaces, faces and shells as polylines that share one array of points. Drawing
 * first appends the points of a line and then calls addLine, which closes it and records its end,
 * kind and stretch; without that call they would fall to the next line. Lines of constant u or v
 * are reduced by SurfaceDrawing to splines for SpanPowers, while trimmed edges and curves on a
 * surface become the cubics of a DrawnEdge, which a Follower turns into points.
 */
#include "tessellation/lines.h"

#include <algorithm>

#include "base/finite.h"
#include "base/os/tasks.h"
#include "base/progress.h"
#include "nurbs/build.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/drawn_edge.h"
#include "nurbs/faces/face_lines.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "tessellation/span_powers.h"

using nurbs::directionOf;
using qxLinear::Point;

namespace qxTess {

size_t Lines::sizeInBytes() const {
    return sizeof(*this) + points.size() * sizeof(points[0]) + ends.size() * sizeof(ends[0]) + kinds.size() +
           stretches.size() * sizeof(stretches[0]) + faceEnds.size() * sizeof(faceEnds[0]);
}

// Ends may repeat, since a line without points ends where the one before it does: {3, 3, 7} over 7
// points is sound. As they are in order, checking the last one against the count covers them all.
bool linesAreSound(const Lines& lines) {
    const auto endsFit = [](const std::vector<uint32_t>& ends, size_t count) {
        return std::ranges::is_sorted(ends) && (ends.empty() || ends.back() <= count);
    };
    return lines.kinds.size() == lines.size() && lines.stretches.size() == lines.size() &&
           endsFit(lines.ends, lines.points.size()) && endsFit(lines.faceEnds, lines.size()) &&
           std::ranges::all_of(lines.kinds,
                               [](uint8_t kind) { return kind <= uint8_t(LineKind::BetweenV); }) &&
           std::ranges::all_of(lines.points, [](const Point& p) { return qx::areFinite(p.data(), 3); }) &&
           std::ranges::all_of(lines.stretches,
                               [](const LineStretch& s) { return qx::areFinite(s.data(), 3); });
}

namespace {

// Coordinates that the control point lacks stay 0. Those it has are taken as stored, without
// dividing by the weight behind them at cv[dim].
Weighted weighted(const double* cv, int dim, bool hasWeight) {
    Weighted all{0, 0, 0, hasWeight ? cv[dim] : 1};
    std::copy_n(cv, std::min(dim, 3), all.begin());
    return all;
}

/// Lines in the order in which they come.
class Drawing {
 public:
    explicit Drawing(const LineLimits& limits) : m_limits(limits) {}

    void addCurve(const zq_spline& spline) {
        // A spline that is unsound still gets a line, without points, so that the pieces after it
        // keep their numbers.
        if (!nurbs::isSound(&spline)) return addLine(LineKind::Curve, {});
        std::vector<Weighted> cvs;
        for (int i = 0; i < spline.cvCount(); ++i)
            cvs.push_back(weighted(spline.cv(i), spline.dim, spline.rational > 0));
        SpanPowers(spline.knots.data(), spline.degree, spline.spans)
            .draw(cvs, spline.start(), spline.end(), m_limits.tolerance, m_limits.leastParts, m_lines.points);
        addLine(LineKind::Curve, {0, spline.start(), spline.end()});
    }

    void addFace(const zq_surface* surface, const zq_face* face);
    void addDrawn(LineKind kind, const nurbs::DrawnEdge& drawn);

    /// Edges are drawn as cubics first, and lines follow these.
    static constexpr double kOfCubics = 0.25;

    Lines take() { return std::move(m_lines); }

 private:
    /// Closes the line that the last points belong to. A line that leads nowhere has none.
    void addLine(LineKind kind, const LineStretch& stretch) {
        std::vector<Point>& points = m_lines.points;
        const size_t from = m_lines.ends.empty() ? 0 : m_lines.ends.back();
        const std::span<const Point> own(points.begin() + from, points.end());
        // Measured against the size of the coordinates, as rounding grows with them: where they
        // add up to 1000, a point must lie more than 1e-11 from the first to count as another
        // place.
        const auto leaves = [&](const Point& p) {
            constexpr double kRounding = 1e-14;
            return distance(p, own[0]) > kRounding * (std::abs(p.x()) + std::abs(p.y()) + std::abs(p.z()));
        };
        const bool isGood =
            std::ranges::all_of(own, [](const Point& p) { return qx::areFinite(p.data(), 3); }) &&
            std::ranges::any_of(own, leaves);
        // Only the points go. The entries below are made regardless, which keeps the columns at
        // the one length that linesAreSound demands.
        if (!isGood) points.resize(from);
        m_lines.ends.push_back(static_cast<uint32_t>(points.size()));
        m_lines.kinds.push_back(static_cast<uint8_t>(kind));
        m_lines.stretches.push_back(stretch);
    }
    const LineLimits m_limits;
    Lines m_lines;
};

/// Lines of constant u and v on one surface.
class SurfaceDrawing {
 public:
    explicit SurfaceDrawing(const zq_surface& surface)
        : m_surface(surface),
          m_powers{{surface.u.knots.data(), surface.u.degree, surface.u.spans},
                   {surface.v.knots.data(), surface.v.degree, surface.v.spans}} {}

    void draw(bool constantV, double at, double from, double to, const LineLimits& limits,
              std::vector<Point>& points) {
        // Stretches of the same line reuse its control points. The check for none is needed at the
        // first call, because a line of constant u at 0 would match the initial members.
        if (constantV != m_constantV || at != m_at || m_cvs.empty()) setLine(constantV, at);
        // A line of constant v runs in u, whose powers are at index 0, which is !constantV.
        m_powers[!constantV].draw(m_cvs, from, to, limits.tolerance, limits.leastParts, points);
    }

 private:
    /// The line's control points are mixed of those of the surface.
    void setLine(bool constantV, double at) {
        m_constantV = constantV, m_at = at;
        const zq_surface::Direction &across = directionOf(m_surface, constantV),
                                    &along = directionOf(m_surface, !constantV);
        // Only degree + 1 control points across the line count at one parameter, beginning at
        // number `span`; in a cubic direction that makes four.
        const int span = nurbs::findSpan(across.knots.data(), across.degree, across.spans, at);
        double basis[nurbs::kMaxDegree + 1];
        nurbs::basisValues(across.knots.data(), across.degree, span, at, basis);
        m_cvs.assign(along.cvCount(), Weighted{});
        const int stride = m_surface.stride(), dim = std::min(m_surface.dim, 3);
        const bool hasWeight = m_surface.rational > 0;
        for (int i = 0; i < along.cvCount(); ++i)
            for (int k = 0; k <= across.degree; ++k) {
                const double* cv = constantV ? m_surface.cv(i, span + k) : m_surface.cv(span + k, i);
                for (int c = 0; c < dim; ++c) m_cvs[i][c] += basis[k] * cv[c];
                // The weight is the last number of a control point. It is mixed with the same
                // basis values as the coordinates, and nothing is divided here.
                if (hasWeight) m_cvs[i][3] += basis[k] * cv[stride - 1];
            }
        // Basis values add up to 1 except for rounding, so exactly 1 is set in place of their sum.
        if (!hasWeight)
            for (Weighted& cv : m_cvs) cv[3] = 1;
    }

    const zq_surface& m_surface;
    const SpanPowers m_powers[2];
    bool m_constantV = false;
    double m_at = 0;
    std::vector<Weighted> m_cvs;
};

/// Where lines run inside a surface, in order, and which of them at knots.
struct Places {
    std::vector<double> values;
    std::vector<bool> areKnots;
};
// Leaves out both ends of the direction. Spans from 0 to 1 and 1 to 2 with 2 steps give 0.5, 1 and
// 1.5, of which 1 alone is at a knot. There must be at least one span, since their number is a
// divisor.
Places placesIn(const zq_surface::Direction& direction, int steps) {
    constexpr int kMost = 10000;  // more than anybody can tell apart
    Places places;
    // 4000 spans with 5 steps each get 2, and 20000 spans still get 1. A request for 0 steps stays
    // 0.
    steps = std::min(steps, std::max(1, kMost / direction.spans));
    if (steps < 1) return places;
    for (int span = 0; span < direction.spans; ++span) {
        // For degree 3, span 0 lies between knots 2 and 3.
        const double from = direction.knots[direction.degree - 1 + span],
                     to = direction.knots[direction.degree + span];
        // A multiple knot makes spans of no length, which would repeat the same line.
        if (!(to > from)) continue;
        for (int i = 0; i < steps; ++i) {
            const double value = std::lerp(from, to, static_cast<double>(i) / steps);
            if (!(value > direction.start())) continue;
            places.values.push_back(value), places.areKnots.push_back(i == 0);
        }
    }
    return places;
}

void Drawing::addDrawn(LineKind kind, const nurbs::DrawnEdge& drawn) {
    if (drawn.pieces().empty()) return addLine(kind, {});
    std::vector<Point>& points = m_lines.points;
    // The tolerance is shared out: of 0.01 the cubics get 0.0025 and the Follower 0.0075.
    Follower follower((1 - kOfCubics) * m_limits.tolerance, points);
    // The Follower goes on from the last point there is, so the first must be in place before it
    // runs.
    points.push_back(drawn.pieces()[0].from);
    const int count = static_cast<int>(drawn.pieces().size());
    for (const nurbs::DrawnEdge::Piece& piece : drawn.pieces()) {
        const auto at = [&](double s) {
            return piece.from + s * (piece.c[0] + s * (piece.c[1] + s * piece.c[2]));
        };
        // The least number of parts is spread over the pieces and rounded up: 5 parts over 3
        // pieces make 2 for each piece that bends.
        follower.followIn((m_limits.leastParts + count - 1) / count, at, 0, 1);
    }
    addLine(kind, {0, drawn.start(), drawn.end()});
}

// Lines of constant u come behind the edges, and those of constant v last. The end of the face is
// recorded even when its surface is unsound or not three-dimensional, so that the faces after it
// keep their numbers.
void Drawing::addFace(const zq_surface* surface, const zq_face* face) {
    if (nurbs::isSound(surface) && surface->dim == 3) {
        SurfaceDrawing drawing(*surface);
        const auto add = [&](LineKind kind, bool constantV, double at, double from, double to) {
            drawing.draw(constantV, at, from, to, m_limits, m_lines.points);
            addLine(kind, {at, from, to});
        };
        const zq_surface::Direction &u = surface->u, &v = surface->v;
        const bool isTrimmed = face && face->outer;
        if (isTrimmed) {
            zq_for_face_edges(face, [&](const zq_tedge* edge) {
                const double tolerance = kOfCubics * m_limits.tolerance;
                // Without trims each edge gets an empty DrawnEdge and thus a line without points,
                // so edges are numbered alike either way.
                addDrawn(LineKind::Edge,
                         m_limits.withTrims ? nurbs::DrawnEdge(*edge, tolerance) : nurbs::DrawnEdge());
            });
        } else {
            const auto isClosed = [](const zq_surface::Direction& d) {
                return d.form == ZQ_FORM_CLOSED || d.form == ZQ_FORM_PERIODIC;
            };
            add(LineKind::Edge, true, v.start(), u.start(), u.end());
            add(LineKind::Edge, false, u.end(), v.start(), v.end());
            // The empty line keeps the number of sides at four, whether the surface is closed or
            // not.
            isClosed(v) ? addLine(LineKind::Edge, {})
                        : add(LineKind::Edge, true, v.end(), u.start(), u.end());
            isClosed(u) ? addLine(LineKind::Edge, {})
                        : add(LineKind::Edge, false, u.start(), v.start(), v.end());
        }
        for (const bool constantV : {false, true}) {
            const Places places =
                placesIn(directionOf(*surface, constantV), constantV ? m_limits.stepsV : m_limits.stepsU);
            const zq_surface::Direction& along = directionOf(*surface, !constantV);
            // Without a boundary each place has one stretch over the whole surface. On a trimmed
            // face parts[i] holds the stretches for places.values[i], and each of them becomes a
            // line of its own.
            std::vector<nurbs::FaceLineParts> parts(places.values.size(), {{along.start(), along.end()}});
            if (isTrimmed) parts = nurbs::lineParts(face, constantV, places.values);
            for (size_t i = 0; i < parts.size(); ++i) {
                const LineKind atKnot = constantV ? LineKind::KnotV : LineKind::KnotU,
                               between = constantV ? LineKind::BetweenV : LineKind::BetweenU;
                for (const auto& [from, to] : parts[i])
                    add(places.areKnots[i] ? atKnot : between, constantV, places.values[i], from, to);
            }
        }
    }
    m_lines.faceEnds.push_back(static_cast<uint32_t>(m_lines.size()));
}

}  // namespace

// Null geometry is treated like a kind that isn't drawn and gives empty Lines.
Lines drawLines(const zq_ob* geometry, const LineLimits& limits) {
    Drawing drawing(limits);
    const auto addFaces = [&](const zq_face* faces) {
        zq_for_ring(faces, [&](const zq_face* face) { drawing.addFace(face->surface, face); });
    };
    switch (geometry ? geometry->kind : ZqKind::CurveList) {
        case ZqKind::Spline:
            drawing.addCurve(*static_cast<const zq_spline*>(geometry));
            break;
        case ZqKind::Curve:
            zq_for_ring(static_cast<const zq_curve*>(geometry)->first,
                        [&](const zq_spline* piece) { drawing.addCurve(*piece); });
            break;
        case ZqKind::Surface:
            drawing.addFace(static_cast<const zq_surface*>(geometry), nullptr);
            break;
        case ZqKind::Face:
            addFaces(static_cast<const zq_face*>(geometry));
            break;
        case ZqKind::Shell:
            addFaces(static_cast<const zq_shell*>(geometry)->first);
            break;
        default:
            break;
    }
    return drawing.take();
}

// Pieces are copied, so the caller's curve stays as it is, and each copy lives until its line is
// drawn. Without a curve or a sound surface there are no lines at all, not even empty ones.
Lines drawLinesOnSurface(const zq_curve* uvCurve, const zq_surface* surface, const LineLimits& limits) {
    Drawing drawing(limits);
    if (!uvCurve || !nurbs::isSound(surface)) return {};
    zq_for_ring(uvCurve->first, [&](const zq_spline* piece) {
        // On its own: pieces needn't meet.
        const ZqOwned<zq_curve> alone(zq_crv_bs(zq_copy(piece)));
        drawing.addDrawn(LineKind::Curve, {*alone, *surface, Drawing::kOfCubics * limits.tolerance});
    });
    return drawing.take();
}

std::vector<Lines> drawLines(std::span<const LineRequest> requests, qxUtil::Progress* progress) {
    std::vector<Lines> all(requests.size());
    // Each task writes to its own element of a vector that already has its full size, so results
    // need no lock and keep the order of the requests. A drawing that has begun when the user
    // cancels is finished.
    qxUtil::parallelFor(requests.size(), 1, [&](size_t i) {
        if (progress && progress->cancelled()) return;
        all[i] = drawLines(requests[i].geometry, requests[i].limits);
        if (progress) progress->advance(1.0 / static_cast<double>(requests.size()));
    });
    return all;
}

}  // namespace qxTess
