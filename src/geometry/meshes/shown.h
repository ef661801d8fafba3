// What shapes look like: their lines and triangles. Both are made when somebody asks, and stay with the geometry until that changes.
#pragma once
#include <memory>
#include <optional>
#include <span>

#include "scene/records.h"
#include "tessellation/lines.h"
#include "tessellation/params.h"

namespace qxGeom {
struct CompactMesh;
}

/// What is kept in a record's `drawCache`, in the node's own space. It is worth something for the limits that it was made with.
struct MO_ShownShape final : DAG_DrawCache {
    std::shared_ptr<const qxTess::Lines> lines;
    std::optional<qxTess::LineLimits> lineLimits;

    std::shared_ptr<const qxGeom::CompactMesh> mesh;  ///< null where it failed
    std::optional<VODTessParams> meshParams;
};

/// The lines of a curve, surface or shell, as dense as its node asks for. Null where nothing is shown. The tolerance is the world's:
/// a node that has grown gets finer ones. They are the asker's for as long as he likes.
std::shared_ptr<const qxTess::Lines> MO_shown_lines(Spline_surface* record, double tolerance = 0.01);
/// Makes those of many nodes that are missing, on all cores. A stop by the user leaves some out.
void MO_make_shown_lines(std::span<Dag_node* const> nodes, double tolerance = 0.01,
                         qxUtil::Progress* progress = nullptr);

/// The triangles of a surface or shell, around the normals of its own: whether these point out is told by where it appears
/// (`DagNodeInstance::isFlipped`). Null for curves, and where it fails.
std::shared_ptr<const qxGeom::CompactMesh> MO_shown_mesh(Spline_surface* record,
                                                         const VODTessParams& worldParams = {});
void MO_make_shown_meshes(std::span<Dag_node* const> nodes, const VODTessParams& worldParams = {},
                          qxUtil::Progress* progress = nullptr);
