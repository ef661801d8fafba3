// What moves the points of surfaces when they are rendered: maps of heights on their shaders, and lights that warp them. Programs see
// it where they ask for the renderer's polygons.
#pragma once
#include <memory>
#include <span>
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
namespace qxGeom {
struct CompactMesh;
}

/// Maps that look the same on all who wear them. Some take long to prepare.
using AR_SharedMaps = std::unordered_map<const AR_TextureInfo*, std::shared_ptr<const AR_PreparedTexture>>;

/// Prepared for one node in one place of the world. Nothing of it changes any more, so that any thread can shape triangles with it.
class AR_Relief {
 public:
    /// Nodes that are rendered together share their maps.
    AR_Relief(Dag_node* node, const qxLinear::AffineMatrix& toWorld, AR_SharedMaps& maps);

    /// False for a node whose points stay where they are in every place, and for polygons that were moved when they were made.
    static bool isOn(Dag_node* node);

    /// False where all points stay where they are.
    explicit operator bool() const { return !m_maps.empty() || !m_warps.empty(); }

    /// Moves the points of the node's own geometry, in its own space, and turns the normals. What was closed stays closed. False, with
    /// points anywhere, where heights or lights have no end.
    bool shape(const zq_ob* geometry, nurbs::Tessellation& mesh) const;
    /// The same for polygons with their outer side outside. `looks` has the number of each triangle's look, or is empty.
    bool shape(qxGeom::CompactMesh& mesh, std::span<const int> looks = {}) const;

 private:
    struct Map {
        std::shared_ptr<const AR_PreparedTexture> heights;  ///< null for a look without one
        bool isSolid;       ///< it lies in space, and its heights don't go by the body's size
        bool goesByLength;  ///< something of it grows evenly along surfaces, whatever their parameters do
    };
    struct Warp {
        std::unique_ptr<const AR_Lamp> lamp;
        double intensity, steps;
    };

    struct Face {
        const Map* map;             ///< null where nothing raises it
        const zq_surface* surface;  ///< null for polygons
    };

    static Map prepareMap(const AR_ObjectInfo& object, const Dag_node* node, AR_SharedMaps& shared);
    bool move(const std::vector<Face>& faces, nurbs::Tessellation& mesh) const;
    std::vector<double> heightsOf(const std::vector<Face>& faces, const nurbs::Tessellation& mesh) const;
    void warp(qxLinear::Point& point) const;

    std::vector<Map> m_maps;  ///< of each look; none where no look has one
    bool m_isTurned = false;  ///< the outer side is the one that the surface's normals lead away from
    std::vector<Warp> m_warps;
    qxLinear::AffineMatrix m_toWorld, m_toNode;
};
