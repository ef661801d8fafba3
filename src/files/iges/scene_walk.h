// The way through a scene that a file follows: what there is to write, in its order, with groups and levels.
#pragma once
#include <map>
#include <memory>
#include <vector>

#include "base/linear/matrix.h"
#include "files/iges/nodes.h"

struct Set;

namespace iges {

class SceneWalk {
 public:
    /// Goes through the current scene and notes what is to be done. Points are written at once.
    SceneWalk(const Options& options, bool activeOnly);
    SceneWalk(const SceneWalk&) = delete;
    SceneWalk& operator=(const SceneWalk&) = delete;

    std::vector<NodeJob>& jobs() { return m_jobs; }
    const std::vector<NodeJob>& jobs() const { return m_jobs; }
    /// Once the jobs are done: gives all entities their numbers, and makes those of groups.
    void placeEntities();

    /// In the order of the file.
    const std::vector<std::unique_ptr<EntityList>>& lists() const { return m_lists; }
    double extent() const;
    int groupCount() const { return m_groupCount; }
    int pointCount() const { return m_pointCount; }

 private:
    /// What nodes get from the groups that they lie in.
    struct Surroundings {
        qxLinear::AffineMatrix toWorld;
        bool isActive, isHidden, isGrouped;
        std::vector<size_t> levelSets;  ///< those that hold them, by their places
    };
    /// One that the walk is in.
    struct OpenGroup {
        const Dag_node* group;
        const Dag_node* next;  ///< to be visited in it
        Surroundings inside;
        bool isWritten;
        size_t from;  ///< the first list of what lies in it
    };
    /// Gathers the main entities of the lists between, when there are that many.
    struct Group {
        size_t from, at;
        size_t least;
    };

    void addPoints(bool activeOnly);
    void addNodes(bool activeOnly);
    void visit(const Dag_node* node, Surroundings here);  ///< begins with what is around the node
    void enter(const Dag_node* group, Surroundings here);
    bool isFirstWanted(const Dag_node* group, bool isWanted) const;
    const std::string& nameOf(const Dag_node* leaf) const;
    void visitLeaf(const Dag_node* leaf, const Surroundings& here);
    EntityList& newList(const std::string& label, bool isBlank);
    void closeGroup(const Dag_node* node, const std::string& name, const Surroundings& here, size_t from,
                    size_t least);
    void formGroup(const Group& group);
    void placeOnLevel(EntityList& list, int layer, std::vector<size_t> sets);
    const EntityList& levelEntity(const std::vector<int>& levels);

    const Options& m_options;
    const bool m_isWhole;                   ///< not the active objects alone
    std::vector<const Dag_node*> m_active;  ///< tops of the branches that are written then, sorted
    std::vector<std::pair<const Set*, int>> m_levelSets;  ///< with their levels
    std::vector<std::unique_ptr<EntityList>> m_lists;
    std::vector<NodeJob> m_jobs;
    std::vector<OpenGroup> m_way;
    std::vector<Group> m_groups;
    std::map<std::vector<int>, const EntityList*> m_levelEntities;
    int m_groupCount = 0, m_pointCount = 0;
};

}  // namespace iges
