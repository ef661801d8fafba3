/*
 * Places points on a set of surfaces and reads from them what a section needs there: position,
 * derivatives, normal and curvature. A point goes through nearest, neighbour or nearestOf to a
 * face index and parameters, footAt turns these into a Foot, and changeOfBend and beyond take that
 * Foot along with the same parameters. They rely on footAt having answered true, since a Foot
 * divides by the determinant of its first derivatives. Parameters may run on past the seam of a
 * closed surface; they are brought back into the domain just before evaluation, so callers can
 * follow a line around without jumps.
 */
#include "shapes/fillets/face_side.h"

#include <algorithm>
#include <cmath>

#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/along.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/uv_domain.h"

using qxLinear::Point;
using qxLinear::Vector;

// ---- A foot

std::array<double, 2> Foot::along(const Vector& tangent) const {
    // The tangent is a du + b dv; its dot products with du and dv give two equations for a and b,
    // solved here by their determinant D. A part along the normal drops out. D is zero where du
    // and dv are parallel, which footAt refuses.
    const double E = dot(du, du), F = dot(du, dv), G = dot(dv, dv), D = E * G - F * F;
    const double a = dot(tangent, du), b = dot(tangent, dv);
    return {(G * a - F * b) / D, (E * b - F * a) / D};
}

// The second fundamental form at the tangent's parameter velocity. It is the curvature only for a
// tangent of length 1: one of length 2 gives four times as much. Positive means bent towards the
// normal.
double Foot::bendAlong(const Vector& tangent) const {
    const auto [a, b] = along(tangent);
    return uu * a * a + 2 * uv * a * b + vv * b * b;
}

bool Foot::hasRoomFor(double radius) const {
    const double E = dot(du, du), F = dot(du, dv), G = dot(dv, dv), D = E * G - F * F;
    const double mean = (E * vv - 2 * F * uv + G * uu) / (2 * D), gauss = (uu * vv - uv * uv) / D;
    // The larger principal curvature. Where both are equal, as on a sphere, rounding can bring the
    // difference below zero, and the root would be NaN without the limit.
    const double strongest = mean + std::sqrt(std::max(0., mean * mean - gauss));
    constexpr double kOfFit = 1e-4;  // an elder fillet of the same radius is round as nearly as it was fitted
    // Beside a cylinder of radius 2 that bends towards the normal, strongest is 0.5: a radius of 2
    // gives 0 and still fits, 2.001 gives -0.0005 and doesn't.
    return 1 - radius * strongest > -kOfFit;
}

// ---- A side

namespace {

/// The surface comes back to where it starts, and runs on smoothly there, whatever it says of itself.
bool runsRound(const zq_surface& surface, bool v) {
    constexpr int kPlaces = 8;
    constexpr double kSmooth = 1e-3;
    if (!nurbs::UvDomain(surface).closes(v)) return false;
    const zq_surface::Direction &along = v ? surface.v : surface.u, &across = v ? surface.u : surface.v;
    for (int i = 0; i < kPlaces; ++i) {
        // Middles of eight equal strips, so the ends across, where a pole may leave no normal, are
        // not asked.
        const double t = std::lerp(across.start(), across.end(), (i + 0.5) / kPlaces);
        double P[3], N[2][3];
        for (const bool atEnd : {false, true}) {
            const double seam = atEnd ? along.end() : along.start();
            if (zq_eval2_0normal(v ? t : seam, v ? seam : t, &surface, P, N[atEnd]) != 0) return false;
        }
        // The cross product is as small for opposite normals as for equal ones; the dot product
        // tells them apart.
        if (cross(Vector(N[0]), Vector(N[1])).length() > kSmooth || dot(Vector(N[0]), Vector(N[1])) < 0)
            return false;
    }
    return true;
}

}  // namespace

struct FaceSide::Data {
    SideFace face;
    nurbs::SurfaceView view;
    double start[2], end[2];
    bool isClosed[2];
    zq_mmbox box;
    std::unique_ptr<nurbs::SurfaceSearch> search;
    std::unique_ptr<nurbs::Region> region;

    // Domain, box and closedness are taken once here, while later calls read the surface itself
    // again. Changing it afterwards would leave the two at odds.
    explicit Data(const SideFace& f)
        : face(f),
          view(*f.surface),
          start{f.surface->u.start(), f.surface->v.start()},
          end{f.surface->u.end(), f.surface->v.end()},
          isClosed{runsRound(*f.surface, false), runsRound(*f.surface, true)},
          search(std::make_unique<nurbs::SurfaceSearch>(f.surface)) {
        zq_box_get(f.surface, &box);
        if (f.face && f.face->outer) region = std::make_unique<nurbs::Region>(f.face);
    }

    /// Whoever runs on across a seam is back at the other side.
    std::array<double, 2> inDomain(const double uv[2]) const {
        std::array<double, 2> inside{uv[0], uv[1]};
        // With a closed domain from 0 to 4, 4.5 becomes 0.5 and -0.5 becomes 3.5, while 4 itself
        // stays at the end. In an open direction the parameter stays outside, and the surface is
        // evaluated beyond its edge.
        for (const int c : {0, 1})
            if (isClosed[c] && (uv[c] < start[c] || uv[c] > end[c]))
                inside[c] -= (end[c] - start[c]) * std::floor((uv[c] - start[c]) / (end[c] - start[c]));
        return inside;
    }
};

FaceSide::FaceSide(std::span<const SideFace> faces) {
    // Surfaces that are unsound or not in space are left out, so the indices used from here on can
    // differ from those in the given list.
    for (const SideFace& face : faces)
        if (nurbs::isSound(face.surface) && face.surface->dim == 3) m_faces.emplace_back(face);
}
// Defaulted here, where Data is complete.
FaceSide::~FaceSide() = default;
FaceSide::FaceSide(FaceSide&&) noexcept = default;
FaceSide& FaceSide::operator=(FaceSide&&) noexcept = default;

int FaceSide::count() const {
    return static_cast<int>(m_faces.size());
}
const SideFace& FaceSide::operator[](int face) const {
    return m_faces[face].face;
}
const zq_mmbox& FaceSide::box(int face) const {
    return m_faces[face].box;
}
const double* FaceSide::domainStart(int face) const {
    return m_faces[face].start;
}
const double* FaceSide::domainEnd(int face) const {
    return m_faces[face].end;
}
bool FaceSide::isClosed(int face, int direction) const {
    return m_faces[face].isClosed[direction];
}

// On false the foot holds leftovers of the last attempt and must not be used.
bool FaceSide::footAt(int face, const double uv[2], Foot& foot) const {
    const Data& data = m_faces[face];
    const auto [u, v] = data.inDomain(uv);
    // Beyond an end the last span goes on.
    const auto side = [&](double t, int c) {
        return t >= data.end[c] ? nurbs::Side::Left : nurbs::Side::Right;
    };
    double length, E, F, G;
    const auto hasNormal = [&](nurbs::Side sideU, nurbs::Side sideV) {
        double out[18];
        if (!nurbs::evaluate(data.view, u, v, 2, out, sideU, sideV)) return false;
        foot.at = foot.onFace = Point(out), foot.du = Vector(out + 3), foot.dv = Vector(out + 6);
        foot.duu = Vector(out + 9), foot.duv = Vector(out + 12), foot.dvv = Vector(out + 15);
        foot.normal = cross(foot.du, foot.dv);
        length = foot.normal.length();
        E = dot(foot.du, foot.du), F = dot(foot.du, foot.dv), G = dot(foot.dv, foot.dv);
        constexpr double kFlat = 1e-12;   // of the product of both derivatives: a pole, or a fold
        constexpr double kStill = 1e-26;  // of the larger one's square
        // The first test compares the normal with the product of the lengths, which is the sine
        // between du and dv, so it doesn't depend on scale. The second catches one derivative that
        // has all but vanished beside the other, where that sine would be noise.
        return length > kFlat * std::sqrt(E * G) && std::min(E, G) > kStill * std::max(E, G);
    };
    // It may stand still on one side of a knot only.
    if (!hasNormal(side(u, 0), side(v, 1)) && !hasNormal(nurbs::Side::Left, side(v, 1)) &&
        !hasNormal(side(u, 0), nurbs::Side::Left))
        return false;
    // A turned face flips the normal before the curvatures are taken from it, so their signs
    // follow.
    foot.normal *= (data.face.isTurned ? -1 : 1) / length;

    const double D = E * G - F * F;
    const double L = dot(foot.normal, foot.duu), M = dot(foot.normal, foot.duv),
                 N = dot(foot.normal, foot.dvv);
    // The Weingarten equations: the normal's derivatives, expressed in du and dv. They have to
    // come before the lift, which needs them.
    foot.normalU = ((F * M - G * L) * foot.du + (F * L - E * M) * foot.dv) / D;
    foot.normalV = ((F * N - G * M) * foot.du + (F * M - E * N) * foot.dv) / D;
    foot.uu = L, foot.uv = M, foot.vv = N;
    // Goes over to the parallel surface at this distance; onFace and the second derivatives stay
    // with the face. On a sphere of radius 10 with its normal outwards and a lift of 1, du grows
    // by 1.1 and the curvature goes from -1/10 to -1/11.
    if (const double lift = data.face.lift; lift != 0) {
        foot.at += lift * foot.normal;
        foot.du += lift * foot.normalU, foot.dv += lift * foot.normalV;
        foot.uu = -dot(foot.normalU, foot.du), foot.uv = -dot(foot.normalU, foot.dv);
        foot.vv = -dot(foot.normalV, foot.dv);
    }
    return true;
}

double FaceSide::changeOfBend(int face, const double uv[2], const Foot& foot, const Vector& tangent) const {
    const auto velocity = foot.along(tangent);
    const Vector second = velocity[0] * velocity[0] * foot.duu + 2 * velocity[0] * velocity[1] * foot.duv +
                          velocity[1] * velocity[1] * foot.dvv;
    // Chosen to cancel the tangential part of the second derivative, so that the curve bends only
    // along the normal. Then the normal part of its third derivative is the change of its
    // curvature, for a tangent of length 1.
    const auto acceleration = foot.along(-(second - dot(second, foot.normal) * foot.normal));
    double out[12];
    if (!nurbs::evaluateAlong(*m_faces[face].face.surface, m_faces[face].inDomain(uv).data(), velocity.data(),
                              acceleration.data(), out))
        return 0;
    // The third derivative, after the position and the first two. A failed evaluation gives 0
    // above, just as a steady bend does.
    return dot(foot.normal, Vector(out + 9));
}

std::vector<double> FaceSide::knotsBetween(int face, const double from[2], const double to[2], int c,
                                           int derivative) const {
    const Data& data = m_faces[face];
    const zq_surface::Direction& way = c ? data.face.surface->v : data.face.surface->u;
    const auto [low, high] = std::minmax(from[c], to[c]);
    // Whole turns are taken off both limits and added to the knots found. With a period of 4 from
    // 0, the range 9 to 10 is searched as 1 to 2, and a knot at 1.5 comes back as 9.5.
    const double period = data.end[c] - data.start[c],
                 round = data.isClosed[c] ? period * std::floor((low - data.start[c]) / period) : 0;
    std::vector<double> knots =
        nurbs::softKnots(way.knots, way.degree + 2 - derivative, low - round, high - round);
    for (double& knot : knots) knot += round;
    return knots;
}

std::vector<double> FaceSide::leapsBetween(int face, const double from[2], const double to[2], int c,
                                           const Vector& tangent, double least) const {
    const double period = m_faces[face].end[c] - m_faces[face].start[c];
    const auto bendBeside = [&](double knot, double step) {
        const double share = (knot - from[c]) / (to[c] - from[c]);
        double uv[] = {std::lerp(from[0], to[0], share), std::lerp(from[1], to[1], share)};
        uv[c] = knot + step * period;
        Foot foot;
        // Where there is no foot the bend counts as 0, so a bend above the limit on the other side
        // of the knot makes a leap.
        return footAt(face, uv, foot) ? foot.bendAlong(tangent) : 0;
    };
    std::vector<double> leaps;
    for (const double at : knotsBetween(face, from, to, c, 2)) {
        constexpr double kBeside = 1e-7;
        if (std::abs(bendBeside(at, kBeside) - bendBeside(at, -kBeside)) > least) leaps.push_back(at);
    }
    return leaps;
}

// Trims are not looked at: the place may lie on a part of the surface that its face has cut away.
std::optional<FaceSide::Place> FaceSide::nearest(const Point& point, double within) const {
    std::optional<Place> best;
    for (int i = 0; i < count(); ++i) look(i, point, within, best);
    return best;
}

std::optional<FaceSide::Place> FaceSide::neighbour(int face, const Point& point, double within) const {
    std::optional<Place> best;
    for (int i = 0; i < count(); ++i) {
        // Tried on a copy, so that a place outside the trim doesn't displace a better one found
        // before.
        std::optional<Place> its = best;
        if (i != face) look(i, point, within, its);
        if (!its || its->face != i) continue;
        const Data& data = m_faces[i];
        if (data.region && !data.region->contains(its->uv[0], its->uv[1], 1e-9)) {
            // Outside the trim the nearest place on the face's edges stands in, starting from the
            // distance it has to beat.
            nurbs::SurfacePoint edge{.distance = best ? best->distance : within};
            if (!nurbs::closestOnEdges(*data.face.face, point.data(), edge)) continue;
            its = Place{i, {edge.u, edge.v}, edge.distance};
        }
        best = its;
    }
    return best;
}

std::optional<FaceSide::Place> FaceSide::nearestOf(std::span<const int> faces, const Point& point) const {
    std::optional<Place> best;
    // The square of this bound overflows to infinity in look, so the box test turns no face away.
    for (const int i : faces) look(i, point, 1e300, best);
    return best;
}

void FaceSide::look(int face, const Point& point, double within, std::optional<Place>& best) const {
    const double bound = best ? best->distance : within;
    // The distance to the box is never more than that to what lies in it, so a far face is spared
    // the costly search. A point 3 and 4 outside in two directions has 25 here, and a bound of 4
    // allows 16. Distances are to the face itself, without its lift.
    const zq_mmbox& box = m_faces[face].box;
    double away2 = 0;
    for (int c = 0; c < 3; ++c) {
        const double away = std::max({0., box.min[c] - point[c], point[c] - box.max[c]});
        away2 += away * away;
    }
    nurbs::SurfacePoint found;
    if (away2 <= bound * bound && m_faces[face].search->closest(point.data(), found, bound))
        best = Place{face, {found.u, found.v}, found.distance};
}

bool FaceSide::isOn(int face, const Point& point, double within) const {
    // Starts empty, so that no other face narrows the bound.
    std::optional<Place> place;
    look(face, point, within, place);
    return place.has_value();
}

double FaceSide::beyond(int face, const double uv[2], const Foot& foot, const Vector& ahead) const {
    const Data& data = m_faces[face];
    constexpr double kInside = 1e-7;
    constexpr double kTrimmed = 1e-3;  // how far doesn't matter
    double away = 0;
    for (const int c : {0, 1})
        if (!data.isClosed[c])
            away = std::max({away, (data.start[c] - uv[c]) * (c ? foot.dv : foot.du).length(),
                             (uv[c] - data.end[c]) * (c ? foot.dv : foot.du).length()});
    const auto [u, v] = data.inDomain(uv);
    if (away >= kInside || !data.region || data.region->contains(u, v, 1e-9)) return away;
    // Along the trim that another fillet has left a foot is inside here and outside there.
    constexpr double kAside = 0.005, kAlong = 10 * kAside;
    Vector aside = cross(foot.normal, ahead);
    // There is no direction aside if ahead runs along the normal; the foot then counts as trimmed
    // off.
    if (!aside.normalize()) return kTrimmed;
    const auto isInside = [&](const Vector& way) {
        const auto [du, dv] = foot.along(way);
        return data.region->contains(u + du, v + dv, 1e-9);
    };
    const auto isAlong = [&](const Vector& way) {
        // All three places a little aside have to be inside, also those before and behind, so a
        // trim that the way merely crosses isn't taken for one it follows.
        return isInside(way) && isInside(way + kAlong * ahead) && isInside(way - kAlong * ahead);
    };
    return isAlong(kAside * aside) || isAlong(-kAside * aside) ? away : kTrimmed;
}
