/*
 * Rounds the edges of simple boxes and measures the fillets and corner patches that come out. Box
 * builds and owns the faces and the straight lines, while its edges refer to faces by index and to
 * lines by pointer, so the box has to live on while they are rounded. One test adds up the volume
 * enclosed by all pieces and compares it with the formula, another picks three edges of unlike
 * radii in different orders, and the last pairs an edge that can't be rounded with one that can.
 */
#include "shapes/fillets/rounds.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/integrate.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;

/// A box from the origin, normals outwards.
struct Box {
    const double size[3];
    std::vector<ZqOwned<zq_surface>> surfaces;
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<RoundEdge> edges;

    explicit Box(double x, double y, double z) : size{x, y, z} {
        for (int axis = 0; axis < 3; ++axis)
            for (const int end : {0, 1}) {
                // The normal is the cross product of the u and v directions, so the two axes swap
                // places between the ends: on the far face of x, u runs along y and v along z, on
                // the near one the reverse. The faces are stored at 2 * axis + end, and addEdge
                // relies on that.
                const int a = (axis + (end ? 1 : 2)) % 3, b = (axis + (end ? 2 : 1)) % 3;
                ZqOwned<zq_surface> s(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
                s->u.knots = s->v.knots = {0, 1};
                for (const int i : {0, 1})
                    for (const int j : {0, 1}) {
                        double* cv = s->cv(i, j);
                        cv[axis] = end * size[axis], cv[a] = i * size[a], cv[b] = j * size[b];
                    }
                owned.emplace_back(zq_face_srf(s.get()));
                faces.push_back(owned.back().get());
                surfaces.push_back(std::move(s));
            }
    }
    void addEdge(int axis, int atA, int atB, double radius) {
        const int a = (axis + 1) % 3, b = (axis + 2) % 3;
        ZqOwned<zq_spline> line(zq_bld_bs(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN));
        line->knots = {0, 1};
        for (const int i : {0, 1})
            line->cv(i)[axis] = i * size[axis], line->cv(i)[a] = atA * size[a],
            line->cv(i)[b] = atB * size[b];
        // For axis 0 with both ends 1, these are the faces 3 and 5, at the far ends of y and z.
        // The pointer is taken before the owner moves into the list; the line itself stays where
        // it is.
        edges.push_back({{2 * a + atA, 2 * b + atB}, line.get(), radius});
        curves.push_back(std::move(line));
    }
};

/// A third of the flux of P through a surface, outwards: what it adds to the volume.
double volumeUnder(const zq_surface& s, const Point& inside) {
    const auto flux = [&](double u, double v) {
        double P[3], Pu[3], Pv[3];
        zq_eval2_1(u, v, &s, P, Pu, Pv);
        return dot(Point(P) - inside, cross(Vector(Pu), Vector(Pv))) / 3;
    };
    // Integrates span by span, since the formula of the surface changes at the knots, and passes
    // over the empty spans of multiple knots.
    const auto over = [](const zq_surface::Direction& d, const auto& value) {
        double sum = 0;
        const double* knots = d.knots.data() + d.degree - 1;
        for (int i = 0; i < d.spans; ++i)
            if (knots[i + 1] > knots[i]) sum += nurbs::gauss16(value, knots[i], knots[i + 1]);
        return sum;
    };
    // The absolute value makes the direction of the normal irrelevant. It needs a surface that
    // turns the same side to the inner point everywhere, or parts would cancel out.
    return std::abs(over(s.u, [&](double u) { return over(s.v, [&](double v) { return flux(u, v); }); }));
}

TEST(Rounds, OfAllEdgesOfABoxEncloseWhatTheyShould) {
    Box box(100, 60, 40);
    const double r = 8;
    for (int axis = 0; axis < 3; ++axis)
        for (const int a : {0, 1})
            for (const int b : {0, 1}) box.addEdge(axis, a, b, r);
    const Rounds rounds = MS_round_edges(box.faces, box.edges, {});
    ASSERT_EQ(rounds.corners.size(), 8u);
    const Point middle(50, 30, 20);
    double volume = 0;
    for (const auto& edge : rounds.edges) {
        ASSERT_EQ(edge.status, RoundStatus::Done);
        EXPECT_TRUE(edge.isInside[0] && edge.isInside[1]);
        const zq_surface& fillet = *edge.fillet.surface;
        volume += volumeUnder(fillet, middle);
        for (const int side : {0, 1}) {  // the lines on the faces have its parameters
            ASSERT_EQ(edge.fillet.contacts[side].size(), 1u);
            const FilletContact& contact = edge.fillet.contacts[side][0];
            double uv[3], P[3], Q[3];
            // One parameter leads to the same place in two ways: through the contact line and the
            // face it lies on, and along the border of the fillet, which is the start of u for
            // side 0 and its end for side 1.
            const double v = std::lerp(fillet.v.start(), fillet.v.end(), 0.3);
            zq_eval_bs_0(v, contact.line.get(), uv);
            zq_eval_srf_0(uv[0], uv[1], contact.surface, P);
            zq_eval_srf_0(side ? fillet.u.end() : fillet.u.start(), v, &fillet, Q);
            EXPECT_LT(distance(Point(P), Point(Q)), 2e-3);
        }
    }
    double off = 0;
    for (const auto& corner : rounds.corners) {
        ASSERT_TRUE(corner.surface);
        EXPECT_LT(corner.left.gap, 2e-3);
        EXPECT_LT(corner.left.angle, 4e-4);
        volume += volumeUnder(*corner.surface, middle);
        for (int i = 0; i <= 8; ++i)
            for (int j = 0; j <= 8; ++j) {
                const zq_surface& s = *corner.surface;
                double P[3];
                zq_eval_srf_0(std::lerp(s.u.start(), s.u.end(), i / 8.),
                              std::lerp(s.v.start(), s.v.end(), j / 8.), &s, P);
                Point centre;
                // The centre of the ball in the nearest corner is 8 from each of the three faces.
                // For the corner at x = 0, y = 60, z = 0 it is (8, 52, 8).
                for (int c = 0; c < 3; ++c) centre[c] = P[c] < box.size[c] / 2 ? r : box.size[c] - r;
                off = std::max(off, std::abs(distance(Point(P), centre) - r));
            }
    }
    EXPECT_LT(off, 0.03 * r);  // near a ball, though only tangents are asked for
    const double a = 100 - 2 * r, b = 60 - 2 * r, c = 40 - 2 * r;
    // Each flat rest is the base of a pyramid with its tip in the middle of the box. The two of 84
    // by 44 are 20 away from it and give 84 * 44 * 40 / 3 together.
    volume += (a * b * 40 + b * c * 100 + a * c * 60) / 3;  // what is left of the faces
    // The inner box, a slab of thickness r on each of its sides, four quarter cylinders in each
    // direction that make up a whole one, and eight eighths of a ball. With 84, 44 and 24 this is
    // about 229698.
    const double wanted = a * b * c + 2 * r * (a * b + b * c + a * c) +
                          std::numbers::pi * r * r * (a + b + c) + 4 * std::numbers::pi / 3 * r * r * r;
    EXPECT_NEAR(volume, wanted, 1e-4 * wanted);
}

/// Of three fillets the corner's patch has a point somewhere.
TEST(Rounds, HaveTheSameCornerInWhicheverOrderTheirEdgesArePicked) {
    constexpr double kRadii[] = {2, 4, 8};
    const auto cornerOf = [&](const std::array<int, 3>& axes) {
        Box box(60, 60, 60);
        // The radius goes with the axis and not with the turn, so all orders describe the same
        // corner.
        for (const int axis : axes) box.addEdge(axis, 0, 0, kRadii[axis]);
        Rounds rounds = MS_round_edges(box.faces, box.edges, {});
        return rounds.corners.size() == 1 ? std::move(rounds.corners[0].surface) : nullptr;
    };
    std::array axes{0, 1, 2};
    const ZqOwned<zq_surface> first = cornerOf(axes);
    ASSERT_TRUE(first);
    const nurbs::SurfaceSearch search(first.get());
    // The axes start out sorted, so this visits the five other orders and ends when they would be
    // sorted again.
    while (std::ranges::next_permutation(axes).found) {
        const ZqOwned<zq_surface> other = cornerOf(axes);
        ASSERT_TRUE(other);
        for (const double u : {0.2, 0.5, 0.8})
            for (const double v : {0.2, 0.5, 0.8}) {
                const Point place = nurbs::pointAt(*other, std::lerp(other->u.start(), other->u.end(), u),
                                                   std::lerp(other->v.start(), other->v.end(), v));
                nurbs::SurfacePoint near;
                // Patches from different orders may have different parameters, so a point of one
                // is compared with the closest point of the first and not with the one at equal u
                // and v.
                ASSERT_TRUE(search.closest(place.data(), near));
                EXPECT_LT(near.distance, 0.01) << axes[0] << axes[1] << axes[2];
            }
    }
}

TEST(Rounds, TellWhatTheyCantDo) {
    Box box(100, 60, 40);
    box.addEdge(0, 0, 0, 55);  // larger than the faces
    box.addEdge(0, 1, 1, 5);
    const Rounds rounds = MS_round_edges(box.faces, box.edges, {});
    // This edge adjoins faces that are 60 and 40 wide, and 55 doesn't fit on the narrower one. Its
    // failure must not keep the opposite edge from being rounded.
    EXPECT_EQ(rounds.edges[0].status, RoundStatus::HasNoRoom);
    EXPECT_EQ(rounds.edges[1].status, RoundStatus::Done);
    EXPECT_TRUE(rounds.edges[1].fillet.surface);
}

}  // namespace
