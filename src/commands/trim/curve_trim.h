// Curves cut at other shapes: the pieces that users have picked, or all of them.
#pragma once
#include <array>
#include <vector>

#include "commands/command.h"
#include "shapes/curves/cutting.h"

struct CurveTrim final : CommandOf<CurveTrim> {
    static constexpr int kNumber = 100;

    /// A place on a curve, and the piece that lay there when it was picked.
    struct Pick {
        int32_t curve = 0;  ///< by its number among the curves
        double share = 0;   ///< of the curve's parameters
        bool isFound = false;
        CurvePiece piece = {};

        template <class Io>
        void fields(Io& io) {
            io("curve", curve);
            io("share", share);
            io("isFound", isFound);
            io("piece", piece);
        }
    };
    struct PieceOfCurve {
        int32_t curve = 0;
        CurvePiece piece;
        bool operator==(const PieceOfCurve&) const = default;

        template <class Io>
        void fields(Io& io) {
            io("curve", curve);
            io("piece", piece);
        }
    };

    std::vector<Input<Dag_node*>> curves;
    std::vector<Input<Dag_node*>> cutters;         ///< curves and surfaces
    std::vector<Input<VO_Displayable*>> planes;    ///< that cut, too
    std::optional<Input<VO_Displayable*>> vector;  ///< leads the view
    Output<Dag_node*> group;
    std::vector<Output<Dag_node*>> pieces;

    std::vector<Pick> picks;
    bool dividesCurves = false;  ///< shows all pieces, whatever was picked
    bool curvesCutEachOther = false;
    bool cutsInView = false;  ///< curves cut each other where they cross when looked at along the direction
    qxLinear::Vector direction;

    std::vector<PieceOfCurve> shown;    ///< what each of the pieces is
    std::vector<PieceOfCurve> leftOut;  ///< those that users have deleted
    std::vector<int32_t>
        turned;  ///< curves that run the other way since: their cuts are still counted as before

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("cutters", cutters);
        io("planes", planes);
        io("vector", vector);
        io("group", group);
        io("pieces", pieces);
        io("picks", picks, NotCopied);
        io("dividesCurves", dividesCurves);
        io("curvesCutEachOther", curvesCutEachOther);
        io("cutsInView", cutsInView);
        io("direction", direction);
        io("shown", shown, NotCopied);
        io("leftOut", leftOut, NotCopied);
        io("turned", turned, NotCopied, Since(2));
    }

    int validate() const override;
    int run() override;
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    /// Without a piece, or an input, it goes on with the others.
    bool onDagDeleted(Dag_node* node) override;
    bool onDisplayableDeleted(VO_Displayable* displayable) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;

 private:
    struct Cut;
    std::vector<Cut> cutAll(bool& anyCut);
    void matchPieces(const std::vector<Cut>& cuts);
    void dropCurve(int number);
    void dropCutter(int cutter);
    bool drop(const Dag_node* node);
};
extern template class CommandOf<CurveTrim>;
