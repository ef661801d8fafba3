/*
 * Runs the model check on two plates with a step between them and reads back its verdict and its
 * written report. The fixture puts the plates in the scene. A test sets its wishes first and then
 * calls runEvaluation(); examineResults() and the report speak of that run.
 */
#include "vorel/VoEvaluate.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "../wrappers.h"
#include "nurbs/surfaces/primitives.h"
#include "options/global.h"
#include "scene/edits.h"
#include "scene/shapes/geometry.h"

namespace {

class Evaluate : public Wrappers {
 protected:
    /// Two plates that meet but for this height.
    Evaluate() {
        // The second plate starts at x = 5, where the first ends, but 5 * 0.01 = 0.05 cm higher.
        for (const double x : {0.0, 5.0}) {
            const double z = x * 0.01, P[] = {x, 0, z}, Q[] = {x + 5, 0, z}, R[] = {x, 5, z};
            DAG_insert_beside(VO_getWorld(), DAG_new_surface_node(zq_srf_pln(P, Q, R), "plate"));
        }
    }
    static std::string report(VoEvaluate& check) {
        const std::string path = testing::TempDir() + "evaluate.txt";
        EXPECT_EQ(check.writeResultsToFile(path.c_str()), 0);
        std::stringstream text;
        text << std::ifstream(path).rdbuf();
        std::filesystem::remove(path);
        return text.str();
    }
};

}  // namespace

TEST_F(Evaluate, FindsWhatItIsAskedFor) {
    VoEvaluate check;
    EXPECT_EQ(check.type(), kEvaluateType);
    EXPECT_EQ(check.runEvaluation(), 0);
    EXPECT_EQ(check.examineResults(), 0);

    // The gap is half a millimetre.
    for (const auto& [tolerance, result] : {std::pair(0.4, 1), {0.6, 0}, {0.0, 0}}) {
        // A tolerance of 0 reports nothing, although the gap is there.
        EXPECT_EQ(check.wantG0Check(true, tolerance), 0);
        EXPECT_EQ(check.runEvaluation(), 0);
        EXPECT_EQ(check.examineResults(), result) << tolerance;
    }
    check.wantG0Check(true, 0.4);
    check.wantSurfaces(false);
    check.runEvaluation();
    EXPECT_EQ(check.examineResults(), 0);
    EXPECT_THAT(report(check), testing::HasSubstr("Nothing Checked."));
}

TEST_F(Evaluate, ReadsTheOptionsWithEachWish) {
    VoEvaluate check;
    tuiSetInteger(nullptr, "mcheck_iDegree", 1);  // and no degree passes
    // Setting the option changes nothing for this check yet: it is read when a wish is set, as
    // wantErrorsOnly() does below.
    check.runEvaluation();
    EXPECT_EQ(check.examineResults(), 0);
    check.wantErrorsOnly(true);
    check.runEvaluation();
    EXPECT_EQ(check.examineResults(), 1);
    // Options outlive the test, so the next one needs it put back.
    tuiSetInteger(nullptr, "mcheck_iDegree", 0);
}

TEST_F(Evaluate, CopiesLiveOnTheirOwn) {
    auto first = std::make_unique<VoEvaluate>();
    first->wantVisibleGeomOnly(true);
    first->wantActiveGeomOnly(true);
    const std::unique_ptr<VoObject> copy(first->copyWrapper());
    // Destroyed before the copy is used, so a copy that leaned on it would fail.
    first.reset();
    auto& second = dynamic_cast<VoEvaluate&>(*copy);
    second.runEvaluation();
    EXPECT_THAT(report(second), testing::HasSubstr("Objects                         |  Active\n"));
    EXPECT_EQ(second.writeResultsToFile(nullptr), 0);
    EXPECT_EQ(second.deleteObject(), kSuccess);
}
