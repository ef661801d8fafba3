// What a renderer shows, as triangles that any camera can look at (`seen.h`). They are made once: afterwards nothing asks the scene's
// geometry again.
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/linear/matrix.h"
#include "meshes/compact_mesh.h"
#include "scene/places/boxes.h"
#include "scene/places/instance.h"

class AR_Sides;

/// One appearance of a node, or of the polygons that wear one of its looks.
struct AR_Body {
    DagNodeInstance where = {};
    int part = 0;  ///< of the node's render information; 0 for the whole of it
    /// In the node's own space, and shared by its appearances that look alike. Triangles run counter-clockwise around their outer side.
    std::shared_ptr<const qxGeom::CompactMesh> mesh;
    MO_Box box = {};  ///< around the mesh
    std::shared_ptr<const AR_Sides> sides =
        {};  ///< of what is seen from outside alone; null where both sides show
    qxLinear::AffineMatrix toWorld = {};
    /// When the picture's time ends, for what moves meanwhile.
    std::optional<qxLinear::AffineMatrix> toWorldLater = {};
};

struct AR_Bodies {
    std::vector<AR_Body> all;
    std::vector<Dag_node*> failed;  ///< no triangles could be made of them
};

/// Of what is visible below a node, or in the current scene for null, or of what is picked there when the options say so: surfaces as
/// finely as the renderer is told to divide them, in steps or within each object's tolerance, and polygons as they are. Maps of
/// heights and lights move their points.
AR_Bodies AR_bodies(Dag_node* top = nullptr, bool byTolerance = false);

/// Where the bodies stand now is where they are when the picture's time ends. Call it with the scene at that frame. Their nodes have
/// to be there still; `AR_see` needs none.
void AR_note_motion(std::span<AR_Body> bodies);
