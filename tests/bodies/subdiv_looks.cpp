// What new faces of a body wear.
#include "bodies.h"
#include "scene/look/render_info.h"
#include "shading/assignment.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"

namespace {

class FaceLooks : public Bodies {
 protected:
    static AR_ShaderInfo* shader() {
        Ir_get_default_shader();  // the first one would become it
        AR_ShaderInfo* made = Ir_new_shader(nullptr);
        EXPECT_TRUE(Ir_new_shader_entry(made));
        return made;
    }
    void wear(int32_t face, AR_ShaderInfo* worn) const {
        for (Dag_node* patch : body->getFace(face)->patches) Ir_assign_shader_to_node(patch, worn);
    }
    AR_ShaderInfo* wornBy(int32_t face) const {
        return DAG_get_render_info(body->getFace(face)->patches.back(), true)->shaders.front().shader();
    }
    /// A square beside the border between two vertices.
    static int32_t addBeside(Subdiv::Cage& cage, int32_t a, int32_t b) {
        const qxLinear::Vector up(0, -1, 0);
        const int32_t c = cage.addVertex(cage.vertex(b) + up), d = cage.addVertex(cage.vertex(a) + up);
        return cage.addFace(std::vector<int32_t>{b, a, d, c});
    }

    void SetUp() override {
        Bodies::SetUp();
        body = make(cages::sheet(3, 1, [](int, int) { return 0.; }));
        red = shader(), blue = shader();
    }

    Subdiv* body = nullptr;
    AR_ShaderInfo *red = nullptr, *blue = nullptr;
};

TEST_F(FaceLooks, SpreadFromNeighbours) {
    for (const int32_t face : {0, 1, 2}) wear(face, red);
    int32_t first = 0, behind = 0, apart = 0;
    editCage(body, [&](Subdiv::Cage& cage) {
        first = addBeside(cage, 0, 1);
        behind = addBeside(cage, cage.vertexEnd() - 1, cage.vertexEnd() - 2);
        std::vector<int32_t> corners;
        for (const auto& [x, y] : {std::pair{9, 9}, {10, 9}, {10, 10}, {9, 10}})
            corners.push_back(cage.addVertex(qxLinear::Point(x, y, 0)));
        apart = cage.addFace(corners);
    });
    EXPECT_EQ(wornBy(first), red);
    EXPECT_EQ(wornBy(behind), red);
    EXPECT_EQ(wornBy(apart), red) << "as all others";
}

TEST_F(FaceLooks, StayWithFacesThatGetOtherSides) {
    // The vertex in the middle of their common edge goes.
    body = make(cages::cageOf(
        {{0., 0., 0.}, {1., 0., 0.}, {2., 0., 0.}, {2., 1., 0.}, {1., 1., 0.}, {0., 1., 0.}, {1., 0.5, 0.}},
        {{0, 1, 6, 4, 5}, {1, 2, 3, 4, 6}}));
    wear(0, red), wear(1, blue);
    editCage(body, [](Subdiv::Cage& cage) { ASSERT_TRUE(cage.dissolveVertex(6)); });
    EXPECT_EQ(body->getFace(0)->patches.size(), 1u);
    EXPECT_EQ(wornBy(0), red);
    EXPECT_EQ(wornBy(1), blue);
}

}  // namespace
