// How much of a cluster's transform reaches a member: a control vertex, or all vertices below a node.
#include "animation/clusters/changes.h"
#include "animation/kinds/kinds.h"
#include "scene/node.h"

namespace {

constexpr AI_Field kFields[] = {{0, "Percent", "", AI_Type::Double}};

const Cl_Cluster_node* memberOf(const AI_Item& item) {
    return static_cast<const Cl_Cluster_node*>(item.record);
}

/// Those of one cluster at once.
void write(const AI_Item& item, std::span<AI_Value> values) {
    std::vector<cl::Vertex> vertices;
    std::vector<double> percentages;
    for (const AI_Value& each : values) {
        const Cl_Cluster_node* member = memberOf(each.item);
        cl::forEachVertexOf(member->kind, member->item, [&](int kind, void* vertex) {
            vertices.push_back({kind, vertex});
            percentages.push_back(each.value);
        });
    }
    cl::setPercentages(memberOf(item)->cluster, std::move(vertices), std::move(percentages));
}

std::string nameOf(const AI_Item& item) {
    const Cl_Cluster_node* member = memberOf(item);
    const char* cluster = DAG_get_name(member->cluster->node);
    if (member->kind == ITEM_NODE || !cluster) return "Cluster %";
    return std::string(cluster) + "." + AI_get_name({member->kind, member->item});
}

}  // namespace

constinit const AI_Kind AI_clusterPercentages = {
    .kind = ITEM_CLUSTER_PERCENTAGE,
    .name = "Cluster",
    .fields = kFields,
    .read =
        [](const AI_Item& item, int32_t, double& value) {
            const Cl_Cluster_node* member = memberOf(item);
            value = CL_get_item_percent(member->cluster, member->kind, member->item);
            return true;
        },
    .write = write,
    .wholeOf = [](const AI_Item& item) -> const void* { return memberOf(item)->cluster; },
    // One that has left its cluster rests until an undo brings it back.
    .nodeOf =
        [](const AI_Item& item) {
            const Cl_Cluster_node* member = memberOf(item);
            const bool isThere = CL_find_member(member->cluster, member->kind, member->item) == member;
            return isThere ? member->cluster->node : nullptr;
        },
    .nameOf = nameOf,
};
