/*
 * Fits a Hermite spline to the line max(0, t - bend), whose corner is kept from the fitter, and
 * measures at 101 places that the result stays within the tolerance asked for.
 */
#include "nurbs/fitting/hermite.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"

/// Such a bend is no break: nobody knew of it.
TEST(HermiteFit, KeepsToTheToleranceRoundABend) {
    for (const double bend : {0.12, 0.35, 0.5, 0.7}) {
        const auto wanted = [=](double t) { return std::max(0., t - bend); };
        nurbs::HermiteTask task;
        task.dim = 2;
        task.breaks = {0, 1};
        task.tolerance = 0.06;
        task.at = [&](double t, const double*, nurbs::HermiteNode& node) {
            node.t = node.place[0] = t;
            node.place[1] = wanted(t);
            node.before[0] = node.after[0] = 1;
            // Both sides get the same slope, 0 up to the bend and 1 after it, so no node gives the
            // corner away. With bend 0.35, a node at 0.35 itself still has slope 0.
            node.before[1] = node.after[1] = t > bend;
            return true;
        };
        task.off = [&](double t, const double* place) { return std::abs(place[1] - wanted(t)); };
        const ZqOwned<zq_spline> made(nurbs::hermiteFit(task));
        ASSERT_TRUE(made);
        for (int i = 0; i <= 100; ++i) {
            double place[4];
            zq_eval_bs_0(i / 100., made.get(), place);
            EXPECT_LE(std::abs(place[1] - wanted(i / 100.)), task.tolerance) << bend << " at " << i;
        }
    }
}
