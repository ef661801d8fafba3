// Constrained Delaunay triangulation on whole numbers. Every test is exact, so no input can lead it astray.
#pragma once
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace nurbs {

class Triangulation {
 public:
    static constexpr int32_t kLimit = 1 << 28;  ///< largest coordinate, either sign

    struct Point {
        int32_t x, y;
    };
    /// Corners run counter-clockwise. Side i lies opposite corner i, and so does neighbour i (-1: none).
    struct Triangle {
        int corner[3];
        int neighbour[3];
        uint8_t fixed = 0;   ///< a bit for each side that has to stay
        uint8_t border = 0;  ///< a bit for each side that parts inside from outside
        bool inside = false;
    };

    explicit Triangulation(size_t expectedPoints = 0);

    /// The number of the point, or of the one that lies in this place already. `near` is a point not far away.
    int add(Point point, int near = 0);
    /// Makes a line of edges between two points. As a border it parts inside from outside; two borders in one place
    /// cancel out. False, and no line, when it would cross another one: `crossed` is that one's end. `passed` gets the
    /// points that lie on the line.
    bool fix(int from, int to, bool border, int* crossed = nullptr, std::vector<int>* passed = nullptr);
    bool isFixed(int from, int to) const;  ///< there is an edge between them that has to stay
    /// Marks every triangle that lies behind an odd number of borders.
    void markInside();

    const std::vector<Point>& points() const { return m_points; }
    const std::vector<Triangle>& triangles() const { return m_triangles; }
    static constexpr int kFirst = 4;  ///< the first points are a frame around all others

    /// The triangles changed since the last call, some perhaps twice.
    void takeChanged(std::vector<int>& changed) { changed.swap(m_changed), m_changed.clear(); }

 private:
    int64_t turn(int a, int b, Point p) const;
    bool inCircle(int a, int b, int c, int d) const;
    int locate(Point p, int start, int* side) const;
    void splitTriangle(int t, int p);
    void splitSide(int t, int side, int p);
    void legalize();
    void flip(int t, int side);
    void replaceNeighbour(int t, int from, int to);
    void setTriangle(int t, int a, int b, int c, int na, int nb, int nc, unsigned flags, bool inside);
    int sideOf(int t, int from, int to) const;
    int triangleWith(int from, int to, int* side) const;
    /// How a line leaves a point: through the side of a triangle that lies opposite, or through another point.
    struct Exit {
        int triangle, side, point = -1;
    };
    Exit exitTowards(int from, Point target) const;
    using Edges = std::vector<std::pair<int, int>>;  ///< as their ends
    int findCrossed(int from, int to, Exit exit, Edges& crossed) const;
    Edges flipAway(int from, int to, Edges& crossed);
    void legalize(Edges& edges);
    unsigned flagsOf(int t, int side) const;
    void setFlags(int t, int side, bool border);

    std::vector<Point> m_points;
    std::vector<int> m_triangleOf;
    std::vector<Triangle> m_triangles;
    std::vector<std::pair<int, int>> m_suspects;
    std::vector<int> m_changed;
};

}  // namespace nurbs
