// Flanges along windows, while other windows move.
#include "commands/fillets/flange.h"
#include "commands/surfaces/project.h"
#include "geometry/trims/stages.h"
#include "nurbs/surfaces/surface_measure.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

// Fixture for windows that are moved after a flange was built on one of them.
class Rims : public WithCommands {
 protected:
    // Sets x and leaves the rest of the transform alone, then sends the update so that the trims
    // have run on return.
    static void moveTo(Dag_node* node, double x) {
        DagTransform place = DAG_transform_get(node);
        place.translation[0] = x;
        DAG_transform_set(node, place);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
};

}  // namespace

/// There may be hundreds of bores, and each drag moves one.
TEST_F(Rims, FlangesRunAgainForWindowsThatComeToThem) {
    Dag_node* const panel = sheet({-50, -50, 0}, {200, 0, 0}, {0, 100, 0});
    // Moved to x = 0 and 100, they lie apart on a panel that reaches from -50 to 150.
    Dag_node* const rings[] = {circle(20, 20), circle(20, 20)};
    moveTo(rings[1], 100);
    MO_Curve_on_Surface* rim = nullptr;
    for (Dag_node* ring : rings) {
        auto thrown = std::make_unique<Project>();
        thrown->curves = {on(ring)}, thrown->surface = panel;
        MO_Curve_on_Surface* const line = install(std::move(thrown)).results.at(0);
        // Only the line of the first ring is kept; the flange will stand on that one.
        if (!rim) rim = line;
    }
    // The centres of both rings, x = 0 and 100, so both discs are cut out.
    const std::pair<double, double> inside[] = {{0.25, 0.5}, {0.75, 0.5}};
    ASSERT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, inside));
    auto made = std::make_unique<TubeFlange>();
    made->edges = {MoContact(DagNodeInstance(panel), rim)};
    made->radius.add(0, 1), made->angle.add(0, 90), made->length.add(0, 3);
    const TubeFlange& flange = install(std::move(made));
    const auto area = [&] { return zq_area_srf(DAG_get_zq_surface(flange.roll), 1e-6); };
    const double whole = area();

    const uint64_t before = flange.command()->inputState();
    moveTo(rings[1], 90);
    // From 100 to 90 the windows stay apart, so the flange must see no change in what it reads.
    EXPECT_EQ(flange.command()->inputState(), before);
    // Now the centres are 30 apart, less than two radii of 20, and the windows overlap.
    moveTo(rings[1], 30);
    EXPECT_LT(area(), 0.9 * whole) << "the other window has taken a part of the rim";
    moveTo(rings[1], 90);
    EXPECT_NEAR(area(), whole, 1e-3 * whole);
}
