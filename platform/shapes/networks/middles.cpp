// Faces that haven't four sides: a polynomial over the regular polygon tells where their middle is, and how spokes run there from the
// middles of the sides. The middle is one more crossing. Where a side has a round corner, the polynomial runs over the face as
// seen from above.
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "base/os/tasks.h"
#include "shapes/networks/lines.h"
#include "shapes/networks/plans.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// Where the sides of a face lie in the plane, counter-clockwise round the origin.
class FlatSides {
 public:
    FlatSides(const Graph& graph, const Face& face)
        : m_graph(graph), m_face(face), m_middles(face.sides.size(), 0.5) {
        const int count = static_cast<int>(face.sides.size());
        for (int i = 0; i < count; ++i) {
            const double angle = 2 * std::numbers::pi * i / count;
            m_corners.push_back({std::cos(angle), std::sin(angle)});
        }
        if (turnsSharply(graph, face)) lookFromAbove();
    }

    /// The share of a side from which a line leads to the origin.
    double middleOf(int side) const { return m_middles[side]; }
    bool areSeenFromAbove() const { return m_plan.has_value(); }
    Flat placeOn(int side, double share) const {
        if (m_plan) return seen(pointOn(side, share));
        const Flat &a = m_corners[side], &b = m_corners[(side + 1) % m_corners.size()];
        return {std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share)};
    }
    /// At right angles to the side.
    Flat inwardsAt(int side, double share) const {
        const double beside = m_plan ? 1e-3 : 1;
        const Flat a = placeOn(side, std::max(share - beside, 0.)),
                   b = placeOn(side, std::min(share + beside, 1.));
        const double length = std::hypot(b[0] - a[0], b[1] - a[1]);
        return {(a[1] - b[1]) / length, (b[0] - a[0]) / length};
    }

 private:
    Point pointOn(int side, double share) const {
        return m_graph.groundAt(m_face.sides[side], share, JointOrder::Position).place;
    }
    Flat seen(const Point& place) const {
        const Flat at = m_plan->flat(place);
        return {(at[0] - m_middle[0]) / m_size, (at[1] - m_middle[1]) / m_size};
    }
    /// Only where all of the sides can be seen from the middle then.
    void lookFromAbove() {
        // A line to a bend beside the end of its side, as over the edge of a long lid, would leave slivers.
        constexpr double kAtEnd = 0.1;
        const std::vector<Point> outline = outlineOf(m_graph, m_face);
        m_plan.emplace(outline), m_size = std::sqrt(m_plan->area());
        for (int i = 0; const Side& side : m_face.sides) {
            if (side.parts.empty()) return m_plan.reset();
            const std::optional<double> corner = m_graph.roundCornerOf(side);
            if (corner && std::abs(*corner - 0.5) < 0.5 - kAtEnd) m_middles[i] = *corner;
            const Flat at = m_plan->flat(pointOn(i, m_middles[i]));
            for (const int c : {0, 1}) m_middle[c] += at[c] / static_cast<double>(m_face.sides.size());
            ++i;
        }
        Flat before = seen(outline.back());
        for (const Point& place : outline) {
            const Flat at = seen(place);
            if (!(before[0] * at[1] - before[1] * at[0] > 0)) return m_plan.reset();
            before = at;
        }
    }

    const Graph& m_graph;
    const Face& m_face;
    std::vector<Flat> m_corners;
    /// Spokes keep away from breaks near by: there a line goes on into an arc, and the surface bends in two ways.
    std::vector<double> m_middles;
    std::optional<Plan> m_plan;
    Flat m_middle{};
    double m_size = 1;
};

/// A map from the plane to space.
class PolygonMap {
 public:
    PolygonMap(const Graph& graph, const Face& face) : m_graph(graph), m_face(face), m_sides(graph, face) {
        for (int degree = 0; degree <= kDegree; ++degree)
            for (int i = 0; i <= degree; ++i) m_powers.push_back({degree - i, i});
        fit();
    }

    const FlatSides& sides() const { return m_sides; }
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
        for (int k = exponent; k > derivative; --k) factor *= x;
        return exponent < derivative ? 0 : factor;
    }
    Eigen::RowVectorXd row(const Flat& place, const Flat& way, int order) const {
        Eigen::RowVectorXd values = Eigen::RowVectorXd::Zero(m_powers.size());
        for (size_t m = 0; m < m_powers.size(); ++m) {
            double binomial = 1;
            for (int k = 0; k <= order; ++k) {
                values[m] += binomial * power(way[0], order - k, 0) * power(way[1], k, 0) *
                             power(place[0], m_powers[m][0], order - k) * power(place[1], m_powers[m][1], k);
                binomial = binomial * (order - k) / (k + 1);
            }
        }
        return values;
    }

    struct Place {
        Flat at, inwards;
        JointGround ground;
        double bendCounts;    ///< less towards corners: where a fillet ends on a plane, curvature leaps
        double normalCounts;  ///< less where neighbours lean apart
        Vector plain;         ///< how the map leaves the side here if no normals are asked for
    };
    enum class Asks { Places, All, AllHeld };

    /// Where corners contradict the normals a little, a map that folds over its sides would suit these best: then it's held.
    void fit() {
        std::vector<Place> places = placesAround();
        solve(places, Asks::Places);
        for (Place& place : places) {
            place.plain = at(place.at, place.inwards, 1);
            place.plain -= dot(place.plain, place.ground.normal) * place.ground.normal;
        }
        solve(places, Asks::All);
        if (std::ranges::any_of(places, [&](const Place& place) {
                return dot(at(place.at, place.inwards, 1), place.plain) < 0;
            }))
            solve(places, Asks::AllHeld);
    }

    std::vector<Place> placesAround() {
        std::vector<Place> places;
        const int parts = m_sides.areSeenFromAbove() ? 24 : 12;
        for (size_t i = 0; i < m_face.sides.size(); ++i) {
            const int side = static_cast<int>(i);
            constexpr double kSlight = 0.02, kNoAngle = 1e-3;
            const CornerKinks kinks(m_graph, m_face, i);
            const bool isKinked = kinks.isAny(kNoAngle);
            m_isKinked |= isKinked;
            for (int k = 0; k <= parts; ++k) {
                const double share = (1 - std::cos(std::numbers::pi * k / parts)) / 2;
                places.push_back({m_sides.placeOn(side, share),
                                  m_sides.inwardsAt(side, share),
                                  m_graph.groundAt(m_face.sides[i], share, JointOrder::Curvature),
                                  isKinked ? 0 : std::pow(4 * share * (1 - share), 4),
                                  kSlight / (kSlight + kinks.at(share)),
                                  {}});
            }
        }
        return places;
    }

    /// To the sides' places, normals and curvatures by least squares.
    void solve(const std::vector<Place>& places, Asks asks) {
        const int count = static_cast<int>(m_powers.size());
        const int passes =
            m_face.sheet || asks == Asks::Places
                ? 1
                : 3;  // a sheet tells how it bends. Curvature is quadratic in the derivative across
        constexpr double kPlaces = 10, kHeld = 1, kCalm = 0.1, kCalmest = 300;
        const double calm = m_isKinked ? kCalmest : kCalm;
        const double normals = asks == Asks::Places ? 0 : 3;
        for (int pass = 0; pass < passes; ++pass) {
            Eigen::MatrixXd equations = Eigen::MatrixXd::Zero(3 * count, 3 * count);
            for (int m = 0; m < count; ++m) {
                const int degree = m_powers[m][0] + m_powers[m][1];
                double binomial = 1;  // so that no direction is calmer than others
                for (int k = 0; k < m_powers[m][1]; ++k) binomial = binomial * (degree - k) / (k + 1);
                for (int c = 0; c < 3; ++c)
                    equations(3 * m + c, 3 * m + c) +=
                        degree > 2 ? calm * std::pow(8., degree - 6) / binomial : 1e-12;
            }
            constexpr int kRows =
                8;  // of a place: itself, its normal, its curvature, and how the map leaves it
            const auto all = kRows * static_cast<Eigen::Index>(places.size());
            Eigen::MatrixXd rows = Eigen::MatrixXd::Zero(all, 3 * count);
            Eigen::VectorXd wanted = Eigen::VectorXd::Zero(all);
            for (Eigen::Index first = 0; const Place& place : places) {
                const Eigen::RowVectorXd here = row(place.at, place.inwards, 0),
                                         slope = row(place.at, place.inwards, 1);
                const Vector& n = place.ground.normal;
                const Eigen::Vector3d normal(n[0], n[1], n[2]);
                for (int c = 0; c < 3; ++c) wanted[first + c] = kPlaces * place.ground.place[c];
                for (int x = 0; x < count; ++x) {
                    for (int c = 0; c < 3; ++c) rows(first + c, 3 * x + c) = kPlaces * here[x];
                    rows.block<1, 3>(first + 3, 3 * x) =
                        normals * place.normalCounts * slope[x] * normal.transpose();
                }
                if (asks == Asks::AllHeld) {
                    const Eigen::Matrix3d inPlane =
                        kHeld * (Eigen::Matrix3d::Identity() - normal * normal.transpose());
                    for (int x = 0; x < count; ++x) rows.block<3, 3>(first + 5, 3 * x) = slope[x] * inPlane;
                    for (int c = 0; c < 3; ++c) wanted[first + 5 + c] = kHeld * place.plain[c];
                }
                if (pass > 0) {
                    const Eigen::RowVectorXd bend = row(place.at, place.inwards, 2);
                    const Vector across = at(place.at, place.inwards, 1),
                                 open = place.ground.height.second(across);
                    const Eigen::Vector3d turned(open[0], open[1], open[2]);
                    const double counts = std::sqrt(place.bendCounts);
                    for (int x = 0; x < count; ++x)
                        rows.block<1, 3>(first + 4, 3 * x) =
                            counts * (bend[x] * normal - 2 * slope[x] * turned).transpose();
                    wanted[first + 4] = -counts * dot(open, across);
                }
                first += kRows;
            }
            equations.selfadjointView<Eigen::Lower>().rankUpdate(rows.transpose());
            const Eigen::VectorXd found = equations.ldlt().solve(rows.transpose() * wanted);
            m_factors.resize(count, 3);
            for (int m = 0; m < count; ++m) m_factors.row(m) = found.segment<3>(3 * m).transpose();
        }
    }

    const Graph& m_graph;
    const Face& m_face;
    std::vector<std::array<int, 2>> m_powers;
    const FlatSides m_sides;
    bool m_isKinked = false;    ///< neighbours lean apart: only a calm map doesn't wave between them
    Eigen::MatrixXd m_factors;  ///< of each power, three numbers
};

/// Beside curves that touch there may be no shape for a face: it stays open.
bool isAmong(const Graph& graph, const Face& face, const Point& middle) {
    std::vector<Point> places;
    for (const Side& side : face.sides)
        for (const double share : {0., 0.5})
            places.push_back(graph.groundAt(side, share, JointOrder::Position).place);
    double size = 0;
    for (const Point& place : places) size = std::max(size, distance(place, places[0]));
    return std::ranges::all_of(places,
                               [&](const Point& place) { return distance(place, middle) < 2 * size; });
}

void addMiddle(Graph& graph, const Face& face, const PolygonMap& map, std::vector<Face>& faces) {
    const Flat origin{0, 0};
    Vertex middle;
    middle.at = Point(map.at(origin, {1, 0}, 0));
    if (!isAmong(graph, face, middle.at)) {
        graph.partsLost.push_back(face.loop);
        return;
    }
    // A dome may stand upright on its rim: no polynomial follows that.
    if (face.sheet && face.sheet->isDome()) {
        Vector sum;
        for (int i = 0; const Side& side : face.sides)
            sum += Vector(graph.groundAt(side, map.sides().middleOf(i++), JointOrder::Position).place);
        middle.at = Point(sum / static_cast<double>(face.sides.size()));
    }
    if (face.sheet) middle.at = face.sheet->below(middle.at);
    middle.x = map.at(origin, {1, 0}, 1);
    middle.normal = cross(middle.x, map.at(origin, {0, 1}, 1));
    middle.normal.normalize(), middle.x.normalize();
    middle.y = cross(middle.normal, middle.x);
    const int centre = addVertex(graph, middle), count = static_cast<int>(face.sides.size());
    std::vector<int> spokes;
    std::vector<double> middles;
    for (int i = 0; i < count; ++i) {
        middles.push_back(map.sides().middleOf(i));
        const Flat place = map.sides().placeOn(i, middles[i]), way{-place[0], -place[1]};
        const Vertex start = startOn(graph, face.sides[i], middles[i]);
        spokes.push_back(addLine(graph, addVertex(graph, start), centre,
                                 endOn(start, map.at(place, way, 1), map.at(place, way, 2)),
                                 {middle.at, map.at(origin, way, 1), map.at(origin, way, 2)},
                                 faces.size() + (i + count - 1) % count, faces.size() + i, face.sheet));
    }
    for (int i = 0; i < count; ++i) {
        const int next = (i + 1) % count;
        Face part;
        part.sidesBefore = face.sidesBefore, part.loop = face.loop, part.sheet = face.sheet;
        part.sides = {{{{spokes[i], true}}},
                      face.sides[i].between(middles[i], 1),
                      face.sides[next].between(0, middles[next]),
                      {{{spokes[next], false}}}};
        faces.push_back(std::move(part));
    }
}

/// Of a triangle that is hardly anything but two sides beside each other: the number of the corner between these, or -1. A line through it
/// would have to run between them more exactly than they tell.
int tipOf(const Graph& graph, const Face& face) {
    constexpr double kNarrow = 0.004;
    if (face.sides.size() != 3) return -1;
    double lengths[3] = {};
    for (int i = 0; i < 3; ++i)
        for (const Part& part : face.sides[i].parts)
            lengths[i] += (part.to - part.from) * graph.edges[part.edge].length;
    const auto base = std::ranges::min_element(lengths);
    if (!(*base < kNarrow * *std::ranges::max_element(lengths))) return -1;
    return static_cast<int>(base - lengths + 2) % 3;
}

}  // namespace

void addMiddles(Graph& graph) {
    const size_t oldVertices = graph.vertices.size(), oldEdges = graph.edges.size();
    for (Face& face : graph.faces)
        if (const int tip = tipOf(graph, face); tip >= 0) face.sides.insert(face.sides.begin() + tip, Side());
    std::vector<std::optional<PolygonMap>> maps(graph.faces.size());
    qxUtil::parallelFor(maps.size(), 1, [&](size_t i) {
        const Face& face = graph.faces[i];
        if (face.sides.size() != 4 && face.sides.size() > 2) maps[i].emplace(graph, face);
    });
    std::vector<Face> faces;
    for (size_t i = 0; i < maps.size(); ++i) {
        Face& face = graph.faces[i];
        if (face.sides.size() == 4)
            faces.push_back(std::move(face));
        else if (maps[i])
            addMiddle(graph, face, *maps[i], faces);
        else
            graph.partsLost.push_back(face.loop);
    }
    graph.faces = std::move(faces);
    findNewShapes(graph, oldVertices, oldEdges);
}

}  // namespace curvenet
