// What people draw, and where it can lie.
#pragma once
#include <array>
#include <memory>
#include <vector>

#include "nurbs/build.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTM.h"

namespace turned {

using Point = std::array<double, 3>;

/// Drawings are some 10 cm large, about the origin, and put into their place by a matrix.
struct Place {
    const char* name;
    VoTM matrix;
    double scale = 1;

    Point operator()(Point point) const {
        matrix.transPoint(point[0], point[1], point[2]);
        return point;
    }
    Point direction(Point along) const {
        matrix.transVector(along[0], along[1], along[2]);
        return along;
    }
};
/// The first one leaves all as drawn.
const std::vector<Place>& places();

/// Closed curves in a surface's parameters, from 0 to 1 each.
using Hole = std::vector<std::array<double, 2>>;

struct Drawing {
    const char* name;
    ZqOwned<zq_spline> (*curve)();
    ZqOwned<zq_surface> (*surface)() = nullptr;
    std::vector<Hole> trims = {};  ///< the outline first
};
const std::vector<Drawing>& curves();
const std::vector<Drawing>& surfaces();

/// A drawing in the scene, in its place.
struct Drawn {
    Drawn(const Drawing& drawing, const Place& place);
    std::unique_ptr<VoCurve> curve;
    VoCurveNode curveNode;
    std::unique_ptr<VoSurface> surface;
    VoSurfaceNode surfaceNode;
};

}  // namespace turned
