// For a command whose inputs are independent: a run passes over those that are as they were, and whose results are as it left them.
//
//     const uint64_t now = Fingerprint::of(curve, distance);
//     if (made.isStill(now, results)) return true;
//     ...
//     made.note(now, results);
//
// It stands in the input's record, `ByHand`: after a file was read all is made once more.
#pragma once
#include <cstdint>
#include <vector>

#include "commands/former_results.h"
#include "commands/inputs.h"

class MadeOf {
 public:
    using OnlySparesWork = void;  ///< undo needn't bring it back
    double deviation = 0;         ///< of the results from what was asked for, where the command tells that

    template <class Record>
    bool isStill(uint64_t now, const std::vector<Output<Record*>>& results) const {
        const bool areStill = m_of == now && m_results == stateOf(results);
        if (areStill)
            for (const Output<Record*>& result : results) ResultsOfRun::shows(result.value);
        return areStill;
    }
    template <class Record>
    void note(uint64_t now, const std::vector<Output<Record*>>& results) {
        m_of = now, m_results = stateOf(results);
    }
    bool operator==(const MadeOf&) const { return true; }  // no two records differ by it

 private:
    static uint64_t stateOf(const std::vector<Output<Dag_node*>>& results);
    static uint64_t stateOf(const std::vector<Output<MO_Curve_on_Surface*>>& results);
    uint64_t m_of = 0, m_results = 0;
};
