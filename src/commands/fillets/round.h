// Edges between surfaces are rounded, and the corners in which they meet.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/picked_lines.h"
#include "commands/tolerances.h"
#include "commands/trim/absent.h"
#include "commands/trim/switched_trims.h"
#include "shapes/curves/value_law.h"
#include "shapes/fillets/rounds.h"

/// What the nodes of its results are called.
struct RoundNames {
    const char *group, *fillet, *corner;
};

struct RoundedEdge {
    Input<MoContact> edge;
    MO_ValueLaw radius;       ///< its own, over 0 to 1
    bool isExtended = false;  ///< its fillet goes on beyond free ends, by one and a half radii
    int32_t number = 0;       ///< its own one among the edges, from 1 on, by which its fillet is known again

    template <class Io>
    void fields(Io& io) {
        io("edge", edge);
        io("radius", radius);
        io("isExtended", isExtended);
        io("number", number, NotCopied, Since(2));
    }
    bool operator==(const RoundedEdge&) const = default;

    MoContact& contact() { return edge.value; }
    RoundedEdge alongToo(MoContact other) const {
        return {.edge = std::move(other), .radius = radius, .isExtended = isExtended};
    }
};

/// Number 7 is how older scenes have it.
template <class Kind>
struct RoundOf : CommandOf<Kind>, GoesAlongLines, SwitchesTrims {
    std::vector<Input<Dag_node*>> surfaces;
    std::vector<RoundedEdge> edges;  ///< each runs where two of the surfaces meet
    MO_ValueLaw radius;              ///< of edges without one; 1 where it has no values
    std::vector<Output<Dag_node*>> fillets, corners;
    Output<Dag_node*> group;
    std::vector<Output<MO_Curve_on_Surface*>> contacts;
    EndTrim trim = EndTrim::Surfaces;
    double tolerance = 0.001;
    Tolerances tolerances;                             ///< but for the gap
    std::vector<ResultName> filletNames, cornerNames;  ///< by the last run: the numbers of their edges

    template <class Io>
    void fields(Io& io) {
        io("surfaces", surfaces);
        io("edges", edges);
        io("radius", radius);
        io("fillets", fillets);
        io("corners", corners);
        io("group", group);
        io("contacts", contacts);
        io("trim", trim, Range(EndTrim::None, EndTrim::Surfaces));
        io("tolerance", tolerance, FitTolerance);
        io("tolerances", tolerances, NotCopied);
        io("filletNames", filletNames, NotCopied, Since(2));
        io("cornerNames", cornerNames, NotCopied, Since(2));
    }

    /// What a run answers, beside 0. The other edges are rounded.
    enum Status : int {
        EdgesHaveParted = 1,
        HasNoRoom = 2,
        IsOpenAtCorner = 3,
        IsNotTrimmed = 4,
        HasTooManySpans = 5,  ///< it is off by more than the tolerance, as near as the spans allowed come
        LeavesBodyOpen = 6    ///< which was closed before
    };
    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    int run() override;
    bool isToTrim() const override { return trim == EndTrim::Surfaces; }
    void eachLine(const VisitLine& visit) override { visit(LineOf(edges)); }
    std::vector<Input<Dag_node*>>* surfacesBeside() override { return &surfaces; }
    int undo() override;
    /// Edges take the other one's radii, in their order.
    bool copySettings(const BaseCommand& from) override;

    void addEdge(const MoContact& edge, double radius);
    /// Whether the edge's fillet is extended from now on.
    bool toggleExtension(int32_t edge);

 private:
    void numberEdges();
    void tellNames() const;
    void showNamed(std::vector<Output<Dag_node*>>& results, std::vector<ResultName>& names,
                   std::vector<std::pair<ResultName, ZqOwnedFaces>> shapes, const char* name);
    void showNothing();
};

struct Round final : RoundOf<Round> {
    static constexpr int kNumber = 57;
    static constexpr RoundNames kNames{"round", "fillet", "corner"};
};
extern template class CommandOf<Round>;
struct Round90 final : RoundOf<Round90> {
    static constexpr int kNumber = 7;
    static constexpr RoundNames kNames{"round_group", "round_fillet", "round_blend"};
};
extern template class CommandOf<Round90>;

void readFormerList(ioReadContext& io, Round& round);
void readFormerList(ioReadContext& io, Round90& round);
