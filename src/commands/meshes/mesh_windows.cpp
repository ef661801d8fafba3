/*
 * Finds which windows enclose each piece of a cut mesh by cutting the mesh along one window at a
 * time. The constructor takes one point from each piece, looks it up in each of those cuts, and
 * counts a window as around a piece when it newly parts that piece from the largest one.
 */
#include "commands/meshes/mesh_windows.h"

#include <algorithm>
#include <cmath>

#include "base/linear/points.h"
#include "meshes/closest.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

struct PlaceOfPiece {
    Point middle;        ///< of its largest triangle
    double largest = 0;  ///< twice its area
    double area = 0;     ///< of the piece, the same
};
std::vector<PlaceOfPiece> placesOf(const qxGeom::MeshCut& cut) {
    std::vector<PlaceOfPiece> places(cut.pieceCount);
    for (size_t i = 0; i < cut.pieces.size(); ++i) {
        const auto corner = [&](int k) { return Point(cut.mesh.vertices[cut.mesh.triangles[i][k]].data()); };
        const Vector u = corner(1) - corner(0), v = corner(2) - corner(0);
        const double area = cross(u, v).length();
        PlaceOfPiece& its = places[cut.pieces[i]];
        its.area += area;
        // This point lies on the mesh itself, which a mean over a bent piece needn't do. Corners
        // (0,0,0), (3,0,0) and (0,3,0) give (1,1,0).
        if (area > its.largest) its.largest = area, its.middle = corner(0) + (u + v) / 3;
    }
    return places;
}

}  // namespace

MeshWindows::MeshWindows(const qxGeom::MeshCut& cut, std::span<const size_t> windows, const CutAlone& alone)
    : m_around(cut.pieceCount) {
    const std::vector<PlaceOfPiece> places = placesOf(cut);
    m_rest = int32_t(std::ranges::max_element(places, {}, &PlaceOfPiece::area) - places.begin());
    const auto partedFromRest = [&](const qxGeom::MeshCut& its) {
        const qx::BoxTree tree = meshOctree(its.mesh);
        std::vector<int32_t> pieces;
        for (const PlaceOfPiece& piece : places) {
            qxGeom::MeshCoordinate place;
            const bool isThere = meshClosestPoint(its.mesh, tree, piece.middle.data(), HUGE_VAL, place);
            // Piece numbers differ from cut to cut, so they are only compared within one. A point
            // that isn't found gets -1, which no piece has.
            pieces.push_back(isThere ? its.pieces[place.triangle] : -1);
        }
        std::vector<bool> areParted;
        for (const int32_t piece : pieces) areParted.push_back(piece != pieces[m_rest]);
        return areParted;
    };
    if (windows.empty()) return;
    const std::vector<bool> before = partedFromRest(alone({}));  // the mesh may have several parts
    for (const size_t window : windows) {
        const std::vector<bool> now = partedFromRest(alone(window));
        // The rest is compared with itself here, so it never gets a window.
        for (size_t i = 0; i < now.size(); ++i)
            if (now[i] && !before[i]) m_around[i].push_back(window);
    }
}
