// What points on curves and surfaces have in common: they go by parameters, and stay where they are when those change.
#pragma once
#include <optional>
#include <vector>

#include "display/entities/displayables.h"
#include "shapes/regions/shape_place.h"

class DISP_ShapePoint : public VO_Displayable {
 public:
    const ShapePlace& place() const { return m_place; }
    /// The parameters may be any. Whoever calls it tells of the change.
    void moveTo(double u, double v = 0) {
        m_place = ShapePlace(shape(), u, v, under());
        m_left.clear();
    }

    void prepareReplacement(bool sameRange) override { m_correspondsToNext = sameRange; }
    bool followGeometry() override;

 protected:
    virtual const zq_ob* shape() const = 0;
    /// Of a curve on surface: the surface.
    virtual const zq_surface* under() const { return nullptr; }

 private:
    ShapePlace m_place;
    std::vector<ShapePlace> m_left;  ///< places that edits took away, the last one at the end: for an undo
    std::optional<bool> m_correspondsToNext;  ///< while the shape is being replaced
};
