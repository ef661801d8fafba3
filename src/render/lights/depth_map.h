// Shadows from a map of depths: how far what is nearest to a light lies from it, all over the light's picture.
#pragma once
#include <span>

struct AR_DepthMap {
    int width = 0, height = 0;
    std::span<const float> depths;  ///< row by row
    double minBias = 0.05;          ///< what lies behind by no more than this shades nothing
    double maxBias = 1;             ///< the same towards the edge of the blurred spot
    double edgeQuality = 2;         ///< the spot's radius in pixels
};

struct AR_Shade {
    double shadowed = 0;  ///< the share of the light that doesn't arrive
    double depth = 0;     ///< how far into a translucent body the place lies, from 0 to 1
};

/// Places of the map go from -1 to 1. `translucence` is how deep light goes into what it meets, 0 for opaque things.
AR_Shade AR_shade_from(const AR_DepthMap& map, double x, double y, double distance, double translucence = 0);
