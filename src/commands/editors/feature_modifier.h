// Shapes whose features follow others: what lay on the old references lies on the new ones, and space between them goes along.
#pragma once
#include <vector>

#include "application/tolerances.h"
#include "commands/command.h"
#include "commands/former_ways.h"

struct FeaturePiece {
    Input<DagNodeInstance> shape;
    FormerWays ways;

    bool operator==(const FeaturePiece&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("shape", shape);
        io("ways", ways);
    }
};
/// A curve or a surface, or several that are one to the command, as an edge that was drawn in pieces.
struct FeatureReference {
    std::vector<FeaturePiece> pieces;
    bool isMatched = false;  ///< it runs as what it replaces, whichever way it was drawn

    FeatureReference() = default;
    FeatureReference(const DagNodeInstance& piece) : pieces{{piece, {}}} {}
    FeatureReference(const std::vector<Input<DagNodeInstance>>& all) {
        for (const DagNodeInstance& piece : all) pieces.push_back({piece, {}});
    }
    template <class Io>
    void fields(Io& io) {
        io("pieces", pieces);
        io("isMatched", isMatched, Since(2));
    }
    bool operator==(const FeatureReference&) const = default;
};
/// A curve or a surface that has features.
struct FeaturedShape {
    Input<DagNodeInstance> shape;
    std::vector<Output<Dag_node*>> results;  ///< one for each time that all references are replaced

    FeaturedShape() = default;
    FeaturedShape(DagNodeInstance instance) : shape(std::move(instance)) {}
    template <class Io>
    void fields(Io& io) {
        io("shape", shape);
        io("results", results);
    }
    bool operator==(const FeaturedShape&) const = default;
};

struct FeatureModifier final : CommandOf<FeatureModifier> {
    static constexpr int kNumber = 95;
    enum Status : int {
        NoReferences = 1,
        WereRefused = 2,  ///< all new references
        // 3: kStopped, as all kinds have it
        NotMade = 4,  ///< one of the results, or all
        StaysOff = 5  ///< a result is further off than the tolerance, and is shown all the same
    };

    std::vector<FeaturedShape> entities;
    std::vector<FeatureReference> references;  ///< one that stays holds what is on it
    /// Of the same kinds, in the same order; once or several times over.
    std::vector<FeatureReference> replacements;
    Output<Dag_node*> group;

    double tolerance = get_crv_fit_tolerance();
    bool addsKnots = true;  ///< else results are as near as the entities' own allow

    template <class Io>
    void fields(Io& io) {
        io("entities", entities, MayGo);
        io("references", references);
        io("replacements", replacements);
        io("group", group);
        io("tolerance", tolerance, FitTolerance);
        io("addsKnots", addsKnots);
    }
    int validate() const override;
    int run() override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;

    /// All entities after the first replacements, and so on. Null for those that couldn't be made.
    std::vector<Dag_node*> results() const;
};
extern template class CommandOf<FeatureModifier>;
void readFormerList(ioReadContext& io, FeatureModifier& modifier);
void readSecondList(ioReadContext& io, FeatureModifier& modifier);
