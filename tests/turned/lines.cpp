// What is drawn of surfaces as people draw them: lines that lie on them, end at their trims, and leave nothing out.
#include "tessellation/lines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "drawings.h"
#include "geometry/meshes/shown.h"
#include "geometry/meshes/tessellation.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/records.h"
#include "scene/places/world_matrices.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoUniverse.h"

using qxLinear::Point;
using qxTess::LineKind;

namespace {

constexpr double kTolerance = 0.01;

// Measures in world space, after the matrix was applied to the line's points. A line of fewer than
// two points gives infinity and so fails the check.
double distanceTo(std::span<const Point> line, const qxLinear::AffineMatrix& toWorld, const Point& p) {
    double least = HUGE_VAL;
    for (size_t i = 1; i < line.size(); ++i) {
        const Point from = line[i - 1] * toWorld;
        const qxLinear::Vector chord = line[i] * toWorld - from;
        const double length2 = chord.length2();
        const double share = length2 > 0 ? std::clamp(dot(p - from, chord) / length2, 0.0, 1.0) : 0;
        least = std::min(least, distance(p, from + chord * share));
    }
    return least;
}

/// One surface's lines of constant u and v, against what its trims leave of it.
void check(Spline_surface* record, const std::string& name) {
    const auto lines = MO_shown_lines(record, kTolerance);
    ASSERT_TRUE(lines) << name;
    const qxLinear::AffineMatrix toWorld = MO_true_global_affine(record->node, true);
    const zq_ob* shown = MO_shown_geometry(record);
    // An untrimmed surface comes as itself and not as a face; region then has no face, and
    // isShown() doesn't ask it.
    const auto* face = shown->kind == ZqKind::Face ? static_cast<const zq_face*>(shown) : nullptr;
    const zq_surface* surface = face ? face->surface : static_cast<const zq_surface*>(shown);
    const nurbs::Region region(face);
    // Some run along a trim.
    const auto isShown = [&](bool constantV, double constant, double t, double tolerance) {
        // Along a line of constant v, t is the u parameter, so the two change places.
        return !face || (constantV ? region.contains(t, constant, tolerance)
                                   : region.contains(constant, t, tolerance));
    };
    for (size_t i = 0; i < lines->size(); ++i) {
        const bool constantV = lines->kind(i) == LineKind::KnotV;
        if (!constantV && lines->kind(i) != LineKind::KnotU) continue;
        const auto [constant, from, to] = lines->stretches[i];
        const zq_surface::Direction& along = constantV ? surface->u : surface->v;
        // A ten-thousandth of the range, so 0.0002 for one from 0 to 2. Points nearer than this to
        // an end aren't tested against the trims, as they may already lie on one.
        const double step = 1e-4 * (along.end() - along.start());
        for (int k = 0; k <= 50; ++k) {
            const double t = std::lerp(from, to, k / 50.0);
            Point p;
            zq_eval_srf_0(constantV ? t : constant, constantV ? constant : t, surface, p.data());
            // The surface is evaluated along the stretch, and the drawn points must follow it
            // within the tolerance in world space, with one percent to spare.
            ASSERT_LE(distanceTo((*lines)[i], toWorld, p * toWorld), 1.01 * kTolerance) << name;
            if (t > from + step && t < to - step) {
                ASSERT_TRUE(isShown(constantV, constant, t, step)) << name;
            }
        }
        // Just past an end the surface must be trimmed off, unless its own border is there. The
        // tolerance is 0, since a wider one could count a point beside the trim as shown. On an
        // untrimmed surface, lines must therefore reach from border to border, to within a step.
        for (const double beyond : {from - step, to + step})
            if (beyond > along.start() && beyond < along.end()) {
                EXPECT_FALSE(isShown(constantV, constant, beyond, 0)) << name << ": it ends too early";
            }
    }
}

}  // namespace

TEST(ShownLines, LieOnWhatPeopleDrawAndEndAtItsTrims) {
    VoUniverse::initialize();
    for (const turned::Place& place : turned::places())
        for (const turned::Drawing& drawing : turned::surfaces()) {
            turned::Drawn drawn(drawing, place);
            const std::string name = std::string(drawing.name) + ", " + place.name;
            auto* record = recordOf<Spline_surface>(drawn.surface.get());
            check(record, name);
            // Stretched aslant, no axis of the surface tells how much it grows.
            VoGroupNode group;
            group.create();
            group.addChildNode(&drawn.surfaceNode);
            drawn.surfaceNode.setRotation(20, 30, 40);
            // Mirrors and stretches unevenly, above the rotation. Deviations along one axis grow
            // eightfold, so lines that were fine enough before may break the tolerance now, though
            // the record is the same.
            group.setScale(-3, 1, 8);
            check(record, name + ", in a group");
            group.deleteObject();
        }
}
