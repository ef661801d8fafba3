// The units and construction tolerances that a model was made with, and how its geometry and texts were to be made.
#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

#include "application/tolerances.h"
#include "display/views/unit_options.h"
#include "display/views/units.h"
#include "files/native/order.h"
#include "files/native/packet_file.h"
#include "files/native/registry.h"
#include "files/native/retrieve.h"
#include "options/global.h"

template <class Io>
void fields(Io& io, UNITS_Choice& choice) {
    io("units", choice.units);
    io("scales", choice.scales);
    io("scaled", choice.scaled);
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
    std::string preset;
    std::vector<int32_t> switches;
    double textScale = 1;
};
/// Those of the file that is being read. They count once all of it has come.
std::optional<Settings> settingsRead;

template <class Io>
void walk(Io& io, Settings& settings) {
    io(settings.linear, settings.angular, settings.tolerances, settings.checkpoints, settings.maxSpans);
    io.chunk();
    io(settings.preset, settings.switches, settings.textScale);
}

void collectOptions(Settings& settings) {
    settings.preset = tuiStringOption(MO_presetNameOption);
    if (settings.preset.empty()) settings.preset = "User Defined";
    for (auto [option, value] : MO_modellingOptions) {
        tuiGetInteger(nullptr, option, &value);
        settings.switches.push_back(value);
    }
    tuiGetDouble(nullptr, MO_textScaleOption, &settings.textScale);
}

void applyOptions(const Settings& settings) {
    if (settings.switches.empty()) return;  // a file that didn't tell yet
    tuiSetString(nullptr, MO_presetNameOption, settings.preset.c_str());
    for (size_t i = 0; i < std::min(settings.switches.size(), std::size(MO_modellingOptions)); ++i)
        tuiSetInteger(nullptr, MO_modellingOptions[i].name, settings.switches[i]);
    tuiSetDouble(nullptr, MO_textScaleOption, settings.textScale);
}

const hpfPacketKind units("qx.ht.units_tolerances", [](hpfReadInterface& read) {
    Settings settings;
    walk(read.io, settings);
    const bool isModel = read.file.header.getKind() == kModelFile;
    if (isModel && read.options.unitsTolerances) settingsRead = settings;
});

}  // namespace

void hpfStoreUnits(hpfWriteInterface& out, VO_Universe& universe) {
    Settings settings;
    for (const Tolerance& tolerance : kTolerances) settings.tolerances.push_back(tolerance.get());
    collectOptions(settings);
    out.io.startPacket(units.name, nullptr);
    walk(out.io, settings);
    out.io.endPacket();
}

SR_TolerancesRead SR_tolerancesRead() {
    if (!settingsRead || settingsRead->tolerances.size() < 2) return {};
    return {settingsRead->tolerances[0], settingsRead->tolerances[1]};
}

bool SR_forgetUnitsRead(SR_WireFileAttributes& file) {
    settingsRead.reset();
    return true;
}

bool SR_applyUnitsRead(SR_WireFileAttributes& file) {
    const std::optional<Settings> settings = std::exchange(settingsRead, std::nullopt);
    if (!file.succeeded || !settings || !UNITS_exist(settings->linear, settings->angular)) return true;
    UNITS_choose(settings->linear, settings->angular);
    for (size_t i = 0; i < std::min(settings->tolerances.size(), std::size(kTolerances)); ++i)
        kTolerances[i].set(settings->tolerances[i]);
    set_checkpoints(settings->checkpoints);
    set_max_surf_spans(settings->maxSpans);
    applyOptions(*settings);
    MO_publish_construction_options();
    return true;
}
