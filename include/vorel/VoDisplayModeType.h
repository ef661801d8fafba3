// How objects are drawn. Each mode is on or off; nodes, curves and surfaces know some of them each.
#pragma once

enum VoDisplayModeType : int {
    // Nodes
    kDisplayBoundingBox = 0,
    kDisplayInvisible = 1,
    kDisplayTemplate = 2,
    kDisplayDashed = 3,
    kDisplayConstructionPlane = 8,
    kDisplayCompressed = 9,

    // Curves and surfaces
    kDisplayHull = 4,
    kDisplayEditPoints = 5,
    kDisplayKeyPoints = 6,
    kDisplayCVs = 7,
};
