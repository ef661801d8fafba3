// All that can change where a node stands or what it shows, for those who don't ask which of it.
#pragma once
#include "events/events.h"

/// Calls `changed(node)`, also several times for one edit.
template <auto changed>
struct NodeChanges {
    static void connect() {
        MSG_connect_dag_modified(handle);
        MSG_connect_dag_group_modified(handle);
        MSG_connect_dag_apply_transform(handle);
        MSG_connect_dag_modified_geometry(handle);
        MSG_connect_dag_replace_geometry(handle);
        MSG_connect_mesh_modified_topo(handle);
    }

 private:
    template <class... Rest>
    static void handle(int, Dag_node* node, Rest...) {
        changed(node);
    }
};
