#include "commands/fillets/parted_edges.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "commands/commands.h"
#include "commands/construction/auto_stitch.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/curve_on_surface_approx.h"
#include "commands/drawn_curves.h"
#include "commands/fillets/blend_surface.h"
#include "commands/fillets/chain_lines.h"
#include "commands/fillets/draft.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/panel_gap.h"
#include "commands/fillets/round.h"
#include "commands/fillets/surface_blend.h"
#include "commands/history.h"
#include "commands/surfaces/accelerated_surface.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/set_face.h"
#include "commands/surfaces/tube_surface.h"
#include "commands/trim/absent.h"
#include "commands/trim/drawers.h"
#include "commands/trim/stage_read.h"
#include "commands/trim/trim_surface.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/trims/drawings.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_matching.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/curves_on_surface.h"
#include "shapes/regions/uv_clip.h"

namespace {

std::vector<Input<MoContact>>* edgesOf(BaseCommand& object) {
    if (auto* tube = dynamic_cast<TubeFlange*>(&object)) return &tube->edges;
    if (auto* flange = dynamic_cast<FilletFlange*>(&object)) return &flange->edges;
    if (auto* beading = dynamic_cast<TubularOffset*>(&object)) return &beading->edges;
    if (auto* gap = dynamic_cast<PanelGap*>(&object)) return &gap->edges;
    if (auto* walls = dynamic_cast<Draft*>(&object)) return &walls->curves;
    if (auto* surfaces = dynamic_cast<AcceleratedSurface*>(&object)) return &surfaces->contacts;
    return nullptr;
}

/// Whoever goes on from offsets has to find each of them again: these wait with their curves.
bool areBuiltOn(const Offset& offset) {
    return std::ranges::any_of(offset.curves,
                               [](const CurveToOffset& its) { return MO_are_built_on(its.onSurface); });
}
bool areBuiltOn(const ChainToOffset& chain) {
    return MO_are_built_on(chain.first.onSurface) || MO_are_built_on(chain.second.onSurface);
}

/// Calls `visit` with each list of curves that the command goes along as one.
template <class Visit>
void eachLine(BaseCommand& object, Visit visit, bool evenBuiltOn = false) {
    if (auto* edges = edgesOf(object)) return visit(*edges);
    if (auto* tube = dynamic_cast<TubeSurface*>(&object)) return visit(tube->rail);
    if (auto* stitch = dynamic_cast<AutoStitch*>(&object)) return visit(stitch->rail);
    if (auto* round = dynamic_cast<Round*>(&object)) return visit(round->edges);
    if (auto* round = dynamic_cast<Round90*>(&object)) return visit(round->edges);
    if (auto* offset = dynamic_cast<Offset*>(&object); offset && (evenBuiltOn || !areBuiltOn(*offset)))
        visit(offset->curves);
    if (auto* copy = dynamic_cast<CurveOnSurfaceApprox*>(&object)) return visit(copy->chain);
    if (auto* face = dynamic_cast<SetFace*>(&object)) return visit(face->curves);
    if (auto* blend = dynamic_cast<FreeformBlend*>(&object)) visit(blend->first), visit(blend->second);
    if (auto* blend = dynamic_cast<ProfileBlend*>(&object)) visit(blend->first), visit(blend->second);
    if (auto* blend = dynamic_cast<BlendSurface*>(&object)) visit(blend->first), visit(blend->second);
    if (auto* offset = dynamic_cast<CurveOffsetTool*>(&object))
        for (ChainToOffset& chain : offset->chains)
            if (evenBuiltOn || !areBuiltOn(chain)) visit(chain.curves);
}

template <class Edge>
auto& contactOf(Edge& its) {
    if constexpr (requires { its.curve; })
        return its.curve.value;
    else if constexpr (requires { its.edge; })
        return its.edge.value;
    else
        return its.value;
}

template <class Line>
auto placeIn(Line& line, const MO_Curve_on_Surface* curve) {
    return std::ranges::find_if(line, [=](auto& its) { return contactOf(its).contact().curve == curve; });
}

/// It runs on as the one that is gone along already. `lastStage`: on another surface, what has been cut there by then counts.
MoContact allOf(MO_Curve_on_Surface* curve, const MoContact& standing, std::optional<int> lastStage = {}) {
    const MO_CmdContact place{.type = MO_CmdContact::CurveOnSurface, .curve = curve};
    if (standing.node() != curve->surfaceNode)
        return MoContact(PickRecord{place, DagNodeInstance(curve->surfaceNode), standing.isReversed()},
                         lastStage);
    return MoContact(PickRecord{place, standing.instance(), standing.isReversed()}, standing.trimStage());
}

Input<MoContact> alsoAlong(const Input<MoContact>& standing, MO_Curve_on_Surface* part,
                           std::optional<int> lastStage = {}) {
    return allOf(part, standing, lastStage);
}
CurveToOffset alsoAlong(const CurveToOffset& standing, MO_Curve_on_Surface* part,
                        std::optional<int> lastStage = {}) {
    CurveToOffset its = allOf(part, standing.curve, lastStage);
    its.distance = standing.distance, its.isTurned = standing.isTurned;
    return its;
}

RoundedEdge alsoAlong(const RoundedEdge& standing, MO_Curve_on_Surface* part,
                      std::optional<int> lastStage = {}) {
    return {.edge = allOf(part, standing.edge, lastStage),
            .radius = standing.radius,
            .isExtended = standing.isExtended};
}

template <class Edge>
void passResults(const Edge&, const Edge&) {}
/// Its next run makes one of them.
void passResults(const CurveToOffset& part, CurveToOffset& whole) {
    whole.onSurface.insert(whole.onSurface.end(), part.onSurface.begin(), part.onSurface.end());
}

}  // namespace

// ---- Parts of curves, as who picks edges has them

namespace {

bool isPart(const MoContact& edge) {
    const MO_CmdContact& place = edge.contact();
    return place.type == MO_CmdContact::CurveOnSurface && place.max > place.min;
}
/// In the parameters of the source, as its curves have them.
CurveStretch stretchOf(const MoContact& edge) {
    const MO_CmdContact& place = edge.contact();
    const zq_spline& its = *place.curve->spline;
    if (!isPart(edge)) return {its.start(), its.end()};
    const double length = its.end() - its.start();
    return {its.start() + place.min * length, its.start() + place.max * length};
}
MoContact alongStretch(const MoContact& edge, MO_Curve_on_Surface* curve, const CurveStretch& stretch,
                       bool keepsToFaces) {
    const double start = curve->spline->start(), length = curve->spline->end() - start;
    MO_CmdContact place = edge.contact();
    place.curve = curve, place.value = std::midpoint(stretch.from, stretch.to);
    place.min = (stretch.from - start) / length, place.max = (stretch.to - start) / length;
    MoContact its(PickRecord{place, edge.instance(), edge.isReversed()}, edge.trimStage(), keepsToFaces);
    its.setJoined(edge.isChained());
    return its;
}

/// Over the silhouette of a tube parts run on from one wall to the other, and beyond the source's parameters: nothing tells then which part
/// each one is.
bool areOverBothWalls(const SourceCourse& course) {
    const double nothing = 1e-6 * (course.end - course.start);
    std::vector<const zq_spline*> parts;
    for (const MO_Curve_on_Surface* its : course.parts) parts.push_back(its->spline);
    std::ranges::sort(parts, {}, [](const zq_spline* its) { return its->start(); });
    double reached = course.start;
    for (const zq_spline* its : parts)
        if (its->start() < std::exchange(reached, its->end()) - nothing) return true;
    return reached > course.end + nothing;
}

/// What there was of its surface when the edge was picked: null where that was nothing, and none where it was all.
std::optional<std::shared_ptr<zq_face>> facesPicked(const MoContact& edge) {
    // Where trims follow no curves, they are as they are shown. There may be thousands of holes, so nobody copies them.
    const Dag_node* const surface = edge.node();
    zq_face* const shown = DAG_get_first_trim_region(surface);
    if (shown && edge.trimStage() == DAG_get_trim_face_count(surface) && !MO_trim_cmd_find(surface))
        return std::shared_ptr<zq_face>(std::shared_ptr<void>(), shown);
    const auto left = trimFacesAt(surface, edge.trimStage());
    if (!left) return std::nullopt;
    return std::shared_ptr<zq_face>(left, left->ring.get());
}

/// It bounds a trim, but nothing of the surface lies along it: an earlier cut has taken that, as below a fillet that the window crosses.
bool isCovered(const MoContact& edge) {
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    if (!curve || !MO_cos_is_trim_boundary(curve)) return false;
    const auto left = facesPicked(edge);
    return left && MO_cos_trim_edge_matches(left->get(), curve->spline).empty() &&
           MO_uv_stretches_in_faces(curve->spline, left->get()).empty();
}

struct EdgeOfCourse {
    MO_Curve_on_Surface* curve;
    CurveStretch stretch;
};
/// What there is of them on the surface as it was when they were picked. Where nothing is cut along them any more, that is all.
std::vector<EdgeOfCourse> edgesOf(const SourceCourse& course, const MoContact& picked) {
    std::vector<EdgeOfCourse> edges;
    const auto left = facesPicked(picked);
    const bool areCut = left && std::ranges::any_of(course.parts, MO_cos_is_trim_boundary);
    for (MO_Curve_on_Surface* curve : course.parts) {
        if (!areCut) edges.push_back({curve, {curve->spline->start(), curve->spline->end()}});
        for (const TrimMatch& edge :
             areCut ? MO_cos_trim_edge_matches(left->get(), curve->spline) : std::vector<TrimMatch>())
            edges.push_back({curve, {std::min(edge.from, edge.to), std::max(edge.from, edge.to)}});
    }
    return edges;
}

/// All that the line has of a course.
template <class Line>
auto picksOf(Line& line, const SourceCourse& course) {
    std::vector<decltype(&line[0])> picks;
    for (auto& its : line)
        if (std::ranges::find(course.parts, contactOf(its).contact().curve) != course.parts.end())
            picks.push_back(&its);
    std::ranges::sort(picks, {}, [](auto* its) { return stretchOf(contactOf(*its)).from; });
    return picks;
}

/// Whoever has picked all edges that there are goes along the rest of the course, too. `isLed`: its curves run at the source's parameters.
template <class Edge>
bool takeAllOf(std::vector<Edge>& line, const SourceCourse& course, bool isLed, const MoContact& first) {
    const auto picks = picksOf(line, course);
    const auto isPicked = [&](const EdgeOfCourse& edge) {
        const double middle = std::midpoint(edge.stretch.from, edge.stretch.to);
        return std::ranges::any_of(picks, [=](auto* its) {
            const CurveStretch stretch = stretchOf(contactOf(*its));
            return middle >= stretch.from && middle <= stretch.to;
        });
    };
    const std::vector<EdgeOfCourse> edges = edgesOf(course, first);
    if (edges.empty() || !std::ranges::all_of(edges, isPicked)) return false;
    // Over the silhouette of a tube the rest lies in the other wall.
    std::vector<MO_Curve_on_Surface*> ring = course.parts;
    MO_add_those_over_silhouettes(first.node(), ring, OverSilhouettes::All);
    if (std::ranges::any_of(ring, [&](const auto* its) {
            return std::ranges::find(course.parts, its) == course.parts.end() &&
                   placeIn(line, its) == line.end();
        }))
        return false;
    if constexpr (!std::is_same_v<Edge, CurveToOffset>)
        if (!isLed) {  // nothing tells later which part of the window is there
            contactOf(*picks[0]) = allOf(course.parts[0], contactOf(*picks[0]));
            const auto isRest = [&](auto& its) {
                return &its != picks[0] && contactOf(its).contact().curve == course.parts[0];
            };
            return std::erase_if(line, isRest), true;
        }
    for (size_t i = 0; i < picks.size(); ++i) {
        MoContact& its = contactOf(*picks[i]);
        if (!isPart(its)) continue;
        const double from = i == 0 ? course.start : stretchOf(its).from;
        const double to = i + 1 < picks.size() ? stretchOf(contactOf(*picks[i + 1])).from : course.end;
        its = alongStretch(its, its.contact().curve, {from, to}, true);
    }
    return true;
}

/// An earlier cut may have taken some of its sides.
bool mayBeCovered(const MO_Curve_on_Surface* curve) {
    return curve->trimStage > 0 && MO_cos_is_trim_boundary(curve) && !zq_q_bs_clsd(curve->spline);
}

/// Of those that bound the same trim, all that hang together with the curve, which comes first.
std::vector<MO_Curve_on_Surface*> windowAlong(MO_Curve_on_Surface* curve) {
    constexpr double kNear = 2e-4;
    std::vector<MO_Curve_on_Surface*> window{curve}, others;
    const Dag_node* const surface = curve->surfaceNode;
    for (MO_Curve_on_Surface* its = DAG_get_curves_on_surface(surface); its; its = its->next)
        if (its != curve && its->trimStage == curve->trimStage && mayBeCovered(its)) others.push_back(its);
    for (size_t i = 0; i < window.size(); ++i)
        std::erase_if(others, [&, &ground = *DAG_get_zq_surface(surface)](MO_Curve_on_Surface* its) {
            const bool goesOn = MO_do_ends_meet(ground, *window[i]->spline, *its->spline, kNear);
            if (goesOn) window.push_back(its);
            return goesOn;
        });
    return window;
}

/// Which of these the edge runs along, if any.
MO_Curve_on_Surface* curveAlong(const MoContact& edge) {
    const MO_CmdContact& place = edge.contact();
    if (place.type != MO_CmdContact::TrimEdge)
        return place.curve && mayBeCovered(place.curve) ? place.curve : nullptr;
    for (MO_Curve_on_Surface* its = DAG_get_curves_on_surface(edge.node()); its; its = its->next)
        if (mayBeCovered(its) && MO_uv_curve_match_trim_edge(its->spline, place.edge)) return its;
    return nullptr;
}

/// Nobody can pick the sides of a window that an earlier cut has taken. Who goes along all others goes along them as well: there may be
/// something of them later.
void takeCoveredSides(std::vector<Input<MoContact>>& line) {
    std::vector<MO_Curve_on_Surface*> along, known, ofEdges;
    for (const MoContact& edge : line) {
        along.push_back(curveAlong(edge));
        if (!along.back() || (!isPart(edge) && edge.contact().curve)) continue;
        const std::vector<MO_Curve_on_Surface*> course = MO_cos_course(along.back()).parts;
        ofEdges.insert(ofEdges.end(), course.begin(), course.end());  // stretches reach over all of them
    }
    for (size_t i = 0; i < along.size(); ++i) {
        if (!along[i] || std::ranges::find(known, along[i]) != known.end()) continue;
        const std::vector<MO_Curve_on_Surface*> window = windowAlong(along[i]);
        known.insert(known.end(), window.begin(), window.end());
        std::vector<Input<MoContact>> covered;
        const bool areAllPicked = std::ranges::all_of(window, [&](MO_Curve_on_Surface* its) {
            if (std::ranges::find(along, its) != along.end() ||
                std::ranges::find(ofEdges, its) != ofEdges.end())
                return true;
            covered.push_back(alsoAlong(line[i], its));
            return isCovered(covered.back());
        });
        if (areAllPicked) line.insert(line.end(), covered.begin(), covered.end());
    }
}

}  // namespace

void MO_go_along_covered_sides(BaseCommand& object) {
    eachLine(object, []<class Edge>(std::vector<Edge>& line) {
        if constexpr (std::is_same_v<Edge, Input<MoContact>>) takeCoveredSides(line);
    });
}

bool MO_go_along_hidden_sides(BaseCommand& object) {
    bool areAny = false;
    const auto look = [&](auto& line) {
        std::vector<MO_Curve_on_Surface*> known;
        for (size_t i = 0; i < line.size(); ++i) {
            const MoContact its = contactOf(line[i]);
            if (!isPart(its) || std::ranges::find(known, its.contact().curve) != known.end()) continue;
            SourceCourse course = MO_cos_course(its.contact().curve);
            const bool isLed = !course.parts.empty() && !areOverBothWalls(course);
            if (!isLed)
                course = {its.contact().curve->spline->start(),
                          its.contact().curve->spline->end(),
                          {its.contact().curve}};
            areAny |= takeAllOf(line, course, isLed, its);
            known.insert(known.end(), course.parts.begin(), course.parts.end());
        }
    };
    eachLine(object, look, true);
    return areAny;
}

/// Of a stretch: a picked one lacks so much at its ends, and goes along it all the same.
constexpr double kHair = 1e-5;

void MO_keep_to_picked_curves(BaseCommand& object) {
    const auto look = [](auto& line) {
        std::vector<MO_Curve_on_Surface*> known;
        for (const auto& first : line) {
            MO_Curve_on_Surface* const curve = contactOf(first).contact().curve;
            if (!curve || !MO_cos_is_trim_boundary(curve) || isPart(contactOf(first)) ||
                std::ranges::find(known, curve) != known.end())
                continue;
            std::vector<MO_Curve_on_Surface*> ring{curve};
            MO_add_those_over_silhouettes(curve->surfaceNode, ring, OverSilhouettes::All);
            known.insert(known.end(), ring.begin(), ring.end());
            const auto isPicked = [&](const auto* its) { return placeIn(line, its) != line.end(); };
            if (std::ranges::all_of(ring, isPicked)) continue;
            for (auto& picked : line) {
                MoContact& its = contactOf(picked);
                MO_Curve_on_Surface* const own = its.contact().curve;
                if (!own || isPart(its) || std::ranges::find(ring, own) == ring.end()) continue;
                // A stretch that is all of the source would count as all of the window.
                const double start = own->spline->start(), end = own->spline->end(),
                             hair = MO_runs_over_both_walls(own) ? kHair * (end - start) : 0;
                its = alongStretch(its, own, {start + hair, end - hair}, true);
            }
        }
    };
    eachLine(object, look, true);
}

bool MO_goes_along_edges(const MO_Command& reader, const MO_Curve_on_Surface* curve) {
    for (const MO_CmdReference* its = reader.constructors; its; its = its->next)
        if (its->contact && its->contact->contact().curve == curve && isPart(*its->contact)) return true;
    return false;
}

bool MO_goes_along_all_of(const MO_Command& reader, const MO_Curve_on_Surface* curve) {
    const std::vector<MO_Curve_on_Surface*> course = MO_cos_course(curve).parts;
    const CurveStretch all{curve->spline->start(), curve->spline->end()};
    double length = 0;
    for (const MO_CmdReference* its = reader.constructors; its; its = its->next) {
        const MO_Curve_on_Surface* const other = its->contact ? its->contact->contact().curve : nullptr;
        if (!other || (other != curve && std::ranges::find(course, other) == course.end())) continue;
        const CurveStretch picked = stretchOf(*its->contact);
        length += std::max(0., std::min(picked.to, all.to) - std::max(picked.from, all.from));
    }
    constexpr double kAll = 1 - 1e-6;
    return length > kAll * (all.to - all.from);
}

bool MO_go_on_along(MO_Command& reader, const MO_Curve_on_Surface* standing,
                    const MO_Curve_on_Surface* neighbour, MO_Curve_on_Surface* part) {
    // He may cut that surface already, and reads nothing of his own cut.
    const std::optional<int> before = MO_own_stage(reader, part->surfaceNode);
    return MO_cmd_edit(&reader, [=](BaseCommand& object) {
        bool isAny = false;
        eachLine(object, [&](auto& line) {
            const auto its = placeIn(line, standing), beside = placeIn(line, neighbour);
            if (its == line.end() || beside == line.end() || placeIn(line, part) != line.end()) return;
            line.insert(beside + 1, alsoAlong(*its, part, before));
            isAny = true;
        });
        return isAny;
    });
}

void MO_go_on_along_whole(const MO_Curve_on_Surface* part, MO_Curve_on_Surface* whole) {
    const std::vector<MO_Command*> others = MO_cmd_users(whole, NodeUse::Read);
    for (MO_Command* reader : MO_cmd_users(part, NodeUse::Read)) {
        const bool isAlone = std::ranges::none_of(
            others, [=](const MO_Command* other) { return &other->row == &reader->row; });
        MO_cmd_edit(reader, [=](BaseCommand& object) {
            bool isAny = false;
            eachLine(object, [&](auto& line) {
                auto its = placeIn(line, part);
                if (its == line.end()) return;
                if (placeIn(line, whole) != line.end())
                    for (; its != line.end(); its = placeIn(line, part)) {
                        passResults(*its, *placeIn(line, whole));
                        line.erase(its);
                    }
                else if (line.size() == 1 && isAlone)
                    contactOf(*its) = allOf(whole, contactOf(*its));
                else
                    return;
                isAny = true;
            });
            return isAny;
        });
    }
}

void MO_replace_edges(MO_Command& reader,
                      const std::function<std::vector<MoContact>(const MoContact&)>& edgesFor) {
    MO_cmd_edit(&reader, [&](BaseCommand& object) {
        bool isAny = false;
        eachLine(object, [&]<class Edge>(std::vector<Edge>& line) {
            if constexpr (std::is_same_v<Edge, Input<MoContact>>) {
                std::vector<Edge> now;
                const auto isThere = [&](const MoContact& edge) {
                    return std::ranges::any_of(
                        now, [&](const Edge& its) { return CommandThing(*its) == CommandThing(edge); });
                };
                for (const Edge& edge : line) {
                    const std::vector<MoContact> others = edgesFor(edge);
                    isAny |= !others.empty();
                    if (others.empty()) now.push_back(edge);
                    for (const MoContact& other : others)
                        if (!isThere(other)) now.emplace_back(other);
                }
                line = std::move(now);
            }
        });
        return isAny;
    });
}

bool MO_runs_along_border(const MO_Curve_on_Surface* curve) {
    const zq_surface* const ground = DAG_get_zq_surface(curve->surfaceNode);
    if (!ground) return false;
    const int open = (ground->u.form == ZQ_FORM_OPEN ? UV_LOW_U | UV_HIGH_U : 0) |
                     (ground->v.form == ZQ_FORM_OPEN ? UV_LOW_V | UV_HIGH_V : 0);
    const double size = std::min(ground->u.end() - ground->u.start(), ground->v.end() - ground->v.start());
    constexpr double kNext = 1e-6;
    return MO_cos_on_domain_side(curve, kNext * size) & open;
}

/// A window that ends on the border has no rim there.
static bool isAnythingBeside(const MoContact& edge) {
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    const auto left = trimFacesAt(edge.node(), edge.trimStage());
    if (!left) return true;
    const zq_surface& ground = *DAG_get_zq_surface(edge.node());
    double uv[4] = {};
    zq_eval_bs_0(std::midpoint(curve->spline->start(), curve->spline->end()), curve->spline, uv);
    constexpr double kInwards = 1e-3;
    const auto inwards = [](double t, const zq_surface::Direction& d) {
        return std::lerp(t, std::midpoint(d.start(), d.end()), kInwards);
    };
    const double u = inwards(uv[0], ground.u), v = inwards(uv[1], ground.v);
    bool isAny = false;
    zq_for_ring(left->ring.get(),
                [&](const zq_face* face) { isAny |= nurbs::Region(face).contains(u, v, 0); });
    return isAny;
}

/// It waits on its surface or together with that, or its window has left it behind.
static bool isAway(const MO_Curve_on_Surface* curve) {
    return DAG_is_curve_waiting(curve) || MO_is_left_behind(curve) || MO_is_absent(curve->surfaceNode);
}
/// It lies on such a curve or on a surface that waits, or nothing is left beside it.
static bool isAway(const MoContact& edge) {
    if (edge.isOnSurface() && MO_is_absent(edge.node())) return true;
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    return curve &&
           (isAway(curve) || isCovered(edge) || (MO_runs_along_border(curve) && !isAnythingBeside(edge)));
}

/// Where another window has cut the rim that the curve bounds, that comes in several stretches. Nothing where it comes in one.
static std::vector<CurveStretch> stretchesApart(const MoContact& edge) {
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    if (!curve || isPart(edge) || !MO_cos_is_trim_boundary(curve)) return {};
    const auto left = facesPicked(edge);
    if (!left) return {};
    const zq_spline& its = *curve->spline;
    const double length = its.end() - its.start(), nothing = kHair * length;
    std::vector<CurveStretch> edges, apart;
    for (const TrimMatch& match : MO_cos_trim_edge_matches(left->get(), &its))
        edges.push_back({std::min(match.from, match.to), std::max(match.from, match.to)});
    std::ranges::sort(edges, {}, &CurveStretch::from);
    for (const CurveStretch& next : edges) {
        if (apart.empty() || next.from > apart.back().to + nothing)
            apart.push_back(next);
        else
            apart.back().to = std::max(apart.back().to, next.to);
    }
    if (apart.size() > 1 && zq_q_bs_clsd(&its) &&
        apart.front().from + length <= apart.back().to + nothing) {  // one runs on over its seam
        apart.back().to = apart.front().to + length;
        apart.erase(apart.begin());
    }
    return apart.size() > 1 ? apart : std::vector<CurveStretch>();
}

std::vector<MoContact> MO_edges_there(const MoContact& edge) {
    const SourceCourse course = isPart(edge) ? MO_cos_course(edge.contact().curve) : SourceCourse();
    std::vector<MoContact> there;
    if (!(course.end > course.start)) {
        if (!isAway(edge)) there.push_back(edge);
        return there;
    }
    const CurveStretch picked = stretchOf(edge);
    const double nothing = 1e-6 * (course.end - course.start);
    const zq_spline& own = *edge.contact().curve->spline;
    // Over the silhouette of a tube the same stretch may be there once more, in the other wall.
    const auto isOther = [&](const zq_spline& its) {
        return &its != &own && std::min(its.end(), own.end()) - std::max(its.start(), own.start()) > nothing;
    };
    for (const auto& [curve, stretch] : edgesOf(course, edge)) {
        if (isAway(curve) || isOther(*curve->spline)) continue;
        CurveStretch both{std::max(stretch.from, picked.from), std::min(stretch.to, picked.to)};
        const double hair = 2 * kHair * (picked.to - picked.from);
        if (both.from - stretch.from < hair) both.from = stretch.from;
        if (stretch.to - both.to < hair) both.to = stretch.to;
        if (both.to - both.from > nothing) there.push_back(alongStretch(edge, curve, both, false));
    }
    return there;
}

namespace {

/// Pipes and blends are one surface, and offsets in a plane one curve for each chain.
bool goesAlongOneLine(const BaseCommand& object) {
    return dynamic_cast<const TubeSurface*>(&object) || dynamic_cast<const FreeformBlend*>(&object) ||
           dynamic_cast<const ProfileBlend*>(&object) || dynamic_cast<const BlendSurface*>(&object) ||
           dynamic_cast<const CurveOffsetTool*>(&object);
}

/// Of the line that the curve was drawn from. Who has picked only some edges along it keeps to these.
bool goesAlongAllOf(const std::vector<Input<MoContact>>& line, const MO_Curve_on_Surface* curve) {
    const SourceCourse course = MO_cos_course(curve);
    if (!(course.end > course.start)) {
        const auto its = placeIn(line, curve);
        return its != line.end() && !isPart(*its);
    }
    const double nothing = 1e-6 * (course.end - course.start);
    double from = course.end, to = course.start;
    for (const MoContact& edge : line) {
        if (std::ranges::find(course.parts, edge.contact().curve) == course.parts.end()) continue;
        if (!isPart(edge)) return true;
        const CurveStretch its = stretchOf(edge);
        from = std::min(from, its.from), to = std::max(to, its.to);
    }
    return from <= course.start + nothing && to >= course.end - nothing;
}

void addWhatIsThere(const std::vector<Input<MoContact>>& line, const MoContact& edge,
                    std::vector<Input<MoContact>>& there) {
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    const SourceCourse course = isPart(edge) && !isAway(curve) ? MO_cos_course(curve) : SourceCourse();
    if (!areOverBothWalls(course) || !goesAlongAllOf(line, curve)) {
        for (const MoContact& part : MO_edges_there(edge)) {
            const std::vector<CurveStretch> stretches = stretchesApart(part);
            if (stretches.empty()) there.emplace_back(part);
            for (const CurveStretch& stretch : stretches)
                there.emplace_back(alongStretch(part, part.contact().curve, stretch, false));
        }
        return;
    }
    for (MO_Curve_on_Surface* part : course.parts)
        if (placeIn(there, part) == there.end()) there.emplace_back(allOf(part, edge));
}

/// Over the silhouette of a tube a window lies in both walls. Who goes along all that it has in one of them goes along the rest as well,
/// until it is back.
void goOnInOtherWall(const std::vector<Input<MoContact>>& line, std::vector<Input<MoContact>>& there) {
    std::vector<const Dag_node*> known;
    std::vector<MoContact> others;
    for (const MoContact& first : there) {
        const Dag_node* const surface = first.node();
        if (!first.contact().curve || std::ranges::find(known, surface) != known.end()) continue;
        known.push_back(surface);
        std::vector<MO_Curve_on_Surface*> curves;
        for (const MoContact& edge : there)
            if (MO_Curve_on_Surface* const its = edge.contact().curve;
                its && edge.node() == surface && std::ranges::find(curves, its) == curves.end())
                curves.push_back(its);
        const size_t count = curves.size();
        MO_add_those_over_silhouettes(surface, curves, OverSilhouettes::All);
        const std::span own = std::span(curves).first(count), added = std::span(curves).subspan(count);
        const auto isLeftOut = [=](const MO_Curve_on_Surface* curve) {
            return std::ranges::any_of(own, [=](const MO_Curve_on_Surface* its) {
                return MO_cos_sides(its).wall == MO_cos_sides(curve).wall;
            });
        };
        if (added.empty() || std::ranges::any_of(added, isLeftOut)) continue;
        if (std::ranges::all_of(own, MO_runs_over_both_walls)) continue;  // they were picked there
        if (!std::ranges::all_of(own, [&](const auto* curve) { return goesAlongAllOf(line, curve); }))
            continue;
        for (MO_Curve_on_Surface* curve : added) others.push_back(allOf(curve, first));
    }
    there.insert(there.end(), others.begin(), others.end());
}

/// They trim surfaces whose edges they go along: these go with that.
bool cutsAlongEdges(const BaseCommand& object) {
    if (auto* blend = dynamic_cast<const FreeformBlend*>(&object))
        return blend->settings.trim != EndTrim::None;
    if (auto* blend = dynamic_cast<const ProfileBlend*>(&object))
        return blend->settings.trim != EndTrim::None;
    return dynamic_cast<const FilletFlange*>(&object) || dynamic_cast<const TubularOffset*>(&object) ||
           dynamic_cast<const PanelGap*>(&object) || dynamic_cast<const AcceleratedSurface*>(&object);
}

/// What the edges run along stays.
void leaveTrimEdges(BaseCommand& object) {
    bool areAny = false;
    eachLine(object, [&](auto& line) {
        for (auto& edge : line) areAny |= command_fields::leaveTrimEdge(contactOf(edge));
    });
    if (areAny) MO_go_along_hidden_sides(object);
}

}  // namespace

EdgesThere::EdgesThere(BaseCommand& object) {
    if (cutsAlongEdges(object)) leaveTrimEdges(object);
    const bool isOneLine = goesAlongOneLine(object);
    eachLine(object, [&]<class Edge>(std::vector<Edge>& line) {
        if constexpr (std::is_same_v<Edge, Input<MoContact>>) {
            Line its{line, {}, {}};
            std::vector<Edge> there;
            bool mayDiffer = false;
            for (const Edge& edge : line) {
                its.places.push_back(there.size());
                addWhatIsThere(line, edge, there);
                const bool isAway = there.size() == its.places.back();
                if (isAway) its.places.back() = SIZE_MAX;
                mayDiffer |= isPart(edge) || isAway;
            }
            goOnInOtherWall(line, there);
            if (there.size() == line.size() && !mayDiffer && !(isOneLine && MO_lines_apart(line).size() > 1))
                return;
            if (isOneLine)
                if (auto lines = MO_lines_apart(there); lines.size() > 1) {
                    for (size_t& place : its.places)
                        if (place < there.size())
                            place = std::ranges::find(lines[0], there[place]) - lines[0].begin();
                    there = std::move(lines[0]), m_areLongestAlone = true;
                }
            its.all = std::exchange(line, std::move(there));
            m_lines.push_back(std::move(its));
        }
    });
}

EdgesThere::~EdgesThere() {
    for (auto& [line, all, places] : m_lines) {
        // A run may turn them round, so that all go one way.
        for (size_t i = 0; i < all.size(); ++i)
            if (places[i] < line.size() && line[places[i]]->isReversed() != all[i]->isReversed())
                all[i].value.reverse();
        line = std::move(all);
    }
}
