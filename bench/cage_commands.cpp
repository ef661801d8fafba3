// Ten commands on a subdivision body, and a vertex that is moved: the others needn't cost anything.
#include <benchmark/benchmark.h>

#include <cmath>

#include "application/undo.h"
#include "base/undo.h"
#include "bodies/subdiv.h"
#include "commands/commands.h"
#include "commands/subdiv/align.h"
#include "commands/subdiv/crease.h"
#include "commands/subdiv/surface_to_subdiv.h"
#include "commands/subdiv/symmetry.h"
#include "events/events.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "universe/universe.h"

namespace {

using qxDMD::Subdiv;

// A flat grid of n by n faces. Vertices are added row by row, so the one at (x, y) has the index y
// * (n + 1) + x; the creases and the aligned vertices in moveVertex rely on this.
Subdiv::Cage sheet(int32_t n) {
    Subdiv::Cage cage;
    for (int32_t y = 0; y <= n; ++y)
        for (int32_t x = 0; x <= n; ++x) cage.addVertex({double(x), double(y), 0.});
    for (int32_t y = 0; y < n; ++y)
        for (int32_t x = 0; x < n; ++x) {
            const int32_t a = y * (n + 1) + x;
            // The corners go round the face, not row by row: with n = 31 the first face is 0, 1,
            // 33, 32.
            cage.addFace(std::array{a, a + 1, a + n + 2, a + n + 1});
        }
    return cage;
}

// The command takes over the data, so the caller's pointer is empty afterwards; who wants to read
// results later has to keep a reference from before the call. Installing comes before executing.
template <class Kind>
void install(std::unique_ptr<Kind> made) {
    MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
    MO_cmd_install(command);
    MO_cmd_execute(command);
}

void moveVertex(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    // Rounded down: 1,000 gives n = 31 with 961 faces and 1,024 vertices, 100,000 gives n = 316.
    const auto n = int32_t(std::sqrt(double(state.range(0))));
    Subdiv::Cage cage = sheet(n);
    for (int32_t y = 0; y < n; ++y)  // a crease along the third column
        for (const int32_t e : {cage.find(3 + y * (n + 1), 3 + (y + 1) * (n + 1)),
                                cage.find(3 + (y + 1) * (n + 1), 3 + y * (n + 1))})
            cage.editEdge(e) = qxDGD::kSharp;
    Subdiv* body = qxDMD::createSubdiv(cage);
    DAG_insert_beside(VO_getWorld(), body->dagNode());
    auto mirror = std::make_unique<MirrorCage>();
    mirror->parts.value.body = body->dagNode();
    // The mirror plane lies across y at half the height. For n = 31 that is 15.5, through the
    // middle of a row of faces; for n = 316 it is 158, on a row of vertices.
    mirror->layers = {{{0., n / 2., 0.}, {0., 1., 0.}}};
    install(std::move(mirror));
    const double from[3] = {0, 0, 1}, to[3] = {100, 0, 1};
    Dag_node* curve = DAG_new_spline_node(zq_bs_line_2pt(from, to));
    DAG_insert_beside(VO_getWorld(), curve);
    for (int32_t i = 0; i < 9; ++i) {
        auto align = std::make_unique<AlignCageToCurve>();
        // Two neighbours in the second row: with n = 31 and i = 0 they are 38 and 39, at x = 6 and
        // 7. Each command shares a vertex with the next one. Together with the mirror these nine
        // make the ten commands.
        align->parts.value = {body->dagNode(), {n + 7 + i, n + 8 + i}, {}, {}};
        align->curve.emplace_back(MoContact(DagNodeInstance(curve)));
        align->movesLimit = i % 2;
        install(std::move(align));
    }
    MSG_send_update();
    int32_t v = 0;
    for (auto _ : state) {
        qxUndo::getInstalledManager()->openGroup("move");
        Subdiv::Cage edited = body->getControlCage();
        // A long stride, so that successive moves are far apart: with 1,024 vertices v goes 751,
        // 478, 205.
        v = (v + 7919) % edited.vertexEnd();
        // Works on a copy of the cage; the body sees the change when the copy is set. The update
        // runs while the undo group is still open, so what the commands change falls into the same
        // step.
        edited.editVertex(v)[2] += 0.1;
        body->setControlCage(edited);
        MSG_send_update();
        qxUndo::getInstalledManager()->closeGroup();
    }
    VO_freeUniverse(&universe, false);
}
BENCHMARK(moveVertex)
    ->Name("vertex moved under ten commands")
    ->Arg(1000)
    ->Arg(100'000)
    ->Iterations(200)  // or the body would be built several times, to find how many
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

/// A door handle of three surfaces, 12 by 3, whose grip users pull about.
void handle(benchmark::State& state) {
    VO_Universe* universe = VO_createUniverse_nostage();
    // One bicubic patch with a single span. Piece k covers x from 4k to 4k + 4, so neighbours meet
    // at 4 and 8. The lift goes to the two inner columns of the middle piece only; its border
    // columns stay, and the pieces keep touching while the grip moves.
    const auto piece = [](int k, double lift) {
        zq_surface* s = zq_bld_srf(3, 3, 3, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
        s->u.knots = s->v.knots = {0, 0, 0, 1, 1, 1};
        for (int j = 0; j < 4; ++j)
            for (int i = 0; i < 4; ++i) {
                const double x = 4 * k + 4 * i / 3.0, across = 2 * j / 3.0 - 1;
                const bool isGrip = k == 1 && (i == 1 || i == 2);
                const double at[] = {x, 1.5 * across,
                                     2 * std::sin(M_PI * x / 12) - across * across + isGrip * lift};
                std::copy_n(at, 3, s->cv(i, j));
            }
        return s;
    };
    auto made = std::make_unique<SurfaceToSubdiv>();
    std::vector<Dag_node*> nodes;
    for (int k = 0; k < 3; ++k) {
        nodes.push_back(DAG_new_surface_node(piece(k, 0)));
        DAG_insert_beside(VO_getWorld(), nodes.back());
        made->surfaces.emplace_back(DagNodeInstance(nodes.back()));
    }
    // Taken before the move, after which made is empty. Moving the pointer leaves the object where
    // it is, so the reference shows what the command writes into it, and it is last read before
    // the universe is freed.
    const SurfaceToSubdiv& command = *made;
    install(std::move(made));
    MSG_send_update();
    double lift = 0;
    for (auto _ : state) {
        // Climbs by 0.1 until it has passed 0.5, then drops to 0, so each update gets a grip that
        // differs from the last.
        lift = lift > 0.5 ? 0 : lift + 0.1;
        DAG_replace_zq_surface(nodes[1], piece(1, lift));
        MSG_send_dag_modified_geometry(nodes[1]);
        MSG_send_update();
    }
    if (!command.body) state.SkipWithError("no body");
    // Reported beside the time, as they stand after the last update, so that a faster run with a
    // worse or coarser body shows.
    state.counters["away"] = command.deviation;
    state.counters["faces"] = Subdiv::get(command.body)->getControlCage().faceCount();
    VO_freeUniverse(&universe, false);
}
BENCHMARK(handle)->Name("body follows a small handle")->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
