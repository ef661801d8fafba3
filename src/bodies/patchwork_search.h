// Where a patchwork is met: by the nearest way, or by a ray.
#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "scene/places/instance.h"

/// A place on one of its patches, in the world.
struct MsfPlace {
    DagNodeInstance patch;
    qxLinear::Point point;
    double u = 0, v = 0;
    double distance = 0;  ///< from where somebody asked
};

/// For many questions while nothing changes: of a patch that comes near, more is kept.
class MsfClosestPoint {
 public:
    enum class Trims : bool { Count, AreIgnored };
    /// One appearance of the node that carries the patchwork.
    explicit MsfClosestPoint(const DagNodeInstance& whole, Trims trims = Trims::Count);
    ~MsfClosestPoint();

    /// Of equally near places, that on the first patch. Nothing for nodes that are no patchwork, and where nothing is left of it.
    std::optional<MsfPlace> find(const qxLinear::Point& point);

 private:
    struct Patch;
    std::vector<Patch> m_patches;
    const Trims m_trims;
};

/// The first place on each patch that can be seen, whatever trims have left there; the nearest comes first.
std::vector<MsfPlace> MSF_ray_hits(const DagNodeInstance& whole, const qxLinear::Point& origin,
                                   const qxLinear::Vector& direction);
