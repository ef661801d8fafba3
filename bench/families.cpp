// Modelling commands among many of their kind: an input of one moves, that one runs again, and an undo takes both back. What that
// costs is the same among 100 and among 5,000.
#include <benchmark/benchmark.h>

#include "commands/commands.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/round.h"
#include "commands/fillets/surface_blend.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/surfaces/curve_network.h"
#include "commands/surfaces/skin.h"
#include "events/events.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"
#include "vorel/VoUndo.h"
#include "vorel/VoUniverse.h"

namespace {

using Point = std::array<double, 3>;

// Puts the node below the world and hands it back, so that making, inserting and using it fit in
// one expression.
Dag_node* put(Dag_node* node) {
    DAG_insert_below(VO_getWorld(), node);
    return node;
}
Dag_node* line(const Point& from, const Point& to) {
    return put(DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()), "line"));
}
/// From a corner to two others.
Dag_node* sheet(const Point& corner, const Point& u, const Point& v) {
    return put(DAG_new_surface_node(zq_srf_pln(corner.data(), u.data(), v.data()), "sheet"));
}
// Takes the whole curve as an input, where edge() takes a line of constant v on a surface.
MoContact on(Dag_node* curve) {
    return MoContact(DagNodeInstance(curve));
}
// On a sheet, v = 0 is the side from its corner to the point u, and v = 1 is the side opposite.
MoContact edge(Dag_node* surface, double v) {
    return MoContact(DagNodeInstance(surface), MO_CmdContact::AtV, v);
}

// Each makes one at x, and answers the input that will move.

Dag_node* build(FilletSrf& fillet, double x) {
    // A floor and a wall that meet at a right angle along y = 0, z = 0. The wall has its u and v
    // the other way round: the floor's normal, x cross y, points up, and the wall's, z cross x,
    // points along y, so both look into the corner where the fillet goes.
    fillet.first = {sheet({x, 0, 0}, {x + 8, 0, 0}, {x, 8, 0})};
    fillet.second = {sheet({x, 0, 0}, {x, 0, 8}, {x + 8, 0, 0})};
    fillet.settings.radius = 2, fillet.settings.trim = EndTrim::Surfaces;
    return fillet.first[0];
}
Dag_node* build(Round& round, double x) {
    round.surfaces = {sheet({x, 0, 0}, {x + 8, 0, 0}, {x, 8, 0}), sheet({x, 0, 0}, {x, 0, 8}, {x + 8, 0, 0})};
    // The floor's side at v = 0 is the line on which the wall stands; 2 is the radius.
    round.addEdge(edge(round.surfaces[0], 0), 2);
    return round.surfaces[0];
}
Dag_node* build(FreeformBlend& blend, double x) {
    Dag_node* const first = sheet({x, 0, 0}, {x + 8, 0, 0}, {x, 4, 0});
    // The blend bridges a gap, from the far side of the first sheet at y = 4, z = 0 to the near
    // side of the second at y = 8, z = 1.
    blend.first = {edge(first, 1)};
    blend.second = {edge(sheet({x, 8, 1}, {x + 8, 8, 1}, {x, 12, 1}), 0)};
    return first;
}
Dag_node* build(TubeFlange& flange, double x) {
    Dag_node* const panel = sheet({x, 0, 0}, {x + 8, 0, 0}, {x, 4, 0});
    flange.edges = {edge(panel, 1)};
    // One sample each, at 0: a radius of 1, an angle of 90 and a length of 2.
    flange.radius.add(0, 1), flange.angle.add(0, 90), flange.length.add(0, 2);
    return panel;
}
Dag_node* build(CurveNet& net, double x) {
    // Three lines each way, at 0, 4 and 8, cross in a grid of two by two cells, which gives the
    // four faces.
    for (const double t : {0., 4., 8.}) {
        net.curves.push_back(on(line({x + t, 0, 0}, {x + t, 8, 0})));
        net.curves.push_back(on(line({x, t, 0}, {x + 8, t, 0})));
    }
    return net.curves[0]->node();
}
Dag_node* build(Skin& skin, double x) {
    // The far end of each section is raised by t, to 0, 4 and 8, so the skin is twisted and not a
    // plane.
    for (const double t : {0., 4., 8.}) skin.sections.push_back(on(line({x + t, 0, 0}, {x + t, 8, t})));
    return skin.sections[0]->node();
}

// Builds as many separate commands as the argument says, then times a small move of one input, the
// update and the undo. The commands stand 10 apart and are 8 wide, so none reaches into the inputs
// of its neighbour. After the loop, moving is the input of the last one built.
template <class Kind>
void Among(benchmark::State& state) {
    VoUniverse::initialize();
    Dag_node* moving = nullptr;
    for (int i = 0; i < state.range(0); ++i) {
        auto made = std::make_unique<Kind>();
        moving = build(*made, 10. * i);
        // The command takes the object over and leaves made empty, so build() has to fill it
        // before this.
        MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
        MO_cmd_install(command);
        // This marks the run as failed but doesn't return: the timed loop is then passed over, and
        // the cleanup at the end still runs.
        if (MO_cmd_execute(command) != 0) state.SkipWithError("it can't be built");
    }
    // Sent before the clock starts, so that what the building left for an update isn't charged to
    // the first move.
    MSG_send_update();
    for (auto _ : state) {
        {
            // The inner block ends this step before undo() is called, so that the undo finds a
            // finished step to take back.
            const VoUndoStep step("Move");
            DagTransform transform = DAG_transform_get(moving);
            // The undo takes this back each time, so the moves don't add up, and each round starts
            // from the same place.
            transform.translation[2] += 1e-3;
            DAG_transform_set(moving, transform);
            MSG_send_dag_modified(moving);
            MSG_send_update();
        }
        VoUndo::undo();
    }
    // The universe and the undo history outlast this function; without both calls the next
    // benchmark would start with these commands and steps.
    VoUniverse::deleteAll();
    VoUndo::clear();
}

// Each goes on by one edge at x, and changes in all of them.

void append(Round& round, double x) {
    // The same floor and wall as in build() for a Round. At steps of 10 the corners stay apart, so
    // the one command gets separate edges.
    Dag_node *const floor = sheet({x, 0, 0}, {x + 8, 0, 0}, {x, 8, 0}), *const wall =
                                                                            sheet({x, 0, 0}, {x, 0, 8},
                                                                                  {x + 8, 0, 0});
    round.surfaces.push_back(floor), round.surfaces.push_back(wall);
    round.addEdge(edge(floor, 0), 2);
}
void edit(Round& round, double by) {
    for (RoundedEdge& edge : round.edges) edge.radius.samples[0].value = 2 + by;
}
void append(FreeformBlend& blend, double x) {  // these join
    // Turns steps of 10 into steps of 8, the width of a sheet: the second starts at x = 8, where
    // the first ends, and both rows become unbroken edges.
    x *= 0.8;
    blend.first.push_back(edge(sheet({x, 0, 0}, {x + 8, 0, 0}, {x, 4, 0}), 1));
    blend.second.push_back(edge(sheet({x, 8, 1}, {x + 8, 8, 1}, {x, 12, 1}), 0));
}
void edit(FreeformBlend& blend, double by) {
    blend.settings.shapeA = 1 + by;
}

// Puts all the edges into one command, unlike Among, and times an edit that changes the whole of
// it, with the update that follows.
template <class Kind>
void AlongMany(benchmark::State& state) {
    VoUniverse::initialize();
    auto made = std::make_unique<Kind>();
    for (int i = 0; i < state.range(0); ++i) append(*made, 10. * i);
    MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
    MO_cmd_install(command);
    if (MO_cmd_execute(command) != 0) state.SkipWithError("it can't be built");
    MSG_send_update();
    // Flips between 0.5 and 0, so that each edit really changes something: the radii go 2.5, 2,
    // 2.5 and so on, and the blend's shape goes 1.5, 1, 1.5.
    double by = 0;
    for (auto _ : state) {
        by = 0.5 - by;
        // The object comes as its base class. The cast down is right because the command was added
        // with a Kind, and it picks the matching edit().
        MO_cmd_edit(command, [&](BaseCommand& object) {
            edit(static_cast<Kind&>(object), by);
            return true;
        });
        MSG_send_update();
    }
    VoUniverse::deleteAll();
    VoUndo::clear();
}
BENCHMARK(AlongMany<Round>)->Name("edges rounded by one command")->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(AlongMany<FreeformBlend>)->Name("edges along one blend")->Arg(1000)->Unit(benchmark::kMillisecond);

// Without a number of iterations the scene would be built several times, to find one.
#define FAMILY(Kind, name)                \
    BENCHMARK(Among<Kind>)                \
        ->Name("one among others: " name) \
        ->Arg(100)                        \
        ->Arg(5000)                       \
        ->Unit(benchmark::kMicrosecond)   \
        ->Iterations(200)
// Each line registers one kind twice, among 100 and among 5,000, so that the two times can be
// compared.
FAMILY(FilletSrf, "fillet that trims");
FAMILY(Round, "round");
FAMILY(FreeformBlend, "blend");
FAMILY(TubeFlange, "flange");
FAMILY(CurveNet, "network of four faces");
FAMILY(Skin, "skin");

}  // namespace
