// Textures lie on polygons as they do on the surfaces that these were made of.
#include <cmath>

#include "../nurbs/bodies.h"
#include "../nurbs/face_fixtures.h"
#include "meshes/polyset.h"
#include "tessellation/tessellation.h"

namespace {

using qxGeom::CompactMesh;

CompactMesh meshOf(const zq_ob* geometry) {
    return qxTess::tessellate(geometry, VODTessParams()).mesh;
}

/// Of all that lies in horizontal planes of 10 by 10, whose parameters grow evenly.
void expectPlacesOfPlanes(const CompactMesh& mesh) {
    const PS_Polyset polygons(mesh);
    int seen = 0;
    for (int i = 0; i < polygons.numVertices(); ++i) {
        const PS_Polyset::Vertex& vertex = *polygons.getVertexPtr(i);
        for (const float each : vertex.st) ASSERT_TRUE(each >= 0 && each <= 1) << each;
        if (std::abs(vertex.normal[2]) < 0.9F) continue;
        ++seen;
        for (const int k : {0, 1}) ASSERT_NEAR(vertex.st[k], vertex.position[k] / 10, 1e-5);
    }
    EXPECT_GT(seen, 10);
}

TEST(TexturePlaces, AreThoseOfTheWholeSurface) {
    const auto plane = face_tests::makePlane(6), other = face_tests::makePlane(9);
    CompactMesh disc = meshOf(face_tests::makeFace(plane.get(), {face_tests::makeCircle(1, 1, 0.5)}).get());
    expectPlacesOfPlanes(disc);

    // Neighbours with other parameters
    const auto bottom = face_tests::makeSheet(6, 10, [](double, double) { return -2.0; });
    expectPlacesOfPlanes(meshOf(face_tests::makeSlab(*plane, *bottom, 2, {{5, 5, 2}}).get()));
    meshAppend(disc, meshOf(face_tests::makeFace(other.get(), {face_tests::makeCircle(3, 3, 1)}).get()));
    expectPlacesOfPlanes(disc);
}

}  // namespace
