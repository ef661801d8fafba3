// What a node shows, cut with many planes at once.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "base/linear/fwd.h"
#include "shapes/regions/plane_sections.h"

class DagNodeInstance;
namespace qxDMD {
class RefObject;
}
namespace qxUtil {
class Progress;
}

/// The curves in which one plane cuts it, in the world.
struct NodeSection {
    std::vector<PlaneSection> curves;
    bool isWhole = true;  ///< false when a part couldn't be cut
};
/// A surface with its trims, a shell or a mesh; others have no curves. On all cores. Once cancelled, the rest stays empty and isn't
/// whole. A surface may be cut as an earlier stage of its trims had left it.
std::vector<NodeSection> MO_cut_with_planes(const DagNodeInstance& instance,
                                            std::span<const qxLinear::Plane> planes, double tolerance,
                                            qxUtil::Progress* progress = nullptr,
                                            std::optional<int> stage = {});
/// The same of an object of another scene, where this one shows it.
std::vector<NodeSection> MO_cut_with_planes(const qxDMD::RefObject& object,
                                            std::span<const qxLinear::Plane> planes, double tolerance,
                                            qxUtil::Progress* progress = nullptr);
