// Triangles laid onto the points of a scan.
#pragma once
#include <span>

#include "meshes/compact_mesh.h"

namespace qxUtil {
class Progress;
}

namespace qxGeom {

class ScanTree;

struct ScanMeshing {
    double cell = 0;   ///< about the size of a triangle; 0: as the points suggest
    double reach = 3;  ///< cells across which points are averaged: noise goes, and so do details
    double hole = 3;   ///< the radius of the widest hole that closes, in cells
    int fewest = 8;    ///< points around a place, within some two cells, without which they are strays

    bool isSound() const;
};

/// How a scan would be meshed best, from its spacing and its noise. `cell` stays 0 when the points lie on no surface.
ScanMeshing estimateScanMeshing(const ScanTree& tree);

/// Faces outwards where the scan goes around something. Its vertices lie on the surface that the points have in common, nearer to it
/// than single points are. Edges are rounded by less than a cell. Empty where no surface was found, and when the work was cancelled.
CompactMesh meshOfScan(const ScanTree& tree, const ScanMeshing& settings,
                       qxUtil::Progress* progress = nullptr);

}  // namespace qxGeom
