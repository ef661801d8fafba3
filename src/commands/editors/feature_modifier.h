// Shapes whose features follow others: what lay on the old references lies on the new ones, and space between them goes along.
#pragma once
#include <vector>

#include "application/tolerances.h"
#include "commands/command.h"

/// A curve or a surface, or several that are one to the command, as an edge that was drawn in pieces.
struct FeatureReference {
    std::vector<Input<DagNodeInstance>> pieces;

    FeatureReference() = default;
    FeatureReference(DagNodeInstance piece) : pieces{std::move(piece)} {}
    FeatureReference(Input<DagNodeInstance> piece) : pieces{std::move(piece)} {}
    FeatureReference(std::vector<Input<DagNodeInstance>> all) : pieces(std::move(all)) {}
    template <class Io>
    void fields(Io& io) {
        io("pieces", pieces);
    }
    bool operator==(const FeatureReference&) const = default;
};

struct FeatureModifier final : CommandOf<FeatureModifier> {
    static constexpr int kNumber = 95;

    std::vector<Input<DagNodeInstance>> entities;  ///< curves and surfaces
    std::vector<FeatureReference> references;      ///< one that stays holds what is on it
    /// Of the same kinds, in the same order; once or several times over.
    std::vector<FeatureReference> replacements;
    std::vector<Output<Dag_node*>> results;  ///< all entities after the first replacements, and so on
    Output<Dag_node*> group;

    double tolerance = get_crv_fit_tolerance();
    bool addsKnots = true;  ///< else results are as near as the entities' own allow

    template <class Io>
    void fields(Io& io) {
        io("entities", entities);
        io("references", references);
        io("replacements", replacements);
        io("results", results);
        io("group", group);
        io("tolerance", tolerance, FitTolerance);
        io("addsKnots", addsKnots);
    }
    int validate() const override;
    int run() override;
};
extern template class CommandOf<FeatureModifier>;
void readFormerList(ioReadContext& io, FeatureModifier& modifier);
