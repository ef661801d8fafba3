// Members that pass from one cluster to another, or stand for what they hold. Nothing moves by that, but for what a cluster of
// another transform takes along. All of it can be undone.
#pragma once
#include <functional>
#include <span>

#include "animation/clusters/clusters.h"

/// Each with its percentages. Answers how many stay, because the other cluster refuses them.
int CL_move_members(Cl_Cluster* from, Cl_Cluster* to, std::span<Cl_Cluster_node* const> members);

/// Takes an item, which may come when this one is gone, into the clusters that this one is in now: by the same percentages, and it
/// stays where it is. Answers whether it is in any of them. Empty where this one is in none.
std::function<bool(int kind, void* item)> CL_legacy_of(int kind, void* item);
/// A new item, such as a vertex beside another, comes into all clusters of its neighbour, by the same percentages. It stays where
/// it is. Answers whether it is in any of them.
bool CL_join_clusters_of(int kind, void* item, int neighbourKind, void* neighbour);

/// What a vertex is to follow, and by how much.
struct CL_Following {
    Cl_Cluster* cluster;
    double percentage;
    bool asMember;  ///< else only where something else brings it to the cluster
};
/// The vertex stays where it is.
void CL_follow(int kind, void* vertex, std::span<const CL_Following> clusters);

/// A group's children take its place in the cluster, or a shape's vertices, or what a cluster's node moves. False for those that hold
/// nothing.
bool CL_expand_member(Cl_Cluster_node* member);
/// And the other way round. False unless all that the parent holds are members.
bool CL_contract_members(Cl_Cluster* cluster, Dag_node* parent);
