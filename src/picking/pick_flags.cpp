#include "picking/pick_flags.h"

#include <algorithm>
#include <unordered_set>
#include <utility>
#include <vector>

#include "base/report.h"
#include "events/events.h"
#include "nurbs/records.h"
#include "picking/part_marks.h"
#include "picking/pick_lists.h"
#include "scene/flags.h"
#include "scene/reference_kinds.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/walks/cv_walker.h"
#include "scene/walks/iterators.h"
#include "universe/universe.h"

using qxDMD::PickItem;

namespace {

/// Nodes that got marks since all were last worked out. Those that have left the scene may not exist any more.
std::vector<Dag_node*> markedNodes;
constinit size_t listedBefore = 0;  ///< when all marks were last worked out
std::unordered_set<const Dag_node*> goneNodes;

constinit bool isPending = false;
constinit bool isRunning = false;
constinit bool isAllOld = false;  ///< more is wrong with the marks than what was picked and unpicked since
// Marks that come from several picks: of instances, and of what follows picked things.
constinit bool haveInstanceMarks = false, haveRelatedMarks = false;

bool hasPartMarks(const Dag_node* node) {
    return DAG_test_state(node, DAG_STATE_PICK_CHANGED);
}
bool hasMarks(const Dag_node* node) {
    return node->pickWord || hasPartMarks(node);
}

/// What nodes looked like before marks were worked out, for those that may look different now.
struct Before {
    Dag_node* node;
    uint32_t word;
    bool hadPartMarks;
};
std::vector<Before> before;

/// Only while marks are worked out: the node is among them.
constexpr uint32_t kIsNoted = 0x1000000;

void note(Dag_node* node) {
    if (node->pickWord & kIsNoted) return;
    before.push_back({node, node->pickWord, hasPartMarks(node)});
    node->pickWord |= kIsNoted;
}
void mark(Dag_node* node, uint32_t bits) {
    if (bits & PICK_INSTANCE) haveInstanceMarks = true;
    if (bits & (PICK_RELATED | PICK_ABOVE_RELATED)) haveRelatedMarks = true;
    note(node);
    node->pickWord |= bits;
}
void count(Dag_node* node, uint32_t picks) {
    note(node);
    node->pickWord += picks;
}
void unmark(Dag_node* node, uint32_t bits, uint32_t picks) {
    note(node);
    node->pickWord = (node->pickWord & ~bits) - picks;
}
void markAsHoldingParts(Dag_node* node) {
    note(node);
    countPartOf(node);
    node->state |= DAG_STATE_PICK_CHANGED;
}

/// Sets the marks that follow from picked items, one after the other.
class Marking {
 public:
    ~Marking() { countUpwards(); }
    Marking() = default;
    Marking(const Marking&) = delete;
    Marking& operator=(const Marking&) = delete;

    void add(const Pick_item& item);
    void addNode(const Pick_item& item, uint32_t picked, uint32_t below);

 private:
    void addIsoparm(const Pick_item& item);
    void addPart(const Pick_item& item);
    void addCamera(const Pick_item& item);

    void count(Dag_node* node, const Pick_item* item = nullptr);
    void countUpwards();

    void followRelations(Dag_node* top);
    void markRelated(Dag_node* node);
    void markMembers(Dag_node* cluster);

    // Picks of parts of one node come in thousands: the way to the root is gone once for all of them.
    Dag_node* m_node = nullptr;
    const Pick_item* m_item = nullptr;  ///< null: wherever the node appears
    uint32_t m_count = 0;

    const Dag_node* m_followed = nullptr;
};

// ---- Counts, for a node and all that it lies in

bool haveSamePlace(const Pick_item* a, const Pick_item* b) {
    const bool isBound = a && a->isBoundToPath;
    if (isBound != (b && b->isBoundToPath)) return false;
    return !isBound || MO_dag_path_equal(a->dagPath(), b->dagPath());
}

void Marking::count(Dag_node* node, const Pick_item* item) {
    if (m_node != node || !haveSamePlace(m_item, item)) countUpwards();
    m_node = node;
    m_item = item;
    ++m_count;
}

void Marking::countUpwards() {
    const bool isBound = m_item && m_item->isBoundToPath;
    if (isBound && m_node) {
        if (MO_dag_path_is_empty(m_item->dagPath())) {
            if (Dag_node* group = DAG_get_first_instance(m_node->parent)) mark(group, PICK_INSTANCE);
        } else {
            for (Dag_node* node : m_item->dagPath()->nodes)
                if (DAG_is_instanced(node)) mark(node, PICK_INSTANCE);
        }
    }
    for (TcIteratorDagInstancesUp at(m_node); at.notAtEnd(); at.next()) {
        Dag_node* node = at.currentNode();
        if (isBound && !(DAG_is_instanced(node) && DAG_is_pick_instance_marked(node))) continue;
        ::count(node, m_count);
        if (DAG_is_instanced(node)) mark(node, PICK_INSTANCE);
    }
    m_node = nullptr;
    m_item = nullptr;
    m_count = 0;
}

// ---- Nodes

void Marking::addNode(const Pick_item& item, uint32_t picked, uint32_t below) {
    Dag_node* node = item.dagNode();
    if (DAG_is_instanced(node)) mark(node, PICK_INSTANCE);
    if (node->pickWord & picked) return;
    mark(node, picked);
    const bool isActive = picked == PICK_ACTIVE;
    if (isActive) count(node->parent);
    DAG_for_each_below(node, [&](Dag_node* each) {
        if (each == node) return;
        mark(each, DAG_is_instanced(each) ? below | PICK_INSTANCE : below);
        if (isActive) ::count(each, 1);
    });
    followRelations(node);
}

// ---- Parts

/// What a pick of each kind does besides marking the part.
struct PartRule {
    int32_t kind;
    bool hasMarks;      ///< the node draws them
    bool hasRelations;  ///< others follow the part
    bool isBound;       ///< it can be picked at one place alone
    void (*mark)(const PickItem& item);
};

zq_cnode* curveVertex(const PickItem& item) {
    return static_cast<zq_cnode*>(item.object());
}
zq_snode* surfaceVertex(const PickItem& item) {
    return static_cast<zq_snode*>(item.object());
}
void markNothing(const PickItem&) {}

constexpr PartRule kPartRules[] = {
    {DAG_CURVE, true, false, true,
     [](const PickItem& item) { markWholeSpline(DAG_get_zq_spline(item.owner()), MARK_SPAN); }},
    {DAG_FACE, false, false, true, markNothing},
    {DAG_CURVE_2, false, false, true, markNothing},
    {DAG_LIGHT, false, false, false, markNothing},
    {DAG_CLUSTER, false, false, false, markNothing},
    {DAG_TEXTURE, false, false, false, markNothing},
    {DAG_HANDLE, false, false, false, markNothing},
    {ITEM_CURVE_EDIT_POINT, true, true, true,
     [](const PickItem& item) {
         markVertex(curveVertex(item), MARK_EDIT_POINT);
         markSpansAround(curveVertex(item));
     }},
    {ITEM_SURFACE_EDIT_POINT, true, false, true,
     [](const PickItem& item) { markVertex(surfaceVertex(item), MARK_EDIT_POINT); }},
    {ITEM_CURVE_CV, true, true, true,
     [](const PickItem& item) {
         markVertex(curveVertex(item), MARK_VERTEX);
         markHull(curveVertex(item));
     }},
    {ITEM_SURFACE_CV, true, true, true,
     [](const PickItem& item) {
         markVertex(surfaceVertex(item), MARK_VERTEX);
         markHull(surfaceVertex(item));
     }},
    {ITEM_CURVE_PART, true, false, true, markNothing},
    {ITEM_CURVE_ON_SURFACE, true, false, true, markNothing},
    {ITEM_CURVE_ON_SURFACE_CV, true, false, true,
     [](const PickItem& item) { markVertex(curveVertex(item), MARK_EDIT_POINT); }},
    {ITEM_WIRE, true, false, true, markNothing},
    {ITEM_TRIM_EDGE, true, false, true, markNothing},
    {ITEM_KEY_POINT, true, false, true, markNothing},
    {ITEM_POLYGON, true, false, true, markNothing},
    {ITEM_MESH_VERTEX, true, false, true, markNothing},
    {ITEM_BLEND_CURVE, true, true, true,
     [](const PickItem& item) {
         markWholeSpline(DAG_get_zq_spline(item.owner()), MARK_SPAN | MARK_VERTEX | MARK_EDIT_POINT);
     }},
    {ITEM_SUBDIV_VERTEX, true, true, true, markNothing},
    {ITEM_SUBDIV_EDGE, true, true, true, markNothing},
    {ITEM_SUBDIV_FACE, true, true, true, markNothing},
};

const PartRule* ruleOf(int32_t kind) {
    const PartRule* rule = std::ranges::find(kPartRules, kind, &PartRule::kind);
    return rule == std::end(kPartRules) ? nullptr : rule;
}

void Marking::add(const Pick_item& item) {
    if (item.kind() == ITEM_NODE) return addNode(item, PICK_ACTIVE, PICK_BELOW_ACTIVE);
    if (item.kind() == ITEM_CAMERA) return addCamera(item);
    if (item.kind() & ITEM_ISO_KINDS) return addIsoparm(item);
    if (DAG_pick_has_marks(item.kind())) addPart(item);
}

void Marking::addPart(const Pick_item& item) {
    const PartRule* rule = ruleOf(item.kind());
    if (!rule)
        return rptError("Invalid type of item in dag_set_pick_item_flags(): 0x%x\n",
                        static_cast<unsigned>(item.kind()));
    if (rule->hasRelations) followRelations(item.owner());
    count(item.owner(), rule->isBound ? &item : nullptr);
    if (rule->hasMarks) markAsHoldingParts(item.owner());
    rule->mark(item);
}

void Marking::addIsoparm(const Pick_item& item) {
    const int32_t kind = item.kind() & ITEM_ISO_KINDS, number = item.kind() & ~ITEM_ISO_KINDS;
    const bool isV = kind == ITEM_ISO_V_AT_CV || kind == ITEM_ISO_ALONG_V;
    const bool isRow = kind == ITEM_ISO_ALONG_U || kind == ITEM_ISO_ALONG_V;
    count(item.owner(), &item);
    markAsHoldingParts(item.owner());
    (isRow ? highlightRow : DAG_highlight_iso)(surfaceVertex(item), number, isV);
}

void Marking::addCamera(const Pick_item& item) {
    const auto* camera = static_cast<const AR_camera_info*>(item.object());
    for (Dag_node* node : {camera->eyeNode, camera->viewNode, camera->upNode}) count(node);
}

// ---- What follows a picked node or part: members of clusters, targets of constraints, chains of joints

void Marking::followRelations(Dag_node* top) {
    if (!top || top == m_followed) return;
    DAG_for_each_below(top, [this](Dag_node* node) {
        for (Dag_node* each : sceneAsks.followersOf(node)) markRelated(each);
        if (DAG_get_type(node) == DAG_CLUSTER) markMembers(node);
    });
    m_followed = top;
}

void markAbove(Dag_node* node) {
    for (TcIteratorDagInstancesUp at(node); at.notAtEnd(); at.next())
        mark(at.currentNode(), PICK_ABOVE_RELATED);
}

void Marking::markRelated(Dag_node* node) {
    if (!node || DAG_is_pick_related(node)) return;
    markAbove(node);
    DAG_for_each_below(node, [](Dag_node* each) { mark(each, PICK_RELATED); });
    node->pickWord &= ~PICK_ABOVE_RELATED;
    followRelations(node);
}

void Marking::markMembers(Dag_node* cluster) {
    haveRelatedMarks = true;
    for (DagCVWalker at(cluster); at.notAtEnd(); at.next()) {
        markAsHoldingParts(at.currentNode());
        if (const zq_cnode* cv = at.currentZqSplineCV()) {
            markVertex(cv, MARK_MEMBER);
            markHull(cv);
        } else if (const zq_snode* corner = at.currentZqSurfaceCV()) {
            markVertex(corner, MARK_MEMBER);
            markHull(corner);
        }
    }
    for (const DAG_ClusterMember& member : sceneAsks.membersOfCluster(cluster)) {
        if (member.kind == ITEM_NODE) {
            for (void* node : member.items) markRelated(static_cast<Dag_node*>(node));
            continue;
        }
        markAbove(member.node);
        if (DAG_get_first_trim_region(member.node)) markRelated(member.node);
    }
}

// ---- The marks of all that is picked, or of what was picked last

void takeMarksAway() {
    for (Dag_node* node : std::exchange(markedNodes, {})) {
        if (goneNodes.contains(node)) continue;
        note(node);
        node->pickWord = kIsNoted;
        node->state &= ~DAG_STATE_PICK_CHANGED;
    }
    goneNodes.clear();
    haveInstanceMarks = haveRelatedMarks = false;
    clearPartMarks();
}

/// One is above it, or below.
bool isAmongInstances(Dag_node* node) {
    bool isFound = false;
    for (const Dag_node* above = node; above; above = above->parent) isFound |= DAG_is_instanced(above);
    if (!isFound) DAG_for_each_below(node, [&](const Dag_node* each) { isFound |= DAG_is_instanced(each); });
    return isFound;
}

/// Undoes `addNode`, where no marks are shared.
void takeMarksAwayOf(Dag_node* picked) {
    unmark(picked, PICK_ACTIVE, 0);
    for (Dag_node* above = picked->parent; above; above = above->parent) unmark(above, 0, 1);
    DAG_for_each_below(picked, [picked](Dag_node* each) {
        if (each != picked) unmark(each, PICK_BELOW_ACTIVE, 1);
    });
}

/// The same for `addPart`.
void takeMarksAwayOf(const PickItem& part) {
    const PartRule* rule = ruleOf(part.kind());
    for (Dag_node* above = part.owner(); above; above = above->parent) unmark(above, 0, 1);
    const TakingMarksAway away;
    rule->mark(part);
    if (rule->hasMarks && countPartOf(part.owner()) == 0) part.owner()->state &= ~DAG_STATE_PICK_CHANGED;
}
bool areMarksCounted(const PickItem& part) {
    return ruleOf(part.kind());
}

bool isSurfaceVertex(int32_t kind) {
    return kind == ITEM_SURFACE_CV || kind == ITEM_SURFACE_EDIT_POINT || (kind & ITEM_ISO_KINDS);
}
bool isCurveVertex(int32_t kind) {
    return kind == ITEM_CURVE_CV || kind == ITEM_CURVE_EDIT_POINT || kind == ITEM_CURVE_ON_SURFACE_CV;
}

/// An edited spline lets go of control nodes, picked ones too, when somebody next asks for its nodes. That may not happen
/// while the lists are walked.
void settleControlNodes(const Pick_item* from, const std::vector<PickItem>& unpicked = {}) {
    std::vector<zq_spline*> splines;
    std::vector<zq_surface*> surfaces;
    const auto add = [](auto& list, auto* object) {
        if (list.empty() || list.back() != object) list.push_back(object);
    };
    const auto addOf = [&](const PickItem& item) {
        if (isCurveVertex(item.kind())) add(splines, curveVertex(item)->spline);
        if (isSurfaceVertex(item.kind())) add(surfaces, surfaceVertex(item)->surface);
    };
    for (const Pick_item* item = from; item; item = item->next) addOf(*item);
    std::ranges::for_each(unpicked, addOf);
    for (zq_spline* spline : splines)
        zq_cv_node(spline, 0);  // who asks for an end of all nodes compares all knots
    std::ranges::for_each(surfaces, zq_corner_node);
}

/// Null when all marks have to be worked out.
const PickChanges* changesToMark() {
    const PickChanges* changes = isAllOld ? nullptr : PK_unmarked_changes();
    if (!changes) return nullptr;
    const bool areAllPicked = changes->unpicked.empty() && changes->unpickedParts.empty();
    if (areAllPicked) return changes->first || changes->isMore ? changes : nullptr;
    const bool canBeTakenAway =
        !haveRelatedMarks &&
        (!haveInstanceMarks ||
         (changes->unpickedParts.empty() && std::ranges::none_of(changes->unpicked, isAmongInstances))) &&
        std::ranges::all_of(changes->unpickedParts, areMarksCounted);
    return canBeTakenAway ? changes : nullptr;
}

/// Picking and unpicking one thing after the other costs what the marks of each cost. False when all have to be worked out.
bool changeMarks() {
    if (const PickChanges* changes = changesToMark())
        settleControlNodes(changes->first, changes->unpickedParts);
    const PickChanges* changes = changesToMark();
    if (!changes) return false;
    for (Dag_node* node : changes->unpicked) takeMarksAwayOf(node);
    for (const PickItem& part : changes->unpickedParts) takeMarksAwayOf(part);
    const Pick_item* first = changes->first;
    PK_note_marked();
    Marking marking;
    for (const Pick_item* item = first; item; item = item->next) marking.add(*item);
    return true;
}

void setAllMarks() {
    takeMarksAway();
    settleControlNodes(PK_active_list());
    isAllOld = false;
    PK_note_marked();
    Marking marking;
    for (const Pick_item* item = PK_active_list(); item; item = item->next) marking.add(*item);
    for (const Pick_item* item = PK_current_list(); item; item = item->next)
        if (item->kind() == ITEM_NODE) marking.addNode(*item, PICK_CURRENT, PICK_BELOW_CURRENT);
}

void renewMarks() {
    isPending = false;
    const bool wereChanged = changeMarks();
    if (!wereChanged) setAllMarks();

    std::vector<Dag_node*> changed;
    for (const auto& [node, word, hadPartMarks] : std::exchange(before, {})) {
        node->pickWord &= ~kIsNoted;
        const bool isListed = wereChanged && (word || hadPartMarks);
        if (hasMarks(node) && !isListed) {
            markedNodes.push_back(node);
            goneNodes.erase(node);  // that was another one at the same address, or it has come back
        }
        if (node->pickWord != word || hadPartMarks || hasPartMarks(node)) changed.push_back(node);
    }
    // The list of marked nodes also names some that have none any more. That may not go on for ever.
    if (!wereChanged) listedBefore = markedNodes.size();
    if (markedNodes.size() > 2 * listedBefore + 1000) isAllOld = true;
    MSG_send_pick_flags_modified();
    for (Dag_node* node : changed)
        if (!goneNodes.contains(node)) MSG_send_dag_pick_flags_modified(node);
}

}  // namespace

bool DAG_pick_has_marks(int32_t kind) {
    return kind != DAG_POLYSET && kind != ITEM_IMAGE_PLANE && kind != ITEM_DISPLAYABLE &&
           !isOfReferences(kind);
}

void dag_send_pick_flags_modified() {
    isPending = true;
    if (isRunning) return;  // a listener picks: its turn comes when all have heard of this one
    isRunning = true;
    while (isPending) renewMarks();
    isRunning = false;
}

void DAG_refresh_all_pick_flags() {
    for (Dag_node* top = VO_getWorld(); top; top = top->next)
        DAG_for_each_below(top, [](Dag_node* node) {
            if (!hasMarks(node)) markedNodes.push_back(node);
            node->state |= DAG_STATE_PICK_CHANGED;
        });
    isAllOld = true;
    dag_send_pick_flags_modified();
}

bool DAG_flush_pick_list_modified() {
    if (PK_get_pick_state().mode != PickListMode::Active || !PK_get_change_count()) return true;
    PK_reset_change_count();
    MSG_send_pick_list_modified();
    return true;
}

void DAG_pick_flags_pending() {
    isPending = isAllOld = true;
}

void DAG_forget_pick_flags(Dag_node* node) {
    if (hasMarks(node)) isAllOld = true;
    node->pickWord = 0;
    node->state &= ~DAG_STATE_PICK_CHANGED;
    if (!markedNodes.empty() || isRunning) goneNodes.insert(node);
}

namespace {

void catchUp() {
    if (!isPending || isRunning) return;
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
}

}  // namespace

void DAG_pick_flags_listen() {
    const auto whenEnded = [](int, bool ended) {
        if (ended) catchUp();
    };
    MSG_connect_undo_called(whenEnded);
    MSG_connect_redo_called(whenEnded);
    MSG_connect_pre_refresh([](int) { catchUp(); });
    // What a vertex marks goes by the knots around it.
    MSG_connect_dag_modified_geometry([](int, Dag_node* node) { isAllOld |= hasPartMarks(node); });
    MSG_connect_cos_modified([](int, MO_Curve_on_Surface* curve) {
        isAllOld |= curve->surfaceNode && hasPartMarks(curve->surfaceNode);
    });
}

// ---- The kinds of things that may be picked

bool DAG_pick_mask_has(uint32_t bits) {
    return (PK_get_pick_state().mask & bits) == bits;
}
void DAG_pick_mask_add(uint32_t bits) {
    PickState state = PK_get_pick_state();
    state.mask |= bits;
    PK_set_pick_state(state);
}
bool DAG_pick_mask_is_empty() {
    return !PK_get_pick_state().mask;
}
bool DAG_pick_filter_is(int32_t filter) {
    return PK_get_pick_state().filter == filter;
}
bool DAG_pick_mode_is(int32_t mode) {
    return static_cast<int32_t>(PK_get_pick_state().mode) == mode;
}
