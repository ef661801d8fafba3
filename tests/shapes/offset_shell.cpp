/*
 * Offsets many small bodies, from boxes and pots to bulging corners and stairs, and checks that
 * what comes out still fits together. A body gathers surfaces with optional trims and lends them
 * to the offset as parts; the result is read from its sides, walls and flags. `openLength` then
 * measures the edges that nothing joins, `offDistance` how well a piece keeps its distance, and
 * `isCrossed` whether a wall turns over. Later tests draw shapes of their own for one hard
 * situation, such as tips, folds, repeated control points or periodic surfaces. Parts borrow their
 * surfaces, so a body has to outlive them.
 */
#include "shapes/offsets/offset_shell.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>

#include "../slowness.h"
#include "base/linear/points.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/faces.h"
#include "shapes/offsets/calm_extension.h"
#include "shapes/offsets/offset_pieces.h"
#include "shapes/regions/planar_face.h"
#include "shapes/regions/uv_regions.h"

namespace {

using qxLinear::Point;
using Surface = ZqOwned<zq_surface>;

// The three corners get the parameters (0, 0), (1, 0) and (0, 1), whatever the size. So a circle
// in the parameters is measured in shares of the sides: a radius of 0.25 on a plane 20 wide is 5.
Surface plane(const Point& at, const Point& u, const Point& v) {
    Surface made(zq_srf_pln(at.data(), u.data(), v.data()));
    zq_srf_reparamU(made.get(), 0, 1), zq_srf_reparamV(made.get(), 0, 1);
    return made;
}

// `over` lends its parameters, 0 to 1 both ways, and the fit asks for the shape line by line: one
// parameter is held constant and the other runs through `places`.
Surface sheet(const std::function<Point(double u, double v)>& at) {
    const Surface over = plane({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    const nurbs::SurfaceFunction function{
        *over, [&](bool alongV, std::vector<double> places) -> nurbs::SurfaceFunction::Line {
            // Captured by value, because `places` belongs to the call that makes this line and is
            // gone when the line is used. Each call writes three numbers for each place, in their
            // order.
            return [=](double constant, double* out) {
                for (const double t : places) {
                    const Point p = alongV ? at(constant, t) : at(t, constant);
                    out = std::copy_n(p.data(), 3, out);
                }
                return true;
            };
        }};
    double off = 0;
    return nurbs::fitFunction(function, 1e-6, 500, 500, off);
}

/// What lies within a ring in the parameters, or all but that.
ZqOwnedFaces cutAlong(const zq_spline* ring, const zq_surface& surface, bool isHole, double u = 0.5) {
    const zq_spline* const curves[] = {ring};
    const ZqOwnedFaces all(zq_face_srf(&surface));
    // The point that tells the regions apart is the middle of the ring. It is kept a little inside
    // the surface, as a ring may be centred on an edge, at u = 0 or 1.
    const std::pair<double, double> middle(std::clamp(u, 0.01, 0.99), 0.5);
    // A region is the wanted one if it has the middle in it, or for a hole if it hasn't. The first
    // that fits is handed over; if none does, the result is null, which a `Body` takes for a whole
    // surface.
    for (UvRegion& region : MO_uv_regions(all.get(), curves, 1e-3))
        if (MO_uv_region_points(region, {&middle, 1}).empty() == isHole) return std::move(region);
    return nullptr;
}
ZqOwnedFaces cutRound(const zq_surface& surface, double radius, bool isHole, double u = 0.5) {
    const double centre[] = {u, 0.5, 0}, axis[] = {0, 0, 1};
    return cutAlong(ZqOwned<zq_spline>(zq_bs_cir_CrN(centre, radius, axis, 2)).get(), surface, isHole, u);
}

// `surfaces` and `faces` run side by side, with one entry in each for every part, so they should
// grow through `add` alone. A piece's `part` is an index into them.
struct Body {
    const char* name;
    double distance;
    std::vector<Surface> surfaces;
    std::vector<ZqOwnedFaces> faces;  ///< null for whole surfaces

    Body& add(Surface surface, ZqOwnedFaces its = nullptr) {
        surfaces.push_back(std::move(surface)), faces.push_back(std::move(its));
        return *this;
    }
    // The parts point into this body and own nothing. They hold as long as the body lives and
    // keeps its surfaces.
    std::vector<ShellPart> parts() const {
        std::vector<ShellPart> all;
        for (size_t i = 0; i < surfaces.size(); ++i) all.push_back({surfaces[i].get(), faces[i].get()});
        return all;
    }
};

/// How long the free edges are in all.
double openLength(std::span<const ShellPart> parts) {
    // The parts themselves stay as they are: their faces are copied, or made anew for whole
    // surfaces. `rings` keeps these alive while `faces` and the joints further down point into
    // them.
    std::vector<ZqOwnedFaces> rings;
    std::vector<zq_face*> faces;
    for (const ShellPart& part : parts) {
        zq_face* ring =
            rings.emplace_back(part.faces ? TR_face_list_copy(part.faces) : zq_face_srf(part.surface)).get();
        TR_setFaceSurface(ring, const_cast<zq_surface*>(part.surface));
        // A face without an outline gets the four sides of its surface, so that those can be
        // counted, too.
        if (!ring->outer && (ring->outer = zq_bld_srf_bnd(part.surface, 0))) ring->outer->face = ring;
        zq_for_ring(ring, [&](zq_face* face) { faces.push_back(face); });
    }
    // Adds up 1000 chords in space between two parameters of a trim. `last` is taken over in the
    // loop's own step, so the first round has nothing to measure from and is left out.
    const auto lengthOf = [](const zq_tedge* edge, double from, double to) {
        const nurbs::TrimCurve curve(edge);
        double uv[2], length = 0;
        Point last, next;
        constexpr int kSteps = 1000;
        for (int i = 0; i <= kSteps; ++i, last = next) {
            curve.at(std::lerp(from, to, double(i) / kSteps), uv, next.data());
            if (i) length += distance(last, next);
        }
        return length;
    };
    // Edges with a twin are joined already. The others go in with their full length, and then both
    // sides of each joint come off again, as far as they run together. Two sides 10 long that meet
    // add 20 and lose 20. A side of 20 beside one of 10 adds 30 and loses 20, which leaves the 10
    // that are open.
    double open = 0;
    for (const zq_face* face : faces)
        zq_for_face_edges(face, [&](const zq_tedge* edge) {
            const nurbs::TrimCurve curve(edge);
            if (!edge->twin) open += lengthOf(edge, curve.start(), curve.end());
        });
    constexpr double kTogether = 1e-3;
    for (const nurbs::EdgeJoint& joint : nurbs::edgesTogether(faces, kTogether))
        for (const int i : {0, 1}) open -= lengthOf(joint.edges[i], joint.from[i], joint.to[i]);
    return open;
}

/// What lies over the surface that it was made of.
double offDistance(const ShellPiece& piece, const zq_surface& from, double distance) {
    const nurbs::SurfaceSearch search(&from);
    const zq_surface& s = *piece.made.surface;
    double most = 0;
    for (int i = 1; i < 40; ++i)
        for (int j = 1; j < 40; ++j) {
            const double u = std::lerp(s.u.start(), s.u.end(), i / 40.),
                         v = std::lerp(s.v.start(), s.v.end(), j / 40.);
            // A piece goes on with the parameters of its surface but may reach beyond them to meet
            // a neighbour. Out there the nearest place is on the rim of the original, farther off
            // than the distance, and would tell nothing.
            if (u < from.u.start() || u > from.u.end() || v < from.v.start() || v > from.v.end()) continue;
            Point p;
            nurbs::SurfacePoint found;
            zq_eval_srf_0(u, v, &s, p.data());
            search.closest(p.data(), found);
            most = std::max(most, std::abs(found.distance - std::abs(distance)));
        }
    return most;
}

/// Inside, its normals turn over all at once.
bool isCrossed(const zq_surface& surface) {
    constexpr int kSteps = 24;
    // Holds the normals of the row before. While a row is being worked through, the entries up to
    // j - 1 are already its own, so one array serves for the neighbours both ways.
    std::vector<qxLinear::Vector> before(kSteps);
    for (int i = 0; i < kSteps; ++i)
        for (int j = 0; j < kSteps; ++j) {
            const double u = std::lerp(surface.u.start(), surface.u.end(), (i + 0.5) / kSteps),
                         v = std::lerp(surface.v.start(), surface.v.end(), (j + 0.5) / kSteps);
            Point point;
            qxLinear::Vector du, dv;
            zq_eval2_1(u, v, &surface, point.data(), du.data(), dv.data());
            // The normals keep whatever length they have, since just the sign of their product
            // with a neighbour's counts.
            const qxLinear::Vector normal = cross(du, dv);
            if (i && dot(normal, before[j]) < 0) return true;
            if (j && dot(normal, before[j - 1]) < 0) return true;
            // This has to come after both comparisons, which still need the old entry at j.
            before[j] = normal;
        }
    return false;
}

// The box has to stay first and the ball last: `WhatHasNoRoomSaysSo` takes them by their places.
// Each entry brings the distance it is offset by, to both sides and both ways.
std::vector<Body> bodies() {
    std::vector<Body> all;
    all.push_back({"a box without a lid, some normals turned", 1, {}, {}});
    // The wall at x = 10 has its first parameter running upwards, unlike the other walls, so its
    // normal points into the box while those of the others point out.
    all.back()
        .add(plane({0, 0, 0}, {0, 10, 0}, {10, 0, 0}))
        .add(plane({0, 0, 0}, {10, 0, 0}, {0, 0, 5}))
        .add(plane({10, 0, 0}, {10, 0, 5}, {10, 10, 0}))
        .add(plane({10, 10, 0}, {0, 10, 0}, {10, 10, 5}))
        .add(plane({0, 10, 0}, {0, 0, 0}, {0, 10, 5}));
    {
        const double from[] = {0, 0, 0}, to[] = {0, 0, 8};
        Surface floor = plane({-10, -10, 0}, {10, -10, 0}, {-10, 10, 0});
        // The floor is 20 wide, so the radius 0.25 in its parameters is 5, that of the cylinder
        // standing on it.
        ZqOwnedFaces disc = cutRound(*floor, 0.25, false);
        all.push_back({"a pot", 1, {}, {}});
        all.back().add(Surface(zq_srf_cyl(from, to, 5))).add(std::move(floor), std::move(disc));
    }
    // At u = 0 this is v * v for both sides, so they share the ridge. They leave it with a slope
    // of 6 * (1 - v) / 30, which is 0.2 at one end and nothing at the other, where the two become
    // one smooth surface.
    const auto height = [](double u, double v) { return 6 * u * (1 - v) * (1 + 0.1 * u) + v * v; };
    all.push_back({"a roof whose ridge fades out", 2, {}, {}});
    for (const int side : {1, -1})
        all.back().add(
            sheet([&](double u, double v) { return Point(side * 30 * u, 50 * v, -height(u, v)); }));
    // The neighbour below is the same function moved on by 1 in u, so the two agree along their
    // common edge in place, slope and curvature.
    const auto wave = [](double u, double v) {
        return Point(30 * u, 30 * v, 5 * std::sin(2 * u) * std::cos(v));
    };
    Surface holed = sheet(wave);
    ZqOwnedFaces hole = cutRound(*holed, 0.2, true);
    all.push_back({"a plate with a round hole and a smooth neighbour", 2, {}, {}});
    all.back().add(std::move(holed), std::move(hole)).add(sheet([&](double u, double v) {
        return wave(u + 1, v);
    }));
    all.push_back({"a closed profile with a corner", 1, {}, {}});
    // The outline starts and ends in the origin. It leaves in the direction (1, 1) and comes back
    // in the direction (-1, 1), so there is a right-angled corner at the seam and nowhere else.
    all.back().add(sheet([](double u, double v) {
        return Point(20 * std::sin(M_PI * u), 10 * std::sin(2 * M_PI * u), 30 * v);
    }));
    const std::vector<Point> rectangle{{0, 0, 0}, {60, 0, 0}, {60, 40, 0}, {0, 40, 0}, {0, 0, 0}},
        drop{{0, 0, 0}, {60, -40, 0}, {60, 40, 0}, {0, 0, 0}};
    for (const auto& [name, points] :
         {std::pair("a tray with one wall", rectangle), {"one round a drop", drop}}) {
        // The number of points picks the degree: the drop's four make one cubic span, and the
        // rectangle's five make four straight ones. Another outline of four points would be drawn
        // as a cubic, too.
        const int degree = points.size() == drop.size() ? 3 : 1;
        const ZqOwned<zq_spline> foot(
            zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, int(points.size()) - degree, 0, ZQ_FORM_OPEN, 1));
        for (size_t i = 0; i < points.size(); ++i) std::copy_n(points[i].data(), 3, foot->cv(int(i)));
        const double up[] = {0, 0, 1};
        ZqOwnedFaces floor = MO_new_planar_faces({foot.get()});
        // The body owns surfaces and faces separately, so it gets a copy of the plane that the
        // floor was made on.
        Surface ground(zq_copy(floor->surface));
        all.push_back({name, 1, {}, {}});
        all.back()
            .add(Surface(zq_srf_extr_bs(foot.get(), up, 20, 0, 1)))
            .add(std::move(ground), std::move(floor));
    }
    for (const auto& [name, away] : {std::pair("a curved corner", 0.), {"the same 10 km off", 1e7}}) {
        // It vanishes where a or b is 0, so the three sheets share their edges along the axes
        // exactly, however much they bulge farther in.
        const auto bulge = [](double a, double b) { return -2 * std::sin(3 * a) * std::sin(3 * b); };
        const auto put = [=](double x, double y, double z) { return Point(x + away, y - away, z + away); };
        all.push_back({name, 1, {}, {}});
        all.back()
            .add(sheet([&](double u, double v) { return put(10 * u, 10 * v, bulge(u, v)); }))
            .add(sheet([&](double u, double v) { return put(10 * u, bulge(u, v), 10 * v); }))
            .add(sheet([&](double u, double v) { return put(bulge(u, v), 10 * u, 10 * v); }));
    }
    // Nothing on all four sides, and -144 / 16 = -9 in the middle, so the panels curve away from
    // each other. Those of the next body take -4/3 of it and come 12 towards each other.
    const auto arch = [](double u, double v) { return -144 * u * (1 - u) * v * (1 - v); };
    all.push_back({"a corner of three panels that bulge", 1.5, {}, {}});
    all.back()
        .add(sheet([=](double u, double v) { return Point(90 * u, 90 * v, arch(u, v)); }))
        .add(sheet([=](double u, double v) { return Point(90 * u, arch(u, v), 90 * v); }))
        .add(sheet([=](double u, double v) { return Point(arch(u, v), 90 * u, 90 * v); }));
    all.push_back({"one of panels that all but touch in the middle of their edges", 8, {}, {}});
    all.back()
        .add(sheet([=](double u, double v) { return Point(90 * u, 90 * v, -4 / 3. * arch(u, v)); }))
        .add(sheet([=](double u, double v) { return Point(90 * u, -4 / 3. * arch(u, v), 90 * v); }))
        .add(sheet([=](double u, double v) { return Point(-4 / 3. * arch(u, v), 90 * u, 90 * v); }));
    all.push_back({"one long side beside two halves", 1, {}, {}});
    all.back()
        .add(plane({0, 0, 0}, {20, 0, 0}, {0, 10, 0}))
        .add(plane({0, 0, 0}, {10, 0, 0}, {0, 0, 8}))
        .add(plane({10, 0, 0}, {20, 0, 0}, {10, 0, 8}));
    all.push_back({"flanges on parts of an edge, one narrower above", 1, {}, {}});
    // Each flange takes 10 of an edge 50 long, and pieces of that edge stay free beside and
    // between them. The second and third lean 4 to either side, and the last one narrows from 10
    // at its foot to 6 at its top.
    all.back()
        .add(plane({0, 0, 0}, {50, 0, 0}, {0, 20, 0}))
        .add(plane({5, 0, 0}, {15, 0, 0}, {5, 0, 8}))
        .add(plane({20, 0, 0}, {30, 0, 0}, {20, 4, 8}))
        .add(plane({35, 0, 0}, {45, 0, 0}, {35, -4, 8}))
        .add(sheet([](double u, double v) { return Point(5 + 2 * v + u * (10 - 4 * v), 20, 8 * v); }));
    all.push_back({"two panels whose ends slant", 1, {}, {}});
    all.back().add(plane({0, 0, 0}, {20, 0, 0}, {2, 10, 0})).add(plane({0, 0, 0}, {20, 0, 0}, {-3, -6, 8}));
    all.push_back({"large crowned panels whose ends slant", 100, {}, {}});
    for (const int side : {1, -1})
        all.back().add(sheet([=](double u, double v) {
            // Both panels have the same crown, 100 high in the middle, and at v = 0 nothing else
            // is added to it. So their common edge is curved, while their ends slant in different
            // directions.
            const double crown = 400 * u * (1 - u);
            return side > 0 ? Point(4000 * u + 300 * v, 2500 * v, crown - 300 * v * v)
                            : Point(4000 * u - 400 * v, -900 * v, crown + 1500 * v);
        }));
    all.push_back({"a wedge of 19 degrees", 1, {}, {}});
    all.back().add(plane({0, 0, 0}, {30, 0, 0}, {0, 20, 0})).add(plane({0, 0, 0}, {30, 0, 10}, {0, 20, 0}));
    all.push_back({"a hole across two plates at an angle", 1, {}, {}});
    // The hole is centred on the common edge, which is u = 1 of the first plate and u = 0 of the
    // second. Both plates are 10 by 10, as hypot(8, 6) = 10, so both halves have the radius 3 and
    // meet.
    for (const int side : {0, 1}) {
        Surface half =
            side ? plane({10, 0, 0}, {18, 0, 6}, {10, 10, 0}) : plane({0, 0, 0}, {10, 0, 0}, {0, 10, 0});
        ZqOwnedFaces its = cutRound(*half, 0.3, true, 1 - side);
        all.back().add(std::move(half), std::move(its));
    }
    all.push_back({"a rounded corner with its edges", 1, {}, {}});
    // A quarter of a circle with the radius 3. In the ball's part it is used twice, and the
    // product of the two is divided by 3 to get that radius back. At v = 1 that part comes
    // together in one point.
    const auto turned = [](double share) {
        return std::pair(3 * std::cos(M_PI / 2 * share), 3 * std::sin(M_PI / 2 * share));
    };
    all.back()
        .add(sheet([=](double u, double v) {
            const auto [out, up] = turned(v);
            const auto [x, y] = turned(u);
            return Point(x * out / 3, y * out / 3, up);
        }))
        .add(sheet([=](double u, double v) { return Point(turned(u).first, turned(u).second, -9 * v); }))
        .add(sheet([=](double u, double v) { return Point(turned(v).first, -9 * u, turned(v).second); }))
        .add(sheet([=](double u, double v) { return Point(-9 * u, turned(v).first, turned(v).second); }));
    all.push_back({"stairs", 1, {}, {}});
    for (const double at : {0., 3., 6.})
        all.back()
            .add(plane({at, 0, at}, {at + 3, 0, at}, {at, 10, at}))
            .add(plane({at + 3, 0, at}, {at + 3, 0, at + 3}, {at + 3, 10, at}));
    all.push_back({"a bracket whose end is two faces in one plane", 0.5, {}, {}});
    // The first two faces both lie in y = 0, one above the other. The upper edge of the first is
    // shared: the second takes it up to x = 2, and the shelf takes the rest.
    all.back()
        .add(plane({0, 0, 0}, {10, 0, 0}, {0, 0, 2}))
        .add(plane({0, 0, 2}, {2, 0, 2}, {0, 0, 7}))
        .add(plane({2, 0, 2}, {10, 0, 2}, {2, 8, 2}))
        .add(plane({2, 0, 2}, {2, 0, 7}, {2, 8, 2}));
    all.push_back({"rounded rims in a mitre, hardly wider than the distance", 2.8, {}, {}});
    for (const bool isOther : {false, true})
        all.back().add(sheet([=](double u, double v) {
            const auto [out, up] = turned(v);
            // At u = 0 `along` equals `out`, so the two rounds meet where x = y, along the mitre.
            // Their radius is 3, which leaves 0.2 at a distance of 2.8.
            const double along = std::lerp(out, -20, u);
            return isOther ? Point(along, out, up) : Point(out, along, up);
        }));
    // Their parameters run differently along the edge, which fits have left open by a hair.
    for (const auto& [name, angle] :
         {std::pair("a round below its rim", 0.), {"a round that its rim leaves at a slight angle", 3e-3}}) {
        const auto round = [](double share, double radius) {
            return Point(radius * std::cos(M_PI / 2 * share), radius * std::sin(M_PI / 2 * share), 0);
        };
        all.push_back({name, 0.4, {}, {}});
        all.back()
            .add(sheet([=](double u, double v) { return round(u, 10) + qxLinear::Vector(0, 0, -9 * v); }))
            .add(sheet([=](double u, double v) {
                // The rim is an arc with the radius 1 that leaves the wall at `angle`; `in` is how
                // far it has come inwards.
                const double turn = angle + 1.2 * v, in = std::cos(angle) - std::cos(turn);
                // u * (3 - u) / 2 still goes from 0 to 1 but unevenly, so equal parameters aren't
                // opposite each other on the two surfaces. The sine adds a gap of up to 1e-4.
                return round(u * (3 - u) / 2, 10 - in + 1e-4 * std::sin(7 * u)) +
                       qxLinear::Vector(0, 0, std::sin(turn) - std::sin(angle));
            }));
    }
    {
        const double crumb = 1e-5;
        // The fourth side, from (0, crumb) to (crumb, 0), is 1.4e-5 long, while the walls go right
        // into the corner. The floor's neighbours there are thus joined by an edge far shorter
        // than the distance.
        const std::vector<Point> outline{{crumb, 0, 0}, {10, 0, 0}, {0, 10, 0}, {0, crumb, 0}};
        std::vector<ZqOwned<zq_spline>> lines;
        std::vector<const zq_spline*> all4;
        for (size_t i = 0; i < outline.size(); ++i)
            all4.push_back(
                lines
                    .emplace_back(zq_bs_line_2pt(outline[i].data(), outline[(i + 1) % outline.size()].data()))
                    .get());
        ZqOwnedFaces floor = MO_new_planar_faces(all4);
        Surface ground(zq_copy(floor->surface));
        all.push_back({"a floor with a crumb of an edge between its walls", 1, {}, {}});
        all.back()
            .add(plane({0, 0, 0}, {10, 0, 0}, {0, 0, 5}))
            .add(plane({0, 0, 0}, {0, 10, 0}, {0, 0, 5}))
            .add(std::move(ground), std::move(floor));
    }
    {
        // The radius is 20 at both ends of u, so the ring closes. But it starts growing and ends
        // shrinking by 0.004 * pi over a length of 40 * pi, a slope of 1e-4 each way, which makes
        // a crease of 2e-4 radians.
        const auto ring = [](double u, double up) {
            const double angle = 2 * M_PI * u, radius = 20 + 0.004 * M_PI * u * (1 - u);
            return Point(radius * std::cos(angle), radius * std::sin(angle), up);
        };
        // The plate goes from -40 to 40, so (place + 40) / 80 is its parameter. The hole is cut
        // along the same ring from which the collar is raised.
        const auto foot = [=](double u, double* uv) {
            const Point place = ring(u, 0);
            for (const int c : {0, 1}) uv[c] = (place[c] + 40) / 80;
            return true;
        };
        auto drawn = nurbs::fitFunction({.value = foot, .size = 2, .dim = 2}, 1e-8);
        const ZqOwned<zq_spline> outline(nurbs::asSpline(std::move(*drawn)));
        Surface plate = plane({-40, -40, 0}, {40, -40, 0}, {-40, 40, 0});
        ZqOwnedFaces its = cutAlong(outline.get(), *plate, true);
        all.push_back({"a collar with a hair of a crease at its seam", 1.5, {}, {}});
        all.back()
            .add(sheet([=](double u, double v) { return ring(u, 15 * v); }))
            .add(std::move(plate), std::move(its));
    }
    const double centre[] = {0, 0, 0};
    all.push_back({"a ball", 1, {}, {}});
    // The ball stays at the end of the list, for the reason given at its start.
    all.back().add(Surface(zq_srf_sph(centre, 5)));
    return all;
}

}  // namespace

/// With walls the offset and what it was made of enclose something: no edge is left open.
TEST(OffsetShell, WhatMetGoesOnMeeting) {
    for (const Body& body : bodies())
        for (const bool isTwoSided : {false, true})
            for (const int side : {1, -1}) {
                SCOPED_TRACE(std::string(body.name) + (isTwoSided ? ", both sides " : " ") +
                             std::to_string(side));
                ShellOffset how;
                how.distance = side * body.distance;
                how.isTwoSided = isTwoSided, how.hasWalls = true;
                const OffsetShell made = MS_offset_shell(body.parts(), how);
                std::vector<ShellPart> all;
                // To one side, the body itself is the other half of what encloses the material. To
                // both sides, the two offsets are, and the body lies within.
                if (!isTwoSided) all = body.parts();
                for (const auto& pieces : made.sides)
                    for (const ShellPiece& piece : pieces) {
                        ASSERT_TRUE(piece.made.surface);
                        all.push_back({piece.made.surface.get(), piece.faces.get()});
                        // One surface may give several pieces, so the original is found by `part`
                        // and not by the piece's place in the list.
                        EXPECT_LT(offDistance(piece, *body.surfaces[piece.part], body.distance), 1.1e-3);
                    }
                for (const auto& [wall, feet] : made.walls) {
                    all.push_back({wall.get()});
                    EXPECT_FALSE(isCrossed(*wall));
                }
                // Joints are found within 1e-3, so gaps smaller than that count as closed here.
                // What is left has to vanish along all edges together, not just for each one.
                EXPECT_NEAR(openLength(all), 0, 1e-3);
                EXPECT_FALSE(made.isOpen);
                EXPECT_FALSE(made.overlaps);
            }
}

/// Flanges that are folded back below a hat have room for themselves, but not for their thickness.
TEST(OffsetShell, TellsWhereItStaysOpen) {
    for (const double degrees : {30., 60.}) {
        // The fold between brim and side has the angle `degrees`. On its outer side the offsets
        // meet 2 / tan(degrees / 2) beyond it: 7.46 for 30 degrees and 3.46 for 60. The two folds
        // are 50 - 2 * in apart, which is 6.7 and 25. So at 30 degrees both together don't fit,
        // and at 60 they do.
        const double in = 25 * std::cos(qxLinear::toRadians(degrees)),
                     up = 25 * std::sin(qxLinear::toRadians(degrees));
        const Point section[] = {{in - 30, 0, 0}, {in, 0, 0},      {0, 0, up},
                                 {50, 0, up},     {50 - in, 0, 0}, {80 - in, 0, 0}};
        Body hat{"", 2, {}, {}};
        for (int i = 0; i < 5; ++i)
            hat.add(plane(section[i], section[i + 1], section[i] + qxLinear::Vector(0, 80, 0)));
        for (const double distance : {2., -2.}) {
            ShellOffset how;
            how.distance = distance, how.hasWalls = true;
            const OffsetShell made = MS_offset_shell(hat.parts(), how);
            EXPECT_EQ(made.isOpen, degrees == 30 && distance < 0) << degrees << " " << distance;
        }
    }
}

/// The offset of a tip has a hole there, where its lines come together nowhere near. That of a fan is an edge, which gets a wall.
TEST(OffsetShell, TellsOfHolesAtTips) {
    const double foot[] = {0, 0, 0}, top[] = {0, 0, 40};
    // The radius is that at the top, so 0 gives a tip and 10 a stump. Scaling x makes the tip
    // oval, and its sides no longer agree on where the offset's tip should be.
    const auto cone = [&](double radius, double stretched = 1) {
        Surface made(zq_srf_cne(foot, top, 30, radius));
        for (int i = 0; i < made->u.cvCount(); ++i)
            for (int j = 0; j < made->v.cvCount(); ++j) made->cv(i, j)[0] *= stretched;
        return made;
    };
    const struct {
        const char* name;
        Surface surface;
        bool isOpen, isOpenWithWalls;
    } tips[] = {{"fan", sheet([](double u, double v) {
                     return Point(60 * v * (u - 0.5), 80 * v, 80 * v * u * (1 - u));
                 }),
                 true, false},
                {"cone", cone(0), false, false},
                {"oblong", cone(0, 1.1), false, false},
                {"flattened", cone(0, 3), true, true},
                {"stump", cone(10), false, false},
                {"ball", Surface(zq_srf_sph(foot, 30)), false, false}};
    for (const auto& [name, surface, isOpen, isOpenWithWalls] : tips) {
        const ShellPart part{surface.get()};
        // Which sign goes outwards depends on the surface, so both are tried and one that comes
        // apart is enough. The first offset has to be made before `hasWalls` is set, since both
        // use the same options.
        bool isAny = false, isAnyWithWalls = false;
        for (const double distance : {2., -2.}) {  // inwards there is none of a fan
            ShellOffset how;
            how.distance = distance;
            isAny |= MS_offset_shell({&part, 1}, how).sides[0][0].made.deviation > 1;
            how.hasWalls = true;
            isAnyWithWalls |= MS_offset_shell({&part, 1}, how).isOpen;
        }
        EXPECT_EQ(isAny, isOpen) << name;
        EXPECT_EQ(isAnyWithWalls, isOpenWithWalls) << name;
    }
}

/// No edge is open where walls that bulge or lean towards each other leave less room than they take. Nor is one of a closed body.
TEST(OffsetShell, TellsWhereItRunsIntoItself) {
    const struct {
        const char* name;
        double bulge, lean;  ///< of each wall, 8 off the middle at its foot
        double room;         ///< between them
        bool isClosed = false;
    } channels[] = {{"bulging", 6, 0, 4}, {"leaning", 0, 6.5, 3}, {"closed", 6, 0, 4, true}};
    for (const auto& [name, bulge, lean, room, isClosed] : channels)
        for (const double distance : {0.4 * room, 0.6 * room, -0.6 * room}) {
            Body channel{"", distance, {}, {}};
            channel.add(plane({-8, 0, 0}, {8, 0, 0}, {-8, 80, 0}));
            // Half the width at the height u. A bulge of 6 leaves 8 - 6 = 2 in the middle, a room
            // of 4, and a lean of 6.5 leaves 1.5 at the top, a room of 3.
            const auto halfAt = [=](double u) { return 8 - lean * u - 4 * bulge * u * (1 - u); };
            for (const int side : {1, -1})
                channel.add(
                    sheet([=](double u, double v) { return Point(side * halfAt(u), 80 * v, 40 * u); }));
            // The lid is 16 wide and fits because the closed case has no lean: at u = 1 `halfAt`
            // is 8 again. The ends are drawn from the same function, so they follow the bulge.
            if (isClosed) {
                channel.add(plane({-8, 0, 40}, {8, 0, 40}, {-8, 80, 40}));
                for (const double end : {0., 80.})
                    channel.add(sheet(
                        [=](double u, double v) { return Point((2 * v - 1) * halfAt(u), end, 40 * u); }));
            }
            ShellOffset how;
            how.distance = distance, how.hasWalls = !isClosed;
            const OffsetShell made = MS_offset_shell(channel.parts(), how);
            EXPECT_FALSE(made.isOpen) << name << " " << distance;
            // Both walls come nearer by the distance, so they run into each other beyond half the
            // room: for 4 that is so at 2.4, but not at 1.6. With the minus sign they move apart.
            EXPECT_EQ(made.overlaps, distance > room / 2) << name << " " << distance;
        }
}

TEST(OffsetShell, FacetsRunRoundTheirSeam) {
    const Surface ring(zq_bld_srf(3, 1, 1, 4, 1, 0, ZQ_FORM_CLOSED, ZQ_FORM_OPEN));
    ring->u.knots = {0, 1, 2, 3, 4}, ring->v.knots = {0, 1};
    const double x[] = {0, 60, 60, 0}, y[] = {0, 0, 40, 40};
    // The fifth row repeats the first through i % 4, which closes the rectangle of 60 by 40.
    for (int i = 0; i < 5; ++i)
        for (const int j : {0, 1}) {
            const double point[] = {x[i % 4], y[i % 4], 20. * j};
            std::copy_n(point, 3, ring->cv(i, j));
        }
    for (const double distance : {1., -1.}) {
        ShellOffset how;
        how.distance = distance, how.hasWalls = true;
        const ShellPart part{ring.get()};
        const OffsetShell made = MS_offset_shell({&part, 1}, how);
        ASSERT_EQ(made.sides[0].size(), 1u);
        // One wall above and one below. The seam is no free edge, so it must not get one.
        ASSERT_EQ(made.walls.size(), 2u);
        const std::vector<ShellPart> all{part,
                                         {made.sides[0][0].made.surface.get()},
                                         {made.walls[0].surface.get()},
                                         {made.walls[1].surface.get()}};
        EXPECT_NEAR(openLength(all), 0, 1e-6);
        // A wall fills what lies between the rectangle and its offset: 62 * 42 - 60 * 40 = 204 for
        // 1 and 60 * 40 - 58 * 38 = 196 for -1.
        EXPECT_NEAR(zq_area_srf(made.walls[0].surface.get(), 1e-6), 200 + 4 * distance, 1e-3);
    }
}

/// Those that all but turn back would meet too far away. They tell how far they stay apart.
TEST(OffsetShell, TellsWhatComesApart) {
    for (const double height : {2., 8.}) {
        const Surface sheets[] = {plane({0, 0, 0}, {30, 0, 0}, {0, 20, 0}),
                                  plane({0, 0, 0}, {30, 0, height}, {0, 20, 0})};
        ShellOffset how;
        how.distance = 1;
        const ShellPart parts[] = {{sheets[0].get()}, {sheets[1].get()}};
        const OffsetShell made = MS_offset_shell(parts, how);
        // The sheets rise 2 or 8 over 30. At 2 they almost lie on each other, and their offsets, 1
        // off on opposite sides, end about 2 apart. At 8 they are still brought together.
        for (const ShellPiece& piece : made.sides[0])
            EXPECT_NEAR(piece.made.deviation, height < 5 ? 2 : 0, 1e-3);
    }
}

/// Trims leave splinters in corners, beside which neighbours run any way.
TEST(OffsetShell, LongEdgesTellSides) {
    // The corners go round in their order, and u runs from `a` to `b` and from `d` to `c`. Both
    // panels below are drawn the same way round.
    const auto panel = [](const Point& a, const Point& b, const Point& c, const Point& d) {
        return sheet([&](double u, double v) {
            const Point low = a + (b - a) * u, high = d + (c - d) * u;
            return low + (high - low) * v;
        });
    };
    for (const double splinter : {1e-5, 1e-4})
        for (const double gap : {3e-4, 9e-4}) {
            // The panels share a side of length 1 that gapes by `gap` at its far end. Each also
            // has a side as short as `splinter` in the corner where they touch. The long side has
            // to decide that neither is turned.
            const Surface left = panel({0, 0.5, 0}, {1 - splinter, 0, 0}, {1, 0, 0}, {1, 1, 0}),
                          right = panel({1, 0, 0}, {1 + splinter, 0, 0}, {2, 0.5, 0}, {1 + gap, 1, 0});
            const ShellPart parts[] = {{left.get()}, {right.get()}};
            ShellOffset how;
            how.distance = 0.1;
            EXPECT_EQ(MS_offset_shell(parts, how).areTurned, std::vector<char>({0, 0}))
                << splinter << " " << gap;
        }
}

/// Over a square its four offsets meet in one point again, else two of them have a short ridge.
TEST(OffsetShell, TellsWhereATipComesApart) {
    for (const double width : {100., 80.}) {
        // The tip stands 40 above the middle. An offset by 2 lowers it by 2 * hypot(50, 40) / 50 =
        // 2.56 for two of the sides. For the others that is 2.83 if the width is 80, so the pairs
        // reach the axis 0.27 apart. With 100 all four agree.
        const Point corners[] = {{0, 0, 0}, {100, 0, 0}, {100, width, 0}, {0, width, 0}},
                    tip{50, width / 2, 40};
        Body pyramid{"", 2, {}, {}};
        for (const int i : {0, 1, 2, 3}) {
            const Point* const points[] = {&corners[i], &corners[(i + 1) % 4], &tip};
            std::vector<ZqOwned<zq_spline>> lines;
            std::vector<const zq_spline*> outline;
            // `lines` owns the three sides and `outline` points to them, so both are kept until
            // the face has been made.
            for (const int k : {0, 1, 2}) {
                lines.emplace_back(zq_bs_line_2pt(points[k]->data(), points[(k + 1) % 3]->data()));
                outline.push_back(lines.back().get());
            }
            ZqOwnedFaces face = MO_new_planar_faces(outline);
            Surface ground(zq_copy(face->surface));
            pyramid.add(std::move(ground), std::move(face));
        }
        ShellOffset how;
        how.distance = 2;
        double most = 0;
        const OffsetShell made = MS_offset_shell(pyramid.parts(), how);
        for (const ShellPiece& piece : made.sides[0]) most = std::max(most, piece.made.deviation);
        if (width == 100)
            EXPECT_LT(most, 1e-3);
        else
            EXPECT_GT(most, 0.1);
    }
}

/// One wall ends so near to the corner that the other one's offset reaches beyond its end. The floor between them is made.
TEST(OffsetShell, WallsMayEndBeforeTheirCorner) {
    Body body{"", 0.5, {}, {}};
    body.add(plane({0, 0, 0}, {10, 0, 0}, {0, 10, 0}))
        .add(plane({0, 0, 0}, {10, 0, 0}, {0, 0, 5}))
        .add(plane({0, 0.3, 0}, {0, 10, 0}, {0, 0.3, 5}));
    ShellOffset how;
    how.distance = 0.5, how.hasWalls = true;
    const OffsetShell made = MS_offset_shell(body.parts(), how);
    // The floor loses 0.5 to each wall, and the walls lose 0.5 of their height to the floor. Their
    // lengths stay 10 and 9.7, as they don't meet each other.
    const double areas[] = {9.5 * 9.5, 10 * 4.5, 9.7 * 4.5};
    for (const ShellPiece& piece : made.sides[0]) {
        ASSERT_TRUE(piece.made.surface);
        EXPECT_NEAR(zq_area_srf(piece.made.surface.get(), 1e-6), areas[piece.part], 1e-3);
        // The second wall starts 0.3 from the corner, and the first one's offset comes 0.5 in,
        // which is 0.2 beyond that end. The floor, part 0, reports it.
        EXPECT_NEAR(piece.made.deviation, piece.part ? 0 : 0.2, 1e-6) << "as far as they cross";
    }
}

/// Walls come over a hole in their floor, and a hole that its collar widens comes over the outline of the plate.
TEST(OffsetShell, HolesMayReachOverOutlines) {
    const qxLinear::Vector up(0, 0, 20);
    const Point corners[] = {{-12, -24, 0}, {12, -24, 0}, {12, 24, 0}, {-12, 24, 0}};
    // The plate is 24 by 48, so the circle in its parameters is an ellipse with the half axes 9
    // and 18, the same as the collar's. The floor goes in first and is thus piece 0 of either
    // body.
    const auto floorWith = [&](double radius) {
        Body body{"", 5, {}, {}};
        Surface floor = plane(corners[0], corners[1], corners[3]);
        ZqOwnedFaces holed = cutRound(*floor, radius, true);
        body.add(std::move(floor), std::move(holed));
        return body;
    };
    Body tray = floorWith(0.375), plate = floorWith(0.375);
    // The tray's walls move in by 5, which leaves half a width of 7, less than the ellipse's 9.
    // The plate's collar moves out to 9 + 5 = 14, more than the plate's 12. Either way hole and
    // outline cross.
    for (int i = 0; i < 4; ++i) tray.add(plane(corners[i], corners[(i + 1) % 4], corners[i] + up));
    plate.add(sheet([](double u, double v) {
        return Point(9 * std::cos(2 * M_PI * u), 18 * std::sin(2 * M_PI * u), 20 * v);
    }));
    // 14 x 38 without an ellipse, and 24 x 48 without what lies within 5 of it
    for (const auto& [body, left] : {std::pair(&tray, 84.884), {&plate, 195.017}}) {
        ShellOffset how;
        how.distance = body->distance;
        const OffsetShell made = MS_offset_shell(body->parts(), how);
        const ShellPiece& floor = made.sides[0][0];
        ASSERT_TRUE(floor.faces);
        // The trims have to be put on the moved surface before their area is taken, as it is that
        // of the offset and not of the old floor.
        TR_setFaceSurface(floor.faces.get(), floor.made.surface.get());
        double area = 0;
        zq_for_ring(floor.faces.get(), [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-6); });
        EXPECT_NEAR(area, left, 0.01);
    }
}

/// Where three panels bulge so far towards each other that they touch, their offsets meet nowhere.
TEST(OffsetShell, TellsSoonWhereNothingMeets) {
    const auto arch = [](double u, double v) { return 600 * u * (1 - u) * v * (1 - v); };
    Body corner{"", -8, {}, {}};
    corner.add(sheet([=](double u, double v) { return Point(90 * u, 90 * v, arch(u, v)); }))
        .add(sheet([=](double u, double v) { return Point(90 * u, arch(u, v), 90 * v); }))
        .add(sheet([=](double u, double v) { return Point(arch(u, v), 90 * u, 90 * v); }));
    ShellOffset how;
    how.distance = corner.distance;
    // The time limit is part of the test: that nothing meets has to be found out early, not after
    // a long search. `kSlowness` stretches it.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(MS_offset_shell(corner.parts(), how).sides[0][0].made.surface);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2 * kSlowness));
}

/// Three sheets along one line, and two that lie on each other: not all can go on meeting.
TEST(OffsetShell, RibsKeepTheirDistance) {
    Body body{"", 1, {}, {}};
    // The fourth sheet rises just 5 over 100 and almost lies on the first one. Whether the result
    // is open isn't asked, just that each sheet has an offset at its distance.
    for (const Point& side : {Point(0, 100, 0), Point(0, -100, 0), Point(0, 0, 100), Point(0, 100, 5)})
        body.add(plane({0, 0, 0}, {100, 0, 0}, side));
    ShellOffset how;
    how.distance = 1;
    const OffsetShell made = MS_offset_shell(body.parts(), how);
    ASSERT_EQ(made.sides[0].size(), 4U);
    for (const ShellPiece& piece : made.sides[0]) {
        ASSERT_TRUE(piece.made.surface);
        EXPECT_LT(offDistance(piece, *body.surfaces[piece.part], 1), 1e-3);
    }
}

TEST(OffsetShell, WhatHasNoRoomSaysSo) {
    const std::vector<Body> all = bodies();
    ShellOffset how;
    // Walls that come in by 6 from both sides don't fit into a box 10 wide, and a ball with the
    // radius 5 has no offset 6 within it. `how` is used again below, with another distance.
    how.distance = -6;
    for (const Body* body : {&all.front(), &all.back()}) {
        const OffsetShell made = MS_offset_shell(body->parts(), how);
        for (const ShellPiece& piece : made.sides[0]) {
            EXPECT_EQ(piece.made.status, OffsetSurface::Folded) << body->name;
            EXPECT_FALSE(piece.made.surface);
        }
    }
    // The fold of an angle is a sharp edge, too; facets stay joined.
    const double points[][3] = {{0, 0, 0}, {10, 0, 0}, {10, 0, 10}}, way[] = {0, 1, 0};
    const ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 2, 0, ZQ_FORM_OPEN, 1));
    for (int i = 0; i < 3; ++i) std::copy_n(points[i], 3, line->cv(i));
    // The second surface is the first with its degree raised along the profile. It has the same
    // shape, but its fold is no longer one between straight facets, and it has to come apart into
    // two pieces.
    const Surface facets(zq_srf_extr_bs(line.get(), way, 20, 0, 1)), angle(zq_srf_deg_up_u(facets.get()));
    how.distance = 1;
    for (const auto& [surface, pieces] : {std::pair(facets.get(), 1u), {angle.get(), 2u}}) {
        const ShellPart part{surface};
        const OffsetShell made = MS_offset_shell({&part, 1}, how);
        std::vector<ShellPart> its;
        for (const ShellPiece& piece : made.sides[0]) its.push_back({piece.made.surface.get()});
        EXPECT_EQ(its.size(), pieces);
        // Inside the fold both arms shrink from 10 to 9. That leaves two sides of 20 and four of 9
        // open, 76 in all; the fold itself counts for nothing, whether it lies within one piece or
        // between two.
        EXPECT_NEAR(openLength(its), 2 * 20 + 4 * 9, 1e-6);
    }
}

/// Five spans beyond its end, an uneven surface is less than half as wild as its polynomial.
TEST(OffsetShell, SurfacesGoOnCalmly) {
    // Degree 3 with 20 spans makes 23 rows, and one span makes 4. Every third row lies 1e-3 below
    // and the others above, a ripple that a polynomial carried on past the end makes much larger.
    ZqOwned<zq_surface> uneven(zq_bld_srf(3, 3, 3, 20, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    zq_set_srf_sim_knu(uneven.get()), zq_set_srf_sim_knv(uneven.get());
    for (int j = 0; j < 4; ++j)
        for (int i = 0; i < 23; ++i) {
            const double at[] = {double(i), double(j), i % 3 ? 1e-3 : -1e-3};
            std::copy_n(at, 3, uneven->cv(i, j));
        }
    for (const bool atEnd : {false, true}) {
        const double from = atEnd ? 20 : 0, to = atEnd ? 25 : -5;
        const Surface calm(zq_srf_copy(uneven.get())), wild(zq_srf_copy(uneven.get()));
        // The calm extension works on the copy and so does the plain one, so that `uneven` remains
        // to compare both with.
        MS_extend_calmly(*calm, false, atEnd, to);
        (atEnd ? zq_srf_xtd_u_right : zq_srf_xtd_u_left)(wild.get(), to);
        EXPECT_LT(std::abs(nurbs::pointAt(*calm, to, 0.5)[2]),
                  std::abs(nurbs::pointAt(*wild, to, 0.5)[2]) / 2);
        // Inside it stays as it is, and its curvature goes on.
        double was[18], is[18];
        for (const double u : {0.3, 7.7, 19.5}) {
            // Six vectors of three numbers: the place, its two first and its three second
            // derivatives.
            zq_eval2_2(u, 0.5, uneven.get(), was, was + 3, was + 6, was + 9, was + 12, was + 15);
            zq_eval2_2(u, 0.5, calm.get(), is, is + 3, is + 6, is + 9, is + 12, is + 15);
            for (int k = 0; k < 18; ++k) EXPECT_NEAR(was[k], is[k], 1e-9) << u;
        }
        zq_eval2_2(from, 0.5, uneven.get(), was, was + 3, was + 6, was + 9, was + 12, was + 15);
        // A hair beyond the old end, so that the added part is what gets evaluated. Values from
        // before the end would agree whatever had been added. The step and the joint together are
        // allowed 1e-7.
        zq_eval2_2(from + (atEnd ? 1e-9 : -1e-9), 0.5, calm.get(), is, is + 3, is + 6, is + 9, is + 12,
                   is + 15);
        for (int k = 0; k < 18; ++k) EXPECT_NEAR(was[k], is[k], 1e-7);
    }
}

/// Three control points in one place make an edge, within a surface or where two meet. The surface stands still there.
TEST(OffsetShell, EqualControlPointsMakeAnEdge) {
    const std::vector<Point> first{{0, 0, 0}, {20, -3, 0}, {40, 0, 0}, {60, 0, 0}, {60, 0, 0}, {60, 0, 0}},
        second{{60, 0, 0}, {60, 0, 0}, {60, 0, 0}, {60, 20, 0}, {64, 40, 0}, {60, 60, 0}};
    std::vector<Point> both = first;
    // The three equal points are shared, so the second half is added without its own: nine points
    // with three in one place, not twelve with six.
    both.insert(both.end(), second.begin() + 3, second.end());
    const auto wall = [](const std::vector<Point>& points) {
        const ZqOwned<zq_spline> outline(
            zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, int(points.size()) - 3, 0, ZQ_FORM_OPEN, 1));
        for (size_t i = 0; i < points.size(); ++i) std::copy_n(points[i].data(), 3, outline->cv(int(i)));
        const double up[] = {0, 0, 1};
        return Surface(zq_srf_extr_bs(outline.get(), up, 50, 0, 1));
    };
    // The same wall once as a single surface and once as two that meet. Both have to give two
    // pieces with the same corner.
    const Surface whole = wall(both), parts[] = {wall(first), wall(second)};
    const std::vector<ShellPart> drawn[] = {{{whole.get()}}, {{parts[0].get()}, {parts[1].get()}}};
    for (const std::vector<ShellPart>& shell : drawn)
        for (const double distance : {3., -3., 1.}) {
            SCOPED_TRACE(testing::Message() << shell.size() << ' ' << distance);
            const OffsetShell made = MS_offset_shell(shell, {{.distance = distance}});
            ASSERT_EQ(made.sides[0].size(), 2u);
            // The wall arrives along x and goes on along y, so the offset's corner moves by the
            // distance both ways: (63, -3) for 3. The first piece has it at the end of u and the
            // second at the start.
            const Point corner(60 + distance, -distance, 0);
            for (const int i : {0, 1}) {
                const zq_surface* const s = made.sides[0][i].made.surface.get();
                ASSERT_TRUE(s);
                EXPECT_LT(made.sides[0][i].made.deviation, 1e-3);
                const Point end = nurbs::pointAt(*s, i == 0 ? s->u.end() : s->u.start(), s->v.start());
                EXPECT_LT(qxLinear::distance(end, corner), 2e-3);
            }
        }
}

/// A step with two edges, each of so many rows in one place, or nearly so.
TEST(OffsetShell, MoreRowsThanTheDegreeMakeAnEdge) {
    for (const int rows : {3, 4, 7})
        for (const double apart : {0., 1e-9}) {
            std::vector<Point> outline;
            const Point corners[] = {{15, 0, 0}, {0, 0, 0}, {0, 15, 0}, {-10, 15, 0}};
            for (int side = 0; side < 3; ++side) {
                for (const double share : {0., 0.3, 0.6})
                    outline.push_back(corners[side] + share * (corners[side + 1] - corners[side]));
                // Adds all but one of the rows at the corner; the last of them is the share 0 of
                // the next side. Every other row is raised by `apart`, so they aren't quite equal.
                // The end of the outline isn't a corner and gets none.
                for (int i = 1; i < rows && side < 2; ++i)
                    outline.push_back(corners[side + 1] + qxLinear::Vector(0, 0, i % 2 * apart));
            }
            outline.push_back(corners[3]);
            const ZqOwned<zq_spline> step(
                zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, int(outline.size()) - 3, 0, ZQ_FORM_OPEN, 1));
            for (size_t i = 0; i < outline.size(); ++i) std::copy_n(outline[i].data(), 3, step->cv(int(i)));
            const double up[] = {0, 0, 1};
            const Surface whole(zq_srf_extr_bs(step.get(), up, 15, 0, 1));
            const ShellPart part{whole.get()};
            for (const double distance : {1., -1.}) {
                SCOPED_TRACE(testing::Message() << rows << " rows within " << apart << ", by " << distance);
                const OffsetShell made = MS_offset_shell({&part, 1}, {{.distance = distance}});
                ASSERT_EQ(made.sides[0].size(), 3u);
                double area = 0;
                for (const ShellPiece& piece : made.sides[0]) {
                    ASSERT_TRUE(piece.made.surface);
                    EXPECT_LT(piece.made.deviation, 1e-3);
                    area += zq_area_srf(piece.made.surface.get(), 1e-6);
                }
                // The sides are 15, 15 and 10 long. The step turns one way and then the other, so
                // what the offset adds at one corner it takes away at the other, and the total
                // stays 40.
                EXPECT_NEAR(area, 15 * 40, 0.05);
            }
        }
}

/// A tube has no piece that ends where it only closes.
TEST(OffsetShell, PeriodicSurfacesComeApartAtTheirCreasesAlone) {
    Surface tube(zq_bld_srf(3, 3, 1, 6, 1, 0, ZQ_FORM_PERIODIC, ZQ_FORM_OPEN));
    zq_set_srf_sim_knu(tube.get()), zq_set_srf_sim_knv(tube.get());
    for (int j = 0; j < 2; ++j)
        for (int i = 0; i < 9; ++i) {
            // Nine rows at steps of 60 degrees: the last three lie on the first three, which
            // closes the tube smoothly.
            const double angle = i * M_PI / 3, place[] = {10 * std::cos(angle), 10 * std::sin(angle), 5. * j};
            std::copy_n(place, 3, tube->cv(i, j));
        }
    const std::vector<double> creases[][2] = {{{2}, {}}, {{1, 4}, {}}};
    for (const auto& cuts : creases) {
        // One cut opens the tube into one piece and two cuts make two. A further piece would mean
        // that it had also been cut where its parameter starts again.
        const std::vector<SurfacePiece> pieces = MS_cut_along_lines(*tube, nullptr, cuts);
        ASSERT_EQ(pieces.size(), cuts[0].size());
        double area = 0;
        for (const SurfacePiece& piece : pieces) area += zq_area_srf(piece.surface.get(), 1e-6);
        EXPECT_NEAR(area, zq_area_srf(tube.get(), 1e-6), 1e-4);
        // The first piece has to begin at the first cut and not at the start of the tube's
        // parameter.
        EXPECT_LT(distance(nurbs::pointAt(*pieces[0].surface, pieces[0].surface->u.start(), 0),
                           nurbs::pointAt(*tube, cuts[0][0], 0)),
                  1e-9);
    }
}
