/*
 * Checks that points keep their place on surfaces, curves, meshes and cross sections while these
 * are edited, deleted, undone and redone. A Point refers to a base that says what it stands on;
 * when that goes, the Point gets a simpler base, down to a SpacePoint, and undo brings the earlier
 * one back. Tests change the ground inside edit, then compare positions, kinds of base and the
 * number of times changed was signalled. The last test does this with random steps in two
 * universes.
 */
#include "construction/points/points.h"

#include <map>
#include <random>
#include <typeindex>

#include "../scene/scene.h"
#include "../scene/shapes.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_meshes.h"
#include "construction/points/points_on_nodes.h"
#include "construction/points/points_on_sections.h"
#include "display/entities/curve_points.h"
#include "events/events.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/meshes/meshes.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/copies/instances.h"
#include "scene/described/attribute_edits.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "universe/universe.h"

using namespace scene_test;
using namespace qxDMD;
using Held = qx::Reference<Point>;
using qxLinear::distance;

namespace {

// Serves both as a line in space and as a curve in a surface's parameters, where the third
// coordinate stays 0. Its parameter runs from 0 to 1.
zq_spline* newLine(const double* from, const double* to) {
    zq_spline* line = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1);
    std::copy_n(from, 3, line->cv(0));
    std::copy_n(to, 3, line->cv(1));
    return line;
}

/// A wavy surface 6 long and 1 wide, with a curve across it, and a curve in space.
struct Ground {
    Dag_node *surface, *line;
    MO_Curve_on_Surface* across;

    explicit Ground(double height = 0) {
        zq_surface* shape = newSurface(4);
        // Lifts just the second row, by 0, 1, 2, 0 and so on above the height.
        for (int i = 0; i < shape->u.cvCount(); ++i) shape->cv(i, 1)[2] = height + i % 3;
        surface = DAG_new_surface_node(shape);
        line = DAG_new_spline_node(newSpline(3, 4, height));
        DAG_insert_below(VO_getWorld(), surface);
        DAG_insert_below(VO_getWorld(), line);
        // These are places in u and v: at t the curve is at u = 0.5 + 3t, v = t, so t = 0.3 lies
        // at (1.4, 0.3).
        const double from[] = {0.5, 0, 0}, to[] = {3.5, 1, 0};
        across = DAG_create_curve_on_surface(surface, newLine(from, to));
    }
};

struct Points : Scene {
    Held onSurface(const Ground& ground, double u, double v) {
        return hold(new SurfacePoint(DagNodeInstance(ground.surface), u, v));
    }
    Held onLine(const Ground& ground, double t) {
        return hold(new DagCurvePoint(DagNodeInstance(ground.line), t));
    }
    Held onCurve(const Ground& ground, double t) {
        return hold(new CurveOnSurfacePoint(DagNodeInstance(ground.surface), ground.across, t));
    }
    // Listens after the base is set, so that counts in heard begin with the first change that
    // follows. A null base is allowed and gives a point that stands on nothing yet.
    Held hold(PointBase* base) {
        Held point(new Point(base));
        point->changed.connect(&m_client, [this](Point* each) { ++heard[each]; });
        return point;
    }

    std::map<const Point*, int> heard;

 private:
    // Declared after heard and so destroyed before it, which means the counts outlast the
    // connection that writes them.
    qxRTB::SignalClient m_client;
};

// Sets the transform rather than adding to it: moving to 4 and then to 7 leaves the node at 7. The
// message afterwards is what tells listeners.
void move(Dag_node* node, double z, double scaleX = 1) {
    DagTransform transform;
    transform.translation[2] = z;
    transform.scale[0] = scaleX;
    DAG_transform_set(node, transform);
    MSG_send_dag_modified(node);
}

TEST_F(Points, FollowTheirGround) {
    const Ground ground;
    const Held points[] = {onSurface(ground, 0.7, 0.2), onLine(ground, 0.7), onCurve(ground, 0.3)};
    // A curve has one direction, so both kinds of change turn it round. For a surface, the change
    // says which.
    const auto reverse = [](Dag_node* node, UvChange change) {
        if (DAG_get_type(node) == DAG_CURVE)
            MO_reverse_curve(DAG_get_spline_surface(node)), MSG_send_dag_modified_geometry(node);
        else
            mo_srf_node_reverse_dir(node, change);
    };
    // Works on a copy and hands that to the node. The change may put another curve in its place,
    // as the cut does, so the release comes last.
    const auto replace = [](Dag_node* node, auto change) {
        ZqOwned<zq_spline> other(zq_copy(DAG_get_zq_spline(node)));
        change(other);
        DAG_replace_zq_spline(node, other.release());
    };
    const struct {
        const char* what;
        // Cases that leave z and scaleX alone alter just the parameters or the extent, and the
        // points must not move at all.
        std::function<void(Dag_node*)> change;
        double z = 0, scaleX = 1;
    } cases[] = {
        {"moved", [](Dag_node* node) { move(node, 5); }, 5},
        {"stretched", [](Dag_node* node) { move(node, 1, -2); }, 1, -2},
        {"reversed", [&](Dag_node* node) { reverse(node, UvChange::ReverseU); }},
        {"exchanged", [&](Dag_node* node) { reverse(node, UvChange::Swap); }},
        {"on other knots",
         [&](Dag_node* node) {
             // For a surface the call does the work and returns true. A curve goes on to the
             // replacement below, which adds a knot and then stretches the range to 10 to 50; on a
             // line from 0 to 4, the parameter 0.7 becomes 17.
             if (MO_reparam_surface_node(node, true, 10, 50)) return;
             replace(node, [](auto& curve) {
                 zq_bs_add_kn(1.3, 1, curve.get()), zq_bs_chv_ln(curve.get(), 10, 50);
             });
         }},
        {"cut",
         [&](Dag_node* node) {
             // The part kept, 0.5 to 2, holds the points: 0.7 on the line and on the surface, and
             // u = 1.4 for the one on the curve.
             if (node == ground.line)
                 return replace(node, [](auto& curve) { curve.reset(zq_bs_trim(0.5, 2, curve.get())); });
             zq_surface* other = zq_copy(DAG_get_zq_surface(node));
             zq_srf_knmeu(0.5, 2, other);
             DAG_replace_zq_surface(node, other);
         }},
    };
    for (const auto& each : cases) {
        std::vector<qxLinear::Point> before;
        for (const Held& point : points) before.push_back(point->position());
        // Scaling comes before the lift, as in the node's transform. Each point must have
        // signalled exactly once since the last check, also the one that depends on both a curve
        // and its surface; the counts then start again.
        const auto expect = [&](double z, double scaleX) {
            for (size_t i = 0; i < before.size(); ++i) {
                const qxLinear::Point wanted(before[i][0] * scaleX, before[i][1], before[i][2] + z);
                EXPECT_LT(distance(points[i]->position(), wanted), 1e-6) << each.what << ' ' << i;
                EXPECT_TRUE(points[i]->isValid());
                EXPECT_EQ(heard[points[i].get()], 1) << each.what << ' ' << i;
            }
            heard.clear();
        };
        edit([&] { each.change(ground.surface), each.change(ground.line); });
        expect(each.z, each.scaleX);
        undo();
        expect(0, 1);
        redo();
        expect(each.z, each.scaleX);
        // Returns the ground to its first state for the next case, whose positions are taken
        // afresh. The signals of this undo don't count.
        undo();
        heard.clear();
    }
}

/// As commands do, whose results have parameters by length: these differ a little wherever the inputs lie.
TEST_F(Points, StayOnWhatIsMadeAnewElsewhere) {
    const Ground ground;
    const Held points[] = {onSurface(ground, 0.7, 0.2), onLine(ground, 0.7)};
    const qxLinear::Point before[] = {points[0]->position(), points[1]->position()};
    // The first round carries everything 100 away and the second brings it back. The old place is
    // then far from the new shape, so the points have to go by parameter and not by nearness.
    for (const double way : {100., 0.}) {
        edit([&] {
            zq_surface* surface = zq_copy(DAG_get_zq_surface(ground.surface));
            zq_spline* line = zq_copy(DAG_get_zq_spline(ground.line));
            const double by = way > 0 ? 100 : -100;
            for (int i = 0; i < surface->u.cvCount(); ++i)
                for (int j = 0; j < surface->v.cvCount(); ++j) surface->cv(i, j)[0] += by;
            for (int i = 0; i < line->cvCount(); ++i) line->cv(i)[0] += by;
            // The range is longer than 4 by a billionth in the first round and exactly 4 in the
            // second, so a comparison of knots must allow for such a difference.
            const double end = way > 0 ? 1e-9 : 0;
            zq_srf_chv_lnu(surface, surface->u.start(), surface->u.start() + 4 + end);
            zq_bs_chv_ln(line, line->start(), line->start() + 4 + end);
            DAG_replace_zq_surface(ground.surface, surface), DAG_replace_zq_spline(ground.line, line);
        });
        for (const int i : {0, 1}) {
            const qxLinear::Point wanted(before[i][0] + way, before[i][1], before[i][2]);
            EXPECT_LT(distance(points[i]->position(), wanted), 1e-6) << way << ' ' << i;
        }
    }
    // Takes back the second round alone, which leaves the points at +100.
    undo();
    EXPECT_NEAR(points[0]->position()[0], before[0][0] + 100, 1e-6);
    redo();
    EXPECT_NEAR(points[0]->position()[0], before[0][0], 1e-6);
}

/// As on the edge of a hole that is dragged over the border of its sheet: the part where they lay isn't drawn meanwhile.
TEST_F(Points, ComeBackWithAllOfTheirCurve) {
    const Ground ground;
    const Held points[] = {onLine(ground, 0.7), onCurve(ground, 0.2)};
    const qxLinear::Point before[] = {points[0]->position(), points[1]->position()};
    // Replaces both curves by ones that begin at the fraction `from` of the range and are moved by
    // `by`. The line's parameters run from 4 * from to 4, those of the curve across from `from` to
    // 1, so what remains keeps its old parameters.
    const auto show = [&](double from, double by) {
        edit([&] {
            zq_spline* const line = newSpline(3, 4);
            for (int i = 0; i < line->cvCount(); ++i) line->cv(i)[2] += by;
            // With from = 0.5 and no shift the curve starts at (2, 0.5), which is where the whole
            // one is at parameter 0.5.
            const double start[] = {0.5 + 3 * from + by / 10, from, 0}, end[] = {3.5 + by / 10, 1, 0};
            zq_spline* const across = newLine(start, end);
            zq_bs_chv_ln(line, 4 * from, 4), zq_bs_chv_ln(across, from, 1);
            DAG_replace_zq_spline(ground.line, line), DAG_replace_curve_on_surface(ground.across, across);
        });
    };
    show(0, 0);
    // Neither 0.7 on the line nor 0.2 on the curve exists after the first cut, which starts at 2
    // and 0.5. The second cut then meets points that are already away from their parameters, and
    // these must not be forgotten.
    for (const double cutAt : {0.5, 0.75}) show(cutAt, 10);
    show(0, 5);
    // Once the whole range is back the point is at 0.7 again, not where the cut had pushed it.
    EXPECT_NEAR(points[0]->position()[2], before[0][2] + 5, 1e-6);
    show(0.5, 10);
    show(0, 0);
    for (const int i : {0, 1}) EXPECT_LT(distance(points[i]->position(), before[i]), 1e-6) << i;
    // Six replacements were made, so four undos lead to the first cut, where the curve is shifted
    // and its point pushed to another place. Four redos end at the whole curves.
    for (int i = 0; i < 4; ++i) undo();
    EXPECT_GT(distance(points[1]->position(), before[1]), 0.1);
    for (int i = 0; i < 4; ++i) redo();
    for (const int i : {0, 1}) EXPECT_LT(distance(points[i]->position(), before[i]), 1e-6) << i;
}

TEST_F(Points, FollowASurfaceThatHasNoNormalThere) {
    const Ground ground;
    const Held point = onSurface(ground, 0.7, 0.2);
    const qxLinear::Point before = point->position();
    edit([&] {
        zq_surface* crushed = zq_copy(DAG_get_zq_surface(ground.surface));
        // Puts every control point on the line y = 0, z = 5. The surface has no area left and no
        // normal, yet u and v still give a place with the same x.
        for (int i = 0; i < crushed->u.cvCount(); ++i)
            for (int j = 0; j < crushed->v.cvCount(); ++j) crushed->cv(i, j)[1] = 0, crushed->cv(i, j)[2] = 5;
        DAG_replace_zq_surface(ground.surface, crushed);
    });
    EXPECT_LT(distance(point->position(), qxLinear::Point(before[0], 0, 5)), 1e-6);
    undo();
    EXPECT_LT(distance(point->position(), before), 1e-9);
}

/// It looks as if it had been turned round, from there alone.
TEST_F(Points, StayAtTheirParametersWhereWhatIsMadeAnewMeetsThemByChance) {
    const Ground ground;
    const Held point = onLine(ground, 1);
    const double end = DAG_get_zq_spline(ground.line)->end(), start = DAG_get_zq_spline(ground.line)->start();
    // Reads the line the node has at the time of the call, so after the edit it gives places on
    // the new one.
    const auto placeAt = [&](double t) {
        qxLinear::Point place;
        zq_eval_bs_0(t, DAG_get_zq_spline(ground.line), place.data());
        return place;
    };
    // The shift that brings the mirrored parameter, 3 on a range from 0 to 4, to where the point
    // is now. Looking for the old place on the new line would find it there and take the line for
    // a reversed one; the point has to stay at 1.
    const qxLinear::Vector way = placeAt(1) - placeAt(start + end - 1);
    edit([&] {
        zq_spline* line = zq_copy(DAG_get_zq_spline(ground.line));
        for (int i = 0; i < line->cvCount(); ++i)
            for (int c = 0; c < 3; ++c) line->cv(i)[c] += way[c];
        DAG_replace_zq_spline(ground.line, line);
    });
    EXPECT_LT(distance(point->position(), placeAt(1)), 1e-6);
}

TEST_F(Points, AreWhereTheyWereAfterARedo) {
    const Ground ground;
    const Held point(new Point);
    edit([&] {
        ZqOwned<zq_spline> other(newSpline(3, 6, 50));
        zq_bs_chv_ln(other.get(), 10, 50);
        DAG_replace_zq_spline(ground.line, other.release());
    });
    // Parameter 45 exists just on the second line, whose range is 10 to 50.
    edit([&] { point->setBase(new DagCurvePoint(DagNodeInstance(ground.line), 45)); });
    const qxLinear::Point before = point->position();
    // Undo takes the base away before the line changes, and redo brings the line before the base.
    // The base must return with 45, although the shorter line was there in between.
    undo(), undo();
    redo(), redo();
    EXPECT_LT(distance(point->position(), before), 1e-9);
}

TEST_F(Points, AreWhereTheyWereAfterAnUndo) {
    const Ground ground;
    const Held point = onLine(ground, 1);
    const auto replaceLine = [&](double height, bool isTurned) {
        edit([&] {
            zq_spline* line = newSpline(3, 4, height);
            if (isTurned) zq_bs_dir_rev(line);
            DAG_replace_zq_spline(ground.line, line);
        });
    };
    const qxLinear::Point before = point->position();
    replaceLine(5, false);
    // From here the line has no point of ours on it, so the next replacement happens while the
    // earlier base is known just to the history.
    edit([&] { point->setBase(new SpacePoint(qxLinear::Point())); });
    replaceLine(0, true);  // what it lay on comes to where the first line had its other end
    // Goes back through the turned line, the change of base and the lifted line. The base returns
    // while the lifted line is there and must follow it down to parameter 1 of the first.
    undo(), undo(), undo();
    EXPECT_LT(distance(point->position(), before), 1e-9);
}

TEST_F(Points, RestOnWhatIsLeft) {
    const Ground ground;
    // The companion starts without a base and then takes that of the point, so both stand on one
    // object.
    const Held point = onCurve(ground, 0.5), companion = hold(nullptr);
    companion->setBase(point->base());
    const auto base = point->base();
    const qxLinear::Point place = point->position();
    // Giving the companion its base has signalled already; the counts below are to begin with the
    // first deletion.
    heard.clear();

    edit([&] { DAG_delete_curves_on_surface(ground.surface); });
    const auto onSurface = pointAs<SurfacePoint>(point->base());
    ASSERT_TRUE(onSurface);
    EXPECT_EQ(companion->base(), point->base());
    EXPECT_LT(distance(point->position(), place), 1e-6);
    edit([&] { DAG_delete_node(ground.surface); });
    const auto inSpace = pointAs<SpacePoint>(point->base());
    ASSERT_TRUE(inSpace);
    EXPECT_LT(distance(point->position(), place), 1e-6);
    // Changes the shared base, which moves both points. With the two deletions that makes three
    // signals for each.
    edit([&] { inSpace->setPosition({7, 8, 9}); });
    EXPECT_EQ(companion->position(), qxLinear::Point(7, 8, 9));
    for (const Held& each : {point, companion}) EXPECT_EQ(heard[each.get()], 3);

    for (int i = 0; i < 3; ++i) undo();
    // Undo brings back the very object that was there before, not an equal one, and the place
    // without any rounding.
    EXPECT_EQ(point->base(), base);
    EXPECT_EQ(companion->base(), base);
    EXPECT_EQ(point->position(), place);
    for (int i = 0; i < 3; ++i) redo();
    EXPECT_EQ(point->position(), qxLinear::Point(7, 8, 9));
    // Three edits, three undos and three redos.
    for (const Held& each : {point, companion}) EXPECT_EQ(heard[each.get()], 9);

    // Nobody can bring the surface back
    qxUndo::getInstalledManager()->clear();
    EXPECT_EQ(point->position(), qxLinear::Point(7, 8, 9));
}

/// As when it is deleted, but a program has it still, and may put it back.
TEST_F(Points, StayOnTheSurfaceThatTheirCurveLeaves) {
    const Ground ground;
    const Held point = onCurve(ground, 0.5);
    const qxLinear::Point place = point->position();
    // Taken off without the history, so no undo is involved: the message is what makes the point
    // look again, now and when the curve is put back.
    MO_cos_take(ground.across);
    MSG_send_cos_modified(ground.across);
    EXPECT_TRUE(pointAs<SurfacePoint>(point->base()));
    EXPECT_LT(distance(point->position(), place), 1e-6);
    // The point now belongs to the surface itself and follows its move.
    move(ground.surface, 3);
    EXPECT_LT(distance(point->position(), place + qxLinear::Vector(0, 0, 3)), 1e-6);
    ASSERT_TRUE(DAG_add_curve_on_surface(ground.surface, ground.across));
    MSG_send_cos_modified(ground.across);
    EXPECT_TRUE(pointAs<CurveOnSurfacePoint>(point->base()));
}

/// Whichever of their stand-ins hears of the surface first.
TEST_F(Points, AreToldOnceThatCurveAndSurfaceAreBack) {
    const Ground ground;
    std::vector<Held> points;
    for (int i = 0; i < 20; ++i) points.push_back(onCurve(ground, i / 20.0));
    edit([&] { DAG_delete_node(ground.surface); });
    // One signal for the deletion and one for each of three undos and three redos make 7. Curve
    // and surface return together, and hearing of both must not count twice.
    for (int i = 0; i < 3; ++i) undo(), redo();
    for (const Held& point : points) EXPECT_EQ(heard[point.get()], 7);
}

TEST_F(Points, OutliveWhatTheHistoryTakesBack) {
    Dag_node* line = nullptr;
    edit([&] {
        line = DAG_new_spline_node(newSpline());
        DAG_insert_below(VO_getWorld(), line);
    });
    // Made outside an edit, so the point itself outlives the undo that takes away the line it
    // stands on.
    const Held point = hold(new DagCurvePoint(DagNodeInstance(line), 1));
    const qxLinear::Point place = point->position();
    for (int i = 0; i < 2; ++i) {
        undo();
        EXPECT_TRUE(pointAs<SpacePoint>(point->base()));
        EXPECT_EQ(point->position(), place);
        redo();
        EXPECT_TRUE(pointAs<DagCurvePoint>(point->base()));
        EXPECT_EQ(point->position(), place);
    }
    // Two undos and two redos, each heard once.
    EXPECT_EQ(heard[point.get()], 4);
    // Outside an edit the deletion can't be undone, and the point still has to find a place in
    // space.
    DAG_delete_node(line);  // for good
    EXPECT_TRUE(pointAs<SpacePoint>(point->base()));
    EXPECT_EQ(point->position(), place);
}

TEST_F(Points, KnowWhichAppearanceTheyLieOn) {
    Dag_node *group = make("group"), *other = DAG_new_node("other"), *line = DAG_new_spline_node(newSpline());
    DAG_insert_below(group, line);
    DAG_insert_instance(group, other);
    move(other, 4);
    // The bare line means the way through group, its first parent. The second point names the way
    // through the other node and so takes that node's height.
    const Held first = hold(new DagCurvePoint(DagNodeInstance(line), 1));
    const Held second = hold(new DagCurvePoint(DagNodeInstance(std::vector{other, line}), 1));
    EXPECT_EQ(second->position()[2], 4);
    move(other, 7);
    EXPECT_EQ(second->position()[2], 7);
    // Moving one appearance must not signal to a point on the other, although both lie on the same
    // curve.
    EXPECT_EQ(heard[first.get()], 0);
    edit([&] { DAG_delete_node(other); });
    EXPECT_TRUE(pointAs<SpacePoint>(second->base()));
    EXPECT_TRUE(pointAs<DagCurvePoint>(first->base()));
    undo();
    EXPECT_TRUE(pointAs<DagCurvePoint>(second->base()));
    // Deletes the other node again and then forgets how to bring it back. The second point remains
    // at 7, where it last was, while the first still goes with the group.
    redo();
    qxUndo::getInstalledManager()->clear();
    move(group, 1);
    EXPECT_EQ(second->position()[2], 7);
    EXPECT_EQ(first->position()[2], 1);
}

TEST_F(Points, GoWithTheirCurveThroughTheGraph) {
    Dag_node *low = make("low"), *high = make("high"), *line = DAG_new_spline_node(newSpline());
    move(high, 4);
    DAG_insert_below(low, line);
    const Held point = hold(new DagCurvePoint(DagNodeInstance(line), 1));
    // A displayed point on the same curve, checked beside the held one so that both agree on every
    // height.
    VO_Displayable* const seen = DISP_add_to_list(DISP_create_curve_point(line, 1));
    const auto expect = [&](double height) {
        double place[3] = {};
        EXPECT_TRUE(seen->position(place) && point->isValid());
        EXPECT_EQ(place[2], height);
        EXPECT_EQ(point->position()[2], height);
    };
    // Checks the height after the change, its undo and its redo, then undoes it once more so that
    // the next change starts from the same graph.
    const auto expectAfter = [&](const std::function<void()>& change, double height) {
        edit(change);
        expect(height);
        undo();
        expect(0);
        redo();
        expect(height);
        undo();
    };
    // Under high the line takes its height of 4, whether it is moved itself or goes along with
    // low. Adding an instance leaves it at 0.
    expectAfter([&] { DAG_insert_below(high, line); }, 4);
    expectAfter([&] { DAG_insert_below(high, low); }, 4);
    expectAfter([&] { DAG_instance_node(line, false); }, 0);
    // Done outside an edit. The points still go by way of low, at height 0, until low is deleted
    // and the way through the other node, at 7, is the one left.
    Dag_node* other = DAG_new_node("other");
    DAG_insert_instance(low, other);
    move(other, 7);
    expectAfter([&] { DAG_delete_node(low); }, 7);
    DISP_free_all();
}

/// A square of the plane, `size` long, in so many rows and columns.
MO_Mesh* newSquare(float size, int rows) {
    std::vector<float> vertices;
    std::vector<int32_t> triangles;
    for (int i = 0; i <= rows; ++i)
        for (int j = 0; j <= rows; ++j) {
            // Vertices go along y first, so the next in x is rows + 1 further on. With one row the
            // two triangles are 0, 2, 3 and 0, 3, 1.
            const int at = i * (rows + 1) + j;
            vertices.insert(vertices.end(), {size * static_cast<float>(i) / static_cast<float>(rows),
                                             size * static_cast<float>(j) / static_cast<float>(rows), 0});
            // The last row and column have vertices but begin no cell. Eight rows thus make 8 * 8
            // * 2 = 128 triangles.
            if (i == rows || j == rows) continue;
            triangles.insert(triangles.end(), {at, at + rows + 1, at + rows + 2, at, at + rows + 2, at + 1});
        }
    return MO_meshCreateFromArrays(static_cast<int>(vertices.size() / 3), vertices.data(),
                                   static_cast<int>(triangles.size() / 3), triangles.data());
}

TEST_F(Points, KeepToMeshes) {
    Dag_node* node = DAG_new_mesh(newSquare(4, 1));
    DAG_insert_below(VO_getWorld(), node);
    // The place asked for is 7 above the square; the point goes to the nearest spot on it, (3, 1,
    // 0).
    const Held point = hold(new MeshPoint(DagNodeInstance(node), qxLinear::Point(3, 1, 7)));
    const auto base = pointAs<MeshPoint>(point->base());
    // The count of triangles shows that the base, which is the same one throughout, sees the mesh
    // now on the node.
    const auto expect = [&](double x, double y, double z, int triangles) {
        EXPECT_LT(distance(point->position(), {x, y, z}), 1e-6) << point->position()[0];
        EXPECT_EQ(base->mesh()->triangles.size(), triangles);
        EXPECT_EQ(base->normal(), qxLinear::Normal(0, 0, 1));
    };
    expect(3, 1, 0, 2);
    edit([&] { move(node, 5); });
    expect(3, 1, 5, 2);
    edit([&] { DAG_replace_mesh(node, newSquare(2, 1)); });
    // With the same triangles the point keeps its place within its own, so on a square half as
    // long 3, 1 becomes 1.5, 0.5.
    expect(1.5, 0.5, 5, 2);
    edit([&] { DAG_replace_mesh(node, newSquare(1, 8)); });
    // The triangles are others now, so the nearest spot counts: from x = 1.5 that is the border at
    // 1.
    expect(1, 0.5, 5, 128);
    undo();
    // Looking for the nearest spot again would leave the point at 1. Undo must restore where it
    // was on that mesh.
    expect(1.5, 0.5, 5, 2);
    undo(), undo();
    expect(3, 1, 0, 2);
    for (int i = 0; i < 3; ++i) redo();
    expect(1, 0.5, 5, 128);
}

TEST_F(Points, KeepToCrossSections) {
    Dag_node* node = DAG_new_mesh(newSquare(4, 1));
    DAG_insert_below(VO_getWorld(), node);
    const qxLinear::Plane plane({1, 0, 0}, qxLinear::Normal(1, 0, 0));
    const auto object = std::make_shared<XSectionObject>(DagNodeInstance(node));
    // The plane x = 1 cuts the square in a line from y = 0 to 4, and (9, 3, 2) is brought to the
    // nearest place on it.
    const Held point = hold(new XSectionPoint(object, plane, {9, 3, 2}));
    const auto base = pointAs<XSectionPoint>(point->base());
    EXPECT_LT(distance(point->position(), {1, 3, 0}), 1e-6);
    move(node, 5);
    EXPECT_LT(distance(point->position(), {1, 3, 5}), 1e-6) << "the section is a new one";
    base->setPosition({1, -7, 5});
    // A position past the end of the section stops there, at y = 0.
    EXPECT_LT(distance(point->position(), {1, 0, 5}), 1e-6);
    // The move and the new position, one signal each.
    EXPECT_EQ(heard[point.get()], 2);
    // The section may run either way, so the sign of the tangent is left open.
    EXPECT_EQ(std::abs(base->frame()->tangent[1]), 1);
    edit([&] { DAG_delete_node(node); });
    EXPECT_TRUE(pointAs<SpacePoint>(point->base()));
    undo();
    EXPECT_EQ(pointAs<XSectionPoint>(point->base()), base);
}

TEST_F(Points, KeepToCurvesThatNoNodeShows) {
    const double from[] = {1, 0, 0}, to[] = {4, 0, 0}, origin[] = {0, 0, 0}, x[] = {1, 0, 0}, y[] = {0, 1, 0};
    zq_spline* line = newLine(from, to);
    zq_bs_chv_ln(line, 2, 5);
    // The first base takes over the line and the second works on a copy as a curve in the
    // parameters of a plane, where u and v are x and y. Both therefore give the same places, and
    // one set of checks does for them.
    qx::Reference<SharedCurvePoint> bases[] = {
        new CurvePoint(qxZQ::ZQSharedHandle(line)),
        new SurfaceCurvePoint(qxZQ::copySpline(line), qxZQ::ZQSharedHandle(zq_srf_pln(origin, x, y)))};
    for (const auto& base : bases) {
        const Held point = hold(base.get());
        // A new base stands at the start of its curve, here 2. The range from 2 to 5 is as long as
        // the line, so going to 5 moves the point by 3.
        EXPECT_EQ(base->parameter(), 2);
        EXPECT_EQ(base->endType(), PointBase::AtStart);
        const qxLinear::Point start = point->position();
        heard.clear();
        edit([&] { base->setParameter(5); });
        EXPECT_EQ(base->endType(), PointBase::AtEnd);
        EXPECT_NEAR(point->position()[0] - start[0], 3, 1e-9);
        EXPECT_EQ(*base->tangent(), qxLinear::Vector(1, 0, 0));
        edit([&] { base->setParameter(3.5); });
        EXPECT_EQ(base->endType(), PointBase::Between);
        undo(), undo();
        EXPECT_EQ(point->position(), start);
        // Two edits and two undos.
        EXPECT_EQ(heard[point.get()], 4);
    }
    // Without a curve, or with a curve but no surface for it, a point has no place and isn't
    // valid.
    EXPECT_FALSE(Point(new CurvePoint).isValid());
    EXPECT_FALSE(Point(new SurfaceCurvePoint(qxZQ::copySpline(line))).isValid());
}

TEST_F(Points, AreHeldByTheHistoryAsFarAsTheyWant) {
    Held point(new Point), silent(new Point);
    edit([&] {
        point->setBase(new SpacePoint({1, 2, 3}));
        // With false the base stays out of the history, so the undo below empties one point and
        // leaves the other.
        silent->setBase(new SpacePoint({1, 2, 3}, false));
    });
    undo();
    EXPECT_FALSE(point->isValid());
    EXPECT_TRUE(silent->isValid());
    redo();
    EXPECT_EQ(point->position(), silent->position());

    // Nobody holds the point any more, but the history knows its base
    edit([&] { pointAs<SpacePoint>(point->base())->setPosition({}); });
    point.clear();
    // The history works on the base by itself here, since no point refers to it any longer.
    undo(), undo(), redo(), redo();
}

/// Two scenes take turns, and points go from one to the other. After each undo and redo, all are where they were and stand on what
/// they stood on.
TEST_F(Points, SurviveAnyHistory) {
    // Stops at the first seed that fails. An ASSERT inside a lambda leaves just that lambda, so
    // the loop has to ask for failures itself.
    for (unsigned seed = 0; seed < 200 && !HasFailure(); ++seed) {
        std::mt19937 random(seed);
        // Taking the remainder, rather than a standard distribution, gives the same steps for a
        // seed with any library.
        const auto below = [&](size_t count) { return random() % count; };
        VO_Universe* universes[] = {m_universe, VO_createUniverse_nostage()};
        std::vector<Ground> grounds;
        for (int i = 0; i < 4; ++i) {
            // Even grounds go to the first universe and odd ones to the second, which step relies
            // on when it picks one.
            VO_setUniverse(universes[i % 2]);
            grounds.emplace_back(i);
        }
        std::vector<Held> points;
        for (const Ground& ground : grounds)
            for (const double t : {0.2, 0.9})
                for (const Held& each : {onSurface(ground, t, t), onLine(ground, t), onCurve(ground, t)})
                    points.push_back(each);

        // What has been deleted, so that a step doesn't touch it again. It needs no undoing,
        // because steps run just while the history grows and not during the walks.
        std::set<const void*> gone;
        const auto step = [&] {
            // Picks one of the two grounds in the current universe: 0 or 2 in the first, 1 or 3 in
            // the second.
            Ground& ground = grounds[2 * below(2) + (VO_getUniverse() != m_universe)];
            Dag_node* node = below(2) ? ground.surface : ground.line;
            Held& point = points[below(points.size())];
            switch (below(6)) {
                case 0:
                    if (!gone.insert(node).second) break;
                    // The curve goes with its surface, so it counts as deleted too.
                    if (node == ground.surface) gone.insert(ground.across);
                    return DAG_delete_node(node);
                case 1:
                    if (gone.insert(ground.across).second) DAG_delete_curves_on_surface(ground.surface);
                    break;
                case 2:
                    if (!gone.contains(node)) move(node, below(9));
                    break;
                case 3:
                    // The other point may stand in the other universe, or be the same one. Bases
                    // are thus shared between points and across scenes.
                    point->setBase(points[below(points.size())]->base());
                    break;
                case 4:
                    if (const auto inSpace = pointAs<SpacePoint>(point->base()))
                        inSpace->setPosition({1. * below(9), 0, 0});
                    if (const auto onCurve = pointAs<DagCurvePoint>(point->base()))
                        onCurve->setParameter(below(4));
                    break;
                default:
                    if (!gone.contains(ground.surface))
                        mo_srf_node_reverse_dir(ground.surface, UvChange::Swap);
            }
        };
        // Compares kinds of base and not the objects, together with the place.
        const auto state = [&] {
            std::vector<std::pair<std::type_index, qxLinear::Point>> all;
            for (const Held& each : points) all.emplace_back(typeid(*each->base()), each->position());
            return all;
        };
        // Entry 0 is the state before any edit and entry i the one after i edits, which walk uses
        // to look up what to expect.
        std::vector<decltype(state())> states = {state()};
        for (int i = 0; i < 12; ++i) {
            VO_setUniverse(universes[below(2)]);
            edit([&] {
                // A step may do nothing, as when its node is gone already. This makes sure that
                // each edit leaves one entry in the history, or undos and states would no longer
                // match.
                make("anchor");  // no group is empty
                for (size_t n = 1 + below(4); n; --n) step();
            });
            states.push_back(state());
        }
        const auto walk = [&](int from, int to) {
            for (int i = from; i != to;) {
                // The universe is chosen at random for each undo and redo, as the result must not
                // depend on which is current.
                VO_setUniverse(universes[below(2)]);
                i < to ? redo() : undo();
                i += i < to ? 1 : -1;
                const auto now = state();
                for (size_t k = 0; k < now.size(); ++k) {
                    ASSERT_TRUE(now[k].first == states[i][k].first) << k << " in " << i << ", seed " << seed;
                    ASSERT_LT(distance(now[k].second, states[i][k].second), 1e-9)
                        << k << " in " << i << ", seed " << seed;
                }
            }
        };
        // Goes all the way back and forth, then stops at 9, so there are both edits to undo and
        // edits to redo when the scene goes.
        walk(12, 0), walk(0, 12), walk(12, 5), walk(5, 9);
        // Some points go before the history, some after it, and some after their scene
        while (points.size() > 12) points.erase(points.begin() + below(points.size()));
        // Emptied while it is the current universe, and freed before the history is cleared. The
        // first universe is then made current again.
        VO_setUniverse(universes[1]);
        DAG_delete_list(DAG_get_first_child(VO_getWorld()));
        VO_freeUniverse(&universes[1], true);
        VO_setUniverse(m_universe);
        while (points.size() > 6) points.erase(points.begin() + below(points.size()));
        qxUndo::getInstalledManager()->clear();
        for (const Held& each : points) EXPECT_TRUE(each->base());
        DAG_delete_list(DAG_get_first_child(VO_getWorld()));
        // With both scenes gone, the points left can stand on nothing but space.
        for (const Held& each : points) EXPECT_TRUE(pointAs<SpacePoint>(each->base()));
    }
}

}  // namespace
