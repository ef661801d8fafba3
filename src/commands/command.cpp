#include "commands/command.h"

#include <algorithm>
#include <array>
#include <unordered_set>

#include "application/tolerances.h"
#include "application/undo.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/others_in_groups.h"
#include "commands/recording.h"
#include "commands/replaced_by_copy.h"
#include "commands/trimmed_results.h"
#include "display/entities/duplicates.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/planar_face.h"

using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

BaseCommand::~BaseCommand() {
    qxHearthBase::undoForgetUse(lastUndoUse);
}

namespace {

/// What was made of inputs that an edit has taken out.
void removeResultsWithoutInputs(BaseCommand& object, std::vector<CommandThing> made) {
    if (!object.hasResultsOfInputs() || VO_undo_is_active()) return;
    std::erase_if(made, [its = object.command()](const CommandThing& thing) {
        if (thing.curve ? MO_cmd_is_target(its, thing.curve) : MO_cmd_is_target(its, thing.node, false))
            return true;
        return thing.curve ? MO_cmd_is_constructor(its, thing.curve)
                           : MO_cmd_is_constructor(its, thing.node);  // the edit has made an input of it
    });
    MO_leave_others(made);
    for (const CommandThing& thing : made) {
        if (thing.curve)
            command_fields::remove(thing.curve);
        else if (thing.node && !DAG_is_deleted(thing.node))
            command_fields::remove(thing.node);
    }
}

}  // namespace

void announceChange(BaseCommand* object) {
    MO_Command* const command = object->command();
    if (!command) return;
    if (MO_cmd_is_installed(command)) {
        std::vector<CommandThing> made = MO_things_made(*command);
        object->declare();
        removeResultsWithoutInputs(*object, std::move(made));
    }
    command->touch();
    command->graph().wake(*command);  // it may have waited for an input
}

/// It names them no more before that is announced: its results stay in the scene.
bool BaseCommand::goOnWithout(const LetGo& letGo) {
    if (VO_undo_is_active()) return true;            // what it has lost comes and goes with the step
    if (MO_cmd_current() == command()) return true;  // it is at work with it, and asked again afterwards
    return MO_cmd_let_go(command(), letGo) && command()->constructors && validate() == 0;
}

void command_fields::addParts(const MO_Command& command, Things& things) {
    if (!(command.row.traits & kReadsBranches)) return;
    std::unordered_set<const Dag_node*> known;
    for (const auto* list : {&things.constructors, &things.targets})
        for (const CommandThing& thing : *list)
            if (!thing.contact) known.insert(thing.node);
    for (size_t i = 0, count = things.constructors.size(); i < count; ++i) {
        Dag_node* const top = things.constructors[i].node;
        if (!top || things.constructors[i].contact) continue;
        DAG_for_each_below(top, [&](Dag_node* node) {
            if (known.insert(node).second) things.constructors.emplace_back(node).isPart = true;
        });
    }
}

Dag_node* command_fields::nodeOf(MO_Curve_on_Surface* curve) {
    return MO_cos_get_surface_node(curve);
}
bool command_fields::isInScene(const Dag_node* node) {
    return node && !DAG_is_deleted(node);
}
bool command_fields::names(const DagNodeInstance& place, const void* record) {
    if (!place.node()) return false;
    const Dag_path* way = place.path();
    return place.node() == record || (way && std::ranges::find(way->nodes, record) != way->nodes.end());
}
bool command_fields::names(const MoContact& place, const void* record) {
    return names(place.instance(), record) || (place.contact().curve && place.contact().curve == record);
}

namespace {

/// What leads from an input to what takes its place: nothing moves where that lies there, or is another shape.
AffineMatrix moveTo(const DagNodeInstance& now, const DagNodeInstance& former) {
    const auto copy = MO_copy_elsewhere(former, now);
    return copy ? copy->move : AffineMatrix();
}

/// Rings are the same way round, wherever they begin. A copy that stands elsewhere is so as it was drawn.
bool runsBack(const MoContact& former, const MoContact& now) {
    const auto at = [](const MoContact& contact, MoContact::End end) { return contact.evaluateEnd(end); };
    const auto itsStart = at(former, MoContact::Start), itsLast = at(former, MoContact::Last);
    const auto start = at(now, MoContact::Start), last = at(now, MoContact::Last);
    if (!itsStart || !itsLast || !start || !last) return false;
    const AffineMatrix move = moveTo(now.instance(), former.instance());
    const Point from = itsStart->point * move, to = itsLast->point * move;
    const double gap = get_max_continuity_gap();
    if (distance(from, to) <= gap && distance(start->point, last->point) <= gap) {
        Vector its, others;
        return MO_outline_normal(*former.xyzCurve(true), its.data()) &&
               MO_outline_normal(*now.xyzCurve(true), others.data()) &&
               dot(MO_moved_normal(Normal(its), move), others) < -kUpright;
    }
    return distance(from, to) > 2 * gap && distance(from, last->point) <= gap &&
           distance(to, start->point) <= gap;
}

}  // namespace

bool command_fields::take(MoContact& place, const CommandThing& thing) {
    if (!thing.contact) return false;
    const MO_CmdContact& its = thing.contact->contact();
    if (its.curve && its.curve->surfaceNode != thing.contact->node()) return false;  // it stays on its own
    const MoContact former = std::exchange(place, *thing.contact);
    const bool isAnother = former.node() != place.node() || former.contact().curve != its.curve;
    if (isAnother && runsBack(former, place)) place.reverse();
    return true;
}

// ---- Which side they show

namespace {

/// The normal of the surface in the world, at the place of it that is nearest to another.
std::optional<Vector> normalNear(const zq_surface& surface, const Point& place) {
    double uv[2], at[4], normal[4];
    if (!zq_cls_pt_srf(&surface, place.data(), uv)) return std::nullopt;
    zq_eval2_0normal(uv[0], uv[1], &surface, at, normal);
    return Vector(normal);
}
/// Along lines of constant v, or u: 1 where the normals point away from what these go round, -1 where they point to it. Near 0 for flat
/// sheets.
double pointsOut(const zq_surface& surface, bool alongV) {
    constexpr int kLines = 5, kPlaces = 12;
    double out = 0, reach = 0;
    for (int line = 0; line < kLines; ++line) {
        std::array<Vector, kPlaces> places, normals;
        Vector middle;
        for (int i = 0; i < kPlaces; ++i) {
            const double along = (i + 0.5) / kPlaces, across = (line + 0.5) / kLines;
            const double u = std::lerp(surface.u.start(), surface.u.end(), alongV ? across : along),
                         v = std::lerp(surface.v.start(), surface.v.end(), alongV ? along : across);
            double at[4], normal[4];
            if (zq_eval2_0normal(u, v, &surface, at, normal)) return 0;
            places[i] = Vector(at), normals[i] = Vector(normal);
            middle += places[i] / kPlaces;
        }
        for (int i = 0; i < kPlaces; ++i)
            out += dot(normals[i], places[i] - middle), reach += (places[i] - middle).length();
    }
    return reach > 0 ? out / reach : 0;
}
double pointsOut(const zq_surface& surface) {
    const double alongU = pointsOut(surface, false), alongV = pointsOut(surface, true);
    return std::abs(alongU) > std::abs(alongV) ? alongU : alongV;
}
/// Kinds that read a surface go by the side that it was drawn with, and normals point to the other one in a mirror.
bool isOneMirrored(const DagNodeInstance& a, const DagNodeInstance& b,
                   const std::optional<CopyElsewhere>& copy) {
    return !copy && a.isMirrored() != b.isMirrored();
}

/// It may begin anywhere, and has no middle.
bool isRing(const MoContact& contact) {
    const auto start = contact.evaluateEnd(MoContact::Start), last = contact.evaluateEnd(MoContact::Last);
    return start && last && distance(start->point, last->point) <= get_max_continuity_gap();
}

}  // namespace

bool command_fields::showOtherSides(const MoContact& a, const MoContact& b) {
    if (a.node() == b.node()) return false;
    if (isRing(a) && isRing(b)) return showOtherSides(a.instance(), b.instance());
    const auto copy = MO_copy_elsewhere(a.instance(), b.instance());
    const double its = MO_normals_agree(a, b, copy);
    return (isOneMirrored(a.instance(), b.instance(), copy) ? -its : its) < -kUpright;
}
bool command_fields::showOtherSides(const DagNodeInstance& a, const DagNodeInstance& b) {
    if (!a.isSurface() || !b.isSurface() || a == b) return false;
    const ZqOwned<zq_surface> its = MO_copy_world_surface(a.node(), a.path()),
                              other = MO_copy_world_surface(b.node(), b.path());
    if (!its || !other) return false;
    const auto copy = MO_copy_elsewhere(a, b);
    if (copy) MO_transform_zq_surface(copy->move, its.get());
    // Pipes and halves of them have an inside, wherever they stand.
    constexpr double kClear = 0.6;
    const double itsWay = pointsOut(*its), othersWay = pointsOut(*other);
    const bool isMirrored = isOneMirrored(a, b, copy);
    if (std::min(std::abs(itsWay), std::abs(othersWay)) > kClear)
        return (itsWay * othersWay < 0) != isMirrored;
    const zq_mmbox& box = *zq_box(its.get());
    const Point middle = Point(box.min) + (Point(box.max) - Point(box.min)) * 0.5;
    const auto from = normalNear(*its, middle), to = normalNear(*other, middle);
    return from && to && (dot(*from, *to) < -kUpright) != isMirrored;
}

bool command_fields::leaveTrimEdge(MoContact& contact) {
    if (DAG_get_zq_shell(contact.node())) return false;
    MO_cmd_follow_edge_read(contact);
    return MO_cmd_leave_trim_edge(contact);
}
void command_fields::remove(VO_Displayable* displayable) {
    DISP_take_copy_away(displayable);
}
