/*
 * Finds the sharp edge that a rounded band of a mesh replaces, and shows it with its helper
 * curves. A run turns the guide, or else a way along the bend between the picked points, into a
 * curve in the world, moves it into the mesh's space and centres it on the band where that
 * succeeds. Sections taken along this curve give corners, and the edge is laid through them,
 * smooth or straight. The radius law is read through one object that all these steps share.
 * Results go back into the world before they are shown, except the tangents, which are kept as
 * shapes.
 */
#include "commands/meshes/find_sharp_edge.h"

#include <algorithm>
#include <cmath>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/meshes/mesh_input.h"
#include "commands/progress.h"
#include "commands/trim/absent.h"
#include "construction/contacts/contact_chain.h"
#include "display/entities/displayables.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "meshes/bending.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/median.h"
#include "scene/look/display_modes.h"
#include "scene/places/world_matrices.h"
#include "shapes/drawn/point_fit.h"
#include "shapes/flanks/band_tube.h"
#include "system/user_messages.h"

using qxLinear::Point;

namespace {

const CommandRow row(FindSharpEdge::kNumber, kPlainCommand, makeCommand<FindSharpEdge>);

ZqOwned<zq_spline> straightThrough(const std::vector<Point>& points) {
    zq_cpl list;
    for (const Point& point : points) zq_cpl_app_pt(&list, point.data());
    ZqOwned<zq_spline> line(points.size() < 2 ? nullptr : zq_bs_linear(&list));
    if (!line) return nullptr;
    zq_bs_chv_ln01(line.get());
    zq_bs_make_rat(line.get());
    return line;
}

// Points whose first and last are exactly equal count as a ring and get at least 8 spans: 1
// becomes 8, while 12 stays 12. Fewer than two points give null.
ZqOwned<zq_spline> smoothNear(const std::vector<Point>& points, int degree, int spans) {
    if (points.size() < 2) return nullptr;
    MO_FitRecord how;
    how.method = FIT_UNIFORM;
    how.degree = degree;
    constexpr int kRing = 8;  // a ring needs some
    how.mostSpans = points.front() == points.back() ? std::max(spans, kRing) : spans;
    ZqOwned<zq_spline> curve = MO_fit_curve_geometry(points, how).curve;
    zq_bs_chv_ln01(curve.get());
    zq_bs_make_rat(curve.get());
    return curve;
}

/// How far the curve leaves the points, where that is more than they scatter themselves. Else 0.
double awayFrom(const zq_spline& curve, const std::vector<Point>& points, double tolerance) {
    std::vector<double> scatter;
    // Scatter is how far each inner point lies from the midpoint of its two neighbours: for (0,0),
    // (1,0.1), (2,0) it is 0.1. Two points or fewer have none, and the result is 0.
    for (size_t i = 2; i < points.size(); ++i)
        scatter.push_back((points[i - 2] + (points[i] - points[i - 2]) / 2 - points[i - 1]).length());
    if (scatter.empty()) return 0;
    double most = 0;
    for (const Point& point : points) {
        double t;
        Point on;
        if (zq_cls_pt_bs(&curve, point.data(), &t) && zq_eval_bs_0(t, &curve, on.data()) == 0)
            most = std::max(most, distance(on, point));
    }
    constexpr double kScattered = 6;
    // The median keeps a few outliers from raising the limit. With a median of 0.01 and a
    // tolerance of 0.001 the limit is 0.061: a distance of 0.05 gives 0, one of 0.08 is returned
    // as it is.
    return most > kScattered * nurbs::median(std::move(scatter)) + tolerance ? most : 0;
}

/// From point to point where the mesh bends most, in its own space.
std::vector<Point> wayAlongBend(const ReadMesh& input, const std::vector<Point>& points, double radius) {
    const qxGeom::MeshBending bending(input.mesh(), input.places(), 0.4 * radius);
    std::vector<int32_t> corners;
    std::vector<Point> feet;
    for (const Point& point : points) {
        qxGeom::MeshCoordinate place;
        // One point without a place on the mesh empties the whole way, so the caller gets no curve
        // at all.
        if (!meshClosestPoint(input.mesh(), input.sorted().tree, point.data(), HUGE_VAL, place)) return {};
        const auto corner = std::ranges::max_element(place.weights) - place.weights;
        corners.push_back(input.mesh().triangles[place.triangle][corner]);
        feet.emplace_back(place.point);
    }
    // It leads over the points themselves: corners of large triangles are far from them.
    std::vector<Point> way{feet[0]};
    for (size_t i = 1; i < corners.size(); ++i) {
        // The ends of a part are mesh corners, so they are dropped and the foot of the point is
        // put in their stead. A part of five points adds its three inner ones and the foot, a part
        // of one or two only the foot, an empty one nothing.
        const std::vector<Point> part = bending.wayAlong(corners[i - 1], corners[i], 2 / radius);
        if (part.size() > 2) way.insert(way.end(), part.begin() + 1, part.end() - 1);
        if (!part.empty()) way.push_back(feet[i]);
    }
    return way;
}

/// The law along the guide, whose shares are the parameters where no rails say otherwise.
class RadiusAlong {
 public:
    // With rails, a sample's parameter is a fraction along them; the point there is projected onto
    // the guide to get its share. On a guide from 2 to 6, a foot at 3 gives 0.25. Where there is
    // no such point, the sample's own parameter is the share.
    RadiusAlong(const MO_ValueLaw& law, const MoMultiContact& rails, const zq_spline& guide, double scale)
        : m_guide(guide), m_scale(scale) {
        for (const MO_ValueLaw::Sample& sample : law.samples) {
            double share = sample.parameter, t;
            if (const auto at = rails.empty() ? std::nullopt : rails.pointAtFraction(sample.parameter))
                if (zq_cls_pt_bs(&guide, at->data(), &t))
                    share = (t - guide.start()) / (guide.end() - guide.start());
            m_law.add(share, sample.value);
        }
        m_law.buildSpline(false);
    }
    // Takes a parameter of the guide and gives the radius in the mesh's units. Beyond the first
    // and last sample the law is held at its end values; without a spline the radius is 0.
    double operator()(double t) const {
        const zq_spline* function = m_law.spline();
        if (!function) return 0;
        double value[4] = {};
        const double share = (t - m_guide.start()) / (m_guide.end() - m_guide.start());
        zq_eval_bs_0(std::clamp(share, function->start(), function->end()), function, value);
        return value[0] * m_scale;
    }

 private:
    // Only a reference, read again at each call: the guide has to outlive this object and keep its
    // parameter range.
    const zq_spline& m_guide;
    const double m_scale;
    MO_ValueLaw m_law;
};

}  // namespace

template class CommandOf<FindSharpEdge>;

void FindSharpEdge::showOrRemove(Output<Dag_node*>& output, ZqOwned<zq_spline> curve, const char* name,
                                 bool isHidden) {
    // A null curve takes away what an earlier run had shown. Hiding happens only when the node is
    // new, so a helper that the user has made visible stays so in later runs.
    if (!curve) return MO_put_away(output);
    const bool isNew = !output.value;
    show(output, curve.release(), name);
    if (isNew && isHidden) DU_hide_node(output);
}

int FindSharpEdge::run() {
    std::vector<Point> inWorld;
    for (const auto& point : points)
        if (Point at; point->position(at.data())) inWorld.push_back(at);
    const auto showThrough = [&] {
        showOrRemove(through, straightThrough(inWorld), "featureHelperLQ", true);
    };
    if (joinsPointsOnly) return showThrough(), 0;

    const ReadMesh input(mesh, 0);  // the whole mesh: its edges lie in what may have been cut off since
    if (!input) return showThrough(), 1;
    qxUtil::Progress* const progress = MO_cmd_progress();
    // Factor from lengths in the world to lengths in the mesh's space, where bending, sections and
    // tube are computed.
    const double scale = MO_matrix_scale_length(input.toMesh(), 1, false);
    // A copy, as it is transformed in place further down.
    ZqOwned<zq_spline> way = guide ? MO_copy_world_spline(*guide) : nullptr;
    // The picks go into the mesh's space for the search, and what is found comes back, so that the
    // way is in the world here just as a guide is. Two picks give three spans.
    if (!guide && inWorld.size() >= 2) {
        std::vector<Point> picked;
        for (const Point& point : inWorld) picked.push_back(point * input.toMesh());
        std::vector<Point> found = wayAlongBend(input, picked, radius.maxValue() * scale);
        for (Point& point : found) point = point * input.toWorld();
        way = smoothNear(found, 5, int(inWorld.size()) + 1);
    }
    if (!way) {
        showThrough();
        showOrRemove(along, nullptr, "featureApprox", true);
        showOrRemove(edge, nullptr, "theoretical", false);
        return findsEdge ? 1 : 0;
    }
    // This has to come before the way is moved into the mesh's space, as the points on the rails
    // are projected onto it in the world.
    const RadiusAlong radiusAlong(radius, MoMultiContact(rails), *way, scale);
    MO_transform_zq_spline(input.toMesh(), way.get());
    const ZqOwned<zq_spline> middle =
        MS_middle_of_band(input.sorted(), input.places(), *way, std::cref(radiusAlong), progress);
    const zq_spline& led = middle ? *middle : *way;
    // Only a way found from picks is shown. With a guide this stays null, which removes an earlier
    // "featureApprox".
    ZqOwned<zq_spline> traced(guide ? nullptr : zq_bs_copy(&led));
    if (traced) {
        MO_transform_zq_spline(input.toWorld(), traced.get());
        zq_bs_make_rat(traced.get());
    }
    std::vector<EdgeSection> sections;
    if (findsEdge && !MO_cmd_is_stopped())
        sections =
            MS_find_sharp_edge(input.sorted(), input.places(), led, std::cref(radiusAlong), *this, progress);
    // No output has been touched up to here, so a stopped run leaves the earlier results as they
    // were.
    if (MO_cmd_is_stopped()) return kStopped;
    showThrough();
    showOrRemove(along, std::move(traced), "featureApprox", true);
    if (!findsEdge) {
        showOrRemove(edge, nullptr, "theoretical", false);
        return 0;
    }

    std::vector<Point> corners;
    std::vector<ZqOwned<zq_spline>> drawn;
    // A section without a corner adds nothing to the edge, but its flanks are still drawn.
    for (const EdgeSection& section : sections) {
        if (section.corner) corners.push_back(*section.corner * input.toWorld());
        for (const ZqOwned<zq_spline>& flank : section.flanks) {
            if (!showsFlanks || !flank) continue;
            drawn.emplace_back(zq_bs_copy(flank.get()));
            MO_transform_zq_spline(input.toWorld(), drawn.back().get());
        }
    }
    showIn(flanksGroup, "crossCurves", flanks, std::move(drawn), "crossCurve");
    ZqOwned<zq_spline> found = isSmooth ? smoothNear(corners, degree, spans) : straightThrough(corners);
    const bool isFound = found != nullptr;
    // Measured before the curve is handed over in the next step.
    const double off = isFound ? awayFrom(*found, corners, tolerances.gap) : 0;
    showOrRemove(edge, std::move(found), "theoretical", false);

    tangents.clear();
    if (keepsTangents) {
        // The tube has the law's radius around the same curve that led the sections; the lines
        // where it meets the mesh become the tangents.
        const qxGeom::CompactMesh tube = MS_band_tube(led, std::cref(radiusAlong));
        const qx::BoxTree tree = meshOctree(tube);
        std::vector<qxGeom::MeshLine> lines;
        for (const qxGeom::MeshChain& chain : meetMeshes(input.sorted(), {tube, tree}, {}, 0)) {
            qxGeom::MeshLine& line = lines.emplace_back();
            for (const auto& point : chain.points) line.push_back(point.first);
        }
        for (ZqOwned<zq_spline>& curve : input.curvesAlong(lines, tolerances.gap))
            tangents.emplace_back(std::move(curve));
    }
    if (off > 0) api_prompt_printf("The edge is off by %.3g: it needs more spans.", off);
    // Fewer than two corners give no edge and status 1. An edge that is too far off is shown all
    // the same, with kTooFar.
    return !isFound ? 1 : off > 0 ? kTooFar : 0;
}

void FindSharpEdge::onLeaving() {
    // The nodes are noted first, because the edit below clears the outputs. They are removed only
    // once the command no longer refers to them.
    std::vector<Dag_node*> hidden = {through};
    if (!keepsAlong)
        hidden.push_back(along);
    else if (along)
        DU_show_node(along);
    MO_cmd_edit(command(), [&](BaseCommand& object) {
        auto& its = static_cast<FindSharpEdge&>(object);
        its.through.value = nullptr;
        if (!keepsAlong) its.along.value = nullptr;
        return true;
    });
    for (Dag_node* node : hidden)
        if (node) command_fields::remove(node);
}

// During undo the points are left alone. Otherwise all entries of the displayable are erased, and
// the result is true only if there was one and at least two points remain: of three different
// points one may go, of two none.
bool FindSharpEdge::onDisplayableDeleted(VO_Displayable* displayable) {
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(),
                       [=](BaseCommand& object) {
                           auto& its = static_cast<FindSharpEdge&>(object).points;
                           return std::erase(its, Input<VO_Displayable*>(displayable)) > 0;
                       }) &&
           points.size() >= 2;
}
