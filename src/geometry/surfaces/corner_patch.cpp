#include "geometry/surfaces/corner_patch.h"

#include <Eigen/Dense>
#include <Eigen/SparseCholesky>
#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/hermite.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"

using Eigen::Matrix3d;
using Eigen::MatrixXd;
using Eigen::Vector3d;

namespace {
SurfaceEdge edgeOf(int number) {
    return {number % 2 == 0, number == 1 || number == 2};
}

/// A joint as a curve on the neighbour.
struct JointCurve {
    JointNeighbour joint;

    Vector3d at(double share) const {
        double uv[2];
        Vector3d P = Vector3d::Constant(NAN);
        joint.at(share, uv);
        zq_eval2_0(uv[0], uv[1], joint.surface, P.data());
        return P;
    }
    Vector3d speed(double share) const {
        constexpr double step = 1e-5;
        const double from = std::max(share - step, 0.0), to = std::min(share + step, 1.0);
        return (at(to) - at(from)) / (to - from);
    }
    /// Downhill from a guess.
    double nearest(const Vector3d& point, double share) const {
        for (int pass = 0; pass < 10; ++pass) {
            const Vector3d way = speed(share);
            const double next =
                std::clamp(share + (point - at(share)).dot(way) / way.squaredNorm(), 0.0, 1.0);
            if (!std::isfinite(next)) break;
            const bool found = std::abs(next - share) < 1e-10;
            share = next;
            if (found) break;
        }
        return share;
    }
};

/// The same joint for an edge whose parameters run differently: each place of the edge meets the nearest one.
JointNeighbour nearest(const JointNeighbour& joint, const zq_surface& patch, int number) {
    if (!joint.surface) return joint;
    const std::shared_ptr<const zq_spline> edge(zq_bs_srf_e(&patch, number), ZqDelete());
    return {joint.surface, [curve = JointCurve{joint}, edge](double share, double* uv) {
                Vector3d own = Vector3d::Zero();
                zq_eval_bs_0(edge->start() + share * (edge->end() - edge->start()), edge.get(), own.data());
                const bool corner = share <= 0 || share >= 1;
                curve.joint.at(corner ? share : curve.nearest(own, share), uv);
            }};
}

/// The same joint with its length as the parameter, which few control points suffice for.
JointNeighbour byLength(const JointNeighbour& joint) {
    constexpr int steps = 256;
    const JointCurve curve{joint};
    std::vector<nurbs::HermiteNode> nodes(steps + 1);
    double length = 0, last = curve.speed(0).norm();
    for (int k = 0; k <= steps; ++k) {
        const double share = double(k) / steps, speed = curve.speed(share).norm();
        if (k > 0) length += (last + 4 * curve.speed(share - 0.5 / steps).norm() + speed) / (6 * steps);
        if (!(speed > 0)) return joint;
        nodes[k].t = length, nodes[k].place[0] = share, nodes[k].before[0] = nodes[k].after[0] = 1 / speed;
        last = speed;
    }
    const std::shared_ptr<const zq_spline> shares(nurbs::hermiteSpline(nodes, 1), ZqDelete());
    if (!shares) return joint;
    return {joint.surface, [joint, shares](double share, double* uv) {
                double at = share;
                if (share > 0 && share < 1) zq_eval_bs_0(share * shares->end(), shares.get(), &at);
                joint.at(at, uv);
            }};
}

/// A neighbour at one place of the joint.
struct Opposite {
    Vector3d normal;
    Matrix3d bending;  ///< the second fundamental form, for vectors in space
    Vector3d tangent;  ///< of the joint, of length 1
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
    static int endOf(const zq_surface::Direction& d, double t) {
        const double near = 1e-9 * (d.end() - d.start());
        return d.form == ZQ_FORM_PERIODIC ? 0 : t > d.end() - near ? 1 : t < d.start() + near ? -1 : 0;
    }
};

/// The places along one span of a joint, and how the derivatives across it come from the vertices nearby.
struct JointSpan {
    int edge;
    bool curvature;
    std::vector<int> vertices;
    std::vector<Opposite> places;
    MatrixXd first, second;  ///< a row for each place, a column for each vertex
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
          m_tolerances(task.tolerances) {
        for (int vertex = 0; vertex < m_points.rows(); ++vertex)
            m_points.row(vertex) = Eigen::Map<const Vector3d>(cv(vertex)) / weight(vertex);
        m_size = (m_points.colwise().maxCoeff() - m_points.colwise().minCoeff()).norm();
        for (int edge = 0; edge < 4; ++edge)
            if (task.neighbours[edge].joint.surface) addJoint(edge, task.neighbours[edge]);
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
            const bool further = worst > 0.05 && (sum < 0.8 * least || tooFar);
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
            const MatrixXd across = (edgeOf(span.edge).atEnd ? -1 : 1) * span.first * pointsOf(span);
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

    void addJoint(int edge, const PatchNeighbour& neighbour);
    void addEvenness();
    struct Off {
        double worst, sum;
    };
    Off improve(double damping);

    zq_surface& m_patch;
    const int m_columns, m_rows;
    double m_size;
    MatrixXd m_points;
    const JointDeviation m_tolerances;
    std::vector<JointSpan> m_spans;
    std::vector<Eigen::Triplet<double>> m_evenness;
};

void Net::addJoint(int edge, const PatchNeighbour& neighbour) {
    const auto [constantV, atEnd] = edgeOf(edge);
    const auto& along = constantV ? m_patch.u : m_patch.v;
    const auto& across = constantV ? m_patch.v : m_patch.u;
    const int p = along.degree, q = across.degree, rows = std::min(q, 2) + 1, count = rows * (p + 1);
    double acrossTable[3 * (nurbs::kMaxDegree + 1)], alongTable[nurbs::kMaxDegree + 1];
    nurbs::basisDerivatives(across.knots.data(), q, atEnd ? across.spans - 1 : 0,
                            atEnd ? across.end() : across.start(), 2, acrossTable);
    for (int number = 0; number < along.spans; ++number) {
        const double from = along.knots[p - 1 + number], to = along.knots[p + number];
        if (!(to > from)) continue;
        JointSpan span{edge, neighbour.order == JointOrder::Curvature, {}, {}, {}, {}};
        for (int row = 0; row < rows; ++row)
            for (int i = 0; i <= p; ++i) {
                const int r = atEnd ? across.cvCount() - 1 - row : row, c = number + i;
                span.vertices.push_back(constantV ? r * m_columns + c : c * m_columns + r);
            }
        const int steps = 3 * (p + 1);
        span.first.resize(steps + 1, count);
        span.second.resize(steps + 1, count);
        for (int k = 0; k <= steps; ++k) {
            const double t = from + (to - from) * k / steps;
            Opposite place;
            if (!place.read(neighbour.joint, (t - along.start()) / (along.end() - along.start()))) continue;
            nurbs::basisValues(along.knots.data(), p, number, t, alongTable);
            // With weights the basis functions are quotients.
            Eigen::Matrix3Xd basis(3, count);
            for (int order = 0; order < 3; ++order)
                for (int v = 0; v < count; ++v) {
                    const int row = atEnd ? q - v / (p + 1) : v / (p + 1);
                    basis(order, v) = acrossTable[order * (q + 1) + row] * alongTable[v % (p + 1)] *
                                      weight(span.vertices[v]);
                }
            const Vector3d w = m_patch.rational ? Vector3d(basis.rowwise().sum()) : Vector3d(1, 0, 0);
            basis.row(0) /= w[0];
            basis.row(1) = (basis.row(1) - w[1] * basis.row(0)) / w[0];
            basis.row(2) = (basis.row(2) - 2 * w[1] * basis.row(1) - w[2] * basis.row(0)) / w[0];
            span.first.row(span.places.size()) = basis.row(1);
            span.second.row(span.places.size()) = basis.row(2);
            const double fixed = atEnd ? across.end() : across.start();
            Vector3d P, Pu, Pv;
            zq_eval2_1(constantV ? t : fixed, constantV ? fixed : t, &m_patch, P.data(), Pu.data(),
                       Pv.data());
            place.tangent = (constantV ? Pu : Pv).normalized();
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

/// One step towards the conditions of all joints at once. Answers how far off they were before, in tolerances.
Net::Off Net::improve(double damping) {
    Off result{0, 0};
    const int unknowns = 3 * (m_columns - 2) * (m_rows - 2);
    std::vector<Eigen::Triplet<double>> entries;
    for (const auto& e : m_evenness) entries.emplace_back(e.row(), e.col(), damping * damping * e.value());
    Eigen::VectorXd right = Eigen::VectorXd::Zero(unknowns);
    for (const JointSpan& span : m_spans) {
        const MatrixXd points = pointsOf(span), across = span.first * points, across2 = span.second * points;
        const int count = points.rows(), places = span.places.size();
        MatrixXd equations = MatrixXd::Zero(span.curvature ? 2 * places : places, 3 * count);
        Eigen::VectorXd off = Eigen::VectorXd::Zero(equations.rows());
        for (int k = 0; k < places; ++k) {
            const Opposite& place = span.places[k];
            const Vector3d speed = across.row(k);
            // A derivative that leans or grows is no way out of a tangent plane that can't be met.
            const double length = speed.cross(place.tangent).norm();
            if (!(length > 0)) continue;
            const double perAngle = 1 / (length * m_tolerances.angle);
            off[k] = perAngle * place.normal.dot(speed);
            for (int v = 0; v < count; ++v)
                equations.block<1, 3>(k, 3 * v) = perAngle * span.first(k, v) * place.normal;
            if (!span.curvature) continue;
            const Vector3d turned = place.bending * speed;
            const double bend = speed.dot(turned), flat = 0.01 / m_size * length * length;
            const double scale = 1 / (std::max(std::abs(bend), flat) * m_tolerances.curvature);
            off[places + k] = scale * (place.normal.dot(across2.row(k)) - bend);
            for (int v = 0; v < count; ++v)
                equations.block<1, 3>(places + k, 3 * v) =
                    scale * (span.second(k, v) * place.normal - 2 * span.first(k, v) * turned);
        }
        result.sum += off.squaredNorm();
        result.worst = std::max(result.worst, off.lpNorm<Eigen::Infinity>());
        const MatrixXd products = equations.transpose() * equations;
        const Eigen::VectorXd pull = equations.transpose() * off;
        for (int a = 0; a < 3 * count; ++a) {
            const int row = unknown(span.vertices[a / 3]);
            if (row < 0) continue;
            right[3 * row + a % 3] -= pull[a];
            for (int b = 0; b < 3 * count; ++b) {
                const int column = unknown(span.vertices[b / 3]);
                if (column >= 0 && 3 * column + b % 3 <= 3 * row + a % 3)
                    entries.emplace_back(3 * row + a % 3, 3 * column + b % 3, products(a, b));
            }
        }
    }
    Eigen::SparseMatrix<double> matrix(unknowns, unknowns);
    matrix.setFromTriplets(entries.begin(), entries.end());
    const Eigen::VectorXd moves = Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>>(matrix).solve(right);
    for (int vertex = 0; vertex < m_points.rows(); ++vertex)
        if (unknown(vertex) >= 0) m_points.row(vertex) += moves.segment<3>(3 * unknown(vertex));
    return result;
}

/// The inner vertices follow the edges, as a surface between four curves would.
void follow(zq_surface& patch, zq_surface& before) {
    for (const bool v : {false, true}) nurbs::makeCompatible(patch, before, v);
    const int columns = patch.u.cvCount(), rows = patch.v.cvCount();
    const auto moved = [&](int i, int j) -> Vector3d {
        const Eigen::Map<const Vector3d> now(patch.cv(i, j)), then(before.cv(i, j));
        return (now - then) / (patch.rational ? patch.cv(i, j)[3] : 1);
    };
    const auto share = [](const zq_surface::Direction& d, int i) {
        double sum = 0;
        for (int k = 0; k < d.degree; ++k) sum += d.knots[i + k];
        return (sum / d.degree - d.start()) / (d.end() - d.start());
    };
    const int right = columns - 1, top = rows - 1;
    for (int j = 1; j < top; ++j)
        for (int i = 1; i < right; ++i) {
            const double s = share(patch.u, i), t = share(patch.v, j);
            const Vector3d shift = (1 - s) * moved(0, j) + s * moved(right, j) + (1 - t) * moved(i, 0) +
                                   t * moved(i, top) - (1 - s) * (1 - t) * moved(0, 0) -
                                   s * (1 - t) * moved(right, 0) - (1 - s) * t * moved(0, top) -
                                   s * t * moved(right, top);
            // Knots that came in after an edge had moved mixed its row with the next one.
            Eigen::Map<Vector3d>(patch.cv(i, j)) = Eigen::Map<const Vector3d>(before.cv(i, j)) +
                                                   shift * (patch.rational ? patch.cv(i, j)[3] : 1);
        }
}

void fitEdges(zq_surface& patch, const PatchTask& task) {
    const ZqOwned<zq_surface> before(zq_srf_copy(&patch));
    bool moved = false;
    for (int edge = 0; edge < 4; ++edge) {
        const JointNeighbour& joint = task.neighbours[edge].joint;
        if (!joint.surface) continue;
        // An edge that swings about its neighbour's leaves the tangent planes.
        const ZqOwned<zq_spline> own(zq_bs_srf_e(&patch, edge));
        JointDeviation tolerances = task.tolerances;
        tolerances.gap = std::min(tolerances.gap, 0.01 * tolerances.angle * zq_len_bs(own.get(), 0));
        if (measureJoint(patch, edgeOf(edge), nearest(joint, patch, edge)).gap <= tolerances.gap) continue;
        alignEdge(patch, edgeOf(edge), byLength(joint), JointOrder::Position, tolerances, task.mostSpans);
        moved = true;
    }
    if (moved) follow(patch, *before);
}

/// Each joint needs rows of its own.
bool makeRoom(zq_surface& patch, const PatchTask& task) {
    int degree[2];
    for (const bool v : {false, true}) {
        const auto rows = [&](int edge) {
            const PatchNeighbour& n = task.neighbours[edge];
            return n.joint.surface ? static_cast<int>(n.order) + 1 : 1;
        };
        const auto& d = nurbs::directionOf(patch, v);
        const int needed = std::max(3, v ? rows(0) + rows(2) : rows(1) + rows(3));
        degree[v] = d.degree + std::max(0, needed - d.cvCount());
    }
    return zq_srf_mek(&patch, 0, 0) == 0 && zq_srf_up_mu_mv(&patch, degree[0], degree[1]) == 0;
}

double larger(const JointDeviation& d, const JointDeviation& tolerances, JointOrder order) {
    double worst = d.gap / tolerances.gap;
    if (order >= JointOrder::Tangent) worst = std::max(worst, d.angle / tolerances.angle);
    if (order >= JointOrder::Curvature) worst = std::max(worst, d.curvature / tolerances.curvature);
    return worst;
}

/// By how many tolerances the joints along u (v) are off.
double worstAlong(bool v, const CornerPatch& patch, const PatchTask& task) {
    double worst = 0;
    for (const int edge : {v ? 1 : 0, v ? 3 : 2})
        if (task.neighbours[edge].joint.surface)
            worst = std::max(worst, larger(patch.joints[edge], task.tolerances, task.neighbours[edge].order));
    return worst;
}

void halveSpans(zq_surface& patch, bool v) {
    const auto& d = nurbs::directionOf(patch, v);
    std::vector<double> middles;
    for (int i = 0; i < d.spans; ++i)
        if (d.knots[d.degree + i] > d.knots[d.degree - 1 + i])
            middles.push_back((d.knots[d.degree + i] + d.knots[d.degree - 1 + i]) / 2);
    for (const double t : middles) zq_srf_add_kn(t, 1, v, &patch, 1e-9);
}
}  // namespace

CornerPatch MS_fit_corner_patch(const zq_surface* start, const PatchTask& task) {
    CornerPatch best;
    if (!nurbs::isSound(start) || start->rational < 0 || start->dim != 3) return best;
    for (const PatchNeighbour& n : task.neighbours)
        if (n.joint.surface && (!nurbs::isSound(n.joint.surface) || n.joint.surface->dim != 3 || !n.joint.at))
            return best;
    ZqOwned<zq_surface> patch(zq_srf_copy(start));
    if (!makeRoom(*patch, task)) return best;
    fitEdges(*patch, task);
    PatchTask near = task;
    for (int edge = 0; edge < 4; ++edge)
        near.neighbours[edge].joint = nearest(task.neighbours[edge].joint, *patch, edge);
    for (;;) {
        CornerPatch next;
        next.surface.reset(zq_srf_copy(patch.get()));
        Net net(*next.surface, near);
        if (!net.solve()) return best;
        net.findFolds(next.folded);
        for (int edge = 0; edge < 4; ++edge)
            if (const JointNeighbour& joint = near.neighbours[edge].joint; joint.surface)
                next.joints[edge] = measureJoint(*next.surface, edgeOf(edge), joint);
        const double off[] = {worstAlong(false, next, task), worstAlong(true, next, task)};
        const double worst = std::max(off[0], off[1]);
        next.closed = worst <= 1 && std::none_of(next.folded, next.folded + 4, [](bool f) { return f; });
        // More control vertices have to be worth it.
        if (best.surface && worst > 1 &&
            worst > 0.5 * std::max(worstAlong(false, best, task), worstAlong(true, best, task)))
            return best;
        best = std::move(next);
        for (const bool v : {false, true})
            if (off[v] > 1) halveSpans(*patch, v);
        if (worst <= 1 || std::max(patch->u.spans, patch->v.spans) > task.mostSpans) return best;
    }
}
