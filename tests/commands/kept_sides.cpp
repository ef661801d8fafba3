// What is made beside its inputs stays on its side, whatever happens to these and to the groups that they lie in.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <numeric>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "base/undo.h"
#include "commands/commands.h"
#include "commands/construction/arrays.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/deform/deform.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/surfaces/accelerated_surface.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/revolve.h"
#include "commands/surfaces/set_face.h"
#include "commands/surfaces/skin.h"
#include "commands/surfaces/tube_surface.h"
#include "commands/surfaces/variable_offset.h"
#include "display/entities/surface_points.h"
#include "edited_inputs.h"
#include "geometry/edits/node_transforms.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/meshes/meshes.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/described/attribute_edits.h"
#include "scene/look/render_info.h"
#include "scene/places/drawn_space.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/polysets.h"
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
        std::optional<Point> beside = {};  ///< where it is looked at, if not in its middle
    };

    /// A place of the result, seen from the space that the first input was drawn in.
    static Point placeOf(const Made& made) {
        const ZqOwned<zq_spline> curve = MO_copy_world_spline(made.result);
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(made.result);
        const AffineMatrix toWorld = MO_drawn_to_world(DagNodeInstance(made.inputs[0]));
        if (made.beside) {
            double uv[2];
            EXPECT_EQ(qxZQ::closestPoint(surface.get(), (*made.beside * toWorld).data(), uv), 0);
            return nurbs::pointAt(*surface, uv[0], uv[1]) * *toWorld.inverse();
        }
        const auto middle = [](const auto& along) { return std::midpoint(along.start(), along.end()); };
        const Point place = curve ? nurbs::pointAt(*curve, middle(*curve))
                                  : nurbs::pointAt(*surface, middle(surface->u), middle(surface->v));
        return place * *toWorld.inverse();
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

    /// Each of its corners at another distance
    static Made offsetOf(std::vector<Dag_node*> sheets) {
        auto made = std::make_unique<VariableSurfaceOffset>();
        for (Dag_node* sheet : sheets) made->surfaces.emplace_back(DagNodeInstance(sheet));
        for (int i = 0; i < 4; ++i) made->distances[i] = 1 + 0.2 * i;
        return {sheets, install(std::move(made)).result, Point(1, 2, 0)};
    }
    static Made offsetOfTwo() {
        return offsetOf({sheet({0, 0, 0}, {9, 0, 0}, {0, 9, 0}), sheet({9, 0, 0}, {9, 0, 0}, {0, 9, 0})});
    }
    /// No two of them share a whole side.
    static Made offsetOfAPinwheel() {
        return offsetOf({sheet({0, 0, 0}, {12, 0, 0}, {0, 6, 0}), sheet({12, 0, 0}, {6, 0, 0}, {0, 12, 0}),
                         sheet({6, 12, 0}, {12, 0, 0}, {0, 6, 0}), sheet({0, 6, 0}, {6, 0, 0}, {0, 12, 0}),
                         sheet({6, 6, 0}, {6, 0, 0}, {0, 6, 0})});
    }
    /// Upright: the plane of its points leaves both sides open.
    static Dag_node* ring() {
        const double centre[] = {0, 0, 0}, normal[] = {0, 1, 0}, x[] = {1, 0, 0};
        return add(zq_bs_carc_ang(centre, normal, 5, x, 0, 2 * M_PI));
    }
    static Dag_node* besideFace(Dag_node* face) {
        auto made = std::make_unique<Offset>();
        made->surfaces.emplace_back(face), made->distance = 2;
        return install(std::move(made)).results()[0];
    }
    static Made besideDisc() {
        Dag_node* const outline = ring();
        auto made = std::make_unique<SetFace>();
        made->curves = {on(outline)};
        return {{outline}, besideFace(install(std::move(made)).surface)};
    }
    template <auto kCap>
    static Made besideCap() {
        Dag_node *const outline = ring(), *const path = line({{0, 0, 0}, {0, 9, 0}});
        auto made = std::make_unique<Extrude>();
        made->shape = on(outline), made->path = on(path), made->caps = 2;
        return {{outline, path}, besideFace((install(std::move(made)).*kCap).value)};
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
    template <int kWhich>
    static Made copyBesideHalves() {
        const auto [right, left] = halves();
        Dag_node* const tile = sheet({0, 0, 1}, {1, 0, 0}, {0, 1, 0});
        auto made = std::make_unique<SurfaceArray>();
        made->sources = {tile}, made->path = {middleOf(right), middleOf(left)};
        made->across.count = 2, made->across.sides = SurfacePlaces::First;
        made->across.direction = SurfacePlaces::AlongV, made->across.extent[0] = 0.6;
        made->offset[1] = 0.3, made->offset[2] = 0.5;
        return {{right, left, tile}, install(std::move(made)).copies[kWhich].value};
    }
    static Made badgeOverHalves() {
        const auto [right, left] = halves();
        Dag_node* const badge = sheet({-1, -1, 40}, {3, 0, 0}, {0, 1, 0});
        auto made = std::make_unique<Deform>();
        made->rig = DeformRig::Conform, made->placement = {.along = 2, .across = 1, .up = 0.5};
        made->targets = {DagNodeInstance(badge)};
        made->onto = {DagNodeInstance(right), DagNodeInstance(left)};
        return {{right, left, badge}, install(std::move(made)).results()[0]};
    }

    static Made badgeOnMesh() {
        const float corners[] = {-9, -9, 0, 9, -9, 0, 9, 9, 0, -9, 9, 0};
        const int32_t triangles[] = {0, 1, 2, 0, 2, 3};
        Dag_node* const ground = DAG_new_mesh(MO_meshCreateFromArrays(4, corners, 2, triangles), "ground");
        DAG_insert_below(VO_getWorld(), ground);
        Dag_node* const badge = sheet({-1, -1, 40}, {3, 0, 0}, {0, 1, 0});
        auto made = std::make_unique<Deform>();
        made->rig = DeformRig::Conform, made->placement = {.along = 2, .across = 1, .up = 0.5};
        made->targets = {DagNodeInstance(badge)}, made->onto = {DagNodeInstance(ground)};
        return {{badge, ground}, install(std::move(made)).results()[0]};
    }

    static std::string turnRound(Dag_node* node, std::mt19937& random) {
        if (DAG_get_mesh(node))  // it has no parameters
            return DAG_show_other_side(node), DAG_show_other_side(node), "mesh turned round twice; ";
        if (!DAG_get_zq_surface(node))
            return MO_reverse_curve(DAG_get_spline_surface(node)), "curve reversed; ";
        const UvChange all[] = {UvChange::ReverseU, UvChange::ReverseV, UvChange::Swap};
        const auto way = random() % 3;
        mo_srf_node_reverse_dir(node, all[way]);
        return DAG_get_name(node) + std::string(" with other u and v ") + std::to_string(way) + "; ";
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
        {"beside a disc", besideDisc},
        {"beside a first cap", besideCap<&Extrude::frontCap>},
        {"beside a last cap", besideCap<&Extrude::backCap>},
        {"two sheets", offsetOfTwo},
        {"copy on a surface point", copyOnPoint},
        {"wall over two halves", wallOverHalves},
        {"copy where halves meet", copyWhereHalvesMeet},
        {"badge over two halves", badgeOverHalves},
        {"badge on a mesh", badgeOnMesh},
        {"copy beside the first half", copyBesideHalves<1>},
        {"copy beside the second half", copyBesideHalves<5>},
        {"sheets in a pinwheel", offsetOfAPinwheel},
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
                } else if (what == 2) {
                    edit([&] {
                        told += turnRound(made.inputs[random() % made.inputs.size()], random);
                        MSG_send_update();
                    });
                    ++done, undone = 0;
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

/// Its shape alone turns: no transform tells.
TEST_F(KeptSides, BesideADiscThatIsDrawnAnew) {
    const Made offset = besideDisc();
    const double centre[] = {0, 0, 0};
    for (const int axis : {0, 2})
        for (int step = 1; step <= 12; ++step) {
            AffineMatrix turn;
            turn.rotate(qxLinear::Normal::axis(axis), step * M_PI / 6);
            const qxLinear::Vector normal = qxLinear::Vector(0, 1, 0) * turn;
            DAG_replace_zq_spline(offset.inputs[0], zq_bs_cir_CrN(centre, 5, normal.data()));
            MSG_send_dag_modified(offset.inputs[0]), MSG_send_update();
            EXPECT_LT(distance(placeOf(offset), Point(normal * 2)), 1e-3) << axis << ' ' << step;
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

namespace {

/// What stands on two halves in a row, near the places that it had over one of them.
class KeptSidesOnHalves : public KeptSides {
 protected:
    using Contacts = std::vector<Input<MoContact>>;
    using Results = std::function<std::vector<Dag_node*>()>;
    struct Kind {
        const char* name;
        Results (*make)(const Contacts& halves);
    };

    static std::vector<Point> placesOf(const std::vector<Dag_node*>& results, double fromX, double toX) {
        std::vector<Point> places;
        for (Dag_node* node : results)
            if (const ZqOwned<zq_surface> surface = node ? MO_copy_world_surface(node) : nullptr)
                for (int i = 0; i <= 20; ++i)
                    for (int j = 0; j <= 20; ++j) {
                        const Point place =
                            nurbs::pointAt(*surface, std::lerp(surface->u.start(), surface->u.end(), i / 20.),
                                           std::lerp(surface->v.start(), surface->v.end(), j / 20.));
                        if (place.x() > fromX && place.x() < toX) places.push_back(place);
                    }
        return places;
    }
    static double awayFrom(const std::vector<Dag_node*>& results, const std::vector<Point>& places,
                           bool mayBeMirrored) {
        double most = places.empty() ? HUGE_VAL : 0;
        for (const Point& place : places) {
            double least = HUGE_VAL;
            for (Dag_node* node : results)
                for (const double side : {1., -1.}) {
                    const ZqOwned<zq_surface> surface = node ? MO_copy_world_surface(node) : nullptr;
                    const Point there(place.x(), side * place.y(), place.z());
                    double uv[2];
                    if ((side > 0 || mayBeMirrored) && surface &&
                        qxZQ::closestPoint(surface.get(), there.data(), uv) == 0)
                        least = std::min(least, distance(there, nurbs::pointAt(*surface, uv[0], uv[1])));
                }
            most = std::max(most, least);
        }
        return most;
    }
};

}  // namespace

TEST_F(KeptSidesOnHalves, WhicheverOfThemIsTurnedReplacedOrTakenAway) {
    const Kind kinds[] = {
        {"rolled edge",
         [](const Contacts& halves) -> Results {
             auto made = std::make_unique<TubeFlange>();
             made->edges = halves;
             made->radius.add(0, 0.5), made->angle.add(0, 60), made->length.add(0, 1);
             return [&its = install(std::move(made))] { return std::vector{its.sheet.value}; };
         }},
        {"fillet flange",
         [](const Contacts& halves) -> Results {
             auto made = std::make_unique<FilletFlange>();
             made->edges = halves, made->standsOnSurface = true;
             made->settings.radius = 0.5, made->length.add(0, 1);
             return [&its = install(std::move(made))] { return std::vector{its.flange.value}; };
         }},
        {"wall",
         [](const Contacts& halves) -> Results {
             auto made = std::make_unique<Draft>();
             made->curves = halves, made->standsOnSurface = true;
             made->angle.add(0, 20), made->height.add(0, 2);
             return [&its = install(std::move(made))] {
                 return std::vector<Dag_node*>(its.walls.begin(), its.walls.end());
             };
         }},
        {"tube",
         [](const Contacts& halves) -> Results {
             auto made = std::make_unique<TubularOffset>();
             made->edges = halves;
             made->radius.add(0, 0.5), made->above = 0.5, made->aside = 0.5;
             return [&its = install(std::move(made))] {
                 return std::vector<Dag_node*>(its.tubes.begin(), its.tubes.end());
             };
         }},
        {"accelerated surface",
         [](const Contacts& halves) -> Results {
             auto made = std::make_unique<AcceleratedSurface>();
             made->contacts = halves, made->length = 1;
             return [&its = install(std::move(made))] {
                 return std::vector<Dag_node*>(its.surfaces.begin(), its.surfaces.end());
             };
         }},
        {"copies on a path",
         [](const Contacts& halves) -> Results {
             auto made = std::make_unique<PathArray>();
             made->sources = {sheet({-0.5, -0.5, 1}, {1, 0, 0}, {0, 1, 0})};
             made->path = halves, made->isByCount = false, made->PathStretch::spacing = 3;
             return [&its = install(std::move(made))] {
                 std::vector<Dag_node*> copies;
                 for (const ArrayCopy& copy : its.copies) copies.push_back(copy.value);
                 return copies;
             };
         }},
        {"copies across surfaces",
         [](const Contacts& halves) -> Results {
             auto made = std::make_unique<SurfaceArray>();
             made->sources = {sheet({-0.5, -0.5, 1}, {1, 0, 0}, {0, 1, 0})};
             made->path = halves, made->rows = {.spacing = 3};
             made->across.count = 2, made->across.sides = SurfacePlaces::First;
             made->across.direction = SurfacePlaces::AlongV, made->across.extent[0] = 0.6;
             return [&its = install(std::move(made))] {
                 std::vector<Dag_node*> copies;
                 for (const ArrayCopy& copy : its.copies) copies.push_back(copy.value);
                 return copies;
             };
         }},
    };
    using Change = void (*)(Dag_node*);
    const std::pair<const char*, Change> changes[] = {
        {"turned in u", [](Dag_node* half) { mo_srf_node_reverse_dir(half, UvChange::ReverseU); }},
        {"turned in v", [](Dag_node* half) { mo_srf_node_reverse_dir(half, UvChange::ReverseV); }},
        {"swapped", [](Dag_node* half) { mo_srf_node_reverse_dir(half, UvChange::Swap); }},
        {"mirrored",
         [](Dag_node* half) {
             DagTransform mirror;
             mirror.scale[1] = -1;
             DAG_transform_set(half, mirror), MSG_send_dag_modified(half);
         }},
        {"replaced by one that was drawn from the other end",
         [](Dag_node* half) {
             const double x = at(*DAG_get_zq_surface(half), 1, 0)[0];
             const CommandThing other(middleOf(sheet({0, 9, 0}, {x, 0, 0}, {0, -18, 0})));
             for (MO_Command* command : MO_commands())
                 EXPECT_TRUE(MO_cmd_replace(command, CommandThing(middleOf(half)), other));
         }},
        {"deleted", [](Dag_node* half) { DAG_delete_node(half); }},
    };
    for (const Kind& kind : kinds)
        for (const int which : {0, 1})
            for (const auto& [name, change] : changes) {
                SCOPED_TRACE(std::string(kind.name) + " where half " + std::to_string(which) + " is " + name);
                const auto both = halves();
                const Results results = kind.make({middleOf(both[0]), middleOf(both[1])});
                const bool isDeleted = std::string(name) == "deleted";
                const std::vector<Point> before = isDeleted
                                                      ? placesOf(results(), which ? 1 : -8, which ? 8 : -1)
                                                      : placesOf(results(), -10, 10);
                EXPECT_FALSE(before.empty());
                edit([&] { change(both[which]), MSG_send_update(); });
                for (const MO_Command* command : MO_commands()) EXPECT_EQ(command->status, 0);
                EXPECT_LT(awayFrom(results(), before, !isDeleted && !std::string(name).starts_with("turned")),
                          0.01);
                TearDown(), SetUp();
            }
}

namespace {

/// Results of results: the first ones lie outside of the group that the inputs are in.
class KeptSidesInChains : public KeptSides {
 protected:
    struct First {
        std::vector<Dag_node*> inputs;
        Dag_node* result;
    };
    static MoContact middleOf(Dag_node* node) {
        const zq_surface& surface = *DAG_get_zq_surface(node);
        return MoContact(DagNodeInstance(node), MO_CmdContact::AtV,
                         std::lerp(surface.v.start(), surface.v.end(), 0.4));
    }

    template <class Tool>
    static First offsetSheet() {
        Dag_node* const floor = sheet({1, 2, 0}, {9, 0, 0}, {0, 9, 0});
        auto made = std::make_unique<Tool>();
        made->distance = 3;
        if constexpr (std::is_same_v<Tool, Offset>)
            return made->surfaces.emplace_back().surface = floor,
                   First{{floor}, install(std::move(made)).results()[0]};
        else
            return made->surfaces.emplace_back(DagNodeInstance(floor)),
                   First{{floor}, install(std::move(made)).resultsOn(0)[0]};
    }
    static First revolvedLine() {
        Dag_node* const profile = line({{4, 0, 1}, {6, 0, 6}});
        auto made = std::make_unique<Revolve>();
        made->profiles = {on(profile)}, made->to = M_PI / 2;
        return {{profile}, install(std::move(made)).profiles[0].surfaces[0]};
    }
    static First extrudedArc() {
        const double centre[] = {1, 2, 0}, up[] = {0, 0, 1}, start[] = {8, 2, 0};
        Dag_node *const shape = add(zq_bs_carc_ang(centre, up, 7, start, 0, 2)), *const path = line(
                                                                                     {{0, 0, 1}, {0, 0, 9}});
        auto made = std::make_unique<Extrude>();
        made->shape = on(shape), made->path = on(path), made->form = ExtrudeForm::Flat;
        return {{shape, path}, install(std::move(made)).surface};
    }
    static First skinOfLines() {
        Dag_node *const first = line({{0, 0, 1}, {9, 0, 2}}), *const second = line({{0, 9, 1}, {9, 9, 4}});
        auto made = std::make_unique<Skin>();
        made->sections = {on(first), on(second)};
        return {{first, second}, install(std::move(made)).surface};
    }
    /// Their normals are outside in a mirror as well, or what runs up goes on doing so.
    static First tubeAlongALine() {
        Dag_node* const rail = line({{1, 2, 5}, {9, 4, 5}});
        auto made = std::make_unique<TubeSurface>();
        made->rail = {on(rail)}, made->radius.add(0, 2);
        return {{rail}, install(std::move(made)).surface};
    }
    static First flangeOfASheet() {
        Dag_node* const floor = sheet({1, 2, 5}, {9, 0, 0}, {0, 9, 0});
        auto made = std::make_unique<FilletFlange>();
        made->edges = {MoContact(DagNodeInstance(floor), MO_CmdContact::AtV, 0)};
        made->standsOnSurface = true, made->settings.radius = 1, made->length.add(0, 8);
        return {{floor}, install(std::move(made)).flange.value};
    }
    static First offsetArch() {
        Dag_node* const curve = arch(0);
        return {{curve}, offset<Offset>(curve)};
    }
    static First offsetLine() {
        Dag_node* const curve = line({{1, 2, 0}, {9, 4, 0}});
        return {{curve}, offset<Offset>(curve)};
    }
};

}  // namespace

TEST_F(KeptSidesInChains, WhenTheGroupOfTheFirstInputsIsMirroredOrTurned) {
    using Make = Dag_node* (*)(Dag_node*);
    const std::pair<const char*, First (*)()> firsts[] = {
        {"offset", offsetSheet<Offset>}, {"offset tool", offsetSheet<SurfaceOffsetTool>},
        {"revolve", revolvedLine},       {"extrusion", extrudedArc},
        {"skin", skinOfLines},           {"tube", tubeAlongALine},
        {"flange", flangeOfASheet},      {"curve offset", offsetArch},
        {"line offset", offsetLine},
    };
    const std::pair<const char*, Make> onSurfaces[] = {
        {"offset",
         [](Dag_node* on) {
             auto made = std::make_unique<Offset>();
             made->surfaces.emplace_back().surface = on;
             return install(std::move(made)).results()[0];
         }},
        {"offset tool",
         [](Dag_node* on) {
             auto made = std::make_unique<SurfaceOffsetTool>();
             made->surfaces.emplace_back(DagNodeInstance(on));
             return install(std::move(made)).resultsOn(0)[0];
         }},
        {"variable offset",
         [](Dag_node* on) {
             auto made = std::make_unique<VariableSurfaceOffset>();
             made->surfaces = {DagNodeInstance(on)};
             for (int i = 0; i < 4; ++i) made->distances[i] = 1 + 0.2 * i;
             return install(std::move(made)).result.value;
         }},
        {"rolled edge",
         [](Dag_node* on) {
             auto made = std::make_unique<TubeFlange>();
             made->edges = {middleOf(on)};
             made->radius.add(0, 0.5), made->angle.add(0, 60), made->length.add(0, 1);
             return install(std::move(made)).sheet.value;
         }},
        {"fillet flange",
         [](Dag_node* on) {
             auto made = std::make_unique<FilletFlange>();
             made->edges = {middleOf(on)}, made->standsOnSurface = true;
             made->settings.radius = 0.5, made->length.add(0, 1);
             return install(std::move(made)).flange.value;
         }},
        {"wall",
         [](Dag_node* on) {
             auto made = std::make_unique<Draft>();
             made->curves = {middleOf(on)}, made->standsOnSurface = true;
             made->angle.add(0, 20), made->height.add(0, 2);
             return install(std::move(made)).walls[0].value;
         }},
        {"tube",
         [](Dag_node* on) {
             auto made = std::make_unique<TubularOffset>();
             made->edges = {middleOf(on)};
             made->radius.add(0, 0.5), made->above = 0.5, made->aside = 0.5;
             return install(std::move(made)).tubes[0].value;
         }},
        {"accelerated surface",
         [](Dag_node* on) {
             auto made = std::make_unique<AcceleratedSurface>();
             made->contacts = {middleOf(on)}, made->length = 1;
             return install(std::move(made)).surfaces[0].value;
         }},
        {"tube along a line nearer to one end",
         [](Dag_node* on) {
             const zq_surface& ground = *DAG_get_zq_surface(on);
             auto made = std::make_unique<TubeSurface>();
             made->rail = {MoContact(DagNodeInstance(on), MO_CmdContact::AtV,
                                     std::lerp(ground.v.start(), ground.v.end(), 0.2))};
             made->radius.add(0, 0.5);
             return install(std::move(made)).surface.value;
         }},
        {"badge",
         [](Dag_node* on) {
             auto made = std::make_unique<Deform>();
             made->rig = DeformRig::Conform, made->placement.up = 0.5;
             const double corner[] = {-0.5, -0.5, 40}, right[] = {0.5, -0.5, 40}, left[] = {-0.5, 0.5, 40};
             Dag_node* const badge =
                 commands_test::put(DAG_new_surface_node(zq_srf_pln(corner, right, left), "badge"));
             made->targets = {DagNodeInstance(badge)}, made->onto = {DagNodeInstance(on)};
             return install(std::move(made)).results()[0];
         }},
        {"copies on a path",
         [](Dag_node* on) {
             auto made = std::make_unique<PathArray>();
             const double corner[] = {-0.5, -0.5, 0}, right[] = {0.5, -0.5, 0}, left[] = {-0.5, 0.5, 0};
             made->sources = {
                 commands_test::put(DAG_new_surface_node(zq_srf_pln(corner, right, left), "tile"))};
             made->path = {middleOf(on)}, made->isByCount = true, made->PathStretch::count = 3;
             return install(std::move(made)).copies[1].value;
         }},
    };
    const std::pair<const char*, Make> onCurves[] = {
        {"curve offset", offset<Offset>},
        {"chain offset", offset<CurveOffsetTool>},
    };
    const auto test = [&](const auto& first, const auto& second) {
        for (int way = 0; way < 12; ++way) {
            const int axis = way % 3;
            const bool isInside = way % 6 > 2, isTurned = way > 5;
            SCOPED_TRACE(std::string(second.first) + " on " + first.first + (isInside ? " inside" : "") +
                         (isTurned ? ", turned about " : ", mirrored in ") + "xyz"[axis]);
            const First made = first.second();
            Dag_node* const result = second.second(made.result);
            Dag_node* const group = DAG_new_node("group");
            DAG_insert_beside(VO_getWorld(), group);
            for (Dag_node* input : made.inputs) DAG_group_general(group, input, true, true);
            if (isInside) DAG_group_general(group, made.result, true, true);
            MSG_send_update();
            Made all{{group}, result};
            const Point before = placeOf(all);
            const auto moveIt = [&] {
                edit([&] {
                    DagTransform to = DAG_transform_get(all.inputs[0]);
                    if (isTurned)
                        to.rotation[axis] = 180 - to.rotation[axis];
                    else
                        to.scale[axis] *= -1;
                    DAG_transform_set(all.inputs[0], to);
                    MSG_send_dag_modified(all.inputs[0]), MSG_send_update();
                });
            };
            const auto expectThere = [&](const char* when) {
                MSG_send_update();
                EXPECT_LT(distance(placeOf(all), before), 1e-3) << when;
            };
            moveIt(), expectThere("moved");
            moveIt(), expectThere("and back");
            undo(), expectThere("undone");
            undo(), expectThere("both undone");
            redo(), expectThere("done again");
            DAG_set_name(group, "group"), DAG_set_name(result, "result");
            VO_Universe* read = nullptr;
            commands_test::readBack(read);
            all = {{commands_test::findNamed("group")}, commands_test::findNamed("result")};
            expectThere("stored");
            moveIt(), expectThere("and back after that");
            qxUndo::getInstalledManager()->clear();
            VO_freeUniverse(&read, false);
            VO_setUniverse(m_universe);
            TearDown(), SetUp();
        }
    };
    for (const auto& first : firsts)
        if (first.second == offsetArch || first.second == offsetLine)
            for (const auto& second : onCurves) test(first, second);
        else
            for (const auto& second : onSurfaces) test(first, second);
}

/// What they know of their side is still about the side that users see.
TEST_F(KeptSidesInChains, WhereATurnedSheetGivesWayToItsCopy) {
    const std::pair<const char*, First (*)()> kinds[] = {
        {"offset", offsetSheet<Offset>},
        {"offset tool", offsetSheet<SurfaceOffsetTool>},
        {"variable offset",
         [] {
             Dag_node* const floor = sheet({1, 2, 0}, {9, 0, 0}, {0, 9, 0});
             auto made = std::make_unique<VariableSurfaceOffset>();
             made->surfaces = {DagNodeInstance(floor)};
             std::ranges::fill(made->distances, 3);
             return First{{floor}, install(std::move(made)).result.value};
         }},
    };
    for (const auto& [name, make] : kinds)
        for (const bool isTurnedAgain : {false, true}) {
            SCOPED_TRACE(std::string(name) + (isTurnedAgain ? ", the copy turned back" : ""));
            const auto [inputs, result] = make();
            const auto heightOf = [&] { return at(*MO_copy_world_surface(result), 0.5, 0.5)[2]; };
            const double before = heightOf();
            ASSERT_NEAR(std::abs(before), 3, 1e-6);
            edit([&] { mo_srf_node_reverse_dir(inputs[0], UvChange::ReverseU), MSG_send_update(); });
            EXPECT_NEAR(heightOf(), before, 1e-6) << "turned round";
            edit([&] {
                Dag_node* const copy =
                    DAG_new_surface_node(zq_srf_copy(DAG_get_zq_surface(inputs[0])), "copy");
                DAG_insert_below(VO_getWorld(), copy);
                if (isTurnedAgain) mo_srf_node_reverse_dir(copy, UvChange::ReverseU);
                const DagNodeInstance former(inputs[0]), now(copy);
                bool isReplaced = false;
                for (MO_Command* command : MO_commands())
                    isReplaced |= MO_cmd_replace(command, CommandThing(former), CommandThing(now)) ||
                                  MO_cmd_replace(command, CommandThing(inputs[0]), CommandThing(copy));
                EXPECT_TRUE(isReplaced);
                MSG_send_update();
            });
            EXPECT_NEAR(heightOf(), before, 1e-6) << "replaced";
        }
}

/// In between their results are other shapes.
TEST_F(KeptSidesInChains, WhenTheFirstInputsAreMirroredAsOneAndBackOneByOne) {
    for (First (*const make)() : {extrudedArc, skinOfLines})
        for (const int axis : {0, 1, 2})
            for (const bool isFirstLast : {false, true}) {
                SCOPED_TRACE((make == skinOfLines ? "skin " : "extrusion ") + std::to_string(axis) +
                             (isFirstLast ? ", the first one last" : ""));
                First made = make();
                auto raised = std::make_unique<Offset>();
                raised->surfaces.emplace_back().surface = made.result;
                Dag_node* const result = install(std::move(raised)).results()[0];
                const Point before = placeOf({made.inputs, result});
                const auto setScale = [=](Dag_node* node, double scale) {
                    DagTransform to;
                    to.scale[axis] = scale;
                    DAG_transform_set(node, to);
                    MSG_send_dag_modified(node);
                };
                for (Dag_node* input : made.inputs) setScale(input, -1);
                MSG_send_update();
                if (isFirstLast) std::ranges::reverse(made.inputs);
                for (Dag_node* input : made.inputs) setScale(input, 1), MSG_send_update();
                EXPECT_LT(distance(placeOf({made.inputs, result}), before), 1e-3);
                EXPECT_FALSE(DagNodeInstance(made.result).isFlipped());
            }
}

/// They don't tell how results lay to their inputs. What stands on these stays where it was seen, and is mirrored from there.
TEST_F(KeptSidesInChains, ThatAnOlderFileHas) {
    Dag_node* const group = DAG_new_node("group");
    DAG_insert_beside(VO_getWorld(), group);
    Dag_node* const floor = sheet({1, 2, 0}, {9, 0, 0}, {0, 9, 0});
    DAG_group_general(group, floor, true, true);
    const auto setWidth = [](Dag_node* its, double scale) {
        DagTransform to;
        to.scale[0] = scale;
        DAG_transform_set(its, to);
        MSG_send_dag_modified(its), MSG_send_update();
    };
    setWidth(group, -1);
    const auto offsetOf = [](Dag_node* node) {
        auto made = std::make_unique<Offset>();
        made->surfaces.emplace_back().surface = node;
        return install(std::move(made)).results()[0];
    };
    Dag_node *const first = offsetOf(floor), *const second = offsetOf(first);
    DAG_set_name(second, "result");
    ASSERT_TRUE(DAG_find_hanger(first, HL_TO_FIRST_INPUT));
    MO_hang_matrix(first, HL_TO_FIRST_INPUT, {});
    const Point before = placeOf({{group}, second});
    VO_Universe* read = nullptr;
    commands_test::readBack(read);
    const Made now{{commands_test::findNamed("group")}, commands_test::findNamed("result")};
    for (const double scale : {1, -1}) {
        setWidth(now.inputs[0], scale);
        EXPECT_LT(distance(placeOf(now), before), 1e-3) << scale;
    }
    qxUndo::getInstalledManager()->clear();
    VO_freeUniverse(&read, false);
    VO_setUniverse(m_universe);
}
