// One command on many things, of which one moves. The rival moves all of them, as a command would that computes everything anew.
#include <benchmark/benchmark.h>

#include <vector>

#include "commands/commands.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "events/events.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

namespace {

// Returns the node it was given, so that making, inserting and using one fits in a single
// expression.
Dag_node* put(Dag_node* node) {
    DAG_insert_below(VO_getWorld(), node);
    return node;
}
// Pipes of radius 3 stand 20 apart, which leaves a gap of 14, so neighbours never touch.
Dag_node* pipe(int number) {
    const double from[] = {20. * number, 0, 0}, to[] = {20. * number, 0, 9};
    return put(DAG_new_surface_node(zq_srf_cyl(from, to, 3), "pipe"));
}

void take(Offset& offset, int number) {
    offset.surfaces.emplace_back(pipe(number));
}
void take(SurfaceOffsetTool& tool, int number) {
    tool.surfaces.emplace_back(DagNodeInstance(pipe(number)));
}
// The row is assigned and not appended, so there is one however many pipes are added.
void take(CrossSections& sections, int number) {
    sections.nodes.emplace_back(DagNodeInstance(pipe(number)));
    sections.rows = {{2, 1, 8, 1}};
}
/// Rings over a bent sheet.
void take(Project& project, int number) {
    // The first ring makes the sheet, and later ones find it set and share it.
    if (!project.surface) {
        zq_surface* sheet = zq_bld_srf_Bez(3, 3, 3, 0);
        // Along x the sheet runs from -20 to 20980. With 1000 rings the last is centred at 19980
        // and ends at 19983, so the sheet lies under them all. Its height stays between -25 and
        // -20, below the rings even when they are lifted.
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j)
                sheet->cv(i, j)[0] = 7000 * i - 20, sheet->cv(i, j)[1] = 20 * j - 30,
                             sheet->cv(i, j)[2] = i == j ? -20 : -25;
        project.surface = put(DAG_new_surface_node(sheet, "sheet"));
    }
    const double centre[] = {20. * number, 0, 0}, up[] = {0, 0, 1};
    project.curves.emplace_back(
        MoContact(DagNodeInstance(put(DAG_new_spline_node(zq_bs_cir_CrN(centre, 3, up), "ring")))));
}

// Each overload finds the node that the matching take added as number i. The kinds hold their
// inputs differently, and these hide that from Inputs.
Dag_node* inputOf(const Offset& offset, size_t i) {
    return offset.surfaces[i].surface;
}
Dag_node* inputOf(const SurfaceOffsetTool& tool, size_t i) {
    return tool.surfaces[i].surface->node();
}
Dag_node* inputOf(const CrossSections& sections, size_t i) {
    return sections.nodes[i]->node();
}
Dag_node* inputOf(const Project& project, size_t i) {
    return project.curves[i]->node();
}

// A new kind of command needs a kNumber and its own overloads of take and inputOf.
template <class Kind>
struct Inputs {
    explicit Inputs(int count) : universe(VO_createUniverse_nostage()) {
        auto made = std::make_unique<Kind>();
        for (int i = 0; i < count; ++i) {
            take(*made, i);
            // The nodes are noted while the command's data is still at hand, since the pointer to
            // it is moved away below.
            nodes.push_back(inputOf(*made, i));
        }
        MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
        MO_cmd_install(command);
        // The first run, which computes everything, happens here, so the timed loops see only
        // updates.
        MO_cmd_execute(command);
    }
    // Commands go first, as they refer to nodes of the universe.
    ~Inputs() {
        MO_cmd_free_all();
        VO_freeUniverse(&universe, false);
    }
    void lift(size_t count) {
        // The height goes 0.1, 0.2 and so on to 0.6, then back to 0. It differs from the last on
        // every call, so there is always a real change to follow, and the inputs never drift away.
        z = z > 0.5 ? 0 : z + 0.1;
        for (size_t i = 0; i < count; ++i) {
            DagTransform transform = DAG_transform_get(nodes[i]);
            transform.translation[2] = z;
            DAG_transform_set(nodes[i], transform);
            MSG_send_dag_modified(nodes[i]);
        }
        // One update is sent after all the moved nodes are marked, so moving a thousand asks for
        // one update and not a thousand.
        MSG_send_update();
    }
    VO_Universe* universe;
    // In the order of the command's inputs. lift moves the first ones, so its count must not
    // exceed their number.
    std::vector<Dag_node*> nodes;
    double z = 0;
};

template <class Kind>
void One(benchmark::State& state) {
    Inputs<Kind> inputs(static_cast<int>(state.range(0)));
    // It is the first input that moves each time, so growth in time from 100 inputs to 1000 is due
    // to those that stay.
    for (auto _ : state) inputs.lift(1);
}
template <class Kind>
void All(benchmark::State& state) {
    Inputs<Kind> inputs(static_cast<int>(state.range(0)));
    for (auto _ : state) inputs.lift(inputs.nodes.size());
}

// Both sides of a pair are given the same sizes and unit here, so that their times can be set side
// by side.
void measure(benchmark::internal::Benchmark* its) {
    its->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
}
BENCHMARK(One<Offset>)->Name("one of many offset surfaces moves")->Apply(measure);
BENCHMARK(All<Offset>)->Name("one of many offset surfaces moves | all of them do")->Apply(measure);
BENCHMARK(One<SurfaceOffsetTool>)->Name("one of many surfaces in a shell moves")->Apply(measure);
BENCHMARK(All<SurfaceOffsetTool>)
    ->Name("one of many surfaces in a shell moves | all of them do")
    ->Apply(measure);
BENCHMARK(One<CrossSections>)->Name("one of many surfaces with sections moves")->Apply(measure);
BENCHMARK(All<CrossSections>)
    ->Name("one of many surfaces with sections moves | all of them do")
    ->Apply(measure);
BENCHMARK(One<Project>)->Name("one of many thrown curves moves")->Apply(measure);
BENCHMARK(All<Project>)->Name("one of many thrown curves moves | all of them do")->Apply(measure);

}  // namespace
