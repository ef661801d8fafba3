// The commands that change one attribute of a node.
#include <algorithm>

#include "application/redraw.h"
#include "application/undo_data.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/graph.h"
#include "scene/naming.h"
#include "scene/undo.h"
#include "universe/universe.h"

using qxHearthBase::runCommand;

void dag_register_undo_call(const char* label, bool supported) {
    if (supported)
        VO_undo_call_supported(label);
    else
        VO_undo_call_unsupported(label);
}

void dag_undo_rearranging(const char* label) {
    if (!qxHearthBase::undoGetGroup()) VO_undo_call_unsupported(label);
}

// A camera's windows are among all that are drawn anew.
void dag_undo_refresh(Dag_node*) {
    redraw_all();
}

// ---- Flags

namespace {

/// Undo gives back the bits that have changed, no others.
class dagUndoFlagCommand final : public qxDMD::UndoCommand<dagUndoFlagCommand> {
 public:
    dagUndoFlagCommand(qxUndo::Group* group, const char* label, DAG_FlagRoutine routine, Dag_node* node,
                       uint32_t mask, bool value)
        : UndoCommand(group, label), m_routine(routine), m_node(node), m_mask(mask), m_value(value) {
        declare(node);
    }
    bool apply() override {
        m_mask = m_routine(m_node, m_mask, m_value);
        dag_undo_refresh(m_node);
        return true;
    }
    bool undo() override {
        m_routine(m_node, m_mask, !m_value);
        dag_undo_refresh(m_node);
        return true;
    }

 private:
    DAG_FlagRoutine m_routine;
    Dag_node* m_node;
    uint32_t m_mask;
    bool m_value;
};

}  // namespace

void dagUndoSetFlag(DAG_FlagRoutine routine, Dag_node* node, uint32_t mask, bool value, const char* label) {
    if (!node) return;
    VO_undo_call_supported(label);
    runCommand<dagUndoFlagCommand>(label, routine, node, mask, value);
}

// ---- Name

std::string DAG_usable_name(const char* name) {
    std::string text(name);
    for (char& c : text) {
        const auto byte = static_cast<unsigned char>(c);
        const bool stays =
            (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '#';
        if (!stays) c = byte >= 0x80 ? 'A' : '_';
    }
    return text;
}

namespace {

/// Gives the node a free name like the one asked for; an empty one leaves it unnamed.
void rename(Dag_node* node, const std::string& name) {
    const std::string previous = node->name;
    DAG_release_name(node);
    DAG_enter_name(node, name);
    MSG_send_dag_name_modified(node, previous.empty() ? nullptr : previous.c_str());
}

class dagUndoSetNameCommand final : public qxDMD::UndoCommand<dagUndoSetNameCommand> {
 public:
    dagUndoSetNameCommand(qxUndo::Group* group, const char* label, Dag_node* node, const char* name)
        : UndoCommand(group, label), m_node(node), m_old(node->name), m_new(DAG_usable_name(name)) {
        declare(node);
    }
    bool apply() override {
        rename(m_node, m_new);
        m_new = m_node->name;  // a redo brings back the very name
        return true;
    }
    bool undo() override {
        rename(m_node, m_old);
        return true;
    }

 private:
    Dag_node* m_node;
    std::string m_old;
    std::string m_new;
};

}  // namespace

void DAG_set_name(Dag_node* node, const char* name) {
    if (!node || !name || !*name || node->name == name) return;
    VO_undo_call_supported("DAG_set_name");
    runCommand<dagUndoSetNameCommand>("DAG_set_name", node, name);
}

void DAG_name_new_node(Dag_node* node, const char* name) {
    rename(node, DAG_usable_name(name && *name ? name : "node"));
}

void DAG_enter_name(Dag_node* node, std::string name) {
    node->name.clear();
    if (!name.empty()) VO_makeUniqueShaderName(name.c_str(), &node->name);
}

void DAG_release_name(Dag_node* node) {
    if (!node || node->name.empty()) return;
    VO_removeShaderName(node->name.c_str());
    node->name.clear();
}

// ---- Type and template

namespace {

class dagUndoSetTypeCommand final : public qxDMD::UndoCommand<dagUndoSetTypeCommand> {
 public:
    dagUndoSetTypeCommand(qxUndo::Group* group, const char* label, Dag_node* node, uint32_t type)
        : UndoCommand(group, label), m_node(node), m_old(DAG_get_type(node)), m_new(type) {
        declare(node);
    }
    bool apply() override { return TalgorithmDag::setTypeCode(m_node, m_new), true; }
    bool undo() override { return TalgorithmDag::setTypeCode(m_node, m_old), true; }

 private:
    Dag_node* m_node;
    uint32_t m_old;
    uint32_t m_new;
};

class dagUndoTemplateCommand final : public qxDMD::UndoCommand<dagUndoTemplateCommand> {
 public:
    dagUndoTemplateCommand(qxUndo::Group* group, const char* label, Dag_node* node, bool templated)
        : UndoCommand(group, label), m_node(node), m_templated(templated) {
        declare(node);
    }
    bool apply() override { return set(m_templated); }
    bool undo() override { return set(!m_templated); }

 private:
    bool set(bool templated) {
        TalgorithmDag::setTemplated(m_node, templated);
        if (templated && hasBeenDone()) PK_unpick_node(m_node);
        dag_undo_refresh(m_node);
        return true;
    }

    Dag_node* m_node;
    bool m_templated;
};

}  // namespace

void DAG_set_type(Dag_node* node, uint32_t type) {
    if (!node || DAG_get_type(node) == type) return;
    constexpr const char* kLabel = "TalgorithmDagUndo::setType";
    VO_undo_call_supported(kLabel);
    runCommand<dagUndoSetTypeCommand>(kLabel, node, type);
}

bool DAG_get_templated(const Dag_node* node) {
    return node && (node->typeWord & DAG_TEMPLATE_BIT);
}

void DAG_set_templated(Dag_node* node, bool templated) {
    if (!node || DAG_get_templated(node) == templated) return;
    constexpr const char* kLabel = "TalgorithmDagUndo::setTemplated";
    VO_undo_call_supported(kLabel);
    runCommand<dagUndoTemplateCommand>(kLabel, node, templated);
}

// ---- Layer

namespace {

class dagUndoSetLayerCommand final : public qxDMD::UndoCommand<dagUndoSetLayerCommand> {
 public:
    dagUndoSetLayerCommand(qxUndo::Group* group, const char* label, Dag_node* node, int32_t layer)
        : UndoCommand(group, label), m_node(node), m_old(node->layer), m_new(layer) {
        declare(node);
    }
    bool apply() override { return set(m_new, m_old); }
    bool undo() override { return set(m_old, m_new); }

 private:
    bool set(int32_t layer, int32_t previous) {
        m_node->layer = layer;
        MSG_send_layer_assign_dag(m_node, layer, previous);
        dag_undo_refresh(m_node);
        return true;
    }

    Dag_node* m_node;
    int32_t m_old;
    int32_t m_new;
};

}  // namespace

void dagUndoSetLayer(Dag_node* node, int32_t layer) {
    if (!node) return;
    VO_undo_call_supported("DAG_set_layer_id");
    runCommand<dagUndoSetLayerCommand>("DAG_set_layer_id", node, layer);
}

// ---- Patch precision

namespace {

class dagUndoPrecisionCommand final : public qxDMD::UndoCommand<dagUndoPrecisionCommand> {
 public:
    dagUndoPrecisionCommand(qxUndo::Group* group, const char* label, Dag_node* node, Spline_surface* ss,
                            uint16_t precision)
        : UndoCommand(group, label),
          m_node(node),
          m_u(&ss->precisionU, precision),
          m_v(&ss->precisionV, precision) {
        declare(node);
        declare(ss);
    }
    bool apply() override {
        m_u.apply();
        m_v.apply();
        dag_undo_refresh(m_node);
        return true;
    }
    bool undo() override {
        m_u.undo();
        m_v.undo();
        dag_undo_refresh(m_node);
        return true;
    }

 private:
    Dag_node* m_node;
    qxHearthBase::UndoData<uint16_t> m_u;
    qxHearthBase::UndoData<uint16_t> m_v;
};

}  // namespace

int DAG_ss_get_patch_precision(const Spline_surface* ss) {
    return ss ? ss->precisionU : 0;
}

int DAG_get_patch_precision(const Dag_node* node) {
    const uint32_t type = DAG_get_type(node);
    const bool hasPatches = type == DAG_SURFACE || type == DAG_SURFACE_WITH_CURVES ||
                            type == DAG_SURFACE_TRIMMED || type == DAG_SHELL;
    return hasPatches ? DAG_ss_get_patch_precision(DAG_get_spline_surface(node)) : 0;
}

void DAG_set_patch_precision(Dag_node* node, int precision) {
    Spline_surface* ss = DAG_get_spline_surface(node);
    if (!ss) return;
    VO_undo_call_supported("DAG_set_patch_precision");
    runCommand<dagUndoPrecisionCommand>("DAG_set_patch_precision", node, ss,
                                        static_cast<uint16_t>(std::clamp(precision, 2, 64)));
}

// ---- Wireframes

namespace {

class dagUndoCreateItermatsCommand final : public qxDMD::UndoCommand<dagUndoCreateItermatsCommand> {
 public:
    dagUndoCreateItermatsCommand(qxUndo::Group* group, const char* label, Dag_node* node, bool onUndo)
        : UndoCommand(group, label), m_node(node), m_onUndo(onUndo) {
        declare(node);
    }
    bool apply() override {
        if (hasBeenDone() && !m_onUndo) renew();
        return true;
    }
    bool undo() override {
        if (m_onUndo) renew();
        return true;
    }

 private:
    void renew() {
        free_branch_itermats(m_node, 1, 0);
        create_itermats(m_node);
        dag_undo_refresh(m_node);
    }

    Dag_node* m_node;
    bool m_onUndo;
};

}  // namespace

void qxDMD::dagUndoCreateItermats(Dag_node* node, bool onUndo) {
    if (!node) return;
    constexpr const char* kLabel = "qxDMD::dagUndoCreateItermats";
    VO_undo_call_supported(kLabel);
    runCommand<dagUndoCreateItermatsCommand>(kLabel, node, onUndo);
}
