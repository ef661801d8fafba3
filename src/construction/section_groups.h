// Planes in rows, in fans and along the axes, and what they cut out of a node, as curves in a group.
#pragma once
#include <span>
#include <vector>

#include "base/linear/shapes.h"

class DagNodeInstance;
struct Dag_node;
namespace qxDMD {
class RefObject;
}
struct XSectionData;
namespace qxUtil {
class Progress;
}

using SectionPlanes = std::vector<qxLinear::Plane>;

// ---- Where to cut. While a construction plane is active, axes and places are meant in it. Steps without a length, and more than a
// hundred thousand planes, give none.

/// At right angles to an axis, from one place on to the other, both included. Where these are the same, a step needs no length.
SectionPlanes xsec_planes_across(int axis, double from, double to, double step);
/// Through an axis and a point, all round it.
SectionPlanes xsec_planes_around(int axis, const qxLinear::Point& centre, double degrees);
/// The plane, so many times, each so far behind the one before.
SectionPlanes xsec_planes_in_row(const qxLinear::Plane& first, double step, int count);
/// Each turned about the axis through its point, from the one before, by an angle in radians.
SectionPlanes xsec_planes_in_fan(const qxLinear::Plane& first, const qxLinear::Normal& axis, double angle,
                                 int count);

/// What the node shows, in the frame that users work in. Empty without anything.
qxLinear::Range3d xsec_node_range(const DagNodeInstance& node);
qxLinear::Range3d xsec_ref_range(const qxDMD::RefObject& object);
/// From low to high along each axis, so that planes in these steps lie evenly about the middle of the whole. Steps that are 0 count as 1.
qxLinear::Range3d xsec_section_range(const qxLinear::Range3d& whole, const qxLinear::Vector& steps);

// ---- What they cut

/// How curves are named that planes across an axis cut out, or planes around it; those of others with -1.
const char* xsec_curve_name(int axis);

/// Planes whose curves have a name.
struct NamedPlanes {
    const char* name;
    SectionPlanes planes;
};
/// All that the settings ask for, in the order x, y, z, others. With mode 1 rows lie about the middle of what the node shows.
std::vector<NamedPlanes> xsec_planes_of(const XSectionData& settings, const DagNodeInstance& node);
/// A group "xsec_group" at the top of the scene, with a curve for each cut. Null, and no group, where nothing is cut.
Dag_node* xsec_make_group(const DagNodeInstance& node, std::span<const NamedPlanes> planes,
                          qxUtil::Progress* progress = nullptr);
/// Curves below the node become polylines, marked as what scanners deliver.
void xsec_curves_to_polylines(Dag_node* group, double tolerance);
