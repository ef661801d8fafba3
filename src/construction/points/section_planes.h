// Where a scene is cut: each setting names planes at right angles to the axes, at regular steps, and others one by one. Scenes
// keep a list of them, which goes to files.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/fields.h"
#include "base/linear/shapes.h"
#include "universe/managers.h"

/// Planes at right angles to one axis.
struct XSectionAxis {
    bool on = false;
    double step = 0;
    bool fromOrigin = false;  ///< at whole multiples of the step, wherever; else from min on, up to max
    double min = 0, max = 0;
};

template <class Io>
void fields(Io& io, XSectionAxis& axis) {
    io("on", axis.on);
    io("step", axis.step);
    io("fromOrigin", axis.fromOrigin);
    io("min", axis.min);
    io("max", axis.max);
}

struct XSectionRecord;

struct XSectionData {
    explicit XSectionData(std::string ofName = {}) : name(std::move(ofName)) {}
    explicit XSectionData(const XSectionRecord& record);

    std::string name;
    XSectionAxis axes[3];  ///< x, y and z
    bool arbitraryOn = false;
    bool radialOn = false;
    std::vector<qxLinear::Plane> arbitrary, radial;
    double tolerance = 0.1;
    int32_t mode = 0;  ///< how the command lays the planes; 1: from the middle of what is cut
    // Kept for the command, which alone reads them
    bool switches[4] = {};
    double value = 0;
    int32_t count = 0;

    /// Of any kind.
    bool anySection() const;
    bool onlyAxisSections() const;
    /// The plane is one of those at right angles to the axis: 0 for x, 1 for y, 2 for z.
    bool isOnAxis(int axis, const qxLinear::Plane& plane) const;
    /// The place of the plane in its list; none while those planes are switched off.
    std::optional<size_t> arbitraryIndex(const qxLinear::Plane& plane) const;
    std::optional<size_t> radialIndex(const qxLinear::Plane& plane) const;

    /// The record asks for the same sections.
    bool matches(const XSectionRecord& record) const;
    /// What it takes up in memory, its planes included.
    size_t byteSize() const;
    /// For the log, while that debug code is set.
    void dump(int debugCode) const;
};
bool operator==(const XSectionData& a, const XSectionData& b);

template <class Io>
void fields(Io& io, XSectionData& s) {
    io("arbitrary", s.arbitrary, ByHand);
    io("radial", s.radial, ByHand);
    io("name", s.name);
    io("axes", s.axes);
    io("arbitraryOn", s.arbitraryOn);
    io("radialOn", s.radialOn);
    io("tolerance", s.tolerance);
    io("mode", s.mode);
    io("switches", s.switches);
    io("value", s.value);
    io("count", s.count);
}

/// The same in the plain form that programs around the library keep.
struct XSectionRecord {
    /// Parallel planes, so far from the origin along the normal.
    struct Planes {
        qxLinear::Point origin;
        qxLinear::Normal normal;
        std::vector<double> offsets;
    };

    double min[3] = {}, max[3] = {}, step[3] = {};
    bool fromOrigin = false;
    bool on[3] = {};
    std::vector<Planes> planes;
    double value = 0;
    double tolerance = 0.1;
    int32_t mode = 0;
};

/// The settings of one scene.
class XSectionGroupList final : public qxDMD::PerUniverseManager {
 public:
    std::vector<XSectionData> all;

    bool mergeFrom(PerUniverseManager*) override { return true; }  // VO_mergeCrossSections has done it
};
/// Of the current universe; null without one.
XSectionGroupList* MO_section_groups();
