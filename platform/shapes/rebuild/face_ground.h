// Faces as what a surface is laid onto.
#pragma once
#include <vector>

#include "base/box_tree.h"
#include "nurbs/closest/closest.h"
#include "nurbs/faces/region.h"

/// A place on one of them.
struct GroundPlace {
    int face = -1;  ///< by its number in the ring; -1 for no face
    double u = 0, v = 0;
    qxLinear::Point point;
};

class FaceGround {
 public:
    /// Reads the faces, which have to stay as they are.
    explicit FaceGround(const zq_face* ring);

    /// Moves to the place that is nearest to a point, and tells the normal there. It starts from the place that comes in. A single
    /// face counts as far as its surface goes: that says what lies in a hole. False where there is no such place.
    bool lay(const qxLinear::Point& point, GroundPlace& place, qxLinear::Normal& normal) const;
    bool normalAt(const GroundPlace& place, qxLinear::Normal& normal) const;
    qx::Box box() const { return m_tree.isEmpty() ? qx::Box() : m_tree.cells()[0].box; }

 private:
    struct Face {
        const zq_face* face;
        nurbs::SurfaceSearch search;
        nurbs::Region region;
        double domain[4];

        bool holds(double u, double v) const;
    };
    bool set(GroundPlace& place, int face, double u, double v, qxLinear::Normal& normal) const;

    std::vector<Face> m_faces;
    qx::BoxTree m_tree;
};
