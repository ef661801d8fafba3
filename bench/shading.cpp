// A million points under ten lights, beside the bare formulas over flat arrays; and surfaces with a relief, beside their plain triangles and
// as many samples of the map.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <vector>

#include "../tests/nurbs/face_fixtures.h"
#include "base/os/tasks.h"
#include "geometry/meshes/branch_polygons.h"
#include "geometry/meshes/meshes.h"
#include "render/lights/lamps.h"
#include "render/textures/prepared.h"
#include "scene/edits.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "shading/lights.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"

namespace {

using qxLinear::Point, qxLinear::Vector;

// Times lamps that light a million points, and a ball whose surface is raised by a texture, each
// beside a bare version of the same work. The lamp pair runs through onAllCores() over the same
// points, since anywhere() starts from the same seed at every call. The relief pair shares Ball,
// which builds the scene once and makes new polygons in each round; the bare one adds a sample of
// the map for each vertex. A universe has to exist before lights or shaders are made.
constexpr size_t kPoints = 1'000'000, kLights = 10, kAtOnce = 4096;

// Ties a universe to a scope. The destructor frees whichever universe is current, so nobody may
// switch to another in between. Declare it before what depends on it, so that it goes last.
struct Universe {
    Universe() { VO_createUniverse_nostage(); }
    ~Universe() {
        VO_Universe* universe = VO_getUniverse();
        VO_freeUniverse(&universe, false);
    }
};

std::vector<Point> anywhere(size_t count) {
    // The fixed seed makes runs comparable. It also makes a short list the beginning of a longer
    // one: the ten lights lie exactly on the first ten points.
    std::mt19937 random(3);
    std::uniform_real_distribution<double> place(-10, 10);
    std::vector<Point> points(count);
    for (Point& p : points) p = {place(random), place(random), place(random)};
    return points;
}

template <class Each>
void onAllCores(Each each) {
    // Rounds up, so that the rest gets a chunk too: a million points make 245 chunks, the last
    // with 576. Chunks run at the same time, so a step may write only to what belongs to its own
    // index.
    qxUtil::parallelFor((kPoints + kAtOnce - 1) / kAtOnce, 1, [&](size_t chunk) {
        for (size_t i = chunk * kAtOnce; i < std::min(kPoints, (chunk + 1) * kAtOnce); ++i) each(i);
    });
}

void lightPoints(benchmark::State& state) {
    const Universe universe;
    std::vector<std::unique_ptr<const AR_Lamp>> lamps;
    for (const Point& p : anywhere(kLights)) {
        AR_LightInfo* light = make_light(AR_LightType::Point, p[0], p[1], p[2]);
        // Light that falls with the square of the distance, as in the bare formulas.
        light->look->decay = 2;
        lamps.push_back(AR_prepare(*light, nullptr));
    }
    const std::vector<Point> points = anywhere(kPoints);
    std::vector<float> lit(kPoints);
    for (auto _ : state)
        onAllCores([&](size_t i) {
            float sum = 0;
            const AR_LitPlace place{.point = points[i], .normal = {0, 0, 1}};
            for (const auto& lamp : lamps) {
                const AR_Shine shine = lamp->shine(place);
                // A lamp that gives this place nothing is skipped.
                if (shine) sum += (shine.color[0] + shine.color[1] + shine.color[2]) * shine.diffuse;
            }
            lit[i] = sum;
        });
    benchmark::DoNotOptimize(lit.data());
}
void lightPointsBare(benchmark::State& state) {
    const std::vector<Point> lights = anywhere(kLights), points = anywhere(kPoints);
    std::vector<float> lit(kPoints);
    const float color[] = {255, 255, 255};
    for (auto _ : state)
        onAllCores([&](size_t i) {
            float sum = 0;
            for (const Point& light : lights) {
                const Vector way = light - points[i];
                // The normal is (0, 0, 1), so the cosine is just the z part of the way divided by
                // its length.
                const double distance = way.length(), cosine = way[2] / distance;
                // Written as a negation to catch NaN as well: where a light lies on the point, 0 /
                // 0 would otherwise spoil the sum. Lights below the surface drop out too.
                if (!(cosine > 0)) continue;
                // Closer than 1 the light grows no further. A light 2 straight above has cosine 1
                // and share 1 / 4, and adds 765 / 4 = 191.25.
                const auto share = static_cast<float>(cosine / (distance > 1 ? distance * distance : 1));
                sum += (color[0] + color[1] + color[2]) * share;
            }
            lit[i] = sum;
        });
    benchmark::DoNotOptimize(lit.data());
}
BENCHMARK(lightPoints)
    ->Name("a million points under ten lights")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(lightPointsBare)
    ->Name("a million points under ten lights | bare formulas")
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

/// A ball in steps.
class Ball {
 public:
    Ball() {
        Ir_get_default_shader();
        m_shader = Ir_new_shader(nullptr);
        Ir_new_shader_entry(m_shader);
        // This texture is what makes the relief; map() hands the same one to the bare version.
        m_shader->displacement.texture = AR_OwnedTexture(Ir_CreateTexture("sFractal"));
        m_node = DAG_new_surface_node(face_tests::makeSphere(5).release());
        DAG_insert_below(VO_getWorld(), m_node);
        DAG_get_render_info(m_node, true)->shaders.front().show(m_shader);
    }
    // Makes the polygons, notes their number and deletes them again, so that every round starts
    // from the same scene. Returns the number of vertices, which has to be read before the node
    // with the mesh is gone.
    size_t render(benchmark::State& state, bool isRendered) const {
        const int steps = int(state.range(0));
        Dag_node* made = MO_make_polygons(m_node, {.by = PolygonTask::By::Steps,
                                                   .asMeshes = true,
                                                   .isRendered = isRendered,
                                                   .alongU = steps,
                                                   .alongV = steps});
        const auto* mesh = DAG_get_mesh(made);
        const size_t count = mesh->mesh.vertices.size();
        state.counters["triangles"] = double(mesh->mesh.triangles.size());
        DAG_delete_node(made);
        return count;
    }
    const AR_TextureInfo& map() const { return *m_shader->displacement.texture.get(); }

 private:
    // Stands first, so that the universe exists when the constructor body fills it and is freed
    // after the other members.
    Universe m_universe;
    AR_ShaderInfo* m_shader;
    Dag_node* m_node;
};

void raise(benchmark::State& state) {
    const Ball ball;
    for (auto _ : state) ball.render(state, true);
}
void raiseBare(benchmark::State& state) {
    const Ball ball;
    // Prepared once outside the loop, so only the samples are timed.
    const auto map = AR_prepare(ball.map());
    const std::vector<Point> points = anywhere(kPoints);
    for (auto _ : state) {
        const size_t count = ball.render(state, false);
        // Splits as onAllCores() does, but over the vertices of the mesh: 5,000 would make chunks
        // of 4,096 and 904.
        qxUtil::parallelFor((count + kAtOnce - 1) / kAtOnce, 1, [&](size_t chunk) {
            for (size_t i = chunk * kAtOnce; i < std::min(count, (chunk + 1) * kAtOnce); ++i)
                benchmark::DoNotOptimize(
                    map->at(0.5F, 0.5F, 0.001F, 0.001F,
                            {.point = points[i % kPoints], .normal = {0, 0, 1}, .size = 0.02}));
        });
    }
}
// The argument is the steps along both directions, so doubling it makes about four times the
// triangles.
BENCHMARK(raise)->Name("a relief")->Arg(64)->Arg(128)->Arg(256)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(raiseBare)
    ->Name("a relief | its plain triangles, and the samples")
    ->Arg(64)
    ->Arg(128)
    ->Arg(256)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
