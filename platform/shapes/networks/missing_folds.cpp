// Edges that a drawing leaves out: where curves have corners, the sheet between them folds from one to the next.
#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

#include "nurbs/curves/conics.h"
#include "nurbs/curves/queries.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/even_speed.h"
#include "shapes/networks/graph.h"
#include "shapes/networks/walked_loops.h"

using qxLinear::Vector;

namespace curvenet {
namespace {

using End = std::pair<int, bool>;  ///< an edge, and whether it ends there

constexpr double kSmooth = 0.999;

/// Where a curve turns, and nothing else comes there.
struct Corner {
    Vector at, in, out;

    /// What only turns within its own outline, as that of a flat plate, is no end of a fold.
    bool isLeftBy(const Vector& way) const {
        constexpr double kClearly = 0.5;
        return std::abs(dot(unit(cross(in, out)), unit(way))) > kClearly;
    }
    bool belongsTo(const Corner& other) const {
        const Vector way = other.at - at;
        return isLeftBy(way) && other.isLeftBy(way) && dot(unit(out - in), unit(other.out - other.in)) > 0;
    }
};

/// A curve from one crossing to the next.
struct Stretch {
    std::vector<Part> parts;
    std::vector<Corner> corners;     ///< sharp ones, at which it was cut
    std::vector<Corner> allCorners;  ///< with slight ones
    int from, to;

    /// The same whichever way it runs.
    int number() const { return std::min(parts.front().edge, parts.back().edge); }
};
/// Where a fold begins and ends.
using Ends = std::pair<Vector, Vector>;

class Folds {
 public:
    Folds(const Graph& graph, double gap) : m_graph(graph), m_gap(gap), m_facesBeside(graph.edges.size()) {
        // The outline of a plate is none of a sheet's profiles: whoever draws a box begins with these, and with some of its lines.
        for (int face = 0; face < std::ssize(graph.faces); ++face) {
            const bool isFlat = planeOf(graph, graph.faces[face]).length() > 0;
            for (const int edge : edgesRound(graph.faces[face])) {
                m_facesBeside[edge].push_back(face);
                if (isFlat) m_flat.insert(edge);
            }
        }
        for (int edge = 0; edge < std::ssize(graph.edges); ++edge)
            for (const bool isEnd : {false, true})
                if (!cameFrom({edge, isEnd})) m_stretches.push_back(stretchFrom({edge, isEnd}));
    }

    std::vector<ZqOwned<zq_spline>> all() {
        for (const Stretch& one : m_stretches)
            for (const Stretch& other : m_stretches)
                if (&one < &other && !(one.corners.empty() && other.corners.empty()) && isProfile(one) &&
                    isProfile(other))
                    addBetween(one, other);
        return std::move(m_made);
    }

 private:
    int vertexAt(const End& end) const { return m_graph.edges[end.first].vertices[end.second]; }
    /// The same curve before an edge that leaves there, if nothing else meets it.
    std::optional<End> cameFrom(const End& leaving) const {
        const std::vector<End>& ends = m_graph.vertices[vertexAt(leaving)].ends;
        if (ends.size() != 2) return std::nullopt;
        const End& other = ends[ends[0] == leaving];
        const std::set<int>&its = m_graph.edges[other.first].curves,
              &next = m_graph.edges[leaving.first].curves;
        const bool isSame = std::ranges::any_of(its, [&](int curve) { return next.contains(curve); });
        return (isSame || isGable(other, leaving)) && other.first != leaving.first ? std::optional(other)
                                                                                   : std::nullopt;
    }
    /// Two curves meet in a corner that stands upright on the face between them. No smooth face has such a corner.
    bool standsUpright(int vertex) const {
        constexpr double kClearly = 0.5;
        const std::vector<End>& ends = m_graph.vertices[vertex].ends;
        if (ends.size() != 2) return false;
        const Vector in = m_graph.wayFrom(ends[0]), out = m_graph.wayFrom(ends[1]);
        const std::vector<int>& faces = m_facesBeside[ends[0].first];
        return dot(in, out) > -kSmooth && !faces.empty() && std::ranges::all_of(faces, [&](int face) {
                   return std::abs(dot(unit(cross(in, out)), aboveOf(m_graph, m_graph.faces[face]))) <
                          kClearly;
               });
    }
    /// A profile with a corner may be drawn as two curves. Between upright walls nothing tells which corners are its own.
    bool isGable(const End& one, const End& other) const {
        return standsUpright(vertexAt(one)) && !standsUpright(vertexAt({one.first, !one.second})) &&
               !standsUpright(vertexAt({other.first, !other.second}));
    }
    /// Those within its last part.
    void addSlightCorners(Stretch& its) const {
        const Part& part = its.parts.back();
        const zq_spline& curve = *m_graph.edges[part.edge].curve;
        std::vector<double> places = nurbs::kinks(&curve, kSmooth);
        if (part.isReversed) std::ranges::reverse(places);
        for (const double t : places) {
            Vector in = unit(derivativesAt(curve, t, nurbs::Side::Left)[1]),
                   out = unit(derivativesAt(curve, t)[1]);
            if (part.isReversed) std::swap(in, out), in = -in, out = -out;
            its.allCorners.push_back({derivativesAt(curve, t)[0], in, out});
        }
    }
    Stretch stretchFrom(End leaving) const {
        Stretch its{{{leaving.first, leaving.second}}, {}, {}, vertexAt(leaving), -1};
        addSlightCorners(its);
        while (its.parts.size() < m_graph.edges.size()) {
            const End arriving{leaving.first, !leaving.second};
            const std::optional<End> next = cameFrom(arriving);
            if (!next) break;
            const Vector in = -m_graph.wayFrom(arriving), out = m_graph.wayFrom(*next);
            if (dot(in, out) < kSmooth) {
                its.corners.push_back({Vector(m_graph.vertices[vertexAt(arriving)].at.data()), in, out});
                its.allCorners.push_back(its.corners.back());
            }
            its.parts.push_back({next->first, next->second});
            addSlightCorners(its);
            leaving = *next;
        }
        its.to = vertexAt({leaving.first, !leaving.second});
        return its;
    }
    bool isProfile(const Stretch& its) const {
        return std::ranges::none_of(its.parts, [&](const Part& part) { return m_flat.contains(part.edge); });
    }
    /// What leads from one to the other without a corner.
    ZqOwned<zq_spline> lineBetween(int from, int to) const {
        const auto line = std::ranges::find_if(m_stretches, [&](const Stretch& its) {
            return its.from == from && its.to == to && its.parts.size() == 1;
        });
        return line == m_stretches.end() ? nullptr : m_graph.curveOf({line->parts});
    }

    void addBetween(const Stretch& one, const Stretch& other) {
        const std::vector<Ends> folds = foldsBetween(one, other);
        if (folds.empty()) return;
        const ZqOwned<zq_spline> before = lineBetween(one.from, other.from),
                                 behind = lineBetween(one.to, other.to);
        if (!before || !behind || !m_known.insert(std::minmax({one.number(), other.number()})).second) return;
        for (const auto& [from, to] : folds)
            if (auto fold = foldBetween(from, to, *before, *behind)) m_made.push_back(std::move(fold));
    }
    /// They begin on the first one.
    std::vector<Ends> foldsBetween(const Stretch& one, const Stretch& other) const {
        // A corner may face one so slight that its curve runs on there.
        for (const auto corners : {&Stretch::corners, &Stretch::allCorners}) {
            const std::vector<Corner>&from = one.*corners, &to = other.*corners;
            if (from.empty() || !std::ranges::equal(from, to, &Corner::belongsTo)) continue;
            std::vector<Ends> folds;
            for (size_t i = 0; i < from.size(); ++i) folds.emplace_back(from[i].at, to[i].at);
            return folds;
        }
        if (other.allCorners.empty()) return fadingFolds(one, other);
        if (!one.allCorners.empty()) return {};
        std::vector<Ends> folds = fadingFolds(other, one);
        for (auto& [from, to] : folds) std::swap(from, to);
        return folds;
    }
    /// From corners to a curve that has none, as far along it. Where that turns as they do, it goes round them like a cone.
    std::vector<Ends> fadingFolds(const Stretch& sharp, const Stretch& smooth) const {
        constexpr double kMuch = 0.5;  // of a corner
        if (smooth.parts.size() > 1 || !isBorderFacing(sharp, smooth)) return {};
        const ZqOwned<zq_spline> facing = m_graph.curveOf({smooth.parts});
        if (!facing) return {};
        const double turn = angle(derivativesAt(*facing, 0)[1], derivativesAt(*facing, 1)[1]);
        std::vector<double> ways{0};
        for (const Part& part : sharp.parts)
            ways.push_back(ways.back() + EvenSpeed(*m_graph.edges[part.edge].curve).length());
        const EvenSpeed passage(*facing);
        std::vector<Ends> folds;
        for (size_t i = 1; i < sharp.parts.size(); ++i) {
            const Part& part = sharp.parts[i];
            const Vector at(m_graph.vertices[vertexAt({part.edge, part.isReversed})].at.data());
            const auto corner = std::ranges::find(sharp.corners, at, &Corner::at);
            if (corner == sharp.corners.end()) continue;
            const double share = ways[i] / ways.back();
            const Vector to = derivativesAt(*facing, passage.parameterAt(share * passage.length()))[0];
            if (turn > kMuch * angle(corner->in, corner->out) || !corner->isLeftBy(to - at)) return {};
            folds.emplace_back(at, to);
        }
        return folds;
    }
    /// They bound the same face, nothing lies beyond the first one, and the border leads on from there to the other one. Inside of a sheet
    /// nobody knows where its folds end, and the walls between two rings have their own.
    bool isBorderFacing(const Stretch& border, const Stretch& other) const {
        const std::vector<int>& beyond = m_facesBeside[border.parts[0].edge];
        const std::vector<int>& its = m_facesBeside[other.parts[0].edge];
        if (beyond.size() != 1 || std::ranges::find(its, beyond[0]) == its.end()) return false;
        std::vector<int> open{border.from};
        for (std::set<int> known{border.from}; !open.empty();) {
            const std::vector<End>& ends = m_graph.vertices[open.back()].ends;
            open.pop_back();
            for (const End& end : ends) {
                if (m_graph.edges[end.first].source == m_graph.edges[other.parts[0].edge].source) return true;
                const int next = vertexAt({end.first, !end.second});
                if (m_facesBeside[end.first].size() == 1 && known.insert(next).second) open.push_back(next);
            }
        }
        return false;
    }
    /// It bows as the curves on both sides of it do, by the way along these, and more as the nearer one.
    ZqOwned<zq_spline> foldBetween(const Vector& from, const Vector& to, const zq_spline& before,
                                   const zq_spline& behind) const {
        if (isStraight(before) && isStraight(behind))
            return ZqOwned<zq_spline>(zq_bs_line_2pt(from.data(), to.data()));
        const auto bowOf = [](const zq_spline& curve) {
            return [&curve, passage = EvenSpeed(curve)](double share) {
                const Vector start = derivativesAt(curve, 0)[0], end = derivativesAt(curve, 1)[0];
                return derivativesAt(curve, passage.parameterAt(share * passage.length()))[0] - start -
                       share * (end - start);
            };
        };
        const auto bowBefore = bowOf(before), bowBehind = bowOf(behind);
        const auto shareAt = [&](const Vector& end, bool isLast) {
            const double near = (end - derivativesAt(before, isLast)[0]).length(),
                         far = (end - derivativesAt(behind, isLast)[0]).length();
            return near / (near + far);
        };
        const double shares[] = {shareAt(from, false), shareAt(to, true)};
        nurbs::FittedFunction fold;
        fold.degree = 5;
        fold.value = [&](double t, double* out) {
            const double share = std::lerp(shares[0], shares[1], t);
            const Vector place = from + t * (to - from) + (1 - share) * bowBefore(t) + share * bowBehind(t);
            std::copy_n(place.data(), 3, out);
            return true;
        };
        constexpr int kMostSpans = 100;
        std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(fold, m_gap / 10, kMostSpans);
        return ZqOwned<zq_spline>(fitted ? nurbs::asSpline(std::move(*fitted)) : nullptr);
    }

    const Graph& m_graph;
    const double m_gap;
    std::vector<std::vector<int>> m_facesBeside;  ///< of each edge
    std::vector<Stretch> m_stretches;             ///< each of them both ways
    std::vector<ZqOwned<zq_spline>> m_made;
    std::set<int> m_flat;                   ///< edges of flat faces
    std::set<std::pair<int, int>> m_known;  ///< numbers of stretches with folds between them
};

}  // namespace

std::vector<ZqOwned<zq_spline>> missingFolds(const Graph& graph, double gap) {
    return Folds(graph, gap).all();
}

}  // namespace curvenet
