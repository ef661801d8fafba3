// The part of the parameter plane that closed curves bound, for many questions. Curves are read at full precision:
// nothing is replaced by a polygon.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "nurbs/fwd.h"

namespace nurbs {

/// What a ray to the right of a point meets.
struct Crossings {
    int count = 0;
    bool onCurve = false;
    bool inside() const { return onCurve || (count & 1); }
};

class Region {
 public:
    /// Copies the curves. A face without boundaries is the whole domain of its surface.
    explicit Region(const zq_face* face);
    /// For questions about places in this box alone: boundaries beside it are left out, which saves time where there are many.
    Region(const zq_face* face, const zq_mmbox& around);
    explicit Region(const zq_boundary* boundaries);

    /// What files have of it.
    struct Filed {
        std::vector<int32_t> degrees;  ///< of its spans
        std::vector<double> numbers;   ///< where each starts and ends, and its Bezier points (w u, w v, w)
        std::array<double, 2> periods{};
    };
    Filed filed() const;
    /// Empty where these are damaged.
    explicit Region(const Filed& filed);

    /// Also true on the boundary, within the tolerance. On a periodic surface boundaries may run on beyond the domain:
    /// there the parameters count whole periods away too.
    bool contains(double u, double v, double tolerance) const { return at(u, v, tolerance).inside(); }
    /// For a loop that doesn't cross the boundary, but may touch it.
    bool contains(const zq_boundary* loop) const;
    bool empty() const { return m_spans.empty(); }
    const double* min() const { return m_min; }
    const double* max() const { return m_max; }

    /// A line along u, for questions about many of its places.
    class Line {
     public:
        Line(const Region& region, double v);
        bool contains(double u) const;

     private:
        const Region& m_region;
        std::vector<std::vector<double>>
            m_crossings;  ///< with the boundary, ascending; of each period that it may run on into
    };

 private:
    struct Span {
        double min[2], max[2], from[2], to[2];
        int degree;
        size_t points;  ///< where the Bezier points begin: (w u, w v, w) each
    };
    template <class Spans>
    void add(const Spans& spans);
    void index();
    void findPeriods(const zq_face& face);
    int rowAt(double v) const;
    /// The same parameter where the region begins, or as soon after that as whole periods allow.
    double firstAt(int direction, double t, double tolerance) const;
    int periods(int direction) const;  ///< to look at
    Crossings at(double u, double v, double tolerance) const;
    Crossings atExactly(double u, double v, double tolerance) const;  ///< in this period alone

    std::vector<Span> m_spans;
    std::vector<double> m_points;
    std::vector<int> m_rowStart, m_rows;  ///< the spans that each horizontal strip meets
    double m_min[2], m_max[2];
    double m_period[2] = {};  ///< 0 where there is none
};

class FaceLoops;
/// For each loop, whether it bounds a hole: it lies inside an odd number of the others.
std::vector<bool> holesAmong(const FaceLoops& loops);

}  // namespace nurbs
