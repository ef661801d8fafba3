// Surfaces that are cut: by the curves on them, along lines of their parameters, and down to what they need.
#include <cmath>
#include <functional>
#include <memory>
#include <numbers>
#include <numeric>
#include <vector>

#include "../surfaces.h"
#include "geometry/meshes/shown.h"
#include "nurbs/build.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

using Ext = VoSurfaceExt;
using std::numbers::pi;
using Shape = std::unique_ptr<VoSurface>;

class SurfaceCuts : public surface_tests::Surfaces {
 protected:
    SurfaceCuts() { VoUniverse::initialize(); }

    /// 4 by 3, with its places as parameters.
    static Shape plate() {
        // Two opposite corners span the plate in the plane z = 0.
        const double normal[] = {0, 0, 1}, low[] = {0, 0, 0}, high[] = {4, 3, 0};
        Shape made(Ext::createPlane(low, normal, low, high));
        show(made);
        // After this u is x and v is y, so the tests can write places on the plate as parameters
        // and work out areas by hand.
        EXPECT_EQ(Ext::reparameterizeUKnotVector(made.get(), 0, 4), kSuccess);
        EXPECT_EQ(Ext::reparameterizeVKnotVector(made.get(), 0, 3), kSuccess);
        return made;
    }
    // The wrapper of the node ends here, but the node stays in the scene, where areasInScene()
    // finds it.
    static void show(const Shape& surface) {
        VoSurfaceNode node;
        EXPECT_EQ(node.create(surface.get()), kSuccess);
    }
    // Draws straight lines from corner to corner. The curve stays on the surface when the returned
    // wrapper is dropped, so tests that don't need it ignore the result.
    static std::unique_ptr<VoCurveOnSurface> draw(const Shape& surface,
                                                  std::vector<std::array<double, 2>> corners) {
        std::vector<std::array<double, 4>> points;
        std::vector<double> knots;
        // The corners get the knots 0, 1, 2 and so on. A curve of degree 1 has as many of them as
        // points, hence one count for both. The points are u and v, with a weight of 1.
        for (const auto& [u, v] : corners) knots.push_back(knots.size()), points.push_back({u, v, 0, 1});
        auto curve = std::make_unique<VoCurveOnSurface>();
        const int count = static_cast<int>(knots.size());
        EXPECT_EQ(curve->create(1, kOpen, count, knots.data(), count,
                                reinterpret_cast<double(*)[4]>(points.data())),
                  kSuccess);
        EXPECT_EQ(surface->addCurveOnSurface(curve.get()), kSuccess);
        return curve;
    }
    static double area(const VoSurface& surface) {
        double area = 0;
        EXPECT_EQ(surface.area(area, true, 1e-6), kSuccess);
        return area;
    }
    static std::vector<double> areasInScene() {
        std::vector<double> areas;
        for (std::unique_ptr<VoDagNode> node(VoUniverse::firstDagNode()); node; node.reset(node->nextNode()))
            if (VoSurfaceNode* shown = node->asSurfaceNodePtr())
                areas.push_back(area(*Shape(shown->surface())));
        // Sorted, so that the tests don't depend on the order of the nodes.
        std::ranges::sort(areas);
        return areas;
    }
    static void expectAreas(const std::vector<double>& found, const std::vector<double>& expected) {
        // Stops here when the numbers differ, as the loop would otherwise read past the end of the
        // shorter list.
        ASSERT_EQ(found.size(), expected.size());
        for (size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], expected[i], 1e-5) << i;
    }
};

TEST_F(SurfaceCuts, PointsSayWhichRegionsStay) {
    const Shape surface = plate();
    // Taken in pairs: the first two points lie in opposite regions of the plate, and the third,
    // with u = 5, beside it.
    const double u[] = {0.5, 3.5, 5}, v[] = {0.5, 2.5, 0.5};
    EXPECT_EQ(surface->trim(1, u, v), kFailure) << "there are no curves on it";
    // The lines go beyond the plate at both ends and cut it at u = 1 and v = 1 into four regions.
    draw(surface, {{1, -1}, {1, 4}});
    const auto across = draw(surface, {{-1, 1}, {5, 1}});
    EXPECT_EQ(surface->trim(0, u, v), kInvalidArgument);
    EXPECT_EQ(surface->trim(1, u + 2, v), kInvalidArgument) << "beside the surface";

    edit([&] { EXPECT_EQ(surface->trim(2, u, v), kSuccess); });
    // The corner from 0 to 1 both ways stays, and the region from 1 to 4 by 1 to 3 opposite it: 1
    // + 6 = 7.
    EXPECT_NEAR(area(*surface), 1 + 3 * 2, 1e-5);
    EXPECT_TRUE(surface->isPointActive(0.5, 0.5));
    EXPECT_FALSE(surface->isPointActive(0.5, 2));
    EXPECT_TRUE(across->inTrim());
    const std::unique_ptr<VoTrimRegion> region(surface->firstTrimRegion());
    // Undoing the trim ends the wrappers of its regions, while the curve itself lives on and is
    // merely no longer part of a trim.
    undo();
    EXPECT_FALSE(surface->trimmed());
    EXPECT_FALSE(VoIsValid(region.get()));
    EXPECT_FALSE(across->inTrim());
    redo();
    EXPECT_NEAR(area(*surface), 7, 1e-5);

    // A further stage goes on with what is left.
    draw(surface, {{3, 0}, {3, 3}});
    // The false turns the choice round: the region at the point goes. That point is (3.5, 2.5), in
    // the piece from 3 to 4 by 1 to 3, so an area of 2 is lost.
    EXPECT_EQ(surface->trim(1, u + 1, v + 1, false), kSuccess);
    EXPECT_NEAR(area(*surface), 7 - 2, 1e-5);
    // The point (0.5, 0.5) keeps the small corner, and the larger piece goes. Asking for the same
    // again fails, as the corner is all there is.
    EXPECT_EQ(surface->trim(1, u, v), kSuccess) << "of two pieces one stays, though no curve cuts them";
    EXPECT_NEAR(area(*surface), 1, 1e-5);
    EXPECT_EQ(surface->trim(1, u, v), kFailure) << "nothing would go";
}

TEST_F(SurfaceCuts, RegionsBecomeSurfaces) {
    const Shape surface = plate();
    EXPECT_EQ(Ext::extractRegions(surface.get()), kFailure) << "it isn't trimmed";
    draw(surface, {{1, 0}, {1, 3}});
    const double u = 3, v = 1;
    ASSERT_EQ(surface->trim(1, &u, &v), kSuccess);
    // There is one region, so there is still one surface after this, of 3 * 3 = 9.
    ASSERT_EQ(Ext::extractRegions(surface.get()), kSuccess);
    expectAreas(areasInScene(), {9});
    draw(surface, {{2, 0}, {2, 3}});
    // The line at u = 2 has not been used for a trim, yet it divides what is left into pieces of 1
    // * 3 and 2 * 3.
    edit([&] { ASSERT_EQ(Ext::extractRegions(surface.get()), kSuccess); });
    expectAreas(areasInScene(), {3, 6});
    undo();
    expectAreas(areasInScene(), {9});
}

TEST_F(SurfaceCuts, NothingHappensToSoundSurfaces) {
    const Shape surface = plate();
    // The plate needs none of these repairs. They report success, and an edit that changed nothing
    // must leave no step to undo.
    edit([&] {
        for (const auto repair :
             {&Ext::verifySurface, &Ext::verifyEndKnots, &Ext::verifyPeriodic, &Ext::fixDecreasingKnots})
            EXPECT_EQ(repair(surface.get()), kSuccess);
    });
    EXPECT_FALSE(VoUndo::canUndo());
}

/// Edits of a trimmed surface with a curve on it leave all of it in its place.
TEST_F(SurfaceCuts, RepairsKeepWhatTheSurfaceShows) {
    struct Edit {
        const char* name;
        // Gives calls with different parameters one form. For the one that returns a surface,
        // success means that there is one.
        std::function<VoStatusCode(VoSurface*)> run;
        // Such an edit is not undone below, and it may end the wrapper of a control vertex.
        bool isForGood = false;
    };
    const Edit edits[] = {
        {"Bezier patches", [](VoSurface* s) { return Ext::bSplineToBezierPatches(s); }},
        {"Bezier spans",
         [](VoSurface* s) { return Shape(Ext::bSplineToBezierSpans(s)) ? kSuccess : kFailure; }},
        {"degree", [](VoSurface* s) { return Ext::raiseDegree(s, 2, 5); }},
        {"end knots", [](VoSurface* s) { return Ext::verifyEndKnots(s); }},
        {"even spans",
         [](VoSurface* s) { return Ext::uniformParameterizationRebuild(s, 3, 4, 3, 3, 3, true); }},
        {"even spans in place",
         [](VoSurface* s) { return Ext::convertToUniformNonRational(s, 3, 3, 2, 2, 3); }},
        {"from 0 to 1", [](VoSurface* s) { return Ext::normalizeParameters(s); }},
        {"the other way in u", [](VoSurface* s) { return Ext::reverseDirectionU(s); }},
        {"the other way in v", [](VoSurface* s) { return Ext::reverseDirectionV(s); }},
        {"down to the trims", [](VoSurface* s) { return Ext::shrinkSrfFaces(s, true); }},
        {"nearly down to the trims", [](VoSurface* s) { return Ext::shrinkToBoundary(s); }},
        {"by length", [](VoSurface* s) { return Ext::reparameterizeArcLength(s, 1e-6); }, true},
        {"by chords", [](VoSurface* s) { return Ext::reparameterizeChordLength(s); }, true},
        {"knots on edges", [](VoSurface* s) { return Ext::addKnotsToEdgesAtSurfaceIsoParms(s); }, true},
        {"edges without weights", [](VoSurface* s) { return Ext::convertEdgesToNonRational(s); }, true},
    };
    for (const Edit& each : edits) {
        SCOPED_TRACE(each.name);
        // Each edit gets a plate of its own, so that none of them works on what another left.
        const Shape surface = plate();
        ASSERT_EQ(surface->insert(1.5, VoSurface::kU), kSuccess);
        // The line slants from u = 1 to u = 2, and the trim keeps the side with u = 3. It cuts off
        // (1 + 2) / 2 * 3 = 4.5 of the plate's 12, which leaves the 7.5 expected below.
        draw(surface, {{1, 0}, {2, 3}});
        const auto other = draw(surface, {{2.5, 1}, {3, 1}, {3.5, 2}});
        const double u = 3, v = 1;
        ASSERT_EQ(surface->trim(1, &u, &v), kSuccess);
        const std::unique_ptr<VoSurfaceCV> corner(surface->getCV(1, 1));
        // Looks at the trim through the area, at the curve through its first point, and at the
        // lines that are drawn.
        const auto expectSame = [&] {
            EXPECT_NEAR(area(*surface), 7.5, 1e-4);
            // The point is read from the curve each time, since an edit may change the parameters.
            // Wherever they went, evaluating the surface there must give the place (2.5, 1), so
            // the curve has to be changed along with its surface.
            const double* cv = VoFriend::splineOf(other.get())->cv(0);
            double at[3];
            EXPECT_EQ(surface->eval(cv[0], cv[1], true, at, nullptr, nullptr, nullptr), kSuccess);
            EXPECT_NEAR(at[0], 2.5, 1e-6);
            EXPECT_NEAR(at[1], 1, 1e-6);
            auto* const record = VoFriend::recordOf<Spline_surface>(surface.get());
            // Takes the lines as they are kept, drops the cache and has them made again. They
            // differ if an edit changed the shape without dropping the cache.
            const auto lines = MO_shown_lines(record);
            record->drawCache.reset();
            EXPECT_EQ(lines->points, MO_shown_lines(record)->points) << "lines of a former shape";
        };
        expectSame();
        edit([&] { EXPECT_EQ(each.run(surface.get()), kSuccess); });
        expectSame();
        // Some edits may find nothing to do and leave no step, so there is not always something to
        // undo.
        if (!each.isForGood && VoUndo::canUndo()) undo();
        expectSame();
        EXPECT_TRUE(VoIsValid(corner.get()) || each.isForGood);
        surface->deleteObject();

        // The same without a node
        const Shape model = plate(), free(model->untrimmedToTrimmedSurface());
        EXPECT_EQ(each.run(free.get()), kSuccess);
        EXPECT_NEAR(area(*free), 12, 1e-4);
        free->deleteObject();
    }
}

TEST_F(SurfaceCuts, ClosedSurfacesAreCutOpen) {
    const double bottom[] = {0, 0, 0}, top[] = {0, 0, 5}, axis[] = {0, 0, 1};
    // The tube has a radius of 2 and a height of 5, so its side measures 2 * pi * 2 * 5, and half
    // of it pi * 2 * 5.
    const double half = pi * 2 * 5;
    const Shape tube(Ext::createCylinder(bottom, top, 2));
    EXPECT_EQ(Ext::splitClosedBasis(tube.get(), 1e-3), kFailure) << "it has no node";
    show(tube);
    // A tube has no poles, so there is nothing to split there.
    EXPECT_EQ(Ext::splitDoublePoles(tube.get()), kFailure);
    // The surface itself keeps one half, and the other half appears in the scene with a node of
    // its own. Neither is closed any more, so splitting again fails.
    ASSERT_EQ(Ext::splitClosedBasis(tube.get(), 1e-3), kSuccess);
    EXPECT_NEAR(area(*tube), half, 1e-4);
    expectAreas(areasInScene(), {half, half});
    EXPECT_EQ(Ext::splitClosedBasis(tube.get(), 1e-3), kFailure);
    // Clears the scene, because areasInScene() counts everything in it and would add these halves
    // to the next shape.
    VoUniverse::deleteAll();

    // A prism with rounded corners, periodic in u
    const double knots[] = {0, 1, 2, 3, 4}, heights[] = {0, 1};
    std::vector<std::array<double, 4>> points;
    for (const auto& [x, y] : {std::pair(1.0, 0.0), {0.0, 1.0}, {-1.0, 0.0}, {0.0, -1.0}})
        for (const double z : heights) points.push_back({x, y, z, 1});
    const Shape prism(new VoSurface);
    // The four spans in u have four rows, given once as in any period, with a vertex at each of
    // the two heights: 8 points in all.
    ASSERT_EQ(prism->create(3, 1, kPeriodic, kOpen, 5, 2, knots, heights, 4, 2,
                            reinterpret_cast<double(*)[4]>(points.data())),
              kSuccess);
    show(prism);
    // Measured before the cut, as this area has no simple formula. The two halves are compared
    // with it.
    const double around = area(*prism);
    ASSERT_EQ(Ext::splitClosedBasis(prism.get(), 1e-3), kSuccess);
    expectAreas(areasInScene(), {around / 2, around / 2});
    VoUniverse::deleteAll();

    const Shape globe(Ext::createSphere(bottom, 1));
    show(globe);
    edit([&] { ASSERT_EQ(Ext::splitDoublePoles(globe.get()), kSuccess); });
    expectAreas(areasInScene(), {2 * pi, 2 * pi});
    undo();
    EXPECT_NEAR(area(*globe), 4 * pi, 1e-4) << "it is the node's surface again";
    // Surface and node have to find each other again in this direction too, so the wrapper must
    // show the half once more.
    redo();
    EXPECT_NEAR(area(*globe), 2 * pi, 1e-4);
    VoUniverse::deleteAll();

    const Shape torus(Ext::createTorus(bottom, axis, 3, 1));
    show(torus);
    ASSERT_EQ(Ext::splitClosedBasis(torus.get(), 1e-3), kSuccess);
    const std::vector<double> quarters = areasInScene();
    // A torus is closed both ways and comes apart into four. They need not be equal, as the
    // outside is larger than the inside, so their sum is compared with 4 * pi * pi * 3 * 1.
    ASSERT_EQ(quarters.size(), 4u);
    EXPECT_NEAR(std::accumulate(quarters.begin(), quarters.end(), 0.0), 4 * pi * pi * 3, 1e-4);
}

TEST_F(SurfaceCuts, SurfacesAreDividedAndUntrimmed) {
    const Shape surface = plate();
    EXPECT_EQ(Ext::divide(surface.get(), 3, 1), nullptr);
    EXPECT_EQ(Ext::divide(surface.get(), 1, 9), nullptr);
    // Cuts at u = 1. The surface keeps 1 * 3 = 3, and the part from 1 to 4 with its 9 is returned
    // for the caller to own.
    const Shape behind(Ext::divide(surface.get(), 1, 1));
    ASSERT_TRUE(behind);
    EXPECT_NEAR(area(*surface), 3, 1e-9);
    EXPECT_NEAR(area(*behind), 9, 1e-9);
    behind->deleteObject();

    const Shape drawn = plate();
    // The first curve lies in the part that stays, below u = 1, the second in the part that is cut
    // off.
    const auto before = draw(drawn, {{0.5, 1}, {0.8, 2}}), beside = draw(drawn, {{2, 1}, {3, 2}});
    // The part behind is deleted in the same edit, so the undo has to bring back the curve that
    // went with it.
    edit([&] { Shape(Ext::divide(drawn.get(), 1, 1))->deleteObject(); });
    EXPECT_TRUE(VoIsValid(before.get()));
    EXPECT_FALSE(VoIsValid(beside.get()));
    undo();
    EXPECT_TRUE(std::unique_ptr<VoCurveOnSurface>(before->nextCurveOnSurface()));

    const Shape whole = plate();
    const auto inside = draw(whole, {{1, 1}, {3, 1}, {3, 2}, {1, 2}, {1, 1}});
    // One corner is at 1.1 instead of 1, so this loop doesn't follow the lines of the parameters
    // and can't be replaced by a smaller surface.
    const auto slanted = draw(whole, {{1, 1}, {3, 1.1}, {3, 2}, {1, 2}, {1, 1}});
    EXPECT_EQ(Ext::doNotNeedToTrimSurface(whole.get(), slanted.get()), kFailure);
    const double u = 2, v = 1.5;
    // Taken off before the trim, so that the other loop alone does the cutting.
    whole->removeCurveOnSurface(slanted.get());
    slanted->deleteObject();
    EXPECT_EQ(Ext::shrinkSurface(whole.get(), 2), kInvalidArgument);
    EXPECT_EQ(Ext::shrinkSurface(whole.get(), 1), kFailure) << "there is no trim";
    ASSERT_EQ(whole->trim(1, &u, &v), kSuccess);
    EXPECT_FALSE(Ext::doNotNeedToTrimSurface(Ext::getFacePtr(whole.get()), 1e-3));
    // With 0 the surface shrinks to the bounds of its trim and stays trimmed. With 1, below, the
    // trim goes as well, since it has come to run along the edges. What is left measures 2 * 1.
    ASSERT_EQ(Ext::shrinkSurface(whole.get(), 0), kSuccess);
    EXPECT_TRUE(Ext::doNotNeedToTrimSurface(Ext::getFacePtr(whole.get()), 1e-3));
    EXPECT_TRUE(whole->trimmed());
    ASSERT_EQ(Ext::shrinkSurface(whole.get(), 1), kSuccess);
    EXPECT_FALSE(whole->trimmed());
    EXPECT_NEAR(area(*whole), 2, 1e-9);
    EXPECT_EQ(Ext::doNotNeedToTrimSurface(whole.get(), inside.get()), kSuccess) << "it is the surface";
}

TEST_F(SurfaceCuts, MicroRowsGo) {
    // Places along u, of which two lie next to each other
    const double xs[] = {0, 1, 1.0001, 4}, knots[] = {0, 1, 2, 5}, ends[] = {0, 3};
    std::vector<std::array<double, 4>> points;
    for (const double x : xs)
        for (const double y : ends) points.push_back({x, y, 0, 1});
    const Shape surface(new VoSurface);
    ASSERT_EQ(surface->create(1, 1, kOpen, kOpen, 4, 2, knots, ends, 4, 2,
                              reinterpret_cast<double(*)[4]>(points.data()), nullptr, nullptr),
              kSuccess);
    show(surface);
    draw(surface, {{0.5, 0}, {0.5, 3}});
    draw(surface, {{3.5, 0}, {3.5, 3}});
    // The point lies in the narrow span, between the two lines, so the trimmed region reaches
    // across the row that is to go.
    const double u = 1.5, v = 1;
    ASSERT_EQ(surface->trim(1, &u, &v), kSuccess);
    const double before = area(*surface);
    // The row is wider than 1e-5 and narrower than 1e-3, so it goes with the second tolerance. It
    // is its width in space that counts, not the length in u.
    EXPECT_EQ(Ext::removeMicroPatches(surface.get(), 1e-5), kFailure);
    ASSERT_EQ(Ext::removeMicroPatches(surface.get(), 1e-3), kSuccess);
    // Three spans become two, and the trim must still enclose nearly the same area.
    EXPECT_EQ(surface->uNumberOfSpans(), 2);
    EXPECT_NEAR(area(*surface), before, 1e-3);
}

}  // namespace
