// Surfaces made plain, in place: without weights, and of degree 3 at most. Those that are so already stay as they are.
#pragma once
#include "nurbs/fwd.h"

/// Names are those of the construction options that ask for it.
enum class PlainCubic {
    Fit,      ///< with as few spans as the tolerance needs
    Hermite,  ///< on the surface's own knots, with more between them where needed
    Fillet,   ///< the same along u alone; only the edges along u are held to the tolerance
};

struct PlainCubicTask {
    double tolerance = 0;
    /// In radians: how much normals may turn, for `Hermite` and `Fillet` along the edges. From pi on they are free.
    double angle = 0;
};

/// False where it isn't within the tolerances afterwards: the nearest surface that was found has taken its place, or it stays for
/// want of one.
bool MS_rebuild_nonrat_cubic(zq_surface* surface, PlainCubic how, const PlainCubicTask& task);
/// All surfaces of a shell.
bool MS_shell_rebuild_nonrat_cubic(zq_shell* shell, PlainCubic how, const PlainCubicTask& task);

/// How many polynomial pieces it consists of.
int MS_patch_count(const zq_surface* surface);
