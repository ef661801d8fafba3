#include "files/iges/reading/boundaries.h"

#include <algorithm>
#include <iterator>

#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"

namespace iges {

namespace {

constexpr int kSpacePreferred = 2;

Trims trimsOf(const File& file, const TrimmedSurface& entity) {
    Trims trims{.surface = entity.surface, .hasOutline = entity.namesOutline()};
    for (size_t i = trims.hasOutline ? 0 : 1; i < entity.loops.size(); ++i) {
        const auto curve = file.as<CurveOnSurface>(entity.loops[i]);
        if (!curve) {
            trims.reason = Reason::NoBoundary;
            return trims;
        }
        trims.loops.push_back(
            {{{curve->inSpace, false, {curve->inParameters}}}, curve->preference == kSpacePreferred});
    }
    return trims;
}

Trims trimsOf(const File& file, const BoundedSurface& entity) {
    Trims trims{.surface = entity.surface};
    for (const Ref ref : entity.loops) {
        const auto boundary = file.as<Boundary>(ref);
        if (!boundary) {
            trims.reason = Reason::NoBoundary;
            return trims;
        }
        Loop& loop = trims.loops.emplace_back();
        loop.prefersSpace = boundary->preference == 1;
        for (const BoundaryEdge& edge : boundary->edges)
            loop.edges.push_back({edge.inSpace, edge.sense == 2, edge.inParameters});
    }
    return trims;
}

}  // namespace

Trims trimsOf(const File& file, const Entity& entity) {
    if (const auto trimmed = File::as<TrimmedSurface>(&entity)) return trimsOf(file, *trimmed);
    if (const auto bounded = File::as<BoundedSurface>(&entity)) return trimsOf(file, *bounded);
    return {.reason = Reason::Damaged};
}

void append(Splines& loop, Splines added) {
    std::ranges::move(added, std::back_inserter(loop));
}

void turnRound(Splines& loop) {
    std::ranges::reverse(loop);
    for (const Spline& piece : loop) zq_bs_dir_rev(piece.get());
}

Splines inSpace(const Shapes& shapes, const Loop& loop) {
    Splines all;
    for (const Loop::Edge& edge : loop.edges) {
        Splines curve = shapes.curve(edge.inSpace);
        if (curve.empty()) return {};
        if (edge.isReversed) turnRound(curve);
        append(all, std::move(curve));
    }
    return all;
}

Splines inParameters(const Shapes& shapes, const Loop& loop) {
    Splines all;
    for (const Loop::Edge& edge : loop.edges)
        for (const Ref ref : edge.inParameters) {
            Splines curve = shapes.curveInParameters(ref);
            if (curve.empty()) return {};
            for (const Spline& piece : curve) zq_bs_dim_down(piece.get());
            append(all, std::move(curve));
        }
    return all;
}

}  // namespace iges
