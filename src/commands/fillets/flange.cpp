#include "commands/fillets/flange.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "application/tolerances.h"
#include "commands/fillets/chain_lines.h"
#include "commands/registry.h"
#include "commands/trim/trim_surface.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/project.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Vector;

namespace {

const CommandRow tubeFlange(TubeFlange::kNumber, kMakesSurfaces, makeCommand<TubeFlange>);
const CommandRow filletFlange(FilletFlange::kNumber, kMakesSurfaces | kDrawsOnSurfaces,
                              makeCommand<FilletFlange>);
const CommandRow tubularOffset(TubularOffset::kNumber, kMakesSurfaces | kDrawsOnSurfaces,
                               makeCommand<TubularOffset>);

constexpr double kDegrees = std::numbers::pi / 180;

std::vector<Dag_node*> thoseThere(std::initializer_list<Dag_node*> nodes) {
    std::vector<Dag_node*> there(nodes);
    std::erase(there, nullptr);
    return there;
}

}  // namespace

// ---- Rolled edges

int TubeFlange::validate() const {
    return edges.empty() || radius.samples.empty() ? -5 : CommandOf::validate();
}

int TubeFlange::run() {
    const ChainLines lines(edges);
    const MoMultiContact& chain = lines.chain();
    if (!chain.isComplete() || !chain.isSmooth() || chain.anyFreeCurve()) return 1;
    FlangeOptions options = lines.options(control, {&radius, &angle, &length});
    if (hasRange) options.from = from, options.to = to, options.isClosed = false;
    RolledEdge made = MS_roll_edge(lines.whole(), lines.law(radius, 1), lines.law(angle, 90, kDegrees),
                                   makesSheet ? lines.law(length, 0) : MS_even_law(0), isTurned,
                                   goesByDirection ? partingLine.law(picked) : DirectionLaw(), options);
    if (!made.roll) return 1;
    for (zq_surface* surface : {made.roll.get(), made.sheet.get()}) control.raiseDegrees(surface);
    show(roll, made.roll.release(), "tube");
    if (!show(sheet, made.sheet.release(), "flange"))
        command_fields::remove(std::exchange(sheet.value, nullptr));
    gather(group, thoseThere({roll, sheet}), "Tube_Flange");
    return 0;
}

// ---- Fillets with a flange

int FilletFlange::validate() const {
    return edges.empty() ? -5 : CommandOf::validate();
}

int FilletFlange::run() {
    leaveTrimEdges();
    const ChainLines lines(edges, onPanel);
    const MoMultiContact& chain = lines.chain();
    if (!chain.isComplete() || !chain.isSmooth() || chain.anyFreeCurve()) return IsIncomplete;
    const Joint line = lines.whole();
    FilletOptions options = settings.options();
    if (!settings.hasExplicitControl) options.mostSpans = lines.spanLimit(options.mostSpans);
    // A centre radius with a form factor counts more than a lone sample.
    const bool hasLaw = radius.samples.size() > (settings.parameterType == 1 ? 1 : 0);
    const FlangeLaw radii = hasLaw ? lines.law(radius, options.radius) : MS_even_law(options.radius),
                    flangeLength = makesFlange ? lines.law(length, options.radius) : MS_even_law(0);
    WallTask task;
    task.angle = MS_even_law(angle * kDegrees), task.isTurned = isTurned;
    if (!standsOnSurface) task.pull = pull.law(picked), task.lean = WallTask::Lean::Draft;
    const double room = MS_room_for_fillet(line, task, 1);
    task.length = [&](double share) { return room * radii(share) + flangeLength(share); };
    const FlangeOptions wallOptions = lines.options({}, {&radius, &length});
    ZqOwned<zq_surface> stands = MS_wall(line, task, wallOptions);
    if (!stands && task.lean == WallTask::Lean::Draft) {  // an edge that is steeper than the wall
        task.lean = WallTask::Lean::Across;
        stands = MS_wall(line, task, wallOptions);
    }
    const auto middle = MS_wall_line(line, task, 0.5, wallOptions.side);
    const auto ground = line ? line.at(0.5, JointOrder::Tangent) : std::nullopt;
    if (!stands || !middle || !ground) return HasNoWall;

    // The fillet lies on the side of the panel on which the wall stands.
    const bool isBelow = dot((*middle)[1] - (*middle)[0], ground->normal) < 0;
    const PickedSide side(MO_surfaces_below(edges), onPanel, isBelow);
    if (!side.isUsable()) return IsIncomplete;
    const bool isBehind = MS_lies_behind(line, *stands, wallOptions.side);
    const double size = options.radius = radii(0.5);
    if (radius.samples.size() > 1) {
        options.law = [=](double share) { return radii(share) / size; };
    }
    auto made = MS_fillet_wall(side.faces(), *stands, isBehind, 0, flangeLength, options);
    if (!made) return HasNoFillet;
    if (hasOwnWay && makesFlange) {
        WallTask own;
        own.angle = MS_even_law(way.angle * kDegrees);
        const Vector off = isBelow ? -ground->normal : ground->normal;
        if (way.goesByDirection) own.pull = way.direction.law(picked, MS_even_direction(off));
        made = MS_lead_flange(side.faces(), made->fillet, *stands, own, flangeLength, options);
        if (!made) return HasNoFlange;
    }
    SurfaceEnds ends = MO_panel_ends(side, made->fillet);
    const auto put = [&](Output<Dag_node*>& output, ZqOwned<zq_surface> surface, const char* name) {
        if (surface) surface = settings.clipped(std::move(surface)), settings.raiseDegrees(*surface);
        if (!show(output, surface.release(), name))
            command_fields::remove(std::exchange(output.value, nullptr));
    };
    put(fillet, std::move(made->fillet.surface), "Fillet");
    put(flange, std::move(made->flange), "Flange");
    if (!showsWall || !show(wall, zq_copy(stands.get()), "wall"))
        command_fields::remove(std::exchange(wall.value, nullptr));
    gather(group, thoseThere({fillet, flange, wall}), "Fillet_Flange");
    showEnds(onPanel, std::move(ends), settings.trim);
    return 0;
}

// ---- Tubes

int TubularOffset::validate() const {
    return edges.empty() || radius.samples.empty() ? -5 : CommandOf::validate();
}

namespace {

/// Where a surface runs into tubes. What lies outside of them stays.
void addMeetings(Dag_node* node, const std::vector<Output<MO_Curve_on_Surface*>>& drawn,
                 const std::vector<ZqOwned<zq_surface>>& tubes, SurfaceEnds& ends) {
    const ZqOwned<zq_surface> surface = MO_copy_world_surface(node);
    std::vector<Output<MO_Curve_on_Surface*>> own;
    std::ranges::copy_if(drawn, std::back_inserter(own),
                         [&](const auto& curve) { return curve.value && curve->surfaceNode == node; });
    const auto faces = MO_faces_to_draw_with(node, own);
    for (const auto& tube : tubes) {
        UvCurves here, there;
        if (!surface || !MO_intersect_surfaces(*surface, *tube, get_crv_fit_tolerance(), here, there))
            continue;
        for (size_t i = 0; i < here.size(); ++i)
            for (const CurveStretch& part :
                 MO_meeting_within_faces(faces.get(), *here[i].spline, nullptr, *there[i].spline)) {
                ZqOwned<zq_spline> curve(zq_bs_trim(part.from, part.to, here[i].spline.get()));
                const CosInside inside = MO_inside_of_body(*tube, *surface, *curve);
                double uv[4];
                if (inside == CosInside::Unknown ||
                    zq_eval_bs_1(std::midpoint(curve->start(), curve->end()), curve.get(), uv, uv + 2) != 0)
                    continue;
                constexpr double kBeside = 1e-3;
                const double size =
                    kBeside *
                    std::min(surface->u.end() - surface->u.start(), surface->v.end() - surface->v.start()) /
                    std::hypot(uv[2], uv[3]) * (inside == CosInside::Left ? 1 : -1);
                SurfaceEnd& end = ends[node];
                end.behind.emplace_back(uv[0] + size * uv[3], uv[1] - size * uv[2]);
                end.curves.push_back({std::move(curve), inside});
            }
    }
}

}  // namespace

int TubularOffset::run() {
    leaveTrimEdges();
    const ChainLines lines(edges, onSurfaces);
    if (!lines.chain().isComplete() || lines.chain().anyFreeCurve()) return 1;
    const FlangeLaw radii = lines.law(radius, 1);
    std::vector<ZqOwned<zq_surface>> made;
    for (const ChainStretch& stretch : lines.betweenCorners(control, {&radius})) {
        made.push_back(MS_offset_tube(stretch.line, stretch.part(radii), aside, isFlipped ? -above : above,
                                      stretch.options));
        if (!made.back()) return 1;
        control.raiseDegrees(made.back().get());
    }
    SurfaceEnds ends;
    std::vector<Input<Dag_node*>> met = MO_surfaces_below(edges);
    met.insert(met.end(), others.begin(), others.end());
    // Tubes that only touch their panel end nothing.
    if (trim != EndTrim::None && std::abs(above) < 1)
        for (Dag_node* node : met) addMeetings(node, onSurfaces, made, ends);
    showAll(tubes, std::move(made), "Tube");
    gather(group, {tubes.begin(), tubes.end()}, "Tube");
    showEnds(onSurfaces, std::move(ends), trim);
    return 0;
}
