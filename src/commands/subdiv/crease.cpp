#include "commands/subdiv/crease.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <optional>
#include <unordered_set>

#include "application/undo.h"
#include "base/in_order.h"
#include "bodies/subdiv_edits.h"
#include "commands/commands.h"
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

/// Over how many edges it fades out, for a taper.
size_t fadingEdges(int32_t taper) {
    return size_t(std::max(1, taper - 2));
}

/// Over so many edges. For one more it is as the cage has it, and faces on both sides of where that ends have to agree.
bool canFadeIn(const Cage& cage, const std::vector<int32_t>& edges, size_t fading) {
    const auto isSharp = [&](int32_t e) { return cage.edge(e) >= qxDGD::kSharp; };
    if (edges.size() < fading + 2 || !std::ranges::all_of(edges, isSharp)) return false;
    const int32_t last = edges[fading], twin = cage.twin(last);
    return isRegular(cage, cage.to(cage.next(last))) && isRegular(cage, cage.from(cage.previous(twin)));
}

/// The same line from its other end.
void turnRound(const Cage& cage, CreaseLine& line) {
    std::ranges::reverse(line.edges);
    for (int32_t& e : line.edges) e = cage.twin(e);
    std::swap(line.startsInside, line.endsInside);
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

/// What copies have brought along and deleted commands have left is anybody's.
void clearLeft(Cage& cage, const CreaseLine& line, const std::function<bool(int32_t)>& isTaken) {
    const auto clear = [&](int32_t e) {
        if (e == kNone || cage.twin(e) == kNone) return false;
        const bool isLeft = cage.edge(e).shape.isGiven && !isTaken(e);
        if (isLeft) clearShapes(cage, {e, cage.twin(e)});
        return isLeft;
    };
    for (const int32_t e : line.edges) clear(e);
    for (int32_t e = straightOn(cage, line.edges.back()); clear(e);) e = straightOn(cage, e);
    for (int32_t e = straightOn(cage, cage.twin(line.edges.front())); clear(e);) e = straightOn(cage, e);
}

}  // namespace

template class CommandOf<ModifyCrease>;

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
        if (runsOn) turnRound(cage, line);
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
    const bool areKnown = knownBy == parts->edges;
    const bool goesOn = CagePartsUser::follow(remapping);
    if (areKnown) knownBy = parts->edges;
    const bool hasMoved = parts->body != before;
    // Where it lies now, unless that is the same body.
    using Target = qxDMD::SubdivRemapping::Target;
    const auto renumber = [&](int32_t& e) -> std::optional<Target> {
        if (e < 0) {
            if (hasMoved && VO_undo_is_active()) e = ~e;
            return std::nullopt;
        }
        const Target now = remapping.find(remapping.edges, e);
        if (now.body == parts->body) return e = now.number, std::nullopt;
        if (hasMoved) e = ~e;
        return now;
    };
    MapInOrder<Dag_node*, std::vector<int32_t>> lost;
    for (int32_t& e : shaped)
        if (const auto now = renumber(e)) lost[now->body].push_back(now->number);
    for (int32_t& e : known) renumber(e);
    for (CreaseEnd& end : ends) renumber(end.edge), renumber(end.twin);
    if (!VO_undo_is_active())
        for (const auto& [node, edges] : lost) clearShapes(Subdiv::get(node), edges);
    return goesOn;
}

/// At its start and its end. Where edges have been creased since, or smoothed, an end lies beside where it was.
std::array<int32_t, 2> ModifyCrease::tapersOf(const Cage& cage, const CreaseLine& line) {
    const std::array at{line.edges.front(), cage.twin(line.edges.back())};
    std::array tapers{taper, taper};
    for (CreaseEnd& end : ends) {
        if (!cage.hasEdge(end.edge) && cage.hasEdge(end.twin)) end.edge = cage.twin(end.twin);
        if (!cage.hasEdge(end.edge) || cage.twin(end.edge) == kNone) continue;
        const int32_t twin = cage.twin(end.edge), before = straightOn(cage, twin);
        for (const int32_t e :
             {end.edge, twin, straightOn(cage, end.edge), before == kNone ? kNone : cage.twin(before)}) {
            const auto found = std::ranges::find(at, e);
            if (e == kNone || found == at.end()) continue;
            tapers[size_t(found - at.begin())] = end.taper;
            end.edge = e, end.twin = cage.twin(e);
            break;
        }
    }
    return tapers;
}

/// An edge of each line that it may have.
std::vector<int32_t> ModifyCrease::picks() {
    if (knownBy != parts->edges) known.clear(), knownBy = parts->edges;
    std::vector<int32_t> all = parts->edges;
    all.insert(all.end(), known.begin(), known.end());
    for (const CreaseEnd& end : ends)
        if (end.taper > 0) all.push_back(end.edge);
    return all;
}

std::vector<int32_t> ModifyCrease::shapedByOthers() const {
    std::vector<int32_t> all;
    for (const MO_Command* each : MO_commands()) {
        if (each->row.number != kNumber || each->isDeleted || each->object.get() == this) continue;
        const auto& other = static_cast<const ModifyCrease&>(*each->object);
        if (other.parts->body == parts->body) all.insert(all.end(), other.shaped.begin(), other.shaped.end());
    }
    std::ranges::sort(all);
    return all;
}

int ModifyCrease::run() {
    Subdiv* body = Subdiv::get(parts->body);
    if (!body) return 1;
    const Cage before = body->getControlCage();
    Cage cage = before;
    clearShapes(cage, std::exchange(shaped, {}));
    int status = 1;
    const std::vector<int32_t> others = shapedByOthers();
    std::unordered_set<int32_t> done;
    for (const int32_t picked : picks()) {
        if (done.contains(picked)) continue;
        CreaseLine line = creaseThrough(cage, picked);
        const auto isTaken = [&](int32_t e) {
            return done.contains(e) || std::ranges::binary_search(others, e);
        };
        if (line.edges.empty() || std::ranges::any_of(line.edges, isTaken)) continue;
        clearLeft(cage, line, isTaken);
        for (const int32_t e : line.edges) done.insert({e, cage.twin(e)});
        const std::vector<int32_t> whole = line.edges;
        auto [atStart, atEnd] = tapersOf(cage, line);
        double ownSecond = second, ownFirst = first;
        const bool isPlain =
            line.meetsOthers || (line.startsInside && atStart == 0) || (line.endsInside && atEnd == 0);
        if (isPlain) {
            if (line.endsInside && atEnd > 0) turnRound(cage, line), std::swap(atStart, atEnd);
            if (!line.startsInside || atStart == 0 || line.edges.size() < 3) continue;
            const size_t fading = std::min(fadingEdges(atStart), line.edges.size() - 2);
            if (!canFadeIn(cage, line.edges, fading)) continue;
            atStart = int32_t(fading) + 2;
            line.edges.resize(fading + 1);
            line.endsInside = false;
            ownSecond = 1, ownFirst = 0;
        }
        status = 0;
        // Both half-edges of each: whoever cuts a row in beside the crease makes the faces there anew.
        for (const int32_t e : whole) known.insert(known.end(), {e, cage.twin(e)});
        const size_t count = line.edges.size();
        // How much of its shape the line has where its i-th edge starts.
        const auto share = [&](size_t i) {
            double part = 1;
            if (line.startsInside) part = std::min(part, double(i) / double(fadingEdges(atStart)));
            if (line.endsInside) part = std::min(part, double(count - i) / double(fadingEdges(atEnd)));
            return isPlain ? (1 - std::cos(part * std::numbers::pi)) / 2 : part;
        };
        const auto shapeEdge = [&](int32_t e, double from, double to) {
            const int32_t twin = cage.twin(e);
            cage.editEdge(e).shape = {true, float(from * ownSecond), float(from * ownFirst)};
            cage.editEdge(twin).shape = {true, float(to * ownSecond), float(-to * ownFirst)};
            shaped.insert(shaped.end(), {e, twin}), done.insert({e, twin});
        };
        // Beyond an end that lies inside, the line goes on for one edge, without any crease.
        if (line.endsInside) shapeEdge(straightOn(cage, line.edges.back()), 0, 0);
        if (line.startsInside) shapeEdge(straightOn(cage, cage.twin(line.edges.front())), 0, 0);
        for (size_t i = 0; i < count; ++i) shapeEdge(line.edges[i], share(i), share(i + 1));
    }
    std::ranges::sort(known);
    known.erase(std::ranges::unique(known).begin(), known.end());
    if (!(cage == before)) body->setControlCage(std::move(cage));
    return status;
}

int ModifyCrease::undo() {
    clearShapes(Subdiv::get(parts->body), std::exchange(shaped, {}));
    return CommandOf::undo();
}
