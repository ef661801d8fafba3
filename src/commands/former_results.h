// Results that go for a while, as fillets without room, come back as new nodes. These get what users had said of the former ones: names,
// looks, layers, directions, and places among others. What a run takes away is kept with the command, whatever its kind, and when it has
// ended, each new result is compared with that.
#pragma once
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/linear/matrix.h"
#include "commands/standing_results.h"
#include "commands/trim/absent.h"
#include "scene/copies/former_node.h"

struct FormerResult {
    FormerNode node;
    ResultName name;                 ///< none where its place tells
    StandingPlace place;             ///< in the world
    qxLinear::AffineMatrix toInput;  ///< from there to the command's first input, as that lay by then
    int32_t number = 0;              ///< among the results that there were
};
/// In the order of their numbers.
using FormerResults = std::vector<std::shared_ptr<const FormerResult>>;

/// While a command is at work.
class ResultsOfRun {
 public:
    explicit ResultsOfRun(MO_Command& command);
    ~ResultsOfRun() { s_innermost = m_outer; }
    ResultsOfRun(const ResultsOfRun&) = delete;
    ResultsOfRun& operator=(const ResultsOfRun&) = delete;

    static void comes(const Dag_node* result);
    /// It has its shape from this run, or a spared one, which would be the same.
    static void shows(const void* result);
    static bool isAnyShown() { return s_innermost && s_innermost->m_isAnyShown; }
    /// The run has nothing to show there.
    static void waits(const Dag_node* result);
    /// The command is at work, and has come to this result. It has left the others as they were.
    static bool hasSettled(const MO_Command& command, const Dag_node* result);
    /// Before it is deleted.
    static void goes(const Dag_node* result);
    /// For kinds that know their results by more than their places. `list`: another one for each list of results.
    static void haveNames(int32_t list, const std::vector<Output<Dag_node*>>& results,
                          const std::vector<ResultName>& names);
    /// When all is shown, and the command has told what it makes.
    void giveBack();

 private:
    /// Once the first of them goes: most runs take none away, and there may be thousands.
    void noteStanding();
    void keep(const Dag_node* result);
    FormerResults formerOnes() const;
    std::vector<FormerWithHeir> heirsOf(const FormerResults& former) const;

    MO_Command& m_command;
    ResultsOfRun* const m_outer;
    std::vector<Dag_node*> m_before;  ///< what the command made and changed, until then
    std::unordered_map<const Dag_node*, int32_t> m_standing;  ///< results of earlier runs
    std::unordered_set<const Dag_node*> m_new;
    std::unordered_set<const void*> m_settled;
    std::unordered_map<const Dag_node*, ResultName> m_names;
    std::vector<std::shared_ptr<FormerResult>> m_gone;
    bool m_isAnyShown = false;
    static inline ResultsOfRun* s_innermost = nullptr;
};
