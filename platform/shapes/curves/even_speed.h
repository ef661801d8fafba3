// A curve passed at an even speed: its places by the way along it.
#pragma once
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/polygon.h"

/// For anything that has a speed.
class EvenPassage {
 public:
    /// At a parameter, coming from one side. `change` is how the speed changes with the parameter, where it isn't null.
    using Speed = std::function<double(double t, nurbs::Side side, double* change)>;
    /// It is smooth between two knots. Parameters are right to this share of a span.
    EvenPassage(const Speed& speed, std::span<const double> knots, double accuracy = kAccuracy);

    static constexpr double kAccuracy = 6e-4;

    double length() const { return m_ways.back(); }
    /// The parameter at a way. It changes smoothly where the speed does.
    double parameterAt(double way) const;
    double wayTo(double parameter) const;
    /// Where the inner knots lie.
    const std::vector<double>& joints() const { return m_joints; }

 protected:
    bool isEmpty() const { return m_stretches.empty(); }

 private:
    /// The parameter on a stretch as a polynomial of the way's share in it. Where the curve stops at an end, as where control points lie in
    /// one place, the way from there grows with a power of the parameter: then it is one of that root of the share.
    struct Stretch {
        double coefficients[6];
        int power = 1;
        bool stopsAtEnd = false;
        double parameterAt(double share) const;
    };
    static Stretch stretchOver(const Speed& speed, double from, double to, double length);
    void addStretch(const Speed& speed, double from, double to, double length, double accuracy,
                    int depth = 0);

    std::vector<Stretch> m_stretches;
    std::vector<double> m_ways{0}, m_joints;
};

class EvenSpeed : public EvenPassage {
 public:
    /// The curve has to be sound and to live as long.
    explicit EvenSpeed(const zq_spline& curve, double accuracy = kAccuracy);

    /// The curve's shape within the tolerance, over the way along it, with its end tangents. `degree` 1 is a polyline.
    /// Nothing where that takes more spans, or the curve has no length.
    std::optional<nurbs::Polygon> fit(int degree, double tolerance, int mostSpans) const;

 private:
    const zq_spline& m_curve;
};

/// The parameters of a curve that stands still at an end, as where its first two control points lie in one place, say nothing of how it goes
/// on beside others. This one has its shape, within the tolerance, and passes it evenly. Null where the given one never stands still there,
/// or can't be followed.
ZqOwned<zq_spline> MC_steady_curve(const zq_spline& given, double tolerance);
