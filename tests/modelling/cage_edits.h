// What users do to cages by hand.
#pragma once
#include "cages.h"

namespace cages {

/// Halves the faces between two rows of vertices, as whoever cuts a loop of edges in does: these faces go, and others come. Answers the row
/// between them.
inline std::vector<int32_t> cutRow(SubdivControlCage& cage, const std::vector<int32_t>& left,
                                   const std::vector<int32_t>& right) {
    std::vector<int32_t> middle;
    for (size_t i = 0; i < left.size(); ++i) {
        const Point &a = cage.vertex(left[i]), &b = cage.vertex(right[i]);
        middle.push_back(cage.addVertex(a + (b - a) / 2));
        if (i == 0) continue;
        cage.removeFace(cage.faceOf(cage.find(left[i - 1], right[i - 1])));
        EXPECT_NE(cage.addFace(std::array{left[i - 1], middle[i - 1], middle[i], left[i]}), qxGeom::kNone);
        EXPECT_NE(cage.addFace(std::array{middle[i - 1], right[i - 1], right[i], middle[i]}), qxGeom::kNone);
    }
    return middle;
}

}  // namespace cages
