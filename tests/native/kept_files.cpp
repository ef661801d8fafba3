// Files outlive the versions that wrote them. Those in `data` were stored once and are never written again.
#include <iomanip>
#include <sstream>

#include "display/windows.h"
#include "fixture.h"
#include "geometry/meshes.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/metadata.h"
#include "scene/layers/table.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "scene/walks/walkers.h"
#include "universe/environment.h"

namespace {

int count(const Hanger* hangers) {
    int number = 0;
    for (; hangers; hangers = hangers->next) ++number;
    return number;
}

void describe(std::ostream& text, const Dag_node* node) {
    text << node->name << ": type " << DAG_get_type(node) << ", layer " << node->layer;
    if (node->hangers) text << ", hangers " << count(node->hangers);
    if (const zq_spline* spline = DAG_get_zq_spline(node))
        text << ", points " << spline->cvCount() << " to " << spline->cvs[0];
    if (const zq_surface* surface = DAG_get_zq_surface(node))
        text << ", points " << surface->u.cvCount() << " by " << surface->v.cvCount();
    if (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(node))
        text << ", curve " << curve->points[1][2] << ' ' << count(curve->hangers);
    if (const Trim_info* trims = DAG_get_trim_face(node))
        text << ", trim stages " << trims->stageFaces.size() << ", selectors " << trims->selectors.size();
    if (const MO_Mesh* mesh = DAG_get_mesh(node)) text << ", triangles " << mesh->mesh.triangles.size();
    if (const PS_Polyset* polyset = DAG_get_polyset(node)) text << ", polygons " << polyset->numPolygons();
    if (const AR_camera_info* camera = DAG_get_camera(node)) text << ", clips at " << camera->farClip;
    if (DAG_light_has_handles(node)) text << ", has handles";
    if (const auto* metadata = node->object ? qxDMD::DagNodeMetadata::find(node) : nullptr)
        text << ", knows " << metadata->numItems();
    text << '\n';
}

std::string describe(const VO_Universe& scene) {
    std::ostringstream text;
    text << std::setprecision(17);
    for (DagEachNodeOnceWalker walker(scene.world->next, true); walker.notAtEnd(); walker.nextSkipInstances())
        describe(text, walker.current());
    for (const MO_Layer* layer : scene.layers->byNumber)
        if (layer)
            text << "layer " << layer->number << ' ' << layer->name << " in "
                 << (layer->parent ? layer->parent->number : 0) << ", " << int(layer->colour[2]) << '\n';
    for (const auto& set : scene.sets->sets) text << "set " << set->name << ' ' << set->items.size() << '\n';
    for (const auto& layer : scene.windowLayers->layers)
        for (const auto& window : layer->windows)
            text << "window in " << layer->number << ", " << window->box[3] << ' ' << count(window->hangers)
                 << '\n';
    text << "environment " << scene.environmentSettings->offset[1] << '\n';
    return text.str();
}

constexpr const char* kEverything = R"(light: type 5, layer 3, has handles
handle#2: type 28, layer 3, has handles
handle: type 28, layer 3, has handles
eye: type 14, layer 3, clips at 10000
view: type 15, layer 3, clips at 10000
up: type 16, layer 3, clips at 10000
polyset: type 30, layer 3, polygons 1
mesh: type 30, layer 3, triangles 1
group: type 1, layer 3, hangers 1, knows 3
part: type 0, layer 3
copy: type 1, layer 3
line: type 2, layer 2, points 5 to 1
shell: type 31, layer 3
piece: type 12, layer 3, points 2 by 2, curve 0 0, trim stages 0, selectors 0
trimmed: type 12, layer 3, points 2 by 2, curve 0.10000000000000001 1, trim stages 2, selectors 1
layer 0  in 0, 0
layer 1 F1 in 0, 0
layer 2 chrome in 1, 30
layer 3 L3 in 1, 0
set chosen 1
set corner 1
set drawn 1
set lit 1
set shown 1
set vertex 1
window in 1, 0.33333333333333331 3
window in 1, 0 0
window in 101, 0 0
environment 0.69999998807907104
)";

using KeptFiles = SceneFiles;

TEST_F(KeptFiles, AreReadByEveryLaterVersion) {
    hearthPacketFile in;
    VO_Universe* read = in.readSceneStream(VOREL_TEST_DATA "/everything.wire");
    ASSERT_TRUE(read) << in.getStatus();
    EXPECT_EQ(describe(*read), kEverything);
    VO_freeUniverse(&read, false);
}

}  // namespace
