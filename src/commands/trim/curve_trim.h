// Curves cut at other shapes: the pieces that users have picked, or all of them.
#pragma once
#include <vector>

#include "commands/command.h"
#include "commands/lost_inputs.h"
#include "commands/tolerances.h"
#include "shapes/curves/cutting.h"

struct CurveTrim final : CommandOf<CurveTrim>, SharesInputs {
    static constexpr int kNumber = 100;

    /// A place on a curve, and the piece that lay there when it was picked.
    struct Pick {
        double share = 0;  ///< of the curve's parameters
        bool isFound = false;
        CurvePiece piece = {};
        bool operator==(const Pick&) const = default;

        template <class Io>
        void fields(Io& io) {
            io("share", share);
            io("isFound", isFound);
            io("piece", piece);
        }
    };
    struct Shown {
        CurvePiece piece;
        Output<Dag_node*> node;
        bool operator==(const Shown&) const = default;

        template <class Io>
        void fields(Io& io) {
            io("piece", piece);
            io("node", node);
        }
    };
    /// Pieces name what bounds them by these numbers, which stay when other cutters come and go. 0 until the first run.
    struct Cutter {
        int32_t number = 0;
        bool operator==(const Cutter&) const = default;
    };
    struct Trimmed : Cutter {
        Input<Dag_node*> curve;
        std::vector<Pick> picks;
        std::vector<Shown> pieces;
        std::vector<CurvePiece> leftOut;  ///< those that users have deleted
        bool isTurned = false;  ///< it runs the other way since: its cuts are still counted as before

        Trimmed() = default;
        Trimmed(Dag_node* node, std::vector<Pick> p = {}) : curve(node), picks(std::move(p)) {}
        template <class Io>
        void fields(Io& io) {
            io("curve", curve);
            io("number", number);
            io("picks", picks);
            io("pieces", pieces);
            io("leftOut", leftOut);
            io("isTurned", isTurned, SideOf(curve));
        }
        bool operator==(const Trimmed&) const = default;
    };
    template <class Thing>
    struct CutterOf : Cutter {
        Input<Thing> thing;

        CutterOf() = default;
        CutterOf(Thing t) : thing(t) {}
        template <class Io>
        void fields(Io& io) {
            io("thing", thing);
            io("number", number);
        }
        bool operator==(const CutterOf&) const = default;
    };

    std::vector<Trimmed> curves;
    std::vector<CutterOf<Dag_node*>> cutters;       ///< curves and surfaces
    std::vector<CutterOf<VO_Displayable*>> planes;  ///< that cut, too
    std::optional<Input<VO_Displayable*>> vector;   ///< leads the view
    Output<Dag_node*> group;

    bool dividesCurves = false;  ///< shows all pieces, whatever was picked
    bool curvesCutEachOther = false;
    bool cutsInView = false;  ///< curves cut each other where they cross when looked at along the direction
    qxLinear::Vector direction;
    int32_t lastNumber = 0;  ///< that a cutter was given
    Tolerances tolerances;

    template <class Io>
    void fields(Io& io) {
        io("curves", curves, MayGo);
        io("cutters", cutters, MayGo);
        io("planes", planes, MayGo);
        io("vector", vector, MayGo);
        io("group", group);
        io("dividesCurves", dividesCurves);
        io("curvesCutEachOther", curvesCutEachOther);
        io("cutsInView", cutsInView);
        io("direction", direction);
        io("lastNumber", lastNumber, NotCopied);
        io("tolerances", tolerances);
    }

    int validate() const override;
    bool isShared(const CommandThing& input) const override;
    int run() override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    /// The pieces of a curve go with it. Without one of them, or a cutter, it goes on with the others.
    bool onDagDeleted(Dag_node* node) override;

 private:
    struct Cutters;
    struct Cut;
    void numberCutters();
    bool isBounded(const CurvePiece& piece) const;
    static ZqOwned<zq_spline> counted(const Trimmed& its);
    std::vector<Cut> cut(Trimmed& its, const Cutters& all) const;
    void show(Trimmed& its, std::vector<Cut> cuts);
    bool drop(const Dag_node* node);
};
extern template class CommandOf<CurveTrim>;
void readFormerList(ioReadContext& io, CurveTrim& trim);
