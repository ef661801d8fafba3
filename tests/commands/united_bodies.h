// Bodies that are united, or cut out of each other, as users do it: both are met, and what is to go is picked on each surface.
#pragma once
#include <functional>

#include "commands/surfaces/intersect.h"
#include "nurbs/evaluate/places.h"
#include "scene/flags.h"
#include "with_bodies.h"

namespace scene_test {

/// How far a place is outside, roughly; below 0 inside.
using Solid = std::function<double(const qxLinear::Point&)>;

// Puts solids together from loose sheets. draw() makes the sheets, meet() lets two of them draw
// their curves of intersection, cut() trims along those curves by picks on either side, and
// volume() measures what is still displayed. A cut needs the curves of meet() first, unless a
// sheet goes as a whole.
class UnitedBodies : public WithBodies {
 protected:
    using Point = qxLinear::Point;
    struct Box {
        Point low, high;
        double operator()(const Point& at) const {
            double out = -HUGE_VAL;
            // The greatest of six signed distances, so the nearest side decides inside. For a box
            // from 0 to 10, (5, 5, 9) gives -1 and (5, 5, 12) gives 2. Beyond an edge it is less
            // than the true distance: (13, 14, 5) gives 4, not 5.
            for (const int i : {0, 1, 2}) out = std::max({out, low[i] - at[i], at[i] - high[i]});
            return out;
        }
        double common(const Box& other) const {
            double volume = 1;
            // The overlap is held at 0 on each axis; otherwise boxes that lie apart along two axes
            // would multiply two negative lengths into a volume.
            for (const int i : {0, 1, 2})
                volume *= std::max(0., std::min(high[i], other.high[i]) - std::max(low[i], other.low[i]));
            return volume;
        }
        Box moved(const Point& by) const { return {low + qxLinear::Vector(by), high + qxLinear::Vector(by)}; }
    };
    /// Sheets in a group; without ends there are four walls.
    Dag_node* draw(const Box& box, bool hasEnds = true) {
        Dag_node* const group = DAG_new_node("box");
        DAG_insert_below(VO_getWorld(), group);
        for (int axis = 0; axis < (hasEnds ? 3 : 2); ++axis)
            for (const bool isHigh : {false, true}) {
                // The two directions within the sheet. For a box from 0 to 10, the high sheet of
                // axis 0 gets the corners (10, 0, 0), (10, 10, 0) and (10, 0, 10). Low and high
                // sheets span them in the same sense, so they aren't both turned outwards.
                const int b = (axis + 1) % 3, c = (axis + 2) % 3;
                Point corner = box.low;
                if (isHigh) corner[axis] = box.high[axis];
                Point alongU = corner, alongV = corner;
                alongU[b] = box.high[b], alongV[c] = box.high[c];
                DAG_insert_below(group, show(zq_srf_pln(corner.data(), alongU.data(), alongV.data())));
            }
        return group;
    }
    Dag_node* draw(zq_surface* surface) { return show(surface); }

    static void meet(Dag_node* first, Dag_node* target, bool isOnBoth = true, int status = 0) {
        auto made = std::make_unique<Intersect>();
        made->first = first, made->target = target;
        made->isOnBoth = isOnBoth, made->tolerance = 1e-3;
        install(std::move(made), status);
    }
    /// What lies inside of the other one goes, or what lies outside. Surfaces that do altogether are hidden.
    static void cut(Dag_node* whole, const Solid& other, bool goesInside = true) {
        cutAtOnce(whole, other, goesInside);
        MSG_send_update();
    }
    /// As programs do that build all of it before anything follows.
    static void cutAtOnce(Dag_node* whole, const Solid& other, bool goesInside = true) {
        // Either a single surface or the direct children of a group; what lies deeper in a group
        // isn't reached.
        const std::vector<Dag_node*> surfaces =
            DAG_get_zq_surface(whole) ? std::vector{whole} : childrenOf(whole);
        for (Dag_node* const surface : surfaces) {
            const ZqOwned<zq_surface> inWorld = MO_copy_world_surface(surface);
            std::vector<std::pair<double, double>> going;
            constexpr int kSteps = 40;
            for (int i = 0; i < kSteps * kSteps; ++i) {
                // Samples sit within the cells of a grid of 40 by 40, off the borders and off the
                // exact middle. For i = 85 that is column 5 and row 2, at shares 5.51 / 40 and
                // 2.47 / 40.
                const double u = std::lerp(inWorld->u.start(), inWorld->u.end(),
                                           (i % kSteps + 0.51) / kSteps),
                             v = std::lerp(inWorld->v.start(), inWorld->v.end(),
                                           (i / kSteps + 0.47) / kSteps);
                const double out = other(nurbs::pointAt(*inWorld, u, v));
                // Places within 0.1 of the other body's surface are left out, since a pick so near
                // to the cut could fall on the wrong side.
                if ((out < 0) == goesInside && std::abs(out) > 0.1) going.emplace_back(u, v);
            }
            if (going.empty()) continue;
            const bool isAll = going.size() == size_t(kSteps * kSteps);
            // With no piece to be kept there is nothing to trim, so the sheet is hidden, and
            // shown() passes over it.
            if (isAll) DAG_set_disp_invisible(surface, true);
            EXPECT_TRUE(isAll || mo_trim_node_with_picks(surface, TrimSide::Discard, going));
        }
    }
    static std::vector<Dag_node*> childrenOf(const Dag_node* group) {
        std::vector<Dag_node*> all;
        for (Dag_node* each = DAG_get_first_child(group); each; each = DAG_get_next(each))
            all.push_back(each);
        return all;
    }
    static void moveTo(Dag_node* node, const Point& place) {
        DagTransform transform = DAG_transform_get(node);
        for (const int i : {0, 1, 2}) transform.translation[i] = place[i];
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
        MSG_send_update();
    }
    /// 0 where there is a gap, or something else left.
    double volume() const { return volumeOf(shellsOf(shown())); }
    /// Of bodies that lie apart
    double volumes() const {
        double sum = 0;
        for (ZqOwned<zq_shell>& shell : shellsOf(shown())) {
            // Each shell is measured in a list of its own, whereas volume() hands over all of them
            // together as one body.
            std::vector<ZqOwned<zq_shell>> body;
            body.push_back(std::move(shell));
            sum += volumeOf(body);
        }
        return sum;
    }

 private:
    std::vector<Dag_node*> shown() const {
        std::vector<Dag_node*> all;
        for (Dag_node* face : faces)
            if (!DAG_get_disp_invisible(face) && !DAG_is_trimmed_away(face)) all.push_back(face);
        return all;
    }
};

}  // namespace scene_test
