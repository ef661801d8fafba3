// How the surface lies at the crossings, and which of its sides is up from one to the next.
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <set>

#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
CarriedNormal::CarriedNormal(const Vector& normal, const Vector& way)
    : normal(unit(normal - dot(normal, way) * way)), way(way) {}
double CarriedNormal::turnTo(const Vector& next) {
    const Vector axis = cross(way, next);
    const double cosine = dot(way, next), sine = axis.length();
    // The normal's part along the axis stays as it is, so a step may reach round a whole corner.
    const double turn = sine > 0 ? dot(normal, axis) / sine * std::atan2(sine, cosine) : 0;
    normal -= dot(normal, next) / (1 + std::max(0., cosine)) * (way + next);
    *this = CarriedNormal(normal, next);
    return turn;
}

Vector carried(const zq_spline& curve, Vector normal, bool backwards) {
    constexpr int kSteps = 40;
    const auto wayAt = [&](int step) {
        const double t = double(step) / kSteps;
        return unit(derivativesAt(curve, backwards ? 1 - t : t)[1]);
    };
    CarriedNormal its(normal, wayAt(0));
    for (int k = 1; k <= kSteps; ++k) its.turnTo(wayAt(k));
    return its.normal;
}

namespace {

using End = std::pair<int, bool>;  ///< an edge, and whether it ends there

/// The edges round a ring that nothing else meets, as they leave their crossings. None where the crossing lies on no such ring.
std::vector<std::pair<int, bool>> ringThrough(const Graph& graph, const Vertex& vertex) {
    constexpr size_t kMostEdges = 100;
    std::vector<std::pair<int, bool>> ring;
    const Vertex* at = &vertex;
    while (at->ends.size() == 2 && ring.size() < kMostEdges) {
        ring.push_back(
            at->ends[!ring.empty() && at->ends[0] == std::pair(ring.back().first, !ring.back().second)]);
        at = &graph.vertices[graph.edges[ring.back().first].vertices[!ring.back().second]];
        if (at == &vertex) return ring;
    }
    return {};
}

/// Across the ring that a crossing lies on, if nothing else meets it.
Vector acrossRing(const Graph& graph, const Vertex& vertex) {
    constexpr int kSteps = 20;
    Vector area, before;
    for (const auto& [edge, isEnd] : ringThrough(graph, vertex))
        for (int step = 1; step <= kSteps; ++step) {
            const double t = double(step) / kSteps;
            const Vector place =
                Point(derivativesAt(*graph.edges[edge].curve, isEnd ? 1 - t : t)[0]) - vertex.at;
            area += cross(before, place), before = place;
        }
    return area;
}

/// Across the plane in which the edges of a crossing bend.
Vector acrossEdges(const Graph& graph, const Vertex& vertex) {
    constexpr int kSteps = 20;
    Vector sum;
    for (const auto& [edge, isEnd] : vertex.ends) {
        Vector area, before;
        for (int k = 1; k <= kSteps; ++k) {
            const double t = double(k) / kSteps;
            const Vector place =
                Point(derivativesAt(*graph.edges[edge].curve, isEnd ? 1 - t : t)[0]) - vertex.at;
            area += cross(before, place), before = place;
        }
        sum += dot(sum, area) < 0 ? -area : area;
    }
    return sum;
}

/// Normals of the planes on both sides of an edge where it leaves a crossing, on the side that the crossing calls up.
struct Beside {
    Vector left, right;
};
Beside planesBeside(const Graph& graph, const Vertex& vertex, const std::pair<int, bool>& end) {
    const auto leaving = [&](const std::pair<int, bool>& its) { return graph.wayFrom(its); };
    const auto angleOf = [&](const Vector& way) {
        const Flat flat = vertex.flat(way);
        return std::atan2(flat[1], flat[0]);
    };
    const Vector way = leaving(end), up = unit(vertex.normal - dot(vertex.normal, way) * way);
    Beside beside{up, up};
    double least = HUGE_VAL, most = 0;
    for (const auto& its : vertex.ends) {
        if (its == end) continue;
        const Vector other = leaving(its), normal = cross(way, other);
        double angle = angleOf(other) - angleOf(way);
        if (angle < 0) angle += 2 * std::numbers::pi;
        constexpr double kInLine = 0.1;
        const Vector plane = normal.length() < kInLine ? up : unit(dot(normal, up) < 0 ? -normal : normal);
        if (angle < least) least = angle, beside.left = plane;
        if (angle > most) most = angle, beside.right = plane;
    }
    return beside;
}

/// Whether the surface that an edge lies on has the same upside as its crossing: 1 or -1, and 0 where they stand across each other.
int sideOnNeighbour(const Edge& edge, int end, const Vertex& vertex) {
    constexpr double kAcross = 0.5;
    if (!edge.neighbour) return 0;
    const Foot& foot = end ? edge.feet.back() : edge.feet[0];
    const auto ground = groundOn(*foot.on, foot.uv.data(), JointOrder::Tangent);
    const double agreement = ground ? dot(ground->normal, vertex.normal) : 0;
    return (agreement > kAcross) - (agreement < -kAcross);
}

/// To which side of an edge others leave it at a crossing: 1 for the left, -1 for the right, and 0 for both or none.
int sideOfOthers(const Graph& graph, const Vertex& vertex, const std::pair<int, bool>& end) {
    const Vector left = cross(vertex.normal, graph.wayFrom(end));
    bool isLeft = false, isRight = false;
    for (const auto& other : vertex.ends) {
        constexpr double kInLine = 0.1;
        const double aside = dot(graph.wayFrom(other), left);
        isLeft |= aside > kInLine, isRight |= aside < -kInLine;
    }
    return isLeft - isRight;
}

/// Of each edge, above 0 where both ends call the same side up, as its faces tell: these lie on the same side of it at both. 0 where none are
/// known yet, or they run straight on.
std::vector<int> upsidesOfFaces(const Graph& graph) {
    std::vector<int> upsides(graph.edges.size());
    for (const Face& face : graph.faces) {
        const size_t count = face.sides.size();
        /// Whether the face lies on the left of a side where that meets the next one: 1, -1 or 0. Seen along the edge of the side.
        const auto sideAt = [&](const Part& part, bool atEnd, const Part& next, double turn) {
            const End end{part.edge, part.isReversed != atEnd}, beside{next.edge, next.isReversed == atEnd};
            const Vector way = atEnd ? -graph.wayFrom(end) : graph.wayFrom(end),
                         left =
                             cross(graph.vertices[graph.edges[end.first].vertices[end.second]].normal, way);
            constexpr double kInLine = 0.1;
            const double aside = dot(graph.wayFrom(beside), left);
            return std::abs(aside) < kInLine ? 0 : (aside > 0) == (turn > 0) ? 1 : -1;
        };
        for (size_t i = 0; i < count; ++i) {
            const size_t before = (i + count - 1) % count, after = (i + 1) % count;
            const Part& part = face.sides[i].parts[0];
            upsides[part.edge] += sideAt(part, false, face.sides[before].parts[0], face.turns[before]) *
                                  sideAt(part, true, face.sides[after].parts[0], face.turns[i]);
        }
    }
    return upsides;
}

/// Whether the planes next door stand across that of an outline's corner, as upright walls do.
bool hasUprightWalls(const Graph& graph, const Vertex& corner) {
    constexpr double kUpright = 0.2;
    return std::ranges::all_of(corner.ends, [&](const std::pair<int, bool>& end) {
        const Edge& edge = graph.edges[end.first];
        const Vector& beside = graph.vertices[edge.vertices[!end.second]].normal;
        return std::abs(dot(carried(*edge.curve, corner.normal, end.second), beside)) < kUpright;
    });
}

/// From a crossing along an outline to the next one, round corners at which nothing else is drawn.
using Stretch = std::vector<std::pair<int, bool>>;
Stretch stretchFrom(const Graph& graph, const std::pair<int, bool>& end) {
    constexpr size_t kMostEdges = 100;
    Stretch stretch{end};
    while (stretch.size() < kMostEdges) {
        const auto& [edge, isEnd] = stretch.back();
        const std::vector<std::pair<int, bool>>& ends =
            graph.vertices[graph.edges[edge].vertices[!isEnd]].ends;
        if (ends.size() != 2) return stretch;
        stretch.push_back(ends[ends[0] == std::pair(edge, !isEnd)]);
    }
    return {};
}

/// Where lines leave a stretch to one side at both of its ends, and another stretch joins them, all of that encloses one face, however it is
/// twisted: 1 where both ends call the same side up, and -1 where they don't. Else 0.
int upsideBetweenLines(const Graph& graph, const Stretch& stretch) {
    const End ends[] = {stretch.front(), {stretch.back().first, !stretch.back().second}};
    int side = 1;
    std::set<int> linesEnd[2];
    for (const int i : {0, 1}) {
        const Vertex& vertex = graph.vertices[graph.edges[ends[i].first].vertices[ends[i].second]];
        if (vertex.isFolded) return 0;
        side *= sideOfOthers(graph, vertex, ends[i]);
        const Vector way = graph.wayFrom(ends[i]);
        for (const End& end : vertex.ends) {
            constexpr double kInLine = 0.1;
            if (cross(way, graph.wayFrom(end)).length() > kInLine)
                linesEnd[i].insert(graph.edges[end.first].vertices[!end.second]);
        }
    }
    const auto isJoined = [&](const End& end) {
        const Stretch other = stretchFrom(graph, end);
        return !other.empty() &&
               linesEnd[1].contains(graph.edges[other.back().first].vertices[!other.back().second]);
    };
    const bool isOneFace = side != 0 && std::ranges::any_of(linesEnd[0], [&](int v) {
                               return std::ranges::any_of(graph.vertices[v].ends, isJoined);
                           });
    return isOneFace ? -side : 0;  // seen from the end, left and right are exchanged
}

/// Whether what leaves an edge at both ends is one edge, or meets after a few more, and one end is an outline's corner: so all of them enclose
/// one face. A wall that leads round a corner has five sides. Where walls stand upright, a lid on them has its outline's corners for itself.
bool isBesideOneFace(const Graph& graph, int number) {
    const Edge& edge = graph.edges[number];
    const auto leadsAcross = [&](const std::pair<int, bool>& end) {
        return end.first != number && graph.edges[end.first].vertices[!end.second] == edge.vertices[1];
    };
    if (std::ranges::any_of(graph.vertices[edge.vertices[0]].ends, leadsAcross)) return true;
    const auto corner =
        std::ranges::find_if(edge.vertices, [&](int v) { return graph.vertices[v].ends.size() == 2; });
    if (corner == std::end(edge.vertices)) return false;
    const int mostSides = hasUprightWalls(graph, graph.vertices[*corner]) ? 4 : 5;
    std::set<int> reached{edge.vertices[0]};
    for (int side = 1; side < mostSides; ++side) {
        std::set<int> next;
        for (const int v : reached)
            for (const auto& [other, isEnd] : graph.vertices[v].ends)
                if (const int there = graph.edges[other].vertices[!isEnd]; other != number)
                    next.insert(there);
        if (next.contains(edge.vertices[1])) return true;
        next.erase(edge.vertices[0]), reached = std::move(next);
    }
    return false;
}

Vector carriedAlong(const Graph& graph, const Stretch& stretch, Vector normal) {
    for (size_t i = 0; i < stretch.size(); ++i) {
        const auto& [edge, isEnd] = stretch[i];
        if (i > 0) {
            CarriedNormal its(normal, -graph.wayFrom({stretch[i - 1].first, !stretch[i - 1].second}));
            its.turnTo(graph.wayFrom(stretch[i]));
            normal = its.normal;
        }
        normal = carried(*graph.edges[edge].curve, normal, isEnd);
    }
    return normal;
}
/// Above 0 where both ends of it call the same side up. What leaves them in planes of their own tells that for what lies beside it.
double sameUpside(const Graph& graph, const Stretch& stretch) {
    const std::pair<int, bool> first = stretch[0], last{stretch.back().first, !stretch.back().second};
    const auto vertexAt = [&](const std::pair<int, bool>& end) -> const Vertex& {
        return graph.vertices[graph.edges[end.first].vertices[end.second]];
    };
    const Vertex &from = vertexAt(first), &to = vertexAt(last);
    if (!from.isFolded && !to.isFolded) return dot(carriedAlong(graph, stretch, from.normal), to.normal);
    const Beside start = planesBeside(graph, from, first), end = planesBeside(graph, to, last);
    const Vector left = carriedAlong(graph, stretch, start.left),
                 right = carriedAlong(graph, stretch, start.right);
    // Seen from the end, left and right are exchanged.
    return std::max(dot(left, end.right), dot(right, end.left)) -
           std::max(-dot(left, end.left), -dot(right, end.right));
}

/// Not negative where both ends of an edge call the same side up; the nearer to 0, the less is that certain. Where one is the corner of a
/// fold, its normal stands between those of its faces and may tell nothing: but one face at least goes on beside the edge, from end to end.
double sameUpside(const Graph& graph, int number) {
    const Edge& edge = graph.edges[number];
    const Vertex &from = graph.vertices[edge.vertices[0]], &to = graph.vertices[edge.vertices[1]];
    if (!from.isFolded && !to.isFolded) {
        // The surface that it lies on goes on from end to end.
        if (const int both = sideOnNeighbour(edge, 0, from) * sideOnNeighbour(edge, 1, to)) return both;
        if (const int upside = upsideBetweenLines(graph, {{number, false}})) return upside;
        const double agreement = dot(carried(*edge.curve, from.normal, false), to.normal);
        constexpr double kAcross = 0.5;
        if (std::abs(agreement) >= kAcross) return agreement;
        // Between corners that stand across each other that tells nothing. Those of an outline have its own upside.
        if (const Vector up = acrossRing(graph, from); up.length() > 0)
            return dot(up, from.normal) * dot(up, to.normal) / up.length2();
        // As at the foot of a wall, where a line ends on the floor's side: what leaves in other planes borders other faces.
        const int both = sideOfOthers(graph, from, {number, false}) * sideOfOthers(graph, to, {number, true});
        if (both == 0) return agreement;
        // Seen from the end, left and right are exchanged.
        return isBesideOneFace(graph, number) ? -both : both;
    }
    return sameUpside(graph, Stretch{{number, false}});
}

/// Which edges have one upside. Round an outline that comes back as it was: else the least certain edge told it wrongly.
void findSigns(Graph& graph) {
    const std::vector<int> upsides = upsidesOfFaces(graph);
    std::vector<double> certainty;
    for (size_t i = 0; i < graph.edges.size(); ++i) {
        certainty.push_back(upsides[i] != 0 ? upsides[i] : sameUpside(graph, static_cast<int>(i)));
        graph.edges[i].sign = certainty[i] >= 0 ? 1 : -1;
    }
    // The plane of an outline's corner lies across upright walls, and tells nothing of them: what lies before it and behind it does.
    const auto agreementAlong = [&](int number) {
        const Edge& edge = graph.edges[number];
        return std::abs(dot(carried(*edge.curve, graph.vertices[edge.vertices[0]].normal, false),
                            graph.vertices[edge.vertices[1]].normal));
    };
    const auto leadsToWalls = [&](int number) {
        return std::ranges::any_of(graph.edges[number].vertices, [&](int v) {
            return graph.vertices[v].ends.size() == 2 && hasUprightWalls(graph, graph.vertices[v]);
        });
    };
    for (const Vertex& vertex : graph.vertices)
        for (const std::pair<int, bool>& end : vertex.ends) {
            const Stretch stretch = vertex.ends.size() > 2 ? stretchFrom(graph, end) : Stretch();
            if (stretch.size() < 2) continue;
            const auto flip = [&](double its, int least) {
                for (const auto& [edge, isEnd] : stretch) its *= graph.edges[edge].sign;
                if (its < 0) graph.edges[least].sign *= -1;
            };
            // From the corner of a flat rim, what leaves the next crossing above it looks as what does so below: only both ends tell.
            constexpr double kNothing = 1e-6;
            const auto blind = std::ranges::find_if(
                stretch, [&](const auto& its) { return std::abs(certainty[its.first]) < kNothing; });
            if (blind != stretch.end()) {
                if (const double its = sameUpside(graph, stretch); std::abs(its) > kNothing)
                    flip(its, blind->first);
                continue;
            }
            constexpr double kSure = 0.5;
            const int across = std::ranges::min(stretch, {}, [&](const auto& its) {
                                   return agreementAlong(its.first);
                               }).first;
            const int known = upsideBetweenLines(graph, stretch);
            if (known == 0 && (agreementAlong(across) >= kSure || !leadsToWalls(across))) continue;
            if (const double its = known != 0 ? known : sameUpside(graph, stretch); std::abs(its) >= kSure)
                flip(its, across);
        }
    std::vector<char> isDone(graph.edges.size());
    for (const Vertex& vertex : graph.vertices) {
        if (vertex.ends.size() != 2 || isDone[vertex.ends[0].first]) continue;
        double product = 1;
        int least = vertex.ends[0].first;
        for (const auto& [edge, isEnd] : ringThrough(graph, vertex)) {
            isDone[edge] = true, product *= graph.edges[edge].sign;
            if (std::abs(certainty[edge]) < std::abs(certainty[least])) least = edge;
        }
        graph.edges[least].sign *= product;
    }
}

/// Whether two ways lean together as above and below a sharp tail: they part across the plane, not in it.
bool hasSharpEdge(const std::vector<Vector>& ways, const Vector& normal) {
    constexpr double kTouch = 0.06, kSharp = 0.5, kAcross = 0.9;
    for (size_t i = 0; i < ways.size(); ++i)
        for (size_t k = 0; k < i; ++k) {
            const Vector apart = ways[i] - ways[k];
            const double length = apart.length();
            if (length > kTouch && length < kSharp && std::abs(dot(apart, normal)) > kAcross * length)
                return true;
        }
    return false;
}

/// Whether they lean together from all sides, as below a spire's top: rounding alone would choose one of the planes through their middle.
bool isSpire(const Vector& sum, const Eigen::Vector3d& spread, size_t count) {
    constexpr double kTogether = 0.95, kTouch = 0.06, kAlike = 0.9;
    const auto ways = static_cast<double>(count);
    return sum.length() > kTogether * ways && spread[0] > kTouch * kTouch * ways &&
           spread[0] > kAlike * spread[1];
}

/// Between the edges that leave it, on the whole. Across an edge that runs on through it: from there those on both sides of that keep them.
Vector amidEdges(const std::vector<Vector>& ways) {
    constexpr double kRunsOn = 0.999;
    Vector sum;
    for (const Vector& way : ways) sum += way;
    for (const Vector& way : ways)
        if (std::ranges::any_of(ways, [&](const Vector& on) { return dot(way, on) < -kRunsOn; }))
            return unit(sum - dot(sum, way) * way);
    return unit(sum);
}

double misfitOf(const std::vector<Vector>& ways, const Vector& normal) {
    double most = 0;
    for (const Vector& way : ways) most = std::max(most, std::abs(dot(normal, way)));
    return std::asin(std::min(1., most));
}

void setPlane(Vertex& vertex, const Vector& normal, const Vector& x) {
    vertex.normal = normal, vertex.x = x, vertex.y = cross(normal, x);
}

}  // namespace

/// Where all curves touch, or one has a kink and no other crosses it, the plane is the one next door.
void Graph::findPlanesNextDoor() {
    std::vector<char> isOpen(vertices.size());
    std::vector<int> open;
    std::vector<Vector> ways(vertices.size());
    for (size_t v = 0; v < vertices.size(); ++v) {
        Vertex& vertex = vertices[v];
        if (vertex.isFixed || vertex.ends.empty()) continue;
        const Vector first = wayFrom(vertex.ends[0]), last = wayFrom(vertex.ends.back());
        constexpr double kTouch = 0.02, kKink = 0.5;
        const bool isKink = vertex.ends.size() == 2 && dot(first, last) < 0;  // else it is a narrow corner
        const double most = isKink ? kKink : kTouch;
        if (std::ranges::any_of(vertex.ends,
                                [&](const auto& end) { return cross(first, wayFrom(end)).length() > most; }))
            continue;
        ways[v] = dot(first, last) < 0 ? unit(first - last) : first;
        if (vertex.around) {
            const Vector& area = vertex.around->normal;
            setPlane(vertex, unit(area - dot(ways[v], area) * ways[v]), ways[v]);
            vertex.misfit = 0;
            continue;
        }
        isOpen[v] = true, open.push_back(static_cast<int>(v));
    }
    while (!open.empty()) {
        std::vector<std::pair<int, Vector>> found;
        for (const int v : open) {
            Vector sum;
            for (const auto& [edge, isEnd] : vertices[v].ends) {
                const int other = edges[edge].vertices[!isEnd];
                if (isOpen[other]) continue;
                const Vector normal = carried(*edges[edge].curve, vertices[other].normal, !isEnd);
                sum += dot(sum, normal) < 0 ? -normal : normal;
            }
            if (sum.length() > 0) found.emplace_back(v, sum);
        }
        if (found.empty()) {  // outlines without corners
            for (const int v : open)
                if (const Vector area = acrossRing(*this, vertices[v]); area.length() > 0)
                    found.emplace_back(v, area);
        }
        if (found.empty()) found.emplace_back(open[0], acrossEdges(*this, vertices[open[0]]));
        for (const auto& [v, normal] : found) {
            Vertex& vertex = vertices[v];
            const Vector across = normal - dot(ways[v], normal) * ways[v];
            if (across.length() > 0) setPlane(vertex, unit(across), ways[v]);
            vertex.misfit = std::asin(std::min(1., std::abs(dot(vertex.normal, wayFrom(vertex.ends[0])))));
            isOpen[v] = false;
        }
        std::erase_if(open, [&](int v) { return !isOpen[v]; });
    }
}

void Graph::findPlanes() {
    for (Vertex& vertex : vertices) vertex.ends.clear();
    for (size_t i = 0; i < edges.size(); ++i) {
        Edge& edge = edges[i];
        for (const int end : {0, 1})
            vertices[edge.vertices[end]].ends.push_back({static_cast<int>(i), end == 1});
        edge.findLength();
    }
    for (Vertex& vertex : vertices) {
        if (vertex.isFixed || vertex.ends.empty()) continue;
        Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
        Vector sum;
        std::vector<Vector> ways;
        for (const auto& end : vertex.ends) {
            const Vector way = ways.emplace_back(wayFrom(end));
            const Eigen::Vector3d w(way[0], way[1], way[2]);
            spread += w * w.transpose(), sum += way;
        }
        const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(spread);
        setPlane(vertex, Vector(axes.eigenvectors().col(0).data()),
                 Vector(axes.eigenvectors().col(2).data()));
        vertex.misfit = misfitOf(ways, vertex.normal), vertex.isFolded = false;
        constexpr double kNoPlane = 0.25;  // the curves leave to all sides: the plane lies across their sum
        if (sum.length() > 0.5 && (vertex.misfit > kNoPlane || hasSharpEdge(ways, vertex.normal) ||
                                   isSpire(sum, axes.eigenvalues(), ways.size()))) {
            const Vector up = amidEdges(ways);
            setPlane(vertex, up, up.orthogonalVector());
            vertex.isFolded = true;
            if (const auto view = clearerView(*this, vertex))
                setPlane(vertex, *view, view->orthogonalVector());
            vertex.misfit = misfitOf(ways, vertex.normal);
        }
    }
    findPlanesNextDoor();
    findSigns(*this);
}

}  // namespace curvenet
