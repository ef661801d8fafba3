#include "vorel/VantorGeometry.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"
#include "base/linear/matrix.h"
#include "bridge/body_cage.h"
#include "bridge/decode_matrix.h"
#include "bridge/knots.h"
#include "meshes/compact_mesh.h"
#include "modelling/cage_files.h"
#include "modelling/cage_shapes.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"

namespace qxVantor {

namespace {

constexpr int kUndefined = -1029384756;
constexpr int kMostDegree = 31;  ///< that the other side takes
constexpr double kFitTolerance = 1e-6;

template <class Object>
std::shared_ptr<Object> shared(Object* object) {
    return std::shared_ptr<Object>(object, ZqDelete());
}

template <class Record>
Point4 pointOf(const Record& record, const double* cv) {
    Point4 point{0, 0, 0, record.weightOf(cv)};
    std::copy_n(cv, record.dim, point.begin());
    return point;
}

}  // namespace

// ---- What all have in common

GeometryContainer::GeometryContainer(const double matrix[4][4]) {
    for (int i = 0; i < 4; ++i)
        for (int j = 0; j < 4; ++j) m_matrix[i][j] = matrix ? matrix[i][j] : i == j;
}
GeometryContainer::~GeometryContainer() = default;

void GeometryContainer::makeInvalidWithErrorMesssage(const std::wstring& message) {
    m_message = message;
    m_isNull = true;
}

void GeometryContainer::transformPoint(Point4& point) const {
    const Point4 from = point;
    for (int i = 0; i < 4; ++i) {
        point[i] = 0;
        for (int k = 0; k < 4; ++k) point[i] += from[k] * m_matrix[k][i];
    }
}
void GeometryContainer::transformVector(Point4& vector) const {
    const Point4 from = vector;
    for (int i = 0; i < 3; ++i)
        vector[i] = from[0] * m_matrix[0][i] + from[1] * m_matrix[1][i] + from[2] * m_matrix[2][i];
}

// ---- Points, vectors and planes

PointContainer::PointContainer(Point4 point, const double matrix[4][4])
    : GeometryOf(matrix), m_point(point) {}
PointContainer::PointContainer(std::wstring message) : GeometryOf(std::move(message)) {}
Point4 PointContainer::getPoint() const {
    Point4 point = m_point;
    transformPoint(point);
    return point;
}

VectorContainer::VectorContainer(Point4 end, const double matrix[4][4]) : GeometryOf(matrix), m_end(end) {}
VectorContainer::VectorContainer(std::wstring message) : GeometryOf(std::move(message)) {}
Point4 VectorContainer::getEnd() const {
    Point4 end = m_end;
    transformVector(end);
    return end;
}

PlaneContainer::PlaneContainer(Point4 origin, Point4 xAxis, Point4 yAxis, Point4 normal, double scaleX,
                               double scaleY, double scaleZ, const double matrix[4][4])
    : GeometryOf(matrix),
      m_origin(origin),
      m_xAxis(xAxis),
      m_yAxis(yAxis),
      m_normal(normal),
      m_scales{scaleX, scaleY, scaleZ} {}
PlaneContainer::PlaneContainer(std::wstring message) : GeometryOf(std::move(message)) {}
Point4 PlaneContainer::origin() const {
    Point4 origin = m_origin;
    transformPoint(origin);
    return origin;
}
Point4 PlaneContainer::xAxis() const {
    Point4 axis = m_xAxis;
    transformVector(axis);
    return axis;
}
Point4 PlaneContainer::yAxis() const {
    Point4 axis = m_yAxis;
    transformVector(axis);
    return axis;
}
Point4 PlaneContainer::normal() const {
    Point4 axis = m_normal;
    transformVector(axis);
    return axis;
}

// ---- Curves

CurveContainer::CurveContainer(std::shared_ptr<zq_spline> spline, const double matrix[4][4])
    : GeometryOf(matrix), m_spline(std::move(spline)) {}
CurveContainer::CurveContainer(std::wstring message) : GeometryOf(std::move(message)) {}

std::shared_ptr<CurveContainer> CurveContainer::create(int degree, int numberOfCVs, bool rational) {
    if (degree < 1 || degree > kMostDegree || numberOfCVs <= degree) return nullptr;
    zq_spline* spline =
        zq_bld_bs_kn(3, nullptr, nullptr, 0, degree, numberOfCVs - degree, rational, ZQ_FORM_OPEN, 1);
    if (!spline) return nullptr;
    for (int i = 0; rational && i < numberOfCVs; ++i) spline->cv(i)[3] = 1;
    return std::make_shared<CurveContainer>(shared(spline), DecodeMatrix().rows);
}

std::shared_ptr<zq_spline> CurveContainer::getCopy() const {
    return m_spline ? shared(zq_copy(m_spline.get())) : nullptr;
}

int CurveContainer::degree() const {
    return m_spline ? m_spline->degree : kUndefined;
}
int CurveContainer::numberOfCVs() const {
    return m_spline ? m_spline->cvCount() : kUndefined;
}
int CurveContainer::numberOfKnots() const {
    return m_spline ? m_spline->knotCount() : kUndefined;
}
bool CurveContainer::isRational() const {
    return m_spline && m_spline->rational > 0;
}
bool CurveContainer::isClosed() const {
    return zq_q_bs_clsd(m_spline.get()) == 1;
}
bool CurveContainer::isPeriodic() const {
    return m_spline && m_spline->form == ZQ_FORM_PERIODIC;
}
std::vector<double> CurveContainer::knots() const {
    return m_spline ? m_spline->knots : std::vector<double>();
}

std::vector<Point4> CurveContainer::controlPoints() const {
    std::vector<Point4> points;
    for (int i = 0; m_spline && i < m_spline->cvCount(); ++i) {
        points.push_back(pointOf(*m_spline, m_spline->cv(i)));
        transformPoint(points.back());
    }
    return points;
}

bool CurveContainer::setCVs(const std::vector<Point4>& points) {
    if (!m_spline || points.size() > size_t(m_spline->cvCount())) return false;
    if (!std::ranges::all_of(points, [](const Point4& p) { return qx::areFinite(p.data(), 3); }))
        return false;
    for (size_t i = 0; i < points.size(); ++i)
        std::copy_n(points[i].begin(), m_spline->dim, m_spline->cv(static_cast<int>(i)));
    zq_boxdel(m_spline.get());
    return true;
}

bool CurveContainer::setKnotVector(std::vector<double> knots) {
    if (!m_spline || !takeKnots(m_spline->knots, m_spline->degree, knots)) return false;
    zq_boxdel(m_spline.get());
    return true;
}

namespace {
bool areWeights(const std::vector<double>& weights) {
    return qx::areFinite(weights) && std::ranges::all_of(weights, [](double weight) { return weight > 0; });
}
}  // namespace

bool CurveContainer::setWeights(std::vector<double> weights) {
    if (!isRational() || weights.size() > size_t(m_spline->cvCount()) || !areWeights(weights)) return false;
    for (size_t i = 0; i < weights.size(); ++i) m_spline->cv(static_cast<int>(i))[m_spline->dim] = weights[i];
    zq_boxdel(m_spline.get());
    return true;
}

CurveGroupContainer::CurveGroupContainer(const std::vector<std::shared_ptr<CurveContainer>>& curves,
                                         JoinType join, const double matrix[4][4], double joinTolerance)
    : GeometryOf(matrix), m_curves(curves), m_join(join), m_joinTolerance(joinTolerance) {}
CurveGroupContainer::CurveGroupContainer(std::wstring message) : GeometryOf(std::move(message)) {}

// ---- Surfaces

FaceContainer::FaceContainer(const std::vector<std::shared_ptr<CurveGroupContainer>>& loops,
                             LoopsDimension dimension)
    : m_loops(loops), m_dimension(dimension) {}

SurfaceContainer::SurfaceContainer(std::shared_ptr<zq_surface> surface, Faces&& faces,
                                   const double matrix[4][4], double fitTolerance)
    : GeometryOf(matrix),
      m_surface(std::move(surface)),
      m_faces(std::move(faces)),
      m_fitTolerance(fitTolerance) {}
SurfaceContainer::SurfaceContainer(std::shared_ptr<zq_surface> surface, const double matrix[4][4])
    : SurfaceContainer(std::move(surface), {}, matrix, kFitTolerance) {}
SurfaceContainer::SurfaceContainer(std::wstring message) : GeometryOf(std::move(message)) {}

std::shared_ptr<SurfaceContainer> SurfaceContainer::create(int degreeU, int degreeV, int numberOfCVsU,
                                                           int numberOfCVsV, bool rational) {
    const auto isSound = [](int degree, int count) {
        return degree >= 1 && degree <= kMostDegree && count > degree;
    };
    if (!isSound(degreeU, numberOfCVsU) || !isSound(degreeV, numberOfCVsV)) return nullptr;
    const std::shared_ptr<zq_surface> surface =
        shared(zq_bld_srf(3, degreeU, degreeV, numberOfCVsU - degreeU, numberOfCVsV - degreeV, rational,
                          ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    if (!surface) return nullptr;
    for (zq_surface::Direction* d : {&surface->u, &surface->v})
        for (int i = 0; i < d->knotCount(); ++i) d->knots[i] = std::clamp(i - d->degree + 1, 0, d->spans);
    for (size_t i = 3; rational && i < surface->cvs.size(); i += 4) surface->cvs[i] = 1;
    return std::make_shared<SurfaceContainer>(surface, DecodeMatrix().rows);
}

std::shared_ptr<zq_surface> SurfaceContainer::getCopy() const {
    return m_surface ? shared(zq_copy(m_surface.get())) : nullptr;
}

namespace {
/// Null for both at once.
zq_surface::Direction* directionOf(const std::shared_ptr<zq_surface>& surface, ParameterSpecifier which) {
    if (!surface || which == ParameterSpecifier::Both) return nullptr;
    return which == ParameterSpecifier::U ? &surface->u : &surface->v;
}
}  // namespace

int SurfaceContainer::degree(ParameterSpecifier direction) const {
    const zq_surface::Direction* d = directionOf(m_surface, direction);
    return d ? d->degree : kUndefined;
}
int SurfaceContainer::spanCount(ParameterSpecifier direction) const {
    const zq_surface::Direction* d = directionOf(m_surface, direction);
    return d ? d->spans : kUndefined;
}
int SurfaceContainer::numberOfCVs(ParameterSpecifier direction) const {
    const zq_surface::Direction* d = directionOf(m_surface, direction);
    return d ? d->cvCount() : kUndefined;
}
int SurfaceContainer::numberOfKnots(ParameterSpecifier direction) const {
    const zq_surface::Direction* d = directionOf(m_surface, direction);
    return d ? d->knotCount() : kUndefined;
}
bool SurfaceContainer::isClosed(ParameterSpecifier direction) const {
    const zq_surface::Direction* d = directionOf(m_surface, direction);
    return d && d->form >= ZQ_FORM_CLOSED;
}
bool SurfaceContainer::isPeriodic(ParameterSpecifier direction) const {
    const zq_surface::Direction* d = directionOf(m_surface, direction);
    return d && d->form == ZQ_FORM_PERIODIC;
}
bool SurfaceContainer::isRational() const {
    return m_surface && m_surface->rational > 0;
}
std::vector<double> SurfaceContainer::knots(ParameterSpecifier direction) const {
    const zq_surface::Direction* d = directionOf(m_surface, direction);
    return d ? d->knots : std::vector<double>();
}

std::vector<Point4> SurfaceContainer::controlPoints() const {
    std::vector<Point4> points;
    if (!m_surface) return points;
    points.reserve(m_surface->cvs.size() / m_surface->stride());
    for (int i = 0; i < m_surface->u.cvCount(); ++i)
        for (int j = 0; j < m_surface->v.cvCount(); ++j) {
            points.push_back(pointOf(*m_surface, m_surface->cv(i, j)));
            transformPoint(points.back());
        }
    return points;
}

namespace {
bool hasRow(const std::shared_ptr<zq_surface>& surface, int i, size_t count) {
    return surface && i >= 0 && i < surface->u.cvCount() && count <= size_t(surface->v.cvCount());
}
}  // namespace

bool SurfaceContainer::setCVs(int uIndex, const std::vector<Point4>& row) {
    if (!hasRow(m_surface, uIndex, row.size())) return false;
    if (!std::ranges::all_of(row, [](const Point4& p) { return qx::areFinite(p.data(), 3); })) return false;
    for (size_t j = 0; j < row.size(); ++j)
        std::copy_n(row[j].begin(), m_surface->dim, m_surface->cv(uIndex, static_cast<int>(j)));
    zq_boxdel(m_surface.get());
    return true;
}

bool SurfaceContainer::setWeights(int uIndex, const std::vector<double>& row) {
    if (!isRational() || !hasRow(m_surface, uIndex, row.size()) || !areWeights(row)) return false;
    for (size_t j = 0; j < row.size(); ++j)
        m_surface->cv(uIndex, static_cast<int>(j))[m_surface->dim] = row[j];
    zq_boxdel(m_surface.get());
    return true;
}

bool SurfaceContainer::setKnotVector(ParameterSpecifier direction, std::vector<double> knots) {
    if (!m_surface) return false;
    zq_surface::Direction &u = m_surface->u, &v = m_surface->v;
    if (direction == ParameterSpecifier::Both) {
        if (u.degree != v.degree || u.spans != v.spans || !takeKnots(u.knots, u.degree, knots)) return false;
        v.knots = u.knots;
    } else {
        zq_surface::Direction& d = *directionOf(m_surface, direction);
        if (!takeKnots(d.knots, d.degree, knots)) return false;
    }
    zq_boxdel(m_surface.get());
    return true;
}

SurfaceGroupContainer::SurfaceGroupContainer(std::vector<std::shared_ptr<SurfaceContainer>>&& surfaces,
                                             JoinType join, const double matrix[4][4])
    : GeometryOf(matrix), m_surfaces(std::move(surfaces)), m_join(join) {
    if (std::ranges::any_of(m_surfaces, [](const auto& each) { return !each || each->isNull(); }))
        makeInvalidWithErrorMesssage(L"Surface group contains invalid surface(s)");
}
SurfaceGroupContainer::SurfaceGroupContainer(std::wstring message) : GeometryOf(std::move(message)) {}

GroupContainer::GroupContainer(std::deque<std::shared_ptr<GeometryContainer>> geometries,
                               const double matrix[4][4])
    : GeometryOf(matrix), m_geometries(std::move(geometries)) {}
GroupContainer::GroupContainer(std::wstring message) : GeometryOf(std::move(message)) {}

// ---- Bodies and meshes

TSplineContainer::TSplineContainer(std::shared_ptr<BodyCage> cage, const double matrix[4][4])
    : GeometryOf(matrix) {
    if (cage) qxDGD::placeCage(cage->cage, placeOf(*this));
    m_cage = std::move(cage);
}
TSplineContainer::TSplineContainer(std::wstring message) : GeometryOf(std::move(message)) {}

std::string TSplineContainer::asKPN() const {
    return m_cage ? qxDGD::writeCages({&m_cage->cage, 1}, "9.0.0") : std::string();
}

std::shared_ptr<TSplineContainer> TSplineContainer::fromKPN(const std::string& text) {
    std::vector<qxDGD::SubdivControlCage> cages;
    if (!qxDGD::readCages(text, cages) || cages.size() != 1) return nullptr;
    return std::make_shared<TSplineContainer>(std::make_shared<BodyCage>(BodyCage{std::move(cages.front())}),
                                              DecodeMatrix().rows);
}

MeshContainer::MeshContainer(std::shared_ptr<qxGeom::CompactMesh> mesh, const double matrix[4][4])
    : GeometryOf(matrix) {
    const qxLinear::AffineMatrix affine = placeOf(*this);
    if (mesh && affine != qxLinear::AffineMatrix()) meshTransform(*mesh, qxLinear::AffineMatrixFlt(affine));
    m_mesh = std::move(mesh);
}
MeshContainer::MeshContainer(std::wstring message) : GeometryOf(std::move(message)) {}

std::shared_ptr<MeshContainer> MeshContainer::create(int numVertices, const float* vertices, int numTriangles,
                                                     const int* triangles, const float* normals) {
    const auto isRead = [](const auto* from, int count, auto& to) {
        if (count < 0 || (count > 0 && !from)) return false;
        to.resize(count);
        if (count > 0) std::copy_n(from, 3 * size_t(count), to.front().data());
        return true;
    };
    auto mesh = std::make_shared<qxGeom::CompactMesh>();
    if (!isRead(vertices, numVertices, mesh->vertices) || !isRead(triangles, numTriangles, mesh->triangles) ||
        (normals && !isRead(normals, numVertices, mesh->normals)))
        return nullptr;
    const auto isFinite = [](const qxGeom::Float3& place) { return qx::areFinite(place); };
    if (!meshIsSound(*mesh) || !std::ranges::all_of(mesh->vertices, isFinite) ||
        !std::ranges::all_of(mesh->normals, isFinite))
        return nullptr;
    return std::make_shared<MeshContainer>(std::move(mesh), DecodeMatrix().rows);
}

std::shared_ptr<qxGeom::CompactMesh> MeshContainer::getCopy() const {
    return m_mesh ? std::make_shared<qxGeom::CompactMesh>(*m_mesh) : nullptr;
}
int MeshContainer::getNumVertices() const {
    return m_mesh ? static_cast<int>(m_mesh->vertices.size()) : 0;
}
int MeshContainer::getNumTriangles() const {
    return m_mesh ? static_cast<int>(m_mesh->triangles.size()) : 0;
}
const float* MeshContainer::getVertices() const {
    return getNumVertices() ? m_mesh->vertices.front().data() : nullptr;
}
const int* MeshContainer::getTriangles() const {
    return getNumTriangles() ? m_mesh->triangles.front().data() : nullptr;
}

}  // namespace qxVantor
