// The edits that put geometry on nodes and take it away, and their commands.
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "application/lists.h"
#include "application/redraw.h"
#include "events/deletions.h"
#include "events/events.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "scene/asks.h"
#include "scene/contents.h"
#include "scene/contents_swap.h"
#include "scene/described/curve_attributes.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/undo.h"
#include "shapes/faces.h"
#include "system/nesting.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::runCommand;
using qxHearthBase::Touched;

namespace {

/// Nobody may point into the geometry of a record that leaves the node.
void releaseRecord(Dag_node* node, Spline_surface* ss) {
    DAG_release_cvs(node, ss->geometry);
    ss->drawCache.reset();
}

/// The end of the list that a record came to last: faces are added to a node one behind another.
Spline_surface* latelyLast = nullptr;

Spline_surface* lastRecordOf(Dag_node* node, Spline_surface* list) {
    const bool isKnown = latelyLast && latelyLast->node == DAG_get_first_instance(node) &&
                         (latelyLast->prev || latelyLast == list);
    return VO_ll_last(isKnown ? latelyLast : list);
}

/// For a list that has lost a record or got one. The others belong to the node already.
void putChangedList(Dag_node* node, uint32_t type, Spline_surface* list) {
    if (!list || !node->down || type != DAG_get_type(node)) return DAG_put_contents(node, type, list);
    if (list == node->down) return;
    for (Dag_node* each = DAG_get_first_instance(node); each; each = each->nextInstance) each->down = list;
}

/// Links a record into the node's list, in front of another or last.
void linkRecord(Dag_node* node, Spline_surface* ss, Spline_surface* before, uint32_t type) {
    auto* list = static_cast<Spline_surface*>(node->down);
    Spline_surface* last = before ? nullptr : lastRecordOf(node, list);
    last ? VO_ll_append(last, ss) : VO_ll_insert(list, ss, before);
    putChangedList(node, type, list);
    ss->node = DAG_get_first_instance(node);
    MO_cos_list_set_surface_node(ss->curvesOnSurface, ss->node);
    if (!before) latelyLast = ss;
}

void unlinkRecord(Dag_node* node, Spline_surface* ss, uint32_t type) {
    auto* list = static_cast<Spline_surface*>(node->down);
    if (ss == latelyLast) latelyLast = ss->prev;
    VO_ll_remove(list, ss);
    putChangedList(node, list ? type : uint32_t(DAG_GROUP_EMPTY), list);
    MO_cos_list_set_surface_node(ss->curvesOnSurface, nullptr);
}

}  // namespace

Spline_surface* DAG_new_record(Dag_node* node, zq_ob* geometry) {
    Spline_surface* ss = DAG_new_spline_surface();
    ss->geometry = geometry;
    ss->node = node;
    return ss;
}

void DAG_show_geometry_anew(Dag_node* node) {
    create_itermats(node);
    dag_undo_refresh(node);
}

void DAG_announce_new_numbers(Dag_node* node) {
    for (Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next) ss->drawCache.reset();
    MSG_send_dag_modified_geometry(node);
    DAG_show_geometry_anew(node);
}

// ---- Contents as a whole

void DAG_put_type(Dag_node* node, uint32_t type) {
    for (Dag_node* each = DAG_get_first_instance(node); each; each = each->nextInstance)
        if (DAG_get_type(each) != type) TalgorithmDag::setTypeCode(each, type);
}

void DAG_put_contents(Dag_node* node, uint32_t type, void* contents) {
    Dag_node* first = DAG_get_first_instance(node);
    latelyLast = nullptr;
    for (Dag_node* each = first; each; each = each->nextInstance) each->down = contents;
    DAG_put_type(first, type);
    DAG_own_contents(first);
}

namespace {

/// Whoever holds what one node of this sort shows holds what comes in its place.
constexpr int sortOf(uint32_t type) {
    if (type == DAG_SURFACE || type == DAG_SURFACE_WITH_CURVES || type == DAG_SURFACE_TRIMMED) return 1;
    return type == DAG_SHELL ? 2 : 0;
}

class SwapContentsCommand final : public ModelCommand<SwapContentsCommand> {
 public:
    SwapContentsCommand(qxUndo::Group* group, Dag_node* node, uint32_t type, void* contents)
        : ModelCommand(group), m_node(this, node), m_type(type), m_contents(this, contents) {
        tellBefore();
        Touched(this, node->down);
    }
    ~SwapContentsCommand() override {
        if (m_contents) DAG_contents(m_type).free(m_node, m_contents);
    }
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }
    size_t getNumBytesUsed() const override { return sizeof(*this) + m_bytes; }

 private:
    /// The first time while the command is made: what listeners change in answer comes before it in the history, too.
    void tellBefore() {
        const qxHearthBase::RecordsStay stay;
        if (m_contents) MSG_send_dag_replace_geometry_pre(m_node, 0);
        // A listener deleted it, or made a group of it.
        m_isVoid = DAG_is_deleted(m_node) || DAG_get_first_child(m_node);
    }
    bool exchange() {
        if (hasBeenDone() && !m_isVoid) tellBefore();
        if (m_isVoid) return true;
        const bool hadContents = m_node->down, getsContents = m_contents;
        const int sort = sortOf(m_type);
        if (hadContents && getsContents && sort && sort == sortOf(DAG_get_type(m_node)))
            api_notify_exchanged_surface_deleted(DAG_get_spline_surface(m_node),
                                                 static_cast<Spline_surface*>(m_contents.get()));
        api_notify_contents_deleted(m_node);
        for (Spline_surface* ss = DAG_get_spline_surface(m_node); ss; ss = ss->next)
            releaseRecord(m_node, ss);
        const auto weigh = DAG_contents(DAG_get_type(m_node)).bytes;
        m_bytes = hadContents && weigh ? weigh(m_node) : 0;

        Spline_surface* const former = DAG_get_spline_surface(m_node);
        const uint32_t type = std::exchange(m_type, DAG_get_type(m_node));
        DAG_put_contents(m_node, type, std::exchange(m_contents, {this, m_node->down}));
        for (Spline_surface* ss = former; ss; ss = ss->next)
            MO_cos_list_set_surface_node(ss->curvesOnSurface, nullptr);
        for (Spline_surface* ss = DAG_get_spline_surface(m_node); ss; ss = ss->next)
            DAG_return_cvs(ss->geometry);

        if (!getsContents)
            MSG_send_dag_modified(m_node);
        else if (hadContents)
            MSG_send_dag_replace_geometry(m_node);
        else
            MSG_send_dag_modified_geometry(m_node);
        if (getsContents) create_itermats(m_node);
        dag_undo_refresh(m_node);
        return true;
    }

    Touched<Dag_node> m_node;
    uint32_t m_type;  ///< of what the node doesn't show
    Touched<void> m_contents;
    size_t m_bytes = 0;
    bool m_isVoid = false;
};

}  // namespace

void DAG_swap_contents(Dag_node* node, uint32_t type, void* contents) {
    runCommand<SwapContentsCommand>(node, type, contents);
}

// ---- Adding

namespace {

/// The node shows a record more.
class AddRecordCommand final : public ModelCommand<AddRecordCommand> {
 public:
    AddRecordCommand(qxUndo::Group* group, Dag_node* node, Spline_surface* ss, uint32_t type, bool wasThere)
        : ModelCommand(group),
          m_node(this, node),
          m_record(this, ss),
          m_type(type),
          m_formerType(DAG_get_type(node)),
          m_wasThere(wasThere) {}
    ~AddRecordCommand() override {
        if (!lastWasUndoIt()) return;
        if (!m_wasThere)
            DAG_free_spline_surface(m_node, m_record);
        else if (alone.erase(m_record) && !sceneAsks.isHeldByProgram(m_record))
            DAG_free_spline_surface(nullptr, m_record);
    }
    bool apply() override {
        alone.erase(m_record);
        if (m_wasThere && hasBeenDone()) exchangeRenderInfo();
        linkRecord(m_node, m_record, nullptr, m_type);
        DAG_return_cvs(m_record->geometry);
        return announce();
    }
    bool undo() override {
        if (!m_wasThere) api_notify_spline_surface_deleted(m_record);
        releaseRecord(m_node, m_record);
        unlinkRecord(m_node, m_record, m_formerType);
        if (m_wasThere) leaveAlone();
        return announce();
    }
    size_t getNumBytesUsed() const override {
        return sizeof(*this) + (lastWasUndoIt() ? DAG_geometry_bytes(m_record) : 0);
    }

    /// Records that an undo has given back to whoever had them before they were shown.
    static inline std::unordered_set<const Spline_surface*> alone;

 private:
    void exchangeRenderInfo() {
        AR_ObjectInfo* const other = m_renderInfo.release();
        m_renderInfo.reset(std::exchange(m_record->renderInfo, other));
    }
    void leaveAlone() {
        exchangeRenderInfo();
        m_record->node = nullptr;
        alone.insert(m_record);
    }
    bool announce() {
        if (!m_node->down) {
            MSG_send_dag_modified(m_node);
            dag_undo_refresh(m_node);
            return true;
        }
        MSG_send_dag_modified_geometry(m_node);
        DAG_show_geometry_anew(m_node);
        return true;
    }

    Touched<Dag_node> m_node;
    Touched<Spline_surface> m_record;
    uint32_t m_type, m_formerType;
    bool m_wasThere;  ///< before the step, and has to outlive its undo
    struct FreeRenderInfo {
        void operator()(AR_ObjectInfo* info) const { sceneAsks.freeRenderInfo(info); }
    };
    /// What the record has on the node, while it isn't there.
    std::unique_ptr<AR_ObjectInfo, FreeRenderInfo> m_renderInfo;
};

}  // namespace

bool DAG_add_zq_spline(Dag_node* node, zq_spline* spline) {
    const uint32_t type = DAG_get_type(node);
    if (!spline || (type != DAG_GROUP_EMPTY && type != DAG_CURVE && type != DAG_FACE)) return false;
    DAG_prepare_zq_spline(spline);
    if (DAG_get_spline_surface(node)) {
        runCommand<AddRecordCommand>(node, DAG_new_record(node, spline), DAG_FACE,
                                     false);  // as a curve becomes
    } else {
        DAG_swap_contents(node, type == DAG_GROUP_EMPTY ? uint32_t(DAG_CURVE) : type,
                          DAG_new_record(node, spline));
    }
    return true;
}

namespace {

/// Free records that were made in a step, with the step's number.
std::unordered_map<const Spline_surface*, uint64_t> madeInStep;

/// Of the open one, or 0.
uint64_t stepNumber() {
    uint64_t number = 0;
    if (qxHearthBase::undoGetGroup()) qxUndo::getInstalledManager()->declareUse(number);
    return number;
}

}  // namespace

Spline_surface* DAG_new_free_record(zq_ob* geometry) {
    Spline_surface* ss = DAG_new_record(nullptr, geometry);
    if (const uint64_t step = stepNumber()) madeInStep.emplace(ss, step);
    return ss;
}

void DAG_show_record(Dag_node* node, Spline_surface* ss, uint32_t type) {
    const auto made = madeInStep.extract(ss);
    const bool wasThere = !made || made.mapped() != stepNumber();
    if (!qxHearthBase::undoGetGroup() && AddRecordCommand::alone.contains(ss)) qxHearthBase::undoForget(ss);
    ss->node = node;
    runCommand<AddRecordCommand>(node, ss, type, wasThere);
}

void DAG_forget_record(const Spline_surface* ss) {
    if (ss == latelyLast) latelyLast = nullptr;
    madeInStep.erase(ss);
    AddRecordCommand::alone.erase(ss);
}

// ---- New nodes

namespace {

Dag_node* newNode(const char* name, const char* defaultName, uint32_t type, zq_ob* geometry) {
    const nesting::Silence silence;  // programs hear of the node when it comes into the scene
    Dag_node* node = DAG_new_node(name ? name : defaultName);
    DAG_swap_contents(node, type, DAG_new_record(node, geometry));
    pk_reset_display_toggles(node);
    return node;
}

}  // namespace

Dag_node* DAG_new_spline_node(zq_spline* spline, const char* name) {
    if (!spline) return nullptr;
    DAG_prepare_zq_spline(spline);
    return newNode(name, "spline", DAG_CURVE, spline);
}

Dag_node* DAG_new_face_node(zq_spline* spline, const char* name) {
    if (!spline) return nullptr;
    DAG_prepare_zq_spline(spline);
    return newNode(name, "spline", DAG_FACE, spline);
}

Dag_node* DAG_new_surface_node(zq_surface* surface, const char* name) {
    if (!surface) return nullptr;
    DAG_prepare_zq_surface(surface);
    return newNode(name, "surface", DAG_SURFACE, surface);
}

Dag_node* DAG_new_shell_node(zq_shell* shell, const char* name) {
    if (!shell) return nullptr;
    TR_own_surfaces(shell);
    DAG_prepare_zq_shell(shell);
    return newNode(name, "shell", DAG_SHELL, shell);
}

// ---- Taking away

namespace {

class DeleteGeometryCommand final : public ModelCommand<DeleteGeometryCommand> {
 public:
    DeleteGeometryCommand(qxUndo::Group* group, Dag_node* node, Spline_surface* ss)
        : ModelCommand(group), m_node(this, node), m_record(this, ss), m_type(DAG_get_type(node)) {}
    ~DeleteGeometryCommand() override {
        if (lastWasDoIt()) DAG_free_spline_surface(m_node, m_record);
    }

    bool apply() override {
        m_next = {this, m_record->next};
        m_wasFirst = !m_record->prev;
        passRenderInfo();
        releaseRecord(m_node, m_record);
        unlinkRecord(m_node, m_record, m_type);
        api_notify_spline_surface_deleted(m_record);
        MSG_send_spline_surface_deleted(m_node, m_record);
        return announce();
    }

    bool undo() override {
        linkRecord(m_node, m_record, m_next, m_type);
        passRenderInfo();
        DAG_return_cvs(m_record->geometry);
        MSG_send_spline_surface_undeleted(m_node, m_record);
        return announce();
    }
    size_t getNumBytesUsed() const override {
        return sizeof(*this) + (lastWasDoIt() ? DAG_geometry_bytes(m_record) : 0);
    }

 private:
    /// The render information of the first record is that of the whole node.
    void passRenderInfo() {
        if (m_wasFirst && m_next) std::swap(m_next->renderInfo, m_record->renderInfo);
    }
    bool announce() {
        MSG_send_dag_modified(m_node);
        dag_undo_refresh(m_node);
        return true;
    }

    Touched<Dag_node> m_node;
    Touched<Spline_surface> m_record;
    Touched<Spline_surface> m_next;
    bool m_wasFirst = false;
    uint32_t m_type;
};

}  // namespace

void DAG_delete_spline_surface_n(Dag_node* node, int n) {
    Spline_surface* ss = DAG_get_spline_surface_n(node, n);
    if (!ss) return;
    runCommand<DeleteGeometryCommand>(node, ss);
}

void DU_delete_node_geometry(Dag_node* node) {
    while (DAG_get_spline_surface(node)) DAG_delete_spline_surface_n(node, 1);
}

// ---- What the scene's other edits must know of geometry

namespace {

void freeRecords(Dag_node* node, void* contents) {
    for (Spline_surface* ss : VO_ll_items(static_cast<Spline_surface*>(contents)))
        DAG_free_spline_surface(node, ss);
}

size_t bytesOfRecords(const Dag_node* node) {
    size_t bytes = 0;
    for (const Spline_surface* ss = DAG_get_spline_surface(node); ss; ss = ss->next)
        bytes += DAG_geometry_bytes(ss);
    return bytes;
}

Spline_surface* copyRecord(const Spline_surface* from, Dag_node* to) {
    Spline_surface* copy = DAG_new_record(to, zq_copy(from->geometry));
    copy->precisionU = from->precisionU;
    copy->precisionV = from->precisionV;
    copy->drawFlags = from->drawFlags;
    copy->tangentLocked = from->tangentLocked;
    std::copy(std::begin(from->switches), std::end(from->switches), copy->switches);
    if (from->renderInfo) copy->renderInfo = sceneAsks.copyRenderInfo(from->renderInfo);
    MO_cos_copy_list(from, copy);
    if (from->trimInfo) {
        copy->trimInfo = MO_trim_record_copy(from->trimInfo.get(), MO_cos_counterparts(from, copy));
        MO_trim_record_set_surface(copy->trimInfo.get(), DAG_ss_get_zq_surface(copy));
    }
    return copy;
}

bool copyRecords(const Dag_node* from, Dag_node* to) {
    Spline_surface *copies = nullptr, *last = nullptr;
    for (const Spline_surface* ss = DAG_get_spline_surface(from); ss; ss = ss->next)
        last = VO_ll_append(last ? last : copies, copyRecord(ss, to));
    if (!copies) return false;
    const uint32_t type = DAG_get_type(from);
    DAG_swap_contents(to, type == DAG_CURVE_2 ? uint32_t(DAG_CURVE) : type, copies);
    MO_copy_node_attributes(from, to);
    DAG_update_trim_info(to);
    return true;
}

}  // namespace

extern constinit const DAG_Contents DAG_splineContents = {
    .free = freeRecords,
    .belongTo = [](Dag_node* node, void*) { DAG_relink_spline_surfaces(node); },
    .bytes = bytesOfRecords,
    .copy = copyRecords,
};
