// A body of several faces, and the sheet that has halved it and lies beside it now. Faces that the sheet went through are whole where their
// side was left, and keep their last cut elsewhere. The others go by these, or the body would be open.
#pragma once
#include <vector>

#include "commands/command.h"

struct UncutFaces;

struct BesideSheet {
    bool isBeside = false;
    std::vector<Dag_node*> gone, whole;  ///< when both last met, of those that the sheet didn't go through

    /// What they are while both still meet.
    static BesideSheet asMet(const UncutFaces& faces, const std::vector<Output<MO_Curve_on_Surface*>>& drawn);
    /// `isInsideGone`: what users have cut off the body. `isAllLeft`: all of it lies on the other side.
    void settle(const std::vector<Output<MO_Curve_on_Surface*>>& drawn, bool isInsideGone,
                bool isAllLeft) const;
    void forget(const void* record);

    bool operator==(const BesideSheet&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("isBeside", isBeside);
        io("gone", gone);
        io("whole", whole);
    }
};
