// All that commands are told survives a file, an undo and a copy.
#include <algorithm>

#include "../scene/shapes.h"
#include "application/change.h"
#include "base/linear.h"
#include "commands/commands.h"
#include "commands/drawn_sources.h"
#include "events/events.h"
#include "fixture.h"
#include "geometry/transforms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/value_law.h"

namespace {

using qxLinear::AffineMatrix;
using qxLinear::ParamLine;

/// Shows the curve that it keeps where its source stands.
struct Keeper final : CommandOf<Keeper> {
    static constexpr int kNumber = 120;

    Input<DagNodeInstance> source;
    Output<Dag_node*> result;
    OwnShape<zq_spline> curve;
    OwnShape<zq_surface> surface;
    OwnShape<qxGeom::CompactMesh> mesh;
    AffineMatrix place;
    ParamLine axis;
    MO_ValueLaw law;

    template <class Io>
    void fields(Io& io) {
        io("source", source);
        io("result", result);
        io("curve", curve);
        io("surface", surface);
        io("mesh", mesh);
        io("place", place);
        io("axis", axis);
        io("law", law);
    }
    int run() override {
        if (!curve) return 1;
        zq_spline* moved = zq_copy(curve.get());
        MO_transform_zq_spline(source->worldMatrix(), moved);
        return show(result, moved) ? 0 : 1;
    }
};
const CommandRow row(Keeper::kNumber, "Keeper", kPlainCommand, makeCommand<Keeper>);

class CommandFields : public SceneFiles {
 protected:
    CommandFields() {
        DAG_insert_beside(VO_getWorld(), first);
        DAG_insert_below(first, leaf);
        DAG_insert_instance(first, second);
        moveTo(second, 10);

        auto made = std::make_unique<Keeper>();
        keeper = made.get();
        made->source = DagNodeInstance(std::vector{second, leaf});
        EXPECT_TRUE(MO_cmd_install(MO_cmd_add(Keeper::kNumber, std::move(made))));
    }
    static void moveTo(Dag_node* node, double x) {
        DagTransform moved = DAG_transform_get(node);
        moved.translation[0] = x;
        DAG_transform_set(node, moved);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    void fill() {
        change(keeper, &Keeper::curve, ZqOwned<zq_spline>(scene_test::newSpline()));
        change(keeper, &Keeper::surface, ZqOwned<zq_surface>(scene_test::newSurface()));
        auto triangle = std::make_unique<qxGeom::CompactMesh>();
        triangle->vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
        triangle->triangles = {{0, 1, 2}};
        change(keeper, &Keeper::mesh, std::move(triangle));
        AffineMatrix turned;
        turned.rotateZ(1);
        change(keeper, &Keeper::place, turned);
        change(keeper, &Keeper::axis, ParamLine({1, 2, 3}, qxLinear::Vector(4, 5, 6)));
        change(keeper, &Keeper::law, lawOf({2, 7}));
    }
    static MO_ValueLaw lawOf(std::initializer_list<double> values) {
        MO_ValueLaw law;
        for (const double value : values) law.add(static_cast<double>(law.samples.size()), value);
        return law;
    }
    static double startOf(const Dag_node* curve) { return DAG_get_zq_spline(curve)->cv(0)[0]; }
    static Keeper* only() {
        Keeper* found = nullptr;
        for (MO_Command* command : MO_commands()) found = static_cast<Keeper*>(command->object.get());
        return found;
    }
    static std::string firstDifference(const Keeper& a, const Keeper& b) {
        const char* name = qx::differingField(a, b);
        return name ? name : "";
    }

    Dag_node *first = DAG_new_node("first"), *second = DAG_new_node("second"), *leaf = DAG_new_node("leaf");
    Keeper* keeper = nullptr;
};

TEST_F(CommandFields, ComeBackFromFiles) {
    fill();
    ASSERT_EQ(MO_cmd_execute(keeper->command()), 0);
    EXPECT_EQ(startOf(keeper->result), 10);

    VO_Universe* read = storeAndRead();
    VO_setUniverse(read);
    Keeper* again = only();
    ASSERT_TRUE(again);
    ASSERT_TRUE(again->source->isValid());
    Dag_node* group = again->source->parentNode();
    EXPECT_EQ(group->name, second->name) << "the appearance that was picked";
    moveTo(group, 20);
    EXPECT_EQ(startOf(again->result), 20) << "it follows the groups on the way";
    Keeper stored, found;
    stored.copySettings(*keeper);
    found.copySettings(*again);
    EXPECT_EQ(firstDifference(stored, found), "");
    VO_freeUniverse(&read, false);
    VO_setUniverse(scene);
}

TEST_F(CommandFields, KeepShapesThatCanBeUsed) {
    ZqOwned<zq_spline> curve(scene_test::newSpline());
    ZqOwned<zq_surface> surface(scene_test::newSurface());
    std::ranges::reverse(curve->knots), std::ranges::fill(surface->v.knots, 1);
    change(keeper, &Keeper::curve, std::move(curve)), change(keeper, &Keeper::surface, std::move(surface));
    VO_Universe* read = storeAndRead();
    VO_setUniverse(read);
    EXPECT_TRUE(nurbs::isSound(only()->curve.get())) << "its knots fell";
    EXPECT_TRUE(nurbs::isSound(only()->surface.get())) << "it had no room";
    VO_freeUniverse(&read, false);
    VO_setUniverse(scene);
}

TEST_F(CommandFields, AreUndoneAndCopied) {
    const Keeper before = *keeper;
    qxUndo::Manager& steps = *qxUndo::getInstalledManager();
    steps.openGroup("fill");
    fill();
    steps.closeGroup();
    const Keeper after = *keeper;
    EXPECT_EQ(firstDifference(before, after), "curve");
    steps.undo();
    EXPECT_EQ(firstDifference(*keeper, before), "");
    steps.redo();
    EXPECT_EQ(firstDifference(*keeper, after), "");

    Keeper other;
    other.source = keeper->source;
    other.copySettings(*keeper);
    EXPECT_EQ(firstDifference(other, after), "");
    EXPECT_FALSE(change(keeper, &Keeper::curve, ZqOwned<zq_spline>(scene_test::newSpline())))
        << "the same once more is no change";
    EXPECT_TRUE(change(keeper, &Keeper::law, lawOf({2, NAN})));
    EXPECT_EQ(keeper->law.samples[1].value, 0) << "what is no number never gets in";
}

TEST(NumberedSources, StartAnewWhereADamagedFileHasLostSome) {
    for (const std::vector<uint64_t>& numbers : {std::vector<uint64_t>{7}, {}}) {
        NumberedSources read{DrawnSources(3), numbers};
        read.nameAfterRead({});
        EXPECT_EQ(read.sources.size(), read.numbers.size());
    }
}

}  // namespace
