// Boxes along the axes in single precision, as pictures and searches need them.
#pragma once
#include "base/linear/matrix.h"

namespace qxGeom {

struct BoundingBox {
    float min[3] = {0, 0, 0};
    float max[3] = {0, 0, 0};

    BoundingBox() = default;
    BoundingBox(const double* low, const double* high) {
        for (int i = 0; i < 3; ++i) min[i] = static_cast<float>(low[i]), max[i] = static_cast<float>(high[i]);
    }

    void zero() { *this = BoundingBox(); }
    void extend(const BoundingBox& other) {
        for (int i = 0; i < 3; ++i) {
            if (other.min[i] < min[i]) min[i] = other.min[i];
            if (other.max[i] > max[i]) max[i] = other.max[i];
        }
    }
    /// The box around all eight corners, wherever the matrix moves them.
    void transform(const qxLinear::AffineMatrix& matrix) {
        BoundingBox moved;
        for (int i = 0; i < 8; ++i) {
            const qxLinear::Point corner(i & 4 ? max[0] : min[0], i & 2 ? max[1] : min[1],
                                         i & 1 ? max[2] : min[2]);
            const qxLinear::Point point = corner * matrix;
            const double at[3] = {point[0], point[1], point[2]};
            i ? moved.extend({at, at}) : void(moved = {at, at});
        }
        *this = moved;
    }
    bool operator==(const BoundingBox&) const = default;
};

}  // namespace qxGeom
