// Which surfaces and faces a construction is built on: their keys in its tables, and their geometry.
#pragma once
#include <compare>
#include <cstdint>
#include <functional>
#include <memory>

#include "nurbs/fwd.h"
#include "scene/places/instance.h"

namespace qxDMD {

/// A face of a surface, as the surface was after so many trims.
struct InputSpan {
    Dag_node* node = nullptr;
    int32_t faceIndex = 0;  ///< from 0; -1 for the whole surface
    int32_t trimStage = 0;

    bool operator==(const InputSpan&) const = default;
    /// By node, then by face.
    std::strong_ordering operator<=>(const InputSpan& other) const {
        if (node != other.node)
            return std::less<>()(node, other.node) ? std::strong_ordering::less
                                                   : std::strong_ordering::greater;
        if (const auto order = faceIndex <=> other.faceIndex; order != 0) return order;
        return trimStage <=> other.trimStage;
    }
};

/// A surface, or a face of a trimmed one, where it appears in the scene.
class InputConstructor {
 public:
    /// The second index and the flag mean what the construction wants them to. Only the index tells inputs apart.
    explicit InputConstructor(DagNodeInstance surface, int faceIndex = 0, int secondaryIndex = 0,
                              bool flag = false)
        : m_surface(std::move(surface)),
          m_faceIndex(faceIndex),
          m_secondaryIndex(secondaryIndex),
          m_flag(flag) {}

    const DagNodeInstance& surface() const { return m_surface; }
    int faceIndex() const { return m_faceIndex; }
    int secondaryIndex() const { return m_secondaryIndex; }
    bool flag() const { return m_flag; }
    bool operator==(const InputConstructor& other) const {
        return m_surface == other.m_surface && m_faceIndex == other.m_faceIndex &&
               m_secondaryIndex == other.m_secondaryIndex;
    }

    /// A zq_face, or the zq_surface of an untrimmed node, in the world: as it was when first asked for. Null when the node has
    /// no such face.
    const zq_ob* geometry() const;

 private:
    DagNodeInstance m_surface;
    int m_faceIndex, m_secondaryIndex;
    bool m_flag;
    mutable std::shared_ptr<const zq_ob> m_geometry;  ///< copies share it: it never changes
};

}  // namespace qxDMD
