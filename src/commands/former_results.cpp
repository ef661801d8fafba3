#include "commands/former_results.h"

#include <algorithm>
#include <map>
#include <utility>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/directions.h"
#include "commands/moved_results.h"
#include "commands/recording.h"
#include "commands/results_of.h"
#include "scene/flags.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"
#include "system/nesting.h"

using qxLinear::AffineMatrix, qxLinear::Point;

namespace {

/// Groups and meshes stand where their nodes do.
StandingPlace placeOf(const MO_Command& command, Dag_node* result) {
    StandingPlace place = command_fields::placeOf(command, result);
    return place.points.empty() ? StandingPlace(DagNodeInstance(result).worldMatrix()) : place;
}

AffineMatrix inputToWorld(const MO_Command& command) {
    const DagNodeInstance first = MO_cmd_first_input(command);
    return first.isValid() ? MO_drawn_to_world(first) : AffineMatrix();
}

/// In the order of the command's fields
std::vector<Dag_node*> targetsOf(const MO_Command& command) {
    std::vector<Dag_node*> nodes;
    for (const MO_CmdReference* target = VO_ll_last(command.targets); target; target = target->prev)
        if (target->node && !target->curve) nodes.push_back(target->node);
    return nodes;
}

/// Without what the command changes in place
std::vector<Dag_node*> madeAmong(std::vector<Dag_node*> targets, const MO_Command& command) {
    std::unordered_set<const Dag_node*> inputs;
    for (const MO_CmdReference* input = command.constructors; input; input = input->next)
        inputs.insert(input->node);
    std::erase_if(targets, [&](const Dag_node* node) { return inputs.contains(node); });
    return targets;
}

std::vector<Dag_node*> resultsOf(const MO_Command& command) {
    return madeAmong(targetsOf(command), command);
}

class FormerResultsCommand final : public qxHearthBase::ModelCommand<FormerResultsCommand> {
 public:
    FormerResultsCommand(qxUndo::Group* group, MO_Command& command, FormerResults former)
        : ModelCommand(group), m_command(command.handle()), m_other(std::move(former)) {}
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }

 private:
    bool exchange() {
        if (*m_command) std::swap(static_cast<MO_Command&>(**m_command).formerResults, m_other);
        return true;
    }

    std::shared_ptr<Dependent*> m_command;
    FormerResults m_other;
};

}  // namespace

// ---- What goes

ResultsOfRun::ResultsOfRun(MO_Command& command)
    : m_command(command), m_outer(std::exchange(s_innermost, this)), m_before(targetsOf(command)) {}

void ResultsOfRun::comes(const Dag_node* result) {
    if (s_innermost) s_innermost->m_new.insert(result);
    shows(result);
}

void ResultsOfRun::shows(const void* result) {
    if (s_innermost) s_innermost->m_settled.insert(result), s_innermost->m_isAnyShown = true;
}

void ResultsOfRun::waits(const Dag_node* result) {
    if (s_innermost) s_innermost->m_settled.insert(result);
}

bool ResultsOfRun::hasSettled(const MO_Command& command, const Dag_node* result) {
    return s_innermost && &s_innermost->m_command == &command && s_innermost->m_settled.contains(result);
}

void ResultsOfRun::goes(const Dag_node* result) {
    if (!s_innermost || !command_fields::isInScene(result)) return;
    s_innermost->noteStanding();
    DAG_for_each_below(const_cast<Dag_node*>(result), [](const Dag_node* node) {
        s_innermost->m_new.erase(node);
        if (s_innermost->m_standing.contains(node)) s_innermost->keep(node);
    });
}

void ResultsOfRun::noteStanding() {
    for (const Dag_node* result : madeAmong(std::exchange(m_before, {}), m_command))
        m_standing.emplace(result, m_standing.size());
}

void ResultsOfRun::haveNames(int32_t list, const std::vector<Output<Dag_node*>>& results,
                             const std::vector<ResultName>& names) {
    if (!s_innermost) return;
    for (size_t i = 0; i < std::min(results.size(), names.size()); ++i) {
        if (!results[i] || names[i].empty()) continue;
        ResultName& name = s_innermost->m_names[results[i]] = names[i];
        name.push_back(list);
    }
}

void ResultsOfRun::keep(const Dag_node* result) {
    auto gone = std::make_shared<FormerResult>();
    gone->node = FormerNode(result);
    {
        const qxHearthBase::Unrecorded ofNoScene;
        MO_cmd_take_direction(result, gone->node.record.get());
    }
    gone->place = placeOf(m_command, const_cast<Dag_node*>(result));
    if (const auto toInput = inputToWorld(m_command).inverse()) gone->toInput = *toInput;
    gone->number = m_standing.extract(result).mapped();
    if (const auto name = m_names.find(result); name != m_names.end()) gone->name = name->second;
    // Who stood between them has gone a moment ago.
    if (!m_gone.empty()) {
        FormerNode &last = m_gone.back()->node, &now = gone->node;
        if (last.behind == now.record->uuid) now.before = last.record->uuid;
        if (last.before == now.record->uuid) now.behind = last.record->uuid;
    }
    m_gone.push_back(std::move(gone));
}

// ---- What comes back

namespace {

/// Results take the places of others of their own sort alone.
struct Sort {
    bool isLeaf = true;
    ResultName name;
    auto operator<=>(const Sort&) const = default;
};
struct Returning {
    std::vector<Dag_node*> now;
    FormerResults before;
    bool areAllNew = true;
};

/// Surfaces lie end to end, and curves often side by side, as sections do: what is new there is another one.
double reachOf(const FormerResult& former) {
    constexpr double kOfSurface = 0.3, kOfCurve = 0.02;
    double size = 0;
    for (const Point& point : former.place.points)
        size = std::max(size, distance(point, former.place.points.front()));
    return size * (DAG_get_type(former.node.record.get()) == DAG_CURVE ? kOfCurve : kOfSurface);
}

/// For each of the new ones the number of the former one, or -1.
std::vector<int> match(const MO_Command& command, const Sort& sort, const Returning& its) {
    std::vector<int> matches(its.now.size(), -1);
    const bool areAsMany = its.now.size() == its.before.size() && (its.areAllNew || !sort.name.empty());
    if (areAsMany || !sort.isLeaf) {
        for (size_t i = 0; i < std::min(its.now.size(), its.before.size()); ++i) matches[i] = int(i);
        return matches;
    }
    std::vector<StandingPlace> now, before;
    for (Dag_node* result : its.now) now.push_back(placeOf(command, result));
    const AffineMatrix toWorld = inputToWorld(command);
    for (const auto& former : its.before) {
        StandingPlace place = former->place;
        if (place.moved.empty()) place.moved = place.points;
        for (Point& point : place.moved) point = point * former->toInput * toWorld;
        if (sort.name.empty()) place.reach = reachOf(*former);
        before.push_back(std::move(place));
    }
    return MO_find_standing(now, before, false);
}

/// Where results come and go with each frame of a film, what was said of them may pile up.
constexpr size_t kMostKept = 10000;

}  // namespace

/// But for those that an undo has brought back.
FormerResults ResultsOfRun::formerOnes() const {
    FormerResults all = m_command.formerResults;
    if (!all.empty()) {
        std::unordered_set<qxOS::Uuid> there;
        for (const Dag_node* result : resultsOf(m_command)) there.insert(result->uuid);
        std::erase_if(all, [&](const auto& its) { return there.contains(its->node.record->uuid); });
    }
    all.insert(all.end(), m_gone.begin(), m_gone.end());
    std::ranges::stable_sort(all, {}, &FormerResult::number);
    return all;
}

std::vector<FormerWithHeir> ResultsOfRun::heirsOf(const FormerResults& former) const {
    std::map<Sort, Returning> sorts;
    for (const auto& its : former)
        sorts[{!DAG_is_group_type(its->node.record.get()), its->name}].before.push_back(its);
    for (Dag_node* result : resultsOf(m_command)) {
        if (DAG_is_deleted(result)) continue;
        const auto name = m_names.find(result);
        Returning& its =
            sorts[{!DAG_is_group_type(result), name == m_names.end() ? ResultName() : name->second}];
        m_new.contains(result) ? its.now.push_back(result) : void(its.areAllNew = false);
    }
    std::vector<FormerWithHeir> heirs;
    for (const auto& [sort, its] : sorts) {
        if (its.now.empty() || its.before.empty()) continue;
        const std::vector<int> matches = match(m_command, sort, its);
        for (size_t i = 0; i < matches.size(); ++i)
            if (matches[i] >= 0) heirs.emplace_back(&its.before[matches[i]]->node, its.now[i]);
    }
    return heirs;
}

void ResultsOfRun::giveBack() {
    if (m_gone.empty() && (m_new.empty() || m_command.formerResults.empty())) return;
    FormerResults former = formerOnes();
    const std::vector<FormerWithHeir> heirs = heirsOf(former);
    const nesting::Postponed messages;
    const OwnPlaces own;
    for (const auto& [node, heir] : heirs) MO_cmd_take_direction(node->record.get(), heir);
    std::unordered_set<const Dag_node*> groups;
    if (!heirs.empty())
        for (const Dag_node* result : resultsOf(m_command))
            if (DAG_is_group_type(result)) groups.insert(result);
    // Who leaves a group that the command makes, too, would end it.
    for (const auto& [node, heir] : heirs) MO_cmd_remove_target(&m_command, heir);
    DAG_continue_as(heirs, groups);
    for (const auto& [node, heir] : heirs) MO_cmd_add_target(&m_command, heir);
    if (m_command.object->isDescribed()) m_command.object->declare();  // in its order
    std::unordered_set<const FormerNode*> haveReturned;
    for (const auto& [node, heir] : heirs) haveReturned.insert(node);
    std::erase_if(former, [&](const auto& its) { return haveReturned.contains(&its->node); });
    if (former.size() > kMostKept) former.erase(former.begin(), former.end() - kMostKept);
    qxHearthBase::runCommand<FormerResultsCommand>(m_command, std::move(former));
}
