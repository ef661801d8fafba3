// The shapes that measures are taken between, as they stand in the world.
#pragma once
#include <memory>

#include "nurbs/build.h"
#include "nurbs/distances/distances.h"
#include "nurbs/faces/faces.h"

struct Dag_node;
struct VO_Displayable;
class MoContact;
namespace qxDMD {
class RefObject;
}
namespace qxGeom {
struct CompactMesh;
}

/// A copy. Trimmed surfaces are what their trims leave.
class DISP_WorldShape {
 public:
    DISP_WorldShape() = default;
    /// Its curves, its surface or its faces, or its mesh.
    explicit DISP_WorldShape(const Dag_node* node);
    explicit DISP_WorldShape(const MoContact& contact);
    explicit DISP_WorldShape(ZqOwned<zq_spline> curve);
    /// Of another scene.
    explicit DISP_WorldShape(const qxDMD::RefObject& object);
    /// As much of a plane as lies beside the other shape.
    DISP_WorldShape(const VO_Displayable& plane, const DISP_WorldShape& beside);
    ~DISP_WorldShape();
    DISP_WorldShape(DISP_WorldShape&&) noexcept;
    DISP_WorldShape& operator=(DISP_WorldShape&&) noexcept;

    /// Null for meshes, and where there is nothing.
    const nurbs::Measured* measured() const { return m_measured.get(); }
    const qxGeom::CompactMesh* mesh() const { return m_mesh.get(); }
    bool isEmpty() const { return !m_measured && !m_mesh; }
    /// Empty where there is nothing.
    qxLinear::Range3d box() const;

    /// As seen along a direction: all of it in the plane through the origin.
    void flatten(const qxLinear::Vector& direction);
    /// Only this part of its parameters, for a single curve.
    void cutTo(double from, double to);

 private:
    void measure();

    ZqOwned<zq_curve> m_curve;
    ZqOwned<zq_surface> m_surface;
    ZqOwnedFaces m_faces;
    std::unique_ptr<qxGeom::CompactMesh> m_mesh;
    std::unique_ptr<nurbs::Measured> m_measured;
};
