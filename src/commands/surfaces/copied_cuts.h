// Copies in an array have the cut of their original, which ends where that meets a plate. Some of them come over the plate's border, or
// to a recess in it, and end there. Who draws the row on the plate alone means this, too.
#pragma once
#include <cstdint>
#include <optional>
#include <unordered_map>
#include <vector>

#include "commands/surfaces/met_surfaces.h"
#include "commands/trim/uncut_faces.h"

class CutsOfOriginals {
 public:
    /// `lines`: those that other bodies were cut along where they meet the plate.
    explicit CutsOfOriginals(const std::vector<const MO_Curve_on_Surface*>& lines);
    /// Tells each copy of what was cut so: see `MetSurface::isInsideGone`.
    void tell(std::vector<MetSurface>& copies) const;

 private:
    std::unordered_map<uint64_t, bool> m_areInsidesGone;  ///< by the numbers that copied lines have
};

/// Leaves those of its lines by which a copy is cut further than its original. False where it lacks what only its original has lost.
bool MO_leave_further_lines(MetSurface& copy, double tolerance);
/// Users have cut nothing along such lines: it is cut like its original.
void MO_cut_copies(const std::vector<MetSurface>& copies, const DrawnCurves& drawn);
