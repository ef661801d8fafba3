// Curves are cut where they cross.
#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <functional>
#include <queue>

#include "base/os/tasks.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/polygon.h"
#include "shapes/curves/segments.h"
#include "shapes/networks/drawn_curve.h"
#include "shapes/networks/halves.h"
#include "shapes/networks/meetings.h"
#include "shapes/networks/smooth_sources.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

using Spline = ZqOwned<zq_spline>;

/// So many control points that it can pass all its crossings.
void makeRoom(zq_spline& curve, size_t crossings) {
    // Each round halves the spans that aren't empty, so the shape stays as it is. A quintic with
    // one span and 5 crossings goes from 6 control points to 7, 9 and 13, as 10 are wanted.
    while (curve.cvCount() < 2 * static_cast<int>(crossings)) {
        // Collected before the first insertion, because that shifts the knots that are being read
        // here.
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
    // The last control points of a ring repeat its first ones, so it has as many unknowns as
    // spans, and indices wrap round by the remainder.
    const int count = isRing ? curve->spans : curve->cvCount(), held = static_cast<int>(breaks.size());
    // Least squares with conditions: the upper left block weighs the moves of the control points,
    // the borders hold one condition for each crossing, and the lower right corner stays zero.
    Eigen::MatrixXd equations = Eigen::MatrixXd::Zero(count + held, count + held);
    // Of the quintic, and of the drawn curve
    Eigen::MatrixXd wanted = Eigen::MatrixXd::Zero(count + held, 6);
    // Second differences alone don't notice a shift of the whole curve. This slight pull towards
    // staying makes the block definite, yet is too weak to hold back an even move.
    constexpr double kStay = 1e-6;
    for (int i = 0; i < count; ++i) equations(i, i) = kStay;
    const double second[] = {1, -2, 1};  // the moves' second differences stay even
    // An open curve with 8 control points has 6 triples of neighbours, a ring of 8 has 8, since
    // its triples run on over the seam.
    for (int i = 0; i < (isRing ? count : count - 2); ++i)
        for (int x = 0; x < 3; ++x)
            for (int y = 0; y < 3; ++y) equations((i + x) % count, (i + y) % count) += second[x] * second[y];
    for (int k = 0; k < held; ++k) {
        const int span = nurbs::findSpan(curve->knots.data(), curve->degree, curve->spans, breaks[k].t);
        double basis[nurbs::kMaxDegree + 1];
        nurbs::basisValues(curve->knots.data(), curve->degree, span, breaks[k].t, basis);
        for (int i = 0; i <= curve->degree; ++i) {
            const int point = (span + i) % count;
            // Written on both sides of the diagonal: the row demands the move at the crossing, the
            // column lets its multiplier act on the same control points.
            equations(count + k, point) += basis[i], equations(point, count + k) += basis[i];
        }
        const Point& at = graph.vertices[breaks[k].vertex].at;
        Point places[2];
        zq_eval_bs_0(breaks[k].t, curve.get(), places[0].data());
        drawn.at(breaks[k].onDrawn, places[1].data());
        // Columns 0 to 2 are what the quintic lacks to the vertex, 3 to 5 what the drawn curve
        // lacks. For c = 4 that is the y of the drawn curve.
        for (int c = 0; c < 6; ++c) wanted(count + k, c) = at[c % 3] - places[c / 3][c % 3];
    }
    // Both sets of moves come from one factorization. It needs pivoting, as the zero corner keeps
    // the matrix from being definite.
    const Eigen::MatrixXd moves = equations.partialPivLu().solve(wanted);
    // A copy for the sake of its knots: its control points are overwritten with moves, so
    // evaluating it gives a displacement and not a place.
    Spline drawnMoves(zq_bs_copy(curve.get()));
    for (int i = 0; i < curve->cvCount(); ++i)
        for (int c = 0; c < 3; ++c)
            curve->cv(i)[c] += moves(i % count, c), drawnMoves->cv(i)[c] = moves(i % count, 3 + c);
    zq_boxdel(curve.get());
    return drawnMoves;
}

/// A knot right beside a cut leaves a sliver of a span there, which would spoil the derivatives.
void dropSlivers(zq_spline& piece, double tolerance) {
    // As a share of the piece: in one from 0 to 0.5, a knot at 0.008 is nearer to the start than
    // 0.01 and goes, if the tolerance allows that.
    constexpr double kSliver = 0.02;
    for (const bool atEnd : {false, true}) {
        const double end = atEnd ? piece.end() : piece.start();
        while (piece.spans > 1) {
            // Fetched anew each round, since removing a knot changes the array and the number of
            // spans.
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
    // Has to come before the snapping, so that cuts can also land on the knots that are added
    // here, and before the moving, which needs enough freedom for its conditions.
    makeRoom(*curve, breaks.size());
    constexpr double kNear = 1e-6;  // a sliver of a span beside a cut would spoil the derivatives
    for (Break& its : breaks) {
        // The quintic is cut at the snapped parameter, but the drawn curve is still followed from
        // where the meeting was found.
        its.onDrawn = its.t;
        const double knot = nurbs::snapToKnot(curve->knots, its.t, kNear * period);
        // On an open curve a cut isn't snapped onto either end; it keeps its own parameter there.
        if (isClosed || (knot > curve->start() && knot < curve->end())) its.t = knot;
    }
    // Snapping may have changed the order, and both the search for doubles and the walk from cut
    // to cut rely on it.
    std::ranges::sort(breaks, {}, &Break::t);
    // Several curves that cross a ring on its seam are found on either side of it, and may have been settled on one.
    const auto isSame = [](const Break& one, const Break& next, double over = 0) {
        return one.vertex == next.vertex && next.t + over - one.t < kSamePlace;
    };
    const auto twice = std::ranges::unique(breaks, isSame);
    breaks.erase(twice.begin(), twice.end());
    // The last and the first break are neighbours across the seam. With a period of 1, breaks at
    // 0.3 and 0.9 lie 0.3 + 1 - 0.9 = 0.4 apart.
    if (isClosed && breaks.size() > 1 && isSame(breaks.back(), breaks[0], period)) breaks.pop_back();
    std::vector<Piece> pieces;
    // One crossing bounds no piece, not even on a ring. The quintic isn't moved then.
    if (breaks.size() < 2) return pieces;
    // Shared, because the function that each piece carries away reads these moves after this call
    // has ended.
    const std::shared_ptr<const zq_spline> moves(passThrough(drawn, breaks, graph));
    // Three breaks give two pieces on an open curve, and three on a ring, the last of them over
    // the seam. What an open curve has outside its first and last break is left out.
    for (size_t k = 0; k + !isClosed < breaks.size(); ++k) {
        const Break &from = breaks[k], &to = breaks[(k + 1) % breaks.size()];
        if (from.vertex == to.vertex) continue;
        Spline piece(MC_bs_segment(from.t, to.t, curve.get()));
        if (!piece || piece->spans < 1) continue;
        // Over the seam a period is added: from 0.8 to 0.1 with a period of 1 the length is 1 +
        // 0.1 - 0.8 = 0.3.
        const double length = (to.t > from.t ? 0 : period) + to.onDrawn - from.onDrawn;
        // Takes a share of the piece from 0 to 1 to the drawn curve, moved as the crossings
        // demand. In the example above, share 1 leads to 1.1, which is past the end and becomes
        // 0.1.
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
        // A piece over the seam ends beyond 1, as from 0.8 to 1.1, so that from stays less than
        // to.
        if (edge.to <= edge.from) edge.to += 1;
        pieces.push_back({std::move(edge), std::move(piece), place});
    }
    return pieces;
}

/// An edge between these crossings that takes the same way already.
Edge* sameEdge(Graph& graph, const std::vector<std::vector<int>>& at, const Edge& edge, double gap) {
    const auto d = derivativesAt(*edge.curve, 0.5);
    // An equal edge has to share both vertices, so those at the first one are enough to look
    // through.
    for (const int other : at[edge.vertices[0]]) {
        Edge& its = graph.edges[other];
        const int* v = its.vertices;
        if (!(v[0] == edge.vertices[0] && v[1] == edge.vertices[1]) &&
            !(v[1] == edge.vertices[0] && v[0] == edge.vertices[1]))
            continue;
        double nearest = HUGE_VAL;
        // The outer tenths are skipped: edges with the same vertices are close together there,
        // whichever way they take in between.
        for (int k = 10; k <= 90; ++k)
            nearest = std::min(nearest, (derivativesAt(*its.curve, k / 100.)[0] - d[0]).length());
        // Samples are 0.01 apart, so the nearest may be 0.005 off, which is a 200th of the speed.
        // With a speed of 100 and a gap of 0.01 the limit is 0.05 + 0.5 = 0.55.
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
        // Its last edge may have been removed from the other end since it was put on the list.
        if (at[v].size() != 1) continue;
        const int edge = at[v][0];
        isGone[edge] = true;
        for (const int end : graph.edges[edge].vertices) {
            std::erase(at[end], edge);
            // Looseness travels along a chain: once its outermost edge is gone, the next vertex
            // has a single edge left, until a vertex keeps two or more.
            if (at[end].size() == 1) loose.push_back(end);
        }
    }
    size_t i = 0;
    std::erase_if(graph.edges, [&](const Edge&) { return isGone[i++]; });
}

/// Where two ends meet, go on into each other and nothing else is, there is no crossing.
void dissolve(Graph& graph, std::span<const Source> drawn, double tolerance) {
    graph.findPlanes();
    std::vector<char> isGone(graph.edges.size());
    // The shortest ones first: those that stay of a ring then lie well apart.
    const auto lengthRound = [&](const Vertex& vertex) {
        return graph.edges[vertex.ends[0].first].length + graph.edges[vertex.ends[1].first].length;
    };
    constexpr int kRing = 4;
    /// Where a way leads until others meet it, and over how many edges.
    const auto follow = [&](size_t from, std::pair<int, bool> leaving) {
        // Goes on through vertices with two ends. It stops at a junction, back at its start, or
        // after one edge more than a ring may keep, which bounds the walk.
        for (int edges = 1;; ++edges) {
            const std::pair arriving(leaving.first, !leaving.second);
            const size_t at = graph.edges[arriving.first].vertices[arriving.second];
            const auto& ends = graph.vertices[at].ends;
            if (at == from || ends.size() != 2 || edges > kRing) return std::pair(at, edges);
            // The comparison is the index: if the way arrived by the first end, it leaves by the
            // second, and the other way round.
            leaving = ends[ends[0] == arriving];
        }
    };
    /// Of a ring that meets others in one place at most four edges stay: its normals need that many to turn with it.
    const auto isNeeded = [&](size_t number) {
        const auto& ends = graph.vertices[number].ends;
        const auto [one, before] = follow(number, ends[0]);
        const auto [other, after] = follow(number, ends[1]);
        // A ring without junctions leads back to the vertex itself, and either way counts it
        // whole. Otherwise the two ways add up: 1 and 3 edges to the same junction make 4, which
        // stay, while 1 and 4 make 5, so one may go.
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
        // Joining lengthens edges, so an entry may be out of date: one put in with 3 that has
        // grown to 5 goes back with 5. A vertex has at most one entry at a time, so one whose ends
        // were cleared isn't read again.
        if (const double now = lengthRound(vertex); now > length) {
            waiting.emplace(now, number);
            continue;
        }
        const auto [a, aEnds] = vertex.ends[0];
        const auto [b, bEnds] = vertex.ends[1];
        const Edge &one = graph.edges[a], &other = graph.edges[b];
        if (isNeeded(number)) continue;
        const auto neighbourAt = [](const Edge& edge, bool atEnd) {
            return edge.neighbour ? (atEnd ? edge.feet.back() : edge.feet[0]).on : nullptr;
        };
        // Crease and tangent hold for an edge as a whole, so two that differ can't become one.
        if (a == b || one.isCrease != other.isCrease || one.isTangent != other.isTangent ||
            !bendAsOne(neighbourAt(one, aEnds), neighbourAt(other, bEnds), vertex.at, length))
            continue;
        Vector in = derivativesAt(*one.curve, aEnds)[1], out = derivativesAt(*other.curve, bEnds)[1];
        // Turned so that one leads into the vertex and the other out of it, whichever way the
        // edges run.
        if (!aEnds) in = -in;
        if (bEnds) out = -out;
        // Written as a negation so that a derivative of length zero fails it too, which also keeps
        // the division below from a zero.
        if (!(dot(in, out) > kRunsOn * in.length() * out.length())) continue;
        // Shares the parameter by speed, so that the joined curve doesn't jump in speed: 30 and 10
        // give 0.75, and 30 / 0.75 = 10 / 0.25 = 40.
        const double middle = 1 / (1 + out.length() / in.length());
        const Side both{{{a, !aEnds, 0, 1, 0, middle}, {b, bEnds, 0, 1, middle, 1}}};
        Edge whole = one;
        whole.curve = lightened(graph.curveOf(both), tolerance);
        whole.vertices[0] = one.vertices[!aEnds], whole.vertices[1] = other.vertices[!bEnds];
        whole.length = one.length + other.length;
        whole.curves.insert(other.curves.begin(), other.curves.end());
        if (whole.neighbour) whole.findFeet(drawn);
        if (one.source == other.source) takeStretches(whole, one, other);
        // The joined edge takes the place of the first. The second is just marked until the end,
        // because ends refer to edges by number.
        graph.edges[a] = whole, isGone[b] = true;
        vertex.ends.clear();
        // The whole starts at the far vertex of the first edge and ends at that of the second, so
        // the ends noted there have to follow, in direction and in number.
        for (auto& [edge, isEnd] : graph.vertices[whole.vertices[0]].ends)
            if (edge == a && isEnd == !aEnds) isEnd = false;
        for (auto& [edge, isEnd] : graph.vertices[whole.vertices[1]].ends)
            if (edge == b && isEnd == !bEnds) edge = a, isEnd = true;
    }
    size_t i = 0;
    std::erase_if(graph.edges, [&](const Edge&) { return isGone[i++]; });
}

}  // namespace

// Finds where the curves meet, cuts them there into edges, joins edges that run alike, and then
// removes loose ends and needless vertices. Curves are numbered as the smoothed sources on the
// way; origins lead back to the given ones.
Graph graphOf(const std::vector<Source>& whole, double gap) {
    Graph graph;
    const SmoothSources smooth(whole, gap);
    const std::vector<Source>& sources = smooth.sources;
    std::vector<double> fine;
    for (const Source& its : sources) fine.push_back(exactGap(gap, *its.curve) / 10);
    const double finest = fine.empty() ? gap : std::ranges::min(fine);
    std::vector<std::unique_ptr<DrawnCurve>> drawn(sources.size());
    // Each task fills its own slot. The curves are held by pointer and live until this function
    // returns, as the pieces refer to them.
    qxUtil::parallelFor(sources.size(), 1,
                        [&](size_t i) { drawn[i] = std::make_unique<DrawnCurve>(sources[i], fine[i], gap); });
    std::vector<std::vector<Break>> breaks = findMeetings(drawn, graph, gap);
    for (size_t i = 0; i < drawn.size(); ++i)
        for (const Break& its : breaks[i]) {
            const zq_spline& curve = *drawn[i]->quintic;
            const double share = (its.t - curve.start()) / (curve.end() - curve.start());
            // A meeting at a joint counts for both origins: with stretches from 0 to 0.4 and from
            // 0.4 to 1, one at 0.4 gets both numbers.
            for (const Origin& origin : smooth.origins[i])
                if (share > origin.start - kSamePlace && share < origin.end + kSamePlace)
                    graph.vertices[its.vertex].sources.push_back(origin.number);
        }

    // The first curve with a neighbour that can be evaluated sets the place of the vertex, and
    // later ones leave it. This has to precede the cutting, which pulls curves to these places.
    std::vector<bool> isOnSurface(graph.vertices.size());  // or the patchwork would leave that there
    for (size_t i = 0; i < drawn.size(); ++i)
        for (const Break& its : breaks[i])
            if (sources[i].neighbour && !isOnSurface[its.vertex])
                isOnSurface[its.vertex] = drawn[i]->at(its.t, graph.vertices[its.vertex].at.data());

    std::vector<std::vector<Piece>> cut(drawn.size());
    qxUtil::parallelFor(drawn.size(), 1,
                        [&](size_t i) { cut[i] = cutCurve(*drawn[i], breaks[i], graph, fine[i]); });
    std::vector<Piece> pieces;
    for (size_t i = 0; i < drawn.size(); ++i)
        for (Piece& piece : cut[i]) piece.curve = i, pieces.push_back(std::move(piece));
    // Edges on neighbours have to stay there, to the last digit.
    const bool hasNeighbours = std::ranges::any_of(sources, [](const Source& its) { return its.neighbour; });
    fitHalvesAlike(pieces, graph.vertices, hasNeighbours ? 0 : finest, [&](Piece& piece) {
        piece.edge.curve = lightened(std::move(piece.quintic), fine[piece.curve], std::move(piece.place));
    });
    std::vector<std::vector<int>> at(graph.vertices.size());
    // One after the other, because each edge is compared with those already in the graph.
    for (Piece& piece : pieces) {
        Edge& edge = piece.edge;
        const Source& source = sources[piece.curve];
        smooth.settle(edge, piece.curve);
        edge.neighbour = source.neighbour;
        edge.isCrease = source.isCrease, edge.isTangent = source.isTangent;
        edge.findLength();
        if (edge.neighbour) edge.findFeet(whole);
        if (Edge* same = sameEdge(graph, at, edge, gap)) {
            const bool isCrease = same->isCrease || edge.isCrease,
                       isTangent = same->isTangent || edge.isTangent;
            // Taken out first, since the edge that holds them may be replaced two lines on.
            std::set<int> curves = std::move(same->curves);
            curves.insert(edge.curves.begin(), edge.curves.end());
            // The replacement may run the other way, but has the same two vertices, so the lists
            // of edges at them stay right.
            if (edge.neighbour && !same->neighbour) *same = std::move(edge);  // it knows more
            same->curves = std::move(curves);
            same->isCrease = isCrease, same->isTangent = isTangent;
            continue;
        }
        for (const int v : edge.vertices) at[v].push_back(static_cast<int>(graph.edges.size()));
        graph.edges.push_back(std::move(edge));
    }
    // Before dissolving: a junction of three that loses a loose end has two ends left, and may
    // then vanish as well.
    dropLooseEnds(graph);
    dissolve(graph, whole, finest);
    // Appended last, so that the vertex numbers in the edges stay valid and the joints take no
    // part in the steps above.
    graph.vertices.insert(graph.vertices.end(), smooth.joints.begin(), smooth.joints.end());
    return graph;
}

}  // namespace curvenet
