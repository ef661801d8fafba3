#include "commands/deform/soft_modification.h"

#include <algorithm>
#include <optional>

#include "application/undo.h"
#include "bodies/soft_mod_work.h"
#include "bodies/subdiv.h"
#include "bodies/subdiv_edits.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "events/events.h"
#include "scene/node.h"
#include "system/user_messages.h"

using qxDMD::Subdiv;
namespace SoftMod = qxDMD::SoftMod;

namespace {

const CommandRow row(SoftModification::kNumber, kPlainCommand, makeCommand<SoftModification>);

}  // namespace

template class CommandOf<SoftModification>;

SoftModification::SoftModification(std::shared_ptr<SoftMod::Description> given)
    : description(std::move(given)) {
    if (description)
        description->changed.connect(&m_client, [this] {
            if (command()) declare();
        });
}

void SoftModification::declare() {
    std::vector<CommandThing> objects;
    if (description)
        for (const auto& [node, target] : description->targets) objects.emplace_back(node);
    MO_cmd_set_references(command(), objects, objects);
}

bool SoftModification::ownsElement(const qxDMD::CageParts& parts) const {
    const auto found =
        description ? description->targets.find(parts.body) : decltype(description->targets.end()){};
    const Subdiv* body = Subdiv::get(parts.body);
    if (!body || !description || found == description->targets.end()) return false;
    const SoftMod::Target& target = *found->second;
    const auto isIts = [&](int32_t v) {
        const SoftMod::CVKey key{parts.body, v, 0};
        return target.active.contains(key) || target.passive.contains(key);
    };
    const Subdiv::Cage& cage = body->getControlCage();
    return std::ranges::any_of(parts.vertices, isIts) ||
           std::ranges::any_of(parts.edges,
                               [&](int32_t e) { return isIts(cage.from(e)) || isIts(cage.to(e)); }) ||
           std::ranges::any_of(parts.faces,
                               [&](int32_t f) { return std::ranges::any_of(cage.corners(f), isIts); });
}

// ---- Its end

void SoftModification::endBecauseOf(const Dag_node* node) {
    api_prompt_printf("SoftMod history was deleted because %s was modified\n", node->name.c_str());
    command()->isExplicit = false;
    MO_cmd_delete(command());
}

void SoftModification::onDagModified(Dag_node* node) {
    if (holds(node) && !VO_undo_is_active()) endBecauseOf(node);
}

void SoftModification::onGeometryModified(Dag_node* node) {
    const bool isLost = holds(node) && !description->targets.at(node)->hasItsVertices();
    if (isLost && !VO_undo_is_active()) endBecauseOf(node);
}
bool SoftModification::onNewParameters(Dag_node* node, const NewParameters& now) {
    const bool haveOtherNumbers = now.areSwapped || now.isReversed(false) || now.isReversed(true);
    if (holds(node) && haveOtherNumbers && !VO_undo_is_active()) endBecauseOf(node);
    return false;
}

void SoftModification::forget(const void* record) {
    if (!description) return;
    std::erase_if(description->targets, [=](const auto& its) { return its.first == record; });
    const auto isIts = [=](const auto& work) { return work.object.node() == record; };
    if (description->slide) std::erase_if(description->slide->all, isIts);
    if (description->nuv) std::erase_if(description->nuv->all, isIts);
}

namespace {

template <class IsTouched>
void endThoseOf(const Dag_node* node, IsTouched isTouched) {
    if (!node || VO_undo_is_active()) return;
    const CommandsInUse inUse;
    for (MO_Command* command : MO_cmd_users(node, NodeUse::Read)) {
        auto* its = dynamic_cast<SoftModification*>(command->object.get());
        if (its && its->holds(node) && isTouched(*its->description->targets.at(const_cast<Dag_node*>(node))))
            its->endBecauseOf(node);
    }
}

/// Its vertices keep their numbers, and so do all faces.
void onRemapped(qxDMD::SubdivRemapping* remapping) {
    if (!remapping) return;
    endThoseOf(remapping->body, [&](const SoftMod::Target& target) {
        const auto staysAt = [&](const auto& entry) {
            const qxDMD::SubdivRemapping::Target same{remapping->body, entry.first.u};
            return remapping->find(remapping->vertices, entry.first.u) == same;
        };
        return !std::ranges::all_of(target.active, staysAt) ||
               !std::ranges::all_of(target.passive, staysAt) ||
               std::ranges::any_of(remapping->faces,
                                   [](const auto& face) { return face.first != face.second.number; });
    });
}

}  // namespace

void MO_soft_modifications_listen() {
    MSG_connect_subdiv_remapping(onRemapped);
    MSG_connect_dag_apply_transform([](int, Dag_node* node, const double(*)[4]) {
        endThoseOf(node, [](const SoftMod::Target&) { return true; });
    });
}

// ---- Files

namespace {

/// A vertex with what is known of it. The rest follows from the scene.
struct StoredVertex {
    int32_t u = 0, v = 0;
    bool isActive = false;
    SoftMod::CVData its;
    bool isFormer = false;
    qxLinear::Point retired{0., 0., 0.};
    std::optional<double> distances[2];
};
template <class Io>
void fields(Io& io, StoredVertex& vertex) {
    SoftMod::CVData& its = vertex.its;
    io(vertex.u, vertex.v, vertex.isActive, its.base, its.current);
    io.chunk();
    io(its.work.index, its.work.firstFlag, its.work.secondFlag, its.work.vectors);
    io(vertex.isFormer, vertex.retired);
    for (std::optional<double>& distance : vertex.distances) {
        bool isKnown = distance.has_value();
        double value = distance.value_or(0);
        io(isKnown, value);
        distance = isKnown ? std::optional(value) : std::nullopt;
    }
}

std::vector<StoredVertex> verticesOf(const SoftMod::Target& target) {
    std::vector<StoredVertex> vertices;
    for (const auto& [key, its] : target.active) vertices.push_back({key.u, key.v, true, its, false, {}, {}});
    for (const auto& [key, its] : target.passive)
        vertices.push_back({key.u, key.v, false, its, false, {}, {its.firstDistance, its.secondDistance}});
    for (const auto& [key, its] : target.former)
        vertices.push_back({key.u, key.v, false, its, true, its.retired, {}});
    return vertices;
}

void enter(const StoredVertex& vertex, SoftMod::Target& target) {
    const SoftMod::CVKey key{target.instance.node(), vertex.u, vertex.v};
    if (!key.isValid()) return;
    if (vertex.isActive)
        target.selected.insert(key), target.active[key] = {vertex.its};
    else if (vertex.isFormer)
        target.former[key] = {vertex.its, vertex.retired};
    else
        target.passive[key] = {vertex.its, vertex.distances[0], vertex.distances[1]};
}

template <class Group>
void writeGroups(ioWriteContext& io, const std::vector<std::shared_ptr<Group>>& groups) {
    io(uint64_t(groups.size()));
    for (const auto& group : groups) group->write(io);
}
template <class Group>
void readGroups(ioReadContext& io, std::vector<std::shared_ptr<Group>>& groups) {
    for (size_t count = io.getCount(); count > 0; --count)
        groups.emplace_back(std::make_shared<Group>())->read(io);
}

template <class Io, class Work>
void passWork(Io& io, std::shared_ptr<Work>& work) {
    bool isThere = work != nullptr;
    io(isThere);
    if (!isThere) return work.reset();
    if (!work) work = std::make_shared<Work>();
    io(*work);
}

}  // namespace

void SoftModification::write(ioWriteContext& io) const {
    CommandOf::write(io);
    io(uint64_t(description ? description->targets.size() : 0));
    if (!description) return;
    for (const auto& [node, target] : description->targets) {
        std::vector<StoredVertex> vertices = verticesOf(*target);
        io.writeReference(node);
        io(vertices);
    }
    io.chunk();
    io(description->vector, description->flag);
    for (const auto& [node, target] : description->targets) io(target->instance);
    io.chunk();
    writeGroups(io, description->surfaceGroups);
    writeGroups(io, description->curveGroups);
    writeGroups(io, description->subdivGroups);
    passWork(io, description->slide);
    passWork(io, description->nuv);
}

void SoftModification::read(ioReadContext& io) {
    CommandOf::read(io);
    description = std::make_shared<SoftMod::Description>();
    std::vector<std::pair<Dag_node*, std::vector<StoredVertex>>> stored;
    for (size_t count = io.getCount(); count > 0; --count) {
        auto& [node, vertices] = stored.emplace_back();
        node = io.getReference<Dag_node>();
        io(vertices);
    }
    io.chunk();
    io(description->vector, description->flag);
    for (const auto& [node, vertices] : stored) {
        DagNodeInstance instance;  // older files have none
        io(instance);
        if (!SoftMod::kindOf(node)) continue;
        auto target =
            std::make_shared<SoftMod::Target>(instance.node() == node ? instance : DagNodeInstance(node));
        for (const StoredVertex& vertex : vertices) enter(vertex, *target);
        description->addTarget(std::move(target));
    }
    io.chunk();
    readGroups(io, description->surfaceGroups);
    readGroups(io, description->curveGroups);
    readGroups(io, description->subdivGroups);
    passWork(io, description->slide);
    passWork(io, description->nuv);
}
