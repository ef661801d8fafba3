// Where a scene is cut.
#include "construction/points/section_planes.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/finite.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "universe/universe.h"

namespace {

/// Each plane's point and normal.
using Numbers = std::vector<std::array<double, 6>>;

Numbers numbersOf(const std::vector<qxLinear::Plane>& planes) {
    Numbers numbers;
    for (const auto& plane : planes) {
        const qxLinear::Point& p = plane.point();
        const qxLinear::Normal& n = plane.normal();
        numbers.push_back({p[0], p[1], p[2], n[0], n[1], n[2]});
    }
    return numbers;
}

void readPlanes(hpfReadInterface& read, std::vector<qxLinear::Plane>& planes) {
    Numbers numbers;
    read.io(numbers);
    for (const auto& n : numbers) {
        if (!qx::areFinite(n)) continue;
        planes.emplace_back(qxLinear::Point(n[0], n[1], n[2]), qxLinear::Normal(n[3], n[4], n[5]));
    }
}

const hpfPacketKind groups("qx.ht.xsecGroupList", [](hpfReadInterface& read) {
    std::vector<XSectionData>& all = MO_section_groups()->all;
    while (read.io.getBool()) {
        XSectionData& group = all.emplace_back();
        read.io(group);
        readPlanes(read, group.arbitrary);
        readPlanes(read, group.radial);
    }
});

}  // namespace

void hpfStoreCrossSections(hpfWriteInterface& out, VO_Universe& universe) {
    const auto* list =
        static_cast<XSectionGroupList*>(universe.managers->get(PerUniverseSlot::CrossSections));
    if (!list || list->all.empty()) return;
    out.io.startPacket(groups.name, nullptr);
    for (const XSectionData& group : list->all)
        out.io(true, group, numbersOf(group.arbitrary), numbersOf(group.radial));
    out.io(false);
    out.io.endPacket();
}
