// Which shapes in space a box, a ray or a sphere meets. Shapes are tested one after the other, each where its matrix puts it:
//
//     qxDGA::RayPick pick(origin, direction);
//     pick.setItem(item);
//     pick.setTransform(toWorld);
//     pick.evalSurface(surface, faces);
//     for (const qxDGA::RayPick::Hit& hit : pick.getHits()) use(hit.item, hit.point);
//
// What comes as near as ZQ_tol_dist is met. Trimmed surfaces end at their edges: nothing is met in a hole. A shape whose box is
// missed costs no more than to find that out.
#pragma once
#include <list>
#include <set>

#include "base/linear/matrix.h"
#include "meshes/closest.h"
#include "modelling/placed_mesh.h"
#include "nurbs/records.h"

namespace qxDGA {

class PickBase {
 public:
    virtual ~PickBase() = default;

    /// What hits name from now on. It is the caller's, and never looked into.
    void setItem(void* item) { m_item = item; }
    void setTransform(const qxLinear::AffineMatrix& toWorld) { m_toWorld = toWorld; }

    // False for what can't be tested: null, an empty mesh, a curve where the pick is a ray, and damage that is met with.

    virtual bool evalCurve(const zq_spline* curve);
    /// The faces are the ring of those that trims leave, null for a surface without any.
    bool evalSurface(const zq_surface* surface, zq_face* faces);
    bool evalMesh(const qxGeom::CompactMesh& mesh, const qx::BoxTree& octree);

 protected:
    void* item() const { return m_item; }

 private:
    /// Whether something in the box might be met.
    virtual bool reaches(const zq_mmbox& box) const = 0;
    // The shapes stand in the world, faces on the same surface.
    virtual bool testCurve(const zq_spline&) { return false; }
    virtual bool testSurface(const zq_surface& surface, const zq_face* faces) = 0;
    virtual void testMesh(const PlacedMesh& mesh) = 0;

    void* m_item = nullptr;
    qxLinear::AffineMatrix m_toWorld;
};

/// Along the axes of the world, and solid.
class BoxPick : public PickBase {
 public:
    /// Any two opposite corners.
    BoxPick(const double* corner, const double* opposite);
    const std::set<void*>& getHits() const { return m_hits; }

 private:
    bool reaches(const zq_mmbox& box) const override;
    bool testCurve(const zq_spline& curve) override;
    bool testSurface(const zq_surface& surface, const zq_face* faces) override;
    void testMesh(const PlacedMesh& mesh) override;

    zq_mmbox m_box;
    std::set<void*> m_hits;
};

/// From its origin on.
class RayPick : public PickBase {
 public:
    RayPick(const double* origin, const double* direction);
    bool evalCurve(const zq_spline*) override { return false; }

    struct Hit {
        void* item;
        double point[3];
    };
    /// Every place where the ray meets a shape, those of one shape in their order along the ray. Where it runs along a
    /// surface, the first place there; along a triangle, none.
    const std::list<Hit>& getHits() const { return m_hits; }

 private:
    bool reaches(const zq_mmbox& box) const override;
    bool testSurface(const zq_surface& surface, const zq_face* faces) override;
    void testMesh(const PlacedMesh& mesh) override;
    void add(const double* point) { m_hits.push_back({item(), {point[0], point[1], point[2]}}); }

    double m_origin[3], m_direction[3];  ///< of length 1
    std::list<Hit> m_hits;
};

/// A solid one.
class SpherePick : public PickBase {
 public:
    SpherePick(const double* centre, double radius);

    struct Hit {
        void* item;
        double point[3];  ///< the shape's nearest to the centre
        double distance;  ///< from there
    };
    const std::list<Hit>& getHits() const { return m_hits; }

 private:
    bool reaches(const zq_mmbox& box) const override;
    bool testCurve(const zq_spline& curve) override;
    bool testSurface(const zq_surface& surface, const zq_face* faces) override;
    void testMesh(const PlacedMesh& mesh) override;
    void addNearest(const double* point);

    double m_centre[3], m_radius;
    std::list<Hit> m_hits;
};

}  // namespace qxDGA
