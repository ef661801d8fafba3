#include <algorithm>
#include <stdexcept>

#include "base/finite.h"
#include "bridge/decode_matrix.h"
#include "bridge/knots.h"
#include "bridge/wire.h"
#include "meshes/compact_mesh.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/surfaces.h"

namespace qxVantor {

namespace {

constexpr size_t kNumber = sizeof(double);
constexpr double kTolerance = 1e-6;

[[noreturn]] void refuse() {
    throw std::runtime_error("Unsupported geometry type or corrupt data packet");
}
void require(bool condition) {
    if (!condition) refuse();
}

// ---- Writing

/// The outermost two, which records don't keep. Periodic ones go on as they do at the other end.
std::vector<double> completeEndKnots(const std::vector<double>& inner, int degree, bool isPeriodic) {
    std::vector<double> knots(inner.size() + 2);
    std::ranges::copy(inner, knots.begin() + 1);
    const size_t last = knots.size() - 1, d = degree;
    knots[0] = knots[1];
    knots[last] = knots[last - 1];
    if (!isPeriodic) return knots;
    knots[0] -= knots[last + 1 - 2 * d] - knots[last - 2 * d];
    knots[last] += knots[2 * d] - knots[2 * d - 1];
    return knots;
}

void writeNumbers(WriteSerializer& writer, const std::vector<double>& numbers) {
    writer.writeF64Array(numbers.data(), numbers.size());
}

/// All places, then `between`, then the weights.
template <class Between>
void writePoints(WriteSerializer& writer, const std::vector<Point4>& points, bool withWeights,
                 Between between) {
    std::vector<double> places, weights;
    places.reserve(3 * points.size());
    for (const Point4& point : points) {
        places.insert(places.end(), point.begin(), point.begin() + 3);
        if (withWeights) weights.push_back(point[3]);
    }
    writeNumbers(writer, places);
    between();
    writeNumbers(writer, weights);
}

void write(WriteSerializer& writer, const CurveContainer& curve) {
    writer.writeU8(curve.degree());
    for (const bool flag : {curve.isRational(), curve.isClosed(), curve.isPeriodic()}) writer.writeBool(flag);
    writer.writeU32(curve.numberOfCVs());
    writePoints(writer, curve.controlPoints(), curve.isRational(), [&] {
        writeNumbers(writer, completeEndKnots(curve.knots(), curve.degree(), curve.isPeriodic()));
    });
}

void write(WriteSerializer& writer, const CurveGroupContainer& group) {
    writer.writeU32(group.getCurvesCount());
    for (const auto& curve : group.getCurves()) write(writer, *curve);
    writer.writeU32(static_cast<uint32_t>(group.getJoinType()));
    writer.writeF64(group.getJoinTolerance());
}

void write(WriteSerializer& writer, const SurfaceContainer& surface) {
    constexpr ParameterSpecifier kBoth[] = {ParameterSpecifier::U, ParameterSpecifier::V};
    for (const auto d : kBoth) writer.writeU8(surface.degree(d));
    writer.writeBool(surface.isRational());
    for (const auto d : kBoth) writer.writeBool(surface.isClosed(d));
    for (const auto d : kBoth) writer.writeBool(surface.isPeriodic(d));
    for (const auto d : kBoth) writer.writeU32(surface.numberOfCVs(d));
    writePoints(writer, surface.controlPoints(), surface.isRational(), [&] {
        for (const auto d : kBoth)
            writeNumbers(writer,
                         completeEndKnots(surface.knots(d), surface.degree(d), surface.isPeriodic(d)));
    });
    writer.writeF64(surface.getFitTolerance());
    const SurfaceContainer::Faces faces = surface.getFaces();
    writer.writeU32(static_cast<uint32_t>(faces.size()));
    for (const auto& face : faces) {
        writer.writeU32(static_cast<uint32_t>(face->getLoops().size()));
        for (const auto& loop : face->getLoops()) write(writer, *loop);
    }
}

void write(WriteSerializer& writer, const SurfaceGroupContainer& group) {
    writer.writeU32(group.getSurfacesCount());
    for (const auto& surface : group.getSurfaces()) write(writer, *surface);
    writer.writeU32(static_cast<uint32_t>(group.getJoinType()));
}

void write(WriteSerializer& writer, const MeshContainer& container) {
    const qxGeom::CompactMesh& mesh = *container.getMesh();
    std::vector<double> places;
    places.reserve(3 * mesh.vertices.size());
    for (const qxGeom::Float3& vertex : mesh.vertices)
        places.insert(places.end(), vertex.begin(), vertex.end());
    writer.writeU32(container.getNumVertices());
    writeNumbers(writer, places);
    writer.writeU32(container.getNumTriangles());
    writer.writeBytes(reinterpret_cast<const char*>(mesh.triangles.data()),
                      mesh.triangles.size() * sizeof(qxGeom::Triangle));
}

void write(WriteSerializer& writer, const Point4& point) {
    writer.writeF64Array(point.data(), 3);
}
void write(WriteSerializer& writer, const PointContainer& point) {
    write(writer, point.getPoint());
}
void write(WriteSerializer& writer, const VectorContainer& vector) {
    write(writer, vector.getEnd());
}
void write(WriteSerializer& writer, const PlaneContainer& plane) {
    for (const Point4& each : {plane.origin(), plane.xAxis(), plane.yAxis(), plane.normal()})
        write(writer, each);
}
void write(WriteSerializer& writer, const TSplineContainer& body) {
    writer.writeString(body.asKPN());
}
void write(WriteSerializer& writer, const GroupContainer& group) {
    writeGeometryList(writer, group.getGeometries());
}

/// Programs can put in what has no shape.
template <class Container>
bool hasShape(const Container&) {
    return true;
}
bool hasShape(const CurveContainer& curve) {
    return curve.getSpline() != nullptr;
}
template <class Members>
bool haveShapes(const Members& members);
bool hasShape(const CurveGroupContainer& group) {
    return haveShapes(group.getCurves());
}
bool hasShape(const FaceContainer& face) {
    return haveShapes(face.getLoops());
}
bool hasShape(const SurfaceContainer& surface) {
    return surface.getSurface() && haveShapes(surface.getFaces());
}
bool hasShape(const SurfaceGroupContainer& group) {
    return haveShapes(group.getSurfaces());
}
bool hasShape(const TSplineContainer& body) {
    return body.getControlCage() != nullptr;
}
bool hasShape(const MeshContainer& mesh) {
    return mesh.getMesh() != nullptr;
}
template <class Members>
bool haveShapes(const Members& members) {
    return std::ranges::all_of(members, [](const auto& each) { return each && hasShape(*each); });
}

/// Calls with the container as what it is. False for none of ours.
template <class Call>
bool visit(const GeometryContainer& geometry, Call call) {
    const auto as = [&]<class Container>(const Container*) {
        call(static_cast<const Container&>(geometry));
        return true;
    };
    switch (geometry.getType()) {
        case GeometryType::Point:
            return as(static_cast<PointContainer*>(nullptr));
        case GeometryType::Curve:
            return as(static_cast<CurveContainer*>(nullptr));
        case GeometryType::CurveGroup:
            return as(static_cast<CurveGroupContainer*>(nullptr));
        case GeometryType::Surface:
            return as(static_cast<SurfaceContainer*>(nullptr));
        case GeometryType::SurfaceGroup:
            return as(static_cast<SurfaceGroupContainer*>(nullptr));
        case GeometryType::TSpline:
            return as(static_cast<TSplineContainer*>(nullptr));
        case GeometryType::Group:
            return as(static_cast<GroupContainer*>(nullptr));
        case GeometryType::Vector:
            return as(static_cast<VectorContainer*>(nullptr));
        case GeometryType::Plane:
            return as(static_cast<PlaneContainer*>(nullptr));
        case GeometryType::Mesh:
            return as(static_cast<MeshContainer*>(nullptr));
        case GeometryType::Null:
            break;
    }
    return false;
}

}  // namespace

bool isWhole(const GeometryContainer& geometry) {
    bool isThere = !geometry.isNull();
    if (isThere && !visit(geometry, [&](const auto& container) { isThere = hasShape(container); })) refuse();
    return isThere;
}

void writeGeometry(WriteSerializer& writer, const std::shared_ptr<GeometryContainer>& geometry) {
    if (!geometry || !isWhole(*geometry)) {
        const std::wstring message = geometry ? geometry->getErrorMesssage() : std::wstring();
        writer.writeU16(static_cast<uint16_t>(GeometryType::Null));
        writer.writeWString(message.empty() ? L"Unknown error during extracting geometry" : message);
        return;
    }
    writer.writeU16(static_cast<uint16_t>(geometry->getType()));
    visit(*geometry, [&](const auto& container) { write(writer, container); });
}

void writeGeometryList(WriteSerializer& writer,
                       const std::deque<std::shared_ptr<GeometryContainer>>& geometries) {
    writer.writeU32(static_cast<uint32_t>(geometries.size()));
    for (const auto& geometry : geometries) writeGeometry(writer, geometry);
}

// ---- Reading

namespace {

constexpr double kIdentity[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

std::vector<double> readNumbers(ReadSerializer& reader, size_t count) {
    require(reader.remaining() / kNumber >= count);
    std::vector<double> numbers(count);
    reader.readF64Array(numbers.data(), count);
    return numbers;
}

Point4 readPoint(ReadSerializer& reader) {
    Point4 point{0, 0, 0, 1};
    reader.readF64Array(point.data(), 3);
    require(qx::areFinite(point));
    return point;
}

bool areWeights(const std::vector<double>& weights) {
    return qx::areFinite(weights) && std::ranges::all_of(weights, [](double weight) { return weight > 0; });
}

int readDegree(ReadSerializer& reader) {
    return static_cast<int8_t>(reader.readU8());
}

/// False for a shape that comes apart.
template <class Record, class... Direction>
bool withoutExcess(Record& record, Direction... v) {
    nurbs::Polygon polygon = nurbs::polygonOf(record, v...);
    const bool isOne = dropExcess(polygon);
    nurbs::setPolygon(record, v..., std::move(polygon));
    return isOne;
}

/// Those on a surface have two coordinates, which are its parameters: no matrix moves them.
std::shared_ptr<CurveContainer> readCurve(ReadSerializer& reader, bool isOnSurface = false) {
    const int degree = readDegree(reader);
    const bool isRational = reader.readBool();
    reader.readU16();  // closed and periodic: the shape tells
    const size_t dim = isOnSurface ? 2 : 3;
    const size_t count = reader.readSize(dim * kNumber);
    auto curve = CurveContainer::create(degree, static_cast<int>(count), isRational);
    require(curve != nullptr);
    const std::shared_ptr<zq_spline> spline = curve->getSpline();
    if (isOnSurface) {
        spline->dim = 2;
        spline->cvs.resize(count * spline->stride());
        curve = std::make_shared<CurveContainer>(spline, kIdentity);
    }
    const std::vector<double> places = readNumbers(reader, dim * count);
    for (size_t i = 0; i < count; ++i)
        std::copy_n(places.data() + dim * i, dim, spline->cv(static_cast<int>(i)));
    require(takeKnots(spline->knots, degree, readNumbers(reader, count + degree + 1), true));
    if (isRational) require(curve->setWeights(readNumbers(reader, count)));
    if (!withoutExcess(*spline)) return std::make_shared<CurveContainer>(L"The curve comes apart");
    require(zq_check(spline.get()) == 0);
    zq_bs_mek(spline.get());
    zq_set_flags_bs(spline.get());
    return curve;
}

constexpr size_t kLeastCurveBytes = 8 + 4 * 2 * kNumber;

std::vector<std::shared_ptr<CurveContainer>> readCurves(ReadSerializer& reader, bool areOnSurface) {
    std::vector<std::shared_ptr<CurveContainer>> curves;
    const size_t count =
        areOnSurface ? reader.readCount(kLeastCurveBytes) : reader.readSize(kLeastCurveBytes);
    for (size_t left = count; left > 0; --left) curves.push_back(readCurve(reader, areOnSurface));
    return curves;
}

std::shared_ptr<FaceContainer> readFace(ReadSerializer& reader) {
    std::vector<std::shared_ptr<CurveGroupContainer>> loops;
    for (size_t left = reader.readCount(sizeof(uint32_t)); left > 0; --left)
        loops.push_back(std::make_shared<CurveGroupContainer>(readCurves(reader, true), JoinType{}, kIdentity,
                                                              kTolerance));
    return std::make_shared<FaceContainer>(loops, FaceContainer::Received);
}

std::shared_ptr<SurfaceContainer> readSurface(ReadSerializer& reader) {
    const int degreeU = readDegree(reader), degreeV = readDegree(reader);
    const bool isRational = reader.readBool();
    reader.readU32();  // closed and periodic: the shape tells
    const size_t countU = reader.readSize(3 * kNumber), countV = reader.readSize(3 * kNumber);
    require(reader.remaining() / (3 * kNumber) >= countU * countV);
    const auto surface = SurfaceContainer::create(degreeU, degreeV, static_cast<int>(countU),
                                                  static_cast<int>(countV), isRational);
    require(surface != nullptr);
    zq_surface& record = *surface->getSurface();
    const auto eachPoint = [&](auto take) {
        for (int i = 0; i < record.u.cvCount(); ++i)
            for (int j = 0; j < record.v.cvCount(); ++j) take(record.cv(i, j));
    };
    eachPoint([&](double* cv) { reader.readF64Array(cv, 3); });
    require(takeKnots(record.u.knots, degreeU, readNumbers(reader, countU + degreeU + 1), true));
    require(takeKnots(record.v.knots, degreeV, readNumbers(reader, countV + degreeV + 1), true));
    if (isRational) {
        const std::vector<double> weights = readNumbers(reader, countU * countV);
        require(areWeights(weights));
        eachPoint([&, weight = weights.begin()](double* cv) mutable { cv[3] = *weight++; });
    }
    const bool isOne = withoutExcess(record, false) && withoutExcess(record, true);
    require(!isOne || zq_check(&record) == 0);
    zq_srf_mek(&record, 0, 0);
    MS_set_formuv(&record, kTolerance);
    SurfaceContainer::Faces faces;
    for (size_t left = reader.readCount(sizeof(uint32_t)); left > 0; --left)
        faces.push_back(readFace(reader));
    if (!isOne) return std::make_shared<SurfaceContainer>(L"The surface comes apart");
    surface->setFaces(std::move(faces));
    return surface;
}

std::shared_ptr<GeometryContainer> readBody(ReadSerializer& reader) {
    constexpr std::string_view kLast = "behavior-version";
    constexpr size_t kVersionLetters = 6;
    std::string text = reader.readString();
    const size_t end = text.find(kLast);
    require(end != std::string::npos);
    text.resize(std::min(text.size(), end + kLast.size() + kVersionLetters));
    // The other shapes are none the worse for it.
    if (auto body = TSplineContainer::fromKPN(text)) return body;
    return std::make_shared<TSplineContainer>(L"This is no body");
}

void readPlaces(ReadSerializer& reader, std::vector<qxGeom::Float3>& places) {
    places.resize(reader.readSize(3 * kNumber));
    constexpr size_t kAtOnce = 1024;
    double numbers[3 * kAtOnce];
    for (size_t i = 0; i < places.size(); i += kAtOnce) {
        const size_t count = 3 * std::min(kAtOnce, places.size() - i);
        reader.readF64Array(numbers, count);
        require(qx::copyFinite(numbers, count, places[i].data()));
    }
}

std::shared_ptr<GeometryContainer> readMesh(ReadSerializer& reader) {
    const auto mesh = std::make_shared<qxGeom::CompactMesh>();
    readPlaces(reader, mesh->vertices);
    mesh->triangles.resize(reader.readSize(sizeof(qxGeom::Triangle)));
    reader.readBytes(reinterpret_cast<char*>(mesh->triangles.data()),
                     mesh->triangles.size() * sizeof(qxGeom::Triangle));
    readPlaces(reader, mesh->normals);
    require(meshIsSound(*mesh));
    return std::make_shared<MeshContainer>(mesh, DecodeMatrix().rows);
}

std::shared_ptr<GeometryContainer> readPlane(ReadSerializer& reader) {
    const Point4 origin = readPoint(reader), x = readPoint(reader), y = readPoint(reader),
                 normal = readPoint(reader), scales = readPoint(reader);
    return std::make_shared<PlaneContainer>(origin, x, y, normal, scales[0], scales[1], scales[2],
                                            DecodeMatrix().rows);
}

std::shared_ptr<GeometryContainer> readCurveGroup(ReadSerializer& reader) {
    const auto curves = readCurves(reader, false);
    return std::make_shared<CurveGroupContainer>(curves, JoinType(reader.readU32()), DecodeMatrix().rows,
                                                 kTolerance);
}

std::shared_ptr<GeometryContainer> readSurfaceGroup(ReadSerializer& reader) {
    constexpr size_t kLeastBytes = 15 + 4 * 3 * kNumber;
    std::vector<std::shared_ptr<SurfaceContainer>> surfaces;
    for (size_t left = reader.readSize(kLeastBytes); left > 0; --left)
        surfaces.push_back(readSurface(reader));
    return std::make_shared<SurfaceGroupContainer>(std::move(surfaces), JoinType(reader.readU32()),
                                                   DecodeMatrix().rows);
}

}  // namespace

std::shared_ptr<GeometryContainer> readGeometry(ReadSerializer& reader) {
    switch (static_cast<GeometryType>(reader.readI16())) {
        case GeometryType::Point:
            return std::make_shared<PointContainer>(readPoint(reader), DecodeMatrix().rows);
        case GeometryType::Vector:
            return std::make_shared<VectorContainer>(readPoint(reader), DecodeMatrix().rows);
        case GeometryType::Plane:
            return readPlane(reader);
        case GeometryType::Curve:
            return readCurve(reader);
        case GeometryType::CurveGroup:
            return readCurveGroup(reader);
        case GeometryType::Surface:
            return readSurface(reader);
        case GeometryType::SurfaceGroup:
            return readSurfaceGroup(reader);
        case GeometryType::TSpline:
            return readBody(reader);
        case GeometryType::Mesh:
            return readMesh(reader);
        case GeometryType::Null:
        case GeometryType::Group:
            break;
    }
    refuse();
}

std::deque<std::shared_ptr<GeometryContainer>> readGeometryList(ReadSerializer& reader) {
    std::deque<std::shared_ptr<GeometryContainer>> geometries;
    for (size_t left = reader.readCount(sizeof(uint16_t)); left > 0; --left)
        geometries.push_back(readGeometry(reader));
    return geometries;
}

}  // namespace qxVantor
