// What is made beside its inputs stays on its side, whatever happens to these and to the groups that they lie in.
#include <gtest/gtest.h>

#include <memory>
#include <numeric>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "commands/commands.h"
#include "commands/construction/arrays.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/deform/deform.h"
#include "commands/fillets/draft.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/variable_offset.h"
#include "display/entities/surface_points.h"
#include "geometry/edits/node_transforms.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/places/drawn_space.h"
#include "scene/places/world_matrices.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::AffineMatrix, qxLinear::Point;

namespace {

class KeptSides : public WithCommands {
 protected:
    /// The first of the inputs tells where all of them lie.
    struct Made {
        std::vector<Dag_node*> inputs;
        Dag_node* result;
    };

    /// The middle of the result, seen from the space that the first input was drawn in.
    static Point placeOf(const Made& made) {
        const ZqOwned<zq_spline> curve = MO_copy_world_spline(made.result);
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(made.result);
        const auto middle = [](const auto& along) { return std::midpoint(along.start(), along.end()); };
        const Point place = curve ? nurbs::pointAt(*curve, middle(*curve))
                                  : nurbs::pointAt(*surface, middle(surface->u), middle(surface->v));
        return place * *MO_drawn_to_world(DagNodeInstance(made.inputs[0])).inverse();
    }

    static Dag_node* arch(double rise) { return line({{0, 0, 0}, {3, 4, rise}, {7, 5, -rise}, {9, 0, 0}}); }

    template <class Tool>
    static Dag_node* offset(Dag_node* curve) {
        auto made = std::make_unique<Tool>();
        made->distance = 0.5;
        if constexpr (std::is_same_v<Tool, Offset>)
            return made->curves = {on(curve)}, install(std::move(made)).results()[0];
        else
            return made->chains = {on(curve)}, install(std::move(made)).resultsOn(0)[0];
    }

    static Made offsetOfTwo() {
        Dag_node* const sheets[] = {sheet({0, 0, 0}, {9, 0, 0}, {0, 9, 0}),
                                    sheet({9, 0, 0}, {9, 0, 0}, {0, 9, 0})};
        auto made = std::make_unique<VariableSurfaceOffset>();
        made->surfaces = {DagNodeInstance(sheets[0]), DagNodeInstance(sheets[1])};
        for (int i = 0; i < 4; ++i) made->distances[i] = 1 + 0.2 * i;
        return {{sheets[0], sheets[1]}, install(std::move(made)).result};
    }
    static Made copyOnPoint() {
        Dag_node* const ground = sheet({0, 0, 0}, {9, 0, 0}, {0, 9, 0});
        auto made = std::make_unique<Deform>();
        made->rig = DeformRig::Place, made->placement.up = 3;
        made->targets = {DagNodeInstance(sheet({-1, 0, 40}, {2, 0, 0}, {0, 1, 0}))};
        made->spots = {DISP_add_to_list(DISP_create_surface_point(ground, 0.3, 0.4, 0))};
        return {{ground}, install(std::move(made)).results()[0]};
    }

    /// They meet in the middle of what runs over both. The second one was drawn from the other end, and looks down.
    static std::array<Dag_node*, 2> halves() {
        return {sheet({0, -9, 0}, {9, 0, 0}, {0, 18, 0}), sheet({0, -9, 0}, {-9, 0, 0}, {0, 18, 0})};
    }
    static MoContact middleOf(Dag_node* half) {
        return MoContact(DagNodeInstance(half), MO_CmdContact::AtV, 0.5);
    }
    static Made wallOverHalves() {
        const auto [right, left] = halves();
        auto made = std::make_unique<Draft>();
        made->curves = {middleOf(right), middleOf(left)}, made->standsOnSurface = true;
        made->angle.add(0, 20), made->height.add(0, 2);
        return {{right, left}, install(std::move(made)).walls[0]};
    }
    static Made copyWhereHalvesMeet() {
        const auto [right, left] = halves();
        auto made = std::make_unique<PathArray>();
        Dag_node* const tile = sheet({0, 0, 1}, {1, 0, 0}, {0, 1, 0});
        made->sources = {tile};
        made->path = {middleOf(right), middleOf(left)}, made->isByCount = true, made->PathStretch::count = 3;
        return {{right, left, tile}, install(std::move(made)).copies[1].value};
    }

    static std::string change(Dag_node* node, std::mt19937& random) {
        const int axis = static_cast<int>(random() % 3);
        DagTransform to;
        std::string what = DAG_get_name(node) + std::string(1, 'x' + axis);
        switch (random() % 4) {
            case 0:
                MO_zero_node_transforms(node);
                MSG_send_dag_modified(node);
                return what + " zeroed; ";
            case 1:
                to.scale[axis] = -1, what += " mirrored; ";
                break;
            case 2:
                to.translation[axis] = 9, what += " moved; ";
                break;
            default:
                to.rotation[axis] = random() % 2 ? 180 : 70, what += " turned; ";
        }
        DAG_transform_set(node, to);
        MSG_send_dag_modified(node);
        return what;
    }
};

}  // namespace

TEST_F(KeptSides, WhateverHappensToInputsAndGroups) {
    const std::pair<const char*, Made (*)()> kinds[] = {
        {"flat curve",
         [] {
             Dag_node* c = arch(0);
             return Made{{c}, offset<Offset>(c)};
         }},
        {"curve in space",
         [] {
             Dag_node* c = arch(1);
             return Made{{c}, offset<Offset>(c)};
         }},
        {"flat chain",
         [] {
             Dag_node* c = arch(0);
             return Made{{c}, offset<CurveOffsetTool>(c)};
         }},
        {"two sheets", offsetOfTwo},
        {"copy on a surface point", copyOnPoint},
        {"wall over two halves", wallOverHalves},
        {"copy where halves meet", copyWhereHalvesMeet},
    };
    for (const auto& [name, makeIt] : kinds)
        for (unsigned seed = 0; seed < 12 && !HasFailure(); ++seed) {
            const Made made = makeIt();
            Dag_node* const group = make("group");
            for (Dag_node* input : made.inputs) DAG_group_general(group, input, true, true);
            MSG_send_update();
            const Point before = placeOf(made);
            std::mt19937 random(seed);
            std::string told = name + std::string(": ");
            int done = 0, undone = 0;
            for (int step = 0; step < 12 && !HasFailure(); ++step) {
                const auto what = random() % 6;
                if (what == 0 && done) {
                    undo(), --done, ++undone, told += "undo; ";
                } else if (what == 1 && undone) {
                    redo(), ++done, --undone, told += "redo; ";
                } else {
                    // Several inputs have to stay beside each other.
                    Dag_node* const node = made.inputs.size() > 1 || random() % 2 ? group : made.inputs[0];
                    edit([&] { told += change(node, random), MSG_send_update(); });
                    ++done, undone = 0;
                }
                MSG_send_update();
                ASSERT_LT(distance(placeOf(made), before), 1e-3) << told;
            }
            TearDown(), SetUp();
        }
}

/// The line that they stand along gets another parameter with the second change.
TEST_F(KeptSides, OnALineOfASurfaceThatIsTurnedRoundTwice) {
    Dag_node* const ground = sheet({0, 0, 0}, {200, 0, 0}, {0, 100, 0});
    auto made = std::make_unique<Deform>();
    made->rig = DeformRig::Place, made->placement.up = 30;
    made->targets = {DagNodeInstance(sheet({-10, -5, 500}, {20, 0, 0}, {0, 10, 0}))};
    made->axis = {MoContact(DagNodeInstance(ground), MO_CmdContact::AtV, 0.3)};
    const Deform& rig = install(std::move(made));
    const Made copy{{ground}, rig.results()[0]};
    const double before = placeOf(copy).z();
    for (const UvChange change :
         {UvChange::ReverseU, UvChange::ReverseV, UvChange::Swap, UvChange::ReverseV}) {
        mo_srf_node_reverse_dir(ground, change);
        MSG_send_update();
        EXPECT_NEAR(placeOf(copy).z(), before, 1e-6) << static_cast<int>(change);
    }
}

/// Corners of a right angle, whose normals rounding could take for either side.
TEST_F(KeptSides, WallsRoundASquareWhoseSidesWereAway) {
    Dag_node* const sides[] = {line({{-5, -5, 0}, {5, -5, 0}}), line({{5, -5, 0}, {5, 5, 0}}),
                               line({{5, 5, 0}, {-5, 5, 0}}), line({{-5, 5, 0}, {-5, -5, 0}})};
    auto made = std::make_unique<Draft>();
    for (Dag_node* side : sides) made->curves.emplace_back(on(side));
    made->angle.add(0, 10), made->height.add(0, 3);
    const Draft& draft = install(std::move(made));
    AffineMatrix away;
    away.rotateX(0.5), away.rotateZ(0.9), away.translate(1, 2, 3);
    for (Dag_node* side : sides) {
        for (const AffineMatrix& step : {away, *away.inverse()}) {
            MO_set_transform_from_affine(DagNodeInstance(side).worldMatrix() * step, side);
            MO_zero_node_transforms(side);
            MSG_send_dag_modified(side), MSG_send_update();
        }
        ASSERT_EQ(draft.walls.size(), 4U);
        for (const Dag_node* wall : draft.walls) {
            const Point top(at(*DAG_get_zq_surface(wall), 1, 0.5).data());
            EXPECT_GT(std::max(std::abs(top.x()), std::abs(top.y())), 5.4) << "it leans inwards";
        }
    }
}

/// A floor cuts a pipe in two halves that are alike.
TEST_F(KeptSides, HalvesOfAPipeInAMirroredGroup) {
    const double from[] = {0, -9, 0}, to[] = {0, 9, 0};
    Dag_node* const pipe = DAG_new_surface_node(zq_srf_cyl(from, to, 3), "pipe");
    DAG_insert_below(VO_getWorld(), pipe);
    Dag_node* const floor = sheet({-9, -20, 0}, {18, 0, 0}, {0, 40, 0});
    auto made = std::make_unique<Intersect>();
    made->first = pipe, made->target = floor, made->isOnBoth = true;
    install(std::move(made));
    const std::pair quarter(M_PI / 2, 9.);
    ASSERT_TRUE(mo_trim_node_with_picks(pipe, TrimSide::Discard, {&quarter, 1}));
    const auto isThere = [=](double u) {
        return ZQI_isParameterValueActive(DAG_get_first_trim_region(pipe), u, 9) == 1;
    };
    ASSERT_TRUE(!isThere(M_PI / 2) && isThere(3 * M_PI / 2));
    Dag_node* const group = make("group");
    for (Dag_node* node : {pipe, floor}) DAG_group_general(group, node, true, true);
    for (const int axis : {0, 1, 2}) {
        DagTransform mirror;
        mirror.scale[axis] = -1;
        DAG_transform_set(group, mirror);
        MSG_send_dag_modified(group), MSG_send_update();
        EXPECT_TRUE(!isThere(M_PI / 2) && isThere(3 * M_PI / 2)) << axis;
    }
}
