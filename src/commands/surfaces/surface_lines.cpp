#include "commands/surfaces/surface_lines.h"

#include <algorithm>

#include "commands/drawn_curves.h"
#include "commands/registry.h"
#include "display/measures/readings.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/curves.h"
#include "nurbs/rings.h"
#include "scene/look/render_info.h"
#include "scene/places/instance.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/fingerprint.h"

namespace {

const CommandRow row(SurfaceLines::kNumber, kDrawsOnSurfaces | kFollowsOpposite, makeCommand<SurfaceLines>);

}  // namespace

template class CommandOf<SurfaceLines>;

int SurfaceLines::validate() const {
    if (surfaces.empty()) return -2;
    if (guide && guide->value && !canFollow(***guide)) return -4;
    return CommandOf::validate();
}

bool SurfaceLines::canFollow(const VO_Displayable& displayable) const {
    qxLinear::Vector along;
    qxLinear::AffineMatrix place;
    const bool hasDirection = displayable.direction(along), isPlane = displayable.plane(place);
    switch (kind) {
        case SurfaceLineKind::Curvature:
            return false;
        case SurfaceLineKind::Horizon:
            return isFromEye ? !hasDirection : hasDirection && !isPlane;
        case SurfaceLineKind::Parting:
        case SurfaceLineKind::Inclined:
            return hasDirection;
        case SurfaceLineKind::Highlights:
        case SurfaceLineKind::Contour:
            return true;
    }
    return false;
}

/// A vector tells a direction alone, a draft locator also the angle. Lamps lie in a plane, others go by its normal.
void SurfaceLines::follow(const VO_Displayable& displayable) {
    const bool hasDirection = displayable.direction(direction);
    qxLinear::AffineMatrix place;
    const bool isPlane = displayable.plane(place);
    if (isPlane || !hasDirection) displayable.position(point.data());
    if (isPlane && kind == SurfaceLineKind::Highlights) direction = place.axis(1);
    if (const auto* draft = dynamic_cast<const DISP_Draft*>(&displayable)) angles = {draft->draftAngle()};
}

ZqOwned<zq_curve> SurfaceLines::linesOn(const zq_surface& surface, Sides sides) const {
    const qxLinear::Vector shown = sides.isFlipped ? -direction : direction;
    switch (kind) {
        case SurfaceLineKind::Highlights: {
            if (lamps == 1)
                return MS_highlight_band_curves(&surface, point.data(), direction.data(), width, depth);
            LightLines row;
            std::copy_n(point.data(), 3, row.point);
            std::copy_n(direction.data(), 3, row.direction);
            std::copy_n(across.data(), 3, row.across);
            row.spacing = spacing, row.count = lamps;
            return MS_highlight_curves(&surface, row, depth);
        }
        case SurfaceLineKind::Curvature: {
            constexpr double kTolerance = 0.1;
            // A mirror image bends as the original does, but its normals lie on the other side.
            const double sign = sides.isMirrored && curvature != CurvatureKind::Gaussian ? -1 : 1;
            return MS_curvature_contour(&surface, curvature, sign * curvatureValue, kTolerance, 1, depth);
        }
        case SurfaceLineKind::Contour:
            return MS_contour_curves(&surface, direction.data(),
                                     dot(direction, point - qxLinear::Point::origin));
        case SurfaceLineKind::Horizon:
            return isFromEye ? MS_silhouette_curves(&surface, point.data(), depth)
                             : MS_horizon_curves(&surface, direction.data(), 0);
        case SurfaceLineKind::Parting: {
            ZqOwned<zq_curve> all;
            for (const double angle : angles) {
                ZqOwned<zq_curve> lines = MS_isocline_angle_curves(&surface, shown.data(), angle, depth);
                if (all)
                    zq_crv_combine(all.get(), lines.get());
                else
                    all = std::move(lines);
            }
            return all;
        }
        case SurfaceLineKind::Inclined:
            return MS_isocline_curves(&surface, shown.data(), bands.cosines(), depth);
    }
    return nullptr;
}

uint64_t SurfaceLines::wanted() const {
    Fingerprint all;
    for (const int i : {0, 1, 2}) all.add(point[i]), all.add(direction[i]), all.add(across[i]);
    all.add(std::span(angles));
    return Fingerprint::of(all.value(), kind, isFromEye, lamps, spacing, width, curvature, curvatureValue,
                           bands.areMany, bands.count, bands.halves, bands.angle, depth);
}

/// A surface without such lines has none.
int SurfaceLines::run() {
    if (guide) follow(***guide);
    if (!isFromEye && !(direction.length2() > 0)) return 1;
    const uint64_t lines = wanted();
    for (SurfaceWithLines& its : surfaces) {
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(its.surface);
        if (!surface) continue;
        const bool isFlipped = its.surface.place().isFlipped();
        const Sides sides{isFlipped, isFlipped != DAG_get_surface_orientation(its.surface)};
        const auto found = foundBefore.get(Fingerprint::of(lines, surface.get(), isFlipped, sides.isMirrored),
                                           [&] { return linesOn(*surface, sides); });
        UvCurves drawn;
        if (*found)
            zq_for_ring((*found)->first, [&](const zq_spline* line) {
                drawn.push_back({ZqOwned<zq_spline>(zq_bs_copy(line))});
            });
        if (!showOn(its.surface, its.curves, std::move(drawn)))
            keepFirst(MO_let_all_wait(its.curves), its.curves);
    }
    foundBefore.endRun();
    return 0;
}
