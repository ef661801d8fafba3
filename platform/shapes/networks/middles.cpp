// Faces that haven't four sides: a polynomial over the regular polygon tells where their middle is, and how spokes run there from the
// middles of the sides. The middle is one more crossing.
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numbers>

#include "shapes/networks/graph.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// A map from the plane to space.
class PolygonMap {
 public:
    PolygonMap(const Graph& graph, const Face& face) : m_graph(graph), m_face(face) {
        for (int degree = 0; degree <= kDegree; ++degree)
            for (int i = 0; i <= degree; ++i) m_powers.push_back({degree - i, i});
        const int count = static_cast<int>(face.sides.size());
        for (int i = 0; i < count; ++i) {
            const double angle = 2 * std::numbers::pi * i / count;
            m_corners.push_back({std::cos(angle), std::sin(angle)});
        }
        fit();
    }

    /// In the middle of a side.
    Flat middleOf(int side) const {
        const Flat &a = m_corners[side], &b = m_corners[(side + 1) % m_corners.size()];
        return {(a[0] + b[0]) / 2, (a[1] + b[1]) / 2};
    }
    /// The derivative along a way.
    Vector at(const Flat& place, const Flat& way, int order) const {
        const Eigen::RowVector3d value = row(place, way, order) * m_factors;
        return {value[0], value[1], value[2]};
    }

 private:
    static constexpr int kDegree = 8;

    static double power(double x, int exponent, int derivative) {
        double factor = 1;
        for (int k = 0; k < derivative; ++k) factor *= exponent - k;
        return exponent < derivative ? 0 : factor * std::pow(x, exponent - derivative);
    }
    Eigen::RowVectorXd row(const Flat& place, const Flat& way, int order) const {
        Eigen::RowVectorXd values = Eigen::RowVectorXd::Zero(m_powers.size());
        for (size_t m = 0; m < m_powers.size(); ++m) {
            double binomial = 1;
            for (int k = 0; k <= order; ++k) {
                values[m] += binomial * std::pow(way[0], order - k) * std::pow(way[1], k) *
                             power(place[0], m_powers[m][0], order - k) * power(place[1], m_powers[m][1], k);
                binomial = binomial * (order - k) / (k + 1);
            }
        }
        return values;
    }

    /// To the sides' places, normals and curvatures by least squares; to the places of rims.
    void fit() {
        struct Place {
            Flat at, inwards;
            JointGround ground;
            bool isRim;
            double bendCounts;  ///< less towards corners: where a fillet ends on a plane, curvature leaps
        };
        std::vector<Place> places;
        constexpr int kParts = 12;
        for (size_t i = 0; i < m_corners.size(); ++i) {
            const Flat &a = m_corners[i], &b = m_corners[(i + 1) % m_corners.size()],
                       middle = middleOf(static_cast<int>(i));
            const double length = std::hypot(middle[0], middle[1]);
            for (int k = 0; k <= kParts; ++k) {
                const double share = (1 - std::cos(std::numbers::pi * k / kParts)) / 2;
                places.push_back({{std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share)},
                                  {-middle[0] / length, -middle[1] / length},
                                  m_graph.groundAt(m_face.sides[i], share, JointOrder::Curvature),
                                  m_graph.isRim(m_face.sides[i], share),
                                  std::pow(4 * share * (1 - share), 4)});
            }
        }
        const int count = static_cast<int>(m_powers.size());
        constexpr int kPasses = 3;  // curvature is quadratic in the derivative across
        constexpr double kPlaces = 100, kNormals = 10, kCalm = 0.1;
        for (int pass = 0; pass < kPasses; ++pass) {
            Eigen::MatrixXd equations = Eigen::MatrixXd::Zero(3 * count, 3 * count);
            Eigen::VectorXd right = Eigen::VectorXd::Zero(3 * count);
            for (int m = 0; m < count; ++m) {
                const int degree = m_powers[m][0] + m_powers[m][1];
                double binomial = 1;  // so that no direction is calmer than others
                for (int k = 0; k < m_powers[m][1]; ++k) binomial = binomial * (degree - k) / (k + 1);
                for (int c = 0; c < 3; ++c)
                    equations(3 * m + c, 3 * m + c) +=
                        degree > 2 ? kCalm * std::pow(8., degree - 6) / binomial : 1e-12;
            }
            for (const Place& place : places) {
                const Eigen::RowVectorXd here = row(place.at, place.inwards, 0),
                                         slope = row(place.at, place.inwards, 1);
                const Vector& n = place.ground.normal;
                const Eigen::Vector3d normal(n[0], n[1], n[2]);
                const Eigen::Matrix3d plane = kNormals * normal * normal.transpose();
                for (int x = 0; x < count; ++x) {
                    for (int c = 0; c < 3; ++c) right[3 * x + c] += kPlaces * here[x] * place.ground.place[c];
                    for (int y = 0; y < count; ++y) {
                        for (int c = 0; c < 3; ++c)
                            equations(3 * x + c, 3 * y + c) += kPlaces * here[x] * here[y];
                        if (!place.isRim) equations.block<3, 3>(3 * x, 3 * y) += slope[x] * slope[y] * plane;
                    }
                }
                if (pass == 0 || place.isRim) continue;
                const Eigen::RowVectorXd bend = row(place.at, place.inwards, 2);
                const Vector across = at(place.at, place.inwards, 1),
                             open = place.ground.height.second(across);
                const Eigen::Vector3d turned(open[0], open[1], open[2]);
                Eigen::VectorXd condition(3 * count);
                for (int x = 0; x < count; ++x)
                    condition.segment<3>(3 * x) = bend[x] * normal - 2 * slope[x] * turned;
                equations += place.bendCounts * condition * condition.transpose();
                right -= place.bendCounts * condition * dot(open, across);
            }
            const Eigen::VectorXd found = equations.ldlt().solve(right);
            m_factors.resize(count, 3);
            for (int m = 0; m < count; ++m) m_factors.row(m) = found.segment<3>(3 * m).transpose();
        }
    }

    const Graph& m_graph;
    const Face& m_face;
    std::vector<std::array<int, 2>> m_powers;
    std::vector<Flat> m_corners;
    Eigen::MatrixXd m_factors;  ///< of each power, three numbers
};

/// Where a spoke begins, on the middle of a side. What the side's field tells there is given.
Vertex startOn(const Graph& graph, const Side& side) {
    const Part& part = side.partAt(0.5);
    const Edge& edge = graph.edges[part.edge];
    const double t = part.parameterAt(0.5);
    const JointGround ground = edge.groundAt(t, JointOrder::Change);
    const auto d = derivativesAt(*edge.curve, t);
    Vertex vertex;
    vertex.at = ground.place, vertex.normal = ground.normal;
    vertex.x = d[1] - dot(d[1], ground.normal) * ground.normal;
    vertex.x.normalize();
    vertex.y = cross(vertex.normal, vertex.x);
    const Vector x2 = ground.height.second(vertex.x), y2 = ground.height.second(vertex.y),
                 x3 = ground.height.third(vertex.x), y3 = ground.height.third(vertex.y);
    vertex.shape = {dot(x2, vertex.x), dot(x2, vertex.y), dot(y2, vertex.y), dot(x3, vertex.x),
                    dot(x3, vertex.y), dot(y3, vertex.x), dot(y3, vertex.y)};
    vertex.isFixed = !edge.isRim();
    if (edge.isRim()) vertex.through.push_back({d[1], d[2], d[3]});
    return vertex;
}

void addMiddle(Graph& graph, const Face& face, std::vector<Face>& faces) {
    const PolygonMap map(graph, face);
    const Flat origin{0, 0};
    Vertex middle;
    middle.at = Point(map.at(origin, {1, 0}, 0));
    middle.x = map.at(origin, {1, 0}, 1);
    middle.normal = cross(middle.x, map.at(origin, {0, 1}, 1));
    middle.normal.normalize(), middle.x.normalize();
    middle.y = cross(middle.normal, middle.x);
    const int middleNumber = static_cast<int>(graph.vertices.size());
    graph.vertices.push_back(middle);

    const int count = static_cast<int>(face.sides.size());
    std::vector<int> spokes;
    for (int i = 0; i < count; ++i) {
        const Flat place = map.middleOf(i), way{-place[0], -place[1]};
        Vertex start = startOn(graph, face.sides[i]);
        Vector first = map.at(place, way, 1), second = map.at(place, way, 2);
        if (start.isFixed) {  // it runs in the side's field
            first -= dot(start.normal, first) * start.normal;
            const Flat flat = start.flat(first);
            const double bend = start.shape[0] * flat[0] * flat[0] + 2 * start.shape[1] * flat[0] * flat[1] +
                                start.shape[2] * flat[1] * flat[1];
            second += (bend - dot(start.normal, second)) * start.normal;
        } else {
            Vector normal = cross(start.x, first);
            normal.normalize();
            start.normal = dot(normal, start.normal) < 0 ? -normal : normal;
            start.y = cross(start.normal, start.x);
        }
        const Vector arriving = map.at(origin, way, 1), settling = map.at(origin, way, 2);
        const Point points[] = {start.at,
                                start.at + first / 5,
                                start.at + 2 * first / 5 + second / 20,
                                middle.at - 2 * arriving / 5 + settling / 20,
                                middle.at - arriving / 5,
                                middle.at};
        std::shared_ptr<zq_spline> curve(zq_bld_bs(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN),
                                         ZqDelete());
        curve->knots = {0, 0, 0, 0, 0, 1, 1, 1, 1, 1};
        for (int k = 0; k < 6; ++k) std::copy_n(points[k].data(), 3, curve->cv(k));
        if (start.isFixed) {  // the last number of the change follows from the spoke
            const auto d = derivativesAt(*curve, 0);
            const Flat p = start.flat(d[1]), q = start.flat(d[2]);
            const Shape& s = start.shape;
            const double bend = s[0] * p[0] * q[0] + s[1] * (p[0] * q[1] + p[1] * q[0]) + s[2] * p[1] * q[1];
            start.shape[6] = (dot(start.normal, d[3]) - 3 * bend - s[3] * p[0] * p[0] * p[0] -
                              3 * s[4] * p[0] * p[0] * p[1] - 3 * s[5] * p[0] * p[1] * p[1]) /
                             (p[1] * p[1] * p[1]);
        }
        Edge spoke;
        spoke.vertices[0] = static_cast<int>(graph.vertices.size()), spoke.vertices[1] = middleNumber;
        spoke.curve = std::move(curve);
        graph.vertices.push_back(start);
        spokes.push_back(static_cast<int>(graph.edges.size()));
        graph.edges.push_back(std::move(spoke));
    }
    for (int i = 0; i < count; ++i) {
        const int next = (i + 1) % count;
        for (const int spoke : {spokes[i], spokes[next]}) {  // each lies between two of the parts
            int* its = graph.edges[spoke].faces;
            its[its[0] < 0 ? 0 : 1] = static_cast<int>(faces.size());
        }
        Face part;
        part.sidesBefore = count;
        part.sides = {{{{spokes[i], true}}},
                      face.sides[i].half(true),
                      face.sides[next].half(false),
                      {{{spokes[next], false}}}};
        faces.push_back(std::move(part));
    }
}

}  // namespace

void addMiddles(Graph& graph) {
    const size_t oldVertices = graph.vertices.size(), oldEdges = graph.edges.size();
    std::vector<Face> faces;
    for (Face& face : graph.faces) {
        if (face.sides.size() == 4)
            faces.push_back(std::move(face));
        else if (face.sides.size() > 2)
            addMiddle(graph, face, faces);
    }
    graph.faces = std::move(faces);
    if (graph.edges.size() == oldEdges) return;

    // Only what is new gets its shape: the rest stays.
    Graph added;
    added.vertices.assign(graph.vertices.begin() + oldVertices, graph.vertices.end());
    added.edges.assign(graph.edges.begin() + oldEdges, graph.edges.end());
    for (Edge& edge : added.edges)
        for (int& vertex : edge.vertices) vertex -= static_cast<int>(oldVertices);
    std::vector<bool> isFixed;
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
