// A surface on other knots, which follows the first one and its trims.
#pragma once
#include <string>
#include <vector>

#include "application/tolerances.h"
#include "commands/command.h"
#include "shapes/rebuild/rebuilt_surface.h"

struct RebuildSurface final : CommandOf<RebuildSurface>, SurfaceRebuild {
    static constexpr int kNumber = 17;

    Input<Dag_node*> surface;
    // Curves or surfaces whose knots it takes, for `Match`
    std::optional<Input<Dag_node*>> patternU, patternV;
    Output<Dag_node*> result;
    bool reportsDeviation = true;

    RebuildSurface() { tolerance = get_crv_fit_tolerance(); }
    template <class Io>
    void fields(Io& io) {
        io("surface", surface);
        io("patternU", patternU);
        io("patternV", patternV);
        io("result", result);
        io("way", way, Range(SurfaceRebuildWay::Match, SurfaceRebuildWay::Plain));
        io("tolerance", tolerance, FitTolerance);
        io("angle", angle, AtLeast(0));
        io("degreeU", degreeU, Range(0, 15));
        io("degreeV", degreeV, Range(0, 15));
        io("spansU", spansU, Range(-1000, 10000));
        io("spansV", spansV, Range(-1000, 10000));
        io("inU", inU);
        io("inV", inV);
        io("reportsDeviation", reportsDeviation);
    }
    int run() override;

 private:
    bool placeNew(const zq_surface& rebuilt, const std::string& name);
    void dressNew(const zq_surface& before);
    std::string whatFor() const;
    void report(const zq_surface& before, const zq_surface& after) const;
};
extern template class CommandOf<RebuildSurface>;
