/*
 * Fits a surface of second order to the vertices around one vertex and reads its two main bends,
 * their directions and its normal from the fit. A search for the cheapest way then uses these
 * bends as prices, so that ways along well-bent vertices cost little. Both work on the joined
 * mesh, so vertex numbers from outside first go through the table of places.
 */
#include "meshes/bending.h"

#include <Eigen/Cholesky>
#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>
#include <queue>
#include <unordered_map>
#include <unordered_set>

#include "meshes/near_points.h"

namespace qxGeom {

using qxLinear::Point;
using qxLinear::Vector;

// The joined mesh is held by value, the places only by reference, so those have to outlive this
// object. The adjacency is built from the member mesh, which is declared before it for that
// reason.
MeshBending::MeshBending(const CompactMesh& mesh, const MeshPlaces& places, double radius)
    : m_mesh(meshJoined(mesh, places)), m_places(places), m_around(m_mesh), m_radius(radius) {}

// A neighbour is visited once for each triangle it shares with the vertex, so twice across an
// inner edge. Visitors have to bear repeats.
template <class Visit>
void MeshBending::eachNeighbour(int32_t vertex, const Visit& visit) const {
    for (const int32_t triangle : m_around.around(vertex))
        for (const int32_t corner : m_mesh.triangles[triangle])
            if (corner != vertex) visit(corner);
}

MeshBend MeshBending::at(int32_t vertex) const {
    vertex = m_places.first[vertex];
    const Point middle = placeOf(vertex);
    std::vector<int32_t> near{vertex};
    std::unordered_set<int32_t> seen{vertex};
    // The list grows while it is walked, hence the index. Direct neighbours count however far away
    // they are, others only within the radius and only if reached through vertices that count.
    for (size_t i = 0; i < near.size(); ++i)
        eachNeighbour(near[i], [&](int32_t next) {
            const bool isNear = i == 0 || distance2(placeOf(next), middle) < m_radius * m_radius;
            if (isNear && seen.insert(next).second) near.push_back(next);
        });
    MeshBend bend;
    for (const int32_t each : near) bend.normal += Vector(m_places.outward[each].data());
    // Six unknowns need six points, and one more gives the fit something to even out. With fewer,
    // the bends and their directions stay 0.
    constexpr size_t kFewest = 7;
    if (near.size() < kFewest || !bend.normal.normalize()) return bend;

    using Row = Eigen::Matrix<double, 6, 1>;
    Vector u, v;
    Row height;
    for (int round = 0; round < 2; ++round) {  // first over the mean normal, then over the surface's own
        u = bend.normal.orthogonalVector(), v = cross(bend.normal, u);
        Eigen::Matrix<double, 6, 6> sums = Eigen::Matrix<double, 6, 6>::Zero();
        Row right = Row::Zero();
        for (const int32_t each : near) {
            // Lengths in units of the radius keep the sums of similar size, whatever the scale of
            // the mesh.
            const Vector away = (placeOf(each) - middle) / m_radius;
            // The weight falls towards the radius: 1.001 at the vertex, about 0.56 halfway. The
            // small rest lets direct neighbours beyond the radius still have a say.
            const double x = dot(away, u), y = dot(away, v), inside = std::max(0.0, 1 - away.length2()),
                         weight = inside * inside + 1e-3;
            Row row;
            // With the halves in the squares, the last three results are the second derivatives
            // themselves.
            row << 1, x, y, x * x / 2, x * y, y * y / 2;
            sums += weight * row * row.transpose();
            right += weight * dot(away, bend.normal) * row;
        }
        // Keeps the sums solvable where the points don't settle all six unknowns, such as when
        // they lie on a line.
        sums.diagonal().array() += 1e-12;
        height = sums.ldlt().solve(right);
        if (round > 0) break;
        bend.normal = bend.normal - u * height[1] - v * height[2];
        if (!bend.normal.normalize()) return bend;
    }
    // Both fundamental forms where the surface lies above the vertex
    const double p = height[1], q = height[2], stretch = std::sqrt(1 + p * p + q * q);
    Eigen::Matrix2d first, second;
    first << 1 + p * p, p * q, p * q, 1 + q * q;
    second << height[3], height[4], height[4], height[5];
    // The minus makes a ball positive from outside, and the radius undoes the scaling. For a ball
    // of radius 10 and m_radius 2, height[3] is about -0.2, and -0.2 / -2 gives 0.1.
    second /= -stretch * m_radius;
    // The eigenvalues come in rising order, so the first is the least bend.
    const Eigen::GeneralizedSelfAdjointEigenSolver<Eigen::Matrix2d> solver(second, first);
    if (solver.info() != Eigen::Success) return bend;
    const auto wayOf = [&](int i) {
        const Eigen::Vector2d way = solver.eigenvectors().col(i);
        Vector inSpace = (u + bend.normal * p) * way[0] + (v + bend.normal * q) * way[1];
        inSpace.normalize();
        return inSpace;
    };
    bend.least = solver.eigenvalues()[0], bend.leastWay = wayOf(0);
    bend.most = solver.eigenvalues()[1], bend.mostWay = wayOf(1);
    bend.normal = bend.normal - u * p - v * q;
    bend.normal.normalize();
    return bend;
}

std::vector<Point> MeshBending::wayAlong(int32_t from, int32_t to, double wanted) const {
    constexpr double kCheapest = 0.03;  // of a length: what is left where the bend is as wanted
    from = m_places.first[from], to = m_places.first[to];
    struct Visited {
        double cost, price;  ///< of the way to here, and of a length here
        int32_t before;
    };
    std::unordered_map<int32_t, Visited> visited;
    // Vertices that lie close together, by the radius, bend alike.
    const double close = m_radius / 8;
    NearPoints places({close, close, close}, 1000);
    std::vector<double> prices;
    const auto reach = [&](int32_t vertex) -> Visited& {
        const auto [known, isNew] = visited.try_emplace(vertex, Visited{HUGE_VAL, 0, -1});
        if (isNew) {
            const Point here = placeOf(vertex);
            const size_t place = places.findOrAdd({here[0], here[1], here[2]});
            if (place == prices.size()) {
                const MeshBend bend = at(vertex);
                const double most = std::max(std::abs(bend.most), std::abs(bend.least)),
                             share = std::min(1.0, most / wanted);
                // With 0.5 wanted, a bend of 0.25 costs 0.03 + 0.5 * 0.5 = 0.28 of a length. Bends
                // beyond the wanted one cost no more than it does.
                prices.push_back(kCheapest + (1 - share) * (1 - share));
            }
            known->second.price = prices[place];
        }
        return known->second;
    };
    using Waiting = std::pair<double, int32_t>;
    std::priority_queue<Waiting, std::vector<Waiting>, std::greater<>> waiting;
    // No length costs less than kCheapest, so this never exceeds the true rest, and the way is
    // final once its end is taken from the queue.
    const auto left = [&](int32_t vertex) { return kCheapest * distance(placeOf(vertex), placeOf(to)); };
    reach(from).cost = 0;
    waiting.emplace(left(from), from);
    while (!waiting.empty()) {
        const auto [total, vertex] = waiting.top();
        waiting.pop();
        if (vertex == to) break;
        const Visited here = visited.at(vertex);
        // A cheaper way was found after this entry was queued; the queue can't change entries, so
        // old ones are passed over here.
        if (total > here.cost + left(vertex)) continue;
        eachNeighbour(vertex, [&, vertex = vertex](int32_t next) {
            Visited& there = reach(next);
            const double length = distance(placeOf(vertex), placeOf(next)),
                         cost = here.cost + length * (here.price + there.price) / 2;
            if (!(cost < there.cost)) return;
            there.cost = cost, there.before = vertex;
            waiting.emplace(cost + left(next), next);
        });
    }
    std::vector<Point> way;
    const auto end = visited.find(to);
    if (end == visited.end() || end->second.cost == HUGE_VAL) return way;
    // The start keeps -1 as its predecessor, since no cost is below its 0, and that ends the walk.
    for (int32_t vertex = to; vertex >= 0; vertex = visited.at(vertex).before) way.push_back(placeOf(vertex));
    std::ranges::reverse(way);
    return way;
}

}  // namespace qxGeom
