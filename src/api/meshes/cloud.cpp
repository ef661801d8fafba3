#include "vorel/VoCloud.h"

#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "base/finite.h"
#include "clouds/clouds.h"
#include "clouds/files/import.h"
#include "clouds/meshes.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/shapes/polysets.h"
#include "vorel/VoMesh.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoUniverse.h"

namespace {

CD_Cloud* of(const VoCloud* cloud) {
    return recordOf<CD_Cloud>(cloud);
}

VoStatusCode readTriple(const VoCloud* wrapper, const double (DagTransform::*triple)[3], double& x, double& y,
                        double& z) {
    const CD_Cloud* const cloud = of(wrapper);
    if (!cloud) return kInvalidWrapper;
    const auto& values = cloud->transform.*triple;
    x = values[0], y = values[1], z = values[2];
    return kSuccess;
}

/// Changes a cloud by three numbers.
template <class Change>
VoStatusCode place(const VoCloud* wrapper, double x, double y, double z, Change change) {
    CD_Cloud* const cloud = of(wrapper);
    if (!cloud) return kInvalidWrapper;
    const double values[] = {x, y, z};
    if (!qx::areFinite(values, 3)) return kInvalidArgument;
    change(*cloud, values);
    return kSuccess;
}

VoStatusCode pick(const VoCloud* wrapper, bool on) {
    CD_Cloud* const cloud = of(wrapper);
    if (!cloud) return kInvalidWrapper;
    if (cloud->has(CD_Cloud::Picked) != on) CD_set_picked(*cloud, on);
    return kSuccess;
}

}  // namespace

VoCloud::VoCloud() = default;
VoCloud::~VoCloud() = default;

VoObjectType VoCloud::type() const {
    return kCloudType;
}
VoObject* VoCloud::copyWrapper() const {
    return VoFriend::constructCloud(of(this));
}

VoStatusCode VoCloud::create() {
    if (isValid()) return fail(9000);
    CD_Cloud* const cloud = CD_new_cloud();
    return cloud && setData(cloud) ? kSuccess : fail(9001);
}
VoStatusCode VoCloud::deleteObject() {
    CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    CD_delete_cloud(cloud);
    performUpdateIfPending();
    return kSuccess;
}

const char* VoCloud::name() const {
    const CD_Cloud* const cloud = of(this);
    return cloud ? cloud->name.c_str() : nullptr;
}
VoStatusCode VoCloud::setName(const char* name) {
    CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    if (!name) return kInvalidArgument;
    const std::string wish = name;
    CD_set_name(*cloud, name);
    return cloud->name == wish ? kSuccess : kNameMadeUnique;
}

VoCloud* VoCloud::nextCloud() const {
    return VoFriend::constructCloud(CD_next_cloud(of(this)));
}
VoStatusCode VoCloud::nextCloudD(VoCloud* cloud) const {
    if (!isValid()) return kInvalidWrapper;
    const CD_Cloud* const record = of(cloud);
    if (!record) return fail(9029);
    CD_Cloud* const next = CD_next_cloud(record);
    if (!next) return fail(9030);
    VoFriend::setDataOf(cloud, next);
    return kSuccess;
}

// ---- Points

int VoCloud::numberOfPoints() const {
    const CD_Cloud* const cloud = of(this);
    return cloud ? static_cast<int>(cloud->points.size()) : -1;
}

VoStatusCode VoCloud::addPoints(double minX, double minY, double minZ, double maxX, double maxY, double maxZ,
                                int count, float* const xyz) {
    CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    if (!xyz) return kInvalidArgument;
    // Points are told in single precision, and those on the sides are inside.
    const qxLinear::Point min{float(minX), float(minY), float(minZ)},
        max{float(maxX), float(maxY), float(maxZ)};
    for (int k = 0; k < 3; ++k)
        if (!(min[k] <= max[k]) || !std::isfinite(min[k]) || !std::isfinite(max[k])) return kInvalidArgument;
    const qxLinear::Range3d box(min, max), none({0, 0, 0}, {0, 0, 0});
    if (!cloud->points.empty() || CD_box(*cloud) != none) return fail(9027);
    std::vector<qxGeom::Float3> points;
    std::vector<int32_t> numbers;
    for (int i = 0; i < count; ++i) {
        const float* const at = xyz + 3 * static_cast<size_t>(i);
        if (!box.contains(qxLinear::Point(at))) continue;
        points.push_back({at[0], at[1], at[2]});
        numbers.push_back(i);
    }
    CD_set_points(*cloud, std::move(points), box);
    if (static_cast<int>(numbers.size()) != count) cloud->numbers = std::move(numbers);
    return kSuccess;
}

VoStatusCode VoCloud::points(int count, float* const xyz) {
    const CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    if (!xyz || count < 1) return kInvalidArgument;
    const std::vector<qxGeom::Float3> shown = CD_points(*cloud);
    for (size_t i = 0; i < std::min(shown.size(), static_cast<size_t>(count)); ++i)
        std::copy_n(shown[i].data(), 3, xyz + 3 * i);
    return kSuccess;
}

VoStatusCode VoCloud::boundingBox(double& minX, double& minY, double& minZ, double& maxX, double& maxY,
                                  double& maxZ) {
    CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    const qxLinear::Range3d& box = CD_box(*cloud);
    minX = box.min()[0], minY = box.min()[1], minZ = box.min()[2];
    maxX = box.max()[0], maxY = box.max()[1], maxZ = box.max()[2];
    return kSuccess;
}

// ---- Places

VoStatusCode VoCloud::translation(double& x, double& y, double& z) {
    return readTriple(this, &DagTransform::translation, x, y, z);
}
VoStatusCode VoCloud::rotation(double& x, double& y, double& z) {
    return readTriple(this, &DagTransform::rotation, x, y, z);
}
VoStatusCode VoCloud::scale(double& x, double& y, double& z) {
    return readTriple(this, &DagTransform::scale, x, y, z);
}
VoStatusCode VoCloud::setTranslation(double x, double y, double z) {
    return place(this, x, y, z,
                 [](CD_Cloud& cloud, const double* to) { CD_move_to(cloud, qxLinear::Point(to)); });
}
VoStatusCode VoCloud::setRotation(double x, double y, double z) {
    return place(this, x, y, z,
                 [](CD_Cloud& cloud, const double* to) { CD_set_rotation(cloud, qxLinear::Vector(to)); });
}
VoStatusCode VoCloud::setScale(double x, double y, double z) {
    return place(this, x, y, z,
                 [](CD_Cloud& cloud, const double* to) { CD_set_scale(cloud, qxLinear::Vector(to)); });
}

// ---- Seen and picked

bool VoCloud::visible() const {
    const CD_Cloud* const cloud = of(this);
    return cloud && cloud->has(CD_Cloud::Visible);
}
VoStatusCode VoCloud::setVisibility(unsigned char on) {
    CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    if (!on) unpick();
    CD_set_visible(*cloud, on != 0);
    return kSuccess;
}
bool VoCloud::isPicked() const {
    const CD_Cloud* const cloud = of(this);
    return cloud && cloud->has(CD_Cloud::Picked);
}
VoStatusCode VoCloud::pick() {
    return ::pick(this, true);
}
VoStatusCode VoCloud::unpick() {
    return ::pick(this, false);
}

// ---- Parts and meshes

VoStatusCode VoCloud::subset(Subset kept, VoCloud** others, double minX, double minY, double minZ,
                             double maxX, double maxY, double maxZ) {
    CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    const qxLinear::Point min{float(minX), float(minY), float(minZ)},
        max{float(maxX), float(maxY), float(maxZ)};
    if (!(minX < maxX && minY < maxY && minZ < maxZ)) return kInvalidArgument;
    const CD_Keep keep = kept == kInside    ? CD_Keep::Inside
                         : kept == kOutside ? CD_Keep::Outside
                                            : CD_Keep::Both;
    CD_Cloud* made = nullptr;
    if (!CD_cut(*cloud, {min, max}, keep, &made)) return fail(9014);
    if (others && made) *others = VoFriend::constructCloud(made);
    return kSuccess;
}

VoStatusCode VoCloud::merge(VoCloud* other) {
    CD_Cloud* const mine = of(this);
    if (!mine) return kInvalidWrapper;
    CD_Cloud* const its = of(other);
    if (!its || its == mine) return kInvalidArgument;
    CD_Cloud* const both[] = {mine, its};
    CD_Cloud* const merged = CD_merge(both);
    return merged && setData(merged) ? kSuccess : fail(9021);
}

VoStatusCode VoCloud::tesselate(int columnStep, int rowStep, VoPolyset*& polyset) {
    const CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    const auto isStep = [](int step) { return step >= 1 && step <= 100; };
    if (!isStep(columnStep) || !isStep(rowStep)) return kInvalidArgument;
    if (cloud->kind != CD_Cloud::Grid) return fail(9016);
    Dag_node* const node = CD_grid_node(*cloud, columnStep, rowStep);
    if (!node) return kFailure;
    polyset = VoFriend::constructPolyset(DAG_get_polyset(node), node);
    return polyset ? kSuccess : fail(9018);
}

VoStatusCode VoCloud::tessellate(double triangle, double average, double hole, int fewest, VoMesh*& mesh) {
    CD_Cloud* const cloud = of(this);
    if (!cloud) return kInvalidWrapper;
    qxGeom::ScanMeshing settings;
    settings.cell = triangle;
    if (average != 0) settings.reach = average;
    if (hole != 0) settings.hole = hole;
    if (fewest != 0) settings.fewest = fewest;
    if (!settings.isSound()) return kInvalidArgument;
    Dag_node* const node = CD_mesh_node(*cloud, settings);
    if (!node) return kFailure;
    mesh = VoFriend::constructMesh(DAG_get_mesh(node), node);
    return mesh ? kSuccess : fail(9018);
}

VoStatusCode VoUniverse::importCloudFile(const char* fileName, int step) {
    if (!isInitialized()) return fail(54021);
    if (!fileName || step < 1 || step > 100) return kInvalidArgument;
    return CD_import_cloud_file(fileName, step) ? kSuccess : fail(54022);
}
