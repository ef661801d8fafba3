// A body of several faces, and the sheet that has halved it and lies beside it now. Faces that the sheet went through are whole where their
// side was left, and keep their last cut elsewhere. The others go by these, or the body would be open.
#pragma once
#include <vector>

#include "commands/command.h"

struct UncutFaces;

/// Users have hidden the sheet where nothing of it lay in the body: its lines enclose nothing. What lies in the body elsewhere closes it.
bool MO_is_sheet_hidden_beside(const UncutFaces& sheet,
                               const std::vector<Output<MO_Curve_on_Surface*>>& drawn);

struct BesideSheet {
    bool isBeside = false;
    std::vector<Dag_node*> gone, whole;  ///< when both last met, of those that the sheet didn't go through

    /// What they are while both still meet.
    static BesideSheet asMet(const UncutFaces& faces, const std::vector<Output<MO_Curve_on_Surface*>>& drawn);
    /// `isInsideGone`: what users have cut off the body. `closed`: all of it lies on the other side, and the sheet in these.
    void settle(const std::vector<Output<MO_Curve_on_Surface*>>& drawn, bool isInsideGone,
                const std::vector<const Dag_node*>* closed = nullptr) const;
    void forget(const void* record);

    bool operator==(const BesideSheet&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("isBeside", isBeside);
        io("gone", gone);
        io("whole", whole);
    }
};
