// A graph in the scene: it makes shapes of those that were picked for it, and makes them anew whenever these change.
//
//     auto* graph = new MoVantorCmd(0);
//     graph->setScriptPath(L"/scripts/ribs.graph");
//     graph->setInputNodes({std::make_shared<SelectInputNode>(id, EntityContext::queryPicked())});
//     graph->setConstructionHistory(true);  // from now on it belongs to the scene
//     if (graph->execute() != MoVantorCmd::Done) ...
//
// What a runner returns is shown, and follows from then on. When a run fails, the results of the last one stay.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "vorel/VantorMessages.h"

struct MO_Command;
namespace qxVantor {
struct GraphCommand;
}

class VOREL_API MoVantorCmd {
 public:
    using Uuid = qxVantor::Uuid;
    using Contexts = std::map<Uuid, std::vector<std::shared_ptr<qxVantor::EntityContext>>>;

    /// What a run answers.
    enum Status : int {
        Done = 0,
        NoScript = 1,
        NoRunner = 2,         ///< none starts, or it refuses the script
        NoAnswer = 3,         ///< it died, sent nonsense or was stopped
        LostInputs = 4,       ///< it was deleted, or its objects were again and again, while it was at work
        NotAllCanBeShown = 5  ///< some shapes can't be; the others are there
    };

    /// 0 for a graph that is edited, 1 for one that is only played. It is the program's until it has a history.
    explicit MoVantorCmd(int kind);
    ~MoVantorCmd();
    MoVantorCmd(const MoVantorCmd&) = delete;
    MoVantorCmd& operator=(const MoVantorCmd&) = delete;

    /// Puts it into the scene, which owns it from then on, or takes it out and gives it back. Its results stay. Answers whether it is in
    /// the scene now. An undo takes it out as well, and the next step may end it: look for graphs in getAllVantorCommands after that.
    bool setConstructionHistory(bool on);
    bool hasHistory() const;
    /// Runs now. Without a history it can't, and answers -1.
    int execute();
    /// It runs with the next update, as after a change of what it was told: at the end of the next operation that changes the scene.
    /// VoUniverse::doUpdates makes up for what was held back alone.
    void markForRerun();

    Uuid getId() const;
    std::wstring getScriptPath() const;
    void setScriptPath(const std::wstring& path);
    bool hasScript() const;

    /// Copies: what is set on one counts once `addInputNode` has put it back.
    qxVantor::InputNodes getInputNodes() const;
    void setInputNodes(const qxVantor::InputNodes& nodes);
    /// In place of one with its identifier.
    void addInputNode(std::shared_ptr<qxVantor::InputNode> node);
    void removeInputNode(const Uuid& id);

    /// What was made, and what it has taken the place of and hidden, by the graph's node.
    Contexts getResults() const;
    Contexts getHiddenInputs() const;
    std::vector<Uuid> getResultIds() const;
    bool hasResults() const;
    bool hasResultsWithoutHiddenInputs() const;
    /// Until the next run. What it had hidden is seen again. It does nothing without a history.
    void removeResult(const Uuid& id);

    // What a program has shown and hidden by itself becomes the command's: the next run goes on from there. Each takes the place of all
    // that there was.

    using Groups = std::map<Uuid, std::shared_ptr<qxVantor::EntityContext>>;
    Groups getResultGroups() const;
    void setResults(const Contexts& results);
    void setHiddenInputs(const Contexts& hidden);
    void setResultGroups(const Groups& groups);

    // Of the last run that was done

    std::vector<std::string> getMessages() const;
    std::set<Uuid> getAddedInputNodes() const;
    std::set<Uuid> getRemovedInputNodes() const;

    // ---- For all graphs

    /// Called at least twice a second while a graph runs. False stops it. An empty function goes on.
    static void setWaitHandler(std::function<bool()> goOn);
    /// Asked for scripts that aren't where they were. It may use the flag, which each command keeps for it.
    static void setScriptLocator(
        std::function<bool(const std::wstring& path, bool& flag, std::wstring& newPath)> locator);
    bool getLocatorFlag() const;
    void setLocatorFlag(bool flag);
    /// False when the script is nowhere to be found.
    bool resolveScriptPath();

 private:
    friend struct qxVantor::GraphCommand;
    explicit MoVantorCmd(qxVantor::GraphCommand* object);
    template <class Edit>
    void edit(Edit edit);
    template <class Map, class Take>
    void takeOver(const Map& map, Take take);

    std::unique_ptr<qxVantor::GraphCommand> m_own;  ///< while it has no history
    qxVantor::GraphCommand* m_object;
    int m_kind;
};

namespace qxVantor {

using VantorCommands = std::vector<MoVantorCmd*>;

/// Null for other commands. It lasts as long as the command.
VOREL_API MoVantorCmd* asVantorCmd(MO_Command* command);
/// Those of the scene that can be edited: graphs that are only played are left out.
VOREL_API VantorCommands getAllVantorCommands();

}  // namespace qxVantor
