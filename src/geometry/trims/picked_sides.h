// What somebody has picked among things that enclose a part of the surface, such as pins, rings and windows: told by on which side of each
// it lay. Wherever these are moved, what one of them has cut away stays so.
#pragma once
#include <optional>
#include <set>
#include <vector>

#include "geometry/trims/trim_records.h"

class CurveDrawings;
struct CurveDrawing;

class PickedSides {
 public:
    /// For each cutter, whether a region lies in what it encloses.
    using Sides = std::vector<bool>;

    /// Nothing where some of what bounded the regions encloses nothing, or nobody can tell any more what drew it.
    static std::optional<PickedSides> of(const std::vector<trim_selector>& picks, CurveDrawings& drawings);

    /// Whether somebody who picked these means a region that lies there. Nothing where he has picked one of several that did.
    std::optional<bool> areMeant(const Sides& sides) const;

    std::vector<CurveDrawing> cutters;

 private:
    /// All that lies in a cutter and not on its islands was picked.
    struct Window {
        size_t cutter;
        std::vector<size_t> islands;
    };
    /// Of cutters that had all along them picked inside. False where something else was, too.
    bool findWindows(const std::vector<bool>& areWhole);
    bool liesInWindow(const Sides& sides) const;

    std::set<Sides> m_picked, m_alike;  ///< of the latter nothing else was left
    std::set<Sides> m_others;           ///< beside them
    /// What bounded picked regions that lay in none of that. They may lie on either side of all else, as both ends of a face that a pipe
    /// goes through.
    std::vector<std::vector<size_t>> m_beyond;
    std::vector<Window> m_windows;
};
