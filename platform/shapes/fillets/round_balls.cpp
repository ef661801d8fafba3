// Where a ball comes to rest: people round an edge, and then those beside it with the same radius. Along the arc between them the ball
// can't roll, as it fills the first fillet there.
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "shapes/fillets/ball_patch.h"

using qxLinear::Point;

// The one other edge with corners that shares a face, ends within reach of this end and has an
// open fillet. Gives -1 for none and also for two or more, as the choice would be ambiguous. A
// number that it returns has a fillet surface, which findRestingBalls dereferences unchecked.
int Rounding::neighbourOf(int edge, bool atEnd) const {
    const Point& end = m_courses[edge].ends[atEnd];
    int found = -1;
    for (int i = 0; i < static_cast<int>(m_tasks.size()); ++i) {
        if (!shareAFace(edge, i) || i == edge || !m_courses[i].hasCorners) continue;
        const bool comes = std::ranges::any_of(
            m_courses[i].ends, [&](const Point& its) { return distance(its, end) < reach(); });
        if (!comes || !filletOf(i).surface || filletOf(i).isClosed) continue;
        if (found >= 0) return -1;
        found = i;
    }
    return found;
}

// Replaces an edge's own fillet by a ball patch between the fillets at its two ends, if both have
// exactly one neighbour.
void Rounding::findRestingBalls() {
    for (int edge = 0; edge < static_cast<int>(m_tasks.size()); ++edge) {
        if (!m_courses[edge].hasCorners || m_tasks[edge].law || isAlongSeveral(edge)) continue;
        const int beside[] = {neighbourOf(edge, false), neighbourOf(edge, true)};
        if (beside[0] < 0 || beside[1] < 0) continue;
        const auto atStart = [&](int end) { return startsAt(beside[end], m_courses[edge].ends[end]); };
        const auto ball = MS_resting_ball({*filletOf(beside[0]).surface, atStart(0)},
                                          {*filletOf(beside[1]).surface, atStart(1)}, m_options);
        if (!ball) continue;
        const int* faces = m_tasks[edge].faces;
        const auto leansOn = [&](int which, int face) {
            return std::ranges::find(m_tasks[beside[which]].faces, face) !=
                   std::end(m_tasks[beside[which]].faces);
        };
        // The face that both neighbours lean on is ruled out: for an edge between 4 and 7 with
        // neighbours on 4 and 2, and on 4 and 3, this is 7.
        const int rounding = leansOn(0, faces[0]) && leansOn(1, faces[0]) ? faces[1] : faces[0];
        const zq_spline& across = *ball->across;
        const auto isOnIt = [&](double share) {
            double P[4];
            return zq_eval_bs_0(std::lerp(across.start(), across.end(), share), &across, P) == 0 &&
                   placeOn(*m_faces[rounding], Point(P));
        };
        // Else both have met where the edge between them is as short as the ball is wide.
        if (!isOnIt(0.1) || !isOnIt(0.5) || !isOnIt(0.9)) continue;
        // Nothing has been written before this, so an edge skipped above keeps its fillet.
        Rounds::Edge& own = m_rounds.edges[edge];
        own.fillet = {}, own.status = RoundStatus::Done;
        addCap(own, *m_faces[rounding], across, m_middles[edge]);
        m_rounds.patches.emplace_back(zq_face_srf(ball->surface.get()));
        // From here on neighbourOf passes over this edge, so later edges can't rest a ball against
        // it.
        m_courses[edge].hasCorners = false;
        // Kept by the neighbour's lead and not its own number, so isClosedApart has to be asked
        // with the lead's.
        for (const int end : {0, 1}) m_closedApart.emplace_back(m_lead[beside[end]], atStart(end));
    }
}

bool Rounding::isClosedApart(size_t number, bool atStart) const {
    return std::ranges::find(m_closedApart, std::pair(static_cast<int>(number), atStart)) !=
           m_closedApart.end();
}
