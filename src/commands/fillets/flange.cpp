#include "commands/fillets/flange.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "application/tolerances.h"
#include "commands/fillets/picked_side.h"
#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "display/entities/displayables.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/fillets/surface_blends.h"

using qxLinear::Vector;

namespace {

const CommandRow tubeFlange(TubeFlange::kNumber, kMakesSurfaces, makeCommand<TubeFlange>);
const CommandRow filletFlange(FilletFlange::kNumber, kMakesSurfaces | kDrawsOnSurfaces,
                              makeCommand<FilletFlange>);
const CommandRow tubularOffset(TubularOffset::kNumber, kMakesSurfaces, makeCommand<TubularOffset>);
const CommandRow draft(Draft::kNumber, kMakesSurfaces, makeCommand<Draft>);
const CommandRow panelGap(PanelGap::kNumber, kMakesSurfaces | kDrawsOnSurfaces, makeCommand<PanelGap>);

using Contacts = std::vector<MoContact>;

/// A law's values, which may be angles.
FlangeLaw lawOf(MO_ValueLaw& law, double otherwise, double factor = 1) {
    if (law.samples.size() < 2)
        return MS_even_law(factor * (law.samples.empty() ? otherwise : law.samples[0].value));
    return [values = law.buildSpline(false), factor](double share) {
        double value = 0;
        zq_eval_bs_0(std::clamp(share, values->start(), values->end()), values, &value);
        return factor * value;
    };
}
constexpr double kDegrees = std::numbers::pi / 180;

FlangeOptions optionsFor(const MoMultiContact& chain) {
    FlangeOptions options;
    options.gap = get_crv_fit_tolerance(), options.angle = get_continuity_angle_tolerance();
    options.mostSpans = std::max(1, get_max_surf_spans());
    options.isClosed = chain.isClosedSmooth();
    return options;
}

/// The stretches between the corners of a chain.
std::vector<MoMultiContact> smoothStretches(const MoMultiContact& chain) {
    std::vector<MoMultiContact> stretches;
    for (const MoContact& contact : chain) {
        if (!stretches.empty()) {
            MoMultiContact both;
            both.append(stretches.back().back()), both.append(contact);
            if (both.isSmooth() && both.isContinuous()) {
                stretches.back().append(contact);
                continue;
            }
        }
        stretches.emplace_back().append(contact);
    }
    return stretches;
}

Joint lineAlong(const MoMultiContact& chain) {
    return chainAsNeighbour({chain.begin(), chain.end()});
}

/// What a sheet of its own goes along.
struct Stretch {
    Joint line;
    FlangeOptions options;
    double from = 0, to = 1;  ///< of the whole chain's length

    /// Laws run along the chain, and walls agree in its corners.
    FlangeLaw part(const FlangeLaw& law) const {
        return [law, a = from, b = to](double share) { return law(std::lerp(a, b, share)); };
    }
};
double lengthOf(const Joint& line) {
    double length = 0;
    std::optional<qxLinear::Point> before;
    constexpr int kSteps = 100;
    for (int i = 0; i <= kSteps; ++i) {
        const auto ground = line.at(double(i) / kSteps, JointOrder::Position);
        if (!ground) continue;
        if (before) length += distance(*before, ground->place);
        before = ground->place;
    }
    return length;
}
/// Curves have corners of their own, as a frame that is drawn as one.
std::vector<Stretch> stretchesBetweenCorners(const MoMultiContact& chain) {
    constexpr double kSmooth = 0.99;  // cosine
    std::vector<Stretch> stretches;
    for (const MoMultiContact& smooth : smoothStretches(chain)) {
        const Joint line = lineAlong(smooth);
        FlangeOptions options = optionsFor(smooth);
        std::vector<double> corners;
        double length = 0;
        for (const MoContact& contact : smooth) {
            const zq_spline* curve = contact.isOnSurface() ? contact.uvCurve() : contact.xyzCurve(true);
            if (!curve) continue;
            for (const double t : nurbs::kinks(curve, kSmooth))
                corners.push_back(length + t - curve->start());
            length += curve->end() - curve->start();
        }
        if (!line || corners.empty()) {
            stretches.push_back({line, options});
            continue;
        }
        options.isClosed = false;
        corners.push_back(length);
        double from = 0;
        constexpr double kInside = 1e-9;  // at the corner itself the next side begins
        for (const double to : corners) {
            stretches.push_back({jointPart(line, from / length + kInside, to / length - kInside), options});
            from = to;
        }
    }
    if (stretches.size() < 2) return stretches;
    double whole = 0;
    for (Stretch& stretch : stretches) {
        stretch.from = whole;
        if (stretch.line) whole += lengthOf(stretch.line);
        stretch.to = whole;
    }
    if (whole > 0)
        for (Stretch& stretch : stretches) stretch.from /= whole, stretch.to /= whole;
    return stretches;
}

std::vector<Dag_node*> thoseThere(std::initializer_list<Dag_node*> nodes) {
    std::vector<Dag_node*> there(nodes);
    std::erase(there, nullptr);
    return there;
}

/// The surfaces that the contacts lie on.
std::vector<Input<Dag_node*>> surfacesOf(const std::vector<Input<MoContact>>& contacts) {
    std::vector<Input<Dag_node*>> surfaces;
    for (const MoContact& contact : contacts)
        if (contact.isOnSurface() &&
            std::ranges::find(surfaces, Input<Dag_node*>(contact.node())) == surfaces.end())
            surfaces.emplace_back(contact.node());
    return surfaces;
}

/// The panel ends where its fillet begins.
SurfaceEnds endsOn(const PickedSide& panel, SurfaceFillet& fillet) {
    FilletEnds ends;
    for (FilletContact& contact : fillet.contacts[0]) {
        const int face = contact.face;
        ends.add(panel.nodeOf(face), *panel.faces()[face].face, std::move(contact), *fillet.surface, 0);
    }
    return ends.take();
}

/// The side on which the wall stands, and whether the panel lies behind the wall.
bool liesBehind(const zq_surface& wall, const FaceSide& panel) {
    double P[3], N[3];
    const double v = (wall.v.start() + wall.v.end()) / 2;
    if (zq_eval2_0normal(wall.u.start(), v, &wall, P, N) != 0) return false;
    const zq_mmbox& box = panel.box(0);
    const qxLinear::Point middle((box.min[0] + box.max[0]) / 2, (box.min[1] + box.max[1]) / 2,
                                 (box.min[2] + box.max[2]) / 2);
    return dot(middle - qxLinear::Point(P), Vector(N)) < 0;
}

}  // namespace

Vector PickedDirection::value(const std::optional<Input<VO_Displayable*>>& picked) const {
    Vector direction(numbers.data());
    qxLinear::AffineMatrix plane;
    if (picked && !(*picked)->direction(direction) && (*picked)->plane(plane))
        direction = Vector::zAxis * plane;
    return direction;
}

// ---- Rolled edges

int TubeFlange::validate() const {
    return edges.empty() || radius.samples.empty() ? -5 : CommandOf::validate();
}

int TubeFlange::run() {
    const MoMultiContact chain(edges);
    if (!chain.isComplete() || !chain.isSmooth() || chain.anyFreeCurve()) return 1;
    FlangeOptions options = optionsFor(chain);
    if (hasRange) options.from = from, options.to = to, options.isClosed = false;
    const std::optional<Vector> towards =
        goesByDirection ? std::optional(partingLine.value(direction)) : std::nullopt;
    RolledEdge made =
        MS_roll_edge(lineAlong(chain), lawOf(radius, 1), lawOf(angle, 90, kDegrees),
                     makesSheet ? lawOf(length, 0) : MS_even_law(0), isTurned, towards, options);
    if (!made.roll) return 1;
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
    const MoMultiContact chain(edges);
    if (!chain.isComplete() || !chain.isSmooth() || chain.anyFreeCurve()) return 1;
    const PickedSide side(surfacesOf(edges), onPanel, isTurned);
    if (!side.isUsable()) return 1;
    const FlangeOptions options = optionsFor(chain);
    const FlangeLaw flangeLength = makesFlange ? lawOf(length, settings.radius) : MS_even_law(0);
    WallTask task;
    task.angle = MS_even_law(angle * kDegrees);
    if (!standsOnSurface) task.pull = pull.value(direction);
    constexpr double kRoom = 4;  // the fillet takes r tan(angle / 2) of the wall
    task.length = [&](double share) { return kRoom * settings.radius + flangeLength(share); };
    task.isTurned = isTurned;
    const ZqOwned<zq_surface> stands = MS_wall(lineAlong(chain), task, options);
    if (!stands) return 20;
    auto made = MS_fillet_wall(side.faces(), *stands, liesBehind(*stands, side.faces()), 0, flangeLength,
                               settings.options());
    if (!made) return 21;
    SurfaceEnds ends = endsOn(side, made->fillet);
    show(fillet, made->fillet.surface.release(), "Fillet");
    if (!show(flange, made->flange.release(), "Flange"))
        command_fields::remove(std::exchange(flange.value, nullptr));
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

int TubularOffset::run() {
    const MoMultiContact chain(edges);
    if (!chain.isComplete() || chain.anyFreeCurve()) return 1;
    std::vector<ZqOwned<zq_surface>> made;
    int status = 0;
    for (const Stretch& stretch : stretchesBetweenCorners(chain)) {
        auto tube = MS_offset_tube(stretch.line, stretch.part(lawOf(radius, 1)), aside,
                                   isFlipped ? -above : above, stretch.options);
        if (tube)
            made.push_back(std::move(tube));
        else
            status = 1;
    }
    if (!showAll(tubes, std::move(made), "Tube")) return 1;
    gather(group, {tubes.begin(), tubes.end()}, "Tube");
    return status;
}

// ---- Walls

int Draft::validate() const {
    return curves.empty() || (reachesTargets && targets.empty()) ? -5 : CommandOf::validate();
}

int Draft::run() {
    const MoMultiContact chain(curves);
    if (!chain.isComplete()) return 1;
    std::optional<PickedSide> target;
    if (reachesTargets) target.emplace(targets, std::vector<Output<MO_Curve_on_Surface*>>(), false);
    WallTask task;
    const FlangeLaw angles = lawOf(angle, 0, kDegrees), heights = lawOf(height, 10);
    if (!standsOnSurface) task.pull = pull.value(direction);
    if (target) task.target = &target->faces();
    if (hasCrown) task.crown = SectionCrown{crownShare, crownHeight, crownShape, crownBias};
    const std::vector<Stretch> stretches = stretchesBetweenCorners(chain);
    std::vector<ZqOwned<zq_surface>> made;
    for (const bool isSecond : {false, true}) {
        if (isSecond && !isDoubleSided) break;
        task.isTurned = isFlipped != isSecond;
        if (task.pull && isFlipped && !isSecond) *task.pull = -*task.pull;
        const size_t first = made.size();
        for (const Stretch& stretch : stretches) {
            FlangeOptions options = stretch.options;
            if (hasRange) options.from = from, options.to = to, options.isClosed = false;
            task.angle = stretch.part(angles), task.length = stretch.part(heights);
            made.push_back(MS_wall(stretch.line, task, options));
            if (!made.back()) return 24;
        }
        if (hasRange) continue;
        for (size_t i = first + 1; i < made.size(); ++i) MS_mitre_walls(*made[i - 1], *made[i]);
        if (chain.isClosed() && stretches.size() > 1) MS_mitre_walls(*made.back(), *made[first]);
    }
    showAll(walls, std::move(made), "Draft");
    gather(group, {walls.begin(), walls.end()}, "Draft");
    return 0;
}

// ---- Gaps between panels

int PanelGap::validate() const {
    return edges.empty() ? -2 : CommandOf::validate();
}

void PanelGap::measure(const zq_surface& wall, const zq_surface& nearFlange, const zq_surface& farFlange,
                       const FlangeLaw& asked) {
    const nurbs::SurfaceSearch onWall(&wall), search(&farFlange);
    for (int i = 0; i < checks; ++i) {
        GapCheck check;
        nurbs::SurfacePoint nearest, foot;
        zq_eval_srf_0(std::midpoint(nearFlange.u.start(), nearFlange.u.end()),
                      std::lerp(nearFlange.v.start(), nearFlange.v.end(), (i + 0.5) / checks), &nearFlange,
                      check.at.data());
        if (!search.closest(check.at.data(), nearest, HUGE_VAL) ||
            !onWall.closest(check.at.data(), foot, HUGE_VAL))
            continue;
        check.share = (foot.v - wall.v.start()) / (wall.v.end() - wall.v.start());
        check.found = nearest.distance, check.asked = asked(check.share);
        checked.push_back(check);
    }
}

int PanelGap::run() {
    leaveTrimEdges();
    const MoMultiContact chain(edges);
    if (!chain.isComplete() || !chain.isSmooth() || chain.anyFreeCurve()) return ChainParts;
    const PickedSide first(surfacesOf(edges), onFirst, isTurned);
    if (!first.isUsable()) return PanelParts;
    std::optional<PickedSide> other;
    if (!second.empty()) other.emplace(second, onSecond, isTurned != isSecondFlipped);
    if (other && !other->isUsable()) return PanelParts;

    const FlangeOptions options = optionsFor(chain);
    WallTask task;
    task.angle = MS_even_law(angle * kDegrees), task.isTurned = isTurned;
    if (goesByDirection) task.pull = pull.value(direction);
    task.length =
        MS_even_law(10 * std::max(settings.radius, secondRadius) + std::max(firstLength, secondLength));
    const ZqOwned<zq_surface> wall = MS_wall(lineAlong(chain), task, options);
    if (!wall) return HasNoWall;
    const bool isBehind = liesBehind(*wall, first.faces());
    FilletOptions fillets = settings.options();
    auto near = MS_fillet_wall(first.faces(), *wall, isBehind, 0, MS_even_law(firstLength), fillets);
    if (!near) return HasNoFirstFillet;
    std::optional<FilletedWall> far;
    const bool varies = gapAlong.samples.size() > 1;
    const FlangeLaw asked = varies ? lawOf(gapAlong, gap) : MS_even_law(gap);
    if (other) {
        fillets.radius = secondRadius;
        const auto shifted = varies ? MS_shifted_wall(*wall, !isBehind, asked, options) : nullptr;
        if (varies && !shifted) return HasNoWall;
        far = MS_fillet_wall(other->faces(), varies ? *shifted : *wall, !isBehind, varies ? 0 : gap,
                             MS_even_law(secondLength), fillets);
        if (!far) return HasNoSecondFillet;
    }
    checked.clear();
    if (far && near->flange && far->flange) measure(*wall, *near->flange, *far->flange, asked);

    ZqOwned<zq_surface> between;
    if (makesCloseout && far && near->flange && far->flange) {
        BlendOptions blend;
        blend.orders[0] = blend.orders[1] = JointOrder::Position;
        between = MS_blend_joints(jointOnEdge(*near->flange, {false, true}),
                                  jointOnEdge(*far->flange, {false, true}), blend)
                      .surface;
    }
    SurfaceEnds firstEnds = endsOn(first, near->fillet), secondEnds;
    if (far) secondEnds = endsOn(*other, far->fillet);
    const auto put = [&](Output<Dag_node*>& output, ZqOwned<zq_surface> surface, const char* name) {
        if (!show(output, surface.release(), name))
            command_fields::remove(std::exchange(output.value, nullptr));
    };
    put(firstFillet, std::move(near->fillet.surface), "pFillet");
    put(firstFlange, std::move(near->flange), "pFlange");
    put(secondFillet, far ? std::move(far->fillet.surface) : nullptr, "sFillet");
    put(secondFlange, far ? std::move(far->flange) : nullptr, "sFlange");
    put(closeout, std::move(between), "closeout");
    gather(group, thoseThere({firstFillet, secondFillet, firstFlange, secondFlange, closeout}), "panelgap");
    showEnds(onFirst, std::move(firstEnds), settings.trim);
    showEnds(onSecond, std::move(secondEnds), settings.trim);
    return 0;
}
