/*
 * Checks that reversing or swapping surface parameters changes the description of an object but
 * not its place in space, and that normals turn only when asked to. Most of the work is done on a
 * trimmed sheet whose curve, trims and recorded pick all live in its parameters and have to follow
 * each change together. Edits run through the scene's edit, undo and redo, and undo is compared
 * number by number. The later tests cover mirrored objects, shells, meshes and picked things with
 * their direction frames.
 */
#include "geometry/edits/reversal.h"

#include <vector>

#include "../nurbs/face_fixtures.h"
#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "base/linear.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/meshes/meshes.h"
#include "geometry/picked_directions.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/places/placement.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;
using face_tests::at;
using face_tests::makeCircle;
using face_tests::makeLoop;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Supplies the scene and its undo, a surface that carries everything a reversal must update, and a
// flat list of its numbers for exact comparison.
class Reversal : public Scene {
 protected:
    /// Not the same both ways, on parameters that rounding touches, with a hole and a curve on it.
    static Dag_node* newTrimmed() {
        const auto wave = [](double x, double y) { return std::sin(x) * std::cos(0.7 * y); };
        zq_surface* surface = face_tests::makeSheet(6, 10, wave).release();
        // The double knot at 0.7 makes the knots uneven, so a reversal that left their order alone
        // would show.
        zq_srf_add_knu(0.7, 2, surface, 1e-9);
        // With u running from 0.1 to 3.3, reversing it means 3.4 - u. A range starting at 0 would
        // hide a forgotten offset.
        zq_srf_chv_lnu(surface, 0.1, 3.3);
        Dag_node* node = DAG_new_surface_node(surface);
        DAG_insert_below(VO_getWorld(), node);
        // The loop is only borrowed from: the node gets a copy of its first curve, and the loop is
        // freed here.
        const ZqOwned<zq_curve> line(makeLoop({{0.5, 0.3}, {2, 0.7}, {1, 1}}));
        DAG_create_curve_on_surface(node, zq_copy(line->first));
        DAG_add_zq_face(node, face_tests::makeFace(
                                  DAG_get_zq_surface(node),
                                  {makeLoop({{0.2, 0.1}, {3, 0.2}, {1.1, 2.5}}), makeCircle(1.2, 0.9, 0.3)})
                                  .release());
        // The pick at (0.4, 0.3) lies on the material, inside the outer loop and outside the hole.
        MO_trim_record_add_pick(DAG_get_trim_face(node), 1, 0.4, 0.3);
        return node;
    }
    // Puts control points, knots, the curve on the surface, the trim curves and the pick into one
    // list in a fixed order. Two lists are equal only if counts and all values agree to the last
    // bit.
    static std::vector<double> numbers(const Dag_node* node) {
        const zq_surface* s = DAG_get_zq_surface(node);
        std::vector<double> all(s->cvs);
        const auto add = [&](const std::vector<double>& more) {
            all.insert(all.end(), more.begin(), more.end());
        };
        add(s->u.knots), add(s->v.knots), add(DAG_get_cos_spline_n(node, 1)->cvs);
        zq_for_ring(DAG_get_first_trim_region(node)->outer, [&](const zq_boundary* boundary) {
            zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
                zq_for_ring(edge->pedge->first, [&](const zq_spline* s) { add(s->cvs), add(s->knots); });
            });
        });
        const trim_selector& selector = DAG_get_trim_face(node)->stages[0]->picks[0];
        all.insert(all.end(), {selector.u, selector.v});
        return all;
    }
};

}  // namespace

TEST_F(Reversal, EverythingInTheParametersStaysInSpace) {
    // Each map tells where a parameter pair goes under its change. The same place must be found at
    // the mapped pair afterwards.
    const struct {
        UvChange change;
        std::array<double, 2> (*map)(double u, double v);
    } cases[] = {{UvChange::ReverseU,
                  [](double u, double v) {
                      // The sum of both ends of the range minus u, so 0.4 becomes 3.
                      return std::array{3.4 - u, v};
                  }},
                 {UvChange::ReverseV,
                  [](double u, double v) {
                      return std::array{u, 3 - v};
                  }},
                 {UvChange::ReverseBoth,
                  [](double u, double v) {
                      return std::array{3.4 - u, 3 - v};
                  }},
                 {UvChange::Swap, [](double u, double v) {
                      return std::array{v, u};
                  }}};
    for (const auto& c : cases) {
        SCOPED_TRACE(static_cast<int>(c.change));
        Dag_node* node = newTrimmed();
        zq_surface* surface = DAG_get_zq_surface(node);
        // Both the pointer and the place are kept, to see later whether the vertex is still the
        // same object.
        const zq_snode* vertex = zq_cv_node(surface, 1, 4);
        const Point vertexPlace(vertex->Pw);
        const Point place = at(surface, 0.4, 2.2);
        double uv[3];
        zq_eval_bs_0(0.5, DAG_get_cos_spline_n(node, 1), uv);
        const Point onCurve = at(surface, uv[0], uv[1]);
        const auto before = numbers(node);

        // Made as an edit, so that the rounds below can undo it.
        edit([&] { EXPECT_TRUE(mo_srf_node_reverse_dir(node, c.change)); });
        // The first round sees the result of the edit, the second that of redo. Each leaves the
        // surface changed, because it ends with another redo.
        for (int round = 0; round < 2; ++round) {
            surface = DAG_get_zq_surface(node);
            const auto [u, v] = c.map(0.4, 2.2);
            EXPECT_LT((at(surface, u, v) - place).length(), 1e-9);
            zq_eval_bs_0(0.5, DAG_get_cos_spline_n(node, 1), uv);
            EXPECT_LT((at(surface, uv[0], uv[1]) - onCurve).length(), 1e-9);
            const zq_face* face = DAG_get_first_trim_region(node);
            // One place on the material and the centre of the hole, which must stay in and out
            // after mapping.
            for (const auto& [from, isIn] : {std::pair{std::array{0.4, 0.3}, 1}, {std::array{1.2, 0.9}, 0}}) {
                const auto to = c.map(from[0], from[1]);
                EXPECT_EQ(zq_q_f_uv_act(face, to[0], to[1]), isIn);
            }
            // Reversing one direction or swapping both mirrors the parameter plane, which would
            // make the outer loop run clockwise. Its curves must be turned round for those, but
            // not for ReverseBoth, which is a half turn.
            EXPECT_EQ(zq_get_bnd_dir(face->outer), 1) << "the material lies to the left";
            const trim_selector& selector = DAG_get_trim_face(node)->stages[0]->picks[0];
            EXPECT_NEAR(selector.u, c.map(0.4, 0.3)[0], 1e-12);
            undo();
            // No tolerance here: a second reversal could leave rounding in the last digits, while
            // undo has to bring back the old values.
            EXPECT_EQ(numbers(node), before) << "the very numbers";
            redo();
        }
        undo();
        // Done directly this time, without recording an edit.
        mo_srf_node_reverse_dir(node, c.change);
        EXPECT_EQ(Point(vertex->Pw), vertexPlace) << "vertices stay the same ones";
        // After a swap the same vertex is found with its two indices exchanged.
        EXPECT_TRUE(c.change != UvChange::Swap || vertex == zq_cv_node(surface, 4, 1));
    }
}

TEST_F(Reversal, FlippedObjectsGoOnShowingTheirSide) {
    // Mirroring and the orientation flag each flip an object, and together they cancel out. So
    // mirrored and turned need work, while plain and both don't.
    Dag_node *plain = newTrimmed(), *mirrored = newTrimmed(), *turned = newTrimmed(), *both = newTrimmed();
    const std::vector<Dag_node*> all{plain, mirrored, turned, both};
    for (Dag_node* node : {mirrored, both}) MO_set_node_scale(node, {-1, 1, 1});
    for (Dag_node* node : {turned, both}) DAG_set_surface_orientation(node, true);
    // The side that a node shows, in its own space
    const auto sides = [&] {
        std::vector<bool> up;
        for (const Dag_node* node : all) {
            const zq_surface* s = DAG_get_zq_surface(node);
            // Short differences stand in for the derivatives; the sign of z in their cross product
            // tells which way the surface's own normal points.
            const Vector u = at(s, 1.01, 1) - at(s, 1, 1), v = at(s, 1, 1.01) - at(s, 1, 1);
            // The flag turns the shown side over, so a reversed surface keeps its side only if its
            // flag changes too.
            up.push_back((cross(u, v)[2] > 0) != DAG_get_surface_orientation(node));
        }
        return up;
    };
    const auto before = sides();
    const auto plainBefore = numbers(plain), bothBefore = numbers(both);
    for (int i = 0; i < 2; ++i) {  // the second time there is nothing to do
        MO_reverse_flipped_objects();
        for (Dag_node* node : all) EXPECT_FALSE(DagNodeInstance(node).isFlipped());
        EXPECT_EQ(sides(), before);
    }
    // Objects that weren't flipped must not be touched at all, not even by rounding.
    EXPECT_EQ(numbers(plain), plainBefore);
    EXPECT_EQ(numbers(both), bothBefore);
}

TEST_F(Reversal, ShellsAndMeshesTurnInsideOut) {
    Dag_node* shell = DAG_new_shell_node(zq_sh_srf(face_tests::makeSphere(1).get()));
    DAG_insert_below(VO_getWorld(), shell);
    // Counterclockwise seen from above, so the normal starts out along +z.
    const float corners[9] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    const int32_t order[3] = {0, 1, 2};
    Dag_node* mesh = DAG_new_mesh(MO_meshCreateFromArrays(3, corners, 1, order));
    DAG_insert_below(VO_getWorld(), mesh);
    const auto outwards = [&] {
        const zq_face* face = DAG_get_shell_first_face(shell);
        const Point p = at(face->surface, 1, 1);
        const Vector u = at(face->surface, 1.01, 1) - p, v = at(face->surface, 1, 1.01) - p;
        // On a sphere around the origin the place itself points outwards, so the sign compares it
        // with the normal; flipNormal then inverts the answer.
        return (dot(cross(u, v), Vector(p)) > 0) != bool(face->flipNormal);
    };
    const bool before = outwards();
    zq_face* face = DAG_get_shell_first_face(shell);
    // With the flag set, clearing it turns the side by itself and the surface must keep its sense.
    // Without it, the surface has to be turned. The 0 comes last, so the face goes on unflipped to
    // the checks below.
    for (const int flipped : {1, 0}) {
        face->flipNormal = flipped;
        const auto numbers = face->surface->cvs;
        const bool side = outwards();
        edit([&] { mo_srf_node_reverse_dir(shell, UvChange::Swap); });
        EXPECT_NE(outwards(), side);
        EXPECT_FALSE(face->flipNormal);
        undo();
        EXPECT_EQ(outwards(), side);
        // Undo has to restore the surface as well as the flag.
        EXPECT_EQ(face->surface->cvs, numbers);
    }
    edit([&] {
        EXPECT_TRUE(MO_reverse_node_normals(shell, UvChange::ReverseU));
        EXPECT_TRUE(MO_reverse_node_normals(mesh, UvChange::ReverseU));
    });
    EXPECT_NE(outwards(), before);
    EXPECT_LT(qxGeom::meshTriNormal(DAG_get_mesh(mesh)->mesh, 0)[2], 0);
    // The mesh already points down here, so its reversed copy points up again.
    Dag_node* copy = MO_copy_with_reversed_normals(mesh);
    EXPECT_GT(qxGeom::meshTriNormal(DAG_get_mesh(copy)->mesh, 0)[2], 0);
    // The copy isn't part of the edit that is undone next, so it is deleted by hand.
    DAG_delete_node(copy);
    undo();
    EXPECT_EQ(outwards(), before);
    EXPECT_GT(qxGeom::meshTriNormal(DAG_get_mesh(mesh)->mesh, 0)[2], 0);

    // A group has no normals to turn: the answers are false and no copy.
    Dag_node* curve = make("group");
    EXPECT_FALSE(MO_reverse_node_normals(curve, UvChange::Swap));
    EXPECT_EQ(MO_copy_with_reversed_normals(curve), nullptr);
}

TEST_F(Reversal, PickedThingsTurnWithTheirFrames) {
    Dag_node* surface = newTrimmed();
    Dag_node* curve = DAG_new_spline_node(newSpline());
    DAG_insert_below(VO_getWorld(), curve);
    // A whole surface, a whole curve, a curve on the surface, and the second curve once more but
    // not active.
    const PickedDirection picked[] = {
        {surface}, {curve}, {surface, DAG_get_curve_on_surface_n(surface, 1)}, {curve, nullptr, false}};
    DirectionFrame frames[] = {{&picked[0], false, {1, 0, 0}, {0, 1, 0}, Vector(0, 0, 1)},
                               {&picked[3], false, {1, 0, 0}, {0, 1, 0}, {}}};
    DAG_set_surface_orientation(surface, true);
    const Point end(DAG_get_zq_spline(curve)->cv(4)), corner = at(DAG_get_zq_surface(surface), 0.1, 0);

    // The inactive pick must be skipped. Otherwise the curve would be counted again, and reversed
    // twice it would be back where it began.
    ReversedCounts counts = MO_reverse_picked_objects(picked, false, UvChange::ReverseU, frames);
    EXPECT_EQ(counts.surfaces, 1);
    EXPECT_EQ(counts.curves, 2);
    EXPECT_EQ(Point(DAG_get_zq_spline(curve)->cv(0)), end);
    // What was at the low end of u is now at its high end.
    EXPECT_LT((at(DAG_get_zq_surface(surface), 3.3, 0) - corner).length(), 1e-9);
    // The surface's own normal has turned and the flag with it, so the shown side is the same as
    // before.
    EXPECT_FALSE(DAG_get_surface_orientation(surface)) << "the option isn't set";
    EXPECT_EQ(frames[0].alongU, Vector(-1, 0, 0));
    EXPECT_EQ(frames[1].alongU, Vector(1, 0, 0)) << "not active";

    const auto before = numbers(surface);
    // With the option set, only the flag and the frame's normal turn, while the surface's numbers
    // stay exactly as they are.
    MO_reverse_picked_objects({picked, 1}, true, {}, frames);
    EXPECT_EQ(numbers(surface), before);
    EXPECT_TRUE(DAG_get_surface_orientation(surface));
    EXPECT_EQ(frames[0].normal, Vector(0, 0, -1));
}
