#include "scene/places/dag_path.h"

#include <algorithm>
#include <functional>

#include "base/report.h"
#include "scene/node.h"

namespace {

std::span<Dag_node* const> nodesOf(const Dag_path* path) {
    if (!path) return {};
    return path->nodes;
}

/// Whether `a` is met before `b` on a walk through the scene, groups before what lies in them.
bool standsBefore(Dag_node* a, Dag_node* b) {
    uint32_t depthA = DAG_get_depth(a), depthB = DAG_get_depth(b);
    const bool aIsHigher = depthA < depthB;
    for (; depthA > depthB; --depthA) a = a->parent;
    for (; depthB > depthA; --depthB) b = b->parent;
    if (a == b) return aIsHigher;

    while (a->parent != b->parent) a = a->parent, b = b->parent;
    for (const Dag_node* sibling = a->next; sibling; sibling = sibling->next)
        if (sibling == b) return true;
    for (const Dag_node* sibling = b->next; sibling; sibling = sibling->next)
        if (sibling == a) return false;
    return std::less<>()(DAG_get_first_sibling(a), DAG_get_first_sibling(b));  // of two scenes
}

}  // namespace

std::unique_ptr<Dag_path> MO_dag_path_from_vector(std::span<Dag_node* const> way) {
    auto path = std::make_unique<Dag_path>();
    if (!way.empty())
        std::ranges::copy_if(way.first(way.size() - 1), std::back_inserter(path->nodes),
                             DAG_get_prev_instance);
    return path;
}

std::unique_ptr<Dag_path> MO_dag_path_from_vector_or_null(std::span<Dag_node* const> way) {
    auto path = MO_dag_path_from_vector(way);
    return path->nodes.empty() ? nullptr : std::move(path);
}

std::unique_ptr<Dag_path> MO_dag_path_copy(const Dag_path* path) {
    return path ? std::make_unique<Dag_path>(*path) : nullptr;
}

std::unique_ptr<Dag_path> MO_dag_path_copy_append(const Dag_path* path, Dag_node* node) {
    if (!path && !node) return nullptr;
    auto longer = path ? MO_dag_path_copy(path) : std::make_unique<Dag_path>();
    if (node) longer->nodes.push_back(node);
    return longer;
}

bool MO_dag_path_remove(Dag_path* path, const Dag_node* node) {
    Dag_node** place = MO_dag_path_find(path, node);
    if (!place) return false;
    path->nodes.erase(path->nodes.begin() + (place - path->nodes.data()));
    return true;
}

Dag_node** MO_dag_path_find(Dag_path* path, const Dag_node* node) {
    if (!path) return nullptr;
    const auto found = std::ranges::find(path->nodes, node);
    return found == path->nodes.end() ? nullptr : &*found;
}

Dag_node* MO_dag_path_last(const Dag_path* path) {
    return MO_dag_path_is_empty(path) ? nullptr : path->nodes.back();
}

int MO_dag_path_length(const Dag_path* path) {
    return static_cast<int>(nodesOf(path).size());
}

bool MO_dag_path_is_empty(const Dag_path* path) {
    return nodesOf(path).empty();
}

Dag_node* MO_dag_path_parent(const Dag_node* node, const Dag_path* path) {
    Dag_node* first = DAG_get_parent(node);
    if (MO_dag_path_is_empty(path)) return first;
    for (Dag_node* instance = first; instance; instance = instance->nextInstance)
        if (std::find(path->nodes.begin(), path->nodes.end(), instance) != path->nodes.end()) return instance;
    return first;
}

bool MO_dag_path_equal(const Dag_path* a, const Dag_path* b) {
    return std::ranges::equal(nodesOf(a), nodesOf(b));
}

bool MO_dag_path_less(const Dag_path* a, const Dag_path* b) {
    const auto nodesA = nodesOf(a), nodesB = nodesOf(b);
    const auto [x, y] = std::ranges::mismatch(nodesA, nodesB);
    if (x == nodesA.end() || y == nodesB.end()) return y != nodesB.end();
    return standsBefore(*x, *y);
}

void MO_dag_path_print(const Dag_path* path, bool verbose) {
    const auto address = [](const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); };
    const auto nodes = nodesOf(path);
    qxUtilPrint("PRINTING DAG_PATH\n==================\nDag Path = 0x%zx, length = %zu\n", address(path),
                nodes.size());
    for (size_t i = 0; i < nodes.size(); ++i) {
        const void* next = i + 1 < nodes.size() ? &nodes[i + 1] : nullptr;
        const void* prev = i > 0 ? &nodes[i - 1] : nullptr;
        qxUtilPrint("path_item = 0x%zx, next = 0x%zx, prev = 0x%zx", address(&nodes[i]), address(next),
                    address(prev));
        if (verbose) {
            const char* name = DAG_get_name(nodes[i]);
            qxUtilPrint(", dag_node = %s 0x%zx (%s)", DAG_get_prev_instance(nodes[i]) ? "*" : "",
                        address(nodes[i]), name ? name : "");
        }
        qxUtilPrint("\n");
    }
}
