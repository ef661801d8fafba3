#include "files/iges/scene_walk.h"

#include <algorithm>
#include <charconv>

#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "files/native/order.h"
#include "nurbs/rings.h"
#include "picking/pick_lists.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/places/world_matrices.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace iges {

namespace {

/// "LEVEL12" stands for level 12; 0 for names that stand for none.
int levelIn(std::string_view name) {
    constexpr std::string_view kLevel = "LEVEL";
    int level = 0;
    if (name.starts_with(kLevel))
        std::from_chars(name.data() + kLevel.size(), name.data() + name.size(), level);
    return std::max(level, 0);
}

/// How many entities a group will hold at least, up to two.
int countMembers(const Dag_node* child) {
    int count = 0;
    for (; child && count < 2; child = child->next) {
        const DagType type = DAG_get_type(child);
        count += (type >= DAG_GROUP && type <= DAG_FACE) || type == DAG_SURFACE_TRIMMED ||
                 type == DAG_POLYSET || type == DAG_SURFACE_WITH_CURVES;
        if (type == DAG_SURFACE_WITH_CURVES) count += DAG_get_curves_on_surface(child) != nullptr;
    }
    return count;
}

Placement placementOf(const Dag_node* node, const qxLinear::AffineMatrix& toWorld, double factor) {
    Placement placement{};
    toWorld.get(placement.matrix);
    for (auto& row : placement.matrix)
        for (int c = 0; c < 3; ++c) row[c] *= factor;
    placement.isFlipped = DAG_get_surface_orientation(node) != (toWorld.det3x3() < 0);
    return placement;
}

}  // namespace

SceneWalk::SceneWalk(const Options& options, bool activeOnly) : m_options(options), m_isWhole(!activeOnly) {
    if (activeOnly) m_active = hpfFindActiveBranches(*VO_getUniverse());
    std::ranges::sort(m_active);
    if (options.levelsFromSets)
        for (const Set* set = ST_firstSet(); set; set = ST_nextSet(set))
            if (const int level = levelIn(set->name)) m_levelSets.emplace_back(set, level);

    addPoints(activeOnly);
    addNodes(activeOnly);
}

void SceneWalk::addPoints(bool activeOnly) {
    const DisplayableList* points = VO_getDisplayableList();
    if (!points) return;
    for (const auto& point : points->all) {
        double place[3];
        if (!DISP_is_point(point->kind()) ||
            (point->flags & (DISP_INVISIBLE_FOR_DELETE_UNDO | DISP_HELPER)) ||
            (activeOnly && !PK_is_picked(ITEM_DISPLAYABLE, point.get(), DISP_ground_node(point.get()))) ||
            !point->position(place))
            continue;
        for (double& coordinate : place) coordinate *= m_options.factor;
        EntityList& list = newList(point->name, DISP_is_hidden(point.get()));
        placeOnLevel(list, point->layer, {});
        list.noteExtent(place);
        list.setMain(list.add(Point{place}, {}));
        ++m_pointCount;
    }
}

// ---- The way through the graph. The last of all siblings comes first.

void SceneWalk::addNodes(bool activeOnly) {
    Dag_node* const world = VO_getWorld();
    m_way.push_back({world, DAG_get_last_sibling(world), {{}, !activeOnly, false, false, {}}, false, 0});
    while (!m_way.empty()) {
        OpenGroup& here = m_way.back();
        if (const Dag_node* node = here.next; node && node != world) {
            here.next = node->prev;
            visit(node, here.inside);
            continue;
        }
        const OpenGroup left = std::move(here);
        m_way.pop_back();
        if (left.isWritten) closeGroup(left.group, left.group->name, left.inside, left.from, 2);
    }
}

void SceneWalk::visit(const Dag_node* node, Surroundings here) {
    here.toWorld = MO_local_affine(node) * here.toWorld;
    here.isActive |= std::ranges::binary_search(m_active, node);
    here.isHidden |= DAG_get_disp_invisible(node) || !LY_layer_effectively_visible_of(DAG_get_layer_id(node));
    for (size_t i = 0; i < m_levelSets.size(); ++i)
        if (ST_itemInSet(m_levelSets[i].first, ST_NODE, const_cast<Dag_node*>(node), node->parent))
            here.levelSets.push_back(i);

    if (DAG_get_type(node) == DAG_GROUP)
        enter(node, std::move(here));
    else if (here.isActive && !DAG_is_trimmed_away(node))
        visitLeaf(node, here);
}

/// All instances hold the same. Where only some are wanted, the first of those stands for them.
bool SceneWalk::isFirstWanted(const Dag_node* group, bool isWanted) const {
    if (!group->prevInstance) return true;
    if (m_isWhole || !isWanted) return false;
    const auto isActive = [&](const Dag_node* node) { return std::ranges::binary_search(m_active, node); };
    for (const Dag_node* each = group->prevInstance; each; each = each->prevInstance)
        for (const Dag_node* around = each; around; around = around->parent)
            if (isActive(around)) return false;
    const auto liesBelow = [&](const Dag_node* node) {
        const Dag_node* first = DAG_get_first_instance(const_cast<Dag_node*>(group));
        while (node && node != first) node = node->parent;
        return node != nullptr;
    };
    return std::ranges::none_of(m_active, [&](const Dag_node* node) { return liesBelow(node->parent); });
}

void SceneWalk::enter(const Dag_node* group, Surroundings here) {
    if (!m_options.instanceCopies && !isFirstWanted(group, here.isActive)) return;
    // Files know no groups within groups: the outermost holds all.
    const bool isWritten = !here.isGrouped && countMembers(DAG_get_first_child(group)) > 1;
    here.isGrouped |= isWritten;
    m_way.push_back({group, DAG_get_last_child(group), std::move(here), isWritten, m_lists.size()});
}

/// What a node showed lies in a nameless one below it once it has instances: it is called as the group then.
const std::string& SceneWalk::nameOf(const Dag_node* leaf) const {
    const Dag_node* named = leaf;
    for (auto around = m_way.rbegin(); around + 1 != m_way.rend(); ++around) {
        const bool isAlone = !named->prev && !named->next;
        if (!isAlone || Ar_Split_Name(named->name).base != "node") break;
        named = around->group;
    }
    return named->name;
}

void SceneWalk::visitLeaf(const Dag_node* leaf, const Surroundings& here) {
    const Placement placement = placementOf(leaf, here.toWorld, m_options.factor);
    const size_t from = m_lists.size();
    const auto addJob = [&](const std::string& label, const zq_face* face) {
        EntityList& list = newList(label, here.isHidden);
        placeOnLevel(list, DAG_get_layer_id(leaf), here.levelSets);
        m_jobs.push_back({leaf, placement, &list, face});
    };
    if (DAG_get_type(leaf) == DAG_SHELL) {
        int number = 0;
        zq_for_ring(DAG_get_shell_first_face(leaf),
                    [&](const zq_face* face) { addJob("face" + std::to_string(++number), face); });
        if (!here.isGrouped) closeGroup(leaf, nameOf(leaf), here, from, 1);
    } else {
        addJob(nameOf(leaf), nullptr);
        if (DAG_get_type(leaf) == DAG_POLYSET) closeGroup(leaf, nameOf(leaf), here, from, 2);
    }
}

// ---- What becomes of it

EntityList& SceneWalk::newList(const std::string& label, bool isBlank) {
    EntityList& list = *m_lists.emplace_back(std::make_unique<EntityList>(m_options.precision));
    list.label = label;
    list.isBlank = isBlank;
    return list;
}

void SceneWalk::closeGroup(const Dag_node* node, const std::string& name, const Surroundings& here,
                           size_t from, size_t least) {
    m_groups.push_back({from, m_lists.size(), least});
    EntityList& list = newList(name, here.isHidden);
    placeOnLevel(list, DAG_get_layer_id(node), here.levelSets);
}

void SceneWalk::placeOnLevel(EntityList& list, int layer, std::vector<size_t> sets) {
    if (!m_options.levelsFromSets) {
        const MO_Layer* found = LY_get_layer(layer);
        const int named = found ? levelIn(found->name) : 0;
        list.level = named ? named : layer;
        return;
    }
    std::ranges::sort(sets);
    std::vector<int> levels;
    for (const size_t set : sets) levels.push_back(m_levelSets[set].second);
    if (levels.size() > 1)
        list.levels = &levelEntity(levels);
    else if (!levels.empty())
        list.level = levels[0];
}

/// One for all that lie on these levels.
const EntityList& SceneWalk::levelEntity(const std::vector<int>& levels) {
    const EntityList*& known = m_levelEntities[levels];
    if (!known) {
        EntityList& list = newList("", false);
        list.add(Levels{levels}, {});
        known = &list;
    }
    return *known;
}

void SceneWalk::placeEntities() {
    auto group = m_groups.begin();
    int next = 1;
    for (size_t i = 0; i < m_lists.size(); ++i) {
        for (; group != m_groups.end() && group->at == i; ++group) formGroup(*group);
        m_lists[i]->first = next;
        next += 2 * static_cast<int>(m_lists[i]->entries().size());
    }
}

void SceneWalk::formGroup(const Group& group) {
    std::vector<int> members;
    for (size_t i = group.from; i < group.at; ++i)
        for (const Ref ref : m_lists[i]->main()) members.push_back(m_lists[i]->numberOf(ref));
    if (members.size() < group.least) return;
    for (size_t i = group.from; i < group.at; ++i) m_lists[i]->leaveToGroup();
    EntityList& list = *m_lists[group.at];
    list.setMain(list.add(iges::Group{members}, {}));
    ++m_groupCount;
}

double SceneWalk::extent() const {
    double extent = 0;
    for (const auto& list : m_lists) extent = std::max(extent, list->extent());
    return extent;
}

}  // namespace iges
