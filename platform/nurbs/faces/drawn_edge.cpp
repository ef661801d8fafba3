/*
 * Replaces a trim edge by cubics in space, so that later questions need no surface evaluation. The
 * edge is first cut at its own knots and those of the surface, then each part is halved until a
 * cubic follows it. The pieces are stored in order of their parameters, without gaps, and the
 * search for the piece at a parameter relies on that. Nearest points come from sampling the pieces
 * and then walking by Newton steps. An edge that fails anywhere has no pieces at all, so callers
 * have to check for that before asking for places on it.
 */
#include "nurbs/faces/drawn_edge.h"

#include <algorithm>
#include <utility>

#include "base/finite.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/records.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace nurbs {

// The four points are the Bézier control points of the cubic. The curve lies in their hull, so the
// box may be too large but never cuts off a part of the piece.
qxLinear::Range3d DrawnEdge::Piece::box() const {
    qxLinear::Range3d box(from, from);
    box.include(from + c[0] / 3);
    box.include(from + (2 * c[0] + c[1]) / 3);
    box.include(from + (c[0] + c[1] + c[2]));
    return box;
}

namespace {

/// Where an edge crosses a knot of its surface, or has one itself.
std::vector<double> knotsOn(const TrimCurve& curve, const zq_curve& uvCurve) {
    constexpr double kOne = 1e-10;  // of the parameters: closer ones are one
    std::vector<double> knots = curve.breaks();
    const SurfaceView& surface = curve.surface();
    const zq_spline& first = *uvCurve.first;
    // A line of one span moves evenly through the parameters, so its crossings need a division and
    // no search.
    const bool isLine = uvCurve.pieces == 1 && first.degree == 1 && first.spans == 1 && !first.rational;
    for (const int c : {0, 1}) {
        const double* values = c ? surface.knotsV + surface.degreeV : surface.knotsU + surface.degreeU;
        const int count = (c ? surface.spansV : surface.spansU) - 1;
        if (!isLine) {
            curve.addCrossings({values, values + count}, c, knots);
            continue;
        }
        const double from = first.cv(0)[c], to = first.cv(1)[c];
        // From 2 to 6 a knot at 3 has the share 0.25, which on an edge from 0 to 8 is the
        // parameter 2. If the line doesn't move in this direction, the division gives infinity or
        // NaN, and the comparisons reject both.
        for (int i = 0; i < count; ++i)
            if (const double share = (values[i] - from) / (to - from); share > kOne && share < 1 - kOne)
                knots.push_back(std::lerp(curve.start(), curve.end(), share));
    }
    std::ranges::sort(knots);
    const double least = kOne * (curve.end() - curve.start());
    knots.erase(std::unique(knots.begin(), knots.end(), [=](double a, double b) { return b - a <= least; }),
                knots.end());
    // Of a close group the first is kept, which may have removed the end itself. Set back, the
    // last piece reaches exactly to it.
    knots.back() = curve.end();
    return knots;
}

/// Puts cubics through a curve, halving its parts until they follow it.
class Drawing {
 public:
    Drawing(const TrimCurve& curve, double tolerance, std::vector<DrawnEdge::Piece>& pieces)
        : m_curve(curve), m_tolerance(tolerance), m_pieces(pieces) {}

    bool add(double start, double end) {
        return add(start, at(start), end, at(end), 0) && qx::areFinite(m_pieces.back().from.data(), 3);
    }

 private:
    Point at(double t) const {
        double uv[2], point[3];
        return m_curve.at(t, uv, point) ? Point(point) : Point(NAN, NAN, NAN);
    }

    bool add(double start, const Point& from, double end, const Point& to, int depth) {
        constexpr int kDeepest = 12;
        const auto placeAt = [&](double share) { return std::lerp(start, end, share); };
        const Vector a = at(placeAt(1.0 / 3)) - from, b = at(placeAt(2.0 / 3)) - from, c = to - from;
        // The cubic through the places at 0, 1/3, 2/3 and 1, relative to the first. For even
        // motion a = c / 3 and b = 2c / 3, which gives c[0] = 3c - 3c + c = c, and 0 for the other
        // two.
        const DrawnEdge::Piece piece{
            start, end, from, {9 * a - 4.5 * b + c, 18 * b - 22.5 * a - 4.5 * c, 13.5 * (a - b) + 4.5 * c}};
        // All four places go into c[0], so one that couldn't be evaluated shows up here as NaN.
        if (!qx::areFinite(piece.c[0].data(), 3)) return false;
        bool follows = true;
        for (const double share : {0.5, 0.127, 0.873})  // a cubic through those places is farthest off here
            follows = follows && distance(piece.at(placeAt(share)), at(placeAt(share))) <= m_tolerance;
        // At depth 12 a part is 1/4096 of the stretch between two knots. It is taken even if it is
        // farther off than the tolerance, so that a kink can't keep the halving going.
        if (follows || depth == kDeepest) return m_pieces.push_back(piece), true;
        const double middle = placeAt(0.5);
        const Point there = at(middle);
        // Both halves get the same middle point, so they meet without a gap. The left one goes
        // first, which keeps the pieces sorted.
        return add(start, from, middle, there, depth + 1) && add(middle, there, end, to, depth + 1);
    }

    const TrimCurve& m_curve;
    const double m_tolerance;
    std::vector<DrawnEdge::Piece>& m_pieces;
};

/// `pieceAt` tells on which piece a parameter lies.
template <class PieceAt>
DrawnEdge::Foot walk(const PieceAt& pieceAt, const Point& point, double guess, double low, double high) {
    constexpr int kSteps = 20;
    const double rounding = 1e-12 * (std::abs(low) + std::abs(high));
    DrawnEdge::Foot best;
    double t = std::clamp(guess, low, high);
    for (int i = 0; i < kSteps; ++i) {
        // Looked up anew in each step, as the walk may have crossed into another piece.
        const DrawnEdge::Piece& piece = pieceAt(t);
        const double s = piece.shareAt(t), speed = 1 / (piece.end - piece.start);
        const Vector away = piece.at(t) - point;
        const Vector along = speed * (piece.c[0] + s * (2 * piece.c[1] + 3 * s * piece.c[2]));
        const Vector bend = speed * speed * (2 * piece.c[1] + 6 * s * piece.c[2]);
        if (const double here = away.length2(); here < best.distance) best = {t, here};
        // Newton's step for the zero of dot(away, along), with this as its derivative. On a
        // straight x = 2t from t = 1 towards x = 6, away is -4 and along 2: the step is 8 / 4, and
        // t = 3 is the foot.
        double rise = along.length2() + dot(away, bend);
        // Where the distance curves downwards, Newton would walk to the farthest place. The
        // squared speed alone is positive and still leads downhill; if that is 0 too, there is no
        // way to go.
        if (!(rise > 0)) rise = along.length2();
        if (!(rise > 0)) break;
        const double next = std::clamp(t - dot(away, along) / rise, low, high);
        if (std::abs(next - t) <= rounding) break;
        t = next;
    }
    // Until here it held the square. It belongs to the best place seen, which need not be the
    // last.
    best.distance = std::sqrt(best.distance);
    return best;
}

}  // namespace

DrawnEdge::DrawnEdge(const zq_tedge& edge, double tolerance) {
    draw(TrimCurve(&edge), edge.pedge, tolerance);
}

DrawnEdge::DrawnEdge(const zq_curve& uvCurve, const zq_surface& surface, double tolerance) {
    draw(TrimCurve(&uvCurve, &surface), &uvCurve, tolerance);
}

void DrawnEdge::draw(const TrimCurve& curve, const zq_curve* uvCurve, double tolerance) {
    if (!curve) return;
    const std::vector<double> knots = knotsOn(curve, *uvCurve);
    Drawing drawing(curve, tolerance, m_pieces);
    for (size_t i = 1; i < knots.size(); ++i)
        if (!drawing.add(knots[i - 1], knots[i])) {
            // Pieces before the failure are dropped too: half an edge would pass for a whole one.
            m_pieces.clear();
            return;
        }
    for (const Piece& piece : m_pieces) {
        constexpr int kSteps = 4;
        Point last = piece.from;
        for (int i = 1; i <= kSteps; ++i) {
            // Four chords for each piece, so the length comes out slightly short on bends.
            const Point next = piece.at(std::lerp(piece.start, piece.end, double(i) / kSteps));
            m_length += distance(std::exchange(last, next), next);
        }
    }
}

// The first piece is left out of the search, so parameters before it still find it, and those past
// the end find the last. At a joint the later piece is taken. There has to be at least one.
const DrawnEdge::Piece& DrawnEdge::pieceAt(double t) const {
    const auto next = std::upper_bound(m_pieces.begin() + 1, m_pieces.end(), t,
                                       [](double value, const Piece& piece) { return value < piece.start; });
    return *(next - 1);
}

Vector DrawnEdge::directionAt(double t) const {
    const Piece& piece = pieceAt(t);
    const double s = piece.shareAt(t);
    return (piece.c[0] + s * (2 * piece.c[1] + 3 * s * piece.c[2])) / (piece.end - piece.start);
}

DrawnEdge::Foot DrawnEdge::footFrom(const Point& point, double guess, double low, double high) const {
    return walk([this](double t) -> const Piece& { return pieceAt(t); }, point, guess, low, high);
}

DrawnEdge::Foot DrawnEdge::foot(const Point& point, double low, double high) const {
    constexpr int kPlaces = 4;
    const Piece *const first = &pieceAt(low), *const end = m_pieces.data() + m_pieces.size();
    const auto bestOn = [&](const Piece& piece, double& least) {
        const double from = std::max(piece.start, low), to = std::min(piece.end, high);
        double best = from;
        for (int i = 0; i <= kPlaces; ++i) {
            const double t = std::lerp(from, to, double(i) / kPlaces);
            if (const double here = distance2(piece.at(t), point); here < least) least = here, best = t;
        }
        return best;
    };
    double guess = low, least = HUGE_VAL;
    for (const Piece* piece = first; piece != end && piece->start < high; ++piece) {
        // `least` goes on from piece to piece, so a later one only wins by being nearer.
        const double before = least, best = bestOn(*piece, least);
        if (least < before) guess = best;
    }
    Foot foot = footFrom(point, guess, low, high);
    // An edge that rests in a corner for a while trembles there, and the walk ends where it does. From the end of a piece it goes on over
    // the next one, and may not find back. So each piece is searched by itself.
    for (const Piece* piece = first; piece != end && piece->start < high; ++piece) {
        // Nothing in the box can be nearer than its border, so most far pieces cost no walk. The
        // box gives a squared distance, hence the square on the right.
        if (distance2(piece->box(), point) >= foot.distance * foot.distance) continue;
        double itsLeast = HUGE_VAL;
        const Foot other =
            walk([piece](double) -> const Piece& { return *piece; }, point, bestOn(*piece, itsLeast),
                 std::max(piece->start, low), std::min(piece->end, high));
        if (other.distance < foot.distance) foot = other;
    }
    return foot;
}

ZqOwned<zq_spline> splineOf(const DrawnEdge& edge) {
    const auto& pieces = edge.pieces();
    if (pieces.empty()) return nullptr;
    const int count = static_cast<int>(pieces.size());
    // Each piece has ends of its own: triple knots, and empty spans between.
    ZqOwned<zq_spline> spline(zq_bld_bs(3, nullptr, nullptr, 0, 3, 3 * count - 2, 0, ZQ_FORM_OPEN));
    if (!spline) return nullptr;
    // Two pieces over 0, 1 and 2 give the knots 0 0 0 1 1 1 2 2 2 and 7 control points. Neighbours
    // share control point 3, which both write.
    for (int i = 0; i <= count; ++i)
        std::fill_n(spline->knots.begin() + 3 * i, 3, i < count ? pieces[i].start : edge.end());
    for (int i = 0; i < count; ++i) {
        const DrawnEdge::Piece& p = pieces[i];
        const qxLinear::Point points[4] = {p.from, p.from + p.c[0] / 3, p.from + (2 * p.c[0] + p.c[1]) / 3,
                                           p.from + (p.c[0] + p.c[1] + p.c[2])};
        for (int k = 0; k < 4; ++k) std::copy_n(points[k].data(), 3, spline->cv(3 * i + k));
    }
    return spline;
}

}  // namespace nurbs
