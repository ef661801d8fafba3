/*
 * Reads and changes the flag bits of nodes. An undoable setter compares with its getter and then
 * hands a small static routine, a mask and a value to dagUndoSetFlag; a direct setter calls the
 * routine itself. All routines but the one for the tangent lock end in setBits, which reports the
 * bits that changed. The macros generate the plain setters from flags.def, while those with
 * conditions are written out. DAG_copy_display builds on these setters and adds a command of its
 * own.
 */
#include "scene/flags.h"

#include <memory>
#include <utility>

#include "bodies/subdiv.h"
#include "events/events.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/shapes/polysets.h"
#include "scene/undo.h"
#include "scene/walks/walkers.h"
#include "system/user_messages.h"

namespace {

/// Switches bits of a word and answers those that have changed.
template <class Word>
uint32_t setBits(Word& word, uint32_t mask, bool value) {
    // Only bits that differ are flipped. With word 0x6 and mask 0x3, true gives changed 0x1 and
    // word 0x7; false gives changed 0x2 and word 0x4.
    const uint32_t changed = value ? mask & ~uint32_t{word} : mask & uint32_t{word};
    word = static_cast<Word>(word ^ changed);
    return changed;
}

// ---- The routines that the flag command calls

uint32_t setDisplayBits(Dag_node* node, uint32_t mask, bool value) {
    const uint32_t changed = setBits(node->displayFlags, mask, value);
    if (changed) MSG_send_dag_disp_modified(node, static_cast<int>(mask), value, 1);
    return changed;
}

uint32_t setExtraBits(Dag_node* node, uint32_t mask, bool value) {
    return setBits(node->extraFlags, mask, value);
}

uint32_t setStateBits(Dag_node* node, uint32_t mask, bool value) {
    return setBits(node->state, mask, value);
}

uint32_t setDrawBits(Dag_node* node, uint32_t mask, bool value) {
    Spline_surface* ss = DAG_get_spline_surface(node);
    const uint32_t changed = ss ? setBits(ss->drawFlags, mask, value) : 0;
    if (changed) MSG_send_dag_ss_disp_modified(node, static_cast<int>(mask), value);
    return changed;
}

uint32_t setTangentLock(Dag_node* node, uint32_t mask, bool value) {
    if (Spline_surface* ss = DAG_get_spline_surface(node)) ss->tangentLocked = value;
    return mask;
}

/// Draw bits hide: what is drawn has a clear bit.
bool isDrawn(const Dag_node* node, uint32_t mask) {
    return !DAG_test_draw_flags(node, mask);
}

enum DrawBit : uint32_t {
    kCvsHidden = 0x2,
    kHullHidden = 0x4,
    kModelHidden = 0x8,
    // From here on a set bit means yes, while the three above hide something when set.
    kShadedToggled = 0x200,
    kFlag1000 = 0x1000,
    kFlag4000 = 0x4000,
};
// Equal to kFlag1000 but tested in another word: kSkeleton lies in displayFlags, kScanData in
// state, and the DrawBit values in the draw flags of a surface or mesh.
constexpr uint32_t kSkeleton = 0x1000;
constexpr uint32_t kScanData = 0x8;

/// The surfaces of a subdivision body are edited by its cage: they show no control points.
bool isLeftToCage(const Dag_node* node, uint32_t mask) {
    return (mask & (kCvsHidden | kHullHidden)) && qxDMD::SubdivPatch::get(node);
}

}  // namespace

// ---- The table's setters

#define UNDOABLE(getter, setter, routine, mask, bits)                                 \
    void setter(Dag_node* node, bool value) {                                         \
        if (node && getter(node) != value) dagUndoSetFlag(routine, node, mask, bits); \
    }
// Records nothing. It needs no comparison beforehand, because setBits finds no changed bit when
// the value is there already.
#define DIRECT(setter, routine, mask)         \
    void setter(Dag_node* node, bool value) { \
        if (node) routine(node, mask, value); \
    }
#define DISPLAY(getter, setter, mask) DIRECT(setter, setDisplayBits, mask)
#define DISPLAY_UNDOABLE(getter, setter, mask) UNDOABLE(getter, setter, setDisplayBits, mask, value)
#define EXTRA(getter, setter, mask) DIRECT(setter, setExtraBits, mask)
#define EXTRA_UNDOABLE(getter, setter, mask) UNDOABLE(getter, setter, setExtraBits, mask, value)
#define STATE(getter, setter, mask) DIRECT(setter, setStateBits, mask)
// The value is turned round on its way to the bit: showing with mask 0x2 passes false, which
// clears 0x2. A node without a spline surface has no bit to hide it and reads as drawn.
#define DRAWN_UNDOABLE(getter, setter, mask)                             \
    bool getter(const Dag_node* node) {                                  \
        return node && isDrawn(node, mask) && !isLeftToCage(node, mask); \
    }                                                                    \
    UNDOABLE(getter, setter, setDrawBits, mask, !value)
#include "scene/flags.def"

// ---- Flags with conditions of their own

// Only joints with joint data have bones to draw.
bool DAG_get_disp_skeleton(const Dag_node* node) {
    return DAG_test_disp_flags(node, kSkeleton);
}
void DAG_set_disp_skeleton(Dag_node* node, bool value) {
    if (!DAG_get_joint(node) || !MO_find_hanger(node->hangers, HL_JOINT) ||
        DAG_get_disp_skeleton(node) == value)
        return;
    dagUndoSetFlag(setDisplayBits, node, kSkeleton, value);
}

bool DAG_get_scan_data(const Dag_node* node) {
    return DAG_get_type(node) == DAG_CURVE && DAG_test_state(node, kScanData);
}
void DAG_set_scan_data(Dag_node* node, bool value) {
    // The getter reads false on all other types, so without the type test a true would pass the
    // comparison and set the bit on a node that is no curve.
    if (DAG_get_type(node) != DAG_CURVE || DAG_get_scan_data(node) == value) return;
    dagUndoSetFlag(setStateBits, node, kScanData, value);
}

// Works node by node and stops at the first unsuitable one. What was dashed before that stays so,
// hence false does not mean that nothing changed.
bool MO_set_dashed(Dag_node* node, bool dashed) {
    for (DagEachNodeOnceWalker walk(node); walk.notAtEnd(); walk.nextSkipInstances()) {
        Dag_node* each = walk.current();
        if (DAG_get_templated(each)) {
            walk.prune();
        } else if (DAG_kind(each).isGeometry) {
            DAG_set_disp_dashed(each, dashed);
        } else if (!DAG_is_group_type(each)) {
            api_prompt_printf("Only curves and surfaces can be %s.", dashed ? "dashed" : "solid");
            return false;
        }
    }
    return true;
}

bool DAG_has_hanger_140(const Dag_node* node) {
    return DAG_get_constraint_target(node);
}

// ---- Of the first geometry record

bool DAG_test_draw_flags(const Dag_node* node, uint32_t mask) {
    const Spline_surface* ss = DAG_get_spline_surface(node);
    return ss && (ss->drawFlags & mask);
}

// True only when both bits are clear: draw flags 0x4 against the mask 0x6 leave 0x4, so a hidden
// hull alone makes it false. Unlike the getters of DRAWN_UNDOABLE, it does not ask whether a cage
// is in charge.
bool DAG_get_disp_draw_cvs_and_hull(const Dag_node* node) {
    return node && isDrawn(node, kCvsHidden | kHullHidden);
}

bool DAG_get_disp_toggle_shaded(const Dag_node* node) {
    return DAG_test_draw_flags(node, kShadedToggled);
}
// Passes the value as it is, since this bit switches something on; DAG_set_disp_draw_model passes
// the opposite, since its bit hides.
UNDOABLE(DAG_get_disp_toggle_shaded, DAG_set_disp_toggle_shaded, setDrawBits, kShadedToggled, value)

bool DAG_get_draw_flag_4000(const Dag_node* node) {
    return DAG_test_draw_flags(node, kFlag4000);
}

bool DAG_get_tangent_locked(const Dag_node* node) {
    const Spline_surface* ss = DAG_get_spline_surface(node);
    return ss && ss->tangentLocked;
}
void DAG_set_tangent_locked(Dag_node* node, bool value) {
    if (!DAG_get_spline_surface(node) || DAG_get_tangent_locked(node) == value) return;
    dagUndoSetFlag(setTangentLock, node, 0, value);
}

// ---- Of the first geometry record, or of a mesh

namespace {

uint32_t* meshFlags(const Dag_node* node) {
    MO_Mesh* mesh = DAG_get_mesh(node);
    return mesh ? polygonAsks.drawFlagsOfMesh(mesh) : nullptr;
}

// A spline surface takes precedence over a mesh. DAG_test_draw_or_mesh_flags must choose in the
// same order, or the setters would compare one word and change another. No message is sent from
// here.
uint32_t setDrawOrMeshBits(Dag_node* node, uint32_t mask, bool value) {
    if (Spline_surface* ss = DAG_get_spline_surface(node)) return setBits(ss->drawFlags, mask, value);
    uint32_t* flags = meshFlags(node);
    return flags ? setBits(*flags, mask, value) : 0;
}

}  // namespace

bool DAG_test_draw_or_mesh_flags(const Dag_node* node, uint32_t mask) {
    if (DAG_get_spline_surface(node)) return DAG_test_draw_flags(node, mask);
    const uint32_t* flags = meshFlags(node);
    return flags && (*flags & mask);
}

bool DAG_get_disp_draw_model(const Dag_node* node) {
    return node && !DAG_test_draw_or_mesh_flags(node, kModelHidden);
}
UNDOABLE(DAG_get_disp_draw_model, DAG_set_disp_draw_model, setDrawOrMeshBits, kModelHidden, !value)

bool DAG_get_draw_flag_1000(const Dag_node* node) {
    return DAG_test_draw_or_mesh_flags(node, kFlag1000);
}
DIRECT(DAG_set_draw_flag_1000, setDrawOrMeshBits, kFlag1000)

// ---- Copying the looks

namespace {

/// What no flag command covers: precision, the whole of the draw flags, and what the renderer knows.
class LooksCommand final : public qxHearthBase::ModelCommand<LooksCommand> {
 public:
    LooksCommand(qxUndo::Group* group, Dag_node* node, Spline_surface* target, const Spline_surface& source)
        : ModelCommand(group),
          m_record(this, target),
          m_precisionU(source.precisionU),
          m_precisionV(source.precisionV),
          m_renderInfo(sceneAsks.copyRenderInfo(source.renderInfo)),
          m_exchangesInfo(m_renderInfo != nullptr) {
        if (m_renderInfo) sceneAsks.renderInfoBelongsTo(m_renderInfo.get(), node);
    }
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }

 private:
    struct FreeInfo {
        void operator()(AR_ObjectInfo* info) const { sceneAsks.freeRenderInfo(info); }
    };

    // Swapping is its own inverse, so apply and undo share it: after each call the command holds
    // what the record had before.
    bool exchange() {
        std::swap(m_record->precisionU, m_precisionU);
        std::swap(m_record->precisionV, m_precisionV);
        std::swap(m_record->drawFlags, m_drawFlags);
        // release empties the holder before reset puts the former info in it, so the swap frees
        // nothing. What the command still holds when it is destroyed goes through FreeInfo.
        if (m_exchangesInfo) m_renderInfo.reset(std::exchange(m_record->renderInfo, m_renderInfo.release()));
        return true;
    }

    qxHearthBase::Touched<Spline_surface> m_record;
    uint16_t m_precisionU;
    uint16_t m_precisionV;
    uint16_t m_drawFlags = 0;
    std::unique_ptr<AR_ObjectInfo, FreeInfo> m_renderInfo;
    // Decided once, at construction. If the target had no info, m_renderInfo is null after apply,
    // yet undo must still swap; if the source had none, the target keeps its own. It is declared
    // after m_renderInfo because members are initialised in that order and it reads that one.
    bool m_exchangesInfo;
};

}  // namespace

void DAG_copy_display(const Dag_node* from, Dag_node* to) {
    if (!from || !to || from == to) return;

    const Spline_surface* source = DAG_get_spline_surface(from);
    Spline_surface* target = DAG_get_spline_surface(to);
    if (source && target) {
        qxHearthBase::runCommand<LooksCommand>(to, target, *source);
        DAG_set_disp_draw_model(to, DAG_get_disp_draw_model(from));
        DAG_set_disp_draw_edit_points(to, DAG_get_disp_draw_edit_points(from));
        DAG_set_disp_draw_cvs(to, DAG_get_disp_draw_cvs(from));
        DAG_set_disp_draw_hull(to, DAG_get_disp_draw_hull(from));
        DAG_set_disp_draw_key_points(to, DAG_get_disp_draw_key_points(from));
        DAG_set_disp_draw_iso_u(to, DAG_get_disp_draw_iso_u(from));
        DAG_set_disp_draw_iso_v(to, DAG_get_disp_draw_iso_v(from));
    } else if (DAG_get_polyset(from) && DAG_get_polyset(to)) {
        if (AR_ObjectInfo* info =
                sceneAsks.copyRenderInfo(DAG_get_render_info(const_cast<Dag_node*>(from), false)))
            DAG_set_render_info(to, info);
    }
    if (qxHearthBase::undoGetGroup()) {
        if (to->layer != from->layer) dagUndoSetLayer(to, from->layer);
    } else {
        to->layer = from->layer;  // a copy that nobody knows yet
        if (MO_Layer* layer = LY_get_layer(to->layer)) layer->hasStrays = true;
    }
    // No test of the node's kind is needed here: the scan and skeleton setters refuse nodes that
    // they do not fit.
    DAG_set_templated(to, DAG_get_templated(from));
    DAG_set_scan_data(to, DAG_get_scan_data(from));
    DAG_set_flag_1(to, DAG_get_flag_1(from));
    DAG_set_disp_invisible(to, DAG_get_disp_invisible(from));
    DAG_set_disp_dashed(to, DAG_get_disp_dashed(from));
    DAG_set_disp_skeleton(to, DAG_get_disp_skeleton(from));
}

void DAG_delete_render_info(Dag_node* node) {
    Spline_surface* ss = DAG_get_spline_surface(node);
    if (!ss || !ss->renderInfo) return;
    VO_undo_call_unsupported("DAG_delete_render_info");
    // The record's pointer is cleared before the free begins, so it never refers to freed info.
    sceneAsks.freeRenderInfo(std::exchange(ss->renderInfo, nullptr));
}
