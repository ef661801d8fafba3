// What users have hidden on the copies of an array, or what is gone there, as the soles of bosses that stand on a plate.
#pragma once
#include <optional>
#include <vector>

struct Dag_node;

/// Copies of one source have the same nodes below them. Where all agree whether one of these is seen, it is so on further copies, too.
class HiddenOnCopies {
 public:
    void note(Dag_node* copy);
    void applyTo(Dag_node* further) const;

 private:
    std::vector<std::optional<bool>> m_areHidden;  ///< in the order of a walk; nothing where they differ
    bool m_isAnyNoted = false;
};
