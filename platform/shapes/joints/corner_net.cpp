#include "shapes/joints/corner_net.h"

#include <Eigen/Dense>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "nurbs/evaluate/evaluate.h"

using Eigen::Matrix3d;
using Eigen::MatrixXd;
using Eigen::Vector3d;

namespace {
/// A neighbour at one place of the joint.
struct Opposite {
    Vector3d normal;
    Matrix3d bending;                   ///< the second fundamental form, for vectors in space
    Vector3d tangent;                   ///< of the joint, of length 1
    Vector3d aside = Vector3d::Zero();  ///< where the patch must not lean to, if that is asked
    Vector3d outward;  ///< leaves the neighbour at right angles to its edge; 0 where it has none or a corner

    bool read(const JointNeighbour& neighbour, double share) {
        const zq_surface& s = *neighbour.surface;
        double uv[2];
        neighbour.at(share, uv);
        Vector3d P, Pu, Pv, Puu, Puv, Pvv;
        if (zq_eval2_2(uv[0], uv[1], &s, P.data(), Pu.data(), Pv.data(), Puu.data(), Puv.data(), Pvv.data()))
            return false;
        normal = Pu.cross(Pv);
        if (!(normal.norm() > 1e-12 * Pu.norm() * Pv.norm())) return false;
        normal.normalize();
        Eigen::Matrix<double, 3, 2> tangents;
        tangents << Pu, Pv;
        const Eigen::Matrix<double, 2, 3> toParameters =
            (tangents.transpose() * tangents).inverse() * tangents.transpose();
        Eigen::Matrix2d form;
        form << normal.dot(Puu), normal.dot(Puv), normal.dot(Puv), normal.dot(Pvv);
        bending = toParameters.transpose() * form * toParameters;

        const int u = endOf(s.u, uv[0]), v = endOf(s.v, uv[1]);
        outward.setZero();
        if (u && !v) outward = u * Pv.cross(normal).normalized();
        if (v && !u) outward = v * normal.cross(Pu).normalized();
        return true;
    }

    /// Asks the patch to leave the joint at an angle from upright.
    void leanBy(double angle, const Vector3d& inward) {
        Vector3d upright = normal.cross(tangent);
        if (upright.dot(inward) < 0) upright = -upright;
        aside = std::cos(angle) * normal.cross(upright) - std::sin(angle) * upright;
    }

 private:
    static int endOf(const zq_surface::Direction& d, double t) {
        const double near = 1e-9 * (d.end() - d.start());
        if (d.form == ZQ_FORM_PERIODIC || d.form == ZQ_FORM_CLOSED) return 0;  // it runs on across its seam
        return t > d.end() - near ? 1 : t < d.start() + near ? -1 : 0;
    }
};

/// The vertices next to an edge of a patch, and how the patch and its first two derivatives across the edge come from them.
class EdgeStrip {
 public:
    EdgeStrip(const zq_surface& patch, int edge) : m_patch(patch), m_edge(patchEdge(edge)) {
        const zq_surface::Direction& d = across();
        nurbs::basisDerivatives(d.knots.data(), d.degree, m_edge.atEnd ? d.spans - 1 : 0, fixed(), 2,
                                m_across);
    }

    const zq_surface::Direction& along() const { return m_edge.constantV ? m_patch.u : m_patch.v; }

    /// Of one span, row by row inwards.
    std::vector<int> vertices(int span) const {
        std::vector<int> result;
        for (int row = 0; row < rows(); ++row)
            for (int i = 0; i <= along().degree; ++i) {
                const auto [column, line] = placeOf(span, row, i);
                result.push_back(line * m_patch.u.cvCount() + column);
            }
        return result;
    }

    /// A row for the patch and each derivative, a column for each of the span's vertices.
    Eigen::Matrix3Xd basis(int span, double t) const {
        const int p = along().degree, q = across().degree;
        double alongTable[nurbs::kMaxDegree + 1];
        nurbs::basisValues(along().knots.data(), p, span, t, alongTable);
        Eigen::Matrix3Xd basis(3, rows() * (p + 1));
        for (int order = 0; order < 3; ++order)
            for (int v = 0; v < basis.cols(); ++v) {
                const int row = v / (p + 1), i = v % (p + 1);
                const auto [column, line] = placeOf(span, row, i);
                const double weight = m_patch.weight(column, line);
                basis(order, v) =
                    m_across[order * (q + 1) + (m_edge.atEnd ? q - row : row)] * alongTable[i] * weight;
            }
        // With weights the basis functions are quotients.
        const Vector3d w = m_patch.rational ? Vector3d(basis.rowwise().sum()) : Vector3d(1, 0, 0);
        basis.row(0) /= w[0];
        basis.row(1) = (basis.row(1) - w[1] * basis.row(0)) / w[0];
        basis.row(2) = (basis.row(2) - 2 * w[1] * basis.row(1) - w[2] * basis.row(0)) / w[0];
        return basis;
    }

    /// The patch's derivatives along the edge and across it.
    std::pair<Vector3d, Vector3d> directions(double t) const {
        Vector3d P, Pu, Pv;
        const bool isRow = m_edge.constantV;
        zq_eval2_1(isRow ? t : fixed(), isRow ? fixed() : t, &m_patch, P.data(), Pu.data(), Pv.data());
        return isRow ? std::pair(Pu, Pv) : std::pair(Pv, Pu);
    }

 private:
    const zq_surface::Direction& across() const { return m_edge.constantV ? m_patch.v : m_patch.u; }
    double fixed() const { return m_edge.atEnd ? across().end() : across().start(); }
    int rows() const { return std::min(across().degree, 2) + 1; }
    /// Column and row in the patch.
    std::pair<int, int> placeOf(int span, int row, int i) const {
        const int inwards = m_edge.atEnd ? across().cvCount() - 1 - row : row;
        return m_edge.constantV ? std::pair(span + i, inwards) : std::pair(inwards, span + i);
    }

    const zq_surface& m_patch;
    const SurfaceEdge m_edge;
    double m_across[3 * (nurbs::kMaxDegree + 1)];
};

/// The places along one span of a joint, and how the derivatives across it come from the vertices nearby.
struct JointSpan {
    int edge;
    JointOrder order;
    std::vector<int> vertices;
    std::vector<Opposite> places;
    MatrixXd first, second;  ///< a row for each place, a column for each vertex
};

/// How far some conditions are off, and how that changes with the vertices they are about.
struct Conditions {
    Conditions(int count, int vertices)
        : off(Eigen::VectorXd::Zero(count)), changes(MatrixXd::Zero(count, 3 * vertices)) {}
    auto change(int condition, int vertex) { return changes.block<1, 3>(condition, 3 * vertex).transpose(); }
    Eigen::VectorXd off;
    MatrixXd changes;
};

/// The control vertices of a patch, of which the inner ones move until the joints' conditions hold. What the conditions
/// leave free moves as evenly as possible.
class Net {
 public:
    Net(zq_surface& patch, const PatchTask& task)
        : m_patch(patch),
          m_columns(patch.u.cvCount()),
          m_rows(patch.v.cvCount()),
          m_points(m_columns * m_rows, 3),
          m_task(task) {
        for (int vertex = 0; vertex < m_points.rows(); ++vertex)
            m_points.row(vertex) = Eigen::Map<const Vector3d>(cv(vertex)) / weight(vertex);
        m_size = (m_points.colwise().maxCoeff() - m_points.colwise().minCoeff()).norm();
        for (int edge = 0; edge < 4; ++edge)
            if (task.neighbours[edge].joint.surface && task.neighbours[edge].order > JointOrder::Position)
                addJoint(edge, task.neighbours[edge]);
        addEvenness();
    }

    /// Ends as soon as the conditions hold or hardly come nearer: what they barely determine would drift away.
    bool solve() {
        MatrixXd best = m_points;
        double least = INFINITY, damping = 600;
        bool tooFar = false;
        for (int pass = 0; pass < 20; ++pass) {
            MatrixXd before = m_points;
            const auto [worst, sum] = improve(damping);
            if (!m_points.allFinite()) return false;
            if (sum > least) {
                if (tooFar) break;
                m_points = best;
                damping *= 25;
                tooFar = true;
                continue;
            }
            const bool further = worst > enough && (sum < 0.8 * least || tooFar);
            best = std::move(before), least = sum;
            if (!further) break;
            damping *= tooFar ? 1 : 0.2;
            tooFar = false;
        }
        m_points = best;
        for (int vertex = 0; vertex < m_points.rows(); ++vertex)
            if (unknown(vertex) >= 0)
                Eigen::Map<Vector3d>(cv(vertex)) = m_points.row(vertex) * weight(vertex);
        zq_boxdel(&m_patch);
        return true;
    }

    void findFolds(bool* folded) const {
        for (const JointSpan& span : m_spans) {
            const MatrixXd across = (patchEdge(span.edge).atEnd ? -1 : 1) * span.first * pointsOf(span);
            for (size_t k = 0; k < span.places.size(); ++k)
                if (across.row(k) * span.places[k].outward < -1e-6 * across.row(k).norm())
                    folded[span.edge] = true;
        }
    }

 private:
    double* cv(int vertex) { return m_patch.cv(vertex % m_columns, vertex / m_columns); }
    double weight(int vertex) { return m_patch.rational ? cv(vertex)[3] : 1; }
    /// The place of a vertex among the ones that move, or -1.
    int unknown(int vertex) const {
        const int i = vertex % m_columns, j = vertex / m_columns;
        const bool inside = i > 0 && j > 0 && i < m_columns - 1 && j < m_rows - 1;
        return inside ? (j - 1) * (m_columns - 2) + i - 1 : -1;
    }
    MatrixXd pointsOf(const JointSpan& span) const {
        MatrixXd points(span.vertices.size(), 3);
        for (size_t k = 0; k < span.vertices.size(); ++k) points.row(k) = m_points.row(span.vertices[k]);
        return points;
    }

    static constexpr double enough = 0.05;  ///< of the tolerances

    void addJoint(int edge, const PatchNeighbour& neighbour);
    void addEvenness();
    struct Off {
        double worst, sum;
    };
    Conditions conditionsOf(const JointSpan& span) const;
    Conditions planeOf(const std::vector<int>& row) const;
    Off improve(double damping);

    zq_surface& m_patch;
    const int m_columns, m_rows;
    double m_size;
    MatrixXd m_points;
    const PatchTask& m_task;
    std::vector<JointSpan> m_spans;
    std::vector<Eigen::Triplet<double>> m_evenness;
};

void Net::addJoint(int edge, const PatchNeighbour& neighbour) {
    const EdgeStrip strip(m_patch, edge);
    const zq_surface::Direction& along = strip.along();
    for (int number = 0; number < along.spans; ++number) {
        const double from = along.knots[along.degree - 1 + number], to = along.knots[along.degree + number];
        if (!(to > from)) continue;
        JointSpan span{edge, neighbour.order, strip.vertices(number), {}, {}, {}};
        const int steps = 3 * (along.degree + 1), count = static_cast<int>(span.vertices.size());
        span.first.resize(steps + 1, count);
        span.second.resize(steps + 1, count);
        for (int k = 0; k <= steps; ++k) {
            const double t = from + (to - from) * k / steps;
            const double share = (t - along.start()) / (along.end() - along.start());
            Opposite place;
            if (!place.read(neighbour.joint, share)) continue;
            const Eigen::Matrix3Xd basis = strip.basis(number, t);
            span.first.row(span.places.size()) = basis.row(1);
            span.second.row(span.places.size()) = basis.row(2);
            const auto [tangent, inward] = strip.directions(t);
            place.tangent = tangent.normalized();
            if (neighbour.leans)
                place.leanBy(std::lerp(neighbour.leans[0], neighbour.leans[1], share), inward);
            span.places.push_back(place);
        }
        span.first.conservativeResize(span.places.size(), count);
        span.second.conservativeResize(span.places.size(), count);
        m_spans.push_back(std::move(span));
    }
}

/// A vertex should move as far as the ones on both sides of it, in either direction.
void Net::addEvenness() {
    const double weight = 1 / (m_size * m_size);
    for (int vertex = 0; vertex < m_points.rows(); ++vertex) {
        if (unknown(vertex) < 0) continue;
        for (const int step : {1, m_columns}) {
            const std::pair<int, double> parts[] = {
                {unknown(vertex), 2}, {unknown(vertex - step), -1}, {unknown(vertex + step), -1}};
            for (const auto& [a, x] : parts)
                for (const auto& [b, y] : parts)
                    for (int c = 0; c < 3 && a >= b && b >= 0; ++c)
                        m_evenness.emplace_back(3 * a + c, 3 * b + c, weight * x * y);
        }
    }
}

/// What a span's vertices are asked, a row for each place: its tangent plane, its curvature and its direction, in
/// tolerances.
Conditions Net::conditionsOf(const JointSpan& span) const {
    const MatrixXd points = pointsOf(span), across = span.first * points, across2 = span.second * points;
    const int count = points.rows(), places = span.places.size();
    Conditions all(3 * places, count);
    for (int k = 0; k < places; ++k) {
        const Opposite& place = span.places[k];
        const Vector3d speed = across.row(k);
        // A derivative that leans or grows is no way out of a tangent plane that can't be met.
        const double length = speed.cross(place.tangent).norm();
        if (!(length > 1e-9 * m_size)) continue;  // the joint ends in a point
        const double perAngle = 1 / (length * m_task.tolerances.angle);
        // Where both can't be had, a tangent plane is worth more than a direction in it.
        const double perLean = 0.01 * perAngle;
        all.off[k] = perAngle * place.normal.dot(speed);
        all.off[2 * places + k] = perLean * place.aside.dot(speed);
        for (int v = 0; v < count; ++v) {
            all.change(k, v) = perAngle * span.first(k, v) * place.normal;
            all.change(2 * places + k, v) = perLean * span.first(k, v) * place.aside;
        }
        if (span.order < JointOrder::Curvature) continue;
        const Vector3d turned = place.bending * speed;
        const double bend = speed.dot(turned), flat = 0.01 / m_size * length * length;
        const double scale = 1 / (std::max(std::abs(bend), flat) * m_task.tolerances.curvature);
        all.off[places + k] = scale * (place.normal.dot(across2.row(k)) - bend);
        for (int v = 0; v < count; ++v)
            all.change(places + k, v) =
                scale * (span.second(k, v) * place.normal - 2 * span.first(k, v) * turned);
    }
    return all;
}

/// All vertices of a row should lie in the plane through its ends that comes nearest to them.
Conditions Net::planeOf(const std::vector<int>& row) const {
    MatrixXd points(row.size(), 3);
    for (size_t i = 0; i < row.size(); ++i) points.row(i) = m_points.row(row[i]) - m_points.row(row[0]);
    const Vector3d chord = points.row(row.size() - 1).normalized();
    const Matrix3d spread = points.transpose() * points;
    const Vector3d normal =
        Eigen::SelfAdjointEigenSolver<Matrix3d>(spread + 10 * spread.trace() * chord * chord.transpose())
            .eigenvectors()
            .col(0);
    const double weight = 1e3 / m_size;
    Conditions all(row.size(), row.size());
    for (size_t i = 0; i < row.size(); ++i) {
        all.off[i] = weight * normal.dot(points.row(i));
        all.change(i, i) = weight * normal;
    }
    return all;
}

/// One step towards all conditions at once. Answers how far off they were before, in tolerances. No step is taken where that is
/// close enough.
Net::Off Net::improve(double damping) {
    Off result{0, 0};
    const int unknowns = 3 * (m_columns - 2) * (m_rows - 2);
    std::vector<Eigen::Triplet<double>> entries;
    for (const auto& e : m_evenness) entries.emplace_back(e.row(), e.col(), damping * damping * e.value());
    Eigen::VectorXd right = Eigen::VectorXd::Zero(unknowns);
    const auto add = [&](const std::vector<int>& vertices, const Conditions& conditions) {
        result.sum += conditions.off.squaredNorm();
        result.worst = std::max(result.worst, conditions.off.lpNorm<Eigen::Infinity>());
        const MatrixXd products = conditions.changes.transpose() * conditions.changes;
        const Eigen::VectorXd pull = conditions.changes.transpose() * conditions.off;
        for (int a = 0; a < pull.size(); ++a) {
            const int row = unknown(vertices[a / 3]);
            if (row < 0) continue;
            right[3 * row + a % 3] -= pull[a];
            for (int b = 0; b < pull.size(); ++b) {
                const int column = unknown(vertices[b / 3]);
                if (column >= 0 && 3 * column + b % 3 <= 3 * row + a % 3)
                    entries.emplace_back(3 * row + a % 3, 3 * column + b % 3, products(a, b));
            }
        }
    };
    for (const JointSpan& span : m_spans) add(span.vertices, conditionsOf(span));
    for (int j = 1; j < m_rows - 1 && m_task.planarRows; ++j) {
        std::vector<int> row(m_columns);
        std::iota(row.begin(), row.end(), j * m_columns);
        add(row, planeOf(row));
    }
    if (result.worst <= enough) return result;
    Eigen::SparseMatrix<double> matrix(unknowns, unknowns);
    matrix.setFromTriplets(entries.begin(), entries.end());
    const Eigen::VectorXd moves = Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>>(matrix).solve(right);
    for (int vertex = 0; vertex < m_points.rows(); ++vertex)
        if (unknown(vertex) >= 0) m_points.row(vertex) += moves.segment<3>(3 * unknown(vertex));
    return result;
}
}  // namespace

bool closeJoints(zq_surface& patch, const PatchTask& task, bool* folded) {
    Net net(patch, task);
    if (!net.solve()) return false;
    net.findFolds(folded);
    return true;
}
