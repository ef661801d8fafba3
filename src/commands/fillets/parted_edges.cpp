#include "commands/fillets/parted_edges.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "commands/commands.h"
#include "commands/fillets/chain_lines.h"
#include "commands/fillets/edge_parts.h"
#include "commands/fillets/meant_sides.h"
#include "commands/history.h"
#include "commands/picked_lines.h"
#include "commands/trim/drawers.h"
#include "commands/trim/stage_read.h"
#include "geometry/trims/drawings.h"
#include "scene/shapes/surface_curves.h"

using namespace edge_parts;

/// But for those whose results others go on from: they wait with their curves.
static void eachLine(BaseCommand& object, const GoesAlongLines::VisitLine& visit) {
    MO_each_picked_line(object, [&](const PickedLine& line) {
        if (!line.isBuiltOn) visit(line);
    });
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
        eachLine(object, [&](const PickedLine& line) {
            const std::optional<size_t> its = line.find(standing), beside = line.find(neighbour);
            if (!its || !beside || line.find(part)) return;
            line.insert(*beside + 1, *its, allOf(part, line[*its], before));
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
            eachLine(object, [&](const PickedLine& line) {
                std::optional<size_t> its = line.find(part);
                if (!its) return;
                if (line.find(whole))
                    for (; its; its = line.find(part)) {
                        line.passResults(*its, *line.find(whole));
                        line.erase(*its);
                    }
                else if (line.size() == 1 && isAlone)
                    line[*its] = allOf(whole, line[*its]);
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
        eachLine(object, [&](const PickedLine& line) {
            if (!line.plain) return;
            std::vector<Input<MoContact>> now;
            const auto isThere = [&](const MoContact& edge) {
                return std::ranges::any_of(
                    now, [&](const MoContact& its) { return CommandThing(its) == CommandThing(edge); });
            };
            for (const MoContact& edge : *line.plain) {
                const std::vector<MoContact> others = edgesFor(edge);
                isAny |= !others.empty();
                if (others.empty()) now.emplace_back(edge);
                for (const MoContact& other : others)
                    if (!isThere(other)) now.emplace_back(other);
            }
            *line.plain = std::move(now);
        });
        return isAny;
    });
}

namespace {

auto firstAlong(const MO_Curve_on_Surface* curve, const std::vector<Input<MoContact>>& line) {
    return std::ranges::find_if(line, [=](const MoContact& its) { return its.contact().curve == curve; });
}

/// Of the line that the curve was drawn from. Who has picked only some edges along it keeps to these.
bool goesAlongAllOf(const std::vector<Input<MoContact>>& line, const MO_Curve_on_Surface* curve) {
    const SourceCourse course = MO_cos_course(curve);
    if (!(course.end > course.start)) {
        const auto its = firstAlong(curve, line);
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
        if (firstAlong(part, there) == there.end()) there.emplace_back(allOf(part, edge));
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

/// What the edges run along stays.
void leaveTrimEdges(BaseCommand& object) {
    bool areAny = false;
    eachLine(object, [&](const PickedLine& line) {
        for (size_t i = 0; i < line.size(); ++i) areAny |= command_fields::leaveTrimEdge(line[i]);
    });
    if (areAny) MO_go_along_hidden_sides(object);
}

}  // namespace

EdgesThere::EdgesThere(BaseCommand& object) {
    const auto* const kind = dynamic_cast<const GoesAlongLines*>(&object);
    if (!kind) return;
    if (kind->trimsAlongLines()) leaveTrimEdges(object);
    const bool isOneLine = kind->makesOneOfEachLine();
    eachLine(object, [&](const PickedLine& its) {
        if (its.plain) seek(*its.plain, isOneLine);
    });
}

void EdgesThere::seek(std::vector<Input<MoContact>>& line, bool isOneLine) {
    Line its{line, {}, {}};
    std::vector<Input<MoContact>> there;
    bool mayDiffer = false;
    for (const MoContact& edge : line) {
        its.places.push_back(there.size());
        addWhatIsThere(line, edge, there);
        const bool isAway = there.size() == its.places.back();
        if (isAway) its.places.back() = SIZE_MAX;
        mayDiffer |= isPart(edge) || isAway;
    }
    goOnInOtherWall(line, there);
    if (there.size() == line.size() && !mayDiffer && !(isOneLine && MO_lines_apart(line).size() > 1)) return;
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

EdgesThere::~EdgesThere() {
    for (auto& [line, all, places] : m_lines) {
        // A run may turn them round, so that all go one way.
        for (size_t i = 0; i < all.size(); ++i)
            if (places[i] < line.size() && line[places[i]]->isReversed() != all[i]->isReversed())
                all[i].value.reverse();
        line = std::move(all);
    }
}
