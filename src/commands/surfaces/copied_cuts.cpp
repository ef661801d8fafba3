#include "commands/surfaces/copied_cuts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "commands/commands.h"
#include "commands/trim/further_faces.h"
#include "geometry/edits/followed_curves.h"
#include "geometry/trims/pick_insides.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;

CutsOfOriginals::CutsOfOriginals(const std::vector<const MO_Curve_on_Surface*>& lines) {
    for (const MO_Curve_on_Surface* line : lines)
        if (const uint64_t number = MO_cos_number(line))
            if (const std::set<CutPart> parts = MO_parts_cut_off({line}); parts.size() == 1)
                m_areInsidesGone.emplace(number, parts.begin()->isInsideGone());
}

void CutsOfOriginals::tell(std::vector<MetSurface>& copies) const {
    if (m_areInsidesGone.empty()) return;
    std::unordered_map<const Dag_node*, bool> ofBodies;
    for (const MetSurface& copy : copies)
        for (auto* line = DAG_get_curves_on_surface(copy.its.node); line; line = line->next)
            if (line->flags & COS_OF_ORIGINAL)
                if (const auto its = m_areInsidesGone.find(MO_cos_number(line));
                    its != m_areInsidesGone.end())
                    ofBodies.emplace(DAG_get_parent(copy.its.node), its->second);
    for (MetSurface& copy : copies)  // also the floors of pockets, which nothing has cut
        if (const auto its = ofBodies.find(DAG_get_parent(copy.its.node)); its != ofBodies.end())
            copy.isInsideGone = its->second;
}

/// All of the line runs along edges of the faces.
static bool runsAlongEdges(const zq_spline& line, const MetSurface& ground, double tolerance) {
    std::vector<const zq_spline*> edges;
    zq_for_ring_edges(ground.faces.get(), [&](const zq_tedge* edge) {
        zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                    [&](const zq_spline* piece) { edges.push_back(piece); });
    });
    constexpr int kPlaces = 8;
    const zq_surface& surface = *ground.its.surface;
    for (int i = 0; i < kPlaces; ++i) {
        const Point uv = nurbs::pointAt(line, std::lerp(line.start(), line.end(), (i + 0.5) / kPlaces)),
                    place = nurbs::pointAt(surface, uv[0], uv[1]);
        const auto isNear = [&](const zq_spline* edge) {
            nurbs::CurvePoint next;
            if (!nurbs::CurveSearch(edge).closest(uv.data(), next)) return false;
            const Point there = nurbs::pointAt(*edge, next.t);
            return distance(place, nurbs::pointAt(surface, there[0], there[1])) < tolerance;
        };
        if (std::ranges::none_of(edges, isNear)) return false;
    }
    return true;
}

bool MO_leave_further_lines(MetSurface& copy, double tolerance) {
    UvCurves all = std::exchange(copy.drawn, {});
    const std::vector<size_t> cutters = std::exchange(copy.cutters, {});
    bool isAllThere = true;
    for (size_t i = 0; i < all.size(); ++i) {
        const zq_spline& line = *all[i].spline;
        if (runsAlongEdges(line, copy, tolerance)) continue;
        double length = 0;
        for (const CurveStretch& part : MO_meeting_within_faces(copy.faces.get(), line, nullptr, line)) {
            length += part.to - part.from;
            UvCurve its = {ZqOwned<zq_spline>(zq_bs_trim(part.from, part.to, &line)), all[i].sides,
                           all[i].met};
            if (!its.spline) continue;
            copy.drawn.push_back(std::move(its));
            copy.cutters.push_back(cutters[i]);
        }
        isAllThere = isAllThere && length > 0.999 * (line.end() - line.start());
    }
    return isAllThere && (copy.drawn.empty() || !DAG_get_disp_invisible(copy.its.node));
}

void MO_cut_copies(const std::vector<MetSurface>& copies, const DrawnCurves& drawn) {
    for (const MetSurface& copy : copies) {
        if (!copy.isInsideGone) continue;
        std::vector<MO_Curve_on_Surface*> lines;
        bool isCut = false;
        for (MO_Curve_on_Surface* line : drawn)
            if (line && line->surfaceNode == copy.its.node) {
                isCut |= MO_cos_is_trim_boundary(line);
                if (!DAG_is_curve_waiting(line)) lines.push_back(line);
            }
        if (isCut || lines.empty()) continue;
        MO_cmd_current()->object->declare();  // picks ask who draws the curves
        trimAgainBeside(copy.its.node, DAG_get_trim_face_list(copy.its.node) + 1, lines, *copy.isInsideGone);
    }
}
