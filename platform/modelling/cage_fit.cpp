/*
 * Fits a cage of squares to given faces so that its limit surface stays within a tolerance of
 * them. fitCage tries finer and finer cages, builds a Fit for each, and keeps the nearest one that
 * doesn't fold. A Fit places samples on the squares, each a weighted sum of vertices, and repeats
 * two steps: lay finds the nearest place on a face or outline for each sample, and solve moves all
 * vertices at once, by least squares, towards these places. Then measure judges the surface at
 * other places. Weights and pairs of vertices are found once, in the constructor; after that only
 * vertices, targets and the strength of the pulls change.
 */
#include "modelling/cage_fit.h"

#include <Eigen/Sparse>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <utility>

#include "base/os/tasks.h"
#include "modelling/limit_surface.h"
#include "modelling/limit_weights.h"

namespace qxDGA {

using qxDGD::SubdivControlCage;
using qxGeom::FlatPoint;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// Keeps references to ground, borders and faces, and its samples point to outlines, so all of
// these must outlive it. deviation, inside and folds say something only after run() has returned
// true.
class Fit {
 public:
    Fit(const CageGround& ground, const CageBorders& borders, const FlatFaces& faces, CageSquares squares)
        : m_ground(ground), m_borders(borders), m_faces(faces), m_squares(std::move(squares)) {
        SubdivControlCage& cage = m_squares.cage;
        // Where the constructor leaves early, m_isReady stays false and run() fails at once. Past
        // this line a side without a twin means that there is at least one outline, which
        // takeSide() counts on.
        if (borders.empty() && !isClosed(cage)) return;  // a window that no panel knows of
        constexpr int kAcross = 3;
        std::vector<LimitPlace> places;
        // Place and sample are added together or not at all, so that both lists keep the same
        // numbers. A place inside a square that meets no face gives no sample.
        const auto add = [&](int32_t f, double u, double v, bool isOnBorder) {
            const LimitPlace place{f, u, v};
            const FlatPoint flat = m_squares.flatAt(place);
            Sample sample;
            if (isOnBorder)
                sample.takeSide(m_borders, flat);
            else if ((sample.place = faces.at(flat)).face >= 0)
                sample.to = sample.place.point;
            else
                return;
            places.push_back(place);
            m_samples.push_back(sample);
        };
        cage.eachFace([&](int32_t f) {
            // Nine places in each square, at 1/6, 1/2 and 5/6 both ways.
            for (int i = 0; i < kAcross; ++i)
                for (int j = 0; j < kAcross; ++j) add(f, (i + 0.5) / kAcross, (j + 0.5) / kAcross, false);
            int side = 0;
            cage.eachSide(f, [&](int32_t e) {
                const int number = side++;
                // A side without a twin lies on the border. It gets three more samples, which are
                // held to an outline instead of a face.
                for (int i = 0; cage.twin(e) == qxGeom::kNone && i < kAcross; ++i) {
                    const auto [u, v] = onSide(number, (i + 0.5) / kAcross);
                    add(f, u, v, true);
                }
            });
        });
        // These weights are used for all rounds, while the vertices move.
        m_vertices = limitWeights(cage, places);
        if (m_vertices.empty()) return;
        std::vector<Eigen::Triplet<double>> entries;
        for (size_t i = 0; i < m_vertices.size(); ++i)
            for (const VertexWeight& each : m_vertices[i])
                entries.emplace_back(int(i), each.vertex, each.weight);
        // One row for each sample, one column for each vertex: times the vertices, this gives all
        // samples at once.
        m_weights.resize(Eigen::Index(m_vertices.size()), cage.vertexCount());
        m_weights.setFromTriplets(entries.begin(), entries.end());
        findPairs();
        findCalm();
        m_isReady = true;
    }

    // True says only that the equations could be solved. How good the cage is stands in deviation
    // and folds.
    bool run(double tolerance) {
        if (!m_isReady || !follow(kRounds, kStill * tolerance)) return false;
        measure();
        return true;
    }
    /// Vertices may slide on the faces. Here they start once more from amid their neighbours, so that it doesn't matter how the faces were
    /// meshed, and symmetric ones get symmetric cages. Where that leads farther off, all stays.
    ///
    /// A round body may turn about its axis, and each ring of a narrow neck by itself. So at first vertices are drawn to the lines between
    /// the panels, which are as symmetric as these, and from then on a little to where panels meet.
    void startCalm(const FaceCageTask& task) {
        constexpr int kDrawn = 12, kMost = 20;
        constexpr double kStiller = 0.01 * kStill, kCalmer = 1e4, kMostFarther = 2, kMuch = 0.1,
                         kLittle = 1e-3;
        // Kept to go back to. folds has to be false on entry, as it is set so again where the old
        // cage returns.
        const SubdivControlCage before = m_squares.cage;
        const double offBefore = deviation;
        // Vertex 0 of a star is held at its place during the calm rounds only.
        if (task.star) m_squares.held.emplace_back(0, before.vertex(0));
        // With no pull left along the faces, the calm part decides where vertices slide to, and it
        // rises from 1e-6 to 1e-2 for that. What is changed here is set back below, before run().
        m_aside2 = 0, m_calm *= kCalmer;
        m_toNodes = m_toLines = kMuch;
        // The result doesn't matter here: the next rounds go on from wherever the vertices are.
        follow(kDrawn, kStiller * kStiller * task.tolerance);
        m_toNodes = kLittle, m_toLines = 0;
        const bool isDone = follow(kMost, kStiller * task.tolerance, kMostFarther);
        m_toNodes = 0, m_aside2 = kAside2, m_calm /= kCalmer;
        if (task.star) m_squares.held.pop_back();
        // Once more with the usual weights, which also measures. A cage that was within the
        // tolerance may get worse up to it; one that was farther off mustn't get worse at all.
        if (isDone && run(task.tolerance) && !folds && deviation <= std::max(task.tolerance, offBefore))
            return;
        m_squares.cage = before, deviation = offBefore, folds = false;
    }
    /// Across creases and borders a limit surface doesn't bend. Where faces do, each time that the rows there are halved brings them four
    /// times as near. 0 where that doesn't help.
    int timesToHalve(double tolerance) const {
        if (!m_squares.canBeHalved || !(deviation > tolerance)) return 0;
        // Four times as near with each halving makes this a logarithm to base 4. Ten times too far
        // gives log2(10) / 2 = 1.66, so 2.
        const double times = std::ceil(std::log2(deviation / tolerance) / 2);
        return times <= CageSquares::kMostHalved ? int(times) : 0;
    }
    const SubdivControlCage& cage() const { return m_squares.cage; }
    const std::vector<int32_t>& cells() const { return m_squares.counts; }
    double deviation = 0;
    double inside = 0;  ///< the same of squares that lie beside no crease or border
    bool folds = false;

 private:
    using Sparse = Eigen::SparseMatrix<double>;
    static constexpr int kRounds = 6;
    static constexpr double kStill = 0.01;  // of the tolerance
    static constexpr double kAside2 = 1e-4;

    /// Places look for what is nearest to them, the cage follows, and again, until no vertex moves farther than that. False once one
    /// has moved so many times as far as any did in the first round: they won't come to rest. Those that have nearly done so, and move
    /// farther again, would turn round the body ring by ring.
    bool follow(int rounds, double still, double mostFarther = HUGE_VAL) {
        // The result is true as well where the rounds run out before the vertices are still.
        constexpr double kNearlyStill = 1000;
        m_way = HUGE_VAL;
        double firstWay = 0, least = HUGE_VAL;
        for (int round = 0; round < rounds && m_way > still; ++round) {
            // In the very first round samples have what the constructor gave them: targets by way
            // of the flat layout, and no direction to slide in.
            if (m_hasRun) lay();
            const SubdivControlCage before = m_squares.cage;
            if (!solve()) return false;
            m_hasRun = true, m_way = 0;
            m_squares.cage.eachVertex([&](int32_t v) {
                m_way = std::max(m_way, distance(before.vertex(v), m_squares.cage.vertex(v)));
            });
            if (round == 0) firstWay = m_way;
            // By default mostFarther is infinite, and this doesn't end anything.
            if (m_way > mostFarther * firstWay) return false;
            // Compared before least takes in this round. With still at 0.001, once a round has
            // moved less than 1, the first one that moves farther than the least so far ends it.
            if (m_way > least && least < kNearlyStill * still) break;
            least = std::min(least, m_way);
        }
        return true;
    }
    // Without an outline it belongs to a face and uses place; with one it uses side. The solver
    // takes along as a unit vector, or as zero while the sample counts in all directions.
    struct Sample {
        const FaceOutline* outline = nullptr;  ///< it is on this one
        OutlinePolygon::OnSide side = {};
        GroundPlace place = {};
        Point to = {};
        /// What it may do: slide off at right angles to the normal, or along the outline. At first it may not.
        Vector along = {};

        void takeSide(const CageBorders& borders, const FlatPoint& flat) {
            // The first border is taken however far it is, then nearer ones replace it.
            for (const OutlinePolygon& border : borders)
                if (const auto its = border.onSide(flat); !outline || its.away < side.away)
                    outline = &border.outline(), side = its;
            to = outline->pointAt(side.at);
        }
    };

    static bool isClosed(const SubdivControlCage& cage) {
        for (int32_t e = 0; e < cage.edgeEnd(); ++e)
            if (cage.hasEdge(e) && cage.twin(e) == qxGeom::kNone) return false;
        return true;
    }
    // Goes once round the unit square, in the order in which eachSide gives the sides, so faces
    // must have four. Side 2 with a share of 1/6 is (5/6, 1).
    static std::pair<double, double> onSide(int side, double share) {
        const std::pair<double, double> places[] = {{share, 0}, {1, share}, {1 - share, 1}, {0, 1 - share}};
        return places[side];
    }

    // Numbers the pairs of vertices that meet in some sample, with the larger vertex first, as the
    // matrix is symmetric. A sample of vertices 4 and 9 gives (4, 4), (9, 4) and (9, 9). solve()
    // reads m_pairsOfSamples with one running iterator, so its loops must go in the same order and
    // pass over the same pairs as these.
    void findPairs() {
        std::map<std::pair<int32_t, int32_t>, int32_t> numbers;
        for (const auto& vertices : m_vertices)
            for (const VertexWeight& one : vertices)
                for (const VertexWeight& other : vertices) {
                    if (other.vertex > one.vertex) continue;
                    const auto [its, isNew] =
                        numbers.emplace(std::pair(one.vertex, other.vertex), int32_t(m_pairs.size()));
                    if (isNew) m_pairs.push_back(its->first);
                    m_pairsOfSamples.push_back(its->second);
                }
    }

    /// Each vertex lies amid its neighbours, as far as nothing else is said.
    void findCalm() {
        const SubdivControlCage& cage = m_squares.cage;
        std::vector<Eigen::Triplet<double>> entries;
        cage.eachVertex([&](int32_t v) {
            // A vertex on a border or crease looks only at its neighbours along that line, or
            // those inside would pull the line inwards.
            std::vector<VertexWeight> inside, onBorder;
            cage.eachFrom(v, [&](int32_t e) {
                const bool isOnLine = cage.twin(e) == qxGeom::kNone || cage.edge(e) > 0;
                (isOnLine ? onBorder : inside).push_back({cage.to(e), 1 / m_squares.stepAlong(e)});
                // A border edge that leads to v has no half-edge leading back, so eachFrom()
                // doesn't give it. It is found as the one before an edge that leaves.
                const int32_t before = cage.previous(e);
                if (cage.twin(before) == qxGeom::kNone)
                    onBorder.push_back({cage.from(before), 1 / m_squares.stepAlong(before)});
            });
            const std::vector<VertexWeight>& beside = onBorder.empty() ? inside : onBorder;
            // Near neighbours count for more. With steps of 1 and 3 the weights are 1 and 1/3, so
            // the shares are 3/4 and 1/4, and a vertex on a straight line between them is at rest
            // without being in the middle.
            double sum = 0;
            for (const VertexWeight& other : beside) sum += other.weight;
            entries.emplace_back(v, v, 1);
            for (const VertexWeight& other : beside)
                entries.emplace_back(v, other.vertex, -other.weight / sum);
        });
        Sparse rows(cage.vertexCount(), cage.vertexCount());
        rows.setFromTriplets(entries.begin(), entries.end());
        constexpr double kCalm = 1e-6;
        // The squares of all rows added up, as they enter the equations. So small a factor hardly
        // moves vertices that samples hold, but says where those go that no sample reaches.
        m_calm = kCalm * Sparse(rows.transpose() * rows);
    }

    void lay() {
        // Takes the surface at all samples from the cage as it is now. Each task writes to its own
        // sample only, so they can run side by side.
        Eigen::MatrixX3d vertices(m_weights.cols(), 3);
        m_squares.cage.eachVertex([&](int32_t v) {
            for (int c = 0; c < 3; ++c) vertices(v, c) = m_squares.cage.vertex(v)[c];
        });
        const Eigen::MatrixX3d points = m_weights * vertices;
        qxUtil::parallelFor(m_samples.size(), 32, [&](size_t i) {
            const auto row = Eigen::Index(i);
            const Point from(points(row, 0), points(row, 1), points(row, 2));
            Sample& sample = m_samples[i];
            if (const FaceOutline* outline = sample.outline) {
                // Its parameter is its length, so the way along the tangent leads to the nearest place.
                constexpr int kSteps = 4;
                double& at = sample.side.at;
                // The tangent comes from two places close by. The one behind is asked for a whole
                // length further on, so that it doesn't fall below 0; this counts on pointAt()
                // going round the outline.
                const double step = 1e-6 * outline->length();
                for (int k = 0; k <= kSteps; ++k) {
                    sample.to = outline->pointAt(at);
                    sample.along =
                        Normal(outline->pointAt(at + step) - outline->pointAt(at + outline->length() - step));
                    // A point that lies 0.3 ahead along the tangent moves at by 0.3. The clamp
                    // keeps the sample on its own side of the outline, so it can't slip round a
                    // corner. The last pass only brings to and along up to date.
                    if (k < kSteps)
                        at = std::clamp(at + dot(from - sample.to, sample.along), sample.side.from,
                                        sample.side.to);
                }
                return;
            }
            Normal normal;
            // Where no place is found, the sample keeps its last target and direction.
            if (!m_ground.lay(from, sample.place, normal)) return;
            sample.to = sample.place.point;
            sample.along = normal;
        });
    }

    /// Which directions count for a sample.
    Eigen::Matrix3d countsOf(const Sample& sample) const {
        // Samples that have no direction yet are drawn straight to their target.
        const Eigen::Matrix3d all = Eigen::Matrix3d::Identity();
        if (sample.along.length2() == 0) return all;
        const Eigen::Vector3d along(sample.along.data());
        // On an outline the way across counts fully and the way along it hardly. On a face it is
        // the other way round: with a normal of (0, 0, 1) and m_aside2 of 1e-4 the diagonal is
        // 1e-4, 1e-4, 1. At m_aside2 = 0 sliding costs nothing.
        const Eigen::Matrix3d itsOwn = (1 - m_aside2) * along * along.transpose();
        if (sample.outline) return all - itsOwn;
        return m_aside2 * all + itsOwn;
    }

    /// A cage's vertices are three unknowns each, as the normals tie the coordinates together.
    bool solve() {
        constexpr double kHeld = 1e6;
        const auto count = m_weights.cols();
        Eigen::VectorXd right = Eigen::VectorXd::Zero(3 * count);
        std::vector<Eigen::Matrix3d> sums(m_pairs.size(), Eigen::Matrix3d::Zero());
        // Runs through the pairs in step with the loops below, which have to match those of
        // findPairs().
        auto pair = m_pairsOfSamples.begin();
        for (size_t i = 0; i < m_samples.size(); ++i) {
            const Eigen::Matrix3d counts = countsOf(m_samples[i]);
            const Eigen::Vector3d asked = counts * Eigen::Vector3d(m_samples[i].to.data());
            for (const VertexWeight& one : m_vertices[i]) {
                right.segment<3>(3 * one.vertex) += one.weight * asked;
                for (const VertexWeight& other : m_vertices[i])
                    if (other.vertex <= one.vertex) sums[*pair++] += one.weight * other.weight * counts;
            }
        }
        std::vector<Eigen::Triplet<double>> entries;
        // The solver reads the lower triangle only. Pairs have the larger vertex first, so blocks
        // off the diagonal go in whole, and those on it with six of their nine numbers.
        const auto add = [&](int32_t vertex, int32_t other, const Eigen::Matrix3d& block) {
            for (int row = 0; row < 3; ++row)
                for (int column = 0; column < (vertex == other ? row + 1 : 3); ++column)
                    entries.emplace_back(3 * vertex + row, 3 * other + column, block(row, column));
        };
        for (size_t k = 0; k < sums.size(); ++k) add(m_pairs[k].first, m_pairs[k].second, sums[k]);
        // The calm part treats x, y and z alike and apart from each other, so each of its numbers
        // stands three times on a block's diagonal. It has no right side, as it asks for a
        // difference of zero.
        for (int k = 0; k < m_calm.outerSize(); ++k)
            for (Sparse::InnerIterator each(m_calm, k); each; ++each)
                for (int c = 0; c < 3 && each.row() >= each.col(); ++c)
                    entries.emplace_back(int(3 * each.row() + c), int(3 * each.col() + c), each.value());
        // Each pull adds its weight to the diagonal and the weighted place to the right side. With
        // a weight of 0 it changes no value.
        const auto draw = [&](const auto& vertices, double weight) {
            for (const auto& [v, place] : vertices)
                for (int c = 0; c < 3; ++c) {
                    entries.emplace_back(3 * v + c, 3 * v + c, weight);
                    right[3 * v + c] += weight * place[c];
                }
        };
        draw(m_squares.held, kHeld), draw(m_squares.atNodes, m_toNodes), draw(m_squares.onLines, m_toLines);
        Sparse matrix(3 * count, 3 * count);
        matrix.setFromTriplets(entries.begin(), entries.end());
        // From round to round only the numbers change.
        const std::vector<int> pattern(matrix.innerIndexPtr(), matrix.innerIndexPtr() + matrix.nonZeros());
        if (pattern != m_pattern) m_solver.analyzePattern(matrix), m_pattern = pattern;
        m_solver.factorize(matrix);
        // Vertices are written only after both checks, so on false the cage is as it was before
        // this call.
        if (m_solver.info() != Eigen::Success) return false;
        const Eigen::VectorXd places = m_solver.solve(right);
        if (!places.allFinite()) return false;
        for (int32_t v = 0; v < count; ++v)
            m_squares.cage.editVertex(v) = Point(places[3 * v], places[3 * v + 1], places[3 * v + 2]);
        // Even a large weight brings held vertices only nearly there, so they are put exactly in
        // place.
        for (const auto& [v, place] : m_squares.held) m_squares.cage.editVertex(v) = place;
        return true;
    }

    /// At places of its own, and from the outline as well.
    void measure() {
        // measureFaces() sets deviation anew and the others only raise it, so it has to come
        // first.
        std::vector<int32_t> faces;
        m_squares.cage.eachFace([&](int32_t f) { faces.push_back(f); });
        const std::vector<qxZQ::zqCompactSurface> surfaces = limitSurfaces(m_squares.cage, faces);
        measureFaces(faces, surfaces);
        deviation = std::max(deviation, m_ground.folds.missedBy(surfaces));
        measureBorder(borderOf(faces, surfaces));
    }

    void measureFaces(const std::vector<int32_t>& faces,
                      const std::vector<qxZQ::zqCompactSurface>& surfaces) {
        // None of these are places of samples, so what the surface does between samples shows as
        // well.
        constexpr double kPlaces[] = {0, 0.1, 0.35, 0.65, 0.9, 1};
        std::vector<double> off(faces.size());
        // char and not bool, as the tasks write at the same time and std::vector<bool> would pack
        // several faces into one byte.
        std::vector<char> isFolded(faces.size());
        qxUtil::parallelFor(faces.size(), 4, [&](size_t f) {
            for (const double u : kPlaces)
                for (const double v : kPlaces) {
                    const LimitPlace at{faces[f], u, v};
                    // The flat layout gives a first place, from which the ground looks for the
                    // nearest one. Places without a face, or where the surface can't be evaluated,
                    // don't count.
                    GroundPlace place = m_faces.at(m_squares.flatAt(at));
                    double derivatives[9];
                    Normal normal;
                    if (place.face < 0 || !surfaces[f].eval(u, v, 1, derivatives)) continue;
                    const Point point(derivatives);
                    if (!m_ground.lay(point, place, normal)) continue;
                    off[f] = std::max(off[f], distance(point, place.point));
                    // On the border it may be flat where the outline goes straight on through a corner.
                    const Normal own(cross(Vector(derivatives + 3), Vector(derivatives + 6)));
                    // The surface counts as folded where its normal leans about 84 degrees or more
                    // from that of the face. Written with a not, so that a normal that is not a
                    // number counts too.
                    constexpr double kUpright = 0.1;
                    const bool isInside = u > 0 && u < 1 && v > 0 && v < 1;
                    isFolded[f] = isFolded[f] || (isInside && !(dot(own, normal) > kUpright));
                }
        });
        deviation = off.empty() ? 0 : std::ranges::max(off);
        folds = std::ranges::count(isFolded, 0) < std::ssize(isFolded);
        inside = 0;
        const SubdivControlCage& cage = m_squares.cage;
        for (size_t f = 0; f < faces.size(); ++f) {
            bool isBeside = false;
            cage.eachSide(faces[f], [&](int32_t e) {
                isBeside = isBeside || cage.twin(e) == qxGeom::kNone || cage.edge(e) > 0;
            });
            // Only squares with no side on a border or crease. fitCage() asks for this to see
            // whether halving the rows at such lines can be enough.
            if (!isBeside) inside = std::max(inside, off[f]);
        }
    }

    /// As straight pieces
    using Border = std::vector<std::pair<Point, Point>>;
    // Eight straight pieces for each side on the border. surfaces must stand in the same order as
    // faces.
    Border borderOf(const std::vector<int32_t>& faces,
                    const std::vector<qxZQ::zqCompactSurface>& surfaces) const {
        const SubdivControlCage& cage = m_squares.cage;
        Border border;
        for (size_t f = 0; f < faces.size(); ++f) {
            int side = 0;
            cage.eachSide(faces[f], [&](int32_t e) {
                const int number = side++;
                constexpr int kAlong = 8;
                for (int i = 0; cage.twin(e) == qxGeom::kNone && i < kAlong; ++i) {
                    std::pair<Point, Point> piece;
                    for (const int end : {0, 1}) {
                        const auto [u, v] = onSide(number, double(i + end) / kAlong);
                        surfaces[f].eval(u, v, 0, (end ? piece.second : piece.first).data());
                    }
                    border.push_back(piece);
                }
            });
        }
        return border;
    }

    /// An outline's corner that the border doesn't reach is off, too.
    void measureBorder(const Border& border) {
        // Only the start of each piece is looked at, as its end is the start of the next one along
        // the border.
        for (const auto& [from, to] : border) {
            double away = HUGE_VAL;
            for (const OutlinePolygon& each : m_borders)
                away = std::min(away, distance(from, each.outline().pointAt(each.outline().nearest(from))));
            deviation = std::max(deviation, away);
        }
        const auto fromBorder = [&](const Point& point) {
            // Stays infinite where the cage has no border at all, so that an outline's corner then
            // makes deviation infinite.
            double least2 = HUGE_VAL;
            for (const auto& [a, b] : border) {
                const Vector way = b - a;
                const double length2 = way.length2();
                // The nearest place on a piece, kept between its ends. A piece without length
                // counts as its start, as there is nothing to divide by.
                const double share = length2 > 0 ? std::clamp(dot(point - a, way) / length2, 0.0, 1.0) : 0;
                least2 = std::min(least2, distance2(point, a + share * way));
            }
            return std::sqrt(least2);
        };
        for (const OutlinePolygon& each : m_borders)
            for (const FaceOutline::Corner& corner : each.outline().corners())
                deviation = std::max(deviation, fromBorder(each.outline().pointAt(corner.at)));
    }

    const CageGround& m_ground;
    const CageBorders& m_borders;
    const FlatFaces& m_faces;
    CageSquares m_squares;
    std::vector<Sample> m_samples;
    // Of the same length and order as m_samples and the rows of m_weights.
    std::vector<std::vector<VertexWeight>> m_vertices;  ///< what each sample is made of
    std::vector<std::pair<int32_t, int32_t>> m_pairs;   ///< of vertices that have samples in common
    std::vector<int32_t> m_pairsOfSamples;              ///< their numbers, sample by sample
    Sparse m_weights, m_calm;
    Eigen::SimplicialLDLT<Sparse> m_solver;
    std::vector<int> m_pattern;  ///< of the matrix that it knows
    bool m_isReady = false, m_hasRun = false;
    double m_way = 0;                     ///< of a vertex in the last round, at most
    double m_aside2 = kAside2;            ///< what a place counts for along the faces
    double m_toNodes = 0, m_toLines = 0;  ///< how much vertices are drawn there
};

}  // namespace

// With former counts it makes just that one cage; otherwise it goes from coarse to fine. TooFar
// from the second way still brings the best cage found; where it comes from former counts, or the
// status is NoOutline or Folds, cage and cells aren't filled.
FaceCage fitCage(const CageGround& ground, const CageBorders& borders, const FlatFaces& flat,
                 const FaceCageTask& task, int mostFolds, const SquaresWith& squaresWith) {
    FaceCage result;
    const auto failed = [&](FaceCageStatus status) { return result.status = status, std::move(result); };
    if (!flat) return failed(FaceCageStatus::NoOutline);
    // Only the corners of the first border are handed on, and also where fitting fails later.
    for (int k = 0; !borders.empty() && k < borders[0].count(); ++k)
        result.corners.push_back(borders[0].corner(k));
    const auto take = [&](const Fit& fit) {
        result.cage = fit.cage(), result.cells = fit.cells(), result.deviation = fit.deviation;
    };
    constexpr int kCoarsest = 4;
    if (!task.former.empty()) {
        CageSquares squares = squaresWith(kCoarsest, 0, task.former);
        // The squares must come out just as they were asked for, or the new cage wouldn't match
        // the former one.
        if (!std::ranges::equal(squares.counts, task.former)) return failed(FaceCageStatus::Folds);
        Fit fit(ground, borders, flat, std::move(squares));
        if (!fit.run(task.tolerance) || fit.folds) return failed(FaceCageStatus::Folds);
        fit.startCalm(task);
        if (fit.deviation > task.tolerance) return failed(FaceCageStatus::TooFar);
        return take(fit), std::move(result);
    }
    constexpr double kMayComeNearer = 2;
    // Up to twice too far off is worth further work, as a calm start or halved rows may still
    // bring it nearer.
    const double nearly = kMayComeNearer * task.tolerance;
    double before = HUGE_VAL, beforeThat = HUGE_VAL;  // how far off it was
    int folded = 0;
    for (const int cells : {kCoarsest, 6, 8, 12, 16, 24, 32, 48, 64}) {
        // The coarsest is allowed even where mostCells is below it. After mostFolds folded cages,
        // and none that didn't fold, finer ones aren't tried.
        if (cells > std::max(task.mostCells, kCoarsest) || (folded == mostFolds && result.cells.empty()))
            break;
        Fit fit(ground, borders, flat, squaresWith(cells, 0, {}));
        if (!fit.run(task.tolerance)) return failed(FaceCageStatus::NoOutline);
        if (fit.folds) {
            ++folded;
            // A folded cage is left out of before and beforeThat, so that they compare only cages
            // that count.
            continue;
        }
        if (fit.deviation <= nearly) fit.startCalm(task);
        // The first one is taken whatever its deviation, then only nearer ones.
        if (fit.deviation < result.deviation || result.cells.empty()) take(fit);
        // Halved rows help only at borders and creases, so the squares inside must already be near
        // enough. The finer cage is used only if it keeps the tolerance; otherwise the loop goes
        // on with more cells.
        if (const int halved = fit.timesToHalve(task.tolerance); halved > 0 && fit.inside <= nearly) {
            Fit finer(ground, borders, flat, squaresWith(cells, halved, {}));
            const bool isNearly = finer.run(task.tolerance) && !finer.folds && finer.deviation <= nearly;
            if (isNearly) finer.startCalm(task);
            if (isNearly && finer.deviation <= task.tolerance) {
                take(finer);
                break;
            }
        }
        // Coarse ones may miss a narrow bend, and tell nothing.
        constexpr int kTells = 16;
        // Ends where two steps together brought less than a tenth. With deviations of 1, 0.95 and
        // 0.92 the last is above 0.9 * 1, so finer cages aren't worth it. Both start infinite, so
        // it takes two earlier cages to compare with.
        if (fit.deviation <= task.tolerance || (cells >= kTells && fit.deviation > 0.9 * beforeThat)) break;
        // before moves on to beforeThat, and this deviation takes its place.
        beforeThat = std::exchange(before, fit.deviation);
    }
    // No cells means that no cage was taken, as each one tried had folds.
    if (result.cells.empty()) return failed(FaceCageStatus::Folds);
    if (result.deviation > task.tolerance) result.status = FaceCageStatus::TooFar;
    return result;
}

}  // namespace qxDGA
