// Faces that are too narrow for a ball, but run on smoothly into others, as the piece of a body's top beside an inner upright that was rounded
// before.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <numeric>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/edges_together.h"
#include "nurbs/faces/faces.h"

using qxLinear::Point;
using qxLinear::Vector;

std::vector<std::vector<Rounding::Neighbour>> Rounding::smoothNeighbours() const {
    std::vector<ZqOwnedFaces> copies;
    std::vector<zq_face*> all;
    for (const zq_face* face : m_faces) all.push_back(copies.emplace_back(zq_copy(face)).get());
    std::vector<std::vector<Neighbour>> found(m_faces.size());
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
        if (!isThere || faces[0] == faces[1] ||
            cross(normals[0], normals[1]).length() > kAlike * m_options.angle)
            continue;
        const bool isTurned = dot(normals[0], normals[1]) < 0;
        for (const int i : {0, 1})
            if (std::ranges::find(found[faces[i]], faces[1 - i], &Neighbour::face) == found[faces[i]].end())
                found[faces[i]].push_back({faces[1 - i], isTurned});
    }
    return found;
}

void Rounding::rollOverJoints() {
    std::vector<std::vector<Neighbour>> neighbours;
    for (int edge = 0; edge < static_cast<int>(m_tasks.size()); ++edge) {
        Rounds::Edge& own = m_rounds.edges[edge];
        if (own.status != RoundStatus::HasNoRoom || m_leftOut[edge] || !m_courses[edge].hasCorners) continue;
        if (neighbours.empty()) neighbours = smoothNeighbours();
        const RoundRun run{{{edge, false, -1, {}}}, false};
        for (const int side : {0, 1})                   // with both it would run on along others' edges
            for (const bool withOwn : {true, false}) {  // all of it may lie under the fillet
                if (own.status != RoundStatus::HasNoRoom) break;
                const int face = m_courses[edge].faces[side];
                Ground ground = groundOf(run, Ground::Faces::AsTheyAre);
                const size_t count = ground.sides[side].size();
                for (const auto& [next, isTurned] : neighbours[face])
                    if (next != m_courses[edge].faces[1 - side])
                        ground.sides[side].push_back({m_faces[next]->surface, m_faces[next],
                                                      m_courses[edge].isInside[side] != isTurned});
                if (ground.sides[side].size() == count) continue;
                if (!withOwn)
                    ground.sides[side].erase(ground.sides[side].begin(), ground.sides[side].begin() + count);
                own.status = RoundStatus::Done;
                if (rollOn(ground, run, 0))
                    m_rolledOver.push_back(face);
                else
                    own.status = RoundStatus::HasNoRoom;
            }
    }
}
