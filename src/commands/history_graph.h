// The history of a scene as a graph to look at: where it begins, what belongs together, and in how many steps one command
// leads to another. It shows the moment at which it was made. What follows a change is told by construction/dependence.h.
#pragma once
#include <deque>
#include <string>
#include <vector>

#include "commands/commands.h"

namespace qxDMD {

struct HistoryCommand;

/// A thing that commands read or make.
struct HistoryDependency {
    std::vector<const MO_CmdReference*> references;  ///< one for each place on it that they name
    std::vector<HistoryCommand*> producers, consumers;

    /// Its node's or its own, and of a curve on a surface "wing.cos2".
    std::string name() const;
};

struct HistoryCommand {
    struct Edge {
        HistoryDependency* dependency;
        size_t reference;  ///< which of its places
        bool operator==(const Edge&) const = default;
    };

    MO_Command* command = nullptr;
    std::vector<Edge> inputs, outputs;
    int group = -1;  ///< of all that hangs together with a root; -1 in a circle that has none
};

class HistoryGraph {
 public:
    /// Of the current scene, without what waits for an undo.
    HistoryGraph();
    HistoryGraph(const HistoryGraph&) = delete;
    HistoryGraph& operator=(const HistoryGraph&) = delete;

    const std::deque<HistoryCommand>& commands() const { return m_commands; }
    /// Those whose inputs no other command makes, group by group. Who changes a thing in place doesn't make it.
    const std::vector<HistoryCommand*>& roots() const { return m_roots; }
    int groupCount() const { return m_groupCount; }

    struct Step {
        const HistoryCommand* command;
        int level;
    };
    /// Group by group, each command behind all that lead to it. With a start, only what follows from that. Nothing when that
    /// isn't there.
    std::vector<Step> byLevels(const MO_Command* start = nullptr) const;
    /// Each command behind the first that leads to it, and all that follow from it before the next.
    std::vector<Step> inDepth(const MO_Command* start = nullptr) const;

 private:
    class Builder;
    std::vector<const HistoryCommand*> beginning(const MO_Command* start) const;

    std::deque<HistoryCommand> m_commands;
    std::deque<HistoryDependency> m_dependencies;
    std::vector<HistoryCommand*> m_roots;
    int m_groupCount = 0;
};

}  // namespace qxDMD
