// Directions that users tell at a point turn with the node below it, however its parameters run.
#pragma once
#include "base/linear/matrix.h"

struct VO_Displayable;

struct DISP_ToldWhere {
    bool turns = false;
    qxLinear::AffineMatrix ground;  ///< to the world, when the direction was told

    /// It is told now, at a point.
    void note(const VO_Displayable* start);
    /// What has become of the direction, 1 long.
    qxLinear::Vector now(const qxLinear::Vector& told, const VO_Displayable* start) const;
    /// The node has been mirrored since.
    bool isMirrored(const VO_Displayable* start) const;

    bool operator==(const DISP_ToldWhere&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("turns", turns);
        io("ground", ground);
    }
};
