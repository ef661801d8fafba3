// The units and construction tolerances that a model was made with.
#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

#include "application/tolerances.h"
#include "display/units.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "files/native/retrieve.h"

template <class Io>
void fields(Io& io, UNITS_Choice& choice) {
    io(choice.units, choice.scales, choice.scaled);
}

namespace {

struct Tolerance {
    double (*get)();
    void (*set)(double);
};
/// In the order of the packet: new ones go to the end.
constexpr Tolerance kTolerances[] = {{get_crv_fit_tolerance, set_crv_fit_tolerance},
                                     {get_max_continuity_gap, set_max_continuity_gap},
                                     {get_continuity_angle_tolerance, set_continuity_angle_tolerance},
                                     {get_curvature_tolerance, set_curvature_tolerance},
                                     {get_trim_crv_fit_tolerance, set_trim_crv_fit_tolerance},
                                     {get_cos_gap, set_cos_gap},
                                     {get_vertex_merge_tolerance, set_vertex_merge_tolerance},
                                     {get_topological_G0, set_tol_topological_G0},
                                     {get_topological_G1, set_tol_topological_G1},
                                     {get_topological_G2, set_tol_topological_G2}};

struct Settings {
    UNITS_Choice linear = UNITS_linear_choice(), angular = UNITS_angular_choice();
    std::vector<double> tolerances;
    int32_t checkpoints = get_checkpoints(), maxSpans = get_max_surf_spans();
};
/// Those of the file that is being read. They count once all of it has come.
std::optional<Settings> settingsRead;

template <class Io>
void walk(Io& io, Settings& settings) {
    io(settings.linear, settings.angular, settings.tolerances, settings.checkpoints, settings.maxSpans);
}

const hpfPacketKind units("qx.ht.units_tolerances", [](hpfReadInterface& read) {
    Settings settings;
    walk(read.io, settings);
    if (read.options.unitsTolerances) settingsRead = settings;
});

const hpfStepWriter write(hpfStep::UnitsTolerances, [](hpfWriteInterface& out, VO_Universe&) {
    Settings settings;
    for (const Tolerance& tolerance : kTolerances) settings.tolerances.push_back(tolerance.get());
    out.io.startPacket(units.name, nullptr);
    walk(out.io, settings);
    out.io.endPacket();
});

const hpfRetrieveStepRow begin(hpfRetrieveStep::Begin, [](SR_WireFileAttributes&) {
    settingsRead.reset();
    return true;
});

const hpfRetrieveStepRow apply(hpfRetrieveStep::End, [](SR_WireFileAttributes& file) {
    const std::optional<Settings> settings = std::exchange(settingsRead, std::nullopt);
    if (!file.succeeded || !settings) return true;
    UNITS_choose(settings->linear, settings->angular);
    for (size_t i = 0; i < std::min(settings->tolerances.size(), std::size(kTolerances)); ++i)
        kTolerances[i].set(settings->tolerances[i]);
    set_checkpoints(settings->checkpoints);
    set_max_surf_spans(settings->maxSpans);
    return true;
});

}  // namespace
