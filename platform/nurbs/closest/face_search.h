// The closest points of one face, for many queries: the time for each hardly grows with the number of its edges.
#pragma once
#include <memory>

#include "nurbs/closest/closest.h"

namespace nurbs {

/// It reads the record, which has to stay as it is for as long. Queries may run side by side.
class FaceSearch {
 public:
    explicit FaceSearch(const zq_face& face);
    ~FaceSearch();
    FaceSearch(FaceSearch&&) noexcept;
    FaceSearch& operator=(FaceSearch&&) noexcept;

    /// The place that lies nearer than `within`.
    bool closest(const double* point, SurfacePoint& found, double within = 1e300) const;

    struct Data;

 private:
    std::unique_ptr<const Data> m_data;
};

}  // namespace nurbs
