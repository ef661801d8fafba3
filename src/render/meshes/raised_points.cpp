/*
 * Moves the points of a tessellation and works out new normals for them. The constructor copies
 * the mesh into lists by place and by corner, where the corners of all faces are numbered one face
 * after the other. Raising and moving change only these copies, so the mesh stays as it was until
 * the result is written back. Writing needs a mesh with the same faces and vertices in the same
 * order, because corners are found again by their running number. The normals kept here remain the
 * original ones throughout and decide what is a sharp edge.
 */
#include "render/meshes/raised_points.h"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <atomic>
#include <cmath>

#include "base/os/tasks.h"
#include "nurbs/triangles/tessellate.h"

using qxLinear::AffineMatrix, qxLinear::Point, qxLinear::Vector;

namespace {

/// On all cores.
template <class Each>
void forAll(size_t count, Each each) {
    // Rounded up, so that 5000 items make two chunks, the second from 4096 to 4999. Chunks run at
    // the same time, so each call may write only what belongs to its own item.
    constexpr size_t kAtOnce = 4096;
    qxUtil::parallelFor((count + kAtOnce - 1) / kAtOnce, 1, [&](size_t chunk) {
        for (size_t i = chunk * kAtOnce; i < std::min(count, (chunk + 1) * kAtOnce); ++i) each(i);
    });
}

/// Beyond, single precision has nothing left of the body.
constexpr double kFarthest = 1e12;

/// The way whose part along each normal is that normal's height, as nearly as there is one.
Vector meet(const std::vector<std::pair<Vector, double>>& planes) {
    // Least squares: the way w for which the sum of (n·w - height)² is smallest, solved along the
    // eigenvectors of the averaged n·nᵀ. Three normals at right angles with heights of 1 have
    // eigenvalues of 1/3 and give (1, 1, 1), so the corner of a cube moves out with all three
    // sides. One normal with heights 1 and 3 gives their mean, 2.
    Eigen::Matrix3d sum = Eigen::Matrix3d::Zero();
    Eigen::Vector3d wanted = Eigen::Vector3d::Zero();
    double highest = 0;
    for (const auto& [normal, height] : planes) {
        const Eigen::Vector3d n(normal[0], normal[1], normal[2]);
        sum += n * n.transpose();
        wanted += n * height;
        highest = std::max(highest, std::abs(height));
    }
    const auto count = static_cast<double>(planes.size());
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver;
    solver.computeDirect(sum / count);
    // Normals that nearly agree say nothing about the way across them.
    constexpr double kLeast = 0.02, kLongest = 3;
    // Two normals at an angle t have eigenvalues of (1 ± cos t) / 2, so the way across them counts
    // from about 16 degrees on. Below that the division by a tiny eigenvalue would throw the point
    // far off.
    Eigen::Vector3d way = Eigen::Vector3d::Zero();
    for (int i = 0; i < 3; ++i)
        if (solver.eigenvalues()[i] > kLeast) {
            const Eigen::Vector3d axis = solver.eigenvectors().col(i);
            way += axis * (axis.dot(wanted) / count / solver.eigenvalues()[i]);
        }
    const double length = way.norm();
    // Heights that are all 0 give a length of 0, which isn't more than 0, so nothing is divided by
    // it.
    if (length > kLongest * highest) way *= kLongest * highest / length;
    return {way[0], way[1], way[2]};
}

}  // namespace

AR_RaisedPoints::AR_RaisedPoints(const nurbs::Tessellation& mesh)
    : m_points(size_t(mesh.places)), m_firstAt(size_t(mesh.places) + 1) {
    for (const nurbs::FaceMesh& face : mesh.faces) {
        const auto first = static_cast<int>(m_placeOf.size());
        for (const nurbs::MeshVertex& vertex : face.vertices) {
            // Corners that share a place write the same entry, and the last one stays.
            m_points[size_t(vertex.place)] = Point(vertex.point);
            m_normals.emplace_back(vertex.normal);
            m_placeOf.push_back(vertex.place);
            ++m_firstAt[size_t(vertex.place) + 1];
        }
        for (const auto& t : face.triangles)
            m_triangles.push_back({t[0] + first, t[1] + first, t[2] + first});
    }
    // Counts become starts: places with 2, 0 and 3 corners give 0, 2, 2, 5. Place p owns the
    // corners from entry p up to entry p + 1, which is why the list is one longer than the places.
    for (size_t i = 1; i < m_firstAt.size(); ++i) m_firstAt[i] += m_firstAt[i - 1];
    m_cornersAt.resize(m_placeOf.size());
    std::vector<int> next(m_firstAt.begin(), m_firstAt.end() - 1);
    for (size_t i = 0; i < m_placeOf.size(); ++i) m_cornersAt[size_t(next[size_t(m_placeOf[i])]++)] = int(i);
}

Vector AR_RaisedPoints::moveOf(int place, const std::vector<double>& heights,
                               const std::vector<Vector>& normals) const {
    const int from = m_firstAt[size_t(place)], to = m_firstAt[size_t(place) + 1];
    if (from == to) return {};
    const auto first = size_t(m_cornersAt[size_t(from)]);
    // With a single normal the way is known exactly, without solving for it.
    if (to == from + 1) return normals[first] * heights[first];
    std::vector<std::pair<Vector, double>> planes;
    for (int k = from; k < to; ++k) {
        const auto corner = size_t(m_cornersAt[size_t(k)]);
        planes.emplace_back(normals[corner], heights[corner]);
    }
    return meet(planes);
}

bool AR_RaisedPoints::raise(const std::vector<double>& heights, const AffineMatrix& toWorld,
                            const AffineMatrix& toNode) {
    // Written so that heights that are no number fail as well. This comes before any point is
    // changed.
    if (!std::ranges::all_of(heights, [](double height) { return std::abs(height) < kFarthest; }))
        return false;
    const AffineMatrix toWorldNormal = toWorld.normalMatrix();
    std::vector<Vector> normals(m_normals.size());
    forAll(normals.size(), [&](size_t i) {
        // Unit length in the world makes the heights world lengths, whatever the node's scale. The
        // ways are then brought back into the node's space, where the points are kept.
        normals[i] = m_normals[i] * toWorldNormal;
        normals[i].normalize();
    });
    const std::vector<Point> before = m_points;
    forAll(m_points.size(),
           [&](size_t place) { m_points[place] += moveOf(int(place), heights, normals) * toNode; });
    unfold(before);
    return true;
}

/// Points of triangles that were turned over go to the middle of their neighbours, but for those on sharp edges.
void AR_RaisedPoints::unfold(const std::vector<Point>& before) {
    const auto upOf = [&](const std::vector<Point>& points, const std::array<int, 3>& t) {
        const Point& a = points[size_t(m_placeOf[size_t(t[0])])];
        return cross(points[size_t(m_placeOf[size_t(t[1])])] - a,
                     points[size_t(m_placeOf[size_t(t[2])])] - a);
    };
    const auto isOnEdge = [&](int place) {
        constexpr double kSmooth = 0.94;  // 20 degrees
        const int from = m_firstAt[size_t(place)], to = m_firstAt[size_t(place) + 1];
        // Only asked for places of triangle corners, so there is a first corner to compare the
        // others with.
        const Vector& first = m_normals[size_t(m_cornersAt[size_t(from)])];
        for (int k = from + 1; k < to; ++k)
            if (dot(m_normals[size_t(m_cornersAt[size_t(k)])], first) < kSmooth) return true;
        return false;
    };
    constexpr int kMostRounds = 5;
    for (int round = 0; round < kMostRounds; ++round) {
        // Chars, not bools: a vector of bools packs several into one byte, which threads would
        // then write at the same time.
        std::vector<char> isTurned(m_triangles.size());
        std::atomic<bool> hasTurned = false;
        forAll(m_triangles.size(), [&](size_t i) {
            // A triangle counts as turned when its normal points against the one it had before
            // raising. One that had no area before gives 0 and is left alone.
            if (dot(upOf(m_points, m_triangles[i]), upOf(before, m_triangles[i])) >= 0) return;
            isTurned[i] = true, hasTurned = true;
        });
        if (!hasTurned) return;

        std::vector<char> moves(m_points.size());
        for (size_t i = 0; i < m_triangles.size(); ++i)
            for (const int corner : m_triangles[i]) {
                const int place = m_placeOf[size_t(corner)];
                if (isTurned[i] && !isOnEdge(place)) moves[size_t(place)] = true;
            }
        // All sums are taken before any point moves, so the result of a round doesn't depend on
        // the order of the points. A neighbour across an inner edge is added once by each of the
        // two triangles there, which leaves the mean around a closed fan as it is.
        std::vector<Vector> sums(m_points.size());
        std::vector<int> counts(m_points.size());
        for (const auto& t : m_triangles)
            for (size_t k = 0; k < 3; ++k) {
                const auto place = size_t(m_placeOf[size_t(t[k])]);
                if (!moves[place]) continue;
                for (const size_t other : {(k + 1) % 3, (k + 2) % 3}) {
                    sums[place] += Vector(m_points[size_t(m_placeOf[size_t(t[other])])]);
                    ++counts[place];
                }
            }
        for (size_t i = 0; i < m_points.size(); ++i)
            if (counts[i]) m_points[i] = Point(sums[i] / counts[i]);
    }
}

bool AR_RaisedPoints::move(const std::function<void(Point& point)>& function) {
    // The function is called from several threads at once and has to bear that. The flag is only
    // ever lowered, so their order doesn't matter.
    std::atomic<bool> areNear = true;
    forAll(m_points.size(), [&](size_t i) {
        if (m_firstAt[i] == m_firstAt[i + 1]) return;
        function(m_points[i]);
        if (!(Vector(m_points[i]).length() < kFarthest)) areNear = false;
    });
    return areNear;
}

void AR_RaisedPoints::write(nurbs::Tessellation& mesh) const {
    // Around each corner, by how wide the triangles are there.
    std::vector<Vector> sums(m_normals.size());
    for (const auto& t : m_triangles)
        for (size_t k = 0; k < 3; ++k) {
            const auto at = [&](size_t i) { return m_points[size_t(m_placeOf[size_t(t[(k + i) % 3])])]; };
            const Vector a = at(1) - at(0), b = at(2) - at(0);
            // The cross product is |a||b| sin t, so this weighs each triangle by sin t / (|a||b|),
            // and small triangles near the corner count more than long ones. Triangles with an
            // edge of no length there are left out.
            const double sizes = a.length2() * b.length2();
            if (sizes > 0) sums[size_t(t[k])] += cross(a, b) / sizes;
        }
    size_t first = 0;
    for (nurbs::FaceMesh& face : mesh.faces) {
        forAll(face.vertices.size(), [&](size_t i) {
            nurbs::MeshVertex& vertex = face.vertices[i];
            const auto place = size_t(vertex.place);
            std::copy_n(m_points[place].data(), 3, vertex.point);
            // Where faces run on into each other, the normals do, too.
            constexpr double kSmooth = 0.94;
            Vector normal;
            for (int k = m_firstAt[place]; k < m_firstAt[place + 1]; ++k) {
                const auto corner = size_t(m_cornersAt[size_t(k)]);
                // Compares original normals, not those being written, so that threads don't
                // influence each other. Corners across a sharp edge stay out of the sum, and the
                // edge keeps two normals.
                if (dot(m_normals[corner], m_normals[first + i]) > kSmooth) normal += sums[corner];
            }
            // Where the sum has no direction, the vertex keeps the normal it had.
            if (normal.normalize()) std::copy_n(normal.data(), 3, vertex.normal);
        });
        first += face.vertices.size();
    }
}
