/*
 * Finds a starting contact that hangs on the faces and not on where the stops happen to begin. Two
 * searches each give only a way along the ring: one looks at closed faces, the other at changes
 * between faces. The last function tries them in turn and makes a contact of the first way found.
 */
#include "shapes/fillets/ring_start.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

namespace {

/// Opposite the seam of the face that the ring runs round.
std::optional<double> oppositeSeam(const BallTask& task, const BallPath& ring, int side) {
    const FaceSide& faces = task.side(side);
    const auto& stops = ring.stops;
    const int face = stops.front().contact.faces[side];
    if (std::ranges::any_of(stops,
                            [=](const BallPath::Stop& stop) { return stop.contact.faces[side] != face; }))
        return std::nullopt;
    for (const int c : {0, 1}) {
        if (!faces.isClosed(face, c)) continue;
        const double seam = faces.domainStart(face)[c], period = faces.domainEnd(face)[c] - seam;
        const double passed = stops.back().contact.uv[side][c] - stops.front().contact.uv[side][c];
        if (std::abs(passed) < period / 2) continue;
        // Changes by one half a period from the seam: with seam 0 and period 1, 0.4 gives -1, 0.6
        // gives 0 and 1.6 gives 1.
        const auto turnAt = [=](const BallContact& ball) {
            return std::floor((ball.uv[side][c] - seam) / period - 0.5);
        };
        const double first = turnAt(stops.front().contact);
        const auto next = std::ranges::find_if(
            stops, [&](const BallPath::Stop& stop) { return turnAt(stop.contact) != first; });
        // A whole turn crosses such a place, so if no stop shows it, the ring begins there.
        if (next == stops.end()) return ring.from();
        double before = (next - 1)->way, behind = next->way;
        constexpr int kHalvings = 40;
        // `before` stays on the first stop's turn; 40 halvings leave about 1e-12 of the step.
        for (int i = 0; i < kHalvings; ++i) {
            const double middle = std::midpoint(before, behind);
            BallContact there;
            if (!ring.contactAt(task, middle, there)) return std::nullopt;
            (turnAt(there) == first ? before : behind) = middle;
        }
        return before;
    }
    return std::nullopt;
}

/// On the first face of a side that has several.
std::optional<double> middleOfFirstFace(const BallTask&, const BallPath& ring, int side) {
    struct Stretch {
        int face;
        double from, to;
    };
    std::vector<Stretch> stretches;
    for (const BallPath::Change& change : ring.changes) {
        // Only the other side changes its face here.
        if (change.before.faces[side] == change.after.faces[side]) continue;
        if (!stretches.empty()) stretches.back().to = change.way;
        stretches.push_back({change.after.faces[side], change.way, change.way});
    }
    if (stretches.empty()) return std::nullopt;
    // The last stretch runs on over the ring's start: with changes at 4 and 9 on a length of 10 it
    // is 9 to 14, its middle 11.5.
    stretches.back().to = stretches.front().from + ring.length();
    // The lowest face number wins, then the longest of its stretches.
    const auto [face, from, to] = *std::ranges::min_element(
        stretches, {}, [](const Stretch& its) { return std::pair(its.face, its.from - its.to); });
    return std::midpoint(from, to);
}

}  // namespace

std::optional<BallContact> MS_start_of_ring(const BallTask& task, const BallPath& ring) {
    for (const auto& middleOn : {oppositeSeam, middleOfFirstFace})
        for (const int side : {1, 0}) {
            const std::optional<double> way = middleOn(task, ring, side);
            if (!way) continue;
            BallContact start;
            // No other side or search is tried if the ball can't be placed here.
            return ring.contactAt(task, ring.onPath(*way), start) ? std::optional(start) : std::nullopt;
        }
    return std::nullopt;
}
