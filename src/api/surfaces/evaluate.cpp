#include "vorel/VoEvaluate.h"

#include <cmath>

#include "api/core/friend.h"
#include "base/linear/points.h"
#include "checks/run.h"
#include "options/global.h"

struct VoEvaluate::Wishes {
    bool levels[3] = {};           ///< G0, G1, G2
    double limits[3] = {0, 0, 0};  ///< those of the options for 0
    bool surfaces = true, curves = true;
    McheckSettings::Scope scope = McheckSettings::Scope::All;
    bool errorsOnly = true, cleansUp = true;
};

VoEvaluate::VoEvaluate() : VoEvaluate(Wishes()) {}
VoEvaluate::VoEvaluate(const Wishes& wishes) : m_wishes(std::make_unique<Wishes>(wishes)) {
    renew();
}
VoEvaluate::~VoEvaluate() = default;

VoObjectType VoEvaluate::type() const {
    return kEvaluateType;
}
VoStatusCode VoEvaluate::deleteObject() {
    return kSuccess;
}
VoObject* VoEvaluate::copyWrapper() const {
    return new VoEvaluate(*m_wishes);
}

/// The options may have changed since.
int VoEvaluate::renew() {
    const Wishes& wishes = *m_wishes;
    McheckSettings settings = mcheckReadOptions();
    settings.curves = wishes.curves, settings.surfaces = wishes.surfaces;
    settings.scope = wishes.scope;
    settings.errorsOnly = wishes.errorsOnly, settings.keepsLocators = !wishes.cleansUp;

    constexpr McheckKind kLevels[] = {McheckKind::G0, McheckKind::G1, McheckKind::G2};
    MO_tolerance_record& tolerances = settings.tolerances;
    double* const limits[] = {&tolerances.maxContinuityGap, &tolerances.continuityAngle,
                              &tolerances.curvature};
    for (int level = 0; level < 3; ++level) {
        settings.want(kLevels[level], wishes.levels[level]);
        if (wishes.limits[level] > 0) *limits[level] = wishes.limits[level];
    }
    if (tuiGetIntegerValue("mcheck_iNormalConsistency") != 0) settings.want(McheckKind::VisualNormals, true);
    settings.usesVdaCurvature = wishes.levels[2] && tuiGetIntegerValue("mcheck_iUseVDAG2") != 0;
    m_settings = std::make_unique<McheckSettings>(std::move(settings));
    setData(m_settings.get());
    return 0;
}

int VoEvaluate::wantG0Check(bool on, double gap) {
    m_wishes->levels[0] = on;
    if (gap > 0 && std::isfinite(gap)) m_wishes->limits[0] = gap / 10;
    return renew();
}
int VoEvaluate::wantG1Check(bool on, double degrees) {
    m_wishes->levels[1] = on;
    if (degrees > 0 && std::isfinite(degrees)) m_wishes->limits[1] = qxLinear::toRadians(degrees);
    return renew();
}
int VoEvaluate::wantG2Check(bool on, double curvature) {
    m_wishes->levels[2] = on;
    if (curvature > 0 && std::isfinite(curvature)) m_wishes->limits[2] = curvature;
    return renew();
}
int VoEvaluate::wantSurfaces(bool on) {
    m_wishes->surfaces = on;
    return renew();
}
int VoEvaluate::wantCurves(bool on) {
    m_wishes->curves = on;
    return renew();
}
int VoEvaluate::wantErrorsOnly(bool on) {
    m_wishes->errorsOnly = on;
    return renew();
}
int VoEvaluate::wantLocatorCleanUp(bool on) {
    m_wishes->cleansUp = on;
    return renew();
}

int VoEvaluate::wantActiveGeomOnly(bool on) {
    McheckSettings::Scope& scope = m_wishes->scope;
    if (on || scope == McheckSettings::Scope::Active)
        scope = on ? McheckSettings::Scope::Active : McheckSettings::Scope::All;
    return renew();
}
int VoEvaluate::wantVisibleGeomOnly(bool on) {
    McheckSettings::Scope& scope = m_wishes->scope;
    if (on || scope == McheckSettings::Scope::Visible)
        scope = on ? McheckSettings::Scope::Visible : McheckSettings::Scope::All;
    return renew();
}

int VoEvaluate::runEvaluation() {
    mcheckStartRun(*m_settings);
    return 0;
}
int VoEvaluate::examineResults() {
    const McheckRun* run = mcheckCurrentRun();
    if (!run) return 9;
    return run->hasFaults() ? 1 : 0;
}
void VoEvaluate::displayResults() {
    if (mcheckCurrentRun()) mcheckStampTime();
}
int VoEvaluate::writeResultsToFile(const char* path) {
    if (const McheckRun* run = mcheckCurrentRun()) run->writeReport(path);
    return 0;
}
