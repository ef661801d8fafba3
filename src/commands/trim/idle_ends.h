// Whether surfaces end where a command wants them to.
#pragma once
#include <memory>
#include <vector>

#include "nurbs/faces/faces.h"

struct Dag_node;
class DagNodeInstance;
struct MO_Curve_on_Surface;
struct Tolerances;
struct TrimFaces;
template <class T>
struct Output;

/// What is left of a surface once it follows the curves that a command has just drawn on it anew: its trims do so only behind the run.
class LeftAlong {
 public:
    /// `isByThen`: without what later trims take.
    LeftAlong(const Dag_node* surface, const std::vector<Output<MO_Curve_on_Surface*>>& drawn,
              bool isByThen = false);
    bool isThere(double u, double v) const;
    /// Null for all of it, and for nothing.
    zq_face* faces() const { return m_faces; }
    /// With surfaces. Null for nothing.
    ZqOwnedFaces copyInWorld(const DagNodeInstance& surface) const;

 private:
    const zq_surface* m_surface;
    std::shared_ptr<const TrimFaces> m_cut;
    zq_face* m_faces;
    bool m_isNothing;
};

/// One of the curves bounds no trim, though its surface goes on to both sides of it: what others take over is still there.
/// Or it runs so near along an older border that only a strip without width is left between both.
bool MO_leave_uncut(const std::vector<Output<MO_Curve_on_Surface*>>& drawn, const Tolerances& tolerances);
