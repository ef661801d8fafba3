// Checks the model: whether its curves and surfaces run on into each other, and whatever else the user's options ask for.
//
//     VoEvaluate check;
//     check.wantG0Check(true, 0.1);
//     check.wantG1Check(true, 0.5);
//     if (check.runEvaluation() == 0 && check.examineResults() == 1) check.writeResultsToFile("faults.txt");
//
// The user's options add the checks that have no function here, when they are set before a want function: "mcheck_iIdentical" at 1 finds
// copies that run the same way (VoSetInteger), at 2 also reversed ones and shapes that only lie close together; "mcheck_iSelfIntersection"
// curves that cross themselves, and surfaces whose edges do, but not those that fold over in their middle; "mcheck_iShortEdge" short edges.
//
// What symmetric layers show isn't looked at. To check the joint to it, such as the centre line of half a car, make it real first: pick the
// layers, and call VoLayerExt::createLayerSymmetryGeometry in a VoUndoStep, which an undo takes back afterwards.
//
// Of instances the first alone is looked at, so that faults between others and their neighbours aren't found. With wantActiveGeomOnly,
// each instance that is picked is. VoDagNodeExt::expandInstances makes all of them shapes of their own.
//
// The results are those of the last run, whichever object started it. They stay while the model changes.
#pragma once
#include <memory>

#include "vorel/VoObject.h"

struct McheckSettings;

class VOREL_API VoEvaluate : public VoObject {
 public:
    /// Curves and surfaces, errors only, and none of the continuity checks. All else is read from the user's options here, and again
    /// with each of the want functions.
    VoEvaluate();
    ~VoEvaluate() override;

    VoObjectType type() const override;
    /// Nothing to delete: kSuccess.
    VoStatusCode deleteObject() override;
    VoObject* copyWrapper() const override;

    // ---- What to look for. All answer 0. Tolerances that aren't above 0 leave the one before.

    /// In millimetres. Edges that lie further apart than the user's topological tolerance, 0.2 mm at first, are borders of their own. With
    /// a gap of more than half of that, edges up to twice the gap apart belong together: more can be found then. Likewise ends of curves.
    int wantG0Check(bool on, double gap);
    /// Kinks of more than 30 degrees count as edges that are meant, and pass. The option "mcheck_fTopCG1Tol" sets another limit, in
    /// degrees, when it is set before. Joints that gape by more than 0.1 mm pass, too, here and below: the G0 check alone tells them.
    /// Creases inside a surface aren't joints: VoDagNodeExt::checkContinuityBreaksAndDetach finds them.
    int wantG1Check(bool on, double degrees);
    /// How much curvatures may differ, as VoContinuity_G2DeviationSetMethod says: at first over the mean of both, so that 0.1 is a tenth,
    /// and a flat sheet beside a bent one is always 2 apart. Joints with a kink are faults here unless the G1 check tells them.
    int wantG2Check(bool on, double curvature);
    int wantSurfaces(bool on);
    int wantCurves(bool on);
    int wantActiveGeomOnly(bool on);   ///< in place of only the visible ones
    int wantVisibleGeomOnly(bool on);  ///< in place of only the active ones
    int wantErrorsOnly(bool on);
    /// Off: what is found is marked by locators, which stay in the scene. VoContinuityChecker.h tells programs how far off each joint is.
    int wantLocatorCleanUp(bool on);

    // ---- The check

    /// 0 when it has run.
    int runEvaluation();
    /// 1 when there are faults, 0 when there are none, and 9 when nothing has run yet. The report tells which shapes have which faults,
    /// and locators show where.
    int examineResults();
    /// Reports tell when this was called last.
    void displayResults();
    /// Always 0. The user is told when the file can't be written.
    int writeResultsToFile(const char* path);

 private:
    struct Wishes;
    explicit VoEvaluate(const Wishes& wishes);
    int renew();

    std::unique_ptr<Wishes> m_wishes;
    std::unique_ptr<McheckSettings> m_settings;
};
