// What one more shader costs among 1,000 and among 100,000, in a scene of as many nodes: made and filed, put on a node, and
// deleted while a node wears it. Nanoseconds each. The rival files the same names in a std::unordered_map.
#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/os/files.h"
#include "files/native/packet_file.h"
#include "files/scenes/merge.h"
#include "nurbs/build.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "shading/assignment.h"
#include "shading/combined_shaders.h"
#include "shading/lights.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "shading/textures/object_images.h"
#include "shading/textures/textures.h"
#include "universe/universe.h"

namespace {

constexpr int kRounds = 1000;

template <class Step>
double nanoseconds(Step step) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < kRounds; ++i) step(i);
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() /
           kRounds;
}

void shaders(benchmark::State& state) {
    const auto count = static_cast<int>(state.range(0));
    VO_Universe* before = VO_getUniverse();
    VO_Universe* universe = VO_createUniverse_nostage();
    std::vector<Dag_node*> nodes;
    for (int i = 0; i < count; ++i) {
        nodes.push_back(DAG_new_surface_node(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN)));
        DAG_insert_below(VO_getWorld(), nodes.back());
        AR_ShaderInfo* shader = Ir_new_shader(nullptr);
        Ir_new_shader_entry(shader);
        Ir_assign_shader_to_node(nodes.back(), shader);
    }
    std::vector<AR_ShaderInfo*> made(kRounds);
    for (auto _ : state) {
        state.counters["make"] = nanoseconds([&](int i) {
            made[i] = Ir_new_shader(nullptr);
            Ir_new_shader_entry(made[i]);
        });
        state.counters["assign"] =
            nanoseconds([&](int i) { Ir_assign_shader_to_node(nodes[i % count], made[i]); });
        state.counters["delete"] = nanoseconds([&](int i) { Ir_delete_shader_entry(made[i]->entry); });
        std::unordered_map<std::string, int> names;
        for (int i = 0; i < count; ++i) names.emplace("Shader#" + std::to_string(i), i);
        state.counters["rival"] = nanoseconds([&](int i) {
            const std::string name = "Other#" + std::to_string(i);
            names.emplace(name, i);
            names.erase(name);
        });
    }
    VO_freeUniverse(&universe, false);
    VO_returnToUniverse(before);
}
BENCHMARK(shaders)->Arg(1000)->Arg(100000)->Iterations(1);

/// As many shaders of one name join those of another scene, which has every second of them already. Microseconds for each
/// that comes; the rival takes the same shaders one by one into a new scene, without a look at what is there.
void shadersJoin(benchmark::State& state) {
    const auto count = static_cast<int>(state.range(0));
    VO_Universe* before = VO_getUniverse();
    const auto fill = [&](int step) {
        VO_Universe* universe = VO_createUniverse_nostage();
        for (int i = 0; i < count; ++i) {
            AR_ShaderInfo* shader = Ir_new_shader(nullptr);
            shader->density = static_cast<float>(i * step);
            Ir_new_shader_entry(shader);
        }
        return universe;
    };
    const auto microsecondsEach = [&](auto step) {
        const auto start = std::chrono::steady_clock::now();
        step();
        return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() /
               count;
    };
    for (auto _ : state) {
        VO_Universe *target = fill(1), *coming = fill(2), *rival = nullptr;
        state.counters["join"] = microsecondsEach([&] { mergeUniverseInto(coming, target); });
        state.counters["rival"] = microsecondsEach([&] { rival = fill(1); });
        for (VO_Universe* universe : {target, coming, rival}) VO_freeUniverse(&universe, false);
    }
    VO_returnToUniverse(before);
}
BENCHMARK(shadersJoin)->Arg(1000)->Arg(10000)->Arg(100000)->Iterations(1);

/// A scene in which every node wears a shader of its own with a texture, to a file and back, and all of them deleted. Microseconds
/// for each; the rival does the same with nodes that wear the default shader.
void shadersStored(benchmark::State& state) {
    const auto count = static_cast<int>(state.range(0));
    VO_Universe* before = VO_getUniverse();
    const std::string path = qxOS::CreateTemporaryFileName();
    const auto each = [&](auto step) {
        const auto start = std::chrono::steady_clock::now();
        step();
        return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() /
               count;
    };
    for (auto _ : state)
        for (const bool isRival : {false, true}) {
            VO_Universe* universe = VO_createUniverse_nostage();
            for (int i = 0; i < count; ++i) {
                Dag_node* node =
                    DAG_new_surface_node(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
                DAG_insert_below(VO_getWorld(), node);
                if (isRival) continue;
                AR_ShaderInfo* shader = Ir_new_shader(nullptr);
                Ir_map_texture(Ir_new_shader_entry(shader), "color", Ir_CreateTexture("Checker"));
                Ir_assign_shader_to_node(node, shader);
            }
            const std::string with = isRival ? "rival " : "";
            state.counters[with + "store"] = each([&] { hearthPacketFile().storeAllModel(path, true); });
            VO_Universe* read = nullptr;
            state.counters[with + "read"] =
                each([&] { read = hearthPacketFile().readSceneStream(path.c_str()); });
            VO_freeUniverse(&read, false);
            VO_setUniverse(universe);
            if (!isRival) state.counters["delete"] = each([] { Ir_delete_all_shaders(); });
            VO_freeUniverse(&universe, false);
        }
    std::filesystem::remove(path);
    VO_returnToUniverse(before);
}
BENCHMARK(shadersStored)->Arg(1000)->Arg(100000)->Iterations(1);

/// What hangs on one thing: the members of a switch shader, a texture's images for single objects, and the lights that an object is
/// linked to. Nanoseconds for each that comes and goes again, from the first on.
void manyOnOne(benchmark::State& state) {
    const auto count = static_cast<int>(state.range(0));
    VO_Universe* before = VO_getUniverse();
    VO_Universe* universe = VO_createUniverse_nostage();
    AR_SwitchShaderInfo* switched = Ir_new_switchshader(nullptr);
    Ir_new_shader_entry(switched);
    AR_ObjectImages images;
    const std::unique_ptr<AR_ObjectInfo> object(IR_newRenderInfo(nullptr));
    std::vector<AR_ShaderInfo*> shaders;
    std::vector<AR_LightInfo*> lights;
    for (int i = 0; i < count; ++i) {
        shaders.push_back(Ir_new_shader(nullptr));
        lights.push_back(new AR_LightInfo);
    }
    const auto each = [&](auto step) {
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < count; ++i) step(i);
        return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() /
               count;
    };
    for (auto _ : state) {
        state.counters["member"] = each([&](int i) { Ir_add_shader_to_switchshader(switched, shaders[i]); }) +
                                   each([&](int i) { Ir_switch_remove_member(switched, shaders[i]); });
        state.counters["image"] = each([&](int i) { images.put("node#" + std::to_string(i), "a.png"); }) +
                                  each([&](int i) { images.erase("node#" + std::to_string(i)); });
        state.counters["light"] = each([&](int i) { IR_link_object_light(object.get(), lights[i]); }) +
                                  each([&](int i) { IR_unlink_object_light(object.get(), lights[i]); });
    }
    for (AR_ShaderInfo* shader : shaders) delete shader;
    for (AR_LightInfo* light : lights) Ir_free_light_look(light), delete light;
    VO_freeUniverse(&universe, false);
    VO_returnToUniverse(before);
}
BENCHMARK(manyOnOne)->Arg(1000)->Arg(100000)->Iterations(1);

}  // namespace
