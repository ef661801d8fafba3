// Cages as texts: OBJ files of other programs, and texts of our own.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "modelling/cage.h"

namespace qxDGD {

struct ObjRead {
    SubdivControlCage cage;
    /// Faces were left out, or have got vertices of their own: they named vertices that don't exist, had fewer than three sides or
    /// more than a face can have here, or were the third one along an edge.
    bool isRepaired = false;
    /// Faces came twice, or from both sides: one of each is there.
    bool hadDoubles = false;
};
/// The polygons of an OBJ text; whatever else is in there is passed over.
ObjRead readObj(std::string_view text, double scale = 1);

/// Line by line: "cage", then "v" with a place, "f" with the numbers of a face's vertices, counted from 0 in each cage, and "e"
/// with the two ends of a half-edge, its sharpness, and both numbers of its shape where it has one. "behavior-version" with the
/// version ends it.
std::string writeCages(std::span<const SubdivControlCage> cages, std::string_view version);
/// False for other texts. A cage with a fault is left out.
bool readCages(std::string_view text, std::vector<SubdivControlCage>& cages);

}  // namespace qxDGD
