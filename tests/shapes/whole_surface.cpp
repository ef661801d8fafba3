/*
 * Checks the making of one untrimmed surface from a trimmed face or from several stitched ones.
 * Regions are cut from a plane, a wavy sheet or a torus, converted, and compared with the faces
 * they came from, both inside and along the outline. Further tests fix which corner lies at which
 * parameters, which side each edge came to lie on, and which status is given for faces that cannot
 * be converted. Converted surfaces are evaluated with both parameters running from 0 to 1.
 */
#include "shapes/rebuild/whole_surface.h"

#include <gtest/gtest.h>

#include <functional>

#include "../nurbs/face_fixtures.h"
#include "nurbs/closest/closest.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/stitch.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/transform.h"
#include "shapes/faces.h"
#include "shapes/rebuild/trim_convert.h"
#include "shapes/regions/face_outline.h"

namespace {

using qxLinear::Point;
using Corners = std::vector<std::array<double, 2>>;

Surface hill() {
    return makeSheet(12, 100, [](double x, double y) { return 8 * std::sin(0.05 * x) * std::cos(0.06 * y); });
}

/// Within the tolerance of the faces and their outline, and the other way round; never turned over.
void expectWhole(const zq_face* faces, const WholeSurface& whole, double tolerance) {
    // A failed ASSERT leaves only this helper, so the calling test goes on with its next case.
    ASSERT_EQ(whole.status, WholeStatus::Done);
    ASSERT_TRUE(whole.surface);
    EXPECT_LE(whole.deviation, tolerance);
    // The shell is built from a copy of the list, so the caller's faces are not handed over to it.
    const Shell shell(zq_sh_face(TR_face_list_copy(const_cast<zq_face*>(faces))));
    constexpr int kSteps = 33;
    // Both ends are included, which makes 34 samples each way and takes in the four sides and
    // corners.
    for (int j = 0; j <= kSteps; ++j)
        for (int i = 0; i <= kSteps; ++i) {
            double point[3], normal[3], uv[2], its[3], away;
            zq_eval2_0normal(double(i) / kSteps, double(j) / kSteps, whole.surface.get(), point, normal);
            const zq_face* face = zq_cls_pt_sh(shell.get(), point, uv, &away);
            ASSERT_TRUE(face);
            EXPECT_LE(away, 1.2 * tolerance) << i << ", " << j;
            zq_eval2_normal(uv[0], uv[1], face, ZQ_AFTER, its);
            // For unit normals 0.99 allows about 8 degrees between them. A surface that was turned
            // over would give about -1.
            EXPECT_GT(dot(qxLinear::Vector(normal), qxLinear::Vector(its)), 0.99) << i << ", " << j;
        }
    // The samples above show only that the surface stays near the faces. A surface that covered
    // just part of them would pass, so points along the faces' outline are also measured against
    // the outline of the new surface.
    const FaceOutline outline(faces);
    const Face all(zq_face_srf(whole.surface.get()));
    const FaceOutline own(all.get());
    // The last point lies at 199/200 of the length, since the full length of a closed outline
    // leads back to its start.
    for (int i = 0; i < 200; ++i) {
        const Point there = outline.pointAt(outline.length() * i / 200);
        EXPECT_LE(distance(there, own.pointAt(own.nearest(there))), 1.2 * tolerance) << i;
    }
}

TEST(WholeSurfaces, FacesWithFourCornersLoseTheirTrims) {
    const Surface sheet = hill(), torus = makeTorus(60, 25), plane = makePlane();
    // The cases only borrow the surfaces, whose owners above outlive the loop. Sides are straight
    // and in one piece unless a case says otherwise. The corners on the torus lie on both sides of
    // zero in each parameter.
    const struct {
        const char* name;
        const zq_surface* surface;
        Corners corners;
        double bend = 0;
        bool inPieces = false;
    } cases[] = {
        {"a square on a plane", plane.get(), {{0.5, 0.5}, {1.5, 0.5}, {1.5, 1.5}, {0.5, 1.5}}},
        {"turned", sheet.get(), {{4.5, 1.5}, {7.5, 4.5}, {4.5, 7.5}, {1.5, 4.5}}},
        {"kite, sides in pieces", sheet.get(), {{4.5, 1}, {7, 5.5}, {4.5, 8}, {2, 5.5}}, 0, true},
        {"sharp corners", sheet.get(), {{1, 1}, {8, 3}, {8, 8}, {2, 4}}},
        {"hollow sides", sheet.get(), {{1, 1}, {8, 1}, {8, 8}, {1, 8}}, 0.2},
        {"over both seams", torus.get(), {{-0.8, -0.7}, {0.5, -0.4}, {0.6, 0.9}, {-0.7, 0.6}}},
    };
    for (const auto& [name, surface, corners, bend, inPieces] : cases) {
        SCOPED_TRACE(name);
        const Face face = makeRegion(surface, corners, bend, inPieces);
        expectWhole(face.get(), MS_whole_surface(face.get(), {}), 1e-3);
    }
}

TEST(WholeSurfaces, PatchesBecomeOneAndHolesClose) {
    const Surface sheet = hill();
    for (const bool hasGap : {false, true}) {
        std::vector<zq_face*> faces;
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j) {
                // Leaves out the middle of the nine patches, so that eight surround a hole.
                if (hasGap && i == 1 && j == 1) continue;
                const Surface patch(zq_srf_copy(sheet.get()));
                // Each patch keeps a span of 3 by 3 of its own copy of the sheet; for i = 2 that
                // is 6 to 9.
                nurbs::partIn(*patch, false, 3 * i, 3 * i + 3), nurbs::partIn(*patch, true, 3 * j, 3 * j + 3);
                // Patches that share a side differ by one in i + j, so each shared side joins two
                // that face opposite ways.
                if ((i + j) % 2) zq_srf_trns(patch.get());  // shows its other side
                faces.push_back(zq_face_srf(patch.get()));
            }
        const auto shells = nurbs::stitched(faces, 1e-4);
        ASSERT_EQ(shells.size(), 1u);
        const WholeSurface whole = MS_whole_surface(shells[0]->first, {.tolerance = 0.01});
        if (!hasGap) {
            expectWhole(shells[0]->first, whole, 0.01);
            continue;
        }
        // Over the hole there is no face to measure against, so the full comparison is replaced by
        // a look at the middle of the surface.
        ASSERT_TRUE(whole.surface) << int(whole.status) << ' ' << whole.deviation;
        double point[3], uv[2];
        zq_eval_srf_0(0.5, 0.5, whole.surface.get(), point);
        // The middle must lie less than 1 from the sheet the patches were cut from. A failed
        // search counts as 1 and so fails as well.
        EXPECT_LT(
            std::abs(zq_cls_pt_srf(sheet.get(), point, uv) ? zq_pt_to_srf_error(sheet.get(), point, uv) : 1),
            1);
    }
}

TEST(WholeSurfaces, CornersDecideHowItRuns) {
    const Surface plane = makePlane();
    // The plane maps parameters to five times their value: 0.2 becomes 1 and 1.8 becomes 9, which
    // gives the points listed below.
    const Face face = makeRegion(plane.get(), {{0.2, 0.2}, {1.8, 0.2}, {1.8, 1}, {0.2, 1}});
    const Point corners[] = {{9, 1, 0}, {9, 5, 0}, {1, 5, 0}, {1, 1, 0}};  // counter-clockwise
    for (const bool isTurned : {false, true}) {
        std::vector<Point> wanted(std::begin(corners), std::end(corners));
        // Swapping the second and fourth corners keeps the start at (9, 1) but runs round the face
        // clockwise.
        if (isTurned) std::swap(wanted[1], wanted[3]);
        const WholeSurface whole = MS_whole_surface(face.get(), {.corners = wanted});
        ASSERT_TRUE(whole.surface);
        // The wanted corners belong to these parameters in turn, so the second one lies at the end
        // of u with v still 0.
        constexpr double kParameters[][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
        for (int i = 0; i < 4; ++i) {
            EXPECT_LT(distance(at(whole.surface.get(), kParameters[i][0], kParameters[i][1]), wanted[i]),
                      1e-9);
            EXPECT_LT(distance(whole.corners[i], wanted[i]), 1e-9);
        }
    }
}

TEST(WholeSurfaces, EdgesTellWhereTheyCameToLie) {
    const Surface plane = makePlane();
    TtrimConvert convert;
    // The converter answers 0 for success, 1 when it has been given no face, and 2 for a face
    // without four corners, such as a disc or the five-cornered region below.
    EXPECT_EQ(convert.convert(), 1);
    EXPECT_EQ(convert.setFace(makeFace(plane.get(), {makeCircle(1, 1, 0.5)}).get()), 2);
    EXPECT_EQ(convert.setFace(makeRegion(plane.get(), {{0, 0}, {1, -0.3}, {2, 0}, {2, 2}, {0, 2}}).get()), 2);
    const Corners corners = {{0.3, 0.3}, {1.7, 0.3}, {1.7, 1.7}, {0.3, 1.7}};
    for (const bool hasQuarterTurn : {false, true})
        for (const bool inPieces : {false, true}) {
            const Face face = makeRegion(plane.get(), corners, 0.1, inPieces);
            // Begin in the middle of a side.
            if (inPieces) face->outer->first = face->outer->first->next;
            ASSERT_EQ(convert.setFace(face.get()), 0);
            convert.setQuarterTurn(hasQuarterTurn);
            ASSERT_EQ(convert.convert(), 0);
            const ZqOwned<zq_surface> surface = convert.takeResult();
            // There is one label for each edge of the face: with the sides in pieces, two edges
            // share each side.
            ASSERT_EQ(convert.labels().size(), inPieces ? 8 : 4);
            for (const auto& [edge, side] : convert.labels()) {
                const nurbs::TrimCurve curve(edge);
                double uv[2], point[3], found[2];
                // The middle of an edge is taken because its end may be a corner, which lies on
                // two sides at once.
                curve.at((curve.start() + curve.end()) / 2, uv, point);
                ASSERT_TRUE(zq_cls_pt_srf(surface.get(), point, found));
                // Distances from the four sides in the order of their labels: v = 0, u = 1, v = 1,
                // u = 0.
                const double off[] = {found[1], 1 - found[0], 1 - found[1], found[0]};
                // A quarter turn moves each label three places on: side 0 is then found at u = 0
                // and side 1 at v = 0.
                EXPECT_LT(off[(side + (hasQuarterTurn ? 3 : 0)) % 4], 1e-3) << side;
            }
        }
}

TEST(WholeSurfaces, WhatHasNoFourCornersIsRefused) {
    const Surface plane = makePlane(), sphere = makeSphere(5);
    // At this corner the outline turns by only about 3.4 degrees, twice the arctangent of 0.03. It
    // is still counted as a corner, but refused as too flat.
    const double nearlyFlat = 0.03;
    EXPECT_EQ(MS_whole_surface(makeRegion(plane.get(), {{0, 0}, {2, 0}, {1, 2}}).get(), {}).status,
              WholeStatus::NoCorners);
    EXPECT_EQ(MS_whole_surface(makeRegion(plane.get(), {{0, 0}, {1, -nearlyFlat}, {2, 0}, {1, 2}}).get(), {})
                  .status,
              WholeStatus::FlatCorner);
    EXPECT_EQ(MS_whole_surface(makeRegion(plane.get(), {{0, 0}, {1, 0.5}, {2, 0}, {1, 2}}).get(), {}).status,
              WholeStatus::FlatCorner)
        << "a corner that points inwards";
    EXPECT_EQ(MS_whole_surface(makeFace(plane.get(), {makeCircle(1, 1, 0.5)}).get(), {}).status,
              WholeStatus::NoCorners);
    // An untrimmed sphere is refused for want of an outline, and a null pointer gets the same
    // answer.
    EXPECT_EQ(MS_whole_surface(Face(zq_face_srf(sphere.get())).get(), {}).status, WholeStatus::NoOutline);
    EXPECT_EQ(MS_whole_surface(nullptr, {}).status, WholeStatus::NoOutline);
}

}  // namespace
