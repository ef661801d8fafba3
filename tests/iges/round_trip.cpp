// Scenes that are stored and read again are the same.
#include "round_trip.h"
#include "../nurbs/bodies.h"
#include "../nurbs/face_fixtures.h"
#include "../scene/shapes.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/surfaces/primitives.h"

namespace {

using namespace iges_tests;

class RoundTrip : public RoundTripScene {};

TEST_F(RoundTrip, BodiesKeepTheirFaces) {
    const Surface top = makePlane(), bottom = makeSheet(5, 10, [](double, double) { return -2.0; });
    Shell body = makeSlab(*top, *bottom, 2, {{3, 3, 1}});
    add(DAG_new_shell_node(body.release(), "body"));
    const double area = areaOfScene();
    for (const char* kind : {"0", "1"}) {
        const Variables variables(Values{{"IGES_OUT_SURFACE_TYPE", kind}});
        dt_options.store.iges_surface_type = *kind == '1';
        readBack();
        EXPECT_NEAR(areaOfScene(), area, 1e-6 * area);
    }
}

}  // namespace
