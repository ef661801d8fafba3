/*
 * Gathers the user's options for a model check into one McheckSettings and names the kinds of
 * check. The reading starts from the defaults of that struct: first a table of switches turns
 * kinds on, then come geometry, scope, limits and tolerances. Limits that pass through the two
 * small readers keep their defaults when nothing usable is read. Whether a kind is wanted depends
 * on its switch and, for some kinds, on whether curves or surfaces are checked, so the switches
 * have to be read before anything asks for a kind.
 */
#include "checks/settings.h"

#include <algorithm>
#include <cmath>

#include "base/linear/points.h"
#include "options/global.h"

// The value of the kind is the index, so the names must stand in the order of McheckKind: Copies
// is 0, Degenerate is 23. A kind put in between needs its name at the same place, and with a name
// too few the last entry would be null.
const char* mcheckName(McheckKind kind) {
    constexpr const char* kNames[kMcheckKinds] = {"Copies",
                                                  "Rational",
                                                  "Periodic",
                                                  "Multiple Trims",
                                                  "Multiple Knots",
                                                  "Int Tan Discont",
                                                  "Non-Planar Curve",
                                                  "Tolerance Duplicates",
                                                  "Embedded In",
                                                  "Short Edges",
                                                  "Tiny Spans",
                                                  "Indistinct Knots",
                                                  "Min Radius of Curv",
                                                  "Self Intersecting",
                                                  "Trim Bndy Intersect",
                                                  "Degree",
                                                  "Spans",
                                                  "Waviness",
                                                  "Visual Normal",
                                                  "Geometric Normal",
                                                  "G0",
                                                  "G1",
                                                  "G2",
                                                  "Degenerate Surfs"};
    return kNames[static_cast<size_t>(kind)];
}

// A switch that is on isn't enough for kinds that concern one sort of geometry. With surfaces off,
// GeometricNormals isn't wanted even if its bit is set.
bool McheckSettings::wants(McheckKind kind) const {
    if (!kinds[static_cast<size_t>(kind)]) return false;
    switch (kind) {
        case McheckKind::NonPlanar:
            return curves;
        case McheckKind::SeveralRegions:
        case McheckKind::LoopIntersection:
        case McheckKind::VisualNormals:
        case McheckKind::GeometricNormals:
            return surfaces;
        default:
            return true;
    }
}

double McheckSettings::stepAlong() const {
    // Type 2 gives 0, which stands for checkpoints in each span. With other types the arc length
    // step is used.
    constexpr int kInSpans = 2;
    return tolerances.checkpointStepType == kInSpans ? 0 : tolerances.arcStepSize;
}

namespace {

struct Switch {
    McheckKind kind;
    const char* option;
    int value = 0;  ///< that switches it on; 0 for any but 0
};
// One option may serve several rows: mcheck_iIdentical at 1 asks for Copies, at 2 for both
// Duplicates and Embedded. Rows only switch on, so their order has no effect.
constexpr Switch kSwitches[] = {
    {McheckKind::Copies, "mcheck_iIdentical", 1},
    {McheckKind::Rational, "mcheck_iRational"},
    {McheckKind::Periodic, "mcheck_iPeriodicity"},
    {McheckKind::SeveralRegions, "mcheck_iMultiTrim"},
    {McheckKind::MultipleKnots, "mcheck_iMultiknot"},
    {McheckKind::InnerKinks, "mcheck_iTangentDiscont"},
    {McheckKind::NonPlanar, "mcheck_iNonPlanarCurve"},
    {McheckKind::Duplicates, "mcheck_iIdentical", 2},
    {McheckKind::Embedded, "mcheck_iIdentical", 2},
    {McheckKind::ShortEdges, "mcheck_iShortEdge"},
    {McheckKind::TinySpans, "mcheck_iMinSegmentLength"},
    {McheckKind::IndistinctKnots, "mcheck_iMinKnotSeparation"},
    {McheckKind::SmallRadius, "mcheck_iMinCurvatureR"},
    {McheckKind::SelfIntersection, "mcheck_iSelfIntersection"},
    {McheckKind::LoopIntersection, "mcheck_iIntersectingLoops"},
    {McheckKind::Degree, "mcheck_iDegree"},
    {McheckKind::Spans, "mcheck_iMultiSpans"},
    {McheckKind::Waviness, "mcheck_iWaviness"},
    {McheckKind::VisualNormals, "mcheck_iVisualNormalConsistency"},
    {McheckKind::GeometricNormals, "mcheck_iGeometricNormalConsistency"},
    {McheckKind::G0, "mcheck_iCG0"},
    {McheckKind::G1, "mcheck_iCG1"},
    {McheckKind::G2, "mcheck_iCG2"},
    {McheckKind::Degenerate, "mcheck_iDegenerateSurf"},
};

/// What lies on a limit passes, however its digits were rounded.
constexpr double kRounding = 1e-6;

void readLimit(const char* option, double& value, double unit = 1) {
    double read = 0;
    if (tuiGetDouble(nullptr, option, &read) && std::isfinite(read)) value = (read + kRounding) * unit;
}
// Zero is a valid count, a negative one leaves the value alone.
void readCount(const char* option, int& value) {
    int read = 0;
    if (tuiGetInteger(nullptr, option, &read) && read >= 0) value = read;
}

}  // namespace

McheckSettings mcheckReadOptions() {
    McheckSettings settings;
    for (const auto& [kind, option, value] : kSwitches) {
        const int read = tuiGetIntegerValue(option);
        if (value ? read == value : read != 0) settings.want(kind, true);
    }
    // The user's form offers the one or the other.
    if (settings.wants(McheckKind::ShortEdges))
        settings.want(McheckKind::VisualNormals, false), settings.want(McheckKind::GeometricNormals, false);
    const int type = tuiGetIntegerValue("mcheck_iCheckGeomType");
    // 0 takes both, 1 curves alone, 2 surfaces alone.
    settings.curves = type == 0 || type == 1;
    settings.surfaces = type == 0 || type == 2;
    const int scope = tuiGetIntegerValue("mcheck_iActiveGeom");
    // Numbers without a scope of their own fall back to All, so the cast can't make an unnamed
    // value.
    settings.scope = static_cast<McheckSettings::Scope>(scope == 1 || scope == 2 ? scope : 0);
    settings.errorsOnly = tuiGetIntegerValue("mcheck_iReportAll") != 0;

    readLimit("mcheck_fShortEdgeTol", settings.shortEdge);
    readLimit("mcheck_fIdenticalTol", settings.duplicate);
    readLimit("mcheck_fMinCurvatureR", settings.leastRadius);
    tuiGetDouble(nullptr, "mcheck_fMinSegmentLengthTol", &settings.shortSpan);
    tuiGetDouble(nullptr, "mcheck_fIntersectionTol", &settings.intersection);
    constexpr int kFinest = -10;
    // The option holds a power of ten: -6 gives 1e-6, while -12 is held at 1e-10.
    settings.knotSeparation =
        std::pow(10, std::max(tuiGetIntegerValue("mcheck_iMinKnotSeparationExponent"), kFinest));
    settings.mostDegree = tuiGetIntegerValue("mcheck_iDegreeAbove");
    settings.mostSpans = tuiGetIntegerValue("mcheck_iMultiSpansAllowed");
    settings.inflections = tuiGetIntegerValue("mcheck_iWavyAllowedPerBs");
    // Left empty, it means that spans aren't asked about, which differs from 0, where no
    // inflection is allowed in a span.
    if (tuiGetIntegerValue("mcheck_iWavinessDoPerSpan") != 0)
        settings.inflectionsInSpan = tuiGetIntegerValue("mcheck_iWavyAllowedPerSpan");

    const bool isCustom = tuiGetIntegerValue("mcheck_iUseCustomTolerances") != 0;
    MO_tolerance_record& tolerances = settings.tolerances;
    const double degree = qxLinear::toRadians(1);
    // Custom tolerances come from the check's own options, the others from the construction
    // options. In both cases the construction tolerances already in the record remain if the
    // option gives nothing.
    readLimit(isCustom ? "mcheck_fCGOTol" : "mo_tol_continuity_gap", tolerances.maxContinuityGap);
    readLimit(isCustom ? "mcheck_fCG1Tol" : "mo_tol_continuity_angle", tolerances.continuityAngle, degree);
    readLimit(isCustom ? "mcheck_fCG2Tol" : "mo_tol_curvature", tolerances.curvature);
    // The construction value is taken only if custom tolerances are off and the second option is
    // on.
    if (isCustom || tuiGetIntegerValue("mcheck_iUseConstructionOptionTolerances") == 0)
        readLimit("mcheck_fTopCGOTol", tolerances.topologicalG0);
    else
        readLimit("mo_tol_topological_G0", tolerances.topologicalG0);
    readLimit("mcheck_fTopCG1Tol", tolerances.topologicalG1, degree);
    // It has to be set before the read, so that without a usable option there is no limit at all.
    tolerances.topologicalG2 =
        HUGE_VAL;  // a plane that runs on into a fillet has the largest leap that there is
    readLimit("mcheck_fTopCG2Tol", tolerances.topologicalG2);
    readCount("mo_tol_checkpoints", tolerances.checkpoints);
    readCount("checker.steptype", tolerances.checkpointStepType);
    tuiGetDouble(nullptr, "checker.arc_stepsize", &tolerances.arcStepSize);

    settings.presetName = tuiStringOption("mo_vendor_default");
    settings.runsAs = tuiStringOption("mcheck_sToleranceSetName");
    // This needs the switches from above, and stays false when G2 isn't asked for.
    settings.usesVdaCurvature = settings.wants(McheckKind::G2) && tuiGetIntegerValue("mcheck_iUseVDAG2") != 0;
    return settings;
}
