/*
 * Measures the gaps, angles and differences in bend that are left where surfaces meet along the
 * curves of a graph. measureEdges gathers the face sides that run along each curve, prepares one
 * result per curve and measures them in parallel. Each task walks along its curve, lets
 * groundBeside find the place on every patch's border next to it, compares the first of these with
 * the others, and keeps the largest deviations. Surfaces and the graph's faces need the same
 * order, as one index serves for both.
 */
#include "shapes/networks/edge_measure.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <unordered_map>

#include "base/os/tasks.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surfaces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// A patch beside a stretch of the curve.
struct Use {
    int face, side;
    const Part* part;
    bool isWoven;  ///< parameters run as its whole grid has them, not as the side does

    // A part owns its end but not its start, so that a place between two parts counts once: of 0
    // to 0.5 and 0.5 to 1, the first has 0.5. Only 0 itself goes to the part starting there.
    bool covers(double t) const { return t <= part->to && (t > part->from || (t == 0 && part->from == 0)); }
};

/// One of the surfaces that meet at a place of the curve.
struct Ground {
    JointGround its;
    Vector inwards;  ///< where it lies, seen from the curve; 0 where it goes on behind that
};

/// The place of the surface's edge next to a point of the curve.
std::optional<Ground> groundBeside(const zq_surface& surface, const Use& use, double share, const Point& at) {
    const int side = use.side;
    // Sides go round the patch, 0 and 2 along u, 1 and 3 along v, the last two backwards. On side
    // 2 a share of 0.25 is thus three quarters along u, at the end of v.
    const bool alongU = side % 2 == 0, isBack = side > 1;
    const auto &along = alongU ? surface.u : surface.v, &across = alongU ? surface.v : surface.u;
    const bool atEnd = side == 1 || side == 2;
    double uv[2];
    double &t = uv[!alongU], P[4];
    t = std::lerp(along.start(), along.end(), isBack ? 1 - share : share);
    uv[alongU] = atEnd ? across.end() : across.start();
    if (use.isWoven)
        zq_cls_pt_bs(ZqOwned<zq_spline>(zq_bs_srf_u_v(alongU, uv[alongU], &surface)).get(), at.data(), &t);
    Vector d[2];
    constexpr int kSteps = 4;  // parameters hardly differ from those of the side
    constexpr double kPoint = 1e-6;
    // Each step moves t by what is missing along the border. The last pass only evaluates, so that
    // P and d belong to the final t. A border shrunk to a point stops it before the division.
    for (int step = 0; step <= kSteps; ++step) {
        if (zq_eval2_1(uv[0], uv[1], &surface, P, d[0].data(), d[1].data()) != 0) return std::nullopt;
        const Vector& way = d[!alongU];
        if (step == kSteps || !(way.length() > kPoint * d[alongU].length())) break;
        t = std::clamp(t + dot(at - Point(P), way) / way.length2(), along.start(), along.end());
    }
    // Where a smooth side has a corner of a patch, or sides touch, that has no normal to speak of.
    constexpr double kNoCorner = 0.05;
    const auto [less, more] = std::minmax({d[0].length(), d[1].length()});
    if (less < kPoint * more || cross(d[0], d[1]).length() < kNoCorner * less * more) return std::nullopt;
    const std::optional<JointGround> ground = groundOn(surface, uv, JointOrder::Curvature);
    if (!ground) return std::nullopt;
    // The derivative across points to growing parameters, which at the far sides is out of the
    // patch, hence the sign.
    return Ground{*ground, atEnd ? -d[alongU] : d[alongU]};
}

JointDeviation between(const Ground& one, const Ground& other, const Vector& way, double length) {
    JointDeviation off;
    off.gap = distance(one.its.place, other.its.place);
    const Vector &n = one.its.normal, &m = other.its.normal;
    off.angle = std::asin(std::min(1., cross(n, m).length()));
    Vector across = cross(n, way);
    if (!across.normalize()) return off;
    // The sine can't tell a smooth joint from a fold. Surfaces on the same side of the curve are
    // folded, so 0.1 becomes 3.04.
    if (dot(one.inwards, across) * dot(other.inwards, across) > 0) off.angle = std::numbers::pi - off.angle;
    const SurfaceHeight &a = one.its.height,
                        b = dot(n, m) < 0 ? other.its.height.fromBehind() : other.its.height;
    constexpr double kFlat = 100;  // lengths
    // The difference is relative to the strongest bend: 0.5 against 0.4 gives 0.2 if nothing bends
    // more. The floor keeps nearly flat surfaces from showing large values.
    off.curvature = std::abs(dot(a.second(across) - b.second(across), across)) /
                    std::max({a.strongest(), b.strongest(), 1 / (kFlat * length)});
    return off;
}

void measure(std::span<const NetworkFace> surfaces, const Edge& edge, const std::vector<Use>& uses,
             NetworkEdge& made) {
    constexpr int kPlaces = 12;
    double length = 0;
    for (int k = 0; k < kPlaces; ++k)
        length += derivativesAt(*edge.curve, (k + 0.5) / kPlaces)[1].length() / kPlaces;
    const auto take = [&](const JointDeviation& off) {
        made.left.gap = std::max(made.left.gap, off.gap);
        made.left.angle = std::max(made.left.angle, off.angle);
        made.left.curvature = std::max(made.left.curvature, off.curvature);
    };
    for (int k = -1; k <= kPlaces; ++k) {
        // Takes both ends and the middles of twelve parts: k = -1 gives -0.04, which is clamped to
        // 0.
        const double t = std::clamp((k + 0.5) / kPlaces, 0., 1.);
        const auto curve = derivativesAt(*edge.curve, t);
        const Point at(curve[0]);
        std::vector<Ground> grounds;
        for (const Use& use : uses) {
            if (!use.covers(t)) continue;
            const auto ground = groundBeside(*surfaces[use.face].surface, use, use.part->shareAt(t), at);
            if (!ground) continue;
            made.left.gap = std::max(made.left.gap, distance(ground->its.place, at));
            grounds.push_back(*ground);
        }
        if (edge.neighbour && grounds.size() == 1)
            grounds.push_back({edge.groundAt(t, JointOrder::Curvature), {}});
        made.isJoint |= grounds.size() > 1;
        for (size_t i = 1; i < grounds.size(); ++i) take(between(grounds[0], grounds[i], curve[1], length));
    }
}

}  // namespace

std::vector<NetworkEdge> measureEdges(const Graph& graph, std::span<const NetworkFace> surfaces,
                                      std::span<const int> numbers) {
    // Along a crease each face has an edge of its own, but the curve is the same.
    std::unordered_map<const zq_spline*, std::vector<Use>> uses;
    for (size_t f = 0; f < surfaces.size(); ++f)
        for (int side = 0; surfaces[f].surface && side < 4; ++side)
            for (const Part& part : graph.faces[f].sides[side].parts)
                uses[graph.edges[part.edge].curve.get()].push_back(
                    {static_cast<int>(f), side, &part, graph.faces[f].woven != nullptr});
    std::unordered_map<const zq_spline*, int> sheets;
    for (const Edge& edge : graph.edges) ++sheets[edge.curve.get()];
    std::vector<const Edge*> edges;
    std::vector<std::vector<Use>> beside;
    std::vector<NetworkEdge> made;
    for (const Edge& edge : graph.edges) {
        // Extracting takes the uses away, so the first edge with a curve gets the patches of all
        // that share it, and the later ones are skipped, as are edges without a surface.
        auto its = uses.extract(edge.curve.get());
        if (its.empty()) continue;
        edges.push_back(&edge), beside.push_back(std::move(its.mapped()));
        made.push_back({edge.source < 0 || numbers.empty() ? -1 : numbers[edge.source],
                        Point(derivativesAt(*edge.curve, 0)[0]), Point(derivativesAt(*edge.curve, 1)[0])});
        made.back().isCrease = sheets[edge.curve.get()] > 1;
    }
    // Each task writes to its own result only, and the vectors no longer grow, so references into
    // them hold.
    qxUtil::parallelFor(made.size(), 4, [&](size_t i) { measure(surfaces, *edges[i], beside[i], made[i]); });
    return made;
}

}  // namespace curvenet
