// Nodes that stand for a record of another room: cameras, lights, clusters, texture placements and handles.
#pragma once
#include "scene/node.h"

struct AR_TextureInfo;
struct Cl_Cluster;
struct IK_handle;

/// An unlinked node that holds the record, named after its type unless told otherwise. Null for a null record.
Dag_node* DAG_new_leaf_node(void* record, uint32_t type, const char* name = nullptr);

// The record's `node` is set to its new node.
template <class Cluster>
Dag_node* DAG_new_cluster_node(Cluster* cluster, const char* name = nullptr) {
    return cluster ? cluster->node = DAG_new_leaf_node(cluster, DAG_CLUSTER, name) : nullptr;
}
template <class Handle>
Dag_node* DAG_new_ik_handle_node(Handle* handle, const char* name = nullptr) {
    return handle ? handle->node = DAG_new_leaf_node(handle, DAG_IK_HANDLE, name) : nullptr;
}
template <class Texture>
Dag_node* DAG_new_texture_node(Texture* texture, const char* name = nullptr) {
    return texture ? texture->node = DAG_new_leaf_node(texture, DAG_TEXTURE, name) : nullptr;
}

Cl_Cluster* DAG_get_cluster(const Dag_node* node);
IK_handle* DAG_get_ik_handle(const Dag_node* node);
AR_TextureInfo* DAG_get_texture(const Dag_node* node);
