// By what walls and tubes along chains are known again: the curves that each of them goes along, whichever others leave the list, come back to
// it, or come apart.
#pragma once
#include <cstdint>
#include <vector>

#include "commands/command.h"
#include "commands/drawn_sources.h"
#include "commands/fillets/chain_lines.h"

/// The numbers of the curves below one result.
using CurvesBelow = std::vector<uint64_t>;

struct ResultsAlongCurves {
    NumberedSources curves;
    std::vector<CurvesBelow> below;  ///< of each result

    /// In the order in which they came to the command: one that has left it and is back doesn't change where chains begin, and laws with them.
    std::vector<Input<MoContact>> inOrder(const std::vector<Input<MoContact>>& picked);
    CurvesBelow of(const ChainLines& lines, const ChainStretch& stretch) const;
    /// Brings the results into the order of the new shapes, which lie over these curves. One goes on over its own ones, or else over the most
    /// of them; those that others are built on come first. Where curves say nothing, places do. What is left over stands behind.
    void follow(const MO_Command& command, const std::vector<const zq_surface*>& made,
                const std::vector<CurvesBelow>& now, std::vector<Output<Dag_node*>>& results);

    bool operator==(const ResultsAlongCurves&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("below", below);
    }
};
