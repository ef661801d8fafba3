#include "clouds/meshes.h"

#include <algorithm>
#include <memory>

#include "clouds/clouds.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "meshes/scans/scan_tree.h"
#include "scene/edits.h"
#include "scene/node.h"
#include "scene/shapes/polysets.h"
#include "system/user_messages.h"
#include "universe/universe.h"

Dag_node* CD_mesh_node(CD_Cloud& cloud, const qxGeom::ScanMeshing& settings, qxUtil::Progress* progress) {
    if (!VO_getWorld()) return nullptr;
    const qxGeom::ScanTree tree(CD_points(cloud));
    qxGeom::CompactMesh mesh = qxGeom::meshOfScan(tree, settings, progress);
    if (mesh.triangles.empty()) return nullptr;
    MO_Mesh* const record = MO_meshCreate(std::move(mesh));
    MO_meshEnsureNormals(record);
    Dag_node* const node = DAG_new_mesh(record, "fromCloud");
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}

qxGeom::ScanMeshing CD_estimate_meshing(CD_Cloud& cloud) {
    return qxGeom::estimateScanMeshing(qxGeom::ScanTree(CD_points(cloud)));
}

std::shared_ptr<const qxGeom::CompactMesh> CD_skin(CD_Cloud& cloud) {
    if (!cloud.skin)
        cloud.skin =
            std::make_shared<qxGeom::CompactMesh>(qxGeom::meshOfScan(qxGeom::ScanTree(cloud.points), {}));
    return cloud.skin->triangles.empty() ? nullptr : cloud.skin;
}

Dag_node* CD_grid_node(const CD_Cloud& cloud, int columnStep, int rowStep) {
    if (cloud.kind != CD_Cloud::Grid) {
        api_prompt_printf("Polygon display not supported for this data type");
        return nullptr;
    }
    if (!VO_getWorld() || columnStep < 1 || rowStep < 1) return nullptr;
    const std::vector<qxGeom::Float3> points = CD_points(cloud);
    const int64_t size = int64_t{cloud.columns} * cloud.rows;
    std::vector<int32_t> places(size_t(std::max<int64_t>(size, 0)), -1);
    for (size_t i = 0; i < points.size(); ++i) {
        const int32_t number = cloud.numberOf(i);
        if (number >= 0 && number < size) places[size_t(number)] = int32_t(i);
    }

    auto polyset = std::make_unique<PS_Polyset>();
    for (int row = 0; row < cloud.rows - 1; row += rowStep)
        for (int column = 0; column < cloud.columns - 1; column += columnStep) {
            const int nextRow = std::min(row + rowStep, cloud.rows - 1),
                      nextColumn = std::min(column + columnStep, cloud.columns - 1);
            const int corners[4][2] = {
                {row, column}, {nextRow, column}, {nextRow, nextColumn}, {row, nextColumn}};
            std::vector<int32_t> found;
            for (const auto& [r, c] : corners)
                if (const int32_t at = places[size_t(int64_t{r} * cloud.columns + c)]; at >= 0)
                    found.push_back(at);
            if (found.size() < 3) continue;
            const int polygon = polyset->newPolygon();
            for (const int32_t at : found)
                polyset->appendVertex(polygon,
                                      polyset->newVertex(points[at][0], points[at][1], points[at][2]));
        }
    Dag_node* const node = DAG_new_polyset(polyset.release(), "CloudMesh");
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}
