// Which control vertex is which after an edit: wrappers, members of sets, a program's data and undo live from the same answer.
#include <cmath>
#include <memory>
#include <vector>

#include "../curve_fixture.h"
#include "../surfaces.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoSet.h"
#include "vorel/VoSetMember.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoTrimRegionExt.h"

namespace {

constexpr char kNotes[] = "0123456789";

struct CurveEdit {
    const char* name;
    VoStatusCode (*make)(VoCurve& curve);
    std::vector<int> becomes;  ///< of each vertex the number it gets, -1 when it goes
};

class VerticesOfCurves : public Curves, public testing::WithParamInterface<CurveEdit> {
 protected:
    using CV = std::unique_ptr<VoCurveCV>;

    static std::vector<CV> verticesOf(const VoCurve& curve) {
        std::vector<CV> vertices;
        for (int i = 0; i < curve.numberOfCVs(); ++i) vertices.emplace_back(curve.getCV(i));
        return vertices;
    }
    /// The note that a program hung on a vertex; 0 without one.
    static char noteOf(const VoCurveCV& vertex) {
        long size = 0;
        const char* note = nullptr;
        return vertex.blindData(7, size, note) == kSuccess ? *note : '\0';
    }
    /// What the program knows of the vertices: their notes, in their order, of those that are in the set.
    static std::string known(const VoCurve& curve, const VoSet& set) {
        std::string notes;
        for (const CV& vertex : verticesOf(curve)) {
            const char note = noteOf(*vertex);
            EXPECT_EQ(std::unique_ptr<VoSetMember>(vertex->isSetMember(&set)) != nullptr, note != 0);
            notes += note ? note : '.';
        }
        return notes;
    }
};

TEST_P(VerticesOfCurves, StayThemselves) {
    VoCurve curve;
    makeCubic(curve, 3);
    VoCurveNode node;
    show(curve, node);
    VoSet set;
    set.create();
    const std::vector<CV> held = verticesOf(curve);
    for (size_t i = 0; i < held.size(); ++i) {
        held[i]->setBlindData(7, 1, kNotes + i);
        ASSERT_EQ(held[i]->addToSet(&set), kSuccess);
    }
    const std::string before = known(curve, set);

    {
        const Step step;
        ASSERT_EQ(GetParam().make(curve), kSuccess);
    }
    std::string after(curve.numberOfCVs(), '.');
    for (size_t i = 0; i < held.size(); ++i) {
        const int number = GetParam().becomes[i];
        EXPECT_EQ(held[i]->index(), number) << "vertex " << i;
        EXPECT_EQ(VoIsValid(held[i].get()), number >= 0);
        if (number >= 0) after[number] = kNotes[i];
    }
    EXPECT_EQ(known(curve, set), after);

    manager()->undo();
    EXPECT_EQ(known(curve, set), before);
    manager()->redo();
    EXPECT_EQ(known(curve, set), after);
    manager()->undo();
    manager()->clear();
    EXPECT_EQ(known(curve, set), before);
}

const CurveEdit kCurveEdits[] = {
    {"insert", [](VoCurve& c) { return c.insert(1.5); }, {0, 1, 2, 4, 5, 6}},
    {"incrementDegree", [](VoCurve& c) { return c.incrementDegree(); }, {0, 1, 3, 5, 7, 8}},
    {"trimCurve", [](VoCurve& c) { return c.trimCurve(0, 2); }, {0, 1, 2, 4, -1, -1}},
    {"adjustEndSpan", [](VoCurve& c) { return c.adjustEndSpan(0.5); }, {0, 1, 2, 3, 4, 5}},
    {"extendCurve",
     [](VoCurve& c) {
         double end[4];
         return c.extendCurve(1, end);
     },
     {0, 1, 2, 3, 4, 5}},
    {"reverseCurve", [](VoCurve& c) { return c.reverseCurve(); }, {5, 4, 3, 2, 1, 0}},
    {"append",
     [](VoCurve& c) {
         const double end[] = {9, 9, 9, 1};
         return c.append(end, kCV);
     },
     {0, 1, 2, 3, 4, 5}},
    {"setKnotVector",
     [](VoCurve& c) {
         const double knots[] = {10, 20, 21, 30};
         return c.setKnotVector(knots);
     },
     {0, 1, 2, 3, 4, 5}},
};
INSTANTIATE_TEST_SUITE_P(Edits, VerticesOfCurves, testing::ValuesIn(kCurveEdits),
                         [](const auto& info) { return info.param.name; });

/// A vertex that comes and goes with a step can meanwhile be gone for good, and its place be given to another.
TEST_F(Curves, HaveANodeForEachVertexThoughStepsRememberThoseThatAreGone) {
    VoCurve curve;
    makeCubic(curve, 3);
    VoCurveNode node;
    show(curve, node);
    const std::unique_ptr<VoCurveCV> first(curve.getCV(0));
    const double end[] = {9, 9, 9, 1};
    {
        const Step step;
        ASSERT_EQ(curve.append(end, kCV), kSuccess);
    }
    ASSERT_EQ(curve.trimCurve(0, 1), kSuccess);
    {
        const Step step;
        for (int i = 0; i < 3; ++i) ASSERT_EQ(curve.incrementDegree(), kSuccess);
    }
    manager()->undo();
    manager()->undo();
    manager()->clear();
    for (int i = 0; i < curve.numberOfCVs(); ++i)
        EXPECT_EQ(std::unique_ptr<VoCurveCV>(curve.getCV(i))->index(), i);
}

// ---- Surfaces

using surface_tests::Arrays;

struct SurfaceEdit {
    const char* name;
    VoStatusCode (*make)(VoSurface& surface, const VoTrimRegion* region);
};

class VerticesOfSurfaces : public surface_tests::Surfaces, public testing::WithParamInterface<SurfaceEdit> {};

/// Whatever an edit does, a held vertex is one of the surface's, or none at all.
TEST_P(VerticesOfSurfaces, AreOfTheSurfaceOrGone) {
    Arrays arrays{{3, 3}, {kOpen, kOpen}, {{0, 1, 2}, {0, 1, 2, 3}}, {5, 6}, {}, true};
    arrays.setPoints();
    VoSurface surface;
    ASSERT_EQ(arrays.create(surface), kSuccess);
    VoSurfaceNode node;
    node.create(&surface);
    const bool trims = std::string_view(GetParam().name).starts_with("region");
    if (trims) {
        const double corners[][4] = {
            {0.2, 0.2, 0, 1}, {1.4, 0.2, 0, 1}, {1.4, 2, 0, 1}, {0.2, 2, 0, 1}, {0.2, 0.2, 0, 1}};
        const double knots[] = {0, 1, 2, 3, 4};
        VoCurveOnSurface outline;
        ASSERT_EQ(outline.create(1, kOpen, 5, knots, 5, corners), kSuccess);
        const VoCurveOnSurface* outlines[] = {&outline};
        ASSERT_EQ(VoSurfaceExt::trim3D(&surface, 1, outlines, 1e-3), kSuccess);
        outline.deleteObject();
    }
    const std::unique_ptr<VoTrimRegion> region(surface.firstTrimRegion());
    ASSERT_EQ(region != nullptr, trims);

    std::vector<std::unique_ptr<VoSurfaceCV>> held;
    for (int i = 0; i < 5; ++i)
        for (int j = 0; j < 6; ++j) held.emplace_back(surface.getCV(i, j));
    edit([&] { ASSERT_EQ(GetParam().make(surface, region.get()), kSuccess); });

    int alive = 0;
    for (const auto& vertex : held) {
        if (vertex->uIndex() < 0) {
            EXPECT_FALSE(VoIsValid(vertex.get()));
            EXPECT_EQ(vertex->setUnaffectedPosition(1, 2, 3, 1), kInvalidWrapper);
            continue;
        }
        ++alive;
        const std::unique_ptr<VoSurfaceCV> there(surface.getCV(vertex->uIndex(), vertex->vIndex()));
        ASSERT_TRUE(there);
        EXPECT_TRUE(VoFriend::areEqual(there.get(), vertex.get()));
        double x = 0, y = 0, z = 0, w = 0;
        EXPECT_EQ(vertex->unaffectedPosition(x, y, z, w), kSuccess);
        EXPECT_EQ(w, 1);
        EXPECT_EQ(vertex->setUnaffectedPosition(1, 2, 3, 1), kSuccess);
        there->unaffectedPosition(x, y, z, w);
        EXPECT_EQ(x, 1);
    }
    EXPECT_GT(alive, 5) << "most stay";
}

const SurfaceEdit kSurfaceEdits[] = {
    {"insert", [](VoSurface& s, const VoTrimRegion*) { return s.insert(1.5, VoSurface::kV); }},
    {"reverse", [](VoSurface& s, const VoTrimRegion*) { return s.reverseDirection(true, false); }},
    {"regionRaiseDegree",
     [](VoSurface&, const VoTrimRegion* r) { return VoTrimRegionExt::raiseDegree(r, 1, 5); }},
    {"regionShrink", [](VoSurface&, const VoTrimRegion* r) { return VoTrimRegionExt::shrink(r, false); }},
    {"regionRebuild",
     [](VoSurface&, const VoTrimRegion* r) {
         return VoTrimRegionExt::rebuildNonRational(r, 3, 3, 0.1, 2, 2);
     }},
    {"regionBezier",
     [](VoSurface&, const VoTrimRegion* r) { return VoTrimRegionExt::bSplineToBezierPatches(r); }},
    {"regionLengths",
     [](VoSurface&, const VoTrimRegion* r) { return VoTrimRegionExt::reparameterizeChordLength(r); }},
};
INSTANTIATE_TEST_SUITE_P(Edits, VerticesOfSurfaces, testing::ValuesIn(kSurfaceEdits),
                         [](const auto& info) { return info.param.name; });

using SurfaceVertices = surface_tests::Surfaces;

/// An edit that can be undone brings back what hung on the vertices that it took away.
TEST_F(SurfaceVertices, ReturnWithWhatHungOnThem) {
    VoSurface surface;
    const double centre[] = {0, 0, 0};
    surface.createSphere(centre, 2);
    VoSurfaceNode node;
    node.create(&surface);
    VoSet set;
    set.create();
    const std::unique_ptr<VoSurfaceCV> held(surface.getCV(1, 2));
    held->setBlindData(7, 1, kNotes);
    held->addToSet(&set);
    edit([&] { EXPECT_EQ(surface.periodicToNonPeriodic(), kSuccess); });
    edit([&] { EXPECT_EQ(surface.reverseDirection(true, true), kSuccess); });
    undo();
    undo();
    const std::unique_ptr<VoSurfaceCV> again(surface.getCV(1, 2));
    long size = 0;
    const char* note = nullptr;
    EXPECT_EQ(again->blindData(7, size, note), kSuccess);
    EXPECT_TRUE(std::unique_ptr<VoSetMember>(again->isSetMember(&set)));
}

}  // namespace
