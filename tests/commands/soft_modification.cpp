// The history of the soft modification tool ends with the first change that isn't the tool's.
#include "commands/deform/soft_modification.h"

#include <functional>

#include "../bodies/bodies.h"
#include "../scene/shapes.h"
#include "bodies/subdiv_edits.h"
#include "commands/commands.h"
#include "geometry/edits/parameter_edits.h"
#include "scene/described/attribute_edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"

namespace {

using qxDMD::SoftMod::CVKey;

class SoftModifications : public Bodies {
 protected:
    void SetUp() override {
        Bodies::SetUp();
        body = make(cages::sheet(3, 3, [](int, int) { return 0.0; }));
        other = make(cages::box());
        auto target = std::make_shared<qxDMD::SoftMod::Target>(DagNodeInstance(body->dagNode()));
        target->select(std::array{CVKey{body->dagNode(), 5, 0}});
        target->follow(DagNodeInstance(body->dagNode()), std::array{CVKey{body->dagNode(), 6, 0}});
        auto description = std::make_shared<qxDMD::SoftMod::Description>();
        edit([&] {
            command = MO_cmd_add(SoftModification::kNumber, std::make_unique<SoftModification>(description));
            EXPECT_TRUE(MO_cmd_install(command));
            description->addTarget(target);
        });
    }
    bool isThere() const { return command->isThere(); }
    static void move(Dag_node* node) {
        DagTransform place = DAG_transform_get(node);
        place.translation[2] += 1;
        DAG_transform_set(node, place);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    Subdiv *body = nullptr, *other = nullptr;
    MO_Command* command = nullptr;
};

TEST_F(SoftModifications, EndWhenSomebodyElseMovesTheirBody) {
    edit([&] { move(other->dagNode()); });
    editCage(body, [](Subdiv::Cage& cage) { cage.editVertex(5)[2] = 1; });  // as the tool does
    EXPECT_TRUE(isThere());
    edit([&] { move(body->dagNode()); });
    EXPECT_FALSE(isThere());
    undo();
    EXPECT_TRUE(isThere());
}

TEST_F(SoftModifications, GoOnWhileTheirVerticesKeepTheirNumbers) {
    edit([&] { qxDMD::compressSubdiv(*body); });
    EXPECT_TRUE(isThere());
    edit([&] { qxDMD::deleteSubdivParts(std::array{qxDMD::SubdivParts{body->dagNode(), {}, {}, {0}}}); });
    EXPECT_FALSE(isThere());  // the corner is gone, and all behind it have other numbers
}

/// Else the tool would go on with other vertices than its user has picked.
TEST_F(SoftModifications, EndWhenCurvesAndSurfacesGetOtherVertices) {
    const auto add = [](Dag_node* node) { return DAG_insert_below(VO_getWorld(), node), node; };
    const auto turnCurve = [](Dag_node* node) { MO_reverse_curve(DAG_get_spline_surface(node)); };
    const auto turnSheet = [](Dag_node* node) { mo_srf_node_reverse_dir(node, UvChange::Swap); };
    const struct {
        Dag_node* node;
        std::function<void(Dag_node*)> change;
        bool goesOn;
    } cases[] = {
        {add(DAG_new_spline_node(newSpline(3, 2))), turnCurve, false},
        {add(DAG_new_spline_node(newSpline(3, 2))),
         [](Dag_node* its) { DAG_replace_zq_spline(its, newSpline(3, 4)); }, false},
        {add(DAG_new_spline_node(newSpline(3, 2))),
         [](Dag_node* its) { DAG_replace_zq_spline(its, newSpline(3, 2, 1)); }, true},
        {add(DAG_new_surface_node(newSurface(3))), turnSheet, false},
        {add(DAG_new_surface_node(newSurface(3))),
         [](Dag_node* its) { DAG_replace_zq_surface(its, newSurface(5)); }, false},
        {add(DAG_new_surface_node(newSurface(3))),
         [](Dag_node* its) { MO_reparam_surface_node(its, true, 2, 9); }, true},
    };
    for (const auto& [node, change, goesOn] : cases) {
        auto description = std::make_shared<qxDMD::SoftMod::Description>();
        edit([&] {
            command = MO_cmd_add(SoftModification::kNumber, std::make_unique<SoftModification>(description));
            EXPECT_TRUE(MO_cmd_install(command));
            auto target = std::make_shared<qxDMD::SoftMod::Target>(DagNodeInstance(node));
            target->select(std::array{CVKey{node, 1, 0}});
            description->addTarget(target);
        });
        edit([&] { change(node), MSG_send_update(); });
        EXPECT_EQ(isThere(), goesOn) << DAG_get_name(node);
        undo();
        EXPECT_TRUE(isThere());
    }
}

TEST_F(SoftModifications, OwnWhatTheirVerticesTouch) {
    const auto& soft = static_cast<const SoftModification&>(*command->object);
    const auto& cage = body->getControlCage();
    Dag_node* node = body->dagNode();
    EXPECT_TRUE(soft.ownsElement({node, {6}, {}, {}}));
    EXPECT_FALSE(soft.ownsElement({node, {0}, {}, {}}));
    EXPECT_TRUE(soft.ownsElement({node, {}, {cage.find(1, 5)}, {}}));
    EXPECT_TRUE(soft.ownsElement({node, {}, {}, {0}}));
    EXPECT_FALSE(soft.ownsElement({node, {}, {}, {8}}));
    EXPECT_FALSE(soft.ownsElement({other->dagNode(), {5}, {}, {}}));
}

}  // namespace
