/*
 * Splits a face of a trimmed surface and records the split in the current stage, so that it can be
 * repeated on another ring of faces. Both directions go through the same switch. A record finds
 * its face again by a point in the parameters first, and by its place in the ring only as a
 * fallback.
 */
#include "geometry/trims/divisions.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numeric>
#include <utility>
#include <vector>

#include "nurbs/boxes.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "shapes/faces.h"
#include "shapes/regions/face_split.h"

namespace {

bool isAlongLine(const TrimDivision& division) {
    return division.way == TrimDivisionWay::U || division.way == TrimDivisionWay::V;
}

int divide(zq_face* region, const TrimDivision& division) {
    switch (division.way) {
        case TrimDivisionWay::U:
            return MO_face_split_along_line(region, 1, division.u);
        case TrimDivisionWay::V:
            return MO_face_split_along_line(region, 2, division.v);
        case TrimDivisionWay::Seams:
            return MO_face_detach_periodic(region);
        case TrimDivisionWay::Rings:
            return MO_face_split_single_boundaries(region) ? 2 : 1;
    }
    return 0;
}

/// Moves the division to the middle of the longest edge along its line.
void putInMiddle(TrimDivision& division, const std::vector<zq_face*>& parts) {
    // For a split at u = 2, an edge with u from 2 to 2 and v from 1 to 5 puts the point at v = 3,
    // while u stays 2.
    const int across = division.way == TrimDivisionWay::V, along = !across;
    const double t = across ? division.v : division.u;
    double longest = 0;
    for (const zq_face* part : parts)
        zq_for_face_edges(part, [&](const zq_tedge* edge) {
            const zq_mmbox& box = *zq_box(edge);
            const double length = box.max[along] - box.min[along];
            if (std::abs(box.min[across] - t) > ZQ_tol_knot || std::abs(box.max[across] - t) > ZQ_tol_knot ||
                length <= longest)
                return;
            longest = length;
            (along ? division.v : division.u) = std::midpoint(box.min[along], box.max[along]);
        });
}

}  // namespace

int MO_divide_trim_region(Trim_info* trims, zq_face* region, TrimDivisionWay way, double t) {
    TrimDivision division{way, t, t};
    if (!trims || !MO_trim_record_stage(trims, trims->currentStage)) return divide(region, division);
    // Taken before the split, since number and count must describe the ring that a repeat will
    // start from.
    const std::vector<zq_face*> before = zq_ring_members(trims->face);
    const auto its = std::ranges::find(before, region);
    division.number = static_cast<int32_t>(its - before.begin());
    division.count = static_cast<int32_t>(before.size());
    if (!isAlongLine(division)) zq_uv_f_act(region, &division.u, &division.v, 100 * ZQ_tol_knot);
    const int count = divide(region, division);
    // A face that isn't in the shown ring is still divided, but not recorded.
    if (count <= 1 || its == before.end()) return count;
    if (isAlongLine(division)) {
        std::vector<zq_face*> parts;
        // Relies on the new parts following the region directly in the ring.
        for (zq_face* part = region; std::cmp_less(parts.size(), count); part = part->next)
            parts.push_back(part);
        putInMiddle(division, parts);
    }
    // Stages are shared and const, so each is replaced by a changed copy. Later ones build on
    // these faces, so they drop theirs too, unless they are for good or leave nothing.
    for (size_t i = trims->currentStage - 1; i < trims->stages.size(); ++i) {
        const bool isPresent = std::cmp_equal(i + 1, trims->currentStage);
        TrimStage stage = *trims->stages[i];
        if (isPresent) stage.divisions.push_back(division);
        if (!stage.isForGood && !stage.leavesNothing())
            stage.faces = nullptr;
        else if (isPresent && !stage.isStencil)
            stage.faces = std::make_shared<const TrimFaces>(ZqOwnedFaces(TR_face_list_copy(trims->face)));
        trims->stages[i] = std::make_shared<const TrimStage>(std::move(stage));
    }
    return count;
}

void MO_divide_trim_again(zq_face* faces, std::span<const TrimDivision> divisions) {
    for (const TrimDivision& division : divisions) {
        // Read anew each time, because an earlier division may have added faces that the next one
        // refers to.
        const std::vector<zq_face*> all = zq_ring_members(faces);
        const auto hasPlace = [&](const zq_face* face) {
            return nurbs::Region(face).contains(division.u, division.v, 0);
        };
        auto its = std::ranges::find_if(all, hasPlace);
        // The number means something only while the ring has as many faces as it had then.
        // Otherwise the division is skipped.
        if (its == all.end() && std::cmp_equal(all.size(), division.count))
            its = all.begin() + division.number;
        if (its != all.end()) divide(*its, division);
    }
}
