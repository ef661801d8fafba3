/*
 * Cuts fillets along lines that run across them, and fills the corners where three or four of them
 * meet. A line is a path v(u), told by its values at both sides; the surface's derivatives along
 * it give the outer points of a section. A cut fillet is fitted anew through sections along lines
 * that pass gradually from the start line to the end line, and its contact lines follow the same
 * passage, so that both agree in v. At a corner the crossings of contact lines give the end lines,
 * and a patch is fitted between the end edges of the fillets.
 */
#include "shapes/fillets/fillet_ends.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/fillet_fit.h"
#include "shapes/fillets/mitre.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Across a fillet runs u, from the first side at its start to the second at its end, and v runs
// along it. Slopes and bends of a path are per u, so this factor and its square turn them into
// derivatives by the share of u, from 0 to 1.
double width(const zq_surface& fillet) {
    return fillet.u.end() - fillet.u.start();
}

/// v along a path over the share of u: its derivatives from 0 to 3 at one end.
std::array<double, 4> pathAt(const FilletEnd& path, double width, int end) {
    const double rise = path.at[1] - path.at[0], s0 = path.slope[0] * width, s1 = path.slope[1] * width,
                 b0 = path.bend[0] * width * width, b1 = path.bend[1] * width * width;
    // These are the derivatives of the polynomial in FilletEnd::across, so both have to change
    // together. Its `rest` term holds x^3 (1 - x)^3 and is told by share already: at the ends it
    // leaves everything up to the second derivative alone, and adds 6 * rest[0] to the third one
    // at the start and -6 times the sum at the end.
    const double(&rest)[3] = path.rest;
    if (end)
        return {path.at[1], s1, b1,
                60 * rise - 24 * s0 - 36 * s1 - 3 * b0 + 9 * b1 - 6 * (rest[0] + rest[1] + rest[2])};
    // A straight path from 0 to 1 with slopes 1 and no bends gets 60 - 36 - 24 = 0.
    return {path.at[0], s0, b0, 60 * rise - 36 * s0 - 24 * s1 - 9 * b0 + 3 * b1 + 6 * rest[0]};
}

/// From one line across a fillet to another one.
class WayBetween {
 public:
    WayBetween(const FilletEnd& start, const FilletEnd& end) : m_ends{start, end} {}
    /// Lines come straight so far behind the start and before the end.
    WayBetween(const FilletEnd& start, const FilletEnd& end, double fromStart, double fromEnd)
        : m_ends{start, end}, m_fade{fromStart, fromEnd} {}

    // Mixes slopes, bends and rest of both ends by what is left of each. On an even way the
    // weights are 1 - share and share; on a fading one an end adds nothing once its fade is over,
    // and where neither does, the line runs straight across at one v.
    FilletEnd at(double share) const {
        FilletEnd line{};
        for (const int i : {0, 1}) line.at[i] = at(share, i);
        for (const int k : {0, 1}) {
            const double left = leftOf(k, share);
            for (const int i : {0, 1})
                line.slope[i] += left * m_ends[k].slope[i], line.bend[i] += left * m_ends[k].bend[i];
            for (const int i : {0, 1, 2}) line.rest[i] += left * m_ends[k].rest[i];
        }
        return line;
    }
    double at(double share, int side) const {
        const double even = std::lerp(m_ends[0].at[side], m_ends[1].at[side], share);
        if (m_fade[0] == 0) return even;
        // The middles of the end lines advance evenly, and each end adds its own slant as far as
        // it has not faded yet.
        double at = std::lerp(middle(0), middle(1), share);
        for (const int k : {0, 1}) at += leftOf(k, share) * (m_ends[k].at[side] - middle(k));
        return at;
    }
    /// Where it comes to a place of one side.
    double shareOf(double place, int side) const {
        // Fifty halvings narrow the share to about 1e-15. They need `at` to grow with the share; a
        // place before the way comes out next to 0, one behind it next to 1.
        double low = 0, high = 1;
        for (int i = 0; i < 50; ++i) {
            const double share = std::midpoint(low, high);
            (at(share, side) < place ? low : high) = share;
        }
        return std::midpoint(low, high);
    }
    bool isEven() const { return m_fade[0] == 0; }
    int degree() const { return std::max(m_ends[0].degree, m_ends[1].degree); }

 private:
    double middle(int k) const { return std::midpoint(m_ends[k].at[0], m_ends[k].at[1]); }
    /// How much of an end's shape is left.
    double leftOf(int k, double share) const {
        const double away = k ? 1 - share : share;
        if (isEven()) return 1 - away;
        // The distance in v from that end, over its fade. With middles 10 apart and a fade of 2, x
        // is 0.5 at share 0.1 and half the slant is left; from 0.2 on there is none.
        const double x = std::min(1., away * (middle(1) - middle(0)) / m_fade[k]);
        // This polynomial has neither slope nor bend at 0 and 1, so the slanted stretch passes
        // into the straight one without a jump in curvature.
        return 1 - x * x * x * (10 - 15 * x + 6 * x * x);
    }

    FilletEnd m_ends[2];
    // In v, one for each end. A 0 in the first marks the even way, on which everything is linear
    // in the share.
    double m_fade[2] = {0, 0};
};

/// Sections along paths over a fillet. Its derivatives at both ends tell their outer points; what a higher degree has between these lies as
/// near to the surface as it can.
class SectionsAlong {
 public:
    // The matrix of the least squares depends on the degree and the fixed points alone, not on the
    // path, so it is factored once here and serves for each section.
    SectionsAlong(const zq_surface& fillet, SectionOrder order, int degree)
        : m_fillet(fillet),
          m_degree(std::max(MS_section_degree(order), degree)),
          m_fixed(order == SectionOrder::CurvatureChange ? 4 : 3) {
        // Three points at an end hold place, tangent and curvature, a fourth the change of
        // curvature. With three fixed at each end, degree 7 has 8 - 6 = 2 points left to fit and
        // degree 5 none, so that no matrix is needed.
        const int inner = m_degree + 1 - 2 * m_fixed;
        if (inner <= 0) return;
        m_shares.resize(kLooks, m_degree + 1);
        for (int i = 0; i < kLooks; ++i) {
            const double x = lookAt(i);
            double times = 1;  // n over k
            for (int k = 0; k <= m_degree; ++k) {
                m_shares(i, k) = times * std::pow(x, k) * std::pow(1 - x, m_degree - k);
                // Steps from one binomial coefficient to the next: 1, 7, 21 and so on for degree
                // 7.
                times *= double(m_degree - k) / (k + 1);
            }
        }
        m_solver.compute(m_shares.middleCols(m_fixed, inner));
    }

    int degree() const { return m_degree; }

    // `points` needs room for degree + 1 points of three coordinates each. They may be partly
    // written when this returns false.
    bool at(const FilletEnd& path, double* points) const {
        for (const int end : {0, 1})
            if (!setEnd(path, end, points)) return false;
        const int inner = m_degree + 1 - 2 * m_fixed;
        if (inner <= 0) return true;
        // The inner points have to be 0 before the product below, so that `m_shares * row` is what
        // the fixed points give alone.
        std::fill_n(points + 3 * m_fixed, 3 * inner, 0.0);
        using Rows = Eigen::Matrix<double, Eigen::Dynamic, 3, Eigen::RowMajor>;
        Rows off(kLooks, 3);
        for (int i = 0; i < kLooks; ++i) {
            // The section at share x is compared with the surface at the same share of u, not with
            // the nearest place on it. This keeps the fit linear.
            const double u = std::lerp(m_fillet.u.start(), m_fillet.u.end(), lookAt(i));
            double P[4];
            if (zq_eval2_0(u, within(path.across(m_fillet, u)), &m_fillet, P) != 0) return false;
            off.row(i) << P[0], P[1], P[2];
        }
        Eigen::Map<Rows> row(points, m_degree + 1, 3);
        // What the fixed points don't reach is left for the inner ones, whose solution goes
        // straight into the caller's array through the map.
        off -= m_shares * row;
        row.middleRows(m_fixed, inner) = m_solver.solve(off);
        return true;
    }

 private:
    static constexpr int kLooks = 16;
    // The middles of equal parts, from 1/32 to 31/32; the ends themselves are held by the fixed
    // points.
    static double lookAt(int i) { return (i + 0.5) / kLooks; }
    // A slanted path may run past the fillet's ends between its sides, so v is held inside the
    // domain.
    double within(double v) const { return std::clamp(v, m_fillet.v.start(), m_fillet.v.end()); }

    bool setEnd(const FilletEnd& path, int end, double* points) const {
        const auto [v, first, second, third] = pathAt(path, width(m_fillet), end);
        const double uv[] = {end ? m_fillet.u.end() : m_fillet.u.start(), within(v)};
        // u grows evenly with the share, so only v has an acceleration.
        const double velocity[] = {width(m_fillet), first}, acceleration[] = {0, second};
        double out[12], P[3], Pu[3], Pv[3];
        if (!nurbs::evaluateAlong(m_fillet, uv, velocity, acceleration, out) ||
            zq_eval2_1(uv[0], uv[1], &m_fillet, P, Pu, Pv) != 0)
            return false;
        // The derivatives of a Bezier curve at its end tell its points there; from the other end they run backwards.
        const int step = end ? -3 : 3;
        // The far end is filled from the last point backwards, which is why `step` is negative
        // there.
        double* at = points + (end ? 3 * m_degree : 0);
        const double n = m_degree, sign = end ? -1 : 1;
        for (int c = 0; c < 3; ++c) {
            // `evaluateAlong` gets v only up to its second derivative. In the chain rule the third
            // one appears only as third * Pv, and so it can be added here. Seen from the far end,
            // odd derivatives change their sign and even ones keep it.
            const double d1 = sign * out[3 + c], d2 = out[6 + c], d3 = sign * (out[9 + c] + third * Pv[c]);
            // For degree 5 the derivatives are divided by 5, 20 and 60.
            const double p1 = d1 / n, p2 = 2 * p1 + d2 / (n * (n - 1));
            at[c] = out[c];
            at[step + c] = out[c] + p1;
            at[2 * step + c] = out[c] + p2;
            if (m_fixed > 3) at[3 * step + c] = out[c] + 3 * p2 - 3 * p1 + d3 / (n * (n - 1) * (n - 2));
        }
        return true;
    }

    // Only referred to, so the fillet has to outlive this object; MS_cut_fillet replaces its
    // surface only after the fit.
    const zq_surface& m_fillet;
    const int m_degree, m_fixed;
    Eigen::MatrixXd m_shares;  ///< of each point in the places that are looked at
    Eigen::ColPivHouseholderQR<Eigen::MatrixXd> m_solver;
};

/// On one side they may come together.
bool isAhead(const FilletEnd& start, const FilletEnd& end) {
    // Lines that cross would turn the surface over between them, and two equal ones leave nothing
    // of it.
    return start.at[0] <= end.at[0] && start.at[1] <= end.at[1] && !std::ranges::equal(start.at, end.at);
}

/// `changes`: where the fillet passes from one face to another, and bends otherwise all at once.
ZqOwned<zq_surface> along(const zq_surface& fillet, const WayBetween& way, const FilletOptions& options,
                          std::vector<double> changes = {}) {
    const SectionsAlong rows(fillet, options.order, way.degree());
    const auto section = MS_empty_section(rows.degree());
    // The function refers to `rows` and `way`, so it must not be called after this returns.
    Sections sections{*section, [&](double share, double* points) { return rows.at(way.at(share), points); }};
    sections.joints = std::move(changes);
    return fitSections(sections, options.tolerances(), options.mostSpans).surface;
}

/// Where the fillet may bend otherwise all at once: it passes on to another face there, or one of them does so.
std::vector<double> changesOf(const SurfaceFillet& fillet) {
    const zq_surface::Direction& way = fillet.surface->v;
    std::vector<double> places = nurbs::softKnots(way.knots, way.degree, way.start(), way.end());
    // The first contact of each side is passed over, as no other face comes before it.
    for (const auto& contacts : fillet.contacts)
        for (size_t i = 1; i < contacts.size(); ++i) places.push_back(contacts[i].line->start());
    return places;
}

// Slanted lines reach one place at another share on either side: from {0, 2} to {10, 10}, v = 5
// comes at 0.5 on the first side and at 0.375 on the second. Both become joints of the fit; those
// next to the ends are left out.
std::vector<double> changesAlong(const SurfaceFillet& fillet, const WayBetween& way) {
    std::vector<double> shares;
    for (const double place : changesOf(fillet))
        for (const int side : {0, 1})
            if (const double share = way.shareOf(place, side); share > 1e-6 && share < 1 - 1e-6)
                shares.push_back(share);
    std::ranges::sort(shares);
    constexpr double kSame = 1e-9;
    // Lines straight across give the same share for both sides, but for rounding, and one joint
    // has to stand for them.
    const auto same = std::ranges::unique(shares, [](double one, double next) { return next - one < kSame; });
    shares.erase(same.begin(), same.end());
    return shares;
}

/// Lines that slant can't pass places where the fillet begins to turn at once. They come straight before. Nothing where there is no room
/// for that.
std::optional<WayBetween> wayClearOfChanges(const SurfaceFillet& fillet, const FilletEnd& start,
                                            const FilletEnd& end) {
    // Without changes between the ends, `from` and `to` both stay here, and the lines come
    // straight towards the middle from either end.
    const double middle = (start.at[0] + start.at[1] + end.at[0] + end.at[1]) / 4;
    double from = middle, to = middle;
    for (const double place : changesOf(fillet))
        if (place > std::min(start.at[0], start.at[1]) && place < std::max(end.at[0], end.at[1]))
            from = std::min(from, place), to = std::max(to, place);
    // The room before the first change counts from the side of the start line that reaches farther
    // in, and the one behind the last change in the same way.
    const double rooms[] = {from - std::max(start.at[0], start.at[1]), std::min(end.at[0], end.at[1]) - to};
    const double slants[] = {std::abs(start.at[1] - start.at[0]), std::abs(end.at[1] - end.at[0])};
    double P[3], Q[3];
    zq_eval_srf_0(fillet.surface->u.start(), middle, fillet.surface.get(), P);
    zq_eval_srf_0(fillet.surface->u.end(), middle, fillet.surface.get(), Q);
    double fades[2];
    for (const int k : {0, 1}) {
        if (rooms[k] < slants[k]) return std::nullopt;
        // At most 0.95 of the room, so that lines are straight before the change. With a start at
        // {0, 2}, a change at 10 and a fillet 1 wide, the room is 8, the slant 2 and the fade
        // min(7.6, 12) = 7.6; counted from the middle at 1, lines are straight from 8.6 on.
        fades[k] = std::min(0.95 * rooms[k], 4 * (slants[k] + distance(Point(P), Point(Q))));
    }
    return WayBetween(start, end, fades[0], fades[1]);
}

/// The part of a contact line that is left, over the share of the way.
ZqOwned<zq_spline> contactAlong(const FilletContact& contact, const WayBetween& way, int side,
                                const FilletOptions& options) {
    // A contact may cover only a part of the way, and one that lies outside it has nothing left.
    const double from = std::max(way.at(0, side), contact.line->start()),
                 to = std::min(way.at(1, side), contact.line->end());
    if (!(from < to)) return nullptr;
    ZqOwned<zq_spline> line(zq_bs_trim(from, to, contact.line.get()));
    if (!line) return nullptr;
    nurbs::FittedFunction function;
    function.from = way.shareOf(from, side), function.to = way.shareOf(to, side);
    // Here v grows evenly with the share, so the trimmed line only needs another domain. On a
    // fading way the relation is curved, and the line has to be fitted anew.
    if (way.isEven()) {
        zq_bs_chv_ln(line.get(), function.from, function.to);
        return line;
    }
    double uv[3], P[3], Pu[3], Pv[3];
    if (zq_eval_bs_0(std::midpoint(from, to), line.get(), uv) != 0 ||
        zq_eval2_1(uv[0], uv[1], contact.surface, P, Pu, Pv) != 0)
        return nullptr;
    // The line runs in the u and v of its surface. Times the speeds at its middle these become
    // lengths, so that the tolerance below is about one in space; the points are divided by them
    // again afterwards.
    const double speeds[] = {Vector(Pu).length(), Vector(Pv).length()};
    function.value = [&](double share, double* out) {
        if (zq_eval_bs_0(std::clamp(way.at(share, side), from, to), line.get(), out) != 0) return false;
        for (const int c : {0, 1}) out[c] *= speeds[c];
        return true;
    };
    function.size = function.dim = 2;
    // The new line is fitted over the share, so the knots of the old one have to be told as
    // shares, too.
    for (const double place : nurbs::softKnots(line->knots, line->degree, from, to))
        function.joints.push_back(way.shareOf(place, side));
    auto polygon = nurbs::fitFunction(function, options.gap / 4);
    if (!polygon) return nullptr;
    ZqOwned<zq_spline> made(nurbs::asSpline(std::move(*polygon)));
    for (int i = 0; i < made->cvCount(); ++i)
        for (const int c : {0, 1}) made->cv(i)[c] /= speeds[c];
    return made;
}

/// How v changes with u on the way into a direction; nothing for one along the fillet.
std::optional<double> slopeAlong(const zq_surface& fillet, int side, double v, const Vector& direction) {
    double P[3], Pu[3], Pv[3];
    if (zq_eval2_1(side ? fillet.u.end() : fillet.u.start(), v, &fillet, P, Pu, Pv) != 0) return std::nullopt;
    const Vector du(Pu), dv(Pv);
    // Solves direction = across * du + along * dv by dot products; the common determinant is left
    // out, as it cancels in the quotient. For du and dv of length 1 at a right angle, du + 2 dv
    // gives a slope of 2.
    const double E = dot(du, du), F = dot(du, dv), G = dot(dv, dv), a = dot(direction, du),
                 b = dot(direction, dv);
    const double across = G * a - F * b, along = E * b - F * a;
    constexpr double kLeast = 0.05;  // of the direction
    // Compares lengths in space, not parameters. With less than 0.05 across for 1 along, the slope
    // would be steep without bound.
    if (std::abs(across) * std::sqrt(E) < kLeast * std::abs(along) * std::sqrt(G)) return std::nullopt;
    return along / across;
}

/// The end leaves one side here, in this direction. False for one along the fillet.
bool leave(const zq_surface& fillet, int side, double at, const Vector& direction, FilletEnd& end) {
    const auto slope = slopeAlong(fillet, side, at, direction);
    end.at[side] = at, end.slope[side] = slope.value_or(0);
    return slope.has_value();
}

/// How a fillet leaves a face in one place, and how it bends there.
struct Leaving {
    Vector du, dv, duu, duv, dvv;
    Vector along, into;  ///< its line, and the way across it; both of length 1
    double size = 0;     ///< of the fillet, across

    static std::optional<Leaving> of(const zq_surface& fillet, int side, double v) {
        Leaving own;
        double P[3];
        if (zq_eval2_2(side ? fillet.u.end() : fillet.u.start(), v, &fillet, P, own.du.data(), own.dv.data(),
                       own.duu.data(), own.duv.data(), own.dvv.data()) != 0)
            return std::nullopt;
        own.size = own.du.length() * width(fillet);
        // On the second side du leads out of the fillet, so it is turned; `into` leads inwards on
        // both.
        own.along = own.dv, own.into = side ? -own.du : own.du;
        if (!own.along.normalize()) return std::nullopt;
        // du need not be square to the line, so its part along it is taken off. `along` must have
        // length 1 by now.
        own.into -= dot(own.into, own.along) * own.along;
        if (!own.into.normalize()) return std::nullopt;
        return own;
    }
    /// Towards the normal, for a step of length 1 along a tangent.
    double bend(const Vector& way, const Vector& normal) const {
        // Splits the way into u * du + v * dv and takes the normal's part of the second derivative
        // along it. The sign follows the given normal, so bends of two fillets compare only under
        // the same one.
        const double E = dot(du, du), F = dot(du, dv), G = dot(dv, dv), D = E * G - F * F, a = dot(way, du),
                     b = dot(way, dv), u = (G * a - F * b) / D, v = (E * b - F * a) / D;
        return dot(normal, u * u * duu + 2 * u * v * duv + v * v * dvv);
    }
};

/// Where the contact lines of two fillets cross, a patch between their ends closes if the ways on which both leave the face have the same
/// mixed bend on either fillet. They have it where each goes on as the other's line does, but at steep tips that leads almost along the
/// fillets, and far beyond the tip. Of all such pairs this is the one that leaves the lines most squarely.
std::array<Vector, 2> waysOut(const SurfaceFillet& a, const SurfaceFillet& b, const LineCrossing& crossing) {
    // Swapped: the first fillet leaves along the line of the second, and the other way round. This
    // is the answer wherever the bends tell nothing better.
    const std::array likeLines{crossing.directions[1], crossing.directions[0]};
    const std::optional<Leaving> own[] = {Leaving::of(*a.surface, crossing.sides[0], crossing.at[0]),
                                          Leaving::of(*b.surface, crossing.sides[1], crossing.at[1])};
    if (!own[0] || !own[1]) return likeLines;
    Vector normal = cross(own[0]->du, own[0]->dv);
    if (!normal.normalize()) return likeLines;
    // Along its own line a fillet bends as the face does, and across that by so much more.
    double more[2], leans[2];
    for (const int i : {0, 1}) {
        const Vector& way = own[1 - i]->along;
        // The sine of the angle between both lines, but for its sign.
        leans[1 - i] = dot(way, own[i]->into);
        // `way` is the other fillet's own line, along which that one bends as the face does, so
        // the difference is what this fillet bends beyond the face. Dividing by the squared sine
        // refers it to a step of 1 straight across.
        more[i] = (own[i]->bend(way, normal) - own[1 - i]->bend(way, normal)) / (leans[1 - i] * leans[1 - i]);
    }
    constexpr double kAlike = 1e-3;  // where curvatures run on, only the other's line serves them, too
    const double both = more[0] * more[0] + more[1] * more[1];
    // Curvature times size has no unit, so the limit doesn't depend on the scale of the model. The
    // negated test also catches NaN.
    if (!(std::sqrt(both) * std::min(own[0]->size, own[1]->size) > kAlike)) return likeLines;
    // The mixed bends agree if each way's part along the other's `into` is its own `more` times
    // one common factor. This factor keeps the detours along the lines least in squares. Equal
    // bends give share = turn and no detour, so both leave squarely; opposite ones give 0, and
    // each follows the other's line.
    const double turn = dot(own[0]->into, own[1]->into), share = turn * (more[0] + more[1]) / both;
    std::array<Vector, 2> ways;
    for (const int i : {0, 1}) ways[i] = own[i]->into + (more[i] * share - turn) / leans[i] * own[i]->along;
    return ways;
}

/// How far a section that ends the fillet so is from another surface.
double awayFrom(const zq_surface& other, const zq_surface& fillet, const FilletEnd& end, SectionOrder order) {
    const auto section = MS_section_along(fillet, end, order);
    const nurbs::SurfaceSearch search(&other);
    double most = 0;
    constexpr int kLooks = 12;
    // Looks at the 11 inner places only. Places for which the search finds nothing don't count.
    for (int i = 1; section && i < kLooks; ++i) {
        nurbs::SurfacePoint near;
        const Point place =
            nurbs::pointAt(*section, std::lerp(section->start(), section->end(), double(i) / kLooks));
        if (search.closest(place.data(), near)) most = std::max(most, near.distance);
    }
    return most;
}

/// Without a corner the shorter part goes.
bool isNearStart(const zq_surface& fillet, const FilletEnd& end, const std::optional<Point>& corner) {
    if (corner) return MS_is_near_start(fillet, *corner);
    const double middle = (end.at[0] + end.at[1]) / 2;
    return middle - fillet.v.start() < fillet.v.end() - middle;
}

/// One ball lies where all fillets begin: their own sections end them there.
bool meetOnBall(std::span<const SurfaceFillet* const> fillets, std::span<const CornerEnd> ends) {
    // The centre for the first fillet, with which those of the others are compared. Three fillets
    // don't need it.
    std::optional<Point> centre;
    for (size_t i = 0; i < fillets.size(); ++i) {
        const zq_surface& s = *fillets[i]->surface;
        const double(&at)[2] = ends[i].line.at;
        double P[4], across[4], along[4];
        constexpr double kSame = 1e-5;  // of the width
        if (zq_eval2_1(s.u.start(), at[0], &s, P, across, along) != 0) return false;
        // Turns the share of the width into a length in space, so that it can limit both distances
        // below.
        const double same = kSame * width(s) * Vector(across).length();
        // The end line has to cross at one v, straight from side to side.
        if (std::abs(at[1] - at[0]) * Vector(along).length() > same) return false;
        if (fillets.size() == 3) continue;
        // Round a tip of four edges, narrow and wide fillets in turn end so, too.
        double feet[2][3];
        Vector normals[2];
        for (const int side : {0, 1})
            if (zq_eval2_0normal(side ? s.u.end() : s.u.start(), at[side], &s, feet[side],
                                 normals[side].data()) != 0)
                return false;
        const Vector turn = normals[1] - normals[0];
        // Equal normals on both sides have no ball between them.
        if (!(turn.length2() > 0)) return false;
        // Goes the same distance along both normals until they meet. Feet (1, 0) and (0, 1) with
        // normals (-1, 0) and (0, -1) give turn (1, -1) and a quotient of -2 / 2 = -1, so the
        // centre is the origin.
        const Point its =
            Point(feet[0]) - dot(Point(feet[1]) - Point(feet[0]), turn) / turn.length2() * normals[0];
        if (!centre) centre = its;
        if (distance(*centre, its) > same) return false;
    }
    return true;
}

}  // namespace

// Tries each pair of contact lines from either side of both fillets and keeps the crossing nearest
// to `near`. Without that, each crossing is 0 away and the first one found stays.
std::optional<LineCrossing> MS_contact_crossing(const SurfaceFillet& a, const SurfaceFillet& b,
                                                const std::optional<Point>& near) {
    std::optional<LineCrossing> best;
    double least = HUGE_VAL;
    for (const int i : {0, 1})
        for (const int j : {0, 1})
            for (const FilletContact& one : a.contacts[i])
                for (const FilletContact& other : b.contacts[j]) {
                    // The lines are curves in the u and v of their surface, so their crossings
                    // mean something only on the same one.
                    if (one.surface != other.surface) continue;
                    // The curves are made from copies, so the contacts keep their own lines.
                    const ZqOwned<zq_curve> first(zq_crv_bs(zq_bs_copy(one.line.get()))),
                        second(zq_crv_bs(zq_bs_copy(other.line.get())));
                    const auto meetings = zq_bld_ccxh(first.get(), second.get());
                    if (!meetings || zq_x_crv_crv_eps(meetings.get()) != 0) continue;
                    for (const zq_ccxd& hit : meetings->hits) {
                        LineCrossing crossing{{i, j}, {hit.t1, hit.t2}, {}};
                        const SurfaceFillet* fillets[] = {&a, &b};
                        double away = 0;
                        for (const int k : {0, 1}) {
                            const zq_surface& s = *fillets[k]->surface;
                            double P[3], Pu[3], Pv[3];
                            if (zq_eval2_1(crossing.sides[k] ? s.u.end() : s.u.start(), crossing.at[k], &s, P,
                                           Pu, Pv) != 0)
                                return std::nullopt;
                            // Towards growing v on either fillet, whether that leads into the
                            // corner or out of it.
                            crossing.directions[k] = Vector(Pv);
                            if (near) away = distance(Point(P), *near);
                        }
                        if (away < least) least = away, best = crossing;
                    }
                }
    return best;
}

// Equal slopes without bends make v linear in u: from 1 to 5 over a width of 2, both slopes are 2.
FilletEnd FilletEnd::straight(const zq_surface& fillet, double atFirst, double atSecond) {
    const double slope = (atSecond - atFirst) / width(fillet);
    return {{atFirst, atSecond}, {slope, slope}, {0, 0}};
}

// Takes the bends from the cubic that has these ends and slopes, so the polynomial in `across`
// becomes that cubic and swings no more than it. If both slopes equal the rise, the bends are 0
// and the line is straight.
FilletEnd FilletEnd::calm(const zq_surface& fillet, const double (&at)[2], const double (&slope)[2]) {
    const double w = width(fillet), rise = (at[1] - at[0]) / w;
    return {{at[0], at[1]},
            {slope[0], slope[1]},
            {(6 * rise - 4 * slope[0] - 2 * slope[1]) / w, (2 * slope[0] + 4 * slope[1] - 6 * rise) / w}};
}

// Each factor carries one value and vanishes with its first two derivatives for the others, so the
// ends keep exactly what was set. `far` goes from 0 over 0.5 in the middle to 1. The last term
// acts only between the ends and on derivatives from the third on.
double FilletEnd::across(const zq_surface& fillet, double u) const {
    const double w = width(fillet), x = (u - fillet.u.start()) / w, x2 = x * x, x3 = x2 * x, x4 = x3 * x,
                 x5 = x4 * x, far = 10 * x3 - 15 * x4 + 6 * x5;
    return at[0] * (1 - far) + at[1] * far + slope[0] * w * (x - 6 * x3 + 8 * x4 - 3 * x5) +
           slope[1] * w * (-4 * x3 + 7 * x4 - 3 * x5) + bend[0] * w * w / 2 * (x2 - 3 * x3 + 3 * x4 - x5) +
           bend[1] * w * w / 2 * (x3 - 2 * x4 + x5) +
           x3 * (1 - x) * (1 - x) * (1 - x) * (rest[0] + rest[1] * x + rest[2] * x2);
}

ZqOwned<zq_spline> MS_section_along(const zq_surface& fillet, const FilletEnd& line, SectionOrder order) {
    const SectionsAlong rows(fillet, order, line.degree);
    auto section = MS_empty_section(rows.degree());
    // The points are written straight into the section, so its degree has to be the one that
    // `rows` has settled on.
    return rows.at(line, section->cv(0)) ? std::move(section) : nullptr;
}

// Tells the fit no places where the fillet changes its bend, other than MS_cut_fillet.
ZqOwned<zq_surface> MS_fillet_between(const zq_surface& fillet, const FilletEnd& start, const FilletEnd& end,
                                      const FilletOptions& options) {
    return isAhead(start, end) ? along(fillet, {start, end}, options) : nullptr;
}

void MS_keep_contacts(std::vector<FilletContact>& contacts, double low, double high) {
    for (FilletContact& contact : contacts) {
        const double from = std::max(low, contact.line->start()), to = std::min(high, contact.line->end());
        // The trim reads the old line before `reset` lets go of it. Contacts wholly outside the
        // range are left without a line and erased below.
        contact.line.reset(from < to ? zq_bs_trim(from, to, contact.line.get()) : nullptr);
    }
    std::erase_if(contacts, [](const FilletContact& contact) { return !contact.line; });
}

// Leaves the fillet untouched until a new surface is there, so false means that nothing has
// changed. Contacts whose line can't be kept are dropped without failing the cut.
bool MS_cut_fillet(SurfaceFillet& fillet, const FilletEnd& start, const FilletEnd& end,
                   const FilletOptions& options) {
    if (!isAhead(start, end)) return false;
    WayBetween way(start, end);
    auto part = along(*fillet.surface, way, options, changesAlong(fillet, way));
    constexpr int kDear = 3;  // a slant over such places takes many more spans than the fillet has
    if (!part || part->v.spans > kDear * fillet.surface->v.spans)
        if (const auto other = wayClearOfChanges(fillet, start, end)) {
            auto clear = along(*fillet.surface, *other, options, changesAlong(fillet, *other));
            // The contact lines are cut along `way` below, so it has to change together with the
            // surface.
            if (clear && (!part || clear->v.spans < part->v.spans)) way = *other, part = std::move(clear);
        }
    if (!part) return false;
    // Contact lines come back over the share and are moved to the v of the new surface: if that
    // runs from 5 to 9, a line over 0.25 to 1 goes to 6 to 9.
    const double first = part->v.start(), length = part->v.end() - first;
    for (const int side : {0, 1}) {
        for (FilletContact& contact : fillet.contacts[side]) {
            contact.line = contactAlong(contact, way, side, options);
            if (contact.line)
                zq_bs_chv_ln(contact.line.get(), first + contact.line->start() * length,
                             first + contact.line->end() * length);
        }
        std::erase_if(fillet.contacts[side], [](const FilletContact& contact) { return !contact.line; });
    }
    fillet.surface = std::move(part);
    return true;
}

std::optional<FilletEnd> MS_end_on(const SurfaceFillet& fillet, bool atStart, const zq_surface& other,
                                   const FilletOptions& options) {
    // Looks for the innermost end of contact, from where on both sides touch: starts at 0 and 1.5
    // give 1.5, ends at 10 and 9 give 9. Only the first and last contacts are asked, so they have
    // to be in order along the fillet.
    double inner = atStart ? -HUGE_VAL : HUGE_VAL;
    for (const std::vector<FilletContact>& contacts : fillet.contacts) {
        if (contacts.empty()) return std::nullopt;
        inner = atStart ? std::max(inner, contacts.front().line->start())
                        : std::min(inner, contacts.back().line->end());
    }
    auto end = MS_line_across(*fillet.surface, other, inner);
    if (end) MS_lay_end_on(*end, *fillet.surface, other, options);
    return end;
}

// Raises the degree by 2 and then by 4 above that of the order, as long as the section is farther
// from the other surface than the gap. This frees inner points only; the values of the path at
// both sides stay. After the second rise it ends, whatever distance is left.
void MS_lay_end_on(FilletEnd& end, const zq_surface& fillet, const zq_surface& other,
                   const FilletOptions& options) {
    constexpr int kMostMore = 4;
    for (int more = 2; more <= kMostMore && awayFrom(other, fillet, end, options.order) > options.gap;
         more += 2)
        end.degree = MS_section_degree(options.order) + more;
}

// Compares the middles of both end edges; at equal distances the end wins.
bool MS_is_near_start(const zq_surface& fillet, const Point& place) {
    double away[2];
    for (const bool atEnd : {false, true}) {
        double P[3] = {};
        zq_eval_srf_0(std::midpoint(fillet.u.start(), fillet.u.end()),
                      atEnd ? fillet.v.end() : fillet.v.start(), &fillet, P);
        away[atEnd] = distance(Point(P), place);
    }
    return away[0] < away[1];
}

// The fillets have to come in their order around the corner, as each is crossed with the next one
// and the last with the first. An empty list means that some crossing or line across wasn't found.
std::vector<CornerEnd> MS_corner_ends(std::span<const SurfaceFillet* const> fillets,
                                      const std::optional<Point>& corner) {
    const size_t count = fillets.size();
    std::vector<LineCrossing> crossings;  // of each with the next one
    for (size_t i = 0; i < count; ++i) {
        const auto crossing = MS_contact_crossing(*fillets[i], *fillets[(i + 1) % count], corner);
        if (!crossing) return {};
        crossings.push_back(*crossing);
    }
    std::vector<std::array<Vector, 2>> ways;
    for (size_t i = 0; i < count; ++i)
        ways.push_back(waysOut(*fillets[i], *fillets[(i + 1) % count], crossings[i]));
    std::vector<CornerEnd> ends;
    for (size_t i = 0; i < count; ++i) {
        const zq_surface& fillet = *fillets[i]->surface;
        const size_t last = (i + count - 1) % count;
        // A fillet is the second one in the crossing before it and the first one in that after it,
        // hence the different indices below. Of three fillets, number 0 has crossing 2 before it
        // and crossing 0 after it.
        const LineCrossing &before = crossings[last], &after = crossings[i];
        CornerEnd& end = ends.emplace_back();
        // A line across needs a crossing on each side; two on the same side give none.
        if (before.sides[1] == after.sides[0] ||
            !leave(fillet, before.sides[1], before.at[1], ways[last][1], end.line) ||
            !leave(fillet, after.sides[0], after.at[0], ways[i][0], end.line))
            return {};
        // The bends depend on places and slopes of both sides, so they can be told only after both
        // calls of `leave`.
        end.line = FilletEnd::calm(fillet, end.line.at, end.line.slope);
        end.atStart = isNearStart(fillet, end.line, corner);
    }
    // Here the sections themselves fit the ball, so lines straight across at one v replace those
    // from the crossings.
    if (meetOnBall(fillets, ends))
        for (size_t i = 0; i < count; ++i) {
            const double at = std::midpoint(ends[i].line.at[0], ends[i].line.at[1]);
            ends[i].line = FilletEnd::straight(*fillets[i]->surface, at, at);
        }
    return ends;
}

CornerPatch MS_corner_between(std::span<const FilletEdge> ends, const FilletOptions& options) {
    if (ends.size() < 3 || ends.size() > 4) return {};
    // With three ends the last edge stays null.
    ZqOwned<zq_spline> edges[4];
    PatchTask task;
    for (size_t i = 0; i < ends.size(); ++i) {
        const zq_surface& fillet = ends[i].fillet;
        const bool atEnd = !ends[i].atStart;
        edges[i].reset(zq_bs_srf_v(atEnd ? fillet.v.end() : fillet.v.start(), &fillet));
        // Has the same index as its edge, so that the fit joins each edge to the fillet it was
        // taken from.
        task.neighbours[i] = {jointOnEdge(fillet, {true, atEnd}), options.order >= SectionOrder::Curvature
                                                                      ? JointOrder::Curvature
                                                                      : JointOrder::Tangent};
    }
    // The shape from which the fit starts; the joints to the neighbours are the task's part.
    const ZqOwned<zq_surface> start(
        zq_srf_4bs(edges[0].get(), edges[1].get(), edges[2].get(), edges[3].get()));
    task.tolerances = {options.gap, options.angle, 0.01};
    CornerPatch patch = MS_fit_corner_patch(start.get(), task);
    if (ends.size() == 3 && patch.surface) {  // where two of them cross they differ by rounding
        zq_surface& s = *patch.surface;
        // Of three edges the side at the start of u is a single point, and copies of its first
        // control point make it exactly that. The whole stride is copied, not just three
        // coordinates.
        for (int j = 1; j < s.v.cvCount(); ++j) std::copy_n(s.cv(0, 0), s.stride(), s.cv(0, j));
        zq_boxdel(&s);
    }
    return patch;
}
