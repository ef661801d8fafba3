// A branch of surfaces, shells and faces becomes a branch of polygons: groups stay groups, and instances instances.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "tessellation/params.h"

class DagNodeInstance;
struct Dag_node;
namespace qxGeom {
struct CompactMesh;
}
namespace qxUtil {
class Progress;
}

struct PolygonTask {
    enum class By {
        Tolerance,  ///< no polygon lies further from the surface than `params` allow
        Steps,      ///< as many along u and v of each span
        Flatness,   ///< between the least and the most steps for each span, as `threshold` asks for
        Count,      ///< the most that are no more than `count`, all surfaces equally fine
        Renderer,   ///< steps or flatness, as each object has it for the renderer, or the user for all
        RendererTolerance,  ///< as near to the surface as each object has it for the renderer, or the user for all
    };
    By by = By::Tolerance;
    bool quads = false;         ///< pairs of triangles become one polygon where they can
    bool asMeshes = false;      ///< mesh nodes, in place of polysets
    bool isRendered = false;    ///< moved by maps of heights and by lights, if the renderer shows textures
    VODTessParams params = {};  ///< lengths are the world's
    int alongU = 1, alongV = 1;
    int leastSteps = 1, mostSteps = 1;
    double threshold = 1;  ///< the cosine of how far the surface turns along an edge
    int count = 1;
    int countTolerance = 0;  ///< a count that is off by no more is good enough, also above it
};

/// A surface or shell, or something with one below it. Face nodes count, but not where a tolerance decides.
bool MO_has_surfaces(const Dag_node* node, PolygonTask::By by);
/// At the top level, where the node stands in the world; it looks like that. What fails is
/// told by its name and left out. Null, and nothing is made, where nothing is left, and after a stop by the user.
Dag_node* MO_make_polygons(Dag_node* node, const PolygonTask& task, qxUtil::Progress* progress = nullptr);

/// A mesh for each surface, shell or face as the renderer shows it there, in the node's own space, its outer side where the node's normals
/// point; null where that fails. The scene stays as it is.
std::vector<std::unique_ptr<qxGeom::CompactMesh>> MO_tessellate_as_rendered(
    std::span<const DagNodeInstance> appearances, bool byTolerance = false);
