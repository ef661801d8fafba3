// Curves are cut where they cross.
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>
#include <queue>
#include <tuple>
#include <unordered_map>

#include "base/box_tree.h"
#include "base/groups.h"
#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/basis.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/segments.h"
#include "shapes/networks/drawn_curve.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/halves.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

using Spline = ZqOwned<zq_spline>;
constexpr double kStraight = 0.99;  ///< the cosine up to which curves go on into each other
constexpr double kSame = 1e-3;      ///< parameters nearer than this are one crossing

/// Points that lie as near as the tolerance are one.
class Places {
 public:
    Places(Graph& graph, double near) : m_graph(graph), m_near(near) {}

    int at(const Point& point) {
        const auto cell = [&](int dx, int dy, int dz) {
            const double size = 2 * m_near;
            const auto of = [&](int c, int d) {
                return static_cast<int64_t>(std::floor(point[c] / size)) + d;
            };
            return static_cast<uint64_t>(of(0, dx)) * 73856093u ^
                   static_cast<uint64_t>(of(1, dy)) * 19349663u ^
                   static_cast<uint64_t>(of(2, dz)) * 83492791u;
        };
        for (int dx = -1; dx <= 1; ++dx)
            for (int dy = -1; dy <= 1; ++dy)
                for (int dz = -1; dz <= 1; ++dz)
                    if (const auto its = m_cells.find(cell(dx, dy, dz)); its != m_cells.end())
                        for (const int vertex : its->second)
                            if (distance(m_graph.vertices[vertex].at, point) < m_near) return vertex;
        m_graph.vertices.emplace_back().at = point;
        const int made = static_cast<int>(m_graph.vertices.size()) - 1;
        m_cells[cell(0, 0, 0)].push_back(made);
        return made;
    }

 private:
    Graph& m_graph;
    const double m_near;
    std::unordered_map<uint64_t, std::vector<int>> m_cells;
};

struct Break {
    double t;
    int vertex;
    double onDrawn = 0;  ///< where the drawn curve is cut, though its quintic is at a knot beside that
};

/// So many control points that it can pass all its crossings.
void makeRoom(zq_spline& curve, size_t crossings) {
    while (curve.cvCount() < 2 * static_cast<int>(crossings)) {
        std::vector<double> middles;
        const double* knots = curve.knots.data() + curve.degree - 1;
        for (int k = 0; k < curve.spans; ++k)
            if (knots[k + 1] > knots[k]) middles.push_back((knots[k] + knots[k + 1]) / 2);
        for (const double t : middles) zq_bs_add_kn(t, 1, &curve);
    }
}

/// Moves the quintic as a whole until it passes its crossings exactly: one control point alone would kink it. A ring stays one. Answers how
/// the drawn curve moves.
Spline passThrough(DrawnCurve& drawn, const std::vector<Break>& breaks, const Graph& graph) {
    Spline& curve = drawn.quintic;
    const bool isRing = curve->form == ZQ_FORM_PERIODIC;
    const int count = isRing ? curve->spans : curve->cvCount(), held = static_cast<int>(breaks.size());
    Eigen::MatrixXd equations = Eigen::MatrixXd::Zero(count + held, count + held);
    // Of the quintic, and of the drawn curve
    Eigen::MatrixXd wanted = Eigen::MatrixXd::Zero(count + held, 6);
    constexpr double kStay = 1e-6;
    for (int i = 0; i < count; ++i) equations(i, i) = kStay;
    const double second[] = {1, -2, 1};  // the moves' second differences stay even
    for (int i = 0; i < (isRing ? count : count - 2); ++i)
        for (int x = 0; x < 3; ++x)
            for (int y = 0; y < 3; ++y) equations((i + x) % count, (i + y) % count) += second[x] * second[y];
    for (int k = 0; k < held; ++k) {
        const int span = nurbs::findSpan(curve->knots.data(), curve->degree, curve->spans, breaks[k].t);
        double basis[nurbs::kMaxDegree + 1];
        nurbs::basisValues(curve->knots.data(), curve->degree, span, breaks[k].t, basis);
        for (int i = 0; i <= curve->degree; ++i) {
            const int point = (span + i) % count;
            equations(count + k, point) += basis[i], equations(point, count + k) += basis[i];
        }
        const Point& at = graph.vertices[breaks[k].vertex].at;
        Point places[2];
        zq_eval_bs_0(breaks[k].t, curve.get(), places[0].data());
        drawn.at(breaks[k].onDrawn, places[1].data());
        for (int c = 0; c < 6; ++c) wanted(count + k, c) = at[c % 3] - places[c / 3][c % 3];
    }
    const Eigen::MatrixXd moves = equations.partialPivLu().solve(wanted);
    Spline drawnMoves(zq_bs_copy(curve.get()));
    for (int i = 0; i < curve->cvCount(); ++i)
        for (int c = 0; c < 3; ++c)
            curve->cv(i)[c] += moves(i % count, c), drawnMoves->cv(i)[c] = moves(i % count, 3 + c);
    zq_boxdel(curve.get());
    return drawnMoves;
}

/// A knot right beside a cut leaves a sliver of a span there, which would spoil the derivatives.
void dropSlivers(zq_spline& piece, double tolerance) {
    constexpr double kSliver = 0.02;
    for (const bool atEnd : {false, true}) {
        const double end = atEnd ? piece.end() : piece.start();
        while (piece.spans > 1) {
            const double* const knots = &piece.knots[piece.degree - 1];
            const double next = atEnd ? knots[piece.spans - 1] : knots[1];
            if (std::abs(next - end) > kSliver * (piece.end() - piece.start()) ||
                zq_bs_rem_kn(next, 1, &piece, tolerance) <= 0)
                break;
        }
    }
}

/// The pieces between its crossings, through which it goes then. The drawn curve has to live as long as these.
std::vector<Piece> cutCurve(DrawnCurve& drawn, std::vector<Break>& breaks, const Graph& graph,
                            double tolerance) {
    Spline& curve = drawn.quintic;
    const bool isClosed = curve->form == ZQ_FORM_PERIODIC;
    const double period = curve->end() - curve->start();
    makeRoom(*curve, breaks.size());
    constexpr double kNear = 1e-6;  // a sliver of a span beside a cut would spoil the derivatives
    for (Break& its : breaks) {
        its.onDrawn = its.t;
        const double knot = nurbs::snapToKnot(curve->knots, its.t, kNear * period);
        if (isClosed || (knot > curve->start() && knot < curve->end())) its.t = knot;
    }
    std::ranges::sort(breaks, {}, &Break::t);
    // Several curves that cross a ring on its seam are found on either side of it, and may have been settled on one.
    const auto isSame = [](const Break& one, const Break& next, double over = 0) {
        return one.vertex == next.vertex && next.t + over - one.t < kSame;
    };
    const auto twice = std::ranges::unique(breaks, isSame);
    breaks.erase(twice.begin(), twice.end());
    if (isClosed && breaks.size() > 1 && isSame(breaks.back(), breaks[0], period)) breaks.pop_back();
    std::vector<Piece> pieces;
    if (breaks.size() < 2) return pieces;
    const std::shared_ptr<const zq_spline> moves(passThrough(drawn, breaks, graph));
    for (size_t k = 0; k + !isClosed < breaks.size(); ++k) {
        const Break &from = breaks[k], &to = breaks[(k + 1) % breaks.size()];
        if (from.vertex == to.vertex) continue;
        Spline piece(MC_bs_segment(from.t, to.t, curve.get()));
        if (!piece || piece->spans < 1) continue;
        const double length = (to.t > from.t ? 0 : period) + to.onDrawn - from.onDrawn;
        const auto place = [&drawn, moves, start = from.onDrawn, length, period](double share, double* out) {
            double t = start + share * length, move[3];
            if (t > drawn.quintic->end()) t -= period;
            if (!drawn.at(t, out) || zq_eval_bs_0(t, moves.get(), move) != 0) return false;
            for (int c = 0; c < 3; ++c) out[c] += move[c];
            return true;
        };
        dropSlivers(*piece, tolerance);
        zq_bs_chv_ln01(piece.get());
        Edge edge;
        edge.vertices[0] = from.vertex, edge.vertices[1] = to.vertex;
        edge.from = (from.t - curve->start()) / period, edge.to = (to.t - curve->start()) / period;
        if (edge.to <= edge.from) edge.to += 1;
        pieces.push_back({std::move(edge), std::move(piece), place});
    }
    return pieces;
}

/// An edge between these crossings that takes the same way already.
Edge* sameEdge(Graph& graph, const std::vector<std::vector<int>>& at, const Edge& edge, double gap) {
    const auto d = derivativesAt(*edge.curve, 0.5);
    for (const int other : at[edge.vertices[0]]) {
        Edge& its = graph.edges[other];
        const int* v = its.vertices;
        if (!(v[0] == edge.vertices[0] && v[1] == edge.vertices[1]) &&
            !(v[1] == edge.vertices[0] && v[0] == edge.vertices[1]))
            continue;
        double nearest = HUGE_VAL;
        for (int k = 10; k <= 90; ++k)
            nearest = std::min(nearest, (derivativesAt(*its.curve, k / 100.)[0] - d[0]).length());
        if (nearest < 5 * gap + d[1].length() / 200) return &its;
    }
    return nullptr;
}

/// What ends without meeting anything encloses nothing.
void dropLooseEnds(Graph& graph) {
    std::vector<std::vector<int>> at(graph.vertices.size());
    for (size_t i = 0; i < graph.edges.size(); ++i)
        for (const int v : graph.edges[i].vertices) at[v].push_back(static_cast<int>(i));
    std::vector<char> isGone(graph.edges.size());
    std::vector<int> loose;
    for (size_t v = 0; v < at.size(); ++v)
        if (at[v].size() == 1) loose.push_back(static_cast<int>(v));
    while (!loose.empty()) {
        const int v = loose.back();
        loose.pop_back();
        if (at[v].size() != 1) continue;
        const int edge = at[v][0];
        isGone[edge] = true;
        for (const int end : graph.edges[edge].vertices) {
            std::erase(at[end], edge);
            if (at[end].size() == 1) loose.push_back(end);
        }
    }
    size_t i = 0;
    std::erase_if(graph.edges, [&](const Edge&) { return isGone[i++]; });
}

/// The whole of both, which meet in one end: perhaps on the seam of a ring.
void takeStretches(Edge& whole, const Edge& one, const Edge& other) {
    const auto off = [](const Edge& a, const Edge& b) { return std::abs(std::remainder(b.from - a.to, 1)); };
    const bool isFirst = off(one, other) <= off(other, one);
    whole.from = isFirst ? one.from : other.from;
    whole.to = whole.from + (one.to - one.from) + (other.to - other.from);
}

/// Where two ends meet, go on into each other and nothing else is, there is no crossing.
void dissolve(Graph& graph, double tolerance) {
    graph.findPlanes();
    std::vector<char> isGone(graph.edges.size());
    // The shortest ones first: those that stay of a ring then lie well apart.
    const auto lengthRound = [&](const Vertex& vertex) {
        return graph.edges[vertex.ends[0].first].length + graph.edges[vertex.ends[1].first].length;
    };
    constexpr int kRing = 4;
    /// Where a way leads until others meet it, and over how many edges.
    const auto follow = [&](size_t from, std::pair<int, bool> leaving) {
        for (int edges = 1;; ++edges) {
            const std::pair arriving(leaving.first, !leaving.second);
            const size_t at = graph.edges[arriving.first].vertices[arriving.second];
            const auto& ends = graph.vertices[at].ends;
            if (at == from || ends.size() != 2 || edges > kRing) return std::pair(at, edges);
            leaving = ends[ends[0] == arriving];
        }
    };
    /// Of a ring that meets others in one place at most four edges stay: its normals need that many to turn with it.
    const auto isNeeded = [&](size_t number) {
        const auto& ends = graph.vertices[number].ends;
        const auto [one, before] = follow(number, ends[0]);
        const auto [other, after] = follow(number, ends[1]);
        return one == other && (one == number ? before : before + after) <= kRing;
    };
    using Waiting = std::pair<double, size_t>;
    std::priority_queue<Waiting, std::vector<Waiting>, std::greater<>> waiting;
    for (size_t v = 0; v < graph.vertices.size(); ++v)
        if (graph.vertices[v].ends.size() == 2) waiting.emplace(lengthRound(graph.vertices[v]), v);
    while (!waiting.empty()) {
        const auto [length, number] = waiting.top();
        waiting.pop();
        Vertex& vertex = graph.vertices[number];
        if (const double now = lengthRound(vertex); now > length) {
            waiting.emplace(now, number);
            continue;
        }
        const auto [a, aEnds] = vertex.ends[0];
        const auto [b, bEnds] = vertex.ends[1];
        const Edge &one = graph.edges[a], &other = graph.edges[b];
        if (isNeeded(number)) continue;
        if (a == b || one.neighbour != other.neighbour || one.isCrease != other.isCrease ||
            one.isTangent != other.isTangent)
            continue;
        Vector in = derivativesAt(*one.curve, aEnds)[1], out = derivativesAt(*other.curve, bEnds)[1];
        if (!aEnds) in = -in;
        if (bEnds) out = -out;
        if (!(dot(in, out) > kStraight * in.length() * out.length())) continue;
        const double middle = 1 / (1 + out.length() / in.length());
        const Side both{{{a, !aEnds, 0, 1, 0, middle}, {b, bEnds, 0, 1, middle, 1}}};
        Edge whole = one;
        whole.curve = lightened(graph.curveOf(both), tolerance);
        whole.vertices[0] = one.vertices[!aEnds], whole.vertices[1] = other.vertices[!bEnds];
        whole.length = one.length + other.length;
        if (one.source == other.source) takeStretches(whole, one, other);
        graph.edges[a] = whole, isGone[b] = true;
        vertex.ends.clear();
        for (auto& [edge, isEnd] : graph.vertices[whole.vertices[0]].ends)
            if (edge == a && isEnd == !aEnds) isEnd = false;
        for (auto& [edge, isEnd] : graph.vertices[whole.vertices[1]].ends)
            if (edge == b && isEnd == !bEnds) edge = a, isEnd = true;
    }
    size_t i = 0;
    std::erase_if(graph.edges, [&](const Edge&) { return isGone[i++]; });
}

/// A stretch of one of the network's curves, as a part of a source. Where that runs the other way, `from` is more than `to`.
struct Origin {
    int number;
    double from, to;            ///< on the curve
    double start = 0, end = 1;  ///< on the source
};

/// Curves from corner to corner: a frame drawn as one has crossings there. Pieces that nothing else meets where they run on are one: if
/// each was fitted by itself, faces would follow what their ends are off by.
struct SmoothSources {
    std::vector<Source> sources;
    std::vector<std::vector<Origin>> origins;
    std::vector<Spline> parts;
    std::vector<Vertex> joints;  ///< of pieces that are one

    SmoothSources(const std::vector<Source>& whole, double gap) {
        for (size_t i = 0; i < whole.size(); ++i) {
            const zq_spline& curve = *whole[i].curve;
            const int number = static_cast<int>(i);
            std::vector<double> cuts = nurbs::kinks(&curve, kStraight);
            if (!cuts.empty()) cuts.push_back(curve.end());
            double from = curve.start();
            for (const double to : cuts) {
                parts.emplace_back(MC_bs_segment(from, to, &curve));
                sources.push_back(
                    {parts.back().get(), whole[i].neighbour, whole[i].isCrease, whole[i].isTangent});
                const double length = curve.end() - curve.start();
                origins.push_back({{number, (from - curve.start()) / length, (to - curve.start()) / length}});
                from = to;
            }
            if (cuts.empty()) sources.push_back(whole[i]), origins.push_back({{number, 0, 1}});
        }
        joinPieces(gap);
    }

    /// Tells an edge from where on which curve it comes: of several the first one.
    void settle(Edge& edge, size_t source) const {
        const std::vector<Origin>& its = origins[source];
        std::optional<Edge> found;
        const bool isAll = its.size() == 1;
        std::vector<Origin> round = its;  // a ring's edges go on over its seam
        for (Origin next : its) {
            next.start += 1, next.end += 1;
            if (!isAll) round.push_back(next);
        }
        for (const Origin& origin : round) {
            const double from = isAll ? edge.from : std::max(edge.from, origin.start),
                         to = isAll ? edge.to : std::min(edge.to, origin.end);
            if ((!isAll && to - from < kSame) || (found && found->source < origin.number)) continue;
            const auto onCurve = [&](double share) {
                return origin.from +
                       (share - origin.start) / (origin.end - origin.start) * (origin.to - origin.from);
            };
            Edge stretch;
            std::tie(stretch.from, stretch.to) = std::minmax({onCurve(from), onCurve(to)});
            stretch.source = origin.number;
            if (found && found->source == origin.number) takeStretches(stretch, Edge(stretch), *found);
            found = stretch;
        }
        edge.source = its[0].number;
        if (found) edge.source = found->source, edge.from = found->from, edge.to = found->to;
    }

 private:
    /// One end of a source, by its number: even ones are where it starts.
    using End = size_t;
    static constexpr End kNone = -1;
    Point placeOf(End end) const { return Point(derivativesOf(end)[0]); }
    std::array<Vector, 4> derivativesOf(End end) const {
        const zq_spline& curve = *sources[end / 2].curve;
        return derivativesAt(curve, end % 2 ? curve.end() : curve.start());
    }

    /// As one smooth curve does that was cut there: what only touches in its direction stays two.
    bool runsOn(End one, End other) const {
        constexpr double kSmooth = 1e-4, kEven = 1e-3;
        const Source &a = sources[one / 2], &b = sources[other / 2];
        if (a.neighbour != b.neighbour || a.isCrease != b.isCrease || a.isTangent != b.isTangent)
            return false;
        const auto in = derivativesOf(one), out = derivativesOf(other);
        const double speed[] = {in[1].length(), out[1].length()}, sign = one % 2 == other % 2 ? -1 : 1;
        const Vector turn = sign * out[1] / speed[1] - in[1] / speed[0],
                     bends[] = {cross(in[1], in[2]) / std::pow(speed[0], 3),
                                sign * cross(out[1], out[2]) / std::pow(speed[1], 3)};
        return turn.length() < kSmooth &&
               (bends[1] - bends[0]).length() <= kEven * (bends[0].length() + bends[1].length());
    }
    void joinPieces(double gap) {
        const std::vector<End> next = partners(gap);
        std::vector<char> isGone(sources.size()), isDone(sources.size());
        std::vector<End> firsts;
        for (End end = 0; end < next.size(); ++end)
            if (next[end] == kNone) firsts.push_back(end);
        for (End end = 0; end < next.size(); end += 2) firsts.push_back(end);  // what is left then are rings
        for (const End first : firsts) {
            if (isDone[first / 2] || next[first ^ 1] == kNone) continue;
            Spline whole;
            std::vector<Origin> its;
            for (End start = first; start != kNone && !isDone[start / 2]; start = next[start ^ 1]) {
                const size_t i = start / 2;
                const zq_spline& curve = *sources[i].curve;
                Spline piece(MC_bs_segment(curve.start(), curve.end(), &curve));
                Origin origin = origins[i][0];
                if (start % 2) zq_bs_dir_rev(piece.get()), std::swap(origin.from, origin.to);
                origin.start = whole ? whole->end() : 0;
                origin.end = origin.start + EvenSpeed(*piece).length();
                zq_bs_chv_ln(piece.get(), origin.start, origin.end);
                its.push_back(origin);
                isGone[i] = i != first / 2, isDone[i] = true;
                if (whole) {
                    Vertex& joint = joints.emplace_back();
                    joint.at = placeOf(start), joint.sources = {its.end()[-2].number, origin.number};
                    zq_bs_tmerge(whole.get(), piece.get());
                } else {
                    whole = std::move(piece);
                }
            }
            if (next[first] != kNone) {
                Vertex& joint = joints.emplace_back();
                joint.at = placeOf(first), joint.sources = {its.back().number, its.front().number};
            }
            for (Origin& origin : its) origin.start /= whole->end(), origin.end /= whole->end();
            sources[first / 2].curve = parts.emplace_back(std::move(whole)).get();
            origins[first / 2] = std::move(its);
        }
        size_t source = 0, origin = 0;
        std::erase_if(sources, [&](const Source&) { return isGone[source++]; });
        std::erase_if(origins, [&](const auto&) { return isGone[origin++]; });
    }

    /// Of each end the one that goes on there.
    std::vector<End> partners(double gap) const {
        std::vector<End> all(2 * sources.size(), kNone);
        std::vector<Point> places;
        std::vector<qx::Box> boxes;
        for (End end = 0; end < all.size(); ++end) {
            const Point& at = places.emplace_back(placeOf(end));
            boxes.emplace_back(at, at + Vector(gap, gap, gap));
        }
        const auto touch = [](const qx::Box& a, const qx::Box& b) { return a.overlaps(b); };
        qx::BoxTree(boxes).forPairs(touch, [&](int one, int other) {
            const double near = exactGap(gap, *sources[one / 2].curve) / 10;
            if (one / 2 != other / 2 && distance(places[one], places[other]) < near && runsOn(one, other) &&
                !isCrossed(places[one], one / 2, other / 2, gap))
                all[one] = other, all[other] = one;
        });
        return all;
    }
    bool isCrossed(const Point& place, size_t one, size_t other, double gap) const {
        for (size_t i = 0; i < sources.size(); ++i) {
            double t[2];
            if (i != one && i != other && zq_pt_on_bs_eps(place.data(), sources[i].curve, 2 * gap, t) > 0)
                return true;
        }
        return false;
    }
};

/// What two curves have in common.
struct Meeting {
    int a, b;
    std::vector<zq_ccxd> hits;
};
std::vector<Meeting> meetingsOf(const std::vector<const zq_spline*>& curves, double gap) {
    std::vector<qx::Box> boxes;
    std::vector<ZqOwned<zq_curve>> wholes;
    for (const zq_spline* curve : curves) {
        wholes.emplace_back(zq_crv_bs(zq_bs_copy(curve)));
        zq_box(wholes.back().get());  // kept there: threads only read it
        zq_mmbox box;
        zq_box_get(curve, &box);
        boxes.emplace_back(Point(box.min[0] - gap, box.min[1] - gap, box.min[2] - gap),
                           Point(box.max[0] + gap, box.max[1] + gap, box.max[2] + gap));
    }
    std::vector<std::pair<int, int>> pairs;
    qx::BoxTree(boxes).forPairs([](const qx::Box& a, const qx::Box& b) { return a.overlaps(b); },
                                [&](int a, int b) {
                                    pairs.push_back({a, b});
                                });
    std::ranges::sort(pairs);
    std::vector<Meeting> meetings(pairs.size());
    qxUtil::parallelFor(pairs.size(), 16, [&](size_t i) {
        const auto& [a, b] = pairs[i];
        meetings[i] = {a, b, {}};
        const auto found = zq_bld_ccxh_eps(wholes[a].get(), wholes[b].get(), 2 * gap);
        if (found && zq_x_crv_crv_eps(found.get()) == 0) meetings[i].hits = std::move(found->hits);
    });
    return meetings;
}

/// Curves that touch are found to cross once or twice near that place, as their fits lie a little beside them. They meet where both run
/// the same way.
void settleOnTouch(zq_ccxd& hit, const zq_spline& a, const zq_spline& b, double gap) {
    constexpr int kSteps = 8;
    constexpr double kAlike = 0.1, kSettled = 1e-9;
    double t[] = {hit.t1, hit.t2};
    const zq_spline* const curves[] = {&a, &b};
    for (int step = 0; step < kSteps; ++step) {
        Vector place[2], way[2], bend[2];
        double speed[2];
        for (const int i : {0, 1}) {
            const auto d = derivativesAt(*curves[i], t[i]);
            speed[i] = d[1].length();
            if (!(speed[i] > 0)) return;
            place[i] = d[0], way[i] = d[1] / speed[i];
            bend[i] = (d[2] - dot(d[2], way[i]) * way[i]) / (speed[i] * speed[i]);
        }
        const double sign = dot(way[0], way[1]) < 0 ? -1 : 1;
        const Vector turn = sign * way[1] - way[0], apart = bend[0] - bend[1];
        if (turn.length() > kAlike || !(apart.length2() > 0)) return;
        const double on = dot(turn, apart) / apart.length2(),
                     moves[] = {on / speed[0], sign * (on + dot(place[0] - place[1], way[0])) / speed[1]};
        for (const int i : {0, 1}) {
            const double start = curves[i]->start(), end = curves[i]->end();
            t[i] += moves[i];
            if (curves[i]->form == ZQ_FORM_PERIODIC && (t[i] < start || t[i] > end))
                t[i] += t[i] < start ? end - start : start - end;
            if (!(t[i] >= start && t[i] <= end)) return;
        }
        if (std::abs(moves[0]) + std::abs(moves[1]) > kSettled) continue;
        if ((place[0] - place[1]).length() > 2 * gap) return;
        const Point middle = Point((place[0] + place[1]) / 2);
        hit.t1 = t[0], hit.t2 = t[1];
        std::copy_n(middle.data(), 3, hit.point);
        return;
    }
}

/// Of each curve, where it passes a crossing.
std::vector<std::vector<Break>> breaksOf(const std::vector<const zq_spline*>& curves, Graph& graph,
                                         double gap) {
    Places places(graph, 2 * gap);
    std::vector<std::vector<Break>> breaks(curves.size());
    const auto note = [&](int curve, double t, int vertex) {
        const auto isHere = [&](const Break& b) { return b.vertex == vertex && std::abs(b.t - t) < kSame; };
        if (std::ranges::none_of(breaks[curve], isHere)) breaks[curve].push_back({t, vertex});
    };
    for (const auto& [a, b, hits] : meetingsOf(curves, gap))
        for (zq_ccxd hit : hits) {
            if (!hit.overlap) settleOnTouch(hit, *curves[a], *curves[b], gap);
            const int vertex = places.at(Point(hit.point));
            note(a, hit.t1, vertex), note(b, hit.t2, vertex);
            if (!hit.overlap) continue;
            const int end = places.at(Point(hit.endPoint));
            note(a, hit.end1, end), note(b, hit.end2, end);
        }
    for (size_t i = 0; i < curves.size(); ++i) {
        const zq_spline& curve = *curves[i];
        const auto add = [&](double t) {
            double P[3];
            zq_eval_bs_0(t, &curve, P);
            note(static_cast<int>(i), t, places.at(Point(P)));
        };
        const bool isPeriodic = curve.form == ZQ_FORM_PERIODIC;
        if (!isPeriodic && !isClosed(curve, gap)) continue;
        // A loop with a corner begins and ends there.
        if (!isPeriodic || breaks[i].empty()) add(curve.start());
        if (!isPeriodic) add(curve.end());
        // Where it meets others in one place at most, it takes some more to go round.
        const bool isOnePlace = std::ranges::all_of(
            breaks[i], [&](const Break& its) { return its.vertex == breaks[i][0].vertex; });
        if (!isOnePlace) continue;
        const double length = curve.end() - curve.start(), first = breaks[i][0].t;
        for (const double share : {0.25, 0.5, 0.75}) {
            const double t = first + share * length;
            add(t > curve.end() ? t - length : t);
        }
    }
    return breaks;
}

/// A curve at a crossing.
struct Passing {
    const DrawnCurve* curve;
    Break* its;
};
/// Where drawn curves come nearest to each other, and on each of them; from places near that. Nothing where they all but touch.
std::optional<Point> meetingPlace(const std::vector<Passing>& passing, std::vector<double>& on) {
    constexpr int kSteps = 3;
    constexpr double kClear = 1e-3;
    Eigen::Vector3d middle;
    for (int step = 0; step < kSteps; ++step) {
        Eigen::Matrix3d across = Eigen::Matrix3d::Zero();
        Eigen::Vector3d sum = Eigen::Vector3d::Zero();
        std::vector<Eigen::Vector3d> places, ways;
        for (size_t i = 0; i < passing.size(); ++i) {
            const DrawnCurve& curve = *passing[i].curve;
            ways.emplace_back(derivativesAt(*curve.quintic, on[i])[1].data());
            if (!curve.at(on[i], places.emplace_back().data()) || !(ways[i].norm() > 0)) return std::nullopt;
            const Eigen::Matrix3d its =
                Eigen::Matrix3d::Identity() - ways[i] * ways[i].transpose() / ways[i].squaredNorm();
            across += its, sum += its * places[i];
        }
        if (!(across.determinant() > kClear)) return std::nullopt;
        middle = across.inverse() * sum;
        for (size_t i = 0; i < passing.size(); ++i) {
            const zq_spline& curve = *passing[i].curve->quintic;
            const double t = on[i] + (middle - places[i]).dot(ways[i]) / ways[i].squaredNorm(),
                         start = curve.start(), length = curve.end() - start;
            on[i] = curve.form == ZQ_FORM_PERIODIC ? t - length * std::floor((t - start) / length)
                                                   : std::clamp(t, start, start + length);
        }
    }
    return Point(middle.data());
}

/// Quintics cross nearly where the drawn curves do, and faces would follow what they are off by.
void settleCrossings(const std::vector<std::unique_ptr<DrawnCurve>>& drawn,
                     std::vector<std::vector<Break>>& breaks, Graph& graph, double gap) {
    std::vector<std::vector<Passing>> passing(graph.vertices.size());
    for (size_t i = 0; i < breaks.size(); ++i)
        for (Break& its : breaks[i]) passing[its.vertex].push_back({drawn[i].get(), &its});
    for (size_t v = 0; v < passing.size(); ++v) {
        Point& at = graph.vertices[v].at;
        if (passing[v].size() == 1) passing[v][0].curve->at(passing[v][0].its->t, at.data());
        if (passing[v].size() < 2) continue;
        std::vector<double> on;
        for (const Passing& one : passing[v]) on.push_back(one.its->t);
        const std::optional<Point> middle = meetingPlace(passing[v], on);
        if (!middle || distance(*middle, at) > gap) continue;
        at = *middle;
        for (size_t i = 0; i < on.size(); ++i) passing[v][i].its->t = on[i];
    }
}

/// Whether a curve would swing out far beyond its crossings to pass both.
bool isTooSteep(const zq_spline& curve, const Break& from, const Break& to, const Graph& graph) {
    constexpr double kSteep = 0.2;
    const Vector start = derivativesAt(curve, from.t)[0], end = derivativesAt(curve, to.t)[0],
                 middle = derivativesAt(curve, (from.t + to.t) / 2)[0];
    const Vector moves =
        (graph.vertices[to.vertex].at - Point(end)) - (graph.vertices[from.vertex].at - Point(start));
    return moves.length() > kSteep * ((middle - start).length() + (end - middle).length());
}

/// Curves that run beside each other meet in some places and miss each other right behind them. Such crossings are one.
void joinCloseCrossings(const std::vector<const zq_spline*>& curves, std::vector<std::vector<Break>>& breaks,
                        const Graph& graph) {
    for (std::vector<Break>& its : breaks) std::ranges::sort(its, {}, &Break::t);
    for (bool hasJoined = true; hasJoined;) {
        hasJoined = false;
        qx::Groups<int> groups(graph.vertices.size());
        for (size_t i = 0; i < curves.size(); ++i) {
            std::vector<Break> kept;
            for (const Break& its : breaks[i]) {
                if (kept.empty() || !isTooSteep(*curves[i], kept.back(), its, graph)) {
                    kept.push_back(its);
                    continue;
                }
                groups.join(kept.back().vertex, its.vertex);
                const Point& at = graph.vertices[groups.of(its.vertex)].at;
                const auto off = [&](const Break& b) {
                    return distance(Point(derivativesAt(*curves[i], b.t)[0]), at);
                };
                if (off(its) < off(kept.back())) kept.back().t = its.t;
                hasJoined = true;
            }
            breaks[i] = std::move(kept);
        }
        for (std::vector<Break>& each : breaks)
            for (Break& its : each) its.vertex = groups.of(its.vertex);
    }
}

}  // namespace

Graph graphOf(const std::vector<Source>& whole, double gap) {
    Graph graph;
    const SmoothSources smooth(whole, gap);
    const std::vector<Source>& sources = smooth.sources;
    std::vector<double> fine;
    for (const Source& its : sources) fine.push_back(exactGap(gap, *its.curve) / 10);
    const double finest = fine.empty() ? gap : std::ranges::min(fine);
    std::vector<std::unique_ptr<DrawnCurve>> drawn(sources.size());
    qxUtil::parallelFor(sources.size(), 1,
                        [&](size_t i) { drawn[i] = std::make_unique<DrawnCurve>(sources[i], fine[i], gap); });
    std::vector<const zq_spline*> curves;
    for (const auto& its : drawn) curves.push_back(its->quintic.get());
    std::vector<std::vector<Break>> breaks = breaksOf(curves, graph, gap);
    joinCloseCrossings(curves, breaks, graph);
    settleCrossings(drawn, breaks, graph, gap);
    for (size_t i = 0; i < curves.size(); ++i)
        for (const Break& its : breaks[i]) {
            const double share = (its.t - curves[i]->start()) / (curves[i]->end() - curves[i]->start());
            for (const Origin& origin : smooth.origins[i])
                if (share > origin.start - kSame && share < origin.end + kSame)
                    graph.vertices[its.vertex].sources.push_back(origin.number);
        }

    std::vector<bool> isOnSurface(graph.vertices.size());  // or the patchwork would leave that there
    for (size_t i = 0; i < curves.size(); ++i)
        for (const Break& its : breaks[i])
            if (sources[i].neighbour && !isOnSurface[its.vertex])
                isOnSurface[its.vertex] = drawn[i]->at(its.t, graph.vertices[its.vertex].at.data());

    std::vector<std::vector<Piece>> cut(curves.size());
    qxUtil::parallelFor(curves.size(), 1,
                        [&](size_t i) { cut[i] = cutCurve(*drawn[i], breaks[i], graph, fine[i]); });
    std::vector<Piece> pieces;
    for (size_t i = 0; i < curves.size(); ++i)
        for (Piece& piece : cut[i]) piece.curve = i, pieces.push_back(std::move(piece));
    // Edges on neighbours have to stay there, to the last digit.
    const bool hasNeighbours = std::ranges::any_of(sources, [](const Source& its) { return its.neighbour; });
    fitHalvesAlike(pieces, graph.vertices, hasNeighbours ? 0 : finest, [&](Piece& piece) {
        piece.edge.curve = lightened(std::move(piece.quintic), fine[piece.curve], std::move(piece.place));
    });
    std::vector<std::vector<int>> at(graph.vertices.size());
    for (Piece& piece : pieces) {
        Edge& edge = piece.edge;
        const Source& source = sources[piece.curve];
        smooth.settle(edge, piece.curve);
        edge.neighbour = source.neighbour;
        edge.isCrease = source.isCrease, edge.isTangent = source.isTangent;
        if (Edge* same = sameEdge(graph, at, edge, gap)) {
            const bool isCrease = same->isCrease || edge.isCrease,
                       isTangent = same->isTangent || edge.isTangent;
            if (edge.neighbour && !same->neighbour) *same = std::move(edge);  // it knows more
            same->isCrease = isCrease, same->isTangent = isTangent;
            continue;
        }
        for (const int v : edge.vertices) at[v].push_back(static_cast<int>(graph.edges.size()));
        graph.edges.push_back(std::move(edge));
    }
    dropLooseEnds(graph);
    dissolve(graph, finest);
    graph.vertices.insert(graph.vertices.end(), smooth.joints.begin(), smooth.joints.end());
    return graph;
}

}  // namespace curvenet
