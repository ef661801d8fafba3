#include "nurbs/faces/touching_bodies.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/groups.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"

namespace nurbs {

namespace {

bool liesIn(const zq_face& face, const zq_face& other, double tolerance) {
    double u, v, uv[4];
    if (!zq_uv_f_act(&face, &u, &v, ZQ_tol_knot)) return false;
    const qxLinear::Point place = pointAt(*face.surface, u, v);
    return zq_cls_pt_srf(other.surface, place.data(), uv) > 0 &&
           distance(pointAt(*other.surface, uv[0], uv[1]), place) <= tolerance;
}

}  // namespace

TouchingBodies touchingBodies(std::span<const zq_face* const> faces, std::span<const double> around,
                              std::span<const Border> borders, double tolerance) {
    std::map<std::pair<int, int>, double> crowded;
    qx::Groups<int> bodies(faces.size());
    for (const Border& border : borders)
        if (border.isCrowded)
            crowded[std::minmax(border.faces[0], border.faces[1])] += border.length;
        else
            bodies.join(border.faces[0], border.faces[1]);
    std::vector<int> faceCounts(faces.size());
    for (size_t i = 0; i < faces.size(); ++i) ++faceCounts[bodies.of(static_cast<int>(i))];
    const auto isAlone = [&](int face) { return faceCounts[bodies.of(face)] == 1; };

    constexpr double kAllAround = 0.98;
    std::vector<std::pair<int, int>> walls;
    TouchingBodies result{{}, std::vector<char>(faces.size(), 0)};
    for (const auto& [pair, length] : crowded) {
        const auto [a, b] = pair;
        if (length < kAllAround * std::max(around[a], around[b]) || !isAlone(a) || !isAlone(b) ||
            result.isWall[a] || result.isWall[b] || !liesIn(*faces[a], *faces[b], tolerance))
            continue;
        walls.push_back(pair);
        result.isWall[a] = result.isWall[b] = 1;
    }
    if (walls.empty()) return {};

    std::vector<std::map<int, double>> beside(faces.size());  // how much of a wall's outline each body has
    for (const auto& [pair, length] : crowded)
        for (const auto& [wall, other] : {pair, std::pair(pair.second, pair.first)})
            if (result.isWall[wall] && !result.isWall[other]) beside[wall][bodies.of(other)] += length;
    std::vector<std::pair<int, int>> owners;
    for (const auto& [a, b] : walls) {
        int taken = -1;
        for (const int wall : {a, b}) {
            std::map<int, double>& its = beside[wall];
            its.erase(taken);
            if (its.empty()) continue;
            taken = std::ranges::max_element(its, {}, [](const auto& body) { return body.second; })->first;
            owners.emplace_back(wall, taken);
        }
    }
    for (const auto& [wall, body] : owners) bodies.join(wall, body);
    for (size_t i = 0; i < faces.size(); ++i) result.bodyOf.push_back(bodies.of(static_cast<int>(i)));
    return result;
}

}  // namespace nurbs
