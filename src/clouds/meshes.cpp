#include "clouds/meshes.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>
#include <vector>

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

namespace {

/// Places in the grid, and in the cloud. Nearly all of a grid may be missing, and takes no room then.
using GridPoints = std::vector<std::pair<int64_t, int32_t>>;

GridPoints gridPoints(const CD_Cloud& cloud) {
    GridPoints points;
    const int64_t size = int64_t{cloud.columns} * cloud.rows;
    for (size_t i = 0; i < cloud.points.size(); ++i)
        if (const int32_t number = cloud.numberOf(i); number >= 0 && number < size)
            points.emplace_back(number, int32_t(i));
    if (!std::ranges::is_sorted(points)) std::ranges::sort(points);
    return points;
}

/// From place to place upwards.
class GridSearch {
 public:
    explicit GridSearch(const GridPoints& points) : m_next(points.begin()), m_end(points.end()) {}
    /// Below 0 where there is no point.
    int32_t find(int64_t place) {
        while (m_next != m_end && m_next->first < place) ++m_next;
        return m_next != m_end && m_next->first == place ? m_next->second : -1;
    }

 private:
    GridPoints::const_iterator m_next, m_end;
};

/// Calls with three or four points, cell by cell. So one of them lies in the cell's first row.
template <class Visit>
void eachGridCell(const CD_Cloud& cloud, int columnStep, int rowStep, Visit visit) {
    const GridPoints grid = gridPoints(cloud);
    const int64_t lastColumn = cloud.columns - 1, lastRow = cloud.rows - 1;
    std::array searches{GridSearch(grid), GridSearch(grid), GridSearch(grid), GridSearch(grid)};
    int64_t before = -1;
    const auto look = [&](int64_t row, int64_t column) {
        const int64_t start = row * cloud.columns;
        if (column < 0 || column >= lastColumn || start + column <= before) return;
        before = start + column;
        const int64_t nextRow = std::min(row + rowStep, lastRow) * cloud.columns,
                      nextColumn = std::min(column + columnStep, lastColumn);
        const int64_t corners[] = {start + column, nextRow + column, nextRow + nextColumn,
                                   start + nextColumn};
        std::vector<int32_t> found;
        for (size_t i = 0; i < 4; ++i)
            if (const int32_t at = searches[i].find(corners[i]); at >= 0) found.push_back(at);
        if (found.size() >= 3) visit(found);
    };
    for (const auto& [number, point] : grid) {
        const int64_t row = number / cloud.columns, column = number % cloud.columns;
        if (row % rowStep != 0 || row >= lastRow) continue;
        if (column % columnStep == 0) {
            look(row, column - columnStep);
            look(row, column);
        } else if (column == lastColumn) {
            look(row, column / columnStep * columnStep);
        }
    }
}

}  // namespace

Dag_node* CD_grid_node(const CD_Cloud& cloud, int columnStep, int rowStep) {
    if (cloud.kind != CD_Cloud::Grid) {
        api_prompt_printf("Polygon display not supported for this data type");
        return nullptr;
    }
    if (!VO_getWorld() || columnStep < 1 || rowStep < 1) return nullptr;
    const std::vector<qxGeom::Float3> points = CD_points(cloud);
    auto polyset = std::make_unique<PS_Polyset>();
    eachGridCell(cloud, columnStep, rowStep, [&](const std::vector<int32_t>& corners) {
        const int polygon = polyset->newPolygon();
        for (const int32_t at : corners)
            polyset->appendVertex(polygon, polyset->newVertex(points[at][0], points[at][1], points[at][2]));
    });
    Dag_node* const node = DAG_new_polyset(polyset.release(), "CloudMesh");
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}
