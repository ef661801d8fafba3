#include "display/entities/shape_points.h"

#include <utility>

bool DISP_ShapePoint::followGeometry() {
    const std::optional<bool> replaced = std::exchange(m_correspondsToNext, std::nullopt);
    if (!shape()) return false;
    const ShapePlace before = m_place;
    if (m_place.follow(shape(), replaced.value_or(false), under())) return m_place.isInDomain();
    return replaced || ShapePlace(shape(), before.u(), before.v()).isInDomain();
}
