#include "commands/fillets/parted_edges.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "commands/commands.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/curve_on_surface_approx.h"
#include "commands/drawn_curves.h"
#include "commands/fillets/blend_surface.h"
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
#include "geometry/on_surfaces/cos_shapes.h"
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
void eachLine(BaseCommand& object, Visit visit) {
    if (auto* edges = edgesOf(object)) return visit(*edges);
    if (auto* tube = dynamic_cast<TubeSurface*>(&object)) return visit(tube->rail);
    if (auto* round = dynamic_cast<Round*>(&object)) return visit(round->edges);
    if (auto* round = dynamic_cast<Round90*>(&object)) return visit(round->edges);
    if (auto* offset = dynamic_cast<Offset*>(&object); offset && !areBuiltOn(*offset)) visit(offset->curves);
    if (auto* copy = dynamic_cast<CurveOnSurfaceApprox*>(&object)) return visit(copy->chain);
    if (auto* face = dynamic_cast<SetFace*>(&object)) return visit(face->curves);
    if (auto* blend = dynamic_cast<FreeformBlend*>(&object)) visit(blend->first), visit(blend->second);
    if (auto* blend = dynamic_cast<ProfileBlend*>(&object)) visit(blend->first), visit(blend->second);
    if (auto* blend = dynamic_cast<BlendSurface*>(&object)) visit(blend->first), visit(blend->second);
    if (auto* offset = dynamic_cast<CurveOffsetTool*>(&object))
        for (ChainToOffset& chain : offset->chains)
            if (!areBuiltOn(chain)) visit(chain.curves);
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

/// It runs on as the one that is gone along already.
MoContact allOf(MO_Curve_on_Surface* curve, const MoContact& standing) {
    MoContact its(DagNodeInstance(curve->surfaceNode), curve);
    if (standing.isReversed()) its.reverse();
    return its;
}

Input<MoContact> alsoAlong(const Input<MoContact>& standing, MO_Curve_on_Surface* part) {
    return allOf(part, standing);
}
CurveToOffset alsoAlong(const CurveToOffset& standing, MO_Curve_on_Surface* part) {
    CurveToOffset its = allOf(part, standing.curve);
    its.distance = standing.distance, its.isTurned = standing.isTurned;
    return its;
}

RoundedEdge alsoAlong(const RoundedEdge& standing, MO_Curve_on_Surface* part) {
    return {.edge = allOf(part, standing.edge), .radius = standing.radius, .isExtended = standing.isExtended};
}

template <class Edge>
void passResults(const Edge&, const Edge&) {}
/// Its next run makes one of them.
void passResults(const CurveToOffset& part, CurveToOffset& whole) {
    whole.onSurface.insert(whole.onSurface.end(), part.onSurface.begin(), part.onSurface.end());
}

}  // namespace

void MO_go_along_whole_rim(MO_Curve_on_Surface* curve, bool isFreshlyPicked) {
    if (!isFreshlyPicked && !zq_q_bs_clsd(curve->spline)) return;
    const auto isPart = [=](auto& its) {
        const MO_CmdContact& place = contactOf(its).contact();
        return place.curve == curve && place.max > place.min;
    };
    std::vector<double> edges;  // their middles, in shares of the curve
    const auto findEdges = [&] {
        const double start = curve->spline->start(), length = curve->spline->end() - start;
        zq_face* const faces = DAG_get_first_trim_region(curve->surfaceNode);
        for (const TrimMatch& edge : MO_cos_trim_edge_matches(faces, curve->spline))
            edges.push_back((std::midpoint(edge.from, edge.to) - start) / length);
    };
    const auto join = [&]<class Edge>(std::vector<Edge>& line) {
        if (std::is_same_v<Edge, CurveToOffset>) return false;  // offsets have one for each
        bool isJoined = false;
        for (auto first = line.begin(); first != line.end(); ++first) {
            if (!isPart(*first)) continue;
            if (edges.empty()) findEdges();
            const MoContact standing = contactOf(*first);
            const auto isBeside = [&](auto& its) {
                return isPart(its) && contactOf(its).instance() == standing.instance();
            };
            const auto isPicked = [&](double share) {
                return std::ranges::any_of(line, [&](auto& its) {
                    const MO_CmdContact& place = contactOf(its).contact();
                    return isBeside(its) && share >= place.min && share <= place.max;
                });
            };
            if (edges.empty() || !std::ranges::all_of(edges, isPicked)) continue;
            line.erase(std::remove_if(first + 1, line.end(), isBeside), line.end());
            MoContact whole(standing.instance(), curve);
            if (standing.isReversed()) whole.reverse();
            contactOf(*first) = whole;
            isJoined = true;
        }
        return isJoined;
    };
    for (MO_Command* reader : MO_cmd_users(curve, NodeUse::Read)) {
        bool isAny = false;
        eachLine(*reader->object, [&](auto& line) { isAny |= std::ranges::any_of(line, isPart); });
        if (!isAny) continue;
        MO_cmd_edit(reader, [&](BaseCommand& object) {
            bool isJoined = false;
            eachLine(object, [&](auto& line) { isJoined |= join(line); });
            return isJoined;
        });
    }
}

bool MO_go_on_along(MO_Command& reader, const MO_Curve_on_Surface* standing,
                    const MO_Curve_on_Surface* neighbour, MO_Curve_on_Surface* part) {
    return MO_cmd_edit(&reader, [=](BaseCommand& object) {
        bool isAny = false;
        eachLine(object, [&](auto& line) {
            const auto its = placeIn(line, standing), beside = placeIn(line, neighbour);
            if (its == line.end() || beside == line.end() || placeIn(line, part) != line.end()) return;
            line.insert(beside + 1, alsoAlong(*its, part));
            isAny = true;
        });
        return isAny;
    });
}

void MO_go_on_along_lines(MO_Command& reader, const MO_Curve_on_Surface* standing,
                          const std::vector<std::vector<MO_Curve_on_Surface*>>& lines) {
    const BaseCommand* const object = reader.object.get();
    const bool alongAll = dynamic_cast<const Draft*>(object) || dynamic_cast<const TubularOffset*>(object) ||
                          dynamic_cast<const Offset*>(object) || dynamic_cast<const Round*>(object) ||
                          dynamic_cast<const Round90*>(object);
    const auto lengthOf = [](const auto& line) {
        double length = 0;
        for (const MO_Curve_on_Surface* curve : line) length += MO_cos_length(curve);
        return length;
    };
    const auto longest = std::ranges::max_element(lines, {}, lengthOf);
    for (const auto& line : lines)
        if (alongAll || &line == &*longest)
            for (MO_Curve_on_Surface* curve : line) MO_go_on_along(reader, standing, standing, curve);
    if (alongAll) return;
    MO_cmd_edit(&reader, [&](BaseCommand& its) {
        size_t left = 0;
        eachLine(its, [&](auto& along) {
            left += std::erase_if(along, [&](auto& edge) {
                const MO_Curve_on_Surface* const curve = contactOf(edge).contact().curve;
                return std::ranges::any_of(lines, [&](const auto& line) {
                    return &line != &*longest && std::ranges::find(line, curve) != line.end();
                });
            });
        });
        return left > 0;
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

bool MO_is_edge_away(const MoContact& edge) {
    const MO_Curve_on_Surface* const curve = edge.contact().curve;
    if (!curve) return false;
    return DAG_is_curve_waiting(curve) || (MO_runs_along_border(curve) && !isAnythingBeside(edge));
}

EdgesThere::EdgesThere(BaseCommand& object) {
    const auto isAway = [](const Input<MoContact>& edge) { return MO_is_edge_away(edge); };
    eachLine(object, [&]<class Edge>(std::vector<Edge>& line) {
        if constexpr (std::is_same_v<Edge, Input<MoContact>>) {
            for (size_t i = 0; i < line.size(); ++i)
                if (isAway(line[i])) m_away.push_back({line, i, line[i]});
            std::erase_if(line, isAway);
        }
    });
}

EdgesThere::~EdgesThere() {
    for (const auto& [line, place, edge] : m_away)
        line.insert(line.begin() + ptrdiff_t(std::min(place, line.size())), edge);
}
