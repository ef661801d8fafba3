// Curves for tests, made as programs make them.
#pragma once
#include "base/undo.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoStatusHandler.h"
#include "vorel/VoUniverse.h"
#include "wrappers.h"

// Gives each test a started library, an undo manager and ready-made curves. The result of
// initialize() is ignored, because only the first test in a process really starts it. Edits meant
// to be undone go into a Step, and the history is cleared when the test ends.
class Curves : public Wrappers {
 protected:
    Curves() {
        VoUniverse::initialize();
        VO_setUniverse(universe);
        VoStatusHandler::clear();
    }
    ~Curves() override { manager()->clear(); }

    static qxUndo::Manager* manager() { return qxUndo::getInstalledManager(); }

    /// What happens in it is undone as one.
    struct Step {
        Step() { manager()->openGroup("step"); }
        // Runs on every way out of the block, also when an ASSERT returns early.
        ~Step() { manager()->closeGroup(); }
    };

    /// An open cubic over 0, 1, 2 ... that isn't flat.
    static void makeCubic(VoCurve& curve, int spans, curveFormType form = kOpen) {
        std::vector<double> knots, points;
        for (int i = 0; i <= spans; ++i) knots.push_back(i);
        // 5 spans need 5 vertices if periodic and 8 if open.
        const int count = form == kPeriodic ? spans : spans + 3;
        for (int i = 0; i < count; ++i) {
            // Ends short of 2 * pi, so the last vertex stays clear of the first.
            const double angle = 6.0 * i / count;
            points.insert(points.end(), {5 * std::cos(angle), 5 * std::sin(angle), i % 3 * 0.5, 1});
        }
        ASSERT_EQ(curve.create(3, form, spans + 1, knots.data(), count,
                               reinterpret_cast<const double(*)[4]>(points.data())),
                  kSuccess);
    }
    static void show(VoCurve& curve, VoCurveNode& node) { ASSERT_EQ(node.create(&curve), kSuccess); }
};
