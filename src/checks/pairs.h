// Shapes that lie where others do.
#pragma once
#include "checks/findings.h"

/// All but one of each group of equal shapes are copies of that one: history, measures and plain names speak for it.
McheckColumn mcheckCopies(const std::vector<McheckShape>& shapes);

struct McheckOverlaps {
    McheckColumn duplicates;  ///< within the tolerance, both ways
    McheckColumn embedded;    ///< in another one that goes on beyond them
};
McheckOverlaps mcheckOverlaps(const std::vector<McheckShape>& shapes, double tolerance);
