// A curve on other knots, which follows the first one.
#pragma once
#include <string>
#include <vector>

#include "application/tolerances.h"
#include "commands/command.h"
#include "shapes/rebuild/rebuilt_curve.h"

struct RebuildCurve final : CommandOf<RebuildCurve>, CurveRebuild {
    static constexpr int kNumber = 15;

    Input<MoContact> curve;
    std::optional<Input<MoContact>> pattern;  ///< whose knots it takes, for `Match`
    bool isInSpace = false;                   ///< also where the curve lies on a surface
    Output<Dag_node*> result;
    std::vector<Output<MO_Curve_on_Surface*>> onSurface;

    RebuildCurve() { tolerance = get_trim_crv_fit_tolerance(); }
    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("pattern", pattern);
        io("isInSpace", isInSpace);
        io("result", result);
        io("onSurface", onSurface);
        io("way", way, Range(CurveRebuildWay::Curvature, CurveRebuildWay::Reduce));
        io("tolerance", tolerance, FitTolerance);
        io("degree", degree, Range(0, 15));
        io("spans", spans, Range(-1000, 10000));
    }

    int validate() const override;
    int run() override;

 private:
    bool rebuildInSpace();
    bool rebuildOnSurface();
    std::string whatFor() const;
    void report(int spansBefore, int spansNow, const zq_spline* before, const zq_spline* now) const;
    int fail() const;
};
extern template class CommandOf<RebuildCurve>;
