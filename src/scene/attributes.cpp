// The commands that change one attribute of a node.
#include <algorithm>

#include "application/redraw.h"
#include "application/value_commands.h"
#include "base/signals.h"
#include "base/undo.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/graph.h"
#include "scene/layers/layers.h"
#include "scene/naming.h"
#include "scene/places/matrices.h"
#include "scene/undo.h"
#include "universe/universe.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::runCommand;
using qxHearthBase::Touched;

// Reports a rearrangement of the graph that happens while no undo group is open; it records
// nothing itself.
void dag_undo_rearranging() {
    if (!qxHearthBase::undoGetGroup()) VO_undo_call_unsupported("dag_undo_rearranging");
}

// A camera's windows are among all that are drawn anew.
void dag_undo_refresh(Dag_node* node) {
    if (node) MO_signal_node_changed().send(node);
    redraw_all();
}

// ---- Flags

namespace {

/// Undo gives back the bits that have changed, no others.
class FlagCommand final : public ModelCommand<FlagCommand> {
 public:
    // The mask starts as the bits asked for. The routine returns those it has really changed, and
    // these replace it: if 6 is asked for and bit 2 was set already, 4 remains, and undo clears
    // only that. Redo can use the narrowed mask because undo has brought back the state from
    // before.
    FlagCommand(qxUndo::Group* group, DAG_FlagRoutine routine, Dag_node* node, uint32_t mask, bool value)
        : ModelCommand(group), m_routine(routine), m_node(this, node), m_mask(mask), m_value(value) {}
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
    Touched<Dag_node> m_node;
    uint32_t m_mask;
    bool m_value;
};

}  // namespace

void dagUndoSetFlag(DAG_FlagRoutine routine, Dag_node* node, uint32_t mask, bool value) {
    if (!node) return;
    runCommand<FlagCommand>(routine, node, mask, value);
}

// ---- Name

std::string DAG_usable_name(const char* name) {
    // Works byte by byte and keeps the length: "my leaf" becomes "my_leaf", and a letter that
    // takes two bytes in UTF-8 becomes "AA". The name must not be null.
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
    // Copied first, because releasing the name clears it and listeners are told the old one. The
    // release comes before the new entry so that the node's own name doesn't count as taken.
    const std::string previous = node->name;
    DAG_release_name(node);
    DAG_enter_name(node, name);
    MSG_send_dag_name_modified(node, previous.empty() ? nullptr : previous.c_str());
}

class NameCommand final : public ModelCommand<NameCommand> {
 public:
    NameCommand(qxUndo::Group* group, Dag_node* node, const char* name)
        : ModelCommand(group), m_node(this, node), m_other(DAG_usable_name(name)) {}
    bool apply() override { return swap(); }
    bool undo() override { return swap(); }

 private:
    /// It may have another name by now than it was given, where somebody else took that.
    bool swap() {
        // m_other is the name that the node doesn't have at the moment. Each run trades it for the
        // present one, so apply, undo and redo are the same step, and undo stores the name the
        // node really got, even if that differs from the one asked for.
        const std::string wanted = std::exchange(m_other, m_node->name);
        rename(m_node, wanted);
        return true;
    }

    Touched<Dag_node> m_node;
    std::string m_other;
};

}  // namespace

void DAG_set_name(Dag_node* node, const char* name) {
    if (!node || !name || !*name || node->name == name) return;
    runCommand<NameCommand>(node, name);
}

// Makes no undo command of its own. A missing or empty name becomes "node".
void DAG_name_new_node(Dag_node* node, const char* name) {
    rename(node, DAG_usable_name(name && *name ? name : "node"));
}

// Taken by value, so that clearing the node's name can't empty the argument where a caller passes
// that very string. The old name isn't given back here: call DAG_release_name first.
void DAG_enter_name(Dag_node* node, std::string name) {
    node->name.clear();
    if (!name.empty()) VO_makeUniqueShaderName(name.c_str(), &node->name);
}

void DAG_release_name(Dag_node* node) {
    if (!node || node->name.empty()) return;
    // Has to come before the clearing, as it reads the characters of that string.
    VO_removeShaderName(node->name.c_str());
    node->name.clear();
}

// ---- Type and template

namespace {

void setType(const uint32_t& type, Dag_node* node) {
    TalgorithmDag::setTypeCode(node, type);
}
using TypeCommand = qxHearthBase::SetCommand<setType>;

// Undo sets the opposite of m_templated, which is the former state only because DAG_set_templated
// turns away calls that would change nothing.
class TemplateCommand final : public ModelCommand<TemplateCommand> {
 public:
    TemplateCommand(qxUndo::Group* group, Dag_node* node, bool templated)
        : ModelCommand(group), m_node(this, node), m_templated(templated) {}
    bool apply() override { return set(m_templated); }
    bool undo() override { return set(!m_templated); }

 private:
    bool set(bool templated) {
        TalgorithmDag::setTemplated(m_node, templated);
        // Undoing a removal of the template state comes through here as well and unpicks the node.
        // On a run where hasBeenDone() is still false, picks are left alone.
        if (templated && hasBeenDone()) PK_unpick_node(m_node);
        dag_undo_refresh(m_node);
        return true;
    }

    Touched<Dag_node> m_node;
    bool m_templated;
};

}  // namespace

void DAG_set_type(Dag_node* node, uint32_t type) {
    if (!node || DAG_get_type(node) == type) return;
    runCommand<TypeCommand>(node, DAG_get_type(node), type);
}

bool DAG_get_templated(const Dag_node* node) {
    return node && (node->typeWord & DAG_TEMPLATE_BIT);
}

void DAG_set_templated(Dag_node* node, bool templated) {
    if (!node || DAG_get_templated(node) == templated) return;
    runCommand<TemplateCommand>(node, templated);
}

// ---- Layer

namespace {

class LayerCommand final : public ModelCommand<LayerCommand> {
 public:
    // The present layer is read here, before apply() overwrites it. Without an undo group, the
    // layer that the node goes to is marked as having strays, if it exists.
    LayerCommand(qxUndo::Group* group, Dag_node* node, int32_t layer)
        : ModelCommand(group), m_node(this, node), m_old(goal(node->layer)), m_new(goal(layer)) {
        if (!group && m_new.layer) m_new.layer->hasStrays = true;
    }
    bool apply() override { return set(m_new.number(), m_old.number()); }
    bool undo() override { return set(m_old.number(), m_new.number()); }

 private:
    /// A layer that comes back by undo or redo may have got another number.
    struct Goal {
        Touched<MO_Layer> layer;
        int32_t asked;
        // Suppose a node went to layer 5, and that layer has come back as number 7: redo then
        // assigns 7. A number that named no layer when the command was made is used as it was
        // asked for.
        int32_t number() const { return layer ? layer->number : asked; }
    };
    Goal goal(int32_t number) const { return {{this, LY_get_layer(number)}, number}; }

    bool set(int32_t layer, int32_t previous) {
        // Set before the message goes out, so that listeners find the node on its new layer; the
        // former number goes along because the node no longer has it.
        m_node->layer = layer;
        MSG_send_layer_assign_dag(m_node, layer, previous);
        dag_undo_refresh(m_node);
        return true;
    }

    Touched<Dag_node> m_node;
    Goal m_old;
    Goal m_new;
};

}  // namespace

void dagUndoSetLayer(Dag_node* node, int32_t layer) {
    if (!node) return;
    runCommand<LayerCommand>(node, layer);
}

// ---- Patch precision

namespace {

struct Precision {
    uint16_t u, v;
};
// Swapping leaves the former values in the command, so the same call serves to do, undo and redo.
void exchangePrecision(Precision& other, Dag_node* node, Spline_surface* ss) {
    std::swap(ss->precisionU, other.u);
    std::swap(ss->precisionV, other.v);
    dag_undo_refresh(node);
}
using PrecisionCommand = qxHearthBase::ExchangeCommand<exchangePrecision>;

}  // namespace

// Reads U alone, which speaks for both directions as long as the precision was set by
// DAG_set_patch_precision. 0 means that there is no surface.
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
    // Limited before the cast: 1 becomes 2 and 100 becomes 64, while a bare cast would turn -1
    // into 65535.
    const auto both = static_cast<uint16_t>(std::clamp(precision, 2, 64));
    runCommand<PrecisionCommand>(node, ss, Precision{both, both});
}

// ---- Wireframes

namespace {

// One command renews the wireframes in one direction only: on undo if m_onUndo is set, otherwise
// on redo. A change that needs both takes two commands. The first apply builds nothing, so the
// caller has to do that itself.
class WireframeCommand final : public ModelCommand<WireframeCommand> {
 public:
    WireframeCommand(qxUndo::Group* group, Dag_node* node, bool onUndo)
        : ModelCommand(group), m_node(this, node), m_onUndo(onUndo) {}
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
        // The old wireframes go before new ones are made from the node as it is by then.
        free_branch_itermats(m_node, 1, 0);
        create_itermats(m_node);
        dag_undo_refresh(m_node);
    }

    Touched<Dag_node> m_node;
    bool m_onUndo;
};

}  // namespace

void qxDMD::dagUndoCreateItermats(Dag_node* node, bool onUndo) {
    if (!node) return;
    runCommand<WireframeCommand>(node, onUndo);
}
