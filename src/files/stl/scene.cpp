#include "files/stl/scene.h"

#include <algorithm>
#include <span>
#include <vector>

#include "base/os/tasks.h"
#include "files/native/entry.h"
#include "files/native/packet_file.h"
#include "files/stl/writer.h"
#include "geometry/meshes/meshes.h"
#include "geometry/meshes/tessellation.h"
#include "meshes/polyset.h"
#include "nurbs/records.h"
#include "scene/places/instance.h"
#include "system/user_messages.h"
#include "universe/universe.h"

namespace qxDMA {

namespace {

bool hasTriangles(const Dag_node* node) {
    return MO_shown_geometry(node) || DAG_get_mesh(node) || DAG_get_polyset(node);
}

qxGeom::CompactMesh polygonsOf(const DagNodeInstance& instance) {
    const Dag_node* node = instance.node();
    qxGeom::CompactMesh mesh =
        DAG_get_mesh(node) ? DAG_get_mesh(node)->mesh : DAG_get_polyset(node)->toMesh();
    meshTransform(mesh, instance.worldMatrixFlt());
    return mesh;
}

}  // namespace

StlOutcome writeStlScene(Dag_node* top, const std::string& path, const StlSceneOptions& options) {
    if (!VO_getWorld()) return StlOutcome::Nothing;
    const std::vector<DagNodeInstance> shown = MO_shown_appearances(top, hasTriangles);
    if (shown.empty()) {
        api_error_printf("Nothing with triangles can be seen. Nothing saved.");
        return StlOutcome::Nothing;
    }

    std::vector<StlBody> bodies;
    std::vector<qxGeom::CompactMesh> meshes(shown.size());
    for (size_t i = 0; i < shown.size(); ++i)
        if (!bodies.emplace_back(shown[i], options.tolerance).geometry) meshes[i] = polygonsOf(shown[i]);
    std::vector<char> done(shown.size());
    constexpr size_t kAtOnce = 256;  // between two reports
    for (size_t from = 0; from < shown.size(); from += kAtOnce) {
        const size_t count = std::min(kAtOnce, shown.size() - from);
        qxUtil::parallelFor(count, 1, [&](size_t k) {
            const size_t i = from + k;
            done[i] = !bodies[i].geometry || bodies[i].tessellate(meshes[i]);
        });
        const int percent = static_cast<int>((from + count) * 100 / shown.size());
        if (options.progress && !options.progress(percent)) return StlOutcome::Stopped;
    }
    bool allDone = true;
    for (size_t i = 0; i < shown.size(); ++i)
        if (!done[i]) {
            allDone = false;
            api_error_printf("%s can't be tessellated. Nothing saved.", shown[i].node()->name.c_str());
        }
    if (!allDone) return StlOutcome::NotTessellated;
    if (writeStl(meshes, path, options.scale, options.text)) return StlOutcome::Written;
    hpf_reportUnstored(path, hpfNotOpened);
    return StlOutcome::NotWritten;
}

}  // namespace qxDMA
