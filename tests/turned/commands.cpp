/*
 * Sets up modelling commands on a task's curve or surface, runs them, and passes copies of the
 * surfaces they make to the task's answer. Each operation fills in a settings object whose lengths
 * are multiplied by the place's scale and whose directions go through its matrix, while angles
 * stay as they are. The object then goes to run(), which installs and executes the command and
 * asks a small function for the nodes that hold the results.
 */
#include "commands.h"

#include <cmath>

#include "api/core/friend.h"
#include "commands/commands.h"
#include "commands/construction/profile.h"
#include "commands/construction/skin_tool.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"
#include "vorel/VoSurfaceExt.h"

namespace turned {

namespace {

constexpr Point kUp = {0, 0, 1};

MoContact curveOf(Task& task) {
    return MoContact(DagNodeInstance(VoFriend::getDagNode(&task.a.curveNode)));
}
/// One of the surface's edges, or a line between two of them.
MoContact lineOf(Task& task, bool constantV, double share) {
    Dag_node* const node = VoFriend::getDagNode(&task.a.surfaceNode);
    const zq_surface& s = *DAG_get_zq_surface(node);
    // A line of constant v is found by its position in the v range, so share 1 with constantV
    // gives the edge where v ends.
    const auto& across = constantV ? s.v : s.u;
    return MoContact(DagNodeInstance(node), constantV ? MO_CmdContact::AtV : MO_CmdContact::AtU,
                     std::lerp(across.start(), across.end(), share));
}
// Equal ends need a single entry: law(10, 10) holds just 10 at 0, while law(2, 3) holds 2 at 0 and
// 3 at 1.
MO_ValueLaw law(double from, double to) {
    MO_ValueLaw law;
    law.add(0, from);
    if (to != from) law.add(1, to);
    return law;
}
MO_ValueLaw lengths(const Task& task, double from, double to) {
    return law(from * task.place.scale, to * task.place.scale);
}
MO_VectorPlacement upwards(const Task& task) {
    MO_VectorPlacement placement;
    placement.preset = MO_VectorPlacement::Vector;
    placement.vector = qxLinear::Vector(task.place.direction(kUp).data());
    return placement;
}

/// One more status may say that the results are there.
template <class Kind, class Results>
void run(Task& task, std::unique_ptr<Kind> made, Results results, int alsoMade = 0) {
    // Taken before the move, since the command owns the object from then on and the results are
    // read from it after execution.
    Kind& kind = *made;
    MO_Command* const command = MO_cmd_add(Kind::kNumber, std::move(made));
    // A command that can't be installed isn't executed and counts as status -1.
    const int status = MO_cmd_install(command) ? MO_cmd_execute(command) : -1;
    const bool isMade = status == 0 || status == alsoMade;
    if (!task.answer.succeeded(isMade ? kSuccess : kFailure)) return;
    // Null nodes and nodes without a surface are passed over. The surface is copied because the
    // node keeps its own, while take() deletes what it gets.
    for (const Dag_node* node : results(kind))
        if (const zq_surface* surface = node ? DAG_get_zq_surface(node) : nullptr)
            task.answer.take(VoSurfaceExt::constructSurface(zq_copy(surface)));
}

/// A curve that bends upwards from where the task's one starts.
MoContact risingFrom(Task& task) {
    const zq_spline& rail = *DAG_get_zq_spline(VoFriend::getDagNode(&task.a.curveNode));
    // Degree 2 and one span give three vertices. The first falls on the start of the rail, so the
    // two curves touch there.
    zq_spline* const rising = zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1);
    double start[4];
    zq_eval_bs_0(rail.start(), &rail, start);
    const Point ways[] = {{0, 0, 0}, {0.5, 0.3, 0.8}, {0.2, 0.8, 1}};
    for (int i = 0; i < 3; ++i) {
        // The offsets are turned and scaled with the place, so the curve keeps its shape relative
        // to the rail.
        const Point way = task.place.direction(ways[i]);
        for (int c = 0; c < 3; ++c) rising->cv(i)[c] = start[c] + way[c];
    }
    Dag_node* const node = DAG_new_spline_node(rising, "rising");
    DAG_insert_below(VO_getWorld(), node);
    return MoContact(DagNodeInstance(node));
}

}  // namespace

void walls(Task& task) {
    auto made = std::make_unique<Draft>();
    made->curves = {curveOf(task)};
    made->angle = law(10, 10), made->height = lengths(task, 2, 3), made->pull.chosen = upwards(task);
    run(task, std::move(made), [](const Draft& draft) { return draft.walls; });
}

void flanges(Task& task) {
    auto made = std::make_unique<Draft>();
    made->curves = {lineOf(task, true, 1)}, made->standsOnSurface = true;
    made->angle = law(30, 30), made->height = lengths(task, 0.3, 0.3);
    run(task, std::move(made), [](const Draft& draft) { return draft.walls; });
}

void rolls(Task& task) {
    auto made = std::make_unique<TubeFlange>();
    made->edges = {lineOf(task, true, 1)};
    made->radius = lengths(task, 0.5, 0.5), made->length = lengths(task, 1, 1), made->angle = law(70, 70);
    made->form.section = FilletSettings::Curvature;
    run(task, std::move(made), [](const TubeFlange& flange) {
        return std::array{flange.roll, flange.sheet};
    });
}

void tubes(Task& task) {
    auto made = std::make_unique<TubularOffset>();
    made->edges = {lineOf(task, true, 1)}, made->radius = lengths(task, 0.3, 0.3);
    made->above = 0.3, made->trim = EndTrim::Surfaces;
    // How far from a border a line counts as ending inside a surface is a length, which doesn't grow with the drawing.
    run(
        task, std::move(made), [](const TubularOffset& tubes) { return tubes.tubes; },
        TubularOffset::IsNotTrimmed);
}

void profiles(Task& task) {
    auto made = std::make_unique<Profile>();
    made->rail = {curveOf(task)}, made->profiles = {risingFrom(task)};
    made->mode = ProfileMode::Upright, made->direction = upwards(task).vector;
    made->tolerances.gap = task.tolerance;
    run(task, std::move(made), [](const Profile& profile) { return profile.surfaces; });
}

void linedSkin(Task& task) {
    zq_spline* const copy = zq_copy(DAG_get_zq_spline(VoFriend::getDagNode(&task.a.curveNode)));
    const Point way = task.place.direction({1, 2, 7});
    // Vertices are stored multiplied by their weight, so the shift has to be as well. With weight
    // 0.5, a stored x of 2 means 4; a shift of 1 makes it 2.5, which means 5.
    for (int i = 0; i < copy->cvCount(); ++i)
        for (int c = 0; c < 3; ++c) copy->cv(i)[c] += way[c] * copy->weight(i);
    Dag_node* const node = DAG_new_spline_node(copy, "copy");
    DAG_insert_below(VO_getWorld(), node);
    auto made = std::make_unique<SkinTool>();
    made->sections = {curveOf(task), MoContact(DagNodeInstance(node))};
    run(task, std::move(made), [](const SkinTool& skin) { return skin.surfaces; });
}

}  // namespace turned
