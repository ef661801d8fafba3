// What the interface makes of curves and surfaces, as things that can be compared.
#pragma once
#include <ostream>
#include <string>

#include "drawings.h"

class VoCurveOnSurface;

namespace turned {

/// What came of an operation: points on lines, in the world, and numbers.
class Answer {
 public:
    struct Number {
        double value;
        int power;  ///< 1 for lengths, 2 for areas, 0 for what doesn't grow with a drawing
    };

    explicit Answer(const Place& place) : m_place(place) {}

    /// Nothing that follows counts where an operation failed.
    bool succeeded(VoStatusCode status);
    void add(const VoCurve& curve);  ///< and its length
    void add(const VoSurface& surface);
    void add(const VoCurveOnSurface& curve);
    void add(const Point& point) { m_lines.push_back({point}); }
    void add(double value, int power = 0) { m_numbers.push_back({value, power}); }
    /// Take what is new over.
    void take(VoCurve* curve);
    void take(VoSurface* surface);
    void addCurvesOn(const VoSurface& surface);

    /// Where this one, back in the drawing's place, differs from the other; empty when it doesn't. Pieces may be cut elsewhere when
    /// operands were exchanged.
    std::string differenceTo(const Answer& asDrawn, double accuracy, bool countsPieces) const;

 private:
    Place m_place;
    VoStatusCode m_status = kSuccess;
    std::vector<std::vector<Point>> m_lines;
    std::vector<Number> m_numbers;
    double m_length = 0;
};

struct Task {
    const Place& place;
    const Drawn &a, &b;  ///< one drawing twice where only one is asked for
    Answer& answer;
    double tolerance;
};

enum class On { Curve, Surface, Curves, CurveAndSurface, Surfaces };

struct Operation {
    const char* name;
    On on;
    void (*run)(Task&);
    double accuracy = 0.005;  ///< in drawings of some 10 cm
    bool isSymmetric = false;
    double leastScale = 0;  ///< radii and heights are never below 0.001

    friend std::ostream& operator<<(std::ostream& out, const Operation& operation) {
        return out << operation.name;
    }
};
const std::vector<Operation>& operations();

}  // namespace turned
