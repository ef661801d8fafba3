// Faces that are too narrow for a ball, but run on smoothly into others, as the piece of a body's top beside an inner upright that was
// rounded before.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/faces.h"

using qxLinear::Point;
using qxLinear::Vector;

// Built on the first call and kept in m_neighbours, so m_faces has to be complete by then. Faces
// are compared where their edges run together: at the middle of the common stretch both normals
// have to be parallel, whether they point the same way or against each other.
const std::vector<std::vector<Rounding::Neighbour>>& Rounding::smoothNeighbours() {
    if (!m_neighbours.empty()) return m_neighbours;
    std::vector<ZqOwnedFaces> copies;
    std::vector<zq_face*> all;
    // The copies stand in the order of m_faces, so an index found in this list holds for m_faces
    // and m_neighbours too.
    for (const zq_face* face : m_faces) all.push_back(copies.emplace_back(zq_copy(face)).get());
    auto& found = m_neighbours;
    found.resize(m_faces.size());
    for (const nurbs::EdgeJoint& joint : nurbs::edgesTogether(all, reach())) {
        int faces[2];
        Vector normals[2];
        bool isThere = true;
        for (const int i : {0, 1}) {
            const zq_face* face = joint.edges[i]->boundary->face;
            faces[i] = static_cast<int>(std::ranges::find(all, face) - all.begin());
            double uv[3], P[3];
            isThere &=
                zq_eval1_0(std::midpoint(joint.from[i], joint.to[i]), joint.edges[i]->pedge, uv) == 0 &&
                zq_eval2_0normal(uv[0], uv[1], face->surface, P, normals[i].data()) == 0;
        }
        constexpr double kAlike = 10;  // angles
        // For unit normals the length of the cross product is the sine of their angle, so opposed
        // normals pass as well. The sign of the dot product tells these apart further down.
        if (!isThere || faces[0] == faces[1] ||
            cross(normals[0], normals[1]).length() > kAlike * m_options.angle)
            continue;
        // Two faces can meet along several stretches, and the first one that passes decides. One
        // list is enough to look in, as entries are made for both faces at once.
        const bool isKnown =
            std::ranges::find(found[faces[0]], faces[1], &Neighbour::face) != found[faces[0]].end();
        if (isKnown) continue;
        const zq_surface &a = *m_faces[faces[0]]->surface, &b = *m_faces[faces[1]]->surface;
        // A small piece of a wide plane lies on that plane, while the plane doesn't lie on the
        // piece. So both ways are tried, and one is enough.
        const bool isTurned = dot(normals[0], normals[1]) < 0, isPart = liesOn(a, b) || liesOn(b, a);
        for (const int i : {0, 1}) found[faces[i]].push_back({faces[1 - i], isTurned, isPart});
    }
    return found;
}

bool Rounding::runsOnAt(int face, const Point& place, bool intoParts) {
    return std::ranges::any_of(smoothNeighbours()[face], [&](const Neighbour& next) {
        return (next.isPart || !intoParts) && placeOn(*m_faces[next.face], place).has_value();
    });
}

// Askew is neither square to the way out nor nearly along it. For unit directions, a border at 45
// degrees gives 0.71 and counts, while one within about 8 degrees of the way out gives more than
// 0.99 and doesn't.
bool Rounding::leavesAskew(int face, const Point& corner, const Vector& out) const {
    constexpr double kAskew = 1e-3, kAlong = 0.99;
    const auto borders = MS_borders_from(*m_faces[face], corner, reach());
    return std::ranges::any_of(borders, [&](const Vector& border) {
        const double along = std::abs(dot(border, out));
        return along > kAskew && along < kAlong;
    });
}

// Gathers faces into groups that share one ground. A group goes by the lowest index of its faces,
// and isBehind tells whether a face's normal is opposed to that of the face with this index. To
// begin with, each face is a group of its own.
void Rounding::findGrounds() {
    std::vector<RoundCourse::Ground> grounds;
    for (int face = 0; face < static_cast<int>(m_faces.size()); ++face) grounds.push_back({face, false});
    const auto jointBetween = [&](int a, int b) -> const Neighbour* {
        const auto& next = smoothNeighbours()[a];
        const auto found = std::ranges::find(next, b, &Neighbour::face);
        return found != next.end() ? &*found : nullptr;
    };
    const auto join = [&](int a, int b, bool mayBeOther) {
        if (grounds[a].face == grounds[b].face) return;
        const Neighbour* const found = jointBetween(a, b);
        if (!found || !(found->isPart || mayBeOther)) return;
        // Whether the two groups' leading faces are opposed follows from three turns: a against
        // its leader, b against its own, and a against b. If faces 2 and 5 are still alone and
        // their joint is turned, face 5 becomes {2, true}.
        const bool isTurned = (grounds[a].isBehind != grounds[b].isBehind) != found->isTurned;
        const int from = std::max(grounds[a].face, grounds[b].face),
                  to = std::min(grounds[a].face, grounds[b].face);
        for (RoundCourse::Ground& ground : grounds)
            if (ground.face == from) ground = {to, ground.isBehind != isTurned};
    };
    /// The end of the first one from which the other goes on. Nothing where it doesn't.
    const auto jointOf = [&](const RoundCourse& a, const RoundCourse& b) -> std::optional<int> {
        // One course goes on as the other where their ends coincide and their ways out are
        // opposed, so that the dot product is close to -1.
        for (const int end : {0, 1})
            for (const int other : {0, 1})
                if (distance(a.ends[end], b.ends[other]) < reach() &&
                    dot(a.out[end], b.out[other]) < qxLinear::degreeTol - 1)
                    return end;
        return std::nullopt;
    };
    for (const RoundCourse& a : m_courses)
        for (const RoundCourse& b : m_courses) {
            // Stopping at the course itself takes each pair once.
            if (&a == &b) break;
            const auto end = a.hasCorners && b.hasCorners ? jointOf(a, b) : std::nullopt;
            if (!end) continue;
            // With a face in common on one side, the faces on the other side are joined if one is
            // part of the other's surface. Faces that just run on smoothly don't suffice here.
            for (const int i : {0, 1})
                for (const int j : {0, 1})
                    if (a.faces[i] == b.faces[j]) join(a.faces[1 - i], b.faces[1 - j], false);
            // Patches of a body may meet aslant on both sides: fillets of their own would end apart.
            const auto arePatches = [&](int face, int other) {
                const Neighbour* const its = jointBetween(face, other);
                return its && !its->isPart;
            };
            for (const int j : {0, 1})
                if (arePatches(a.faces[0], b.faces[j]) && arePatches(a.faces[1], b.faces[1 - j]) &&
                    (leavesAskew(a.faces[0], a.ends[*end], a.out[*end]) ||
                     leavesAskew(a.faces[1], a.ends[*end], a.out[*end])))
                    join(a.faces[0], b.faces[j], true), join(a.faces[1], b.faces[1 - j], true);
        }
    // Has to wait until the joins are done, as a later one can still renumber a group. The turn
    // against the ground and the side of the face combine to one flag: two flips cancel out.
    for (RoundCourse& course : m_courses)
        for (const int i : {0, 1}) {
            const RoundCourse::Ground& ground = grounds[course.faces[i]];
            course.grounds[i] = {ground.face, ground.isBehind != course.isInside[i]};
        }
}

// Rolls the ball along this edge alone, with the smooth neighbours of the face on the given side
// offered as further ground. A neighbour that is turned gets the opposite inside flag. The face is
// noted in m_rolledOver when that works.
bool Rounding::rollOverJoint(int edge, int side, Ahead ahead) {
    const int face = m_courses[edge].faces[side];
    const RoundRun run{{{edge, false, -1, {}}}, false};
    Ground ground = groundOf(run, Ground::Faces::AsTheyAre);
    std::vector<SideFace>& own = ground.sides[side];
    const size_t count = own.size();
    for (const auto& [next, isTurned, isPart] : smoothNeighbours()[face])
        if (next != m_courses[edge].faces[1 - side] && (isPart || ahead != Ahead::Parts))
            own.push_back(
                {m_faces[next]->surface, m_faces[next], m_courses[edge].isInside[side] != isTurned});
    if (own.size() == count) return false;
    // The edge's own faces come first in the list, so erasing the first count entries leaves just
    // the neighbours.
    if (ahead == Ahead::AllButOwn) own.erase(own.begin(), own.begin() + count);
    if (!rollOn(ground, run, 0)) return false;
    m_rolledOver.push_back(face);
    return true;
}

// True where a contact line on this face ends short of the course's corner by more than reach(),
// at a place where another part of the same surface goes on.
bool Rounding::stopsAtJoint(int edge, int side) {
    const RoundCourse& course = m_courses[edge];
    const SurfaceFillet& fillet = m_rounds.edges[edge].fillet;
    const zq_surface* const face = m_faces[course.faces[side]]->surface;
    for (const auto& contacts : fillet.contacts)
        for (const FilletContact& contact : contacts)
            for (const bool atEnd : {false, true}) {
                double uv[3], P[3];
                if (contact.surface != face ||
                    zq_eval_bs_0(atEnd ? contact.line->end() : contact.line->start(), contact.line.get(),
                                 uv) != 0 ||
                    zq_eval2_0(uv[0], uv[1], face, P) != 0)
                    continue;
                const int end = distance(course.ends[1], Point(P)) < distance(course.ends[0], Point(P));
                if (dot(course.ends[end] - Point(P), course.out[end]) > reach() &&
                    runsOnAt(course.faces[side], Point(P), true))
                    return true;
            }
    return false;
}

void Rounding::rollOverJoints() {
    for (int edge = 0; edge < static_cast<int>(m_tasks.size()); ++edge) {
        Rounds::Edge& own = m_rounds.edges[edge];
        if (m_leftOut[edge] || !m_courses[edge].hasCorners) continue;
        for (const int side : {0, 1}) {  // with both it would run on along others' edges
            if (own.status == RoundStatus::Done && own.fillet.surface && !isAlongSeveral(edge) &&
                stopsAtJoint(edge, side)) {
                // The finished fillet is set aside, so that it can be put back with its status if
                // rolling on over the joint fails.
                SurfaceFillet before = std::move(own.fillet);
                if (rollOverJoint(edge, side, Ahead::Parts))
                    m_extends[edge] = false;
                else
                    own.fillet = std::move(before), own.status = RoundStatus::Done;
            }
            for (const Ahead ahead : {Ahead::All, Ahead::AllButOwn}) {  // all of it may lie under the fillet
                if (own.status != RoundStatus::HasNoRoom) break;
                // The status is cleared before the attempt and set back on failure, which lets the
                // second kind of ground have its turn. A success ends the loop at the check above.
                own.status = RoundStatus::Done;
                if (!rollOverJoint(edge, side, ahead)) own.status = RoundStatus::HasNoRoom;
            }
        }
    }
}
