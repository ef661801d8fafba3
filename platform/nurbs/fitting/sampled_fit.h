// Control points from samples along one direction: those of a spline, or rows of a surface at once. The ends hang on the samples
// of the span beside them alone, so shapes that ran on into each other still do when both are sampled anew.
#pragma once
#include <vector>

#include "nurbs/numbers/polygon.h"

namespace nurbs {

/// The points of a polygon at many places, which ascend.
std::vector<double> pointsAt(const Polygon& polygon, const std::vector<double>& places);

class SampledFit {
 public:
    /// Reads degree, spans and knots. Ends that aren't periodic have to be clamped. Besides the place at an end, so many of its
    /// derivatives are kept, as far as that leaves something free. Knots that let the slope or bend leap count as ends. `inPart`:
    /// how many places between two knots; 0: as many as tell a polynomial.
    SampledFit(const Polygon& layout, bool periodic, int derivatives = 2, int inPart = 0);
    /// For places that were measured, ascending from end to end: all count alike, and ends are met only where they are held.
    SampledFit(const Polygon& layout, bool periodic, std::vector<double> places, bool holdsStart,
               bool holdsEnd);

    /// Where samples are wanted, ascending.
    const std::vector<double>& places() const { return m_places; }
    /// Fills the polygon's points from `size` numbers for each place. False for what are no numbers.
    bool fit(const std::vector<double>& samples, int size, Polygon& polygon) const;

    /// What the polygon says there.
    std::vector<double> at(const Polygon& polygon) const;

    /// How many control points at an end hang on its samples alone: 1 keeps the place, 2 the slope, too, 3 the bend.
    int keptAtStart() const { return m_keptAtStart; }
    int keptAtEnd() const { return m_keptAtEnd; }
    /// The derivatives at both ends, as the samples tell them.
    std::vector<double> slopeAtStart(const std::vector<double>& samples, int size) const;
    std::vector<double> slopeAtEnd(const std::vector<double>& samples, int size) const;

    /// Parts between distinct knots, and the one that each place lies in.
    const std::vector<double>& breaks() const { return m_breaks; }
    const std::vector<int>& partOf() const { return m_partOf; }

 private:
    /// A sum of samples that follow each other.
    struct Sum {
        int first = 0;
        std::vector<double> shares;
        void add(const Sum& other, double factor);
        void write(const std::vector<double>& samples, int size, double* out) const;
    };
    struct Kept {
        int point;
        Sum sum;
    };
    void findBreaks();
    void findBasis();
    Sum derivative(int part, bool atEnd, int order) const;
    void keep(size_t at, int left, int right);

    const int m_degree, m_spans;
    const bool m_periodic;
    const std::vector<double> m_knots;
    std::vector<double> m_breaks, m_places, m_weights;
    std::vector<int> m_firstKnot, m_copies;  ///< of each break
    std::vector<int> m_partOf, m_spanOf;     ///< of each place
    std::vector<double> m_basis;             ///< of each place
    std::vector<int> m_firstPlace;           ///< inside each part, and behind the last one
    std::vector<Kept> m_kept;
    int m_keptAtStart = 0, m_keptAtEnd = 0;
};

}  // namespace nurbs
