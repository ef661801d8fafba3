// Sheets below a group that enclose something together, as the walls of a box.
#pragma once
#include <algorithm>
#include <cstddef>
#include <vector>

#include "commands/turned_grounds.h"

class DagNodeInstance;
struct MetSurface;

/// What lies below a group encloses something together, however each sheet was drawn. Which side of it that is on is told when a command
/// meets them, and holds from then on: they are moved apart, and turned round.
struct EnclosingSheets {
    std::vector<Dag_node*> sheets;
    TurnedGrounds turned;  ///< those of which that side isn't the one behind them
    /// Else the sides of mirrored ones are as they are seen, which older files tell.
    bool areAsDrawn = false;
    /// For each the first of those that it closes a ring with, as four walls do: they cut windows. Others only part what they meet.
    std::vector<Dag_node*> rings;
    /// A wall that closes, as that of a bore, has its inside where all have it. In older scenes it is a body of its own.
    bool areWallsParts = false;

    /// From then on what is behind each of these lies in what they enclose. `together`: so near to each other they hang together. Older
    /// scenes have curves by the normals of each, and go on so: `isAnythingDrawn`.
    void turnTogether(std::vector<MetSurface>& surfaces, bool isAnythingDrawn, double together);
    /// Pipes cut windows, and so do the walls of a box together. Of each surface the first one of its window, or `DrawnOnEach::kNoWindow`:
    /// other sheets and planes only part what they meet. Behind them stand those that have left the group, `count` in all.
    std::vector<size_t> windowsOf(const std::vector<MetSurface>& surfaces, size_t count) const;

    /// Nothing below it encloses anything, neither alone nor with others.
    bool doOnlyPart(const DagNodeInstance& whole) const;

    bool has(const Dag_node* node) const { return std::ranges::find(sheets, node) != sheets.end(); }
    bool follow(Dag_node* node, const NewParameters& now) { return has(node) && turned.follow(node, now); }
    void forget(const void* record);
    /// Once a file was read
    void settle(const DagNodeInstance& group);

    bool operator==(const EnclosingSheets&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("sheets", sheets);
        io("turned", turned);
        io("areAsDrawn", areAsDrawn, Since(2));
        io("rings", rings, Since(3));
        io("areWallsParts", areWallsParts, Since(4));
    }

 private:
    /// Null for one that closes nothing.
    const Dag_node* ringOf(const Dag_node* node) const;
    /// Those that are known stay as they are, and the others go by them.
    EnclosingSheets among(const std::vector<MetSurface>& surfaces, double together) const;
};
