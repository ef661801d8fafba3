// Bases of construction points that lie on the curves in which planes cut what a node shows.
#pragma once
#include <memory>

#include "construction/cross_sections.h"
#include "construction/points/points_on_nodes.h"

namespace qxDMD {

/// On the curve that is nearest to where it was put. Its edits aren't undoable.
class XSectionPoint final : public GroundedPoint {
 public:
    XSectionPoint(std::shared_ptr<XSectionObject> object, const qxLinear::Plane& plane,
                  const qxLinear::Point& position);

    bool isValid() const override { return isThere(); }
    std::optional<qxLinear::Vector> tangent() const override { return spot().direction; }
    void setPosition(const qxLinear::Point& position);
    /// A point of the same section, as near as it comes to the place.
    qx::Reference<XSectionPoint> movedTo(const qxLinear::Point& position) const {
        return new XSectionPoint(m_object, m_plane, position);
    }

    struct Frame {
        qxLinear::Point position;
        qxLinear::Vector tangent, normal, binormal;  ///< 1 long
    };
    /// Nothing while the plane passes by.
    std::optional<Frame> frame() const;

    struct Location {
        size_t curve = 0;  ///< counted from 0
        double parameter = 0;
    };
    const Location& curveLocation() const { return m_location; }
    XSection& section() const { return m_object->findOrAdd(m_plane); }

 private:
    void locate(const qxLinear::Point& position);
    std::optional<Spot> evaluate() const override;
    void follow() override;

    const std::shared_ptr<XSectionObject> m_object;
    const qxLinear::Plane m_plane;
    Location m_location;
    size_t m_curveCount = 0;  ///< when the location was chosen
};

}  // namespace qxDMD
