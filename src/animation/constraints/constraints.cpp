#include "animation/constraints/constraints.h"

#include <algorithm>
#include <forward_list>
#include <map>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "animation/constraints/goals.h"
#include "animation/item_life.h"
#include "animation/skeletons/chains.h"
#include "animation/skeletons/joints.h"
#include "animation/skeletons/poses.h"
#include "base/os/memory.h"
#include "base/replays.h"
#include "base/signals.h"
#include "construction/dependence.h"
#include "events/deletions.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "scene/copies/copies.h"
#include "scene/flags.h"
#include "scene/hanging/hangers.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/places/local_axes.h"
#include "scene/places/placement.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

// ---- A node that follows others

namespace {

constinit bool isEnabled = true;

struct Uses {
    std::map<uint64_t, MO_constraint_s*>
        byAge;        ///< the eldest first. Those that the history holds are listed, too.
    size_t tied = 0;  ///< how many it doesn't hold
};
std::unordered_map<const Dag_node*, Uses> usesOf;  ///< by destination

/// Hangs on the node, once it had a constraint.
class Follower final : public Dependent {
 public:
    explicit Follower(Dag_node* node) : m_node(node) { all.insert(this); }
    ~Follower() override { all.erase(this); }

    bool isThere() const override { return !m_constraints.empty() && !DAG_is_deleted(m_node); }

    void tie(MO_constraint_s* constraint) {
        if (m_constraints.empty()) {
            // It may be taken away from there.
            m_ownPlace.emplace_front(*this, DependenceLink::Reads, m_node, nullptr);
            m_ownPlace.emplace_front(*this, DependenceLink::Makes, m_node, nullptr);
        }
        const bool returns = m_constraints.empty();
        m_constraints.insert(constraint);
        findDestinationOf(constraint);
        if (returns) graph().wake(*this);  // without any it may have fallen asleep
    }
    void release(MO_constraint_s* constraint) {
        m_constraints.erase(constraint);
        m_destinations.erase(constraint);
        m_changed.erase(constraint);
        m_released.push_back(constraint->number);
        touch();
        if (!m_constraints.empty()) return;
        m_ownPlace.clear();
        settle();  // nothing is left to do. Recorded, so that the last constraint comes back with what it has done
    }
    /// It has another one, or none any more. The node follows anew.
    void findDestinationOf(MO_constraint_s* constraint) {
        m_destinations.erase(constraint);
        if (constraint->destination)
            m_destinations.try_emplace(constraint, *this, DependenceLink::Reads, constraint->destination,
                                       constraint);
        lookAgainAt(constraint);
    }
    /// It wants something else now, or its destination is elsewhere.
    void lookAgainAt(MO_constraint_s* constraint) {
        if (m_constraints.contains(constraint)) m_changed.insert(constraint);
        touch();
    }
    const CN_Constraints& constraints() const { return m_constraints; }

    static inline std::unordered_set<Follower*> all;

 private:
    struct Input : DependenceLink {
        Input(Follower& follower, Role role, const Dag_node* node, MO_constraint_s* constraint)
            : DependenceLink(follower, role, node), constraint(constraint) {}
        MO_constraint_s* const constraint;  ///< null for the node itself
    };

    bool mayRun() const override { return isEnabled; }
    bool goesRound() const override { return true; }
    void inputChanged(const DependenceLink& input) override {
        if (MO_constraint_s* constraint = static_cast<const Input&>(input).constraint)
            m_changed.insert(constraint);
    }
    void run() override {
        const qxHearthBase::RecordsStay stay;
        lookFromHere();
        for (const int32_t number : std::exchange(m_released, {})) m_wishes.changed(number);
        std::erase_if(m_changed, [&](MO_constraint_s* each) {
            CN_constraint_apply(*each);
            m_wishes.changed(each->number);
            return !each->destination || !DAG_is_deleted(each->destination);  // else it may come back
        });
        const auto place = CN_point_goal(m_wishes.get());
        bool isMoved = place && DU_set_world_position(m_node, *place);
        lookFromHere();
        const CN_Wishes wishes = m_wishes.get();
        if (const auto frame = CN_orientation_goal(wishes))
            isMoved |= mo_lcl_axes_align(m_node, *frame, wishes.aimAxes);
        if (isMoved && AN_get_joint(m_node)) {
            const DagTransform wanted = DAG_transform_get(m_node);
            AN_set_rotation_fields(m_node, wanted.rotation);
            AN_set_vector_fields(m_node, wanted.translation);
        }
        if (isMoved) MSG_send_dag_modified(m_node);
    }

    void lookFromHere() {
        const qxLinear::Point here = MO_get_world_rotate_pivot(m_node);
        if (std::exchange(m_place, here) != here) m_wishes.nodeMoved();
    }

    Dag_node* const m_node;
    CN_Constraints m_constraints;
    std::forward_list<Input> m_ownPlace;
    std::unordered_map<const MO_constraint_s*, Input> m_destinations;
    // For the next run to look at
    std::unordered_set<MO_constraint_s*> m_changed;
    std::vector<int32_t> m_released;  ///< their numbers

    CN_WishSum m_wishes{m_constraints};
    qxLinear::Point m_place;  ///< of the node, as the wishes know it
};

Follower* followerAt(const Dag_node* node) {
    const Hanger* hanger = DAG_find_hanger(node, HL_CONSTRAINTS);
    return hanger ? static_cast<Follower*>(hanger->data) : nullptr;
}

Follower& makeFollower(Dag_node* node) {
    if (Follower* known = followerAt(node)) return *known;
    auto* follower = new Follower(node);
    node->hangers = insert_hanger(node->hangers, HL_CONSTRAINTS, -1, follower);
    return *follower;
}

void lookAgainAt(MO_constraint_s* constraint) {
    if (Follower* follower = followerAt(constraint->source)) follower->lookAgainAt(constraint);
}

// ---- Life

void markTarget(Dag_node* node) {
    const auto uses = usesOf.find(node);
    if (node) DAG_set_constraint_target(node, uses != usesOf.end() && uses->second.tied > 0);
}

void setDestination(MO_constraint_s& constraint, Dag_node* destination) {
    Dag_node* const before = std::exchange(constraint.destination, destination);
    if (const auto uses = usesOf.find(before); uses != usesOf.end()) {
        uses->second.byAge.erase(constraint.age);
        if (constraint.isTied) --uses->second.tied;
        if (uses->second.byAge.empty()) usesOf.erase(uses);
    }
    if (destination) {
        Uses& uses = usesOf[destination];
        uses.byAge.emplace(constraint.age, &constraint);
        if (constraint.isTied) ++uses.tied;
        CN_hold_place(constraint);
    }
    markTarget(before);
    markTarget(destination);
}

void freeConstraint(MO_constraint_s* constraint) {
    AI_item_gone({ITEM_CONSTRAINT, constraint});
    setDestination(*constraint, nullptr);
    qxHearthBase::undoForget(constraint);
    qx::freeRecord(constraint);
}

/// Ties a node by a constraint, or lets it go.
class TieCommand final : public ModelCommand<TieCommand> {
 public:
    TieCommand(qxUndo::Group* group, MO_constraint_s* constraint, bool ties)
        : ModelCommand(group),
          m_source(this, constraint->source),
          m_constraint(this, constraint),
          m_ties(ties) {}
    ~TieCommand() override {
        if (m_ties ? lastWasUndoIt() : lastWasDoIt()) freeConstraint(m_constraint);
    }
    bool apply() override { return put(m_ties); }
    bool undo() override { return put(!m_ties); }

 private:
    bool put(bool isTied) {
        Follower& follower = makeFollower(m_source);
        if (!isTied) api_notify_constraint_deleted(m_constraint);
        isTied ? follower.tie(m_constraint) : follower.release(m_constraint);
        if (std::exchange(m_constraint->isTied, isTied) != isTied)
            if (const auto uses = usesOf.find(m_constraint->destination); uses != usesOf.end())
                uses->second.tied += isTied ? 1 : size_t(-1);
        DAG_set_xflag_0002(m_source, !follower.constraints().empty());
        markTarget(m_constraint->destination);
        MSG_send_dag_modified_constraint(m_source);
        return true;
    }

    Touched<Dag_node> m_source;
    Touched<MO_constraint_s> m_constraint;
    bool m_ties;
};

MO_constraint_s* newConstraint(const MO_constraint_s& like, Dag_node* source, int number) {
    static constinit uint64_t last = 0;
    auto* constraint = qx::newRecord<MO_constraint_s>();
    constraint->age = ++last;
    qx::copyFields(like, *constraint);
    constraint->kind = like.kind;
    constraint->parameters = like.parameters;
    constraint->number = number;
    constraint->source = source;
    setDestination(*constraint, like.destination);
    return constraint;
}

MO_constraint_s* tie(const MO_constraint_s& like, Dag_node* source) {
    const CN_Constraints& others = CN_node_constraints(source);
    MO_constraint_s* constraint =
        newConstraint(like, source, others.empty() ? 1 : (*others.begin())->number + 1);
    CN_constraint_apply(*constraint);
    const qxHearthBase::RecordsStay stay;
    qxHearthBase::runCommand<TieCommand>(constraint, true);
    const bool isThere = constraint->isTied && !DAG_is_deleted(source);
    return isThere ? constraint : nullptr;  // or a handler deleted it
}

/// One that isn't tied to a place on the destination.
MO_constraint_s* findBetween(const Dag_node* source, const Dag_node* destination, CN_Kind kind) {
    const auto isMeant = [=](const MO_constraint_s* each) {
        return each->isTied && !each->parameters && each->kind == kind && each->source == source &&
               each->destination == destination;
    };
    const CN_Constraints& ofSource = CN_node_constraints(source);
    const auto uses = usesOf.find(destination);
    if (uses == usesOf.end()) return nullptr;
    // Either may have very many, but hardly both.
    const auto& towards = uses->second.byAge;
    if (ofSource.size() < towards.size()) {
        const auto found = std::ranges::find_if(ofSource, isMeant);
        return found == ofSource.end() ? nullptr : *found;
    }
    const auto found = std::ranges::find_if(towards | std::views::values, isMeant).base();
    return found == towards.end() ? nullptr : found->second;
}

}  // namespace

void announceChange(MO_constraint_s* constraint) {
    const ShapePlace& held = constraint->held.place();
    if (constraint->uv[0] != held.u() || constraint->uv[1] != held.v()) CN_hold_place(*constraint);
    lookAgainAt(constraint);
    MSG_send_dag_modified_constraint(constraint->source);
}

MO_constraint_s* CN_make_constraint(CN_Kind kind, Dag_node* source, Dag_node* destination, int parameters) {
    Dag_node* const held = source && destination && !DU_has_type17_curve_below(source)
                               ? IK_constrained_node(source, kind == CN_Kind::Point)
                               : nullptr;
    if (!held || held == destination) return nullptr;
    if (MO_constraint_s* known = parameters ? nullptr : findBetween(held, destination, kind)) return known;
    MO_constraint_s wanted;
    wanted.kind = kind;
    wanted.destination = destination;
    wanted.parameters = parameters;
    return tie(wanted, held);
}

void CN_constraint_delete(MO_constraint_s* constraint) {
    if (constraint) qxHearthBase::runCommand<TieCommand>(constraint, false);
}

void CN_copy_constraints(const Dag_node* from, Dag_node* to) {
    if (!to || from == to) return;
    const CN_Constraints constraints = CN_node_constraints(from);
    for (auto each = constraints.rbegin(); each != constraints.rend(); ++each)
        if ((*each)->destination && (*each)->destination != to) tie(**each, to);
}

void CN_restore_constraint(const MO_constraint_s& stored, bool isSettled) {
    if (!stored.source || stored.source == stored.destination) return;
    qxHearthBase::runCommand<TieCommand>(newConstraint(stored, stored.source, stored.number), true);
    if (isSettled) makeFollower(stored.source).settle();
}

bool CN_is_settled(const Dag_node* node) {
    const Follower* follower = followerAt(node);
    return !follower || !follower->isStale();
}

namespace {

bool setAxis(MO_constraint_s* constraint, int axis, int32_t MO_constraint_s::*field,
             int32_t MO_constraint_s::*other, int fallback) {
    if (!constraint || constraint->kind != CN_Kind::Aim || axis < 0 || axis > 2) return false;
    const qxHearthBase::RecordsStay stay;
    if (constraint->*other == axis) change(constraint, other, axis == 1 ? fallback : 1);
    change(constraint, field, axis);
    return true;
}

}  // namespace

bool CN_set_aim_axis(MO_constraint_s* constraint, int axis) {
    return setAxis(constraint, axis, &MO_constraint_s::aimAxis, &MO_constraint_s::upAxis, 2);
}
bool CN_set_up_axis(MO_constraint_s* constraint, int axis) {
    return setAxis(constraint, axis, &MO_constraint_s::upAxis, &MO_constraint_s::aimAxis, 0);
}

// ---- Finding them

const CN_Constraints& CN_node_constraints(const Dag_node* node) {
    static const CN_Constraints none;
    const Follower* follower = DAG_get_xflag_0002(node) ? followerAt(node) : nullptr;
    return follower ? follower->constraints() : none;
}

std::vector<MO_constraint_s*> CN_constraints_towards(const Dag_node* node) {
    std::vector<MO_constraint_s*> uses;
    if (!DAG_get_constraint_target(node)) return uses;
    for (const auto& [age, each] : usesOf[node].byAge)
        if (each->isTied && !DAG_is_deleted(each->source)) uses.push_back(each);
    return uses;
}

MO_constraint_s* CN_next(const MO_constraint_s* constraint) {
    if (!constraint) return nullptr;
    const CN_Constraints& all = CN_node_constraints(constraint->source);
    const auto next = all.upper_bound(const_cast<MO_constraint_s*>(constraint));
    return next == all.end() ? nullptr : *next;
}

bool CN_node_is_turned(const Dag_node* node) {
    return std::ranges::any_of(CN_node_constraints(node),
                               [](const MO_constraint_s* each) { return each->kind != CN_Kind::Point; });
}

std::string CN_constraint_name(const MO_constraint_s* constraint) {
    if (!constraint) return {};
    static constexpr const char* kNames[] = {"Point", "Orientation", "Aim"};
    const std::string kind = kNames[static_cast<int>(constraint->kind) - 1];
    if (!constraint->parameters) return kind;
    return "UV " + kind + (constraint->number > 1 ? "#" + std::to_string(constraint->number) : "");
}

bool DU_has_type17_curve_below(Dag_node* node) {
    bool isFound = false;
    if (node)
        DAG_for_each_below(node, [&](const Dag_node* each) { isFound |= DAG_get_type(each) == DAG_CURVE_2; });
    return isFound;
}

// ---- What happens around them

bool CN_set_enabled(bool enabled) {
    if (Dependence* graph = enabled ? VO_getDependence() : nullptr) graph->wake();
    return std::exchange(isEnabled, enabled);
}

namespace {

/// The places on a shape are on another node now, or nowhere.
void moveUses(Dag_node* from, Dag_node* to) {
    const auto known = usesOf.find(from);
    if (known == usesOf.end()) return;
    for (const auto& [age, each] : std::map(known->second.byAge)) {
        if (to && !each->parameters) continue;
        setDestination(*each, to);
        if (each->isTied) followerAt(each->source)->findDestinationOf(each);
    }
}

void onNodeDeleted(int, Dag_node* node) {
    for (MO_constraint_s* each : CN_node_constraints(node)) api_notify_constraint_deleted(each);
}

/// Its pivot or its axes have changed: it follows by them, and others follow them.
void onFrameChanged(Dag_node* node) {
    if (Follower* own = followerAt(node)) own->touch();
    for (MO_constraint_s* each : CN_constraints_towards(node)) lookAgainAt(each);
}

/// Places on it go along, with an undo or redo once all of the shape is back.
void onShapeChanged(int, Dag_node* node) {
    if (!DAG_get_constraint_target(node)) return;
    const auto follow = [=] {
        for (MO_constraint_s* each : CN_constraints_towards(node)) CN_follow_shape(*each);
    };
    VO_undo_is_active() ? qxUndo::whenReplayedOnce(node, follow) : follow();
}

void onListModified(int, int kind, void* item, MSG_NodeRoutine routine, void* data) {
    if (kind != ITEM_NODE || !isEnabled) return;
    for (const MO_constraint_s* each : CN_constraints_towards(static_cast<Dag_node*>(item)))
        if (routine(data, each->source)) MSG_send_list_modified_nodes(ITEM_NODE, each->source, routine, data);
}

/// Nodes of the copy that is being made, each behind its original.
std::vector<std::pair<const Dag_node*, Dag_node*>> copied;

}  // namespace

void CN_release_constraints(Hanger* hanger) {
    auto* follower = static_cast<Follower*>(hanger->data);
    const CN_Constraints constraints = follower->constraints();
    delete follower;
    for (MO_constraint_s* each : constraints) {
        api_notify_constraint_deleted(each);
        freeConstraint(each);
    }
}

void CN_listen() {
    MSG_connect_dag_deleted(onNodeDeleted);
    MSG_connect_dag_destroyed([](int, Dag_node* node) { moveUses(node, nullptr); });
    // Also when that is taken back
    MSG_connect_dag_instanced([](int, Dag_node* node, Dag_node* instance) { moveUses(node, instance); });

    MSG_connect_dag_modified_geometry(onShapeChanged);
    MSG_connect_dag_replace_geometry_pre([](int, Dag_node* node, int sameRange) {
        for (MO_constraint_s* each : CN_constraints_towards(node)) each->held.prepareReplacement(sameRange);
    });
    MSG_connect_dag_replace_geometry(onShapeChanged);
    MSG_connect_dag_pivot_modified([](int, Dag_node* node) { onFrameChanged(node); });
    MSG_connect_local_axes_modified([](int, Dag_node* node) { onFrameChanged(node); });
    MSG_connect_joint_modified([](int, Dag_node* node) { onFrameChanged(node); });
    MSG_connect_list_modified_nodes(onListModified);
    DAG_signal_node_copied().connect([](const Dag_node* from, Dag_node* to, const MO_DupOptions*) {
        if (!CN_node_constraints(from).empty()) copied.emplace_back(from, to);
    });
    DAG_signal_copy_made().connect([](const Dag_node*, Dag_node*, const MO_DupOptions*) {
        for (const auto& [from, to] : std::exchange(copied, {}))
            if (!DAG_is_deleted(to)) CN_copy_constraints(from, to);
    });
}

void VO_mergeConstraints(VO_Merge& merge) {
    for (Follower* follower : Follower::all)
        if (&follower->graph() == merge.source.dependence.get()) follower->moveTo(*VO_getDependence());
}
