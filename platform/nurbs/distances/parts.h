// The parts of a shape under boxes around many of them, halved as far down as searches go.
#pragma once
#include <deque>
#include <vector>

#include "nurbs/distances/measured.h"
#include "nurbs/meeting/patches.h"

namespace nurbs {

struct Part {
    Vector3 min, max;
    double size() const { return length(max - min); }

    // The smaller ones, if it has been divided
    int first = 0, count = 0;

    // Of those that lie within a span. Others have none of it.
    const MeasuredSpan* span = nullptr;
    const std::vector<Vector3>* points = nullptr;  ///< around it
    double place[2];                               ///< parameters of its middle
    Vector3 middle, direction;  ///< the tangent or the normal there, 1 long; zero where there is none
    Cone directions;            ///< around all of those
    bool hasEdge = false;       ///< of the shape, or a crease
    const Patch* patch = nullptr;
    const Arc* arc = nullptr;
};

class PartTree {
 public:
    explicit PartTree(const Measured& shape);

    bool isEmpty() const { return m_parts.empty(); }
    const Part& operator[](int i) const { return m_parts[i]; }
    /// False where it is too small.
    bool divide(int part);
    /// None of it lies in its face.
    bool isOutside(int part) const;

 private:
    void add(const MeasuredSpan& span);
    void add(const MeasuredSpan& span, const Arc& arc);
    void add(const MeasuredSpan& span, const Patch& patch);

    std::vector<MeasuredSpan> m_spans;
    std::deque<Part> m_parts;
    std::deque<Arc> m_arcs;
    std::deque<Patch> m_patches;  ///< of whole spans; they keep their parts themselves
};

/// No two places of both are nearer. Looks no further than for `enough`.
double apartAtLeast(const Part& a, const Part& b, double enough);
/// Whether the shortest way between shapes may run between these: inside both it stands on either.
bool canStandOnBoth(const Part& a, const Part& b);

}  // namespace nurbs
