// Records that hang on nodes, one for each type of hanger.
#pragma once
#include "base/os/memory.h"
#include "scene/hanging/hangers.h"
#include "scene/records.h"

/// Null where none hangs.
template <class Record>
Record* DAG_record_on(const Dag_node* node, HangerType type) {
    const Hanger* hanger = DAG_find_hanger(node, type);
    return hanger ? static_cast<Record*>(hanger->data) : nullptr;
}

/// Makes one where none hangs, without undo.
template <class Record>
Record& DAG_obtain_record_on(Dag_node* node, HangerType type) {
    if (!DAG_find_hanger(node, type))
        node->hangers = insert_hanger(node->hangers, type, -1, qx::newRecord<Record>());
    return *DAG_record_on<Record>(node, type);
}

/// As the rules of hangers ask for it.
template <class Record>
void* MO_copy_hung_record(const Hanger* hanger) {
    auto* copy = qx::newRecord<Record>();
    *copy = *static_cast<const Record*>(hanger->data);
    return copy;
}
