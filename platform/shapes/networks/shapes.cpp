// The shapes of all crossings: one sparse least squares.
#include <Eigen/Dense>
#include <Eigen/Sparse>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "shapes/networks/along_edges.h"
#include "shapes/networks/field_ends.h"
#include "shapes/networks/opposite_sides.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

/// n c'' = II(c', c') and n c''' = C(c', c', c') + 3 II(c', c''), as at an even speed: II(along, along) is `bend`, and
/// C(along, along, along) + 3 II(along, aside) is `change`.
struct Asked {
    Flat along, aside;  ///< the latter is how the curve bends in the plane
    double bend, change;
};
Asked askedBy(const Vertex& vertex, const Edge& edge, bool isEnd) {
    const auto d = derivativesAt(*edge.curve, isEnd);
    const Passage its(vertex, d[1], d[2]);
    const double speed2 = its.speed * its.speed, bend = dot(vertex.normal, d[2]) / speed2,
                 turn = its.turning / its.speed;
    return {its.along,
            {turn * its.side[0], turn * its.side[1]},
            bend,
            dot(vertex.normal, d[3]) / (speed2 * its.speed) - 3 * bend * its.quickening / speed2};
}

/// What the side of an edge has more than its crossing where that knows only the mean, or the other side: it bends otherwise across the edge
/// that parts both, and is straight along that. So its radius grows evenly there, and its third derivatives are known.
Shape leapOf(const Vertex& vertex, const Edge& edge, int end) {
    const Edge::Leap& leap = *edge.leaps[end];
    const Asked its = askedBy(vertex, edge, end);
    const Flat line = vertex.flat(leap.along), across{-line[1], line[0]};
    const auto times = [](const Flat& a, const Flat& b) { return a[0] * b[0] + a[1] * b[1]; };
    const double share = times(its.along, across), share2 = share * share, bend = its.bend / share2,
                 more = (its.bend - bendOf(vertex.shape)(its.along, its.along)) / share2,
                 fading = dot(vertex.normal, leap.change) -
                          bendOf(vertex.shape)(line, line) * times(its.aside, line) / share2,
                 change = (its.change - 3 * bend * share * times(its.aside, across) -
                           3 * fading * share2 * times(its.along, line)) /
                          (share2 * share);
    const auto& [x, y] = across;
    const auto& [u, v] = line;
    return {more * x * x,
            more * x * y,
            more * y * y,
            change * x * x * x + 3 * fading * x * x * u,
            change * x * x * y + fading * (x * x * v + 2 * x * y * u),
            change * x * y * y + fading * (y * y * u + 2 * x * y * v),
            change * y * y * y + 3 * fading * y * y * v};
}

/// What a line's side has more than its crossing, which has the shape of a neighbour that bends otherwise. With the square of the way to the
/// neighbour's rim the faces leave that.
Shape beyondRim(const Vertex& vertex, const Edge& edge, int end) {
    const Edge::Rim& rim = edge.rims[end];
    if (rim.share == 0) return {};
    const Flat along = vertex.flat(unit(rim.along)), left{-along[1], along[0]};
    const auto& [u, v] = along;
    const auto& [x, y] = left;
    const Form II = bendOf(vertex.shape);
    const Asked its = askedBy(vertex, edge, end);
    const double across = x * its.along[0] + y * its.along[1];
    constexpr double kAcross =
        0.5;  // a line that nearly runs along the rim tells nothing of what is across it
    const bool isTold = std::abs(across) > kAcross;
    double changes = 2 * rim.turn * II(along, left);  // how it bends across the rim, along that
    if (const auto& leap = edge.leaps[end]; leap && isTold)
        changes += dot(vertex.normal, leap->change) * (dot(leap->along, rim.along) < 0 ? -1 : 1) -
                   II(along, along) * (u * its.aside[0] + v * its.aside[1]) / (across * across);
    const double more = rim.share * (rim.across - II(left, left)), turn = -more * rim.turn,
                 change = rim.share * (changes - changeOf(vertex.shape, along)(left, left));
    return {more * x * x,
            more * x * y,
            more * y * y,
            3 * u * x * (turn * u + change * x),
            turn * (u * u * y + 2 * u * v * x) + change * (x * x * v + 2 * x * y * u),
            turn * (v * v * x + 2 * u * v * y) + change * (y * y * u + 2 * x * y * v),
            3 * v * y * (turn * v + change * y)};
}

/// One condition on the shapes at both ends of an edge: the sum of factors times their numbers, and a constant, is to be 0.
struct Row {
    Eigen::Vector<double, 2 * kNumbers> factors = Eigen::Vector<double, 2 * kNumbers>::Zero();
    double constant = 0;
};
/// All conditions of an edge, as one square of a sum.
struct Block {
    int vertices[2];
    Eigen::Matrix<double, 2 * kNumbers, 2 * kNumbers> products =
        Eigen::Matrix<double, 2 * kNumbers, 2 * kNumbers>::Zero();
    Eigen::Vector<double, 2 * kNumbers> right = Eigen::Vector<double, 2 * kNumbers>::Zero();

    void add(const Row& row, double weight) {
        const double w2 = weight * weight;
        products.noalias() += w2 * row.factors * row.factors.transpose();
        right -= w2 * row.constant * row.factors;
    }
    int numberOf(int i) const { return kNumbers * vertices[i / kNumbers] + i % kNumbers; }
};

void setFields(const Graph& graph, Edge& edge) {
    edge.humps = {};
    for (const int end : {0, 1}) {
        const Vertex& vertex = graph.vertices[edge.vertices[end]];
        const double sign = end ? edge.sign : 1;
        const auto d = derivativesAt(*edge.curve, end);
        const Passage passage(vertex, d[1], d[2]);
        const bool leaps = edge.leaps[end] && edge.rims[end].share == 0;
        Shape shape = leaps ? leapOf(vertex, edge, end) : beyondRim(vertex, edge, end);
        for (int k = 0; k < (leaps ? 3 : kNumbers); ++k) shape[k] += vertex.shape[k];
        const FieldEnd field = fieldEndOf(shape, passage, sign);
        const Form II = bendOf(vertex.shape);
        edge.tilts[end][1] = field.turn, edge.tilts[end][2] = field.bend;
        const BowEnd bow = bowEndOf(edge, vertex, d, end);
        edge.rest[end][0] = edge.widths[end] * field.across - bow.part;
        edge.rest[end][1] = edge.widths[end] * field.change + edge.wideningAt(d[1]) * field.across -
                            bow.change - bow.byTilt * field.turn;

        // What its curves contradict can't be asked of the faces.
        constexpr double kNoAngle = 1e-4, kNoBend = 1e-3;
        edge.doubtOfAngle[end] = vertex.misfit > kNoAngle ? vertex.misfit : 0;
        double off = 0;
        for (const auto& [other, isEnd] : vertex.ends) {
            const auto its = derivativesAt(*graph.edges[other].curve, isEnd);
            const Flat way = vertex.flat(its[1]);
            off = std::max(off, std::abs(dot(vertex.normal, its[2]) - II(way, way)) /
                                    (way[0] * way[0] + way[1] * way[1]));
        }
        edge.doubtOfBend[end] = !vertex.isFixed && !vertex.isParted && off * edge.length > kNoBend ? off : 0;
    }
}

class Solve {
 public:
    explicit Solve(Graph& graph) : m_graph(graph) {
        for (const Edge& edge : graph.edges) m_size += edge.length / graph.edges.size();
        for (int k = 0; k < kNumbers; ++k) m_units[k] = k < 3 ? 1 / m_size : 1 / (m_size * m_size);
    }

    void run() {
        const int count = kNumbers * static_cast<int>(m_graph.vertices.size());
        m_right = Eigen::VectorXd::Zero(count);
        for (size_t v = 0; v < m_graph.vertices.size(); ++v) {
            const Vertex& vertex = m_graph.vertices[v];
            const bool isOnOutline = isPassedStraight(m_graph, vertex);
            constexpr double kRadii = 4;
            double shortest = m_size;
            for (const auto& [edge, isEnd] : vertex.ends)
                shortest = std::min({shortest, m_graph.edges[edge].length,
                                     kRadii / std::abs(askedBy(vertex, m_graph.edges[edge], isEnd).bend)});
            const double narrow = std::pow(shortest / m_size, 4);
            for (int k = 0; k < kNumbers; ++k) {
                const int i = kNumbers * static_cast<int>(v) + k;
                // Three curves alone would let a face bulge: its bends then change evenly along all of them. Where faces are
                // narrow, bends may change fast, and so they do where a curve bends sharply, as over the edge of a lid.
                // An outline without corners doesn't tell how it bends across: that is as around it, or flat.
                // What appears several times in a form counts as often. So it doesn't matter how the axes lie, which is chance where
                // curves cross at right angles.
                constexpr double kHeld = 1e12, kLoose = 1e-6, kFlat = 1, kCalm = 0.1,
                                 kTimes[kNumbers] = {1, 2, 1, 1, 3, 3, 1};
                const double free = kTimes[k] * (k >= 3 ? narrow * kCalm : isOnOutline ? kFlat : kLoose);
                m_products.emplace_back(i, i, vertex.isFixed ? kHeld : free);
                if (vertex.isFixed) m_right[i] = kHeld * vertex.shape[k] / m_units[k];
                if (!vertex.isFixed && isOnOutline && vertex.around && k < 3)
                    m_right[i] = free * bendAround(vertex)[k] / m_units[k];
            }
        }
        std::vector<Block> blocks(m_graph.edges.size());
        qxUtil::parallelFor(blocks.size(), 4, [&](size_t i) { blocks[i] = blockOf(m_graph.edges[i]); });
        for (const Block& block : blocks) take(block);
        setShapes(solve());
    }

    /// Once more, with what the sides of each face tell about each other.
    void runAcross() {
        std::vector<FaceBlock> blocks(m_graph.faces.size());
        qxUtil::parallelFor(blocks.size(), 2, [&](size_t i) {
            blocks[i] = blockOfOppositeSides(m_graph, m_graph.faces[i], m_units);
        });
        constexpr double kNothing = 1e-4;  // as between straight lines, or on what is turned or swept
        if (std::ranges::all_of(blocks, [](const FaceBlock& block) { return block.off < kNothing; })) return;
        for (const FaceBlock& block : blocks)
            for (size_t i = 0; i < block.numbers.size(); ++i) {
                m_right[block.numbers[i]] += block.right[i];
                for (size_t j = 0; j <= i; ++j)
                    m_products.emplace_back(block.numbers[i], block.numbers[j], block.products(i, j));
            }
        setShapes(solve());
        followOppositeSides(m_graph);
    }

 private:
    void setShapes(const Eigen::VectorXd& numbers) {
        for (size_t v = 0; v < m_graph.vertices.size(); ++v)
            for (int k = 0; k < kNumbers; ++k)
                m_graph.vertices[v].shape[k] = numbers[kNumbers * v + k] * m_units[k];
        qxUtil::parallelFor(m_graph.edges.size(), 8,
                            [this](size_t i) { setFields(m_graph, m_graph.edges[i]); });
    }

    static std::array<double, 3> bendAround(const Vertex& vertex) {
        const WorldBend& bend = *vertex.around;
        const double sign = dot(vertex.normal, bend.normal) < 0 ? -1 : 1;
        return {sign * bend(vertex.x, vertex.x), sign * bend(vertex.x, vertex.y),
                sign * bend(vertex.y, vertex.y)};
    }

    /// The shape with one of its numbers alone, in units of the mean edge.
    Shape only(int k) const {
        Shape shape{};
        shape[k] = m_units[k];
        return shape;
    }

    /// Where a curve goes straight on behind the crossing, but bends otherwise there, both sides ask for the mean. If each asked for its
    /// own, the plane would twist until a slight difference of their directions makes up for all.
    Asked askedAt(const Vertex& vertex, int edge, bool isEnd) const {
        const Asked one = askedBy(vertex, m_graph.edges[edge], isEnd);
        for (const auto& [other, isOthersEnd] : vertex.ends) {
            if (other == edge && isOthersEnd == isEnd) continue;
            const Asked its = askedBy(vertex, m_graph.edges[other], isOthersEnd);
            const double sign = isEnd == isOthersEnd ? -1 : 1;  // whether both run the same way
            constexpr double kStraight = 0.999;
            if (sign * (one.along[0] * its.along[0] + one.along[1] * its.along[1]) < kStraight) continue;
            const Flat sum{one.along[0] + sign * its.along[0], one.along[1] + sign * its.along[1]};
            const double length = std::hypot(sum[0], sum[1]);
            return {{sum[0] / length, sum[1] / length},
                    {(one.aside[0] + its.aside[0]) / 2, (one.aside[1] + its.aside[1]) / 2},
                    (one.bend + its.bend) / 2,
                    (one.change + sign * its.change) / 2};
        }
        return one;
    }

    void addCurve(Block& block, int end, const Asked& asked, bool leaps) const {
        Row bend, change;
        bend.constant = -asked.bend * m_size;
        change.constant = -asked.change * m_size * m_size;
        for (int k = 0; k < kNumbers; ++k) {
            const Shape shape = only(k);
            const Form II = bendOf(shape), C = changeOf(shape, asked.along);
            bend.factors[kNumbers * end + k] = II(asked.along, asked.along) * m_size;
            change.factors[kNumbers * end + k] =
                (C(asked.along, asked.along) + 3 * II(asked.along, asked.aside)) * m_size * m_size;
        }
        constexpr double kBend = 1e3, kChange = 1e2;  // the curves come before all calm
        block.add(bend, kBend);
        if (!leaps) block.add(change, kChange);
    }

    Block blockOf(const Edge& edge) const {
        Block block{{edge.vertices[0], edge.vertices[1]}};
        FieldEnd ends[2][kNumbers];
        BowEnd bow[2];
        double widenings[2];
        for (const int end : {0, 1}) {
            const Vertex& vertex = m_graph.vertices[edge.vertices[end]];
            const double sign = end ? edge.sign : 1;
            const auto d = derivativesAt(*edge.curve, end);
            const Passage passage(vertex, d[1], d[2]);
            for (int k = 0; k < kNumbers; ++k) ends[end][k] = fieldEndOf(only(k), passage, sign);
            bow[end] = bowEndOf(edge, vertex, d, end), widenings[end] = edge.wideningAt(d[1]);
            const int number = static_cast<int>(&edge - m_graph.edges.data());
            if (!vertex.isFixed && !vertex.isParted)
                addCurve(block, end, askedAt(vertex, number, end), edge.leaps[end].has_value());
        }
        if (edge.leaps[0] || edge.leaps[1]) return block;  // its own side tells how it goes on
        if (edge.isInMirror)
            for (const int end : {0, 1}) {
                Row turn, bend;
                for (int k = 0; k < kNumbers; ++k) {
                    turn.factors[kNumbers * end + k] = ends[end][k].turn;
                    bend.factors[kNumbers * end + k] = ends[end][k].bend;
                }
                constexpr double kMirror = 1e3;
                block.add(turn, kMirror), block.add(bend, kMirror);
            }
        // The tilt's third derivative, and the second one of the curvature across. Where the former leaves a choice, as on half a ring, the
        // tilt changes evenly. What crosses the edge tells it all where that keeps its way.
        const double root = std::sqrt(0.15), length = edge.length / m_size;
        const double places[] = {0.5 - root, 0.5, 0.5 + root}, weights[] = {5. / 18, 8. / 18, 5. / 18};
        for (int g = 0; g < 3; ++g) {
            const double t = places[g], t2 = t * t, t3 = t2 * t;
            const double third[] = {-60 + 360 * t - 360 * t2, -36 + 192 * t - 180 * t2, -9 + 36 * t - 30 * t2,
                                    60 - 360 * t + 360 * t2,  -24 + 168 * t - 180 * t2, 3 - 24 * t + 30 * t2},
                         second[] = {-60 * t + 180 * t2 - 120 * t3, -36 * t + 96 * t2 - 60 * t3,
                                     1 - 9 * t + 18 * t2 - 10 * t3, 60 * t - 180 * t2 + 120 * t3,
                                     -24 * t + 84 * t2 - 60 * t3,   3 * t - 12 * t2 + 10 * t3};
            const auto add = [&](const double* derivative, double weight) {
                Row row;
                for (const int end : {0, 1}) {
                    const double* its = derivative + 3 * end;
                    row.constant += its[0] * (edge.tilts[end][0] - edge.leans[end][0]) -
                                    its[1] * edge.leans[end][1] - its[2] * edge.leans[end][2];
                    for (int k = 0; k < kNumbers; ++k)
                        row.factors[kNumbers * end + k] =
                            its[1] * ends[end][k].turn + its[2] * ends[end][k].bend;
                }
                block.add(row, weight * std::sqrt(weights[g]) / length);
            };
            constexpr double kEven = 0.01, kKept = 5;
            add(third, 1), add(second, std::lerp(kEven, kKept, edge.keepsWay));
        }
        if (edge.isLedAslant) return block;  // at right angles to it the curvature follows no polynomial
        for (const double t : {0.5 - std::sqrt(1. / 12), 0.5 + std::sqrt(1. / 12)}) {
            const double second[] = {-6 + 12 * t, -4 + 6 * t, 6 - 12 * t, -2 + 6 * t};
            Row row;
            for (const int end : {0, 1}) {
                const double value = second[2 * end], slope = second[2 * end + 1];
                row.constant -= value * bow[end].part + slope * bow[end].change;
                for (int k = 0; k < kNumbers; ++k)
                    row.factors[kNumbers * end + k] =
                        (value * edge.widths[end] + slope * widenings[end]) * ends[end][k].across +
                        slope *
                            (edge.widths[end] * ends[end][k].change - bow[end].byTilt * ends[end][k].turn);
            }
            block.add(row, std::sqrt(0.5) * m_size);
        }
        return block;
    }

    void take(const Block& block) {
        for (int i = 0; i < 2 * kNumbers; ++i) {
            const int a = block.numberOf(i);
            m_right[a] += block.right[i];
            for (int j = 0; j < 2 * kNumbers; ++j)
                if (const int b = block.numberOf(j); b <= a && block.products(i, j) != 0)
                    m_products.emplace_back(a, b, block.products(i, j));
        }
    }

    Eigen::VectorXd solve() const {
        Eigen::SparseMatrix<double> products(m_right.size(), m_right.size());
        products.setFromTriplets(m_products.begin(), m_products.end());
        constexpr int kFew = 1400;  // factoring grows faster than steps do
        if (m_right.size() < kFew)
            return Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>>(products).solve(m_right);
        return inSteps(products.selfadjointView<Eigen::Lower>());
    }

    /// Conjugate gradients. What a crossing's own curves ask is in its own block: with those inverted few steps are needed.
    Eigen::VectorXd inSteps(const Eigen::SparseMatrix<double, Eigen::RowMajor>& products) const {
        using Own = Eigen::Matrix<double, kNumbers, kNumbers>;
        const int count = static_cast<int>(m_right.size()) / kNumbers;
        std::vector<Own> inverses(count, Own::Zero());
        for (int v = 0; v < count; ++v) {
            for (int k = 0; k < kNumbers; ++k)
                for (Eigen::SparseMatrix<double, Eigen::RowMajor>::InnerIterator at(products,
                                                                                    kNumbers * v + k);
                     at; ++at)
                    if (at.col() / kNumbers == v) inverses[v](k, at.col() % kNumbers) = at.value();
            inverses[v] = inverses[v].inverse().eval();
        }
        const auto times = [&](const Eigen::VectorXd& x) {
            Eigen::VectorXd result(x.size());
            qxUtil::parallelFor(count, 200, [&](size_t begin, size_t end) {
                const auto from = static_cast<Eigen::Index>(kNumbers * begin),
                           size = static_cast<Eigen::Index>(kNumbers * (end - begin));
                result.segment(from, size).noalias() = products.middleRows(from, size) * x;
            });
            return result;
        };
        const auto eased = [&](const Eigen::VectorXd& rest) {
            Eigen::VectorXd result(rest.size());
            for (int v = 0; v < count; ++v)
                result.segment<kNumbers>(kNumbers * v) = inverses[v] * rest.segment<kNumbers>(kNumbers * v);
            return result;
        };
        Eigen::VectorXd numbers(m_right.size());
        for (int v = 0; v < count; ++v)
            for (int k = 0; k < kNumbers; ++k)
                numbers[kNumbers * v + k] = m_graph.vertices[v].shape[k] / m_units[k];
        Eigen::VectorXd rest = m_right - times(numbers), way = eased(rest);
        double size = rest.dot(way);
        const double first = m_right.dot(eased(m_right));
        constexpr int kMostSteps = 1000;
        for (int step = 0; step < kMostSteps && size > 1e-16 * first; ++step) {
            const Eigen::VectorXd moved = times(way);
            const double far = size / way.dot(moved);
            numbers += far * way, rest -= far * moved;
            const Eigen::VectorXd next = eased(rest);
            const double left = rest.dot(next);
            way = next + left / size * way, size = left;
        }
        return numbers;
    }

    Graph& m_graph;
    double m_size = 0;  ///< of the mean edge
    double m_units[kNumbers];
    std::vector<Eigen::Triplet<double>> m_products;  ///< the lower half
    Eigen::VectorXd m_right;
};

/// Crossings on a neighbour have its plane and its shape, and those on several the mean of these.
void takeNeighbours(Graph& graph) {
    std::vector<std::vector<JointGround>> all(graph.vertices.size());
    for (Edge& edge : graph.edges)
        for (const int end : {0, 1}) {
            if (!edge.neighbour || graph.vertices[edge.vertices[end]].isFixed) continue;
            edge.findTilts(graph.vertices);
            const JointGround ground = edge.groundAt(end, JointOrder::Change);
            if (ground.normal.length() > 0.5) all[edge.vertices[end]].push_back(ground);
        }
    for (size_t v = 0; v < all.size(); ++v)
        if (!all[v].empty()) graph.vertices[v].lieOn(all[v]);
}

}  // namespace

void Vertex::lieOn(std::span<const JointGround> grounds, const Vector& along) {
    const auto sideOf = [up = normal](const JointGround& its) { return dot(its.normal, up) < 0 ? -1. : 1.; };
    Vector sum;
    for (const JointGround& its : grounds) sum += sideOf(its) * its.normal;
    normal = unit(sum);
    x = along.length2() > 0 ? unit(along - dot(along, normal) * normal) : Vector(normal.orthogonalVector());
    y = cross(normal, x);
    shape = {};
    for (const JointGround& its : grounds) {
        const double share = sideOf(its) / static_cast<double>(grounds.size());
        const Vector x2 = its.height.second(x), y2 = its.height.second(y), x3 = its.height.third(x),
                     y3 = its.height.third(y);
        const Shape all{dot(x2, x), dot(x2, y), dot(y2, y), dot(x3, x), dot(x3, y), dot(y3, x), dot(y3, y)};
        for (int k = 0; k < kNumbers; ++k) shape[k] += share * all[k];
    }
    isFixed = true;
}

void Graph::findShapes() {
    if (edges.empty()) return;
    takeNeighbours(*this);
    findWaysAlong(*this);
    findBendsOnRims();
    Solve solve(*this);
    solve.run(), solve.runAcross();
}

}  // namespace curvenet
