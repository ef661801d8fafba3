// The curves in which planes cut what a node shows. They are computed when first asked for, and kept.
#pragma once
#include <map>
#include <memory>
#include <vector>

#include "base/linear/shapes.h"
#include "nurbs/shared.h"
#include "scene/places/instance.h"

class XSectionObject;

/// One plane with its curves. It lives as long as its object has it.
class XSection {
 public:
    using Curves = std::vector<qxZQ::ZQSharedHandle<zq_spline>>;

    XSection(const XSectionObject& object, const qxLinear::Plane& plane) : m_object(object), m_plane(plane) {}
    const XSectionObject& object() const { return m_object; }
    const DagNodeInstance& instance() const;
    const qxLinear::Plane& plane() const { return m_plane; }

    /// In the world, each from 0 to 1. A finer tolerance than before computes them anew; 0 is satisfied by any, and at first
    /// stands for the user's curve-fit tolerance. Nothing where the plane passes by, or lies in the object's surface.
    /// Contacts and points know their curve by its number, so a section with a gap would lead them to a wrong one: where a part
    /// can't be cut, there is nothing either.
    const Curves& computeSections(double tolerance = 0);
    /// False when the curves computed last are missing because a part couldn't be cut.
    bool isWhole() const { return m_isWhole; }
    void dropCurves();

 private:
    const XSectionObject& m_object;
    qxLinear::Plane m_plane;
    Curves m_curves;
    bool m_isComputed = false, m_isWhole = true;
    double m_tolerance = 0;  ///< of the curves
};

/// A surface, shell or mesh with all planes that were asked about. When it changes, the curves are computed anew.
class XSectionObject {
 public:
    explicit XSectionObject(DagNodeInstance instance);
    ~XSectionObject();
    XSectionObject(const XSectionObject&) = delete;
    XSectionObject& operator=(const XSectionObject&) = delete;

    /// Empty once its node, or a group on the way to it, was deleted for good.
    const DagNodeInstance& instance() const { return m_instance; }
    /// Planes of the world. Those that are the same within the linear tolerance share a section.
    XSection* find(const qxLinear::Plane& plane) const;
    XSection& findOrAdd(const qxLinear::Plane& plane);

    void dropCurves();
    void clear() { m_sections.clear(); }

 private:
    friend void MO_sections_listen();
    void leaveNode();

    DagNodeInstance m_instance;
    std::multimap<double, std::unique_ptr<XSection>> m_sections;  ///< by the plane's distance from the origin
};
