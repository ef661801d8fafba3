// Units and construction tolerances as options, which users and programs set by name.
#pragma once
#include <cstdint>

/// What the options say counts from now on. Missing ones leave theirs as it is, and so do units that there aren't.
void MO_take_construction_options();
/// The options say what counts, as when a scene has brought its own.
void MO_publish_construction_options();

/// What users choose beside them for a scene: how geometry and texts are made. With the values that hold until then.
struct MO_ModellingOption {
    const char* name;
    int32_t value;
};
/// In the order of the packet that has them in files: new ones go to the end.
inline constexpr MO_ModellingOption MO_modellingOptions[] = {{"mo_modeling_mode", 0},
                                                             {"mo_allow_rat_primitives", 0},
                                                             {"mo_allow_rat_fillets_rounds", 0},
                                                             {"mo_allow_rat_curves_surfaces", 0},
                                                             {"mo_font_default.fontsize", 10},
                                                             {"mo_font.textScaleActive", 0},
                                                             {"mo_font.userTextScaleActive", 0}};
inline constexpr const char* MO_textScaleOption = "mo_font.userTextScaleFactor";  ///< 1
inline constexpr const char* MO_presetNameOption = "mo_vendor_default";
