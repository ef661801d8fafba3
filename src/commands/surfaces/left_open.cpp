/*
 * Finds out whether bodies that several commands have cut along each other still leave a gap or
 * run through each other, and puts the answer into the status of those commands. Starting from one
 * command, it gathers the others that read the same faces or groups above them, and waits until
 * none of them is stale. Only when there are several and all are cut along their lines are the
 * faces copied into the world, once for all of them, and searched around each command's smaller
 * body.
 */
#include "commands/surfaces/left_open.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "commands/drawn_curves.h"
#include "commands/history.h"
#include "commands/recording.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/shapes_below.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/replay.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/faces.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/patchworks/open_edges.h"

using qxLinear::Point;

namespace {

Intersect* asMeeting(const MO_Command* command) {
    if (!command || command->row.number != Intersect::kNumber) return nullptr;
    // The row's number, checked above, is what makes this cast valid.
    auto* const its = static_cast<Intersect*>(command->object.get());
    return its->isOnBoth && !its->plane ? its : nullptr;
}

/// Those that cut the same faces, in whichever groups, and the command itself.
std::vector<Intersect*> meetingsWith(const Intersect& command) {
    // Shared by all the walks up: one ends at the first parent that another has been to, as
    // everything above that has been seen as well.
    std::unordered_set<const Dag_node*> bodies;
    std::vector<Intersect*> all;
    for (const DagNodeInstance& whole : {command.first.place(), command.target.place()})
        for (const DagNodeInstance& face : MO_surface_nodes_below(whole))
            for (const Dag_node* body = face.node(); body && bodies.insert(body).second;
                 body = DAG_get_parent(body))
                for (const MO_Command* const user : MO_cmd_users(body, NodeUse::Read))
                    if (Intersect* const its = asMeeting(user);
                        its && std::ranges::find(all, its) == all.end())
                        all.push_back(its);
    return all;
}

/// And not along a window of users' own as well, or the rim of a fillet.
bool isCutByMeetingsAlone(const Dag_node* face) {
    // A face without boundaries passes, and so does a line that no command draws.
    return std::ranges::all_of(MO_trim_boundaries(face), [](const MO_Curve_on_Surface* line) {
        const MO_Command* const drawer = MO_cos_drawer(line);
        return !drawer || asMeeting(drawer);
    });
}

// Holds each face once, however many groups it is below, and refers to it by its index in
// `m_faces`. The list grows in the constructor alone, so pointers to its faces stay valid during a
// search. The meetings are held by reference and have to outlive this.
class WhatIsLeft {
 public:
    explicit WhatIsLeft(const std::vector<Intersect*>& meetings) : m_meetings(meetings) {
        // Going through the meetings in order keeps each face's list of them sorted, which
        // `isCutWith` relies on.
        for (size_t i = 0; i < meetings.size(); ++i)
            for (const DagNodeInstance& whole : {meetings[i]->first.place(), meetings[i]->target.place()})
                for (const size_t face : below(whole)) m_faces[face].meetings.push_back(i);
    }

    /// Where the smaller one of its two bodies is.
    bool isOpenAt(const Intersect& meeting) {
        // A tolerance of 0.001 makes things within 0.1 count as near.
        const double near = 100 * meeting.tolerance;
        const zq_mmbox first = boxAround(meeting.first), target = boxAround(meeting.target);
        // Measured by volume, so a flat box along the axes has 0 and is taken before any solid
        // one.
        zq_mmbox where = sizeOf(first) < sizeOf(target) ? first : target;
        for (const int i : {0, 1, 2}) where.min[i] -= near, where.max[i] += near;

        std::vector<const Face*> around, owners;
        std::vector<const zq_face*> left;
        for (Face& face : m_faces) {
            if (!zq_box_box_meet(zq_box(face.surface.get()), &where, 3)) continue;
            // Faces of which nothing is left are kept here too: their surfaces can still tell that
            // an open edge lies where something should close it.
            around.push_back(&face);
            // `owners` runs parallel to `left`, as one face may be left in several pieces;
            // `edge.face` below is an index into both.
            for (const ZqOwnedFaces& its : face.left()) left.push_back(its.get()), owners.push_back(&face);
        }
        for (size_t i = 0; i < left.size(); ++i)
            for (size_t other = 0; other < i; ++other)
                if (!owners[i]->isCutWith(*owners[other]) && MS_run_through(*left[i], *left[other], near))
                    return true;
        // An open edge alone isn't enough, as a sheet has those anyway. Another face's surface has
        // to pass through the same place, and these commands must account for the state of both.
        return std::ranges::any_of(MS_open_edges(left, where, near), [&](const OpenEdge& edge) {
            const Face* const owner = owners[edge.face];
            return isKnown(*owner) && std::ranges::any_of(around, [&](const Face* face) {
                       return face != owner && face->goesThrough(edge.place, near) && isKnown(*face);
                   });
        });
    }

 private:
    struct Face {
        Dag_node* node;
        ZqOwned<zq_surface> surface;  ///< in the world
        std::vector<size_t> meetings = {};
        std::vector<ZqOwnedFaces> copies = {};

        // Copied when first asked for and kept, as neighbouring searches want the same faces.
        // Hidden faces and those trimmed away give an empty list.
        const std::vector<ZqOwnedFaces>& left() {
            if (copies.empty() && !DAG_get_disp_invisible(node) && !DAG_is_trimmed_away(node)) {
                std::vector<zq_face*> all;
                MO_copy_world_faces(DagNodeInstance(node), all);
                for (zq_face* const its : all) copies.emplace_back(its);
            }
            return copies;
        }
        /// Both belong to one body, or users have cut them along each other.
        bool isCutWith(const Face& other) const {
            std::vector<size_t> both;
            std::ranges::set_intersection(meetings, other.meetings, std::back_inserter(both));
            return !both.empty();
        }
        // Asks about the whole surface, whatever has been trimmed off it. The box is compared
        // first, by squared distance, to spare most faces the search for the closest point.
        bool goesThrough(const Point& place, double near) const {
            const zq_mmbox there = zq_box_of_pt(place.data());
            double uv[2];
            return zq_box_Xld2(zq_box(surface.get()), &there, 3) < near * near &&
                   zq_cls_pt_srf(surface.get(), place.data(), uv) == 1 &&
                   distance(place, nurbs::pointAt(*surface, uv[0], uv[1])) < near;
        }
    };

    /// Whether some of it should be there: only these commands have cut it, and users haven't hidden it for another reason.
    bool isKnown(const Face& face) const {
        const auto isHiddenBy = [&](size_t meeting) { return m_meetings[meeting]->isHiddenThere(face.node); };
        return isCutByMeetingsAlone(face.node) &&
               (!DAG_get_disp_invisible(face.node) || std::ranges::any_of(face.meetings, isHiddenBy));
    }
    const std::vector<size_t>& below(const DagNodeInstance& whole) {
        const auto [found, isNew] = m_below.try_emplace(whole.node());
        if (!isNew) return found->second;
        for (const DagNodeInstance& each : MO_surface_nodes_below(whole)) {
            // The size is the index that the face gets if it is new, so it must be added right
            // after this. A face already known from another group keeps its number.
            const auto [its, isNewFace] = m_numbers.try_emplace(each.node(), m_faces.size());
            if (isNewFace) m_faces.push_back({each.node(), MO_copy_world_surface(each.node(), each.path())});
            found->second.push_back(its->second);
        }
        return found->second;
    }
    zq_mmbox boxAround(const Dag_node* whole) const {
        zq_mmbox box;
        zq_set_box_init(&box, 3);
        for (const size_t face : m_below.at(whole))
            zq_box_box_join(&box, zq_box(m_faces[face].surface.get()), &box, 3);
        return box;
    }
    static double sizeOf(const zq_mmbox& box) {
        return (box.max[0] - box.min[0]) * (box.max[1] - box.min[1]) * (box.max[2] - box.min[2]);
    }

    const std::vector<Intersect*>& m_meetings;
    std::vector<Face> m_faces;
    std::unordered_map<const Dag_node*, size_t> m_numbers;
    std::unordered_map<const Dag_node*, std::vector<size_t>> m_below;
};

}  // namespace

void MO_look_at_what_is_left(const Intersect& command) {
    const std::vector<Intersect*> meetings = meetingsWith(command);
    const auto isGoingToRun = [](const Intersect* its) { return its->command()->isStale(); };
    // Leaves before any `isToLookAt` is cleared, so those that have run are still looked at in a
    // later call.
    if (std::ranges::any_of(meetings, isGoingToRun)) return;
    // While users are still cutting, all of it is open. They are done once no line parts what is left, whichever sides have gone.
    const auto isCutAllAlong = [](const UncutFaces& body, const auto& drawn) {
        // Once it is settled which side goes, the lines needn't be looked at.
        if (body.isInsideGone) return true;
        const UncutFaces::Former former = body.formerOf(drawn);
        return former.cutOff || (former.leftWhole.empty() && MO_are_trimmed_along(drawn));
    };
    const auto isCut = [&](const Intersect* its) {
        return isCutAllAlong(its->uncutFirst, its->onFirst) && isCutAllAlong(its->uncutTarget, its->onTarget);
    };
    // A command on its own has no others to leave gaps with, so it isn't searched, and an earlier
    // `kLeftOpen` goes back to 0.
    const bool isDone = meetings.size() > 1 && std::ranges::all_of(meetings, isCut);
    std::unique_ptr<WhatIsLeft> left;
    for (Intersect* const its : meetings) {
        MO_Command& drawer = *its->command();
        // The flag is cleared in any case. Those that were open are looked at again even if they
        // haven't run, since a neighbour may have closed the gap.
        if (!std::exchange(its->isToLookAt, false) && drawer.status != Intersect::kLeftOpen) continue;
        // A status from a run that failed stays as it is.
        if (drawer.status != 0 && drawer.status != Intersect::kLeftOpen) continue;
        if (isDone && !left) left = std::make_unique<WhatIsLeft>(meetings);
        MO_cmd_set_status(drawer, left && left->isOpenAt(*its) ? Intersect::kLeftOpen : 0);
    }
}
