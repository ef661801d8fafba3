#include "commands/surfaces/surface_lines.h"

#include <algorithm>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/results_of.h"
#include "display/entities/displayables.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/curves.h"
#include "nurbs/rings.h"
#include "scene/places/instance.h"
#include "scene/shapes/surface_curves.h"

namespace {

const CommandRow row(SurfaceLines::kNumber, kDrawsOnSurfaces, makeCommand<SurfaceLines>);

}  // namespace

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

ZqOwned<zq_curve> SurfaceLines::linesOn(const zq_surface& surface, bool isFlipped) const {
    const qxLinear::Vector shown = isFlipped ? -direction : direction;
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
            return MS_curvature_contour(&surface, curvature, curvatureValue, kTolerance, 1, depth);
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

/// A surface without such lines has none.
int SurfaceLines::run() {
    if (guide) {
        (*guide)->position(point.data());
        (*guide)->direction(direction);
    }
    if (!isFromEye && !(direction.length2() > 0)) return 1;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(surfaces[i]);
        if (!surface) continue;
        UvCurves lines;
        if (const auto found = linesOn(*surface, DagNodeInstance(surfaces[i]).isFlipped()))
            zq_for_ring(found->first, [&](const zq_spline* line) {
                lines.push_back({ZqOwned<zq_spline>(zq_bs_copy(line))});
            });
        command_fields::showFor(int32_t(i), curves, curvesOf, [&](auto& its) {
            if (!showOn(surfaces[i], its, std::move(lines))) keepFirst(0, its);
            return true;
        });
    }
    return 0;
}

bool SurfaceLines::drop(const Dag_node* surface) {
    const auto found = std::ranges::find(surfaces, surface, &Input<Dag_node*>::value);
    if (found == surfaces.end()) return false;
    command_fields::dropResultsOf(int32_t(found - surfaces.begin()), curves, curvesOf);
    surfaces.erase(found);
    return true;
}

bool SurfaceLines::onDagDeleted(Dag_node* node) {
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(),
                       [=](BaseCommand& object) { return static_cast<SurfaceLines&>(object).drop(node); }) &&
           validate() == 0;
}
bool SurfaceLines::onCosDeleted(MO_Curve_on_Surface* curve) {
    return onDagDeleted(curve->surfaceNode);
}
bool SurfaceLines::onDisplayableDeleted(VO_Displayable*) {
    return VO_undo_is_active() || MO_cmd_edit(command(), [](BaseCommand& object) {
               return static_cast<SurfaceLines&>(object).guide.reset(), true;
           });
}
