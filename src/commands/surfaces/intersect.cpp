#include "commands/surfaces/intersect.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numeric>
#include <optional>
#include <unordered_set>
#include <utility>

#include "bodies/patchworks.h"
#include "commands/drawn_curves.h"
#include "commands/registry.h"
#include "commands/surfaces/shapes_below.h"
#include "commands/trim/trim_surface.h"
#include "display/entities/displayables.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "shapes/patchworks/enclosing_sheets.h"
#include "shapes/regions/body_sides.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/project.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

const CommandRow row(Intersect::kNumber, kDrawsOnSurfaces | kReadsBranches, makeCommand<Intersect>);

/// The part of the plane that may meet one of the surfaces.
ZqOwned<zq_surface> sheetOf(const VO_Displayable& plane, const std::vector<SurfaceInWorld>& surfaces) {
    qxLinear::AffineMatrix place;
    if (surfaces.empty() || !plane.plane(place)) return nullptr;
    zq_mmbox box;
    zq_set_box_init(&box, 3);
    for (const SurfaceInWorld& each : surfaces) zq_box_box_join(&box, zq_box(each.surface.get()), &box, 3);
    const double margin = 0.1 * zq_v_dist(box.min, box.max, 3);
    for (const int axis : {0, 1, 2}) box.min[axis] -= margin, box.max[axis] += margin;
    const Point origin = Point() * place;
    const Vector normal = Vector(0, 0, 1) * place;
    return ZqOwned<zq_surface>(zq_srf_ipl(origin.data(), normal.data(), &box));
}

/// One of the surfaces that are cut, with what is drawn on it.
struct Ground {
    const SurfaceInWorld& its;
    std::shared_ptr<const zq_face> faces;
    bool isTurned;  ///< the side that counts as the one behind it is that of its normals
    bool isAlone = true;
    UvCurves drawn = {};
    std::vector<size_t> cutters = {};  ///< of each curve, the number
    std::vector<Vector> met = {};      ///< its normals where others have met it
};
using DrawnCurves = std::vector<Output<MO_Curve_on_Surface*>>;
/// `drawn`: on the others
std::vector<Ground> groundsOf(const std::vector<SurfaceInWorld>& surfaces, bool areTurned,
                              bool areSidesAsSeen, ToolStages& stages, const DrawnCurves& drawn) {
    const bool areCutAlong = std::ranges::any_of(drawn, [](const auto& curve) {
        return curve.value && (curve->flags & (COS_TRIM_EDGE | COS_TRIM_CURVE));
    });
    std::vector<Ground> all;
    for (const SurfaceInWorld& its : surfaces) {
        const bool isMirrored = its.node && its.isMirrored != areSidesAsSeen;
        all.push_back(
            {its, its.node ? stages.facesOf(its.node, areCutAlong) : nullptr, areTurned != isMirrored});
    }
    return all;
}

std::vector<ZqOwnedFaces> facesInWorld(const Ground& ground) {
    std::vector<ZqOwnedFaces> faces;
    zq_surface* const surface = ground.its.surface.get();
    zq_for_ring(ground.faces.get(), [&](const zq_face* face) {
        faces.emplace_back(zq_face_copy(face));
        TR_setFaceSurface(faces.back().get(), surface);
        TR_forget_space_curves(faces.back().get());
    });
    if (faces.empty()) faces.emplace_back(zq_face_srf(surface));
    return faces;
}

constexpr double kWide = 100;  ///< times the tolerance: what users take for joined

/// Those that are known stay as they are, and the others go by them.
EnclosingSheets enclosingAmong(const std::vector<Ground>& sheets, const EnclosingSheets& known,
                               double tolerance) {
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    std::vector<std::optional<bool>> areKnown;
    std::vector<size_t> firsts;
    for (const Ground& sheet : sheets) {
        const std::optional<bool> isInwards =
            known.has(sheet.its.node) ? std::optional(known.turned.has(sheet.its.node) != sheet.isTurned)
                                      : std::nullopt;
        firsts.push_back(faces.size());
        for (ZqOwnedFaces& face : facesInWorld(sheet)) {
            faces.push_back(owned.emplace_back(std::move(face)).get());
            areKnown.push_back(isInwards);
        }
    }
    const std::vector<bool> areInwards = MS_sheets_facing_inwards(faces, areKnown, kWide * tolerance);
    const std::vector<size_t> rings = MS_sheets_in_rings(faces, kWide * tolerance);
    const auto sheetOfFace = [&](size_t face) {
        return size_t(std::ranges::upper_bound(firsts, face) - firsts.begin()) - 1;
    };
    EnclosingSheets all;
    all.areAsDrawn = true;
    all.areWallsParts = known.sheets.empty() || known.areWallsParts;
    for (size_t i = 0; i < sheets.size(); ++i) {
        all.sheets.push_back(sheets[i].its.node);
        const bool isInRing = std::ranges::count(rings, rings[firsts[i]]) > 1;
        all.rings.push_back(isInRing ? sheets[sheetOfFace(rings[firsts[i]])].its.node : nullptr);
        all.turned.set(sheets[i].its.node, areInwards[firsts[i]] != sheets[i].isTurned);
    }
    return all;
}

/// What is behind each sheet of a group lies in what they enclose. Older scenes have `drawn` curves by the normals of each, and go on so.
void turnTogether(std::vector<Ground>& sheets, EnclosingSheets& known,
                  const std::vector<Output<MO_Curve_on_Surface*>>& drawn, double tolerance) {
    if (known.sheets.empty() && !drawn.empty()) return;
    const auto isKnown = [&](const Ground& sheet) { return known.has(sheet.its.node); };
    if (sheets.size() != known.sheets.size() || known.rings.size() != known.sheets.size() ||
        !std::ranges::all_of(sheets, isKnown))
        known = enclosingAmong(sheets, known, tolerance);
    for (Ground& sheet : sheets) {
        sheet.isTurned ^= known.turned.has(sheet.its.node);
        sheet.isAlone = !known.areWallsParts || !known.ringOf(sheet.its.node);
    }
}

/// Pipes cut windows, and so do the walls of a box together. Other sheets and planes only part what they meet. Behind the
/// cutters stand those that have left the group.
std::vector<size_t> windowsOf(const std::vector<SurfaceInWorld>& cutters, const EnclosingSheets& sheets,
                              size_t count) {
    std::vector<size_t> windows(count);
    std::iota(windows.begin(), windows.end(), size_t{0});
    for (size_t i = 0; i < cutters.size(); ++i) {
        const Dag_node* const ring = sheets.ringOf(cutters[i].node);
        const auto first = std::ranges::find(cutters, ring, &SurfaceInWorld::node);
        if (ring && first != cutters.end())
            windows[i] = size_t(first - cutters.begin());
        else if (!nurbs::UvDomain(*cutters[i].surface).closesAnywhere())
            windows[i] = DrawnOnEach::kNoWindow;
    }
    return windows;
}

/// Along a stretch on it. Those of a cone lie on a circle about its axis, as if it was a cylinder.
void addNormals(const zq_surface& cutter, const zq_spline& line, const CurveStretch& stretch,
                std::vector<Vector>& normals) {
    constexpr int kPlaces = 8;
    Vector lean;
    if (nurbs::UvDomain(cutter).closesAnywhere())
        for (int i = 0; i < kPlaces * kPlaces; ++i)
            lean += nurbs::normalAt(
                        cutter, std::lerp(cutter.u.start(), cutter.u.end(), (i % kPlaces + 0.5) / kPlaces),
                        std::lerp(cutter.v.start(), cutter.v.end(), (i / kPlaces + 0.5) / kPlaces)) /
                    (kPlaces * kPlaces);
    for (int i = 0; i < kPlaces; ++i) {
        const Point uv = nurbs::pointAt(line, std::lerp(stretch.from, stretch.to, (i + 0.5) / kPlaces));
        normals.push_back(nurbs::normalAt(cutter, uv[0], uv[1]) - lean);
    }
}

/// Walls that cut a window stand round its way.
std::vector<Vector> waysThrough(const std::vector<Ground>& cutters, const std::vector<size_t>& windows) {
    std::vector<Vector> ways(windows.size());
    for (size_t window = 0; window < windows.size(); ++window) {
        std::vector<Vector> normals;
        for (size_t i = 0; i < cutters.size(); ++i)
            if (windows[i] == window)
                for (const Vector& its : cutters[i].met) normals.push_back(its), normals.push_back(-its);
        std::vector<const double*> ends;
        for (const Vector& its : normals) ends.push_back(its.data());
        Vector way;
        constexpr double kAside = 0.3;
        const auto isRound = [&](const Vector& its) { return std::abs(dot(its, way)) < kAside; };
        if (zq_plane_pts(ends.data(), int(ends.size()), nullptr, way.data()) == 0 &&
            std::ranges::all_of(normals, isRound))
            ways[window] = way;
    }
    return ways;
}

/// Where a surface lies that isn't cut.
struct Beside {
    std::optional<bool>
        isBehind;       ///< all that there is of it; nothing where some of it is, or it lies in a cutter
    size_t cutter = 0;  ///< the next one
};

/// Asks many surfaces: thousands of drills may have lids.
class AmongCutters {
 public:
    /// `doEnclose`: what is behind them lies between them.
    AmongCutters(const std::vector<Ground>& cutters, bool doEnclose)
        : m_cutters(cutters), m_faces(cutters.size()) {
        zq_set_box_init(&m_around, 3);
        if (doEnclose)
            for (const Ground& each : cutters)
                zq_box_box_join(&m_around, zq_box(each.its.surface.get()), &m_around, 3);
    }

    Beside operator()(const Ground& ground) {
        const zq_mmbox& there = *zq_box(ground.its.surface.get());
        if (zq_q_box_valid(&m_around, 3) && !zq_box_box_meet(&there, &m_around, 3)) {
            const auto next = std::ranges::min_element(m_cutters, {}, [&](const Ground& cutter) {
                return zq_box_Xld2(zq_box(cutter.its.surface.get()), &there, 3);
            });
            return {false, size_t(next - m_cutters.begin())};
        }
        Beside beside;
        for (const ZqOwnedFaces& faces : facesInWorld(ground))
            for (const Point& place : placesOn(*faces)) {
                const double height = heightOf(place, beside.cutter);
                const bool isHereBehind = height < 0;
                if (std::abs(height) < ZQ_tol_dist || beside.isBehind.value_or(isHereBehind) != isHereBehind)
                    return {};
                beside.isBehind = isHereBehind;
            }
        return beside;
    }

 private:
    /// A few, and more where the face lies between these.
    static std::vector<Point> placesOn(const zq_face& face) {
        const nurbs::Region region(&face);
        const zq_surface& its = *face.surface;
        std::vector<Point> places;
        for (const int steps : {3, 8}) {
            for (int i = 0; i < steps * steps; ++i) {
                const double u = std::lerp(its.u.start(), its.u.end(), (i % steps + 0.43) / steps),
                             v = std::lerp(its.v.start(), its.v.end(), (i / steps + 0.57) / steps);
                if (region.empty() || region.contains(u, v, 0)) places.push_back(nurbs::pointAt(its, u, v));
            }
            if (!places.empty()) return places;
        }
        // The rim of a tray lies between all of them.
        if (double u, v; zq_uv_f_act(&face, &u, &v, 100 * ZQ_tol_knot))
            places.push_back(nurbs::pointAt(its, u, v));
        return places;
    }
    /// Above the next cutter, which is likely to be the same as last time.
    double heightOf(const Point& place, size_t& next) {
        zq_mmbox there;
        std::copy_n(place.data(), 3, there.min), std::copy_n(place.data(), 3, there.max);
        double least = HUGE_VAL, height = 0;
        const auto look = [&](size_t number) {
            const Ground& cutter = m_cutters[number];
            const double reach = least + ZQ_tol_dist;
            double at[2];
            if (zq_box_Xld2(zq_box(cutter.its.surface.get()), &there, 3) > reach * reach) return;
            if (!closestOn(number, place, at)) return;
            const zq_surface& its = *cutter.its.surface;
            const Vector way = place - nurbs::pointAt(its, at[0], at[1]);
            const double far = way.length(),
                         above = dot(way, nurbs::normalAt(its, at[0], at[1])) * (cutter.isTurned ? -1 : 1);
            // Where two are equally near, at an edge, the one that is seen more from the front tells.
            if (far < least - ZQ_tol_dist ||
                (far < least + ZQ_tol_dist && std::abs(above) > std::abs(height)))
                least = std::min(far, least), height = above, next = number;
        };
        if (!m_cutters.empty()) look(next);
        for (size_t number = 0; number < m_cutters.size(); ++number) look(number);
        return height;
    }
    bool closestOn(size_t number, const Point& place, double* at) {
        const Ground& cutter = m_cutters[number];
        if (zq_cls_pt_srf(cutter.its.surface.get(), place.data(), at) != 1) return false;
        if (!cutter.faces) return true;
        std::vector<ZqOwnedFaces>& faces = m_faces[number];
        if (faces.empty()) faces = facesInWorld(cutter);
        double least = HUGE_VAL;
        for (const ZqOwnedFaces& face : faces) {
            double uv[2];
            if (zq_cls_pt_face(face.get(), place.data(), uv) != 1) continue;
            const double far = distance(place, nurbs::pointAt(*face->surface, uv[0], uv[1]));
            if (far < least) least = far, at[0] = uv[0], at[1] = uv[1];
        }
        return least < HUGE_VAL;
    }

    const std::vector<Ground>& m_cutters;
    zq_mmbox m_around;  ///< none where there may be something behind them anywhere
    std::vector<std::vector<ZqOwnedFaces>> m_faces;  ///< in the world, of those that somebody has asked about
};

/// Others meet it all along its sides, and nowhere else.
bool isOnlyTouched(const Ground& ground) {
    constexpr double kNear = 1e-4;  // of the domain
    const nurbs::UvDomain domain(*ground.its.surface);
    const auto isOnSide = [&](const UvCurve& line) {
        const zq_mmbox& box = *zq_box(line.spline.get());
        return std::ranges::any_of(std::array{0, 1}, [&](int d) {
            const double near = kNear * domain.size(d);
            return !domain.closes(d) &&
                   (box.max[d] < domain.start(d) + near || box.min[d] > domain.end(d) - near);
        });
    };
    return !ground.drawn.empty() && std::ranges::all_of(ground.drawn, isOnSide);
}

/// A face that has gone with the others, or may do so, isn't met by what only touches it.
void leaveOutTouched(std::vector<Ground>& grounds, const UncutFaces& uncut, const DrawnCurves& drawn) {
    std::unordered_set<const Dag_node*> areCut(uncut.inside.begin(), uncut.inside.end());
    areCut.insert(uncut.outside.begin(), uncut.outside.end());
    for (const MO_Curve_on_Surface* line : drawn)
        if (line && MO_cos_is_trim_boundary(line)) areCut.insert(line->surfaceNode);
    for (Ground& ground : grounds)
        if (areCut.contains(ground.its.node) && isOnlyTouched(ground))
            ground.drawn.clear(), ground.cutters.clear();
}

/// Patchworks are trimmed as one, and see to that themselves.
std::vector<FaceOfBody> facesOfBody(const std::vector<Ground>& grounds, AmongCutters& amongCutters,
                                    const DrawnCurves& drawn) {
    std::unordered_set<const Dag_node*> areMet;
    for (const MO_Curve_on_Surface* line : drawn)
        if (line) areMet.insert(line->surfaceNode);
    std::vector<FaceOfBody> faces;
    for (const Ground& ground : grounds) {
        const bool isAsked = !areMet.contains(ground.its.node) &&
                             !qxDMD::MultiSurfacePatch::isMultiSurfacePatch(ground.its.node);
        const Beside beside = isAsked ? amongCutters(ground) : Beside();
        faces.push_back({ground.its.node, beside.isBehind, beside.cutter});
    }
    return faces;
}

/// For each surface the first of those that it hangs together with.
std::vector<size_t> bodiesAmong(const std::vector<Ground>& surfaces, double together) {
    std::vector<ZqOwnedFaces> owned;
    std::vector<const zq_face*> faces;
    std::vector<size_t> numbers, bodies;
    for (size_t i = 0; i < surfaces.size(); ++i)
        for (ZqOwnedFaces& face : facesInWorld(surfaces[i])) {
            faces.push_back(owned.emplace_back(std::move(face)).get());
            numbers.push_back(i);
        }
    const std::vector<size_t> firsts = MS_sheets_together(faces, together);
    for (size_t face = 0; face < faces.size(); ++face)
        if (bodies.size() == numbers[face]) bodies.push_back(numbers[firsts[face]]);
    return bodies;
}

CurvesByNode drawnOn(std::vector<Ground>& grounds, DrawnOnEach& ofInputs) {
    CurvesByNode all;
    for (Ground& ground : grounds) {
        if (ground.drawn.empty()) continue;
        all.emplace_back(ground.its.node, std::move(ground.drawn));
        ofInputs.inputs.push_back(std::move(ground.cutters));
    }
    return all;
}

}  // namespace

template class CommandOf<Intersect>;

const Dag_node* EnclosingSheets::ringOf(const Dag_node* node) const {
    const auto its = std::ranges::find(sheets, node);
    return its == sheets.end() || rings.size() != sheets.size() ? nullptr : rings[its - sheets.begin()];
}

void EnclosingSheets::forget(const void* record) {
    if (const auto its = std::ranges::find(sheets, record); its != sheets.end()) {
        if (rings.size() == sheets.size()) rings.erase(rings.begin() + (its - sheets.begin()));
        sheets.erase(its);
        // The ring goes by its first sheet.
        if (const auto next = std::ranges::find(rings, record); next != rings.end()) {
            Dag_node* const now = sheets[next - rings.begin()];
            std::ranges::replace_if(
                rings, [=](const Dag_node* ring) { return ring == record; }, now);
        }
    }
    turned.forget(record);
}

void EnclosingSheets::settle(const DagNodeInstance& group) {
    if (std::exchange(areAsDrawn, true)) return;
    for (Dag_node* sheet : sheets)
        if (DagNodeInstance(sheet).isMirrored() != group.isMirrored()) turned.set(sheet, !turned.has(sheet));
}

void Intersect::read(ioReadContext& io) {
    WithHand::read(io);
    firstSheets.settle(first.place()), targetSheets.settle(target.place());
}

int Intersect::validate() const {
    if (!target || (!plane && !first)) return -1;
    if (plane && !plane->value) return -1;
    return !plane && first.value == target.value ? -2 : 0;
}

bool Intersect::replace(const CommandThing& input, const CommandThing& replacement) {
    if (plane && input.displayable == plane->value && replacement.node) {
        if (replacement.node == target.value) return false;
        first = replacement.node;
        plane.reset();
        return true;
    }
    if (input.node && replacement.displayable) {
        qxLinear::AffineMatrix place;
        const bool isTarget = input.node == target.value;
        if ((!isTarget && input.node != first.value) || !replacement.displayable->plane(place)) return false;
        if (isTarget && !first) return false;
        if (isTarget) {
            target = first;
            std::swap(onTarget, onFirst);
        }
        first = nullptr;
        plane = replacement.displayable;
        return true;
    }
    return CommandOf::replace(input, replacement);
}

bool Intersect::onNewParameters(Dag_node* node, const NewParameters& now) {
    const bool hasFirst = firstSheets.follow(node, now), hasTarget = targetSheets.follow(node, now);
    return hasFirst || hasTarget;
}

void Intersect::forget(const void* record) {
    CommandOf::forget(record);
    for (EnclosingSheets* const its : {&firstSheets, &targetSheets}) its->forget(record);
    toolStages.forget(record);
    uncutTarget.forget(record), uncutFirst.forget(record);
}

SourceOfCurve Intersect::sourcesOfCurves() const {
    SourceOfCurve found;
    MO_find_sources(onTarget, targetCounts, cutTarget, found);
    MO_find_sources(onFirst, firstCounts, cutFirst, found);
    return found;
}

/// Where the other surface isn't, there is no curve.
int Intersect::run() {
    const std::vector<SurfaceInWorld> targets = MO_surfaces_below(target.place(), onTarget);
    std::vector<SurfaceInWorld> cutters;
    if (!plane)
        cutters = MO_surfaces_below(first.place(), onFirst);
    else if (auto sheet = sheetOf(***plane, targets))
        cutters.push_back({nullptr, std::move(sheet)});

    std::vector<Ground> below = groundsOf(targets, isTargetTurned, areSidesAsSeen(), toolStages, onFirst),
                        above = groundsOf(cutters, isFirstTurned, areSidesAsSeen(), toolStages, onTarget);
    const auto isGroup = [](const std::vector<Ground>& grounds, const Dag_node* whole) {
        return !grounds.empty() && grounds[0].its.node != whole;
    };
    if (!plane && isGroup(above, first)) turnTogether(above, firstSheets, onTarget, tolerance);
    if (isOnBoth && isGroup(below, target)) turnTogether(below, targetSheets, onFirst, tolerance);
    const auto doEnclose = [](const std::vector<SurfaceInWorld>& surfaces, const EnclosingSheets& sheets) {
        const std::vector<size_t> windows = windowsOf(surfaces, sheets, surfaces.size());
        return std::ranges::find(windows, DrawnOnEach::kNoWindow) == windows.end();
    };
    const bool areBodies = !plane && isOnBoth && isGroup(above, first) && isGroup(below, target) &&
                           doEnclose(cutters, firstSheets) && doEnclose(targets, targetSheets);
    const bool areTurned = isFirstTurned != isTargetTurned;
    const auto addPart = [=](const CurveStretch& part, const zq_spline& curve, Ground& ground,
                             const std::vector<Ground>& others, Ground& other, const zq_spline& onOther) {
        ZqOwned<zq_spline> its(zq_bs_trim(part.from, part.to, &curve));
        if (!its) return;  // no more than a point of it lies within the face
        if (areTurned) zq_bs_dir_rev(its.get());
        const auto sideBehind = other.isAlone ? MO_side_behind : MO_side_behind_face;
        const CosInside inside = sideBehind(*other.its.surface, other.isTurned, *ground.its.surface, *its);
        ground.drawn.push_back({std::move(its), inside, other.its.surface.get()});
        ground.cutters.push_back(size_t(&other - others.data()));
        addNormals(*other.its.surface, onOther, part, other.met);
    };
    // A face that ends on the other surface meets it all along that edge: a spoke that was cut off at its hub, and its copies.
    // Both curves are fitted, and maybe not by one tolerance.
    const double beside = 10 * tolerance;
    bool areAllMet = true;
    for (Ground& a : below)
        for (Ground& b : above) {
            const zq_surface &onto = *a.its.surface, &cutter = *b.its.surface;
            zq_mmbox reach = *zq_box(&onto);
            for (const int axis : {0, 1, 2}) reach.min[axis] -= tolerance, reach.max[axis] += tolerance;
            if (a.its.node == b.its.node || !zq_box_box_meet(&reach, zq_box(&cutter), 3)) continue;
            UvCurves onA, onB;
            if (!MO_intersect_surfaces(onto, cutter, tolerance, onA, onB)) {
                areAllMet = false;
                continue;
            }
            for (size_t i = 0; i < onA.size(); ++i) {
                const zq_spline &its = *onA[i].spline, &others = *onB[i].spline;
                for (const CurveStretch& part :
                     MO_meeting_within_faces(nullptr, its, b.faces.get(), others, beside))
                    addPart(part, its, a, above, b, others);
                if (isOnBoth && b.its.node)
                    for (const CurveStretch& part :
                         MO_meeting_within_faces(a.faces.get(), its, nullptr, others, beside))
                        addPart(part, others, b, below, a, its);
            }
        }
    const bool isAnyMet =
        std::ranges::any_of(below, [](const Ground& ground) { return !ground.drawn.empty(); });
    const DrawingOfCommand drawing{[this](Dag_node* node, auto& outputs, UvCurves its, DrawnOfInputs* known) {
                                       // What one alone has drawn is known by where it lies.
                                       return showOn(node, outputs, std::move(its),
                                                     known->inputCount == 1 ? nullptr : known);
                                   },
                                   [this](size_t count, auto& outputs) { keepFirst(count, outputs); }};
    const auto draw = [&](auto& outputs, auto& counts, DrawnSources& sources, std::vector<Ground>& grounds,
                          const std::vector<SurfaceInWorld>& others, const std::vector<Ground>& cutters,
                          const EnclosingSheets& sheets, UncutFaces& uncut) {
        const auto wereLeftWhole = UncutFaces::leftWhole(outputs);
        if (grounds.size() > 1) leaveOutTouched(grounds, uncut, outputs);
        DrawnSources now;
        for (const SurfaceInWorld& other : others) now.emplace_back(DagNodeInstance(other.node));
        const std::vector<bool> areNew = MO_follow_sources(now, sources, counts, outputs);
        DrawnOnEach ofCutters{counts, sources.size(), areNew};
        ofCutters.windows = windowsOf(others, sheets, sources.size());
        ofCutters.ways = waysThrough(cutters, ofCutters.windows);
        ofCutters.joint = kWide * tolerance;
        AmongCutters amongCutters(cutters, !sheets.sheets.empty() && doEnclose(others, sheets));
        const auto groundOf = [&](const Dag_node* surface) {
            return std::ranges::find(grounds, surface, [](const Ground& each) { return each.its.node; });
        };
        ofCutters.isInside = [&](const Dag_node* surface) {
            const auto its = groundOf(surface);
            return its == grounds.end() ? std::nullopt : amongCutters(*its).isBehind;
        };
        std::vector<size_t> known;
        const auto bodies = [&] {
            if (known.empty()) known = bodiesAmong(grounds, kWide * tolerance);
            return known;
        };
        ofCutters.areOneBody = [&](const Dag_node* a, const Dag_node* b) {
            if (qxDMD::MultiSurfacePatch::isMultiSurfacePatch(a))
                return false;  // patchworks are trimmed as one
            const auto first = groundOf(a), second = groundOf(b);
            return first != grounds.end() && second != grounds.end() &&
                   bodies()[first - grounds.begin()] == bodies()[second - grounds.begin()];
        };
        ofCutters.areBodies = areBodies;
        CurvesByNode drawn = drawnOn(grounds, ofCutters);
        if (!MO_draw_on_each(outputs, std::move(drawn), ofCutters, drawing)) return false;
        if (grounds.size() > 1)
            uncut.follow(facesOfBody(grounds, amongCutters, outputs), wereLeftWhole,
                         {outputs, counts, sources.size()}, bodies);
        return true;
    };
    if (!draw(onTarget, targetCounts, cutTarget, below, cutters, above, firstSheets, uncutTarget)) return 1;
    if (!isOnBoth || plane)
        keepFirst(MO_take_off(onFirst, firstCounts), onFirst);
    else if (!draw(onFirst, firstCounts, cutFirst, above, targets, below, targetSheets, uncutFirst))
        return 1;
    return areAllMet && isAnyMet ? 0 : 1;
}
