/*
 * Gives programs a handle on a graph, whether it sits in the scene as a command or not. m_object
 * is the graph in use; m_own holds it only while it has no history, and setConstructionHistory()
 * moves it between the two by copying. Setters go through edit() or takeOver(), which involve the
 * command if there is one, while getters read m_object directly. A graph also points back to its
 * handle and deletes it at its own end, so that pointer must be cleared whenever the two part.
 */
#include "vorel/VantorCommand.h"

#include <algorithm>

#include "api/core/messages/updates.h"
#include "base/text.h"
#include "bridge/graph_command.h"
#include "commands/commands.h"
#include "commands/recording.h"

using qxVantor::GraphCommand;

namespace qxVantor {
// Emptied before the delete, so that the handle's destructor no longer finds itself in the graph.
ProgramsView::~ProgramsView() {
    delete std::exchange(view, nullptr);
}
}  // namespace qxVantor

MoVantorCmd::MoVantorCmd(int kind)
    : m_own(std::make_unique<GraphCommand>()), m_object(m_own.get()), m_kind(kind) {}
// The handle of a graph that is a command already: it owns nothing, and its kind is 1 for
// kPlayerNumber and 0 otherwise.
MoVantorCmd::MoVantorCmd(GraphCommand* object)
    : m_object(object), m_kind(object->command()->row.number == GraphCommand::kPlayerNumber) {}
// The graph may have another handle by now, and that one has to stay.
MoVantorCmd::~MoVantorCmd() {
    if (m_object->programs.view == this) m_object->programs.view = nullptr;
}

// ---- Its place in the scene

bool MoVantorCmd::hasHistory() const {
    // A graph held here has no place in the scene, and a command may exist without being there,
    // such as one that waits for a redo.
    return !m_own && m_object->command()->isThere();
}

// Returns whether the graph has a history afterwards, which isn't always what was asked for.
bool MoVantorCmd::setConstructionHistory(bool on) {
    if (on == hasHistory()) return on;
    if (on) {
        if (m_kind < 0 || m_kind > 1) return false;
        if (!m_own) {  // the one that waits for a redo goes without it
            m_own = std::make_unique<GraphCommand>(*m_object);
            m_object->programs.view = nullptr;
            m_object = m_own.get();
        }
        // The command gets another copy. m_own stays until that is installed, so a failure leaves
        // the handle as it was.
        auto object = std::make_unique<GraphCommand>(*m_own);
        // Taken now, because the move below empties `object`.
        GraphCommand* const installed = object.get();
        MO_Command* command =
            MO_cmd_add(m_kind == 0 ? GraphCommand::kNumber : GraphCommand::kPlayerNumber, std::move(object));
        if (!command || !MO_cmd_install(command)) return MO_cmd_free(&command), false;
        // Frees the graph that m_object still points to, so the next line has to follow at once.
        m_own.reset();
        m_object = installed;
        m_object->programs.view = this;
        return true;
    }
    MO_Command* command = m_object->command();
    // Has to be copied before the command goes, since its graph goes with it.
    m_own = std::make_unique<GraphCommand>(*m_object);
    // Otherwise freeing the command would delete the handle of its graph, which is this very
    // object.
    m_object->programs.view = nullptr;
    m_object = m_own.get();
    if (MO_cmd_uninstall(command)) MO_cmd_free(&command);
    return false;
}

int MoVantorCmd::execute() {
    const ModelEdit whole;  // who reads its results follows
    return hasHistory() ? MO_cmd_execute(m_object->command()) : -1;
}
void MoVantorCmd::markForRerun() {
    if (hasHistory()) MO_cmd_modified(m_object->command());
}

template <class Edit>
void MoVantorCmd::edit(Edit edit) {
    // Without history the graph is changed directly. With it, MO_cmd_edit() says which object to
    // change, so an edit must use its argument and not m_object.
    if (!hasHistory()) return edit(*m_object);
    MO_cmd_edit(m_object->command(), [&](BaseCommand& object) {
        edit(static_cast<GraphCommand&>(object));
        return true;
    });
}

// ---- What it was told

MoVantorCmd::Uuid MoVantorCmd::getId() const {
    return m_object->session;
}
std::wstring MoVantorCmd::getScriptPath() const {
    return strUtil::toWString(m_object->script);
}
void MoVantorCmd::setScriptPath(const std::wstring& path) {
    edit([&](GraphCommand& graph) { graph.script = strUtil::toUtf8(path); });
}
bool MoVantorCmd::hasScript() const {
    return !m_object->script.empty();
}

qxVantor::InputNodes MoVantorCmd::getInputNodes() const {
    qxVantor::InputNodes nodes;
    for (const qxVantor::GraphInput& input : m_object->inputs) nodes.push_back(inputNode(input));
    return nodes;
}
void MoVantorCmd::setInputNodes(const qxVantor::InputNodes& nodes) {
    // Null nodes are left out, and the old inputs are replaced as a whole.
    std::vector<qxVantor::GraphInput> inputs;
    for (const auto& node : nodes)
        if (node) inputs.push_back(graphInput(*node));
    edit([&](GraphCommand& graph) { graph.inputs = inputs; });
}
void MoVantorCmd::addInputNode(std::shared_ptr<qxVantor::InputNode> node) {
    if (!node) return;
    edit([&](GraphCommand& graph) {
        // An id occurs once at most: adding "a" to "a", "b" replaces it and leaves "b", "a".
        std::erase_if(graph.inputs, [&](const auto& input) { return input.id == node->getId(); });
        graph.inputs.push_back(graphInput(*node));
    });
}
void MoVantorCmd::removeInputNode(const Uuid& id) {
    edit([&](GraphCommand& graph) {
        std::erase_if(graph.inputs, [&](const auto& input) { return input.id == id; });
    });
}

// ---- What it has made

MoVantorCmd::Contexts MoVantorCmd::getResults() const {
    // Keyed by the result's id. An entry arises only with its first object that is still there, so
    // results whose objects are all gone are missing.
    Contexts contexts;
    for (const qxVantor::GraphResult& result : m_object->results)
        for (const qxVantor::GraphShape& shape : result.shapes) {
            const auto add = [&](qxVantor::GraphObject object) {
                if (object.isThere())
                    contexts[result.id].push_back(
                        std::make_shared<qxVantor::SceneContext>(std::move(object)));
            };
            if (shape.group || shape.nodes.size() < 2)
                add(graphObject(shape));
            else  // older files have no group for them
                for (const auto& node : shape.nodes)
                    add(qxVantor::graphObject(qxDMD::PickItem(DagNodeInstance(node.value))));
        }
    return contexts;
}
MoVantorCmd::Contexts MoVantorCmd::getHiddenInputs() const {
    std::vector<qxVantor::HiddenObject> all;
    for (const qxVantor::GraphResult& result : m_object->results)
        all.insert(all.end(), result.hidden.begin(), result.hidden.end());
    // One lookup serves all results, and results that hide the same object share its context.
    // Objects that aren't found are left out.
    std::map<qxVantor::HiddenObject, std::shared_ptr<qxVantor::EntityContext>> known;
    for (const auto& [object, item] : qxVantor::findObjects(all))
        if (qxVantor::GraphObject found = qxVantor::graphObject(item))
            known.emplace(object, std::make_shared<qxVantor::SceneContext>(std::move(found)));
    Contexts contexts;
    for (const qxVantor::GraphResult& result : m_object->results)
        for (const qxVantor::HiddenObject& hidden : result.hidden)
            if (const auto context = known.find(hidden); context != known.end())
                contexts[result.id].push_back(context->second);
    return contexts;
}
std::vector<MoVantorCmd::Uuid> MoVantorCmd::getResultIds() const {
    std::vector<Uuid> ids;
    // Asks what the graph has noted, not what is still in the scene, so an id may come back that
    // getResults() doesn't have.
    for (const qxVantor::GraphResult& result : m_object->results)
        if (!result.shapes.empty()) ids.push_back(result.id);
    std::ranges::sort(ids);
    return ids;
}
bool MoVantorCmd::hasResults() const {
    return !getResultIds().empty();
}
bool MoVantorCmd::hasResultsWithoutHiddenInputs() const {
    // The first test is needed because all_of() is true for an empty list.
    return hasResults() &&
           std::ranges::all_of(m_object->results, [](const auto& result) { return result.hidden.empty(); });
}
void MoVantorCmd::removeResult(const Uuid& id) {
    if (!hasHistory()) return;
    const ModelEdit whole;
    // Made before the change and alive until the end, so it spans the removal.
    const CommandRecorder recorder(*m_object->command());
    m_object->removeResult(id);
}

MoVantorCmd::Groups MoVantorCmd::getResultGroups() const {
    Groups groups;
    for (const qxVantor::GraphResult& result : m_object->results)
        if (Dag_node* const group = result.group)
            groups[result.id] = std::make_shared<qxVantor::SceneContext>(
                qxVantor::graphObject(qxDMD::PickItem(DagNodeInstance(group))));
    return groups;
}

/// Calls `take(result, value)` for all results, with null for those that the map hasn't.
template <class Map, class Take>
void MoVantorCmd::takeOver(const Map& map, Take take) {
    // Optional because only a graph in the scene has a command to record. It starts before the
    // first change and lasts to the end.
    std::optional<CommandRecorder> recorder;
    if (hasHistory()) recorder.emplace(*m_object->command());
    auto& results = m_object->results;
    // Ids that are new get an empty result first, so the loop below can treat all alike. With A
    // and B known and B and C in the map, C is added, A is given null, and B and C get their
    // values.
    for (const auto& [id, value] : map)
        if (std::ranges::find(results, id, &qxVantor::GraphResult::id) == results.end())
            results.emplace_back().id = id;
    for (qxVantor::GraphResult& result : results) {
        const auto found = map.find(result.id);
        take(result, found == map.end() ? nullptr : &found->second);
    }
    // Shapes, hidden inputs and group are set by separate calls, so a result goes only when all
    // three are empty.
    std::erase_if(results, [](const qxVantor::GraphResult& result) {
        return result.shapes.empty() && result.hidden.empty() && !result.group;
    });
    if (hasHistory()) MO_cmd_install(m_object->command());  // it names other things now
}

void MoVantorCmd::setResults(const Contexts& all) {
    takeOver(all, [](qxVantor::GraphResult& result, const Contexts::mapped_type* contexts) {
        result.shapes.clear();
        for (size_t i = 0; contexts && i < contexts->size(); ++i) {
            // A context that names nothing whole in the scene, such as a vertex, gives an empty
            // shape and is dropped below.
            qxVantor::GraphShape shape = graphShape(qxVantor::graphObject((*contexts)[i]));
            const bool isWhole = !shape.nodes.empty() || shape.entity || shape.group;
            if (isWhole) result.shapes.push_back(std::move(shape));
        }
    });
}
void MoVantorCmd::setHiddenInputs(const Contexts& all) {
    takeOver(all, [](qxVantor::GraphResult& result, const Contexts::mapped_type* contexts) {
        std::vector<qxVantor::ContextInfo> infos;
        for (size_t i = 0; contexts && i < contexts->size(); ++i)
            if ((*contexts)[i]) infos.push_back((*contexts)[i]->getContextInfo());
        // With no contexts the list is empty, which clears what the result had hidden before.
        result.hidden = qxVantor::hiddenObjects(infos);
    });
}
void MoVantorCmd::setResultGroups(const Groups& groups) {
    takeOver(groups, [](qxVantor::GraphResult& result, const Groups::mapped_type* group) {
        const qxVantor::GraphObject object = group ? qxVantor::graphObject(*group) : qxVantor::GraphObject();
        // Anything but a plain group that is still there counts as none, and the result loses the
        // group it had.
        const bool isGroup = object.isThere() && object.kind == qxVantor::GeometryContextType::Group;
        result.group.value = isGroup ? object.node->value : nullptr;
    });
}

std::vector<std::string> MoVantorCmd::getMessages() const {
    return m_object->messages;
}
std::set<MoVantorCmd::Uuid> MoVantorCmd::getAddedInputNodes() const {
    return m_object->addedInputs;
}
std::set<MoVantorCmd::Uuid> MoVantorCmd::getRemovedInputNodes() const {
    return m_object->removedInputs;
}

// ---- For all graphs

void MoVantorCmd::setWaitHandler(std::function<bool()> goOn) {
    // Shared by all graphs. An empty function becomes a null pointer, because calling it would
    // throw.
    GraphCommand::goOn = goOn ? std::make_shared<const std::function<bool()>>(std::move(goOn)) : nullptr;
}
void MoVantorCmd::setScriptLocator(
    std::function<bool(const std::wstring& path, bool& flag, std::wstring& newPath)> locator) {
    GraphCommand::locator = std::move(locator);
}
bool MoVantorCmd::getLocatorFlag() const {
    return m_object->locatorFlag;
}
void MoVantorCmd::setLocatorFlag(bool flag) {
    m_object->locatorFlag = flag;
}
bool MoVantorCmd::resolveScriptPath() {
    return m_object->findScript();
}

namespace qxVantor {

MoVantorCmd* asVantorCmd(MO_Command* command) {
    // Null both for no command and for commands of another class, so callers can pass any they
    // have.
    auto* graph = command ? dynamic_cast<GraphCommand*>(command->object.get()) : nullptr;
    return graph ? graph->programsView() : nullptr;
}

VantorCommands getAllVantorCommands() {
    VantorCommands graphs;
    // Commands with kPlayerNumber are left out, though asVantorCmd() would give a handle for them
    // too.
    for (MO_Command* command : MO_commands())
        if (command->row.number == GraphCommand::kNumber) graphs.push_back(asVantorCmd(command));
    return graphs;
}

MoVantorCmd* GraphCommand::programsView() {
    // Made at the first request and the same from then on. It belongs to the graph, so callers
    // mustn't delete it.
    if (!programs.view) programs.view = new MoVantorCmd(this);
    return programs.view;
}

}  // namespace qxVantor
