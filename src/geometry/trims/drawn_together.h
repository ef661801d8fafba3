// Windows that overlap may all be drawn first, and then cut out one by one. A curve takes part in one trim alone, so the first cut may take
// lines along that the next one needs.
#pragma once
#include <optional>

#include "geometry/trims/stages.h"

struct EarlierStage {
    int number;
    int count;      ///< so many from there on become one
    TrimWish wish;  ///< what it is asked for then
};
/// Where a picked point lies in a cell that lines of an earlier stage close, and the others alone would take more along, that stage
/// goes on with it: it takes, or keeps, what both mean. So it does with islands that it has left. Several may have taken the lines. Touches
/// nothing.
std::optional<EarlierStage> MO_stage_that_goes_on(Dag_node* surface, const TrimWish& wish);
