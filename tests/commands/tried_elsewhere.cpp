// Users try inputs elsewhere and in other sizes, and then take the ones that they had put aside.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "base/linear/matrix.h"
#include "commands/surfaces/accelerated_surface.h"
#include "commands/surfaces/tube_surface.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/primitives.h"
#include "with_commands.h"

using namespace scene_test;
using qxLinear::AffineMatrix, qxLinear::Point;

namespace {

struct Made {
    CommandThing input;
    const Dag_node* result;
    MO_Command* command;
};

class TriedElsewhere : public WithCommands {
 protected:
    /// It leans away from the arch, on the side that this shows.
    static Made flangeOnArch() {
        const double centre[] = {50, 0, 0}, along[] = {0, 1, 0}, start[] = {0, 0, 0};
        const ZqOwned<zq_spline> half(zq_bs_carc_ang(centre, along, 50, start, 0, M_PI));
        Dag_node* const arch = add(zq_srf_extr_bs(half.get(), along, 60, 0, 1));
        const MoContact edge(DagNodeInstance(arch), MO_CmdContact::AtV, DAG_get_zq_surface(arch)->v.start());
        auto made = std::make_unique<AcceleratedSurface>();
        made->contacts = {edge}, made->length = 15, made->turn = 20;
        const AcceleratedSurface& flange = install(std::move(made));
        return {edge, flange.surfaces.at(0), flange.command()};
    }
    static Made growingTube() {
        const MoContact ring = on(circle(50, 0));
        auto made = std::make_unique<TubeSurface>();
        made->rail = {ring}, made->radius.clear(), made->radius.add(0, 3), made->radius.add(1, 8);
        const TubeSurface& tube = install(std::move(made));
        return {ring, tube.surface, tube.command()};
    }

    static double farthest(const zq_surface& before, const zq_surface& now) {
        const nurbs::SurfaceSearch search(&now);
        double most = 0;
        for (const double u : {0.1, 0.4, 0.8})
            for (const double v : {0.1, 0.4, 0.8}) {
                const Point place = nurbs::pointAt(before, std::lerp(before.u.start(), before.u.end(), u),
                                                   std::lerp(before.v.start(), before.v.end(), v));
                nurbs::SurfacePoint found;
                EXPECT_TRUE(search.closest(place.data(), found));
                most = std::max(most, distance(place, nurbs::pointAt(now, found.u, found.v)));
            }
        return most;
    }
};

}  // namespace

TEST_F(TriedElsewhere, BeforeTheFormerOneComesBack) {
    DagTransform mirrored, turned;
    mirrored.scale[0] = -1;
    turned.rotation[0] = 176;  // a ring still lies about there, and runs the other way round
    const struct {
        const char* name;
        Made (*make)();
        DagTransform place;
        double size;
    } cases[] = {
        {"a mirrored arch", flangeOnArch, mirrored, 1.4},
        {"a ring that is turned over", growingTube, turned, 1},
    };
    for (const auto& [name, make, place, size] : cases) {
        SCOPED_TRACE(name);
        const auto [input, result, command] = make();
        const ZqOwned<zq_surface> before = MO_copy_world_surface(result);
        const ZqOwned<zq_surface> surface(zq_copy(DAG_get_zq_surface(input.node)));
        const ZqOwned<zq_spline> curve(zq_copy(DAG_get_zq_spline(input.node)));
        DAG_transform_set(input.node, place);
        MSG_send_dag_modified(input.node), MSG_send_update();

        Dag_node* const other = surface ? add(zq_copy(surface.get())) : add(zq_copy(curve.get()));
        AffineMatrix larger;
        larger.scale(size);
        if (surface) {
            ZqOwned<zq_surface> its(zq_copy(surface.get()));
            MO_transform_zq_surface(larger, its.get());
            DAG_replace_zq_surface(other, its.release());
        }
        CommandThing replacement = input;
        replacement.replaceNode(input.node, other);
        EXPECT_TRUE(MO_cmd_replace(command, input, replacement));
        MSG_send_update();
        if (surface) DAG_replace_zq_surface(other, zq_copy(surface.get()));
        MSG_send_update();
        EXPECT_LT(farthest(*before, *MO_copy_world_surface(result)), 0.01);
    }
}
