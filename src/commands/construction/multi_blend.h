// Surfaces that close an opening with three or more sides, and run on into what lies beside it.
#pragma once
#include "commands/command.h"
#include "commands/tolerances.h"

struct MultiBlend final : CommandOf<MultiBlend> {
    static constexpr int kNumber = 77;
    /// But for the first one the surfaces are there all the same.
    enum Status : int {
        NoOpening = 1,
        NotSmooth = 2,  ///< as asked, as where a round and a flat side leave a corner at a slant
        FoldsBack = 3,  ///< over itself, as between the arms of a T drawn as one ring
        StaysOpen = 4   ///< somewhere: sides miss each other, or leave no room for a surface
    };

    std::vector<Input<MoContact>> contacts;  ///< in any order; one side may consist of several
    bool runsOn = true;  ///< into the surfaces that the contacts lie on; else it only ends there
    Tolerances tolerances;

    Output<Dag_node*> group;
    std::vector<Output<Dag_node*>> surfaces;
    /// Where those of the first opening with other than four sides meet.
    bool hasStar = false;
    qxLinear::Point star;
    qxLinear::Vector starNormal;

    template <class Io>
    void fields(Io& io) {
        io("contacts", contacts);
        io("runsOn", runsOn);
        io("tolerance", tolerances.gap, FitTolerance);
        io("group", group);
        io("surfaces", surfaces);
        io("hasStar", hasStar, NotCopied);
        io("star", star, NotCopied);
        io("starNormal", starNormal, NotCopied);
        io("tolerances", tolerances, Since(2));
    }
    int validate() const override { return contacts.empty() ? -1 : CommandOf::validate(); }
    int run() override;

 private:
    void findStar(const std::vector<const zq_surface*>& around);
};
extern template class CommandOf<MultiBlend>;
