// Who reads a panel makes something of it that the panel is cut along. Then the panel changes: all is as if it had been so from the start.
#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "commands/commands.h"
#include "commands/construction/arrays.h"
#include "commands/deform/deform.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/trim/absent.h"
#include "edited_inputs.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/shapes/surface_curves.h"

using namespace scene_test;
using commands_test::put;
using qxLinear::Point;

namespace {

// Cuts a panel along things that were made from the panel itself, so one node is both source and
// target. cutAlong throws the results back onto the panel and picks the holes; rings must exist
// before they are thrown, and the throw must be installed before the picks. The test then swaps
// the panel's shape and compares the scene with one built on that shape from scratch. Scenes are
// compared as lists of middles and sizes, which outlive the nodes they were measured on.
constexpr double kWidth = 200, kDepth = 120;

struct OwnCuts : WithCommands {
    /// Crowned, and higher in its middle.
    static zq_surface* panelShape(double height) {
        zq_surface* shape = zq_bld_srf(3, 2, 2, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        shape->u.knots = shape->v.knots = {0, 0, 1, 1};
        for (const int i : {0, 1, 2})
            for (const int j : {0, 1, 2}) {
                // Control heights are 0 at the corners, 30 and 20 along the sides and height in
                // the centre. The poles are evenly spaced, so x is 200u and y is 120v. The middle
                // of the surface lies at 7.5 + 5 + height / 4, which is 25 for 50 and 30 for 70.
                const Point at(kWidth / 2 * i, kDepth / 2 * j,
                               i == 1 && j == 1 ? height : 30 * (i == 1) + 20 * (j == 1));
                std::copy_n(at.data(), 3, shape->cv(i, j));
            }
        return shape;
    }
    using Nodes = std::vector<Dag_node*>;
    /// Rings are cut out of the panel, and what a tube drills through a surface is.
    static void cutAlong(const Nodes& results, Dag_node* panel) {
        auto thrown = std::make_unique<Project>();
        thrown->surface = panel, thrown->tolerance = 1e-3;
        std::vector<std::pair<double, double>> picks;
        for (Dag_node* result : results) {
            Point middle(80, 50, 0);
            if (DAG_get_zq_spline(result)) {
                middle = seen(result).middle;
                thrown->curves.emplace_back(on(result));
            } else {
                // A surface is no curve to throw, so a tube is run through it and the rings it
                // leaves there are thrown instead.
                const double foot[] = {80, 50, -99}, top[] = {80, 50, 199};
                auto met = std::make_unique<Intersect>();
                met->first = put(DAG_new_surface_node(zq_srf_cyl(foot, top, 15), "tube"));
                met->target = result, met->tolerance = 1e-3;
                // The intersection is installed at once because its rings are read from its
                // result.
                for (MO_Curve_on_Surface* ring : install(std::move(met)).onTarget)
                    thrown->curves.emplace_back(MoContact(DagNodeInstance(result), ring));
            }
            // Parameters follow x and y evenly, so a division finds the place: 80, 50 gives 0.4
            // and about 0.417.
            picks.emplace_back(middle.x() / kWidth, middle.y() / kDepth);
        }
        install(std::move(thrown));
        EXPECT_TRUE(mo_trim_node_with_picks(panel, TrimSide::Discard, picks));
        MSG_send_update();
    }

    struct Seen {
        Point middle;
        // Diagonal of the box for a curve, square root of the area for a surface. Both are
        // lengths, so one tolerance serves both.
        double size;
    };
    static Seen seen(const Dag_node* node) {
        if (const auto curve = MO_copy_world_spline(node)) {
            const zq_mmbox& box = *zq_box(curve.get());
            const Point low(box.min), high(box.max);
            return {low + (high - low) * 0.5, distance(low, high)};
        }
        const auto surface = MO_copy_world_surface(node);
        double area = 0;
        const zq_face* const faces = DAG_get_first_trim_region(node);
        // The middle is read off the untrimmed surface and doesn't notice holes; the summed area
        // of the faces does.
        zq_for_ring(faces,
                    [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9, nullptr, surface.get()); });
        if (!faces) area = zq_area_srf(surface.get(), 1e-9);
        return {Point(at(*surface, std::midpoint(surface->u.start(), surface->u.end()),
                         std::midpoint(surface->v.start(), surface->v.end()))
                          .data()),
                std::sqrt(area)};
    }
    static std::vector<Seen> all() {
        std::vector<Seen> all;
        const auto add = [&](Dag_node* node) {
            if (!MO_is_absent(node) && (DAG_get_zq_spline(node) || DAG_get_zq_surface(node)))
                all.push_back(seen(node));
        };
        DAG_for_each_below(VO_getWorld(), add);
        DAG_for_each_behind(VO_getWorld(), add);
        return all;
    }
    // Order doesn't count: the numbers of entries must agree, and each wanted one needs an entry
    // within 0.02 in place and in size. Between the two heights the panel's middle moves by 5, far
    // more than that.
    static void expectSame(const std::vector<Seen>& found, const std::vector<Seen>& wanted) {
        EXPECT_EQ(found.size(), wanted.size());
        for (const Seen& its : wanted)
            EXPECT_TRUE(std::ranges::any_of(found,
                                            [&](const Seen& other) {
                                                return distance(its.middle, other.middle) < 0.02 &&
                                                       std::abs(its.size - other.size) < 0.02;
                                            }))
                << "at " << its.middle.x() << " " << its.middle.y() << " " << its.middle.z() << ", size "
                << its.size;
    }
};

TEST_F(OwnCuts, LeaveWhatTheyWereMadeFromAsItWas) {
    const struct {
        const char* name;
        std::function<Nodes(Dag_node* panel)> make;
    } rows[] = {
        {"letters laid down",
         [](Dag_node* panel) {
             auto made = std::make_unique<Deform>();
             made->rig = DeformRig::Conform, made->onto = {DagNodeInstance(panel)};
             for (const double x : {0., 30., 60.}) {
                 const double middle[] = {x, 0, 0}, up[] = {0, 0, 1};
                 made->targets.emplace_back(DagNodeInstance(add(zq_bs_cir_CrN(middle, 10, up))));
             }
             return install(std::move(made)).results();
         }},
        {"copies that stand on it",
         [](Dag_node* panel) {
             auto made = std::make_unique<SurfaceArray>();
             made->sources = {circle(5, 0)};
             made->path = {MoContact(DagNodeInstance(panel), MO_CmdContact::AtU, 0.5)};
             made->rows.from = 0.2, made->rows.to = 0.8, made->across.count = 2;
             made->across.extent[0] = made->across.extent[1] = 0.6, made->across.keepsOutside = false;
             const SurfaceArray& array = install(std::move(made));
             return Nodes(array.copies.begin(), array.copies.end());
         }},
        {"sections",
         [](Dag_node* panel) {
             auto made = std::make_unique<CrossSections>();
             made->nodes = {DagNodeInstance(panel)}, made->rows = {{2, 18, 18, 1}};
             const CrossSections& sections = install(std::move(made));
             return Nodes(sections.curves.begin(), sections.curves.end());
         }},
        {"its offset",
         [](Dag_node* panel) {
             auto made = std::make_unique<Offset>();
             made->surfaces.emplace_back(panel), made->distance = 5;
             return install(std::move(made)).results();
         }},
    };
    for (const auto& [name, make] : rows) {
        SCOPED_TRACE(name);
        const auto build = [&](double height) {
            // Each build starts from a fresh scene, so the nodes of the former one are gone; what
            // remains of it are the numbers in higher.
            TearDown(), SetUp();
            Dag_node* const panel = put(DAG_new_surface_node(panelShape(height), "panel"));
            cutAlong(make(panel), panel);
            return panel;
        };
        build(70);
        const std::vector<Seen> higher = all();
        Dag_node* const panel = build(50);
        const std::vector<Seen> before = all();
        // The shape goes up, down and up again, so a state is also reached a second time. Each
        // change is an edit of its own, hence the undo below leads from 70 back to 50.
        for (const double height : {70., 50., 70.}) {
            edit([&] {
                DAG_replace_zq_surface(panel, panelShape(height));
                MSG_send_update();
            });
            expectSame(all(), height == 70 ? higher : before);
        }
        undo(), MSG_send_update();
        expectSame(all(), before);
        redo(), MSG_send_update();
        expectSame(all(), higher);
    }
}

}  // namespace
