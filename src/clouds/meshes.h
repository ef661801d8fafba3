// Meshes of clouds.
#pragma once
#include <memory>

#include "meshes/scans/scan_mesh.h"

struct CD_Cloud;
struct Dag_node;

/// A node "fromCloud" at the top level; null where the points lie on no surface.
Dag_node* CD_mesh_node(CD_Cloud& cloud, const qxGeom::ScanMeshing& settings,
                       qxUtil::Progress* progress = nullptr);
/// How the cloud would be meshed best.
qxGeom::ScanMeshing CD_estimate_meshing(CD_Cloud& cloud);

/// What is laid onto a cloud lies on this mesh. `CD_matrix` takes it to where the cloud is shown; it is made once, and stays when the
/// cloud moves. Null where the points lie on no surface.
std::shared_ptr<const qxGeom::CompactMesh> CD_skin(CD_Cloud& cloud);

/// A node "CloudMesh" at the top level with the polygons of a grid: four corners, or three where one is missing. Of so many columns and
/// rows one is taken, and always the last. Null for other clouds; users are told.
Dag_node* CD_grid_node(const CD_Cloud& cloud, int columnStep, int rowStep);
