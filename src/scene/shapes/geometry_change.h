// New geometry for a place that holds some, and the way back.
#pragma once
#include <cstddef>
#include <optional>

#include "nurbs/vertices.h"
#include "scene/shapes/few_numbers.h"

/// The control points of a spline or surface; null for other geometry.
std::vector<double>* cvsOf(zq_ob* geometry);

/// Either lends its values to the object that is there, which keeps its identity and its control nodes, or takes its
/// place. Every second exchange restores what was.
class GeometryChange {
 public:
    /// Takes the geometry over. Lending needs an object of the same make in the place.
    GeometryChange(zq_ob* geometry, bool lends);
    /// Takes over a changed copy of the surface in the place. Control nodes pass from one to the other as the report says.
    GeometryChange(zq_surface* changed, nurbs::SurfaceReport vertices);
    ~GeometryChange();
    GeometryChange(const GeometryChange&) = delete;
    GeometryChange& operator=(const GeometryChange&) = delete;

    /// Before the first exchange: listeners may have put geometry there that can't take over the values. It is then replaced whole.
    void fitTo(const zq_ob* place);
    void exchange(zq_ob*& place);
    /// Tells of the control nodes that went and came. Call it once the place is whole.
    void announce() { m_nodes.announce(); }
    /// Restores from now on what was before both changes, of which the next one came right behind this. False where it can't.
    bool takeIn(GeometryChange& next);

    bool lends() const { return m_lends; }
    /// The control nodes of the geometry that leaves the place go with it.
    bool takesNodesAlong() const { return !m_lends && !m_vertices; }
    /// Null when only a few numbers are kept.
    const zq_ob* geometry() const { return m_geometry; }
    size_t bytes() const;

    /// Objects that differ in their values at most.
    static bool haveSameMake(const zq_ob* a, const zq_ob* b);

 private:
    void keepFewNumbers(const zq_ob* place);
    void passNodes(zq_surface& from, zq_surface& to);

    zq_ob* m_geometry = nullptr;
    std::optional<FewNumbers> m_few;  ///< control vertices, in place of geometry that lends no more
    bool m_lends = true;
    std::optional<nurbs::SurfaceReport> m_vertices;
    nurbs::OtherNodes<zq_surface> m_nodes;
    Hanger* m_description = nullptr;  ///< what the surface that isn't there was built as
    bool m_hasPassedNodes = false;
};
