/*
 * Keeps, object by object, which control vertices a soft modification moves and which follow, with
 * the place each began at and the one it was given. Vertices are named by keys, and a key looks
 * its position up in the node each time, so a record can outlast its vertex. A target is built for
 * an instance and filled by select and follow; retire sets the followers aside, where follow finds
 * them again, and rebase starts from the present positions. Groups of bodies number their vertices
 * as one sequence, and a construction point can stand on a keyed vertex.
 */
#include "bodies/soft_modification.h"

#include <algorithm>

#include "bodies/subdiv.h"
#include "nurbs/curves/forms.h"
#include "scene/shapes/geometry.h"

using Place = qxLinear::Point;  // not a construction point

namespace qxDMD {

// Membership goes by instance, while containsNode goes by node alone.
bool AdjacentSubdivGroup::add(const DagNodeInstance& body) {
    if (!Subdiv::get(body.node()) || std::ranges::count(m_members, body)) return false;
    m_members.push_back(body);
    return true;
}

bool AdjacentSubdivGroup::containsNode(const Dag_node* node) const {
    return std::ranges::any_of(m_members, [=](const auto& member) { return member.node() == node; });
}

int AdjacentSubdivGroup::numVertices() const {
    int count = 0;
    for (const DagNodeInstance& member : m_members)
        if (const Subdiv* body = Subdiv::get(member.node())) count += body->getControlCage().vertexCount();
    return count;
}

// Adds up the counts of the members before this one, then the vertices present below the given
// number. If 8 vertices come before and the cage has 0, 2 and 3 but no 1, vertex 3 gets 8 + 1 + 0
// + 1 = 10.
std::optional<int> AdjacentSubdivGroup::vertexNumber(const DagNodeInstance& object, int32_t vertex) const {
    int number = 0;
    for (const DagNodeInstance& member : m_members) {
        const Subdiv* body = Subdiv::get(member.node());
        // Skipped here as in numVertices, so that both count the same members.
        if (!body) continue;
        const Subdiv::Cage& cage = body->getControlCage();
        if (!(member == object)) {
            number += cage.vertexCount();
            continue;
        }
        if (!cage.hasVertex(vertex)) return std::nullopt;
        for (int32_t v = 0; v < vertex; ++v) number += cage.hasVertex(v);
        return number;
    }
    return std::nullopt;
}

namespace SoftMod {

std::optional<Kind> kindOf(const Dag_node* node) {
    if (Subdiv::get(node)) return Kind::Subdivs;
    if (DAG_get_zq_surface(node)) return Kind::Surfaces;
    if (DAG_get_zq_spline(node)) return Kind::Curves;
    return std::nullopt;
}

std::optional<Place> CVKey::position() const {
    if (const Subdiv* body = Subdiv::get(node)) {
        const Subdiv::Cage& cage = body->getControlCage();
        return cage.hasVertex(u) ? std::optional(cage.vertex(u)) : std::nullopt;
    }
    // The upper bounds are tested below, so negative numbers must be out before anything is
    // indexed. A curve ignores v otherwise.
    if (u < 0 || v < 0) return std::nullopt;
    if (const zq_surface* surface = DAG_get_zq_surface(node))
        return u < surface->u.cvCount() && v < surface->v.cvCount() ? std::optional(Place(surface->cv(u, v)))
                                                                    : std::nullopt;
    const zq_spline* curve = DAG_get_zq_spline(node);
    return curve && u < curve->cvCount() ? std::optional(Place(curve->cv(u))) : std::nullopt;
}

namespace {

/// Where vertices have gone, they stay where they were.
template <class Records>
void beginAnew(Records& records) {
    for (auto& [key, record] : records) {
        // Both are copied before the reset, which clears the work state and a follower's distances
        // as well.
        const auto base = key.position().value_or(record.base), current = record.current;
        record = {};
        record.base = base, record.current = current;
    }
}

}  // namespace

// A curve with 7 vertices gives {7, 0}; a node that is neither curve nor surface gives {0, 0}.
static std::array<int, 2> countsOf(const Dag_node* node) {
    if (const zq_surface* surface = DAG_get_zq_surface(node))
        return {surface->u.cvCount(), surface->v.cvCount()};
    const zq_spline* curve = DAG_get_zq_spline(node);
    return {curve ? curve->cvCount() : 0, 0};
}

Target::Target(const DagNodeInstance& object)
    : instance(object),
      kind(kindOf(object.node())),
      counts(countsOf(object.node())),
      toWorld(object.worldMatrix()),
      toObject(object.inverseWorldMatrix()) {
    // An object of no kind has an empty optional here, which equals neither value, so both flags
    // stay false.
    if (kind == Kind::Surfaces) {
        const zq_surface* surface = DAG_get_zq_surface(object.node());
        isClosedU = surface->u.form == ZQ_FORM_CLOSED, isClosedV = surface->v.form == ZQ_FORM_CLOSED;
    } else if (kind == Kind::Curves) {
        const zq_spline* curve = DAG_get_zq_spline(object.node());
        isClosedU = curve->form != ZQ_FORM_PERIODIC && zq_q_bs_clsd(curve);
    }
}

bool Target::hasItsVertices() const {
    // Compares counts, not places: a surface that went from 4 by 4 to 5 by 4 fails, one whose
    // vertices have merely moved passes.
    return countsOf(instance.node()) == counts;
}

void Target::select(std::span<const CVKey> keys) {
    selected.insert(keys.begin(), keys.end());
    // Goes through all that is selected, not just the new keys. Records that exist stay as they
    // are; a key without a vertex stays selected without a record, and gets one in a later call if
    // the vertex is there by then.
    for (const CVKey& key : selected)
        if (const auto place = key.position()) active.try_emplace(key, ActiveData{{*place, *place, {}}});
}

bool Target::follow(const DagNodeInstance& object, std::span<const CVKey> keys) {
    if (!kind || !(object == instance)) return false;
    for (const CVKey& key : keys) {
        const auto place = key.position();
        if (!place || selected.contains(key) || passive.contains(key)) continue;
        const auto before = former.find(key);
        // A vertex that followed before gets its old `current` back, but its base is where it is
        // now. The entry then leaves `former`, so that a later retire can store a new one.
        const Place current = before == former.end() ? *place : before->second.current;
        if (before != former.end()) former.erase(before);
        passive.emplace(key, PassiveData{{*place, current, {}}, {}, {}});
    }
    // Earlier followers count too, so this can be true when none of the keys was added.
    return !passive.empty();
}

// Only the place survives: base and current both become the last current one, and work state and
// distances are dropped. A vertex that is gone counts as having retired there too.
void Target::retire() {
    for (const auto& [key, record] : passive)
        former.try_emplace(
            key, FormerData{{record.current, record.current, {}}, key.position().value_or(record.current)});
    passive.clear();
}

void Target::rebase() {
    beginAnew(active);
    beginAnew(passive);
}

void Description::addTarget(std::shared_ptr<Target> target) {
    // Read before the move, since the order in which the arguments of emplace are evaluated isn't
    // fixed.
    Dag_node* node = target->instance.node();
    targets.emplace(node, std::move(target));
    changed.send();
}
void Description::clearTargets() {
    targets.clear();
    changed.send();
}
size_t Description::selectedCount() const {
    size_t count = 0;
    for (const auto& [node, target] : targets) count += target->selected.size();
    return count;
}
size_t Description::passiveCount() const {
    size_t count = 0;
    for (const auto& [node, target] : targets) count += target->passive.size();
    return count;
}

}  // namespace SoftMod

// For a body, the point is evaluated again whenever its cage changes.
SoftModPoint::SoftModPoint(const DagNodeInstance& object, const SoftMod::CVKey& key)
    : GroundedPoint(object, true), m_key(key) {
    if (Subdiv* body = Subdiv::get(key.node))
        body->cageChanged.connect(&m_client, [this] { placeChanged(); });
    placeChanged();
}

SoftModPoint* SoftModPoint::of(const Point& point) {
    return dynamic_cast<SoftModPoint*>(point.base().get());
}

std::optional<GroundedPoint::Spot> SoftModPoint::evaluate() const {
    // The key is put together anew with the instance's present node, and the position, which is in
    // the object's space, is then taken to the world.
    const auto place = SoftMod::CVKey{instance().node(), m_key.u, m_key.v}.position();
    return place ? std::optional(Spot{*place * instance().worldMatrix(), {}}) : std::nullopt;
}

}  // namespace qxDMD
