/*
 * Makes numbered copies, each placed by a step that all calls share. MO_set_dup_transform must set
 * that step before MO_duplicate_dag is called directly; MO_duplicate_nodes does so itself. The
 * latter first settles which nodes are meant and whether they can be had as instances, then goes
 * through the numbers, making one copy of each node per round. A copy is inserted beside its
 * original and only then moved, scaled and turned by its number.
 */
#include "scene/copies/duplicate.h"

#include <cmath>
#include <unordered_set>

#include "base/linear/matrix.h"
#include "nurbs/build.h"
#include "scene/copies/clone_map.h"
#include "scene/copies/copies.h"
#include "scene/copies/instances.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/layers/assignment.h"
#include "scene/places/construction_plane.h"
#include "scene/places/placement.h"
#include "scene/places/transform.h"
#include "scene/shapes/surface_curves.h"
#include "scene/symmetry/symmetry_upkeep.h"
#include "system/nesting.h"
#include "system/user_messages.h"
#include "universe/universe.h"

using qxLinear::Vector;

namespace {

/// From one copy to the next.
struct Step {
    Vector translation;
    Vector rotation;
    Vector scale{1, 1, 1};
    bool operator==(const Step&) const = default;
} step;

constexpr double kSmallestScale = 1e-6;  // a copy that is pressed flat could never be scaled back

/// A negative factor mirrors every copy, whatever its number.
double power(double factor, int k) {
    // The sign is put back after the power: a factor of -2 gives -2, -4 and -8 for copies 1 to 3,
    // where a plain power would leave the second unmirrored.
    return std::copysign(std::pow(std::abs(factor), k), factor);
}

void place(Dag_node* copy, int k) {
    // The copy still has its original's transform, so the whole way is added at once: with a step
    // of 2 along x, copy 3 moves by 6, and a scale of 0.5 becomes 0.125.
    Vector offset = step.translation * k;
    if (MO_cplane_is_active()) offset = offset * MO_get_cplane_inverse_matrix();
    DagTransform transform = DAG_transform_get(copy);
    for (int i = 0; i < 3; ++i) transform.translation[i] += offset[i];
    DAG_transform_set(copy, transform);
    MO_scale_node(copy, {power(step.scale[0], k), power(step.scale[1], k), power(step.scale[2], k)});
    MO_turn_node(copy, step.rotation * k);
}

Dag_node* copyBeside(Dag_node* node, const MO_DupOptions* options) {
    // Held around the insertion as well, so that deferred actions run when the copy already has
    // its place in the graph. The map that DAG_copy_node_wAnim asks for is nested in this one.
    dag_copy_registry_acquire();
    Dag_node* copy = DAG_copy_node_wAnim(node, options);
    if (copy) DAG_insert_beside(node, copy);
    qxDMD::endAttributeCloneMap();
    if (!copy) api_error_printf("Unable to allocate memory. %s", "Save everything and quit.");
    return copy;
}

}  // namespace

bool MO_init_dup_options(MO_DupOptions* options) {
    *options = {};
    return true;
}

void MO_set_dup_transform(const MO_DupOptions* options) {
    const MO_DupOptions& o = options ? *options : MO_DupOptions();
    step.translation = Vector(o.translation[0], o.translation[1], o.translation[2]);
    step.rotation = Vector(o.rotation[0], o.rotation[1], o.rotation[2]);
    // A factor of 0 becomes 1e-6, which keeps the copy's transform invertible.
    for (int i = 0; i < 3; ++i)
        step.scale[i] = std::abs(o.scale[i]) < kSmallestScale ? kSmallestScale : double(o.scale[i]);
}

bool MO_dup_transform_is_identity() {
    return step == Step();
}

Dag_node* MO_duplicate_dag(Dag_node* node, bool instance, int copyNumber, MO_DupOptions* options,
                           int* status) {
    // Set before copying, since the signals hand the options on to rooms that may need the number.
    if (options) options->copyNumber = copyNumber;
    Dag_node* copy = instance ? DAG_instance_node(node, false, options) : copyBeside(node, options);
    if (status) *status = copy ? 0 : 1;
    if (!copy) return nullptr;

    // Outside any plane, the copy has nothing of one either. What instances share is the original's.
    const bool inPlane = DAG_get_created_in_constplane(node) && MO_cplane_record(node);
    if (!inPlane) instance ? MO_clear_created_in_cplane(copy) : MO_zero_transform_subtree(copy);
    place(copy, copyNumber);
    return copy;
}

std::vector<Dag_node*> MO_duplicate_nodes(std::span<Dag_node* const> asked, bool instance,
                                          MO_DupOptions* options, int* failure) {
    std::vector<Dag_node*> copies;
    if (!options || options->numCopies < 1 || asked.empty()) return copies;
    const nesting::Postponed messages;
    // A group of a pair stands for what it reflects.
    std::vector<Dag_node*> nodes;
    std::unordered_set<const Dag_node*> known;
    for (Dag_node* node : asked) {
        // Asking for both groups of a pair leads to the same leaf, which is then taken once. The
        // order of asking is kept.
        Dag_node* leaf = DAG_get_symmetric(node) ? DAG_get_first_child(node) : node;
        if (leaf && known.insert(leaf).second) nodes.push_back(leaf);
    }
    if (nodes.empty()) return copies;
    bool possible = true;
    if (instance)
        for (Dag_node* node : nodes)
            DAG_for_each_below(
                node, [&](const Dag_node* below) { possible &= !DAG_type_is_single(DAG_get_type(below)); });
    // Decided before the first copy: a single light deep below one of the nodes refuses the
    // instances of all.
    if (!possible) return copies;

    MO_set_dup_transform(options);
    LiftedPairs pairs;
    // Of what is copied the pairs stay: commands that read a reflection would end with it. Those of the copies are made anew.
    if (instance)
        for (Dag_node* node : nodes) pairs.lift(node);
    int status = 0;
    for (int k = 1; k <= options->numCopies && !status; ++k) {
        // One map for each number, so that a copy's attributes lead to nodes of its own round and
        // not to those of an earlier one.
        dag_copy_registry_acquire();
        {
            const DAG_CopiedTogether together(nodes);
            for (Dag_node* node : nodes) {
                if (DAG_get_type(node) == DAG_TEXTURE) {
                    api_prompt_printf("Texture transform objects\ncannot be %s.",
                                      instance ? "instanced" : "copied");
                    continue;
                }
                Dag_node* copy = MO_duplicate_dag(node, instance, k, options, &status);
                // Leaves the inner loop only, so the scope and the map are still closed properly.
                // The status then ends the outer loop, and copies made so far are kept and
                // returned.
                if (status) break;
                copies.push_back(copy);
                pairs.lift(copy);
            }
        }
        qxDMD::endAttributeCloneMap();
    }
    if (failure) *failure = status;
    return copies;
}

Dag_node* MO_duplicate_into_group(Dag_node* node, MO_DupOptions* options) {
    if (!node || DAG_is_deleted(node)) return nullptr;
    const std::vector<Dag_node*> copies = MO_duplicate_nodes({&node, 1}, false, options);
    if (copies.empty()) return nullptr;
    Dag_node* group = DAG_new_node((node->name + " Duplicate").c_str());
    DAG_set_layer_id(group, DAG_get_layer_id(node));
    // The group takes its place before the copies move into it from beside the original.
    DAG_insert_beside(node, group);
    for (Dag_node* copy : copies) DAG_group_general(group, copy, true, true);
    return group;
}

MO_Curve_on_Surface* MO_cos_copy_in_place(const MO_Curve_on_Surface* cos) {
    if (!cos || !cos->surfaceNode) return nullptr;
    zq_spline* spline = zq_copy(cos->spline);
    MO_Curve_on_Surface* copy = DAG_create_curve_on_surface(cos->surfaceNode, spline);
    // With no curve made, nobody has taken the copied spline over, so it is freed here.
    if (!copy) zq_delete(&spline);
    return copy;
}
