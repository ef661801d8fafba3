#include "commands/fillets/other_edges.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <utility>

#include "commands/commands.h"
#include "commands/curve_courses.h"
#include "commands/fillets/edge_parts.h"
#include "commands/history.h"
#include "commands/picked_lines.h"
#include "commands/places_on.h"
#include "commands/standing_results.h"
#include "commands/trim/drawers.h"
#include "nurbs/curves/curves.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

using Curves = std::vector<MO_Curve_on_Surface*>;

struct Heirs {
    Curves former, now;
    std::vector<int> places;  ///< of each former one's heir among those that there are now, or -1

    std::optional<size_t> find(const MoContact& picked) const {
        const auto its = std::ranges::find(former, picked.contact().curve);
        if (its == former.end()) return std::nullopt;
        const CurveStretch all{(*its)->spline->start(), (*its)->spline->end()},
            part = edge_parts::stretchOf(picked);
        const double hair = 2 * edge_parts::kHair * (all.to - all.from);
        if (part.from > all.from + hair || part.to < all.to - hair) return std::nullopt;
        return its - former.begin();
    }
};

/// Nothing where it goes along none of them, or nothing tells along which it should go on.
bool goOnAlong(const PickedLine& line, const Heirs& heirs) {
    std::vector<std::pair<size_t, size_t>> picked;  // where in the line, and which of the former ones
    std::set<size_t> known;
    for (size_t i = 0; i < line.size(); ++i)
        if (const std::optional<size_t> its = heirs.find(line[i]))
            picked.emplace_back(i, *its), known.insert(*its);
    const bool areAll = known.size() == heirs.former.size();
    if (picked.empty() || (!areAll && heirs.former.size() != heirs.now.size())) return false;
    std::set<size_t> there;
    std::vector<size_t> idle;
    size_t standing = 0;
    for (const auto& [i, former] : picked) {
        const int heir = heirs.places[former];
        if (heir < 0 || !there.insert(heir).second) {
            idle.push_back(i);
            continue;
        }
        standing = i;
        if (line[i].contact().curve != heirs.now[heir]) line[i] = edge_parts::allOf(heirs.now[heir], line[i]);
    }
    for (size_t i = 0; i < heirs.now.size() && areAll; ++i)
        if (!there.contains(i))
            line.insert(line.size(), standing, edge_parts::allOf(heirs.now[i], line[standing]));
    for (; !idle.empty(); idle.pop_back()) line.erase(idle.back());
    return true;
}

Heirs heirsOf(const CurveGround& ground, const auto& edges, Curves now) {
    std::vector<CurveCourse> before, after;
    qxLinear::Vector step;
    for (const auto& edge : edges) {
        before.emplace_back(*edge.shape, ground);
        step -= (before.back().centre() - qxLinear::Point()) / double(edges.size());
    }
    for (const MO_Curve_on_Surface* curve : now) {
        after.emplace_back(*curve->spline, ground);
        step += (after.back().centre() - qxLinear::Point()) / double(now.size());
    }
    Heirs heirs{{}, std::move(now), std::vector<int>(before.size(), -1)};
    for (const auto& edge : edges) heirs.former.push_back(edge.curve);
    std::vector<bool> isTaken(after.size(), false);
    MO_match_nearest(
        heirs.places, isTaken, [&](size_t i, size_t j) { return before[i].moved(step).from(after[j]); },
        [](size_t, size_t) { return true; });
    return heirs;
}

bool isOneOf(const Dag_node* face, const DrawnSources& faces) {
    return std::ranges::find(faces, face->uuid.get(), &DrawnSource::node) != faces.end();
}

}  // namespace

EdgesOfBody::EdgesOfBody(const Outputs& drawn, DrawnSources faces) : m_faces(std::move(faces)) {
    for (MO_Curve_on_Surface* const curve : drawn) {
        if (!curve || !curve->surfaceNode || DAG_is_curve_waiting(curve)) continue;
        std::vector<Edge>& edges = m_onEach[curve->surfaceNode];
        if (edges.empty()) MO_leave_trim_edges(curve->surfaceNode);
        edges.push_back({curve, ZqOwned<zq_spline>(zq_bs_copy(curve->spline))});
    }
}

void EdgesOfBody::goOnAs(const Outputs& drawn, const std::vector<Dag_node*>& faces) const {
    for (const auto& [surface, edges] : m_onEach) {
        std::vector<MO_Command*> readers;
        for (const Edge& edge : edges)
            for (MO_Command* reader : MO_cmd_users(edge.curve, NodeUse::Read))
                if (MO_cmd_is_history_type(reader) && std::ranges::find(readers, reader) == readers.end())
                    readers.push_back(reader);
        Curves now;
        for (MO_Curve_on_Surface* const curve : drawn)
            if (curve && curve->surfaceNode == surface && !DAG_is_curve_waiting(curve)) now.push_back(curve);
        if (readers.empty() || now.empty()) continue;
        const Heirs heirs = heirsOf(CurveGround(*DAG_get_zq_surface(surface)), edges, std::move(now));
        const auto goOn = [&](BaseCommand& object) {
            bool isAny = false;
            MO_each_picked_line(object, [&](const PickedLine& line) {
                if (!line.isBuiltOn) isAny |= goOnAlong(line, heirs);
            });
            auto* const kind = dynamic_cast<GoesAlongLines*>(&object);
            std::vector<Input<Dag_node*>>* const beside = isAny && kind ? kind->surfacesBeside() : nullptr;
            if (!beside) return isAny;
            const auto isOfEither = [&](const Input<Dag_node*>& its) {
                return isOneOf(its, m_faces) || std::ranges::find(faces, its.value) != faces.end();
            };
            std::erase_if(*beside, isOfEither);
            std::ranges::copy_if(faces, std::back_inserter(*beside), std::not_fn(DAG_get_disp_invisible));
            return true;
        };
        for (MO_Command* reader : readers) MO_cmd_edit(reader, goOn);
    }
}

bool MO_is_left_by_body(const MO_Curve_on_Surface* edge) {
    if (!edge || !DAG_is_curve_waiting(edge)) return false;
    CurveDrawings drawings;
    const DrawnSource* const source = drawings.of(edge).source;
    return source && !source->isListed;
}
