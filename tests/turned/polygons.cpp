// Polygons of what people draw, however they are asked for: as large as the surface, and none turned over.
#include <gtest/gtest.h>

#include <cmath>

#include "api/core/guards.h"
#include "base/linear/matrix.h"
#include "drawings.h"
#include "meshes/polyset.h"
#include "scene/shapes/polysets.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoUniverse.h"

using qxLinear::Point, qxLinear::Vector;

namespace {

struct Way {
    const char* name;
    double accuracy;  ///< of the area
    VoStatusCode (*make)(VoDagNode*&, const VoDagNode*, VoTesselateTypes, double scale);
};
const Way kWays[] = {
    {"16 steps", 0.01,
     [](auto& out, auto* node, auto type, double) { return VoTesselate::uniform(out, node, type, 16, 16); }},
    {"one step", 0.4,
     [](auto& out, auto* node, auto type, double) { return VoTesselate::uniform(out, node, type, 1, 1); }},
    {"flat", 0.01,
     [](auto& out, auto* node, auto type, double) {
         return VoTesselate::adaptive(out, node, type, 1, 64, 0.99);
     }},
    {"for the renderer", 0.03,
     [](auto& out, auto* node, auto type, double) { return VoTesselate::rendererSettings(out, node, type); }},
    {"1,000", 0.02,
     [](auto& out, auto* node, auto type, double) {
         return VoTesselate::number(out, node, type, 1000, 20, 0.99);
     }},
    {"exact", 0.01,
     [](auto& out, auto* node, auto, double scale) {
         return VoTesselate::chordHeightDeviation(out, node, 0.01 * scale);
     }},
};

}  // namespace

TEST(Polygons, CoverWhatPeopleDraw) {
    VoUniverse::initialize();
    constexpr size_t kNear = 5;  // further away, points of polygons have no digits left
    for (size_t at = 0; at < kNear; ++at)
        for (const turned::Drawing& drawing : turned::surfaces()) {
            const turned::Place& place = turned::places()[at];
            turned::Drawn drawn(drawing, place);
            double area = 0;
            drawn.surface->area(area, true, 1e-4 * place.scale * place.scale);
            for (const Way& way : kWays)
                for (const VoTesselateTypes type : {kTriangles, kQuads}) {
                    const std::string name = std::string(drawing.name) + ", " + place.name + ", " + way.name;
                    VoDagNode* out = nullptr;
                    ASSERT_EQ(way.make(out, &drawn.surfaceNode, type, place.scale), kSuccess) << name;
                    const PS_Polyset& made = *DAG_get_polyset(recordOf<Dag_node>(out));
                    double sum = 0, turnedOver = 0;
                    for (int i = 0; i < made.numPolygons(); ++i) {
                        const auto corner = [&](size_t k) { return made.getVertexPtr(made.polygon(i)[k]); };
                        const Point first(corner(0)->position);
                        Vector up;
                        for (size_t k = 2; k < made.polygon(i).size(); ++k)
                            up += cross(Point(corner(k - 1)->position) - first,
                                        Point(corner(k)->position) - first);
                        sum += up.length() / 2;
                        if (dot(up, Vector(corner(0)->normal)) < 0) turnedOver += up.length() / 2;
                    }
                    EXPECT_NEAR(sum / area, 1, way.accuracy) << name;
                    EXPECT_LT(turnedOver / area, 0.01) << name;
                    out->deleteObject();
                    delete out;
                }
            drawn.surface->deleteObject();
        }
}
