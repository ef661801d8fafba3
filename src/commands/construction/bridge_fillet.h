// A fillet from one side to another that touches a third one on its way, and takes its place.
#pragma once
#include "commands/command.h"
#include "commands/tolerances.h"
#include "commands/trim/ends.h"
#include "commands/trim/switched_trims.h"

struct BridgeFillet final : CommandOf<BridgeFillet>, SwitchesTrims {
    static constexpr int kNumber = 96;
    enum class Bridge : int32_t { Stays, Hides, Template };  ///< what becomes of the third side
    enum Status : int {
        // Of the first side that can't be used
        NoSurfaces = 2,
        IsNotSmooth = 4,
        IsInPieces = 5,

        IsNotTrimmed = 11,
        NoFillet = 12,
        HasTooManySpans = 13  ///< where it leaves a side, which ends only near it, or not at all
    };

    std::vector<Input<Dag_node*>> first, second, bridge;
    bool isFlipped = false;  ///< the ball lies on the other side of the bridge
    /// The part of its way, in shares. Beyond its ends it goes on as it bends there; only all of it cuts the sides.
    double from = 0, to = 1;
    bool showsContact = false;  ///< the curve along which it touches the bridge
    EndTrim trim = EndTrim::None;
    Bridge shown = Bridge::Stays;
    Tolerances tolerances;

    Output<Dag_node*> fillet, group;
    std::vector<Output<Dag_node*>> contact;  ///< one or none
    std::vector<Output<MO_Curve_on_Surface*>> onFirst, onSecond;
    Bridge drawn = Bridge::Stays;  ///< as the last run left it
    std::vector<Dag_node*> drawnSo;

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("second", second);
        io("bridge", bridge);
        io("isFlipped", isFlipped);
        io("from", from, Range(-0.25, 1.));
        io("to", to, Range(0., 1.25));
        io("showsContact", showsContact);
        io("trim", trim, Range(EndTrim::None, EndTrim::Surfaces));
        io("shown", shown, Range(Bridge::Stays, Bridge::Template));
        io("tolerance", tolerances.gap, FitTolerance);
        io("fillet", fillet);
        io("contact", contact);
        io("group", group);
        io("onFirst", onFirst);
        io("onSecond", onSecond);
        io("drawn", drawn, NotCopied);
        io("drawnSo", drawnSo, Since(2));
        io("tolerances", tolerances, Since(3));
    }
    int run() override;
    bool isToTrim() const override { return trim == EndTrim::Surfaces; }
    int undo() override;
    void forget(const void* record) override;
    /// The fillet stays in place of the third side.
    void onLeaving() override;

 private:
    int build();
    void drawBridge(Bridge how);
};
extern template class CommandOf<BridgeFillet>;
