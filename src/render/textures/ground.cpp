/*
 * Finds, for each pixel of a square image laid over an object's texture coordinates, the point,
 * normal and size of the spot that it shows. AR_ground picks the way by the node's shape: a
 * surface is evaluated at the pixel's parameters, while a mesh is first painted into a map from
 * pixels to triangles. That map is finished in the constructor, and spotOf only reads it. spotOf
 * returns false for pixels without a spot, and its offsets are counted in pixels from the pixel's
 * centre.
 */
#include "render/textures/ground.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "base/linear/matrix.h"
#include "base/os/tasks.h"
#include "meshes/polyset.h"
#include "nurbs/evaluate/compact.h"
#include "nurbs/records.h"
#include "render/meshes/lengths.h"
#include "scene/edits.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"

namespace {

using qxLinear::Point;
using qxLinear::Vector;

// ---- Surfaces

class SurfaceGround final : public AR_Ground {
 public:
    // Keeps only a pointer to the surface, which must therefore outlive the ground.
    SurfaceGround(const zq_surface* surface, const qxLinear::AffineMatrix& place, int size)
        : m_surface(surface),
          m_even(*surface, place),
          m_place(place),
          m_normals(place.normalMatrix()),
          m_size(size) {
        const qxZQ::zqCompactSurface numbers(surface);
        numbers.getUDomain(m_from[0], m_to[0]);
        numbers.getVDomain(m_from[1], m_to[1]);
    }

    bool spotOf(int column, int row, double right, double up, AR_Spot& spot) const override {
        double point[3], alongU[3], alongV[3], normal[3];
        const double u = parameter(0, column, right), v = parameter(1, row, up);
        // Anything but 0 means that the evaluation failed, and the pixel then has no spot.
        if (zq_eval2_1normal(u, v, m_surface, ZQ_AFTER, point, alongU, alongV, normal)) return false;
        spot.point = Point(point) * m_place;
        spot.normal = Vector(normal) * m_normals;
        spot.normal.normalize();
        // The longer of the pixel's two sides, so that a stretched pixel is blurred enough along
        // its long one.
        spot.size = std::max(lengthOfPixel(0, alongU), lengthOfPixel(1, alongV));
        // Takes shares of the domain from 0 to 1, not the parameters themselves.
        spot.toEven = m_even.from(float((u - m_from[0]) / (m_to[0] - m_from[0])),
                                  float((v - m_from[1]) / (m_to[1] - m_from[1])));
        return true;
    }

 private:
    /// The outermost pixels show the very edge: neighbours that meet there have the same colour.
    double parameter(int way, int pixel, double off) const {
        // With a size of 4 and no offset the pixels give 0, 0.375, 0.625 and 1. The offset has no
        // effect on the outermost ones.
        const double share = pixel == 0 ? 0 : pixel == m_size - 1 ? 1 : (pixel + 0.5 + off) / m_size;
        return m_from[way] + (m_to[way] - m_from[way]) * share;
    }
    double lengthOfPixel(int way, const double* derivative) const {
        // A derivative is per unit of parameter, so it is scaled by the part of the domain that a
        // pixel spans: a length of 3 over a domain of 2 and 512 pixels gives 6 / 512.
        return (Vector(derivative) * m_place).length() * (m_to[way] - m_from[way]) / m_size;
    }

    const zq_surface* m_surface;
    AR_EvenParameters m_even;
    qxLinear::AffineMatrix m_place, m_normals;
    int m_size;
    double m_from[2], m_to[2];
};

// ---- Polygons

constexpr double kMargin = 1.5;  // pixels around a triangle that are read with those on it

using Place = std::array<double, 2>;  // in pixels
using Places = std::array<Place, 3>;

/// Twice what a triangle covers of the image; negative for one that is mirrored there.
double areaOf(const Places& at) {
    // Places (0, 0), (4, 0) and (0, 3) give 4 * 3 = 12.
    return (at[1][0] - at[0][0]) * (at[2][1] - at[0][1]) - (at[1][1] - at[0][1]) * (at[2][0] - at[0][0]);
}

/// How far outside of a triangle a place is.
class Outline {
 public:
    // Each edge is kept as a line whose value is the distance to it, positive outside. The sign of
    // the area turns the lines round for mirrored triangles. The triangle must cover something, or
    // an edge could have the length 0; paint() leaves out those that do not.
    explicit Outline(const Places& at) {
        const double side = std::copysign(1.0, areaOf(at));
        for (size_t i = 0; i < 3; ++i) {
            const Place &from = at[i], &to = at[(i + 1) % 3];
            const double length = side * std::hypot(to[0] - from[0], to[1] - from[1]);
            const double x = (to[1] - from[1]) / length, y = (from[0] - to[0]) / length;
            m_edges[i] = {float(x), float(y), float(-x * from[0] - y * from[1])};
        }
    }
    // 0 on the triangle and its edges. Beyond a corner it is the distance to the farthest edge
    // line, which can be less than that to the corner.
    float outside(float x, float y) const {
        float most = 0;
        for (const auto& [a, b, c] : m_edges) most = std::max(most, a * x + b * y + c);
        return most;
    }

 private:
    std::array<std::array<float, 3>, 3> m_edges;
};

class PolygonGround final : public AR_Ground {
 public:
    PolygonGround(const PS_Polyset& polyset, const qxLinear::AffineMatrix& place, int size)
        : m_mesh(polyset.toMesh()),
          m_place(place),
          m_normals(place.normalMatrix()),
          m_size(size),
          m_triangleOf(size_t(size) * size_t(size), kNone) {
        if (m_mesh.normals.empty()) qxGeom::meshComputeNormals(m_mesh);
        // Without texture coordinates the map stays at kNone, so isEmpty() is true and AR_ground
        // returns null.
        if (!m_mesh.uvs.empty()) paint();
    }
    bool isEmpty() const {
        return std::ranges::all_of(m_triangleOf, [](int32_t triangle) { return triangle == kNone; });
    }

    bool spotOf(int column, int row, double right, double up, AR_Spot& spot) const override {
        const int32_t number = m_triangleOf[size_t(row) * size_t(m_size) + size_t(column)];
        if (number == kNone) return false;
        const Places at = placesOf(number);
        // Not 0, because paint() enters only triangles with a larger area. A negative one is fine,
        // since its sign cancels out in the steps below.
        const double area = areaOf(at);
        // What lies on the triangle goes on beyond it.
        const auto spread = [&](const auto& numbers, Vector& alongX, Vector& alongY) {
            const qxGeom::Triangle& corners = m_mesh.triangles[size_t(number)];
            const auto corner = [&](size_t i) { return Vector(numbers[size_t(corners[i])].data()); };
            const Vector first = corner(0), a = corner(1) - first, b = corner(2) - first;
            // The change for one pixel to the right, from solving the two edges for the image's
            // axes. With corners at (0, 0), (4, 0) and (0, 2) the area is 8 and this is a * 2 / 8,
            // a quarter of the first edge.
            alongX = (a * (at[2][1] - at[0][1]) - b * (at[1][1] - at[0][1])) / area;
            alongY = (b * (at[1][0] - at[0][0]) - a * (at[2][0] - at[0][0])) / area;
            return first + alongX * (column + 0.5 + right - at[0][0]) + alongY * (row + 0.5 + up - at[0][1]);
        };
        Vector alongX, alongY, unused;
        spot.normal = spread(m_mesh.normals, unused, unused) * m_normals;
        spot.normal.normalize();
        spot.point = Point(spread(m_mesh.vertices, alongX, alongY)) * m_place;
        // The steps per pixel are measured after the transformation, so the size includes the
        // scale of the object.
        spot.size = std::max((alongX * m_place).length(), (alongY * m_place).length());
        return true;
    }

 private:
    static constexpr int32_t kNone = -1;

    Places placesOf(int32_t triangle) const {
        Places at;
        for (size_t i = 0; i < 3; ++i) {
            const qxGeom::Float2& uv = m_mesh.uvs[size_t(m_mesh.triangles[size_t(triangle)][i])];
            at[i] = {double{uv[0]} * m_size, double{uv[1]} * m_size};
        }
        return at;
    }
    /// The pixels that it can have along one way, from the first to the last.
    struct Stretch {
        int first, last;
    };
    Stretch stretchOf(const Places& at, size_t way) const {
        const auto [least, most] = std::minmax({at[0][way], at[1][way], at[2][way]});
        const double end = m_size - 1;
        // Clamped before the conversion, so that far coordinates do not overflow the int. A
        // triangle beside the image gets a first behind its last, and the loops over it do
        // nothing: with a size of 512, from -10 to -5 gives 0 and -1.
        return {int(std::clamp(least - kMargin, 0.0, end + 1)), int(std::clamp(most + kMargin, -1.0, end))};
    }

    /// Each pixel gets the triangle on which it lies, or the nearest within the margin. Bands of rows are painted side by side.
    void paint() {
        constexpr int kRows = 16;
        // Rounded up, so that the last band may have fewer rows: 100 rows make 7 bands.
        const auto numBands = size_t(m_size + kRows - 1) / kRows;
        std::vector<std::vector<int32_t>> bands(numBands);
        for (int32_t i = 0; i < std::ssize(m_mesh.triangles); ++i) {
            const Places at = placesOf(i);
            // Negated so that NaN coordinates are left out along with triangles that cover
            // nothing.
            if (!(std::abs(areaOf(at)) > 1e-12)) continue;
            const auto [first, last] = stretchOf(at, 1);
            // A triangle from row 10 to row 35 goes into bands 0, 1 and 2. The second condition is
            // needed because -1 / 16 is 0, which would put one from above the first row into band
            // 0.
            for (int band = first / kRows; band <= last / kRows && first <= last; ++band)
                bands[size_t(band)].push_back(i);
        }
        // Each band writes only the pixels of its own rows and just reads the lists, so the bands
        // need no lock.
        qxUtil::parallelFor(numBands, 1, [&](size_t band) {
            const int begin = int(band) * kRows, end = std::min(m_size, begin + kRows);
            // Starting at the margin means that a triangle gets a pixel only if it is less than
            // 1.5 pixels away.
            std::vector<float> away(size_t(kRows) * size_t(m_size), float{kMargin});
            for (const int32_t triangle : bands[band]) {
                const Places at = placesOf(triangle);
                const Outline outline(at);
                const Stretch rows = stretchOf(at, 1), columns = stretchOf(at, 0);
                for (int row = std::max(begin, rows.first); row <= std::min(end - 1, rows.last); ++row)
                    for (int column = columns.first; column <= columns.last; ++column) {
                        float& best = away[size_t(row - begin) * size_t(m_size) + size_t(column)];
                        const float outside = outline.outside(float(column) + 0.5F, float(row) + 0.5F);
                        // Where triangles are equally near, as on a shared edge or where they
                        // overlap, the one with the lowest number stays. The lists are in that
                        // order, so the result does not depend on how the bands are scheduled.
                        if (!(outside < best)) continue;
                        best = outside;
                        m_triangleOf[size_t(row) * size_t(m_size) + size_t(column)] = triangle;
                    }
            }
        });
    }

    qxGeom::CompactMesh m_mesh;
    qxLinear::AffineMatrix m_place, m_normals;
    int m_size;
    std::vector<int32_t> m_triangleOf;  ///< of each pixel
};

}  // namespace

// Null if there is no node, if it is templated, if it has neither a surface nor polygons, or if no
// triangle reaches a pixel. A surface is preferred to polygons.
std::unique_ptr<const AR_Ground> AR_ground(const Dag_node* node, int size) {
    if (!node || DAG_get_templated(node)) return nullptr;
    const qxLinear::AffineMatrix place = MO_true_global_affine(node, true);
    if (const zq_surface* surface = DAG_get_zq_surface(node))
        return std::make_unique<SurfaceGround>(surface, place, size);
    const PS_Polyset* polyset = DAG_get_polyset(node);
    if (!polyset) return nullptr;
    auto ground = std::make_unique<PolygonGround>(*polyset, place, size);
    return ground->isEmpty() ? nullptr : std::move(ground);
}
