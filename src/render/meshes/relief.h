// What moves the points of surfaces when they are rendered: maps of heights on their shaders, and lights that warp them. Programs see
// it where they ask for the renderer's polygons.
#pragma once
#include <memory>
#include <unordered_map>
#include <vector>

#include "base/linear/matrix.h"
#include "nurbs/fwd.h"
#include "render/lights/lamps.h"
#include "render/textures/prepared.h"

struct AR_ObjectInfo;
struct Dag_node;
namespace nurbs {
struct Tessellation;
}

/// Maps that look the same on all who wear them. Some take long to prepare.
using AR_SharedMaps = std::unordered_map<const AR_TextureInfo*, std::shared_ptr<const AR_PreparedTexture>>;

/// Prepared for one node in one place of the world. Nothing of it changes any more, so that any thread can shape triangles with it.
class AR_Relief {
 public:
    /// Nodes that are rendered together share their maps.
    AR_Relief(Dag_node* node, const qxLinear::AffineMatrix& toWorld, AR_SharedMaps& maps);

    /// False for a node whose points stay where they are in every place.
    static bool isOn(Dag_node* node);

    /// False where all points stay where they are.
    explicit operator bool() const { return m_heights || !m_warps.empty(); }

    /// Moves the points of the node's own geometry, in its own space, and turns the normals. What was closed stays closed. False, with
    /// points anywhere, where heights or lights have no end.
    bool shape(const zq_ob* geometry, nurbs::Tessellation& mesh) const;

 private:
    struct Warp {
        std::unique_ptr<const AR_Lamp> lamp;
        double intensity, steps;
    };

    std::vector<double> heightsOf(const zq_ob* geometry, const nurbs::Tessellation& mesh) const;
    void warp(qxLinear::Point& point) const;

    std::shared_ptr<const AR_PreparedTexture> m_heights;
    bool m_isSolid = false;       ///< the map lies in space, and its heights don't go by the body's size
    bool m_goesByLength = false;  ///< the map grows evenly along surfaces, whatever their parameters do
    bool m_isTurned = false;      ///< the body's outer side is the one that its normals lead away from
    std::vector<Warp> m_warps;
    qxLinear::AffineMatrix m_toWorld, m_toNode;
};
