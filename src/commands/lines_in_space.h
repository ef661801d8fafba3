// A line in space may come in several pieces, as one that is thrown onto a body does: one for each patch. Whoever goes along all of it, as a
// pipe, goes on along all of it when the command that makes it finds more pieces, or fewer.
#pragma once
#include <vector>

#include "commands/inputs.h"

struct MO_Command;

class ReadersOfLines {
 public:
    /// As the last run has left the pieces.
    explicit ReadersOfLines(const std::vector<Output<Dag_node*>>& pieces);
    /// The pieces behind the first ones are no longer made. Who has others of them goes along these alone.
    void keepTo(size_t count, const std::vector<Output<Dag_node*>>& pieces) const;
    void goOnAlong(const std::vector<Output<Dag_node*>>& pieces) const;

 private:
    std::vector<MO_Command*> m_readers;  ///< who lacks no piece of a line that he goes along
};
