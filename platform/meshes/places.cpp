#include "meshes/places.h"

#include <cstring>
#include <unordered_map>

namespace qxGeom {

namespace {

using qxLinear::Point;
using qxLinear::Vector;

struct PlaceHash {
    size_t operator()(const Float3& at) const {
        uint64_t hash = 0;
        for (const float each : at) {
            const float coordinate = each + 0.0F;  // -0 and 0 are equal
            uint32_t bits;
            std::memcpy(&bits, &coordinate, sizeof bits);
            hash = (hash ^ bits) * 0x9E3779B97F4A7C15ULL;
            hash ^= hash >> 31;
        }
        return hash;
    }
};

Vector normalOf(const CompactMesh& mesh, const Triangle& t) {
    const Point a(mesh.vertices[t[0]].data()), b(mesh.vertices[t[1]].data()), c(mesh.vertices[t[2]].data());
    const Vector normal = cross(b - a, c - a);
    const double length = normal.length();
    return length > 0 ? normal / length : Vector();
}

}  // namespace

MeshPlaces::MeshPlaces(const CompactMesh& mesh) : first(mesh.vertices.size()), outward(mesh.vertices.size()) {
    std::unordered_map<Float3, int32_t, PlaceHash> known;
    known.reserve(mesh.vertices.size());
    for (size_t i = 0; i < mesh.vertices.size(); ++i)
        first[i] = known.try_emplace(mesh.vertices[i], int32_t(i)).first->second;

    std::vector<Vector> sums(mesh.vertices.size());
    for (const Triangle& t : mesh.triangles) {
        const Vector normal = normalOf(mesh, t);
        for (int k = 0; k < 3; ++k) {
            const Point at(mesh.vertices[t[k]].data());
            const Vector a = Point(mesh.vertices[t[(k + 1) % 3]].data()) - at,
                         b = Point(mesh.vertices[t[(k + 2) % 3]].data()) - at;
            sums[first[t[k]]] += normal * std::atan2(cross(a, b).length(), dot(a, b));
        }
    }
    for (size_t i = 0; i < sums.size(); ++i) {
        const double length = sums[i].length();
        if (!(length > 1e-9)) continue;
        for (int k = 0; k < 3; ++k) outward[i][k] = float(sums[i][k] / length);
    }
    across = meshAdjTris(meshJoined(mesh, *this));
}

size_t MeshPlaces::sizeInBytes() const {
    return first.size() * sizeof first[0] + outward.size() * sizeof outward[0] +
           across.size() * sizeof across[0];
}

CompactMesh meshJoined(const CompactMesh& mesh, const MeshPlaces& places) {
    CompactMesh joined;
    joined.vertices = mesh.vertices;
    joined.triangles.reserve(mesh.triangles.size());
    for (const Triangle& triangle : mesh.triangles) joined.triangles.push_back(places.corners(triangle));
    return joined;
}

constexpr double kOnSide = 1e-9;

bool meshIsOnBorder(const MeshPlaces& places, const MeshCoordinate& place) {
    for (int k = 0; k < 3; ++k)
        if (place.weights[k] < kOnSide && places.across[place.triangle][(k + 1) % 3] < 0) return true;
    return false;
}

Vector meshOutward(const CompactMesh& mesh, const MeshPlaces& places, const MeshCoordinate& place,
                   bool isSmooth) {
    const Triangle& triangle = mesh.triangles[place.triangle];
    const auto atCorner = [&](int k) { return Vector(places.outward[places.first[triangle[k]]].data()); };
    if (isSmooth) {
        Vector sum;
        for (int k = 0; k < 3; ++k) sum += atCorner(k) * place.weights[k];
        return sum;
    }
    int away = 0, far = -1, near = -1;
    for (int k = 0; k < 3; ++k) place.weights[k] < kOnSide ? (++away, far = k) : near = k;
    if (away == 2) return atCorner(near);
    Vector normal = normalOf(mesh, triangle);
    if (away == 1)
        if (const int32_t other = places.across[place.triangle][(far + 1) % 3]; other >= 0)
            normal += normalOf(mesh, mesh.triangles[other]);
    return normal;
}

}  // namespace qxGeom
