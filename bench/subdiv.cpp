// Subdivision bodies in a scene: making one, and moving a vertex so that undo can take it back.
#include "bodies/subdiv.h"

#include <benchmark/benchmark.h>

#include <cmath>

#include "base/undo.h"
#include "events/events.h"
#include "scene/edits.h"
#include "universe/universe.h"

namespace {

using qxDMD::Subdiv;

// Times two things on a wavy sheet of quads: making a body and putting it into a scene, and moving
// one vertex of a body that is there already. The body goes into the world of a Scene made just
// before, so the Scene has to come first. An edit is made on a local cage, which setControlCage
// then hands to the body.
Subdiv::Cage sheet(int64_t faces) {
    Subdiv::Cage cage;
    // Cut down to a whole number: 1,000 faces give n = 31, hence 961 faces and 32 * 32 = 1,024
    // vertices.
    const int32_t n = int32_t(std::sqrt(double(faces)));
    for (int32_t y = 0; y <= n; ++y)
        for (int32_t x = 0; x <= n; ++x)
            cage.addVertex({double(x), double(y), std::sin(0.1 * x) * std::cos(0.1 * y)});
    for (int32_t y = 0; y < n; ++y)
        for (int32_t x = 0; x < n; ++x) {
            // A row holds n + 1 vertices: with n = 31, x = 2 and y = 1 the face takes 34, 35, 67
            // and 66, once around.
            const int32_t a = y * (n + 1) + x;
            cage.addFace(std::array{a, a + 1, a + n + 2, a + n + 1});
        }
    return cage;
}

struct Scene {
    Scene() : universe(VO_createUniverse_nostage()) {}
    ~Scene() { VO_freeUniverse(&universe, false); }
    VO_Universe* universe;
};

void make(benchmark::State& state) {
    const Subdiv::Cage cage = sheet(state.range(0));
    for (auto _ : state) {
        const Scene scene;
        DAG_insert_beside(VO_getWorld(), qxDMD::createSubdiv(cage)->dagNode());
    }
}
BENCHMARK(make)->Name("body made")->Arg(1000)->Arg(100'000)->Unit(benchmark::kMillisecond)->UseRealTime();

void moveVertex(benchmark::State& state) {
    const Scene scene;
    Subdiv* body = qxDMD::createSubdiv(sheet(state.range(0)));
    DAG_insert_beside(VO_getWorld(), body->dagNode());
    int32_t v = 0;
    for (auto _ : state) {
        // The group closes after the update, so that what the update records falls into the same
        // group as the edit.
        qxUndo::getInstalledManager()->openGroup("move");
        Subdiv::Cage cage = body->getControlCage();
        v = (v + 7919) % cage.vertexEnd();
        cage.editVertex(v)[2] += 0.1;
        body->setControlCage(cage);
        MSG_send_update();
        qxUndo::getInstalledManager()->closeGroup();
    }
}
BENCHMARK(moveVertex)
    ->Name("body's vertex moved")
    ->Arg(1000)
    ->Arg(100'000)
    ->Iterations(200)  // or the body would be built several times, to find how many
    ->Unit(benchmark::kMicrosecond)
    ->UseRealTime();

}  // namespace
