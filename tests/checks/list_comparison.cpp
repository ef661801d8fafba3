#include "checks/list_comparison.h"

#include <gmock/gmock.h>

#include "../scene/shapes.h"
#include "checks/content_names.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/layers/layers.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "universe/universe.h"

using namespace scene_test;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class ListComparison : public testing::Test {
 protected:
    ListComparison() {
        for (VO_Universe*& scene : scenes) {
            scene = VO_createUniverse_nostage();
            for (const char* name : {"Red", "Blue"})
                Ir_set_entry_name(Ir_new_shader_entry(Ir_new_shader(nullptr)), name);
            for (const char* name : {"Body", "Doors", "Glass"}) LY_set_name(LY_create(false), name);
        }
    }
    ~ListComparison() override {
        for (VO_Universe*& scene : scenes) VO_freeUniverse(&scene, false);
    }
    std::vector<std::string> shaders() const {
        return MO_compare_shaders({scenes[0]->shaders.get(), "S1"}, {scenes[1]->shaders.get(), "S2"});
    }
    std::vector<std::string> layers() const {
        return MO_compare_layers({scenes[0]->layers.get(), "S1"}, {scenes[1]->layers.get(), "S2"});
    }
    VO_Universe* scenes[2] = {};  // the second is the current one
};

TEST_F(ListComparison, ShadersDiffer) {
    EXPECT_THAT(shaders(), IsEmpty());
    AR_ShaderInfo* red = Ir_find_shader_by_name("Red");
    red->transparencyDepth = 3;
    Ir_set_entry_name(Ir_find_shader_by_name("Blue")->entry, "Green");
    EXPECT_THAT(shaders(), ElementsAre("[Material]: Shader 'Blue' found only in universe 'S1'.",
                                       "[Material]: Shader 'Green' found only in universe 'S2'.",
                                       "[Material]: Shader 'Red' has differing data."));
}

TEST_F(ListComparison, LayersDiffer) {
    EXPECT_THAT(layers(), IsEmpty());
    LY_set_name(3, "Windows");
    const LayerColour colour{10, 20, 30, 255};
    LY_set_custom_color_of(1, &colour);
    EXPECT_THAT(layers(), ElementsAre("[Layer]: Layer 'Glass' found only in universe 'S1'.",
                                      "[Layer]: Layer 'Windows' found only in universe 'S2'.",
                                      "[Layer]: Layer 'Body' has differing color.",
                                      "[Layer]: Layer 'Body' has differing flag (invisible, pickable, ...).",
                                      "[Layer]: Layer 'Doors' has differing siblings."));
    const int folder = LY_create_folder();
    LY_set_parent(folder, 2);
    EXPECT_THAT(layers(), testing::Contains("[Layer]: Layer 'Doors' has differing parents."));
}

TEST_F(ListComparison, NodesAreNamedByWhatTheyHold) {
    std::vector<Dag_node*> nodes;
    for (const double height : {0., 1e-9, 0.1}) {
        zq_spline* curve = newSpline();
        curve->cv(1)[0] = 2 + height;
        nodes.push_back(DAG_new_spline_node(curve, "curve"));
        DAG_insert_beside(VO_getWorld(), nodes.back());
    }
    EXPECT_EQ(MO_content_hash(nodes[0]), MO_content_hash(nodes[1]));
    EXPECT_NE(MO_content_hash(nodes[0]), MO_content_hash(nodes[2]));
    const uint64_t before = MO_content_hash(nodes[2]);
    DagTransform moved;
    moved.translation[1] = 3;
    DAG_transform_set(nodes[2], moved);
    EXPECT_NE(MO_content_hash(nodes[2]), before);

    MO_name_by_content(nodes[0]);
    EXPECT_THAT(nodes[0]->name, testing::StartsWith("Node_"));
    EXPECT_NE(nodes[0]->name, nodes[2]->name);
}

}  // namespace
