// What users have hidden on the copies of an array, or what is gone there, as the soles of bosses that stand on a plate.
#pragma once
#include <vector>

struct Dag_node;

/// Copies of one source have the same nodes below them. What is hidden on all of them is so on further copies, too. Those that lie beyond a
/// sheet don't count.
class HiddenOnCopies {
 public:
    bool isAnyNoted() const { return m_isAnyNoted; }
    void note(Dag_node* copy);
    void applyTo(Dag_node* further) const;

 private:
    struct Seen {
        bool isShown = false, isHidden = false;  ///< on any of them
    };
    std::vector<Seen> m_areSeen;  ///< in the order of a walk
    bool m_isAnyNoted = false;
};
