// What the constraint solver notes of the way to a joint's ends when it finds out how far a skeleton reaches.
#pragma once

enum SolverMode : int {
    SOLVER_RADIAL_FORCE = 0,  ///< every pose on the way
    SOLVER_POINT_FORCE = 1,   ///< the two outermost poses
};

/// Set by the debug command "scMode" with "pointForce" or "radialForce".
inline constinit int scMode = SOLVER_POINT_FORCE;
