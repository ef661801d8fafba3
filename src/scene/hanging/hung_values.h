// Values that hang on nodes, and come and go with steps of the history.
#pragma once
#include <optional>

#include "scene/hanging/node_records.h"
#include "scene/undo.h"

/// The record itself belongs to no step: it may come and go past the history, as when an animation plays.
template <class Value>
class HungValueCommand final : public qxHearthBase::ModelCommand<HungValueCommand<Value>> {
 public:
    HungValueCommand(qxUndo::Group* group, Dag_node* node, HangerType type, std::optional<Value> to)
        : qxHearthBase::ModelCommand<HungValueCommand>(group), m_node(this, node), m_type(type), m_now(to) {
        if (const Value* standing = DAG_record_on<Value>(node, type)) m_before = *standing;
    }
    bool apply() override { return hang(m_now); }
    bool undo() override { return hang(m_before); }

 private:
    bool hang(const std::optional<Value>& value) {
        Dag_node* const node = m_node;
        if (value) {
            DAG_obtain_record_on<Value>(node, m_type) = *value;
        } else if (Hanger* standing = DAG_find_hanger(node, m_type)) {
            node->hangers = MO_unlink_hanger(node->hangers, standing);
            free_hanger(standing);
        }
        return true;
    }

    qxHearthBase::Touched<Dag_node> m_node;
    HangerType m_type;
    std::optional<Value> m_before, m_now;
};

/// Nothing takes away what hangs there.
template <class Value>
void MO_hang_value(Dag_node* node, HangerType type, const std::optional<Value>& value) {
    if (node) qxHearthBase::runCommand<HungValueCommand<Value>>(node, type, value);
}
