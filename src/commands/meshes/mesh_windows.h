// Windows that are cut out of a mesh in one go. Boxes don't tell its pieces any more once these are moved over each other, or far.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "meshes/cut.h"

class MeshWindows {
 public:
    /// `alone` cuts the same mesh along one of the windows, and along nothing where there is none.
    using CutAlone = std::function<qxGeom::MeshCut(std::optional<size_t> window)>;
    /// Looks at these windows only.
    MeshWindows(const qxGeom::MeshCut& cut, std::span<const size_t> windows, const CutAlone& alone);

    /// What lies around all windows: the largest piece.
    int32_t rest() const { return m_rest; }
    /// The windows that enclose the piece.
    const std::vector<size_t>& around(int32_t piece) const { return m_around[piece]; }

 private:
    int32_t m_rest = 0;
    std::vector<std::vector<size_t>> m_around;
};
