// The switches that say what follows a change: each stands for one option, and they start as users expect.
#include "vorel/VoPerformance.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

using P = VoPerformance;

// Lists each getter with its setter and starting value, checks the starting values, then turns
// over one switch at a time and compares the readings of all. A setter that reaches another
// switch, or more than one, shows up as a difference between the lists. The switches are static,
// so each is put back before the next turn, and the starting values can only be checked before
// anything has set them.
TEST(Performance, EachSwitchStandsAlone) {
    const struct {
        bool (*get)();
        void (*set)(bool);
        bool fromTheStart;
    } switches[] = {
        {P::expressionsAfterModification, P::setExpressionsAfterModification, true},
        {P::expressionsDuringXform, P::setExpressionsDuringXform, false},
        {P::expressionsDuringPlayback, P::setExpressionsDuringPlayback, true},
        {P::constraintsAfterModification, P::setConstraintsAfterModification, true},
        {P::constraintsDuringXform, P::setConstraintsDuringXform, true},
        {P::constraintsDuringPlayback, P::setConstraintsDuringPlayback, true},
        {P::ikAfterModification, P::setIkAfterModification, true},
        {P::ikDuringXform, P::setIkDuringXform, true},
        {P::ikDuringPlayback, P::setIkDuringPlayback, true},
        {P::constructionHistoryAfterModification, P::setConstructionHistoryAfterModification, true},
        {P::constructionHistoryDuringXform, P::setConstructionHistoryDuringXform, false},
        {P::constructionHistoryDuringPlayback, P::setConstructionHistoryDuringPlayback, true},
        {P::constructionHistoryRound, P::setConstructionHistoryRound, false},
        {P::displayablesAfterModification, P::setDisplayablesAfterModification, true},
        {P::displayablesDuringXform, P::setDisplayablesDuringXform, true},
        {P::displayablesDuringPlayback, P::setDisplayablesDuringPlayback, true},
        {P::actionWindowAfterModification, P::setActionWindowAfterModification, false},
        {P::actionWindowDuringXform, P::setActionWindowDuringXform, false},
        {P::blendDuringPlayback, P::setBlendDuringPlayback, true},
        {P::drawTrimBoundaries, P::setDrawTrimBoundaries, true},
        {P::trimBoundariesDuringPlayback, P::setTrimBoundariesDuringPlayback, false},
    };
    // Reads the switches anew in the order of the table, so an index into the result is also an
    // index into the table.
    const auto all = [&] {
        std::vector<bool> values;
        for (const auto& each : switches) values.push_back(each.get());
        return values;
    };
    for (const auto& each : switches) EXPECT_EQ(each.get(), each.fromTheStart) << &each - switches;
    for (const auto& each : switches) {
        std::vector<bool> expected = all();
        // Only this one value may change. For expressionsDuringXform, index 1 goes from false to
        // true and the other 20 readings stay as they were.
        expected[&each - switches].flip();
        each.set(!each.get());
        EXPECT_EQ(all(), expected) << &each - switches;
        each.set(each.fromTheStart);
    }
    // A count below one isn't kept: -5 reads back as 1.
    P::setEvaluationsPerUpdate(-5);
    EXPECT_EQ(P::evaluationsPerUpdate(), 1);
}

}  // namespace
