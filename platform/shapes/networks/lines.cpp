/*
 * Adds curves between places on the sides of faces, with ends that follow the plane and bend of
 * the surface there. startOn and vertexOn make a vertex, endOn fits derivatives to it, and addLine
 * builds the curve and stores it as an edge. addLine refers to vertices by index, so addVertex has
 * to put them into the graph before. findNewShapes then treats what was added since given counts.
 */
#include "shapes/networks/lines.h"

#include <algorithm>
#include <cmath>
#include <utility>

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

double bendOf(const Shape& s, const Flat& p, const Flat& q) {
    return s[0] * p[0] * q[0] + s[1] * (p[0] * q[1] + p[1] * q[0]) + s[2] * p[1] * q[1];
}

}  // namespace

Vertex startOn(const Graph& graph, const Side& side, double share) {
    share = side.settled(share);
    const Part& part = side.partAt(share);
    std::vector<JointGround> grounds{graph.groundAt(side, share, JointOrder::Change)};
    // At the joint of two parts both grounds shape the vertex. After the last part there is no
    // next one to ask.
    if (const Part* const next = &part + 1; share == part.end && next <= &side.parts.back())
        grounds.push_back(graph.groundAt(*next, next->parameterAt(share), JointOrder::Change));
    Vertex vertex;
    vertex.at = grounds[0].place, vertex.normal = grounds[0].normal;
    vertex.lieOn(grounds, derivativesAt(*graph.edges[part.edge].curve, part.parameterAt(share))[1]);
    return vertex;
}

Vertex vertexOn(const Graph& graph, const Side& side, double share, bool isOnFloor) {
    const Part& part = share > 0 ? side.parts.back() : side.parts.front();
    const double t = part.parameterAt(share);
    // A side that has been cut may end within an edge.
    if (isOnFloor || (share > 0 && share < 1) || (t > 0 && t < 1)) return startOn(graph, side, share);
    // A reversed part swaps the edge's ends: at share 1 it takes vertex 0, otherwise vertex 1.
    // Only the copy becomes fixed, not the graph's own vertex.
    Vertex vertex = graph.vertices[graph.edges[part.edge].vertices[part.isReversed != (share > 0)]];
    vertex.isFixed = true;
    return vertex;
}

LineEnd endOn(const Vertex& start, Vector first, const Vector& second) {
    first -= dot(start.normal, first) * start.normal;
    const Flat flat = start.flat(first);
    // Only the share of second along the normal is replaced, by what the surface's shape asks for
    // on this way.
    Vector bend = second + (bendOf(start.shape, flat, flat) - dot(start.normal, second)) * start.normal;
    // Beside curves that touch, crossings have shapes that no face has room for.
    constexpr double kMostTurn = 4;  // radians on the way to the other end
    // With first 2 long and bend 10 the turn is 5, so bend shrinks to 8.
    if (const double turn = bend.length() / first.length(); turn > kMostTurn) bend *= kMostTurn / turn;
    return {start.at, first, bend};
}

/// On a sheet the curve still leaves the crossing in its plane, and bends as that tells.
static void keepEnd(zq_spline& curve, bool atEnd, const Vertex& vertex) {
    const Vector first = derivativesAt(curve, atEnd)[1];
    if (!vertex.isFixed || std::abs(dot(vertex.normal, first)) > kNearSheet * first.length()) return;
    const auto point = [&](int i) { return curve.cv(atEnd ? curve.cvCount() - 1 - i : i); };
    const auto raise = [&](int i, double by) {
        for (int c = 0; c < 3; ++c) point(i)[c] += by * vertex.normal[c];
    };
    const auto bendLeft = [&] {
        const auto d = derivativesAt(curve, atEnd);
        const Flat way = vertex.flat(d[1]);
        return bendOf(vertex.shape, way, way) - dot(vertex.normal, d[2]);
    };
    // The second point comes first: the second derivative depends on it too, so the bend can be
    // measured only afterwards.
    raise(1, dot(vertex.normal, Point(point(0)) - Point(point(1))));
    const double left = bendLeft();
    // The third point changes the bend linearly, so a trial step of 1 tells the rest: if 6 were
    // left and 4 still are, 3 steps are needed, thus 2 more.
    raise(2, 1);
    const double byOne = left - bendLeft();
    raise(2, left / byOne - 1);
}

int addLine(Graph& graph, int from, int to, const LineEnd& start, const LineEnd& end, size_t face,
            size_t other, const std::shared_ptr<const Sheet>& sheet) {
    // Degree 5 has just enough points for place, first and second derivative at both ends. At the
    // start, 20 * (third - 2 * second + first point) gives back start.second.
    const Point points[] = {start.at,
                            start.at + start.first / 5,
                            start.at + 2 * start.first / 5 + start.second / 20,
                            end.at - 2 * end.first / 5 + end.second / 20,
                            end.at - end.first / 5,
                            end.at};
    std::shared_ptr<zq_spline> curve(zq_bld_bs(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN), ZqDelete());
    curve->knots = {0, 0, 0, 0, 0, 1, 1, 1, 1, 1};
    for (int k = 0; k < 6; ++k) std::copy_n(points[k].data(), 3, curve->cv(k));
    Edge line;
    line.vertices[0] = from, line.vertices[1] = to;
    line.faces[0] = static_cast<int>(face), line.faces[1] = static_cast<int>(other);
    for (const int atEnd : {0, 1}) {  // the last number of a side's change follows from the line
        Vertex& vertex = graph.vertices[line.vertices[atEnd]];
        const auto d = derivativesAt(*curve, atEnd);
        const Flat p = vertex.flat(d[1]), q = vertex.flat(d[2]);
        constexpr double kAlong = 1e-3;  // it hardly leaves the side
        if (!vertex.isFixed || std::abs(p[1]) < kAlong * d[1].length()) continue;
        Shape& s = vertex.shape;
        // Along the normal, the third derivative is the shape's cubic part plus three times
        // bendOf(s, p, q), solved here for the last number. With p = (0, 2), q = (0, 0) and 16
        // along the normal it is 16 / 8 = 2. Dividing by the cube of p[1] is why small ones are
        // skipped above.
        s[6] = (dot(vertex.normal, d[3]) - 3 * bendOf(s, p, q) - s[3] * p[0] * p[0] * p[0] -
                3 * s[4] * p[0] * p[0] * p[1] - 3 * s[5] * p[0] * p[1] * p[1]) /
               (p[1] * p[1] * p[1]);
    }
    constexpr double kNear = 1e-6;
    // Where nothing can be laid, the free curve stays and the edge gets no sheet.
    if (sheet)
        if (ZqOwned<zq_spline> laid = sheet->laidOn(*curve, kNear * distance(start.at, end.at))) {
            for (const int atEnd : {0, 1}) keepEnd(*laid, atEnd, graph.vertices[line.vertices[atEnd]]);
            curve.reset(laid.release(), ZqDelete()), line.sheet = sheet;
        }
    line.curve = std::move(curve);
    graph.edges.push_back(std::move(line));
    return static_cast<int>(graph.edges.size()) - 1;
}
int addStraight(Graph& graph, const Vertex (&ends)[2], const Vector& way, size_t face, size_t other,
                const std::shared_ptr<const Sheet>& sheet) {
    const Vector chord = ends[1].at - ends[0].at;
    double length = 0;  // of an arc that leaves both ends in their planes
    for (const Vertex& end : ends) {
        const double rises = std::asin(std::min(1., std::abs(dot(end.normal, chord)) / chord.length()));
        // Each end stretches half the chord by angle / sine: at 30 degrees that is 0.5236 / 0.5 =
        // 1.047, so a chord of 10 with two such ends gives 10.47. An angle of 0 would divide by 0.
        length += chord.length() / 2 * (rises > 0 ? rises / std::sin(rises) : 1);
    }
    LineEnd line[2];
    for (const int i : {0, 1}) {
        Vector first = i == 0 && way.length2() > 0 ? way : chord;
        first -= dot(ends[i].normal, first) * ends[i].normal;
        // A direction along the normal leaves nothing in the plane, so the vertex's own y has to
        // serve.
        if (!first.normalize()) first = ends[i].y;
        line[i] = endOn(ends[i], length * first, {});
    }
    const int from = addVertex(graph, ends[0]), to = addVertex(graph, ends[1]);
    return addLine(graph, from, to, line[0], line[1], face, other, sheet);
}
int addVertex(Graph& graph, Vertex vertex) {
    graph.vertices.push_back(std::move(vertex));
    return static_cast<int>(graph.vertices.size()) - 1;
}

void findNewShapes(Graph& graph, size_t oldVertices, size_t oldEdges) {
    if (graph.edges.size() == oldEdges) return;
    Graph added;
    added.vertices.assign(graph.vertices.begin() + oldVertices, graph.vertices.end());
    added.edges.assign(graph.edges.begin() + oldEdges, graph.edges.end());
    // New edges may join new vertices only, else an index turns negative. With 8 old ones, vertex
    // 9 is 1 in here and becomes 9 again below.
    for (Edge& edge : added.edges)
        for (int& vertex : edge.vertices) vertex -= static_cast<int>(oldVertices);
    std::vector<bool> isFixed;
    // All count as fixed just while findPlanes runs; findShapes needs their own flags back.
    for (Vertex& vertex : added.vertices) isFixed.push_back(std::exchange(vertex.isFixed, true));
    added.findPlanes();  // theirs are known
    for (size_t i = 0; i < isFixed.size(); ++i) added.vertices[i].isFixed = isFixed[i];
    added.findShapes();
    for (size_t i = 0; i < added.edges.size(); ++i) {
        for (int& vertex : added.edges[i].vertices) vertex += static_cast<int>(oldVertices);
        graph.edges[oldEdges + i] = std::move(added.edges[i]);
    }
    std::ranges::move(added.vertices, graph.vertices.begin() + oldVertices);
}

}  // namespace curvenet
