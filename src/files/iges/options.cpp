#include "files/iges/options.h"

#include <algorithm>

#include "base/os/system.h"
#include "files/iges/header.h"
#include "files/iges/presets.h"
#include "files/translation/dt_options.h"
#include "files/translation/numbers.h"
#include "options/global.h"

namespace iges {

namespace {

const char* yesOrNo(int value) {
    return value ? "YES" : "NO";
}

std::string limit(int value) {
    return value ? std::to_string(value) : "NO LIMIT";
}

template <size_t Count>
const char* oneOf(const char* const (&texts)[Count], int value, const char* otherwise = "") {
    return value >= 0 && value < int(Count) ? texts[value] : otherwise;
}

const char* versionText(int version) {
    return version == 4   ? "IGES Version 3.0"
           : version == 6 ? "IGES Version 4.0"
           : version == 8 ? "IGES Version 5.0"
                          : "IGES Version 5.3";
}

constexpr const char* kUnits[] = {"See Product Information",
                                  "Inches",
                                  "Millimeters",
                                  "See Product Information",
                                  "Feet",
                                  "Miles",
                                  "Meters",
                                  "Kilometers",
                                  "Mils",
                                  "Microns",
                                  "Centimeters",
                                  "MicroInches"};
constexpr const char* kTrimSpaces[] = {"Both model and parameter space curves", "Parameter space curves only",
                                       "Model space curves only"};
constexpr const char* kPreferences[] = {"Unspecified", "Parameter space preferred", "Model space preferred",
                                        "Parameter/Model space equally preferred"};
constexpr char kLinearized[] = "N/A: Geometry has been linearized";
constexpr char kPowerCurve[] = "Parametric Spline Curve (112)",
               kSplineCurve[] = "Rational B-Spline Curve (126)";

const char* splineText(const Options& o) {
    return o.parametricSplines ? kPowerCurve : kSplineCurve;
}

/// What becomes of trims that are polylines, for the kind of splines that the row is about.
std::string copiousText(const Options& o, bool ofPowers) {
    if ((o.parametricSplines != 0) != ofPowers) return "N/A";
    return o.writesCopiousTrims() && !o.polylinesAsSplines ? "Copious Data (106)" : splineText(o);
}

/// All that a preset or the environment can say, each with its lines in the report.
struct Row {
    const char* name;
    int Options::*field;
    bool isSetting;  ///< a program may have changed it since
    const char* label;
    std::string (*meaning)(const Options& o);
    const char* otherwise = "0";  ///< where nobody says anything
};
constexpr bool kSetting = true, kSwitch = false;
/// Without the edges along seams, readers can't tell what a boundary on a closed surface encloses.
constexpr char kSeamEdges[] = "2";
/// From curves in space alone they can't tell it where a surface has poles either: a ball with a hole shrinks to the hole.
constexpr char kInParametersToo[] = "1";
#define MEANING(text) [](const Options& o) -> std::string { return text; }
constexpr Row kRows[] = {
    {"IGES_OUT_VERSION", &Options::version, kSetting, "IGES Version Number", MEANING(versionText(o.version)),
     "11"},
    {"IGES_OUT_UNITS", &Options::units, kSetting, "Output Units", MEANING(oneOf(kUnits, o.units, kUnits[0])),
     "3"},
    {"IGES_OUT_SPLINE_TYPE", &Options::parametricSplines, kSetting, "Curve/Surface Spline Type",
     MEANING(o.parametricSplines ? "Parametric Spline Curve/Surface (112/114)"
                                 : "Rational B-Spline Curve/Surface (126/128)")},
    {"IGES_OUT_OUTPUT_STYLE", &Options::surfacesAsCurves, kSetting, "Surface Output Style",
     MEANING(o.surfacesAsCurves ? "Surfaces converted to curves" : "Surfaces preserved")},
    {"IGES_OUT_POLY", &Options::linearize, kSwitch, "Linearize spline geometry",
     MEANING(yesOrNo(o.linearize))},
    {"IGES_OUT_POLYLINE_TYPE", &Options::polylinesAsSplines, kSwitch, "Linear Spline Curve Type",
     MEANING(o.polylinesAsSplines ? splineText(o) : "Copious Data (106)")},
    {"IGES_OUT_SURFACE_TYPE", &Options::boundedSurfaces, kSetting, "Trimmed Surface Type",
     MEANING(o.surfacesAsCurves  ? "N/A: Surfaces converted to curves"
             : o.linearize       ? kLinearized
             : o.boundedSurfaces ? "Bounded Surface (143)"
                                 : "Trimmed Parametric Surface (144)")},
    {"IGES_OUT_PRECISION", &Options::precision, kSetting, "Real Number Precision",
     MEANING("Output " + std::to_string(o.precision) + " digits to right of decimal"), "12"},
    {"IGES_OUT_MAX_SPANS", &Options::mostPatches, kSwitch, "Surface Patch Limit",
     MEANING(limit(o.mostPatches))},
    {"IGES_OUT_MAX_TRIM", &Options::mostTrimmedPatches, kSwitch, "Trimmed Surface Patch Limit",
     MEANING(limit(o.mostTrimmedPatches))},
    {"IGES_OUT_2D_TRIM", &Options::trimSpaces, kSwitch, "Trimmed Surface Trim Curves",
     MEANING(o.boundedSurfaces ? "N/A for Bounded Surface (143)" : oneOf(kTrimSpaces, o.trimSpaces))},
    {"IGES_OUT_2D_BOUNDARY", &Options::boundaryParameters, kSwitch, "Bounded Surface Boundaries",
     MEANING(!o.boundedSurfaces     ? "N/A for Trimmed Surface (144)"
             : o.boundaryParameters ? "Both model and parameter space boundaries"
                                    : "Model space boundaries only"),
     kInParametersToo},
    {"IGES_OUT_INSTANCE_COPIES", &Options::instanceCopies, kSwitch, "Instanced Geometry",
     MEANING(o.instanceCopies ? "Duplicated/transformed" : "Ignored"), "1"},
    {"IGES_OUT_MONOTONE_2D_TRIM", &Options::keepTrimPieces, kSwitch, "Monotone Parameter Space Trim Curves",
     MEANING(yesOrNo(o.keepTrimPieces))},
    {"IGES_OUT_CUBIC_2D_TRIM", &Options::cubicTrims, kSwitch, "Degree of Parameter Space Trim Curves",
     MEANING(o.cubicTrims ? "Cubic and Linear" : "Quadratic and Linear")},
    {"IGES_OUT_LINEAR_2D_TRIM", &Options::linesAsSplines, kSwitch, "Linear Parameter Space Trim Curve Type",
     MEANING(o.linesAsSplines ? splineText(o) : "Line (110)")},
    {"IGES_OUT_CONS_PREF", &Options::trimPreference, kSwitch, "Curve on Surface Preference",
     MEANING(oneOf(kPreferences, o.trimPreference))},
    {"IGES_OUT_DEGEN_TRIM", &Options::edges, kSwitch, "Degenerate Model Space Trim Curves",
     MEANING(o.edges ? "May exist" : "Removed"), kSeamEdges},
    {"IGES_OUT_REBUILD_GEOMETRY", &Options::rebuild, kSetting, "Rebuild high-degree/rational splines",
     MEANING(o.linearize           ? kLinearized
             : o.parametricSplines ? "N/A: Automatic rebuilding for 112/114"
                                   : yesOrNo(o.rebuild))},
    {"IGES_OUT_ANALYTICS", &Options::analytics, kSwitch, "Output IGES Analytic Entities",
     MEANING(o.linearize ? kLinearized : yesOrNo(o.analytics))},
    {"IGES_OUT_SURF_AS_TRIM", &Options::surfacesAsTrimmed, kSwitch, "All Surfaces As Trimmed/Bounded",
     MEANING(yesOrNo(o.surfacesAsTrimmed))},
    {"IGES_OUT_BS_TRIM", &Options::copiousTrims, kSwitch, "Trim/Boundary Curve Type",
     MEANING(copiousText(o, false))},
    {"IGES_OUT_PAR_TRIM", &Options::copiousPowerTrims, kSwitch, "Trim/Boundary Curve Type",
     MEANING(copiousText(o, true))},
    {"IGES_OUT_UNIFORM_POLYSEG", &Options::uniformPowers, kSwitch, "Uniform Parametric Spline Segments",
     MEANING(yesOrNo(o.uniformPowers))},
};
#undef MEANING

constexpr char kOverridden[] = " (user over-ride)";

}  // namespace

Options currentOptions() {
    ig_vendor_load();
    Options options;
    for (const Row& row : kRows)
        if (!row.isSetting) options.*row.field = ig_read_number(row.name, row.otherwise);
    options.polylinesAsSplines = options.polylinesAsSplines == 1;
    if (options.trimSpaces < 0 || options.trimSpaces > 2) options.trimSpaces = 0;
    if (options.trimPreference < 0 || options.trimPreference > 3) options.trimPreference = 0;
    constexpr int kMostThatCounts = 999;
    for (int* most : {&options.mostPatches, &options.mostTrimmedPatches})
        *most = std::clamp(*most, 0, kMostThatCounts);

    const VoStoreOptions& settings = dt_options.store;
    options.version = settings.iges_version == 6 || settings.iges_version == 8 ? settings.iges_version : 11;
    options.units = settings.iges_units;
    options.surfacesAsCurves = settings.iges_output_style == 1;
    options.boundedSurfaces = settings.iges_surface_type == 1;
    options.precision = settings.iges_precision;
    if (settings.iges_store_factor > 0) options.scale = GM_float_to_double_round(settings.iges_store_factor);
    const IgesStoreSettings& more = dt_options.iges;
    options.parametricSplines = more.parametricSplines;
    options.rebuild = more.rebuild;
    options.rebuildTolerance = GM_float_to_double_round(more.rebuildTolerance);
    options.levelsFromSets = more.levelsFromSets;
    options.extension = more.extension.empty() ? ".igs" : more.extension;
    options.forCatia = std::string_view(tuiStringOption("mo_iges_vendor_default")) == "Catia";
    options.withMeshes = qxOS::GetEnv("VOREL_IGES_EXPORT_MESH");
    options.factor = coordinateFactor(options);
    return options;
}

std::vector<OptionLine> describe(const Options& options) {
    std::vector<OptionLine> lines;
    for (const Row& row : kRows) {
        std::string value = std::to_string(options.*row.field);
        if (row.isSetting && options.*row.field != ig_read_number(row.name, row.otherwise))
            value += kOverridden;
        lines.push_back({row.name, std::move(value), row.label, row.meaning(options)});
    }
    lines.push_back({"IGES_OUT_FILE_EXT", options.extension, "File Extension", options.extension});
    return lines;
}

}  // namespace iges
