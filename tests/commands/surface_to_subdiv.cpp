// Surfaces become a subdivision body that follows them.
#include "commands/subdiv/surface_to_subdiv.h"

#include "../bodies/bodies.h"
#include "application/change.h"
#include "bodies/subdiv_edits.h"
#include "commands/commands.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/subdiv/align.h"
#include "commands/subdiv/symmetry.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/look/colour.h"
#include "scene/look/render_info.h"
#include "scene/places/transform.h"
#include "scene/shapes/surface_curves.h"

namespace {

using qxDMD::Subdiv;
using qxLinear::Point;

// Builds panels, runs a SurfaceToSubdiv on them and measures how far the resulting body lies from
// them. Tests change panels within edit(), so that undo() can take the change back, and send a
// message for the changed node before MSG_send_update lets the command follow.
class SurfacesToSubdiv : public Bodies {
 protected:
    /// A square of a bent sheet with sides of length 4, whose lower corner lies at x.
    static Dag_node* sheet(double x) {
        // One cubic span each way, with four by four control points. x is linear in u, so u = 0.5
        // lies at x + 2. The two middle rows are raised by 1, which lifts the middle of the sheet
        // to 0.75.
        zq_surface* surface = zq_bld_srf(3, 3, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        surface->u.knots = surface->v.knots = {0, 0, 0, 1, 1, 1};
        for (int j = 0; j < 4; ++j)
            for (int i = 0; i < 4; ++i) {
                const double at[] = {x + 4. * i / 3, 4. * j / 3, j == 1 || j == 2 ? 1. : 0.};
                std::copy_n(at, 3, surface->cv(i, j));
            }
        Dag_node* node = DAG_new_surface_node(surface, "sheet");
        DAG_insert_beside(VO_getWorld(), node);
        return node;
    }
    // Adds, installs and executes the command in one undoable edit, and expects the given status,
    // so failures can be tested too.
    SurfaceToSubdiv& install(std::vector<Input<DagNodeInstance>> surfaces, int status = 0) {
        auto made = std::make_unique<SurfaceToSubdiv>();
        made->surfaces = std::move(surfaces);
        // Taken before the pointer is moved into the record. The object itself doesn't move, so
        // the reference holds as long as the record keeps it.
        SurfaceToSubdiv& command = *made;
        edit([&] {
            MO_Command* record = MO_cmd_add(SurfaceToSubdiv::kNumber, std::move(made));
            EXPECT_TRUE(MO_cmd_install(record));
            EXPECT_EQ(MO_cmd_execute(record), status);
            MSG_send_update();
        });
        return command;
    }
    /// A floor and two walls, symmetric about x = 0.
    static std::vector<Input<DagNodeInstance>> channel() {
        // The three points of a panel are its corner and the ends of its u and v sides, not
        // directions. They are ordered so that u times v points into the channel on all three: up
        // from the floor, towards x = 0 from the walls.
        const Point corners[][3] = {{{-30, 0, 0}, {30, 0, 0}, {-30, 80, 0}},
                                    {{30, 0, 0}, {30, 0, 50}, {30, 80, 0}},
                                    {{-30, 0, 50}, {-30, 0, 0}, {-30, 80, 50}}};
        std::vector<Input<DagNodeInstance>> panels;
        for (const auto& [from, alongU, alongV] : corners) {
            Dag_node* node =
                DAG_new_surface_node(zq_srf_pln(from.data(), alongU.data(), alongV.data()), "panel");
            DAG_insert_beside(VO_getWorld(), node);
            panels.emplace_back(DagNodeInstance(node));
        }
        return panels;
    }
    // Sets the whole transform and doesn't add to the one before: a move to 20 and then to 45 ends
    // at 45. The node is only reported as changed; callers send the update themselves.
    static void move(Dag_node* node, double z, double degreesAboutY) {
        DagTransform moved;
        moved.translation[2] = z, moved.rotation[1] = degreesAboutY;
        DAG_transform_set(node, moved);
        MSG_send_dag_modified(node);
    }
    /// Of its surfaces from the nearest of those that it was made from, at most.
    static double awayFromAll(const SurfaceToSubdiv& command) {
        double most = 0;
        Subdiv::get(command.body)->eachFace([&](const qxDMD::SubdivFace& face) {
            const auto patch = MO_copy_world_surface(face.node);
            double point[3], uv[2], least = HUGE_VAL;
            zq_eval_srf_0(0.4, 0.4, patch.get(), point);
            for (const DagNodeInstance& surface : command.surfaces) {
                // The panel's surface is read as it is, without the transform of its node, while
                // the point is in the world. This measure therefore suits panels whose nodes
                // haven't been moved; awayFrom copies its surface into the world and suits the
                // others.
                const zq_surface* const its = DAG_get_zq_surface(surface.node());
                zq_cls_pt_srf(its, point, uv);
                least = std::min(least, zq_pt_to_srf_error(its, point, uv));
            }
            most = std::max(most, least);
        });
        return most;
    }
    /// Of the body's surfaces from a surface, at most.
    static double awayFrom(const Dag_node* sheet, const Dag_node* body) {
        double most = 0;
        Subdiv::get(body)->eachFace([&](const qxDMD::SubdivFace& face) {
            const auto surface = MO_copy_world_surface(face.node);
            double point[3], uv[2];
            zq_eval_srf_0(0.4, 0.4, surface.get(), point);
            const auto there = MO_copy_world_surface(sheet);
            zq_cls_pt_srf(there.get(), point, uv);
            most = std::max(most, zq_pt_to_srf_error(there.get(), point, uv));
        });
        return most;
    }
};

// A length of one square and a half is a tie when it is rounded to whole squares. Turning the
// panels changes the last digits of their coordinates, which must not tip the count from one to
// two or back, so the cells are compared exactly.
TEST_F(SurfacesToSubdiv, KeepsItsSquaresWhereverItStands) {
    // Three squares of a grid: half a side is as long as one square and a half.
    std::vector<Input<DagNodeInstance>> squares;
    for (const auto& [x, y] : {std::pair(0., 0.), {50., 0.}, {0., 50.}}) {
        const double from[] = {x, y, 0}, alongU[] = {x + 50, y, 0}, alongV[] = {x, y + 50, 0};
        Dag_node* node = DAG_new_surface_node(zq_srf_pln(from, alongU, alongV), "square");
        DAG_insert_beside(VO_getWorld(), node);
        squares.emplace_back(DagNodeInstance(node));
    }
    SurfaceToSubdiv& command = install(squares);
    const std::vector<int32_t> before = command.cells;
    for (const double degrees : {10., 77., 145.}) {
        DagTransform turned;
        // The same angle about all three axes, so no side stays parallel to an axis. Each round
        // replaces the turn before it.
        for (double& angle : turned.rotation) angle = degrees;
        for (const DagNodeInstance& square : squares) {
            DAG_transform_set(square.node(), turned);
            MSG_send_dag_modified(square.node());
        }
        MSG_send_update();
        EXPECT_EQ(command.cells, before) << degrees;
    }
}

TEST_F(SurfacesToSubdiv, TheBodyFollows) {
    Dag_node* const surface = sheet(0);
    SurfaceToSubdiv& command = install({DagNodeInstance(surface)});
    Dag_node* const body = command.body;
    ASSERT_TRUE(Subdiv::get(body));
    EXPECT_LT(awayFrom(surface, body), command.tolerance);

    // A copy of the cage, since the body's own changes with the next update.
    const Subdiv::Cage before = Subdiv::get(body)->getControlCage();
    edit([&] {
        DagTransform moved;
        moved.translation[2] = 5;
        DAG_transform_set(surface, moved);
        MSG_send_dag_modified(surface);
        MSG_send_update();
    });
    EXPECT_EQ(command.body.value, body);
    // A plain move keeps the squares: there are as many vertices as before, and the first is 5
    // higher. The body's node stays the same one, so others may go on referring to it.
    EXPECT_EQ(Subdiv::get(body)->getControlCage().vertexCount(), before.vertexCount());
    EXPECT_NEAR(Subdiv::get(body)->getControlCage().vertex(0)[2], before.vertex(0)[2] + 5, 1e-6);
    EXPECT_LT(awayFrom(surface, body), command.tolerance);
    undo();
    EXPECT_EQ(Subdiv::get(body)->getControlCage().vertex(0), before.vertex(0));

    // A finer tolerance needs more squares. Here the cage is built anew, yet within the same body
    // node.
    edit([&] { change(&command, &SurfaceToSubdiv::tolerance, 1e-4), MSG_send_update(); });
    EXPECT_GT(Subdiv::get(body)->getControlCage().vertexCount(), before.vertexCount());
    EXPECT_LT(awayFrom(surface, body), 1e-4);
}

TEST_F(SurfacesToSubdiv, TheBodyShowsTheSideThatUsersSee) {
    Dag_node* const surface = sheet(0);
    const SurfaceToSubdiv& command = install({DagNodeInstance(surface)});
    // Adds up the heights of the faces' normals, turned round where a face's orientation flag is
    // set, so the sign tells which side of the body is shown whichever way its patches run.
    const auto up = [&] {
        double sum = 0;
        Subdiv::get(command.body)->eachFace([&](const qxDMD::SubdivFace& face) {
            const auto its = MO_copy_world_surface(face.node);
            double point[3], u[3], v[3], normal[3];
            zq_eval2_1normal(0.5, 0.5, its.get(), ZQ_AFTER, point, u, v, normal);
            sum += DAG_get_surface_orientation(face.node) ? -normal[2] : normal[2];
        });
        return sum > 0;
    };
    const bool before = up();
    // The first round turns the sheet over and the second turns it back. `before != isOther` is
    // thus the opposite of before, then before itself.
    for (const bool isOther : {true, false}) {
        edit([&] { DAG_show_other_side(surface), MSG_send_update(); });
        EXPECT_EQ(up(), before != isOther);
        EXPECT_LT(awayFrom(surface, command.body), command.tolerance);
    }
}

// Two panels, 5 by 10, share the y axis as a ridge. Each falls by half of the given angle, hence
// the division by 360: for 40 degrees each is 20 degrees below the level.
TEST_F(SurfacesToSubdiv, PanelsMayMeetAlongALine) {
    for (const double degrees : {10., 20., 40., 70.}) {
        std::vector<Input<DagNodeInstance>> panels;
        for (const int side : {-1, 1}) {
            const double x = side * 5 * std::cos(degrees * M_PI / 360),
                         z = -5 * std::sin(degrees * M_PI / 360);
            const double corner[] = {0, 0, 0}, along[] = {0, 10, 0}, across[] = {x, 0, z};
            // The sides change places on the left so that both normals point up. Along times
            // across does so for negative x, across times along for positive x.
            Dag_node* node = DAG_new_surface_node(
                side < 0 ? zq_srf_pln(corner, along, across) : zq_srf_pln(corner, across, along), "panel");
            DAG_insert_beside(VO_getWorld(), node);
            panels.emplace_back(DagNodeInstance(node));
        }
        SurfaceToSubdiv& command = install(panels);
        EXPECT_TRUE(command.body) << degrees;
        EXPECT_LT(command.deviation, command.tolerance) << degrees;
    }
}

/// A pipe, and a sheet that is folded in itself: one surface each.
TEST_F(SurfacesToSubdiv, SurfacesMayBeSeveralPanels) {
    const double from[] = {0, 0, 0}, to[] = {0, 0, 80};
    zq_surface* const folded = zq_bld_srf(3, 1, 1, 3, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    // Degree 1 with a knot at each control point, so the sheet has sharp folds at u = 1 and u = 2,
    // between two walls 40 high and a floor 60 wide.
    folded->u.knots = {0, 1, 2, 3}, folded->v.knots = {0, 1};
    constexpr double kProfile[][2] = {{0, 40}, {0, 0}, {60, 0}, {60, 40}};
    for (int i = 0; i < 4; ++i)
        for (const int j : {0, 1}) {
            const double at[] = {kProfile[i][0], 90. * j, kProfile[i][1]};
            std::copy_n(at, 3, folded->cv(i, j));
        }
    for (zq_surface* const surface : {zq_srf_cyl(from, to, 30), folded}) {
        Dag_node* const node = DAG_new_surface_node(surface, "whole");
        DAG_insert_beside(VO_getWorld(), node);
        const SurfaceToSubdiv& command = install({DagNodeInstance(node)});
        EXPECT_LT(awayFrom(node, command.body), command.tolerance);
        // Sharp folds could also be met by ever smaller squares within the tolerance. The limit on
        // faces makes sure that the surface is divided at its folds instead.
        EXPECT_LT(Subdiv::get(command.body)->getControlCage().faceCount(), 200);
    }
}

TEST_F(SurfacesToSubdiv, SizeDoesntMatter) {
    for (const double size : {0.5, 2., 20.}) {
        std::vector<Input<DagNodeInstance>> panels;
        // A step of three panels: a tread, a riser half as high and another tread. For size 2 they
        // run from x = 0 to 2, up to z = 1, and on to x = 4.
        const Point starts[] = {{0, 0, 0}, {size, 0, 0}, {size, 0, size / 2}},
                    ends[] = {{size, 0, 0}, {size, 0, size / 2}, {2 * size, 0, size / 2}};
        for (int i = 0; i < 3; ++i) {
            // The start of the panel moved along y, so each panel is as deep as a tread is long.
            const double across[] = {starts[i][0], size, starts[i][2]};
            Dag_node* node =
                DAG_new_surface_node(zq_srf_pln(starts[i].data(), ends[i].data(), across), "panel");
            DAG_insert_beside(VO_getWorld(), node);
            panels.emplace_back(DagNodeInstance(node));
        }
        const SurfaceToSubdiv& command = install(panels);
        EXPECT_TRUE(command.body) << size;
        EXPECT_LT(command.deviation, command.tolerance) << size;
    }
}

/// As many squares as before may lie otherwise.
TEST_F(SurfacesToSubdiv, TheBodyStaysOnSurfacesWithOtherParameters) {
    // A square with a neighbour that rises by 30 along x and another that rises by 20 along y, so
    // the three don't lie in one plane.
    const Point corners[][3] = {{{0, 0, 0}, {100, 0, 0}, {0, 100, 0}},
                                {{100, 0, 0}, {200, 0, 30}, {100, 100, 0}},
                                {{0, 100, 0}, {100, 100, 0}, {0, 200, 20}}};
    std::vector<Input<DagNodeInstance>> panels;
    for (const auto& [from, alongU, alongV] : corners) {
        Dag_node* node = DAG_new_surface_node(zq_srf_pln(from.data(), alongU.data(), alongV.data()), "panel");
        DAG_insert_beside(VO_getWorld(), node);
        panels.emplace_back(DagNodeInstance(node));
    }
    const SurfaceToSubdiv& command = install(panels);
    EXPECT_LT(awayFromAll(command), command.tolerance);
    // The swaps add up, as nothing is undone between them: after the last round u and v have
    // changed places on all three panels.
    for (const DagNodeInstance& panel : panels) {
        edit([&] { mo_srf_node_reverse_dir(panel.node(), UvChange::Swap), MSG_send_update(); });
        EXPECT_EQ(command.command()->status, 0);
        EXPECT_LT(awayFromAll(command), command.tolerance);
    }
}

/// A panel that turns by much comes nearer to where another side of the body was.
TEST_F(SurfacesToSubdiv, FoldsGoAlongWithPanelsThatTurn) {
    // A panel hinged on the y axis, by its angle to the other panel, which runs from there towards
    // negative x. 180 continues that panel flat, 90 stands straight up, -90 hangs down, and 20
    // nearly folds back over it.
    const auto panelAt = [](double degrees) {
        const double turn = qxLinear::toRadians(degrees), x = -90 * std::cos(turn), z = 90 * std::sin(turn);
        const double fold[] = {0, 0, 0}, along[] = {0, 100, 0}, across[] = {x, 0, z};
        return zq_srf_pln(fold, across, along);
    };
    const double corner[] = {-60, 0, 0}, fold[] = {0, 0, 0}, along[] = {-60, 100, 0};
    std::vector<Input<DagNodeInstance>> panels;
    for (zq_surface* const surface : {zq_srf_pln(corner, fold, along), panelAt(180)}) {
        Dag_node* const node = DAG_new_surface_node(surface, "panel");
        DAG_insert_beside(VO_getWorld(), node);
        panels.emplace_back(DagNodeInstance(node));
    }
    const SurfaceToSubdiv& command = install(panels);
    // Large jumps, such as from 90 to -90, take the panel to the other side of the first one.
    // Folds found again by the nearest old place alone could then be mistaken for others.
    for (const double degrees : {90., -90., 130., 20., -130., 180., 60.}) {
        edit([&] {
            // The geometry is exchanged and the node's transform is left alone, so the geometry
            // message is the one to send, and awayFromAll may be used.
            DAG_replace_zq_surface(panels[1]->node(), panelAt(degrees));
            MSG_send_dag_modified_geometry(panels[1]->node());
            MSG_send_update();
        });
        EXPECT_EQ(command.command()->status, 0) << degrees;
        EXPECT_LT(awayFromAll(command), command.tolerance) << degrees;
    }
}

/// A channel whose right fold was softened, with a dent in its right wall, and a face there that has a name.
TEST_F(SurfacesToSubdiv, WhatUsersHaveDoneStaysInItsPlace) {
    const std::vector<Input<DagNodeInstance>> panels = channel();
    Dag_node *const floor = panels[0]->node(), *const wall = panels[1]->node();
    const SurfaceToSubdiv& command = install(panels);
    Subdiv* const body = Subdiv::get(command.body);
    // The vertex nearest to a place, the lowest number among equals. The tests keep such numbers,
    // so these must stay the same while the body follows.
    const auto find = [&](const Point& place) {
        const Subdiv::Cage& cage = body->getControlCage();
        int32_t nearest = 0;
        cage.eachVertex([&](int32_t v) {
            if (distance2(cage.vertex(v), place) < distance2(cage.vertex(nearest), place)) nearest = v;
        });
        return nearest;
    };
    // The first two are neighbours on the right fold, as a crease needs an edge between them. The
    // dent lies inside the right wall, and the tip is its upper front corner.
    const int32_t corner = find({30, 0, 0}), beside = find({30, 20, 0}), dent = find({30, 40, 17}),
                  tip = find({30, 0, 50});
    // Any face around the dent serves; it is remembered by its number, to see whether name and
    // place stay with it.
    const int32_t face = body->getControlCage().faceOf(body->getControlCage().anyFrom(dent));
    editCage(body, [&](Subdiv::Cage& cage) {
        cages::crease(cage, corner, beside, 2);
        cage.editVertex(dent)[0] += 5;
        cage.editVertex(tip)[2] += 5;
    });
    edit([&] { DAG_set_name(body->getFace(face)->node, "handle"); });
    // Taken after the user's edits, so the comparisons below include them.
    const Subdiv::Cage before = body->getControlCage();
    // Asks for the face's node at each call, since an update may have given the face another one.
    const auto middle = [&] {
        Point place;
        zq_eval_srf_0(0.5, 0.5, MO_copy_world_surface(body->getFace(face)->node).get(), place.data());
        return place;
    };
    const Point middleBefore = middle();

    // The first three change how panels are described but not where they are, so their turn is 0
    // and nothing may move. The last turns all panels together, and the edited cage has to turn
    // rigidly with them.
    const struct {
        const char* what;
        std::function<void()> change;
        double turn = 0;  ///< about the y axis
    } cases[] = {
        {"u and v change places", [&] { mo_srf_node_reverse_dir(floor, UvChange::Swap); }},
        {"u of the wall runs back", [&] { mo_srf_node_reverse_dir(wall, UvChange::ReverseU); }},
        {"the floor shows its other side", [&] { DAG_show_other_side(floor); }},
        {"all are turned",
         [&] {
             for (const DagNodeInstance& panel : panels) move(panel.node(), 0, 90);
         },
         90},
    };
    // The count, the crease weight of 2 and the name together show that the cage was moved and not
    // made anew. The ASSERTs leave this lambda only; the rest of the test goes on.
    const auto expectSameParts = [&] {
        const Subdiv::Cage& cage = body->getControlCage();
        ASSERT_EQ(cage.vertexCount(), before.vertexCount());
        const int32_t crease = cage.find(corner, beside);
        ASSERT_NE(crease, qxGeom::kNone);
        EXPECT_EQ(cage.edge(crease), 2);
        EXPECT_STREQ(DAG_get_name(body->getFace(face)->node), "handle");
    };
    for (const auto& [what, change, turn] : cases) {
        SCOPED_TRACE(what);
        edit([&] { change(), MSG_send_update(); });
        expectSameParts();
        qxLinear::AffineMatrix turned;
        turned.rotate(qxLinear::Normal::yAxis, turn * M_PI / 180);
        before.eachVertex([&](int32_t v) {
            EXPECT_LT(distance(body->getControlCage().vertex(v), before.vertex(v) * turned), 1e-6) << v;
        });
        EXPECT_LT(distance(middle(), middleBefore * turned), 1e-6);
        // Each case starts from the same channel again.
        undo();
    }
    // Other walls alone are no common move.
    edit([&] {
        for (const DagNodeInstance& each : {*panels[1], *panels[2]}) {
            DagTransform higher;
            higher.scale[2] = 1.2;
            DAG_transform_set(each.node(), higher);
            MSG_send_dag_modified(each.node());
        }
        MSG_send_update();
    });
    expectSameParts();
    // The wall grows from 50 to 60 and the tip keeps the 5 that the user raised it by, which makes
    // 65. Had that offset been scaled along, it would be at 66.
    EXPECT_LT(distance(body->getControlCage().vertex(tip), Point(30, 0, 65)), 0.1);
    undo();
    // Longer ones would get more squares.
    edit([&] {
        for (const DagNodeInstance& panel : panels) {
            DagTransform longer;
            // The channel grows from 80 to 128 in length. Since the cage has been edited it keeps
            // its squares and is stretched, so the named face's middle moves to about 1.6 times
            // its y.
            longer.scale[1] = 1.6;
            DAG_transform_set(panel.node(), longer);
            MSG_send_dag_modified(panel.node());
        }
        MSG_send_update();
    });
    expectSameParts();
    EXPECT_NEAR(middle()[1], 1.6 * middleBefore[1], 1);
}

/// Longer panels get more squares. Whoever reads the body's patches reads all that are there by then, and a wall keeps its colour.
TEST_F(SurfacesToSubdiv, PatchesOfOtherSquaresTakeThePlaceOfThoseBefore) {
    const std::vector<Input<DagNodeInstance>> panels = channel();
    const SurfaceToSubdiv& command = install(panels);
    // The right wall stands at x = 30, so its patches are told by the x of their middles, with a
    // little room for deviation.
    const auto patches = [&](bool onlyRightWall) {
        std::vector<Dag_node*> all;
        Subdiv::get(command.body)->eachFace([&](const qxDMD::SubdivFace& face) {
            double middle[3];
            zq_eval_srf_0(0.5, 0.5, MO_copy_world_surface(face.node).get(), middle);
            if (!onlyRightWall || middle[0] > 29.9) all.push_back(face.node);
        });
        return all;
    };
    for (Dag_node* const patch : patches(true)) DAG_set_colour_rgba(patch, 1, 0, 0, 1);
    auto made = std::make_unique<SurfaceOffsetTool>();
    // All patches become inputs of an offset command, which thus depends on nodes that the next
    // update replaces.
    for (Dag_node* const patch : patches(false)) made->surfaces.emplace_back(DagNodeInstance(patch));
    const SurfaceOffsetTool& shell = *made;
    edit([&] {
        MO_Command* record = MO_cmd_add(SurfaceOffsetTool::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(record));
        EXPECT_EQ(MO_cmd_execute(record), 0);
    });
    // To three times the length and back, so the number of patches has to change both ways.
    for (const double scale : {3., 1.}) {
        const size_t before = patches(false).size();
        edit([&] {
            for (const DagNodeInstance& panel : panels) {
                DagTransform longer;
                longer.scale[1] = scale;
                DAG_transform_set(panel.node(), longer);
                MSG_send_dag_modified(panel.node());
            }
            MSG_send_update();
        });
        ASSERT_NE(patches(false).size(), before);
        // The offset command has one result for each new patch, so it ran after the patches were
        // exchanged and took in all of them.
        EXPECT_EQ(shell.resultsOn(0).size(), patches(false).size());
        const auto hasColour = [](const Dag_node* patch) { return DAG_has_colour(patch); };
        EXPECT_TRUE(std::ranges::all_of(patches(true), hasColour));
        // Together with the check before, equal counts mean that the colour is on the whole right
        // wall and nowhere else.
        EXPECT_EQ(std::ranges::count_if(patches(false), hasColour), std::ssize(patches(true)));
    }
}

/// Damaged files may tell of folds between vertices that the body never had.
TEST_F(SurfacesToSubdiv, FoldsThatArentThereAreNone) {
    SurfaceToSubdiv& command = install(channel());
    *command.made.folds = {-7, 1 << 30};
    const qxDMD::SubdivParts corner{command.body, {}, {}, {0}};  // so all behind it get other numbers
    edit([&] { qxDMD::deleteSubdivParts({&corner, 1}), MSG_send_update(); });
    EXPECT_EQ(MO_cmd_execute(command.command()), 0);
}

TEST_F(SurfacesToSubdiv, SymmetricBodiesStaySo) {
    const std::vector<Input<DagNodeInstance>> panels = channel();
    const SurfaceToSubdiv& command = install(panels);
    Subdiv* const body = Subdiv::get(command.body);
    auto made = std::make_unique<MirrorCage>();
    made->parts.value.body = body->dagNode();
    // The mirror plane goes through the origin with its normal along x, which is the channel's own
    // plane of symmetry.
    made->layers = {{{0., 0., 0.}, {1., 0., 0.}}};
    const MO_Command* mirror = nullptr;
    edit([&] {
        MO_Command* record = MO_cmd_add(MirrorCage::kNumber, std::move(made));
        mirror = record;
        EXPECT_TRUE(MO_cmd_install(record));
        EXPECT_EQ(MO_cmd_execute(record), 0);
        MSG_send_update();
    });
    for (const double z : {20., 45.}) {
        edit([&] {
            for (const DagNodeInstance& panel : panels) move(panel.node(), z, 0);
            MSG_send_update();
        });
        // The panels' moves keep to the mirror plane, so the body stays symmetric and the mirror
        // command has no reason to go.
        ASSERT_FALSE(mirror->isDeleted);
    }
    const Subdiv::Cage before = body->getControlCage();
    editCage(body, [](Subdiv::Cage& cage) { cage.editVertex(1)[1] -= 3; });
    int moved = 0;
    before.eachVertex([&](int32_t v) { moved += before.vertex(v) != body->getControlCage().vertex(v); });
    // The edited vertex and its mirror image: one edit moves two vertices, so the mirror still
    // works after the body has followed its panels.
    EXPECT_EQ(moved, 2);
}

/// What a command has moved goes back to where the panels are by then.
TEST_F(SurfacesToSubdiv, AlignedVerticesKnowTheirWayBack) {
    const std::vector<Input<DagNodeInstance>> panels = channel();
    Subdiv* const body = Subdiv::get(install(panels).body);
    const Point before = body->getControlCage().vertex(0);
    Dag_node* line = nullptr;
    MO_Command* record = nullptr;
    edit([&] {
        // A line at height 90, above the walls, so an aligned vertex is clearly away from where
        // the panels would put it.
        const Point from(-100, 0, 90), to(100, 0, 90);
        line = DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data(), 3), "line");
        DAG_insert_beside(VO_getWorld(), line);
        auto made = std::make_unique<AlignCageToCurve>();
        made->parts.value = {body->dagNode(), {0}, {}, {}};
        made->curve.emplace_back(MoContact(DagNodeInstance(line)));
        record = MO_cmd_add(AlignCageToCurve::kNumber, std::move(made));
        EXPECT_TRUE(MO_cmd_install(record));
        EXPECT_EQ(MO_cmd_execute(record), 0);
        MSG_send_update();
    });
    EXPECT_NEAR(body->getControlCage().vertex(0)[2], 90, 1e-6);
    edit([&] {
        for (const DagNodeInstance& panel : panels) move(panel.node(), 20, 0);
        MSG_send_update();
    });
    // The panels rose by 20, but the alignment is still in force and holds the vertex on the line.
    EXPECT_NEAR(body->getControlCage().vertex(0)[2], 90, 1e-6);
    edit([&] { MO_cmd_undo(record), MSG_send_update(); });
    // Taking back the alignment leads to the vertex's old place plus the 20 that the panels have
    // moved since, not to the place stored when it was aligned.
    EXPECT_LT(distance(body->getControlCage().vertex(0), before + qxLinear::Vector(0, 0, 20)), 1e-6);
}

TEST_F(SurfacesToSubdiv, OnlyWhatHangsTogetherIsOne) {
    // The first two sheets share the side at x = 4. The third begins at 20, a gap of 16 from the
    // first, so that pair gives kApart and no body.
    Dag_node *const first = sheet(0), *const second = sheet(4), *const far = sheet(20);
    const SurfaceToSubdiv& joined = install({DagNodeInstance(first), DagNodeInstance(second)});
    EXPECT_LT(joined.deviation, joined.tolerance);
    EXPECT_TRUE(joined.body);
    EXPECT_FALSE(install({DagNodeInstance(first), DagNodeInstance(far)}, SurfaceToSubdiv::kApart).body);
}

TEST_F(SurfacesToSubdiv, WhatIsCutOffLaterDoesntCount) {
    Dag_node* const surface = sheet(0);
    const SurfaceToSubdiv& before = install({DagNodeInstance(surface)});
    // The greatest x in the cage stands for the body's length: 4 for the whole sheet, 2 once it
    // ends at u = 0.5.
    const auto length = [](const SurfaceToSubdiv& command) {
        double most = 0;
        const Subdiv::Cage cage = Subdiv::get(command.body)->getControlCage();
        cage.eachVertex([&](int32_t v) { most = std::max(most, cage.vertex(v)[0]); });
        return most;
    };
    ASSERT_NEAR(length(before), 4, 0.1);
    // In u and v. The line runs beyond both ends of the sheet, from -0.1 to 1.1, so it cuts right
    // through; the kept part is the one around (0.25, 0.5).
    const double from[] = {0.5, -0.1}, to[] = {0.5, 1.1};
    edit([&] {
        MO_cos_create(surface, zq_bs_line_2pt(from, to, 2), false, false, nullptr);
        const TrimWish wish{TrimSide::Keep, {{0.25, 0.5}}};
        ASSERT_EQ(replaceTrimStages(surface, 1, 0, {&wish, 1}), TrimStatus::Done);
        MSG_send_update();
    });
    EXPECT_EQ(before.command()->status, 0);
    // This command was made before the cut and goes on following the whole sheet, while one made
    // now starts from the trimmed half.
    EXPECT_NEAR(length(before), 4, 0.1);
    const SurfaceToSubdiv& after = install({DagNodeInstance(surface)});
    EXPECT_NEAR(length(after), 2, 0.1);
    edit([&] {
        // This cut halves the sheet along y, which the greatest x can't show. That the command
        // still stands at stage 1 tells that it hasn't taken up the second cut.
        const double further[] = {-0.1, 0.5}, end[] = {1.1, 0.5};
        MO_cos_create(surface, zq_bs_line_2pt(further, end, 2), false, false, nullptr);
        const TrimWish wish{TrimSide::Keep, {{0.25, 0.25}}};
        ASSERT_EQ(replaceTrimStages(surface, 2, 0, {&wish, 1}), TrimStatus::Done);
        MSG_send_update();
    });
    EXPECT_EQ(after.command()->status, 0);
    EXPECT_NEAR(length(after), 2, 0.1);
    EXPECT_EQ(after.stages[0].stage, 1);
}

}  // namespace
