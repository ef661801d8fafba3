/*
 * Answers which planes a section setting asks for, and converts, compares and merges such
 * settings. Planes across an axis are kept as a grid and tested by arithmetic, while arbitrary and
 * radial ones are lists searched for an equivalent plane. Records hold parallel planes as offsets,
 * which are expanded into single planes before they are stored or compared. The settings live in a
 * list per universe, into which those of a merged file are moved.
 */
#include "construction/points/section_planes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/report.h"
#include "files/scenes/merge.h"
#include "universe/universe.h"

using qxLinear::epsilonTol;
using qxLinear::Normal;
using qxLinear::Plane;

namespace {

std::optional<size_t> indexOf(const std::vector<Plane>& planes, const Plane& plane) {
    const auto found = std::ranges::find_if(planes, [&](const Plane& p) { return equivalent(p, plane); });
    if (found == planes.end()) return std::nullopt;
    return found - planes.begin();
}

bool areSame(const std::vector<Plane>& a, const std::vector<Plane>& b) {
    return std::ranges::equal(a, b, [](const Plane& p, const Plane& q) { return equivalent(p, q); });
}

// Offsets run along the group's normal: with origin (0, 0, 0), normal z and offsets 1 and 2.5 the
// planes pass through z = 1 and z = 2.5. They come out group by group, and matches() depends on
// that order.
std::vector<Plane> planesOf(const XSectionRecord& record) {
    std::vector<Plane> planes;
    for (const XSectionRecord::Planes& group : record.planes)
        for (const double offset : group.offsets)
            planes.emplace_back(group.origin + group.normal * offset, group.normal);
    return planes;
}

}  // namespace

XSectionData::XSectionData(const XSectionRecord& record) : mode(record.mode), value(record.value) {
    for (int i = 0; i < 3; ++i)
        axes[i] = {record.on[i], record.step[i], record.fromOrigin, record.min[i], record.max[i]};
    arbitrary = planesOf(record);
    arbitraryOn = !arbitrary.empty();
}

bool XSectionData::anySection() const {
    return arbitraryOn || radialOn || onlyAxisSections();
}
bool XSectionData::onlyAxisSections() const {
    return !arbitraryOn && !radialOn && std::ranges::any_of(axes, &XSectionAxis::on);
}

bool XSectionData::isOnAxis(int axis, const Plane& plane) const {
    const XSectionAxis& grid = axes[axis];
    if (!grid.on || !equivalent(plane.normal(), Normal::axis(axis), epsilonTol)) return false;
    const double place = plane.point()[axis];
    // A step of nearly zero makes no grid and would spoil the division below.
    if (std::abs(grid.step) < epsilonTol) return false;
    if (!grid.fromOrigin && (place < grid.min || place > grid.max)) return false;
    // With min 1, max 4 and step 0.5, a plane at 2.5 is 3 steps on and belongs to the grid; one at
    // 2.6 is 3.2 steps on and doesn't. The tolerance here counts in steps, not in length.
    const double steps = (place - (grid.fromOrigin ? 0 : grid.min)) / grid.step;
    return std::abs(steps - std::round(steps)) < epsilonTol;
}

std::optional<size_t> XSectionData::arbitraryIndex(const Plane& plane) const {
    return arbitraryOn ? indexOf(arbitrary, plane) : std::nullopt;
}
std::optional<size_t> XSectionData::radialIndex(const Plane& plane) const {
    return radialOn ? indexOf(radial, plane) : std::nullopt;
}

bool operator==(const XSectionData& a, const XSectionData& b) {
    return !qx::differingField(a, b) && areSame(a.arbitrary, b.arbitrary) && areSame(a.radial, b.radial);
}

bool XSectionData::matches(const XSectionRecord& record) const {
    if (mode != record.mode || tolerance != record.tolerance) return false;
    for (int i = 0; i < 3; ++i) {
        const XSectionAxis& axis = axes[i];
        if (axis.on != record.on[i] || axis.fromOrigin != record.fromOrigin) return false;
        if (axis.step != record.step[i]) return false;
        // A grid from the origin has no limits, so differences in them don't count there.
        if (!axis.fromOrigin && (axis.min != record.min[i] || axis.max != record.max[i])) return false;
    }
    // A record has a single list of planes, so the arbitrary ones followed by the radial ones must
    // equal it in the same order.
    std::vector<Plane> planes = arbitrary;
    planes.insert(planes.end(), radial.begin(), radial.end());
    return areSame(planes, planesOf(record));
}

size_t XSectionData::byteSize() const {
    return sizeof(XSectionData) + (arbitrary.size() + radial.size()) * sizeof(Plane);
}

void XSectionData::dump(int debugCode) const {
    rptDebug(debugCode, "%s: %s, %zu arbitrary planes, %zu radial ones\n", name.c_str(),
             qx::printFields(*this).c_str(), arbitrary.size(), radial.size());
}

// ---- Those of a scene

XSectionGroupList* MO_section_groups() {
    return static_cast<XSectionGroupList*>(getPerUniverseManager(PerUniverseSlot::CrossSections, [] {
        return std::unique_ptr<qxDMD::PerUniverseManager>(new XSectionGroupList);
    }));
}

/// A file that is read twice brings its sections once.
void VO_mergeCrossSections(VO_Merge& merge) {
    auto* coming =
        static_cast<XSectionGroupList*>(merge.source.managers->get(PerUniverseSlot::CrossSections));
    if (!coming) return;
    std::vector<XSectionData>& all = MO_section_groups()->all;
    // The copy limits the comparison to what stood before the merge: two equal settings within the
    // coming file are both added.
    const std::vector<XSectionData> standing = all;
    for (XSectionData& each : std::exchange(coming->all, {}))
        if (std::ranges::find(standing, each) == standing.end()) all.push_back(std::move(each));
}
