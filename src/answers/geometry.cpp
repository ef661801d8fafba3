// Who answers what geometry asks.
#include "geometry/asks.h"

constinit const GeometryAsks geometryAsks = {
    .exchangeItems = notBuilt,    // animation/
    .unmovedPosition = notBuilt,  // animation/clusters/
};
