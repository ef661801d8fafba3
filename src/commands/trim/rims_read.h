// Who goes along the rims of windows needn't run again while other windows move.
#pragma once
#include <cstdint>
#include <vector>

#include "commands/inputs.h"

/// Of trimmed surfaces it reads nothing but what lies along its lines.
struct ReadsRims {
    virtual ~ReadsRims() = default;
    /// That is as it was in the last run, and so are the results.
    virtual bool areRimsStill() const = 0;
};

/// What trims have left along curves on surfaces, as one number. 0 where that can't be told: for trim edges, lines of constant u or v, and
/// rims that later trims have taken.
uint64_t MO_rims_along(const std::vector<Input<MoContact>>& lines);
