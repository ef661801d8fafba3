#include "commands/subdiv/crease.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "application/undo.h"
#include "bodies/subdiv_edits.h"
#include "commands/registry.h"

using qxDMD::Subdiv;
using qxGeom::kNone;

namespace {

const CommandRow row(ModifyCrease::kNumber, kPlainCommand, makeCommand<ModifyCrease>);

using Cage = Subdiv::Cage;

int facesAt(const Cage& cage, int32_t v) {
    int count = 0;
    cage.eachFrom(v, [&](int32_t) { ++count; });
    return count;
}
bool isBorder(const Cage& cage, int32_t v) {
    bool isOne = false;
    cage.eachFrom(v, [&](int32_t e) {
        isOne = isOne || cage.twin(e) == kNone || cage.twin(cage.previous(e)) == kNone;
    });
    return isOne;
}
/// Four faces around it, or two on a border.
bool isRegular(const Cage& cage, int32_t v) {
    return facesAt(cage, v) == (isBorder(cage, v) ? 2 : 4);
}

/// Where the line of an edge goes on through its end. kNone at a border.
int32_t straightOn(const Cage& cage, int32_t e) {
    const int32_t across = cage.twin(cage.next(e));
    return across == kNone ? kNone : cage.next(across);
}

/// Creases that leave a vertex aside of the line.
bool isCrossed(const Cage& cage, int32_t v, int32_t before, int32_t after) {
    bool crosses = false;
    cage.eachFrom(v, [&](int32_t e) {
        const bool isOfLine = e == after || e == cage.twin(before);
        crosses = crosses || (!isOfLine && cage.edge(e) > 0 && cage.twin(e) != kNone);
    });
    return crosses;
}

/// The edges behind one, as long as they are creased. False where the line can't have another shape.
bool follow(const Cage& cage, int32_t start, std::vector<int32_t>& edges, bool& isClosed, bool& endsInside) {
    for (int32_t e = start;;) {
        const int32_t v = cage.to(e);
        if (!isRegular(cage, v)) return false;
        const int32_t next = isBorder(cage, v) ? kNone : straightOn(cage, e);
        if (isCrossed(cage, v, e, next)) return false;
        isClosed = next == start;
        endsInside = next != kNone && !(cage.edge(next) > 0);
        if (next == kNone || isClosed || endsInside) return true;
        edges.push_back(e = next);
    }
}

/// Over so many edges. For one more it is as the cage has it, and faces on both sides of where that ends have to agree.
bool canFadeIn(const Cage& cage, const std::vector<int32_t>& edges, size_t taper) {
    const auto isSharp = [&](int32_t e) { return cage.edge(e) >= qxDGD::kSharp; };
    if (edges.size() < taper + 2 || !std::ranges::all_of(edges, isSharp)) return false;
    const int32_t last = edges[taper], twin = cage.twin(last);
    return isRegular(cage, cage.to(cage.next(last))) && isRegular(cage, cage.from(cage.previous(twin)));
}

void clearShapes(Cage& cage, const std::vector<int32_t>& shaped) {
    for (const int32_t e : shaped)
        if (cage.hasEdge(e)) cage.editEdge(e).shape = {};
}
void clearShapes(Subdiv* body, const std::vector<int32_t>& shaped) {
    if (!body || shaped.empty()) return;
    Cage cage = body->getControlCage();
    clearShapes(cage, shaped);
    body->setControlCage(std::move(cage));
}

}  // namespace

CreaseLine creaseThrough(const Cage& cage, int32_t edge) {
    CreaseLine line;
    if (!cage.hasEdge(edge) || cage.twin(edge) == kNone || !(cage.edge(edge) > 0)) return line;
    std::vector<int32_t> back;
    bool isRing = false;
    line.edges = {edge};
    const bool runsOn = follow(cage, edge, line.edges, line.isClosed, line.endsInside);
    const bool comesFromEnd = line.isClosed || follow(cage, cage.twin(edge), back, isRing, line.startsInside);
    for (int32_t& e : back) e = cage.twin(e);
    line.edges.insert(line.edges.begin(), back.rbegin(), back.rend());
    if (!runsOn || !comesFromEnd) {
        if (!(runsOn ? line.endsInside : comesFromEnd && line.startsInside)) return {};
        if (runsOn) {
            std::ranges::reverse(line.edges);
            for (int32_t& e : line.edges) e = cage.twin(e);
        }
        line.startsInside = line.meetsOthers = true;
        line.endsInside = false;
    }
    const auto isBetweenSquares = [&](int32_t e) {
        return cage.sideCount(cage.faceOf(e)) == 4 && cage.sideCount(cage.faceOf(cage.twin(e))) == 4;
    };
    // Where it fades out, the faces around its end see the same as those beside it.
    std::vector<int32_t> all = line.edges;
    if (line.endsInside) all.push_back(straightOn(cage, all.back()));
    if (line.startsInside) all.push_back(straightOn(cage, cage.twin(all.front())));
    return std::ranges::all_of(all, isBetweenSquares) ? line : CreaseLine();
}

/// Shapes that come to lie in another body are nobody's there.
bool ModifyCrease::follow(const qxDMD::SubdivRemapping& remapping) {
    const Dag_node* const before = parts->body;
    const bool goesOn = CagePartsUser::follow(remapping);
    const bool hasMoved = parts->body != before;
    std::map<Dag_node*, std::vector<int32_t>> lost;
    for (int32_t& e : shaped) {
        if (e < 0) {
            if (hasMoved && VO_undo_is_active()) e = ~e;
            continue;
        }
        const auto now = remapping.find(remapping.edges, e);
        if (now.body == parts->body) {
            e = now.number;
            continue;
        }
        lost[now.body].push_back(now.number);
        if (hasMoved) e = ~e;
    }
    if (!VO_undo_is_active())
        for (const auto& [node, edges] : lost) clearShapes(Subdiv::get(node), edges);
    return goesOn;
}

int ModifyCrease::run() {
    Subdiv* body = Subdiv::get(parts->body);
    if (!body) return 1;
    const Cage before = body->getControlCage();
    Cage cage = before;
    clearShapes(cage, std::exchange(shaped, {}));
    int status = 1;
    for (const int32_t picked : parts->edges) {
        if (std::ranges::count(shaped, picked)) continue;
        CreaseLine line = creaseThrough(cage, picked);
        if (line.edges.empty()) continue;
        const auto isTaken = [&](int32_t e) { return cage.edge(e).shape.isGiven; };
        if (std::ranges::any_of(line.edges, isTaken)) continue;  // another command's
        double ownSecond = second, ownFirst = first;
        if (line.meetsOthers) {
            if (!canFadeIn(cage, line.edges, size_t(taper))) continue;
            line.edges.resize(size_t(taper) + 1);
            ownSecond = 1, ownFirst = 0;
        }
        status = 0;
        const size_t count = line.edges.size();
        // How much of its shape the line has where its i-th edge starts.
        const auto share = [&](size_t i) {
            double part = 1;
            if (line.startsInside) part = std::min(part, double(i) / taper);
            if (line.endsInside) part = std::min(part, double(count - i) / taper);
            return part;
        };
        const auto shapeEdge = [&](int32_t e, double from, double to) {
            const int32_t twin = cage.twin(e);
            cage.editEdge(e).shape = {true, float(from * ownSecond), float(from * ownFirst)};
            cage.editEdge(twin).shape = {true, float(to * ownSecond), float(-to * ownFirst)};
            shaped.insert(shaped.end(), {e, twin});
        };
        // Beyond an end that lies inside, the line goes on for one edge, without any crease.
        if (line.endsInside) shapeEdge(straightOn(cage, line.edges.back()), 0, 0);
        if (line.startsInside) shapeEdge(straightOn(cage, cage.twin(line.edges.front())), 0, 0);
        for (size_t i = 0; i < count; ++i) shapeEdge(line.edges[i], share(i), share(i + 1));
    }
    if (!(cage == before)) body->setControlCage(std::move(cage));
    return status;
}

/// Without its command the crease is what the cage says.
void ModifyCrease::onLeaving() {
    clearShapes(Subdiv::get(parts->body), shaped);
}
