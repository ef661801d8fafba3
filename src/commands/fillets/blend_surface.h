// A surface from one picked chain of contacts to another, tangent to what these lie on.
#pragma once
#include <array>
#include <vector>

#include "commands/command.h"
#include "commands/picked_lines.h"
#include "commands/tolerances.h"

struct BlendSurface final : CommandOf<BlendSurface>, GoesAlongLines {
    static constexpr int kNumber = 8;
    enum Status : int { HasNoChain = -2, IsApart = 1, HasNoBlend = 2, IsNotSmooth = 3 };

    /// Places that belong together, one on each chain. Closed chains begin there. Where users have chosen none, they lie side by side, and
    /// both chains run the same way, whichever of them is reversed.
    struct Anchor {
        int32_t contact = -1;  ///< -1: not chosen
        double share = 0;      ///< of the contact's length
        template <class Io>
        void fields(Io& io) {
            io("contact", contact, AtLeast(-1));
            io("share", share, Range(0., 1.));
        }
        bool isChosen() const { return contact >= 0; }
        bool operator==(const Anchor&) const = default;
    };

    std::vector<Input<MoContact>> first, second;
    bool isFirstReversed = false, isSecondReversed = false;
    Anchor firstAnchor, secondAnchor;
    Output<Dag_node*> surface;
    Tolerances tolerances;
    bool staysInWedge = true;  ///< of the sides' tangent planes; those of older files may leave it

    template <class Io>
    void fields(Io& io) {
        io("first", first);
        io("second", second);
        io("isFirstReversed", isFirstReversed);
        io("isSecondReversed", isSecondReversed);
        io("firstAnchor", firstAnchor, NotCopied);
        io("secondAnchor", secondAnchor, NotCopied);
        io("surface", surface);
        io("tolerances", tolerances, NotCopied, Since(2));
        io("staysInWedge", staysInWedge, Since(3));
    }
    void read(ioReadContext& io) override { staysInWedge = false, CommandOf::read(io); }
    int validate() const override;
    int run() override;
    void eachLine(const VisitLine& visit) override { visit(LineOf(first)), visit(LineOf(second)); }
    bool makesOneOfEachLine() const override { return true; }
    void onListModified(int itemKind, void* item, long (*notify)(void* data, Dag_node*), void* data) override;
};
extern template class CommandOf<BlendSurface>;
