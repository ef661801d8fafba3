#include "commands/references.h"

#include <algorithm>
#include <span>

#include "application/application.h"
#include "bodies/cage_parts.h"
#include "commands/commands.h"
#include "commands/places_on.h"
#include "construction/contacts/pick_item.h"
#include "construction/cross_sections.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/displayables.h"
#include "events/deletions.h"
#include "events/events.h"
#include "picking/pick_lists.h"
#include "references/placements.h"
#include "scene/node.h"
#include "scene/shapes/surface_curves.h"

using Role = DependenceLink::Role;
using enum DependenceLink::Role;

// ---- Things

CommandThing::CommandThing(const MoContact& c) {
    if (!c.isValid()) return;
    node = c.node();
    if (c.contact().type == MO_CmdContact::CurveOnSurface) curve = c.contact().curve;
    // Programs may hold on to it.
    contact = std::shared_ptr<const MoContact>(new MoContact(c), [](const MoContact* last) {
        api_notify_contact_deleted(last);
        delete last;
    });
}

CommandThing::CommandThing(const DagNodeInstance& i) : node(i.node()) {
    if (i.node() && !MO_dag_path_is_empty(i.path())) instance = std::make_shared<DagNodeInstance>(i);
}

CommandThing::CommandThing(const qxDMD::CageParts& parts) : node(parts.body), cage(parts.cage()) {}

const Dag_path* CommandThing::path() const {
    if (contact) return contact->instance().path();
    return instance ? instance->path() : nullptr;
}

void CommandThing::replaceNode(const Dag_node* from, Dag_node* to) {
    if (node == from) node = to;
    if (contact) {
        auto moved = std::make_shared<MoContact>(*contact);
        moved->replaceNode(from, to);
        contact = std::move(moved);
    }
    if (instance) {
        auto moved = std::make_shared<DagNodeInstance>(*instance);
        moved->replaceNode(from, to);
        instance = std::move(moved);
    }
}

CommandThing::CommandThing(const qxDMD::PickItem& item) {
    const MoContact picked(item);
    if (picked.isValid() && picked.xyzCurve(false))
        *this = picked;
    else if (VO_Displayable* shown = item.asKind72())
        *this = shown;
    else
        *this = item.instance();
}

bool CommandThing::operator==(const CommandThing& other) const {
    // Parts of one curve are the same thing, but for who moves each along it.
    const bool isPartMeant = (isSameInput || other.isSameInput) && contact && other.contact;
    if (curve && curve == other.curve && isPartMeant) return contact->sameRecord(other.contact.get());
    if (curve || other.curve) return curve == other.curve;
    if (cage || other.cage) return cage == other.cage;
    const auto isOnFreeCurve = [](const CommandThing& t) { return t.contact && t.contact->isFreeCurve(); };
    if (isOnFreeCurve(*this) || isOnFreeCurve(other))
        return node == other.node &&
               (!contact || !other.contact || contact->instance() == other.contact->instance());
    if (contact || other.contact) return contact && other.contact && contact->sameRecord(other.contact.get());
    if (instance && other.instance && *instance != *other.instance) return false;
    return node == other.node && referenceGeometry == other.referenceGeometry &&
           displayable == other.displayable && cloud == other.cloud && point == other.point;
}

namespace {

/// As a whole, or with a group above it.
bool isNodePicked(const Dag_node* node) {
    for (; node; node = DAG_get_parent(node))
        if (PK_is_picked(ITEM_NODE, node, DAG_get_parent(node))) return true;
    return false;
}

}  // namespace

bool CommandThing::isPicked() const {
    if (curve) {
        Dag_node* surface = MO_cos_get_surface_node(curve);
        return PK_is_picked(ITEM_CURVE_ON_SURFACE, curve, surface) || isNodePicked(surface);
    }
    if (displayable) return PK_is_picked(ITEM_DISPLAYABLE, displayable, DISP_ground_node(displayable));
    if (referenceGeometry) return referenceGeometry->isPicked();
    return isNodePicked(node);
}

// ---- Entries

MO_CmdReference::MO_CmdReference(MO_Command& c, Role r, CommandThing thing)
    : CommandThing(std::move(thing)), command(c), role(r) {
    const bool makesCurveAlone = r == Makes && curve;
    if (node && !makesCurveAlone) m_links.emplace_front(c, cage ? Names : r, node);
    if (cage) m_links.emplace_front(c, r, cage);
    if (curve) m_links.emplace_front(c, r, curve);
    for (const void* other :
         {static_cast<const void*>(displayable), static_cast<const void*>(cloud),
          static_cast<const void*>(referenceGeometry), static_cast<const void*>(point.get())})
        if (other) m_links.emplace_front(c, r, other);
    if (displayable && r == Reads) displayableGrounds.emplace(c, displayable);
    if (point) {
        followPoint();
        point->changed.connect(&m_client, [this](qxDMD::Point*) {
            followPoint();
            command.touch();
            qxHearthBase_set_update_pending();
        });
    }
    if (r == Makes) return;
    const Dag_node* const ground = curve && !node ? MO_cos_get_surface_node(curve) : nullptr;
    if (ground) {
        // There may be thousands on it, and each event there goes through its links.
        const MO_CmdReference* const newest = c.constructors;
        const bool isShared = newest && newest->m_surface && newest->m_surface->isWith(ground);
        m_surface = isShared ? newest->m_surface : std::make_shared<const DependenceLink>(c, r, ground);
    }
    if (c.row.traits & kReadsCurvesOnSurfaces && !cage)
        if (const Dag_node* const watched = node ? node : ground) m_links.emplace_front(c, Watches, watched);
    if (const Dag_path* way = path())
        for (const Dag_node* group : way->nodes) m_links.emplace_front(c, r, group);
}

void MO_CmdReference::followPoint() {
    m_grounds.clear();
    if (const auto ground = qxDMD::pointAs<const qxDMD::GroundedPoint>(point->base()))
        ground->addLinks(m_grounds, command, ComesBehind);
}

namespace {

MO_CmdReference*& listOf(MO_Command& command, Role role) {
    return role == Reads ? command.constructors : command.targets;
}

bool isOnSurface(const CommandThing& thing) {
    return thing.contact && !thing.contact->isFreeCurve();
}

/// The list runs from the newest to the oldest, and the entry comes before this one.
MO_CmdReference* add(MO_Command& command, Role role, CommandThing thing, MO_CmdReference* older) {
    MO_CmdReference* entry =
        VO_ll_insert(listOf(command, role), new MO_CmdReference(command, role, std::move(thing)), older);
    if (isOnSurface(*entry)) ++command.contactCount;
    MO_note_place(*entry);
    MSG_send_cmd_dag_ref_created(&command, &listOf(command, role), entry);
    return entry;
}

void remove(MO_CmdReference* entry) {
    MO_CmdReference*& list = listOf(entry->command, entry->role);
    MSG_send_cmd_dag_ref_deleting(&entry->command, &list, entry);
    VO_ll_remove(list, entry);
    api_notify_command_ref_deleted(entry);
    if (isOnSurface(*entry)) --entry->command.contactCount;
    MO_forget_place(*entry);
    delete entry;
}

/// What a thing is found by. Places on a node don't count.
const void* objectOf(const CommandThing& thing) {
    if (thing.curve) return thing.curve;
    if (thing.node) return thing.node;
    if (thing.displayable) return thing.displayable;
    if (thing.cloud) return thing.cloud;
    if (thing.point) return thing.point.get();
    return thing.referenceGeometry;
}

MO_CmdReference* find(MO_Command& command, Role role, const CommandThing& thing) {
    if (!Dependence::areLinked(command, objectOf(thing), role)) return nullptr;
    MO_CmdReference* entry = listOf(command, role);
    while (entry && objectOf(*entry) != objectOf(thing)) entry = entry->next;
    return entry;
}

void clear(MO_Command& command, Role role) {
    while (MO_CmdReference* entry = listOf(command, role)) remove(entry);
}

/// Also where that only matters to who draws the contact.
bool isSameEntry(const CommandThing& a, const CommandThing& b) {
    return a == b && a.needsTessellation == b.needsTessellation && !a.instance == !b.instance &&
           (a.contact && b.contact ? *a.contact == *b.contact : a.contact == b.contact);
}

/// Mostly few have come or gone, and the others needn't be linked anew.
void set(MO_Command& command, Role role, const std::vector<CommandThing>& things) {
    std::vector<MO_CmdReference*> entries;
    for (auto* entry = VO_ll_last(listOf(command, role)); entry; entry = entry->prev)
        entries.push_back(entry);
    std::vector<const CommandThing*> wanted;
    for (const CommandThing& thing : things)
        if (thing) wanted.push_back(&thing);

    const auto isSame = [](const MO_CmdReference* entry, const CommandThing* thing) {
        return isSameEntry(*entry, *thing);
    };
    const auto [entry, thing] = std::ranges::mismatch(entries, wanted, isSame);
    MO_CmdReference* const older = entry == entries.begin() ? nullptr : entry[-1];
    std::span<MO_CmdReference*> present(entry, entries.end());
    std::span<const CommandThing*> next(thing, wanted.end());
    while (!present.empty() && !next.empty() && isSame(present.back(), next.back()))
        present = present.first(present.size() - 1), next = next.first(next.size() - 1);

    std::vector<MO_CmdReference*> gone;
    std::span<const CommandThing*> missing = next;
    for (MO_CmdReference* each : present)
        if (!missing.empty() && isSame(each, missing.front()))
            missing = missing.subspan(1);
        else
            gone.push_back(each);
    if (!missing.empty()) gone.assign(present.begin(), present.end());
    for (MO_CmdReference* each : gone) remove(each);
    if (missing.empty()) return;
    MO_CmdReference* last = older;
    for (const CommandThing* each : next) last = add(command, role, *each, last);
}

}  // namespace

// ---- Lists

MO_CmdReference* MO_cmd_add_constructor(MO_Command* command, CommandThing thing, Unique unique) {
    if (!command || !thing) return nullptr;
    if (unique == Unique::Yes) {
        if (MO_CmdReference* known = find(*command, Reads, thing)) {
            known->needsTessellation |= thing.needsTessellation;
            return nullptr;
        }
    }
    return add(*command, Reads, std::move(thing), command->constructors);
}

MO_CmdReference* MO_cmd_add_target(MO_Command* command, CommandThing thing) {
    if (!command || !thing || (!thing.contact && find(*command, Makes, thing))) return nullptr;
    return add(*command, Makes, std::move(thing), command->targets);
}

void MO_cmd_remove_constructor(MO_Command* command, const CommandThing& thing) {
    MO_CmdReference* entry = command ? find(*command, Reads, thing) : nullptr;
    if (entry) remove(entry);
}
void MO_cmd_remove_target(MO_Command* command, const CommandThing& thing) {
    MO_CmdReference* entry = command ? find(*command, Makes, thing) : nullptr;
    if (entry) remove(entry);
}

void MO_cmd_forget(MO_Command* command, const void* record) {
    const auto names = [=](const MO_CmdReference& entry) {
        if (entry.node == record || entry.curve == record) return true;
        const Dag_path* path = entry.path();
        if (path && std::ranges::find(path->nodes, record) != path->nodes.end()) return true;
        return objectOf(entry) == record;
    };
    for (MO_CmdReference* list : {command->constructors, command->targets})
        for (MO_CmdReference* entry : VO_ll_items(list))
            if (names(*entry)) remove(entry);
    command->object->forget(record);
    command->madePast.erase(record);
}

void MO_cmd_add_parts(MO_Command* command, Dag_node* node) {
    DAG_for_each_below(node, [=](Dag_node* part) {
        CommandThing thing = part;
        thing.isPart = true;
        if (!Dependence::areLinked(*command, part, Makes)) MO_cmd_add_constructor(command, std::move(thing));
    });
}

void MO_cmd_clear_references(MO_Command* command) {
    if (!command) return;
    clear(*command, Reads);
    clear(*command, Makes);
}

void MO_cmd_set_references(MO_Command* command, const std::vector<CommandThing>& constructors,
                           const std::vector<CommandThing>& targets) {
    if (!command) return;
    set(*command, Reads, constructors);
    set(*command, Makes, targets);
}

// ---- Questions

namespace {

bool isLinked(const MO_Command* command, const void* thing, Role role) {
    return command && thing && Dependence::areLinked(*command, thing, role);
}

}  // namespace

bool MO_cmd_is_constructor(const MO_Command* command, const Dag_node* node) {
    return isLinked(command, node, Reads);
}
bool MO_cmd_is_constructor(const MO_Command* command, const MO_Curve_on_Surface* curve) {
    return isLinked(command, curve, Reads);
}
bool MO_cmd_is_constructor(const MO_Command* command, const VO_Displayable* displayable) {
    return isLinked(command, displayable, Reads);
}

bool MO_cmd_is_target(const MO_Command* command, const Dag_node* node, bool throughCurves) {
    if (isLinked(command, node, Makes)) return true;
    if (!throughCurves) return false;
    const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(node);
    while (curve && !isLinked(command, curve, Makes)) curve = curve->next;
    return curve;
}
bool MO_cmd_is_target(const MO_Command* command, const MO_Curve_on_Surface* curve) {
    return isLinked(command, curve, Makes);
}
bool MO_cmd_is_target(const MO_Command* command, const VO_Displayable* displayable) {
    return isLinked(command, displayable, Makes);
}
