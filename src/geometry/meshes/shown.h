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

    /// Ends with the surface as it is: what curves on it look like is good until then.
    std::shared_ptr<const char> life = std::make_shared<char>();

    std::shared_ptr<const qxGeom::CompactMesh> mesh;  ///< null where it failed
    std::optional<VODTessParams> meshParams;
    double longestEdge = 0;     ///< of triangles at whose corners something is measured; 0 for any
    std::vector<float> values;  ///< of an analysis, for each vertex of the mesh
};

/// Ends when the record's geometry or its trims change.
std::shared_ptr<const char> MO_shown_life(Spline_surface* record);

/// The lines of a curve, surface or shell, as dense as its node asks for. Null where nothing is shown. The tolerance is the world's:
/// a node that has grown gets finer ones. They are the asker's for as long as he likes.
std::shared_ptr<const qxTess::Lines> MO_shown_lines(Spline_surface* record, double tolerance = 0.01);
/// Makes those of many nodes that are missing, on all cores. A stop by the user leaves some out.
void MO_make_shown_lines(std::span<Dag_node* const> nodes, double tolerance = 0.01,
                         qxUtil::Progress* progress = nullptr);

/// Each span of a line has so many parts at least, where it bends. The user's environment says so, and most say nothing: 1.
int MO_least_line_parts();

/// Off while a film is played that does without them. Their lines have no points then.
void MO_draw_trim_edges(bool on);

/// What is seen of a curve on a surface: a line for each part that lies on what the node shows.
struct MO_CurveLines {
    qxTess::Lines lines;
    std::vector<qxLinear::Point> editPoints;  ///< where it has its knots
};
/// Null without a surface.
std::shared_ptr<const MO_CurveLines> MO_shown_curve(MO_Curve_on_Surface* curve, double tolerance = 0.01);

/// The triangles of a surface or shell, around the normals of its own: whether these point out is told by where it appears
/// (`DagNodeInstance::isFlipped`). Null for curves, and where it fails.
std::shared_ptr<const qxGeom::CompactMesh> MO_shown_mesh(Spline_surface* record,
                                                         const VODTessParams& worldParams = {});
void MO_make_shown_meshes(std::span<Dag_node* const> nodes, const VODTessParams& worldParams = {},
                          qxUtil::Progress* progress = nullptr);

// ---- Numbers that an analysis leaves beside the triangles, one for each vertex. They go with the triangles.

/// The triangles that are there, whatever they were made for; else those of standard fineness. Of a mesh node its own, for as long as
/// it has them.
std::shared_ptr<const qxGeom::CompactMesh> MO_mesh_to_analyse(Dag_node* node);
/// From now on, and until its shape changes, a surface or shell has triangles with short edges: two tell nothing of what lies over the
/// middle of a flat sheet.
void MO_measure_at_vertices(Dag_node* node);
/// False when they don't fit the triangles that are there.
bool MO_set_mesh_values(Dag_node* node, std::vector<float> values);
/// Empty where there are none.
std::span<const float> MO_mesh_values(const Dag_node* node);
