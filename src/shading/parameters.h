// Parameters: what users set on shaders, textures, lights and the environment. A parameter is a row with a label in the
// list of its record (docs/fields.md):
//
//     io("eccentricity", s.eccentricity, Code(32), Label("Eccentricity"), Typed(0, 0.999), OnlyIf(isBlinn));
//
// That row is all there is to write. Files, copies and comparisons walk the lists themselves. Programs, animation and
// editors don't know the records and come through here.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/fields.h"

struct AR_TextureType;
struct IR_ShaderEntry;

using AR_Color = std::array<float, 3>;  ///< red, green and blue, 0 to 255

// ---- What the rows of parameters say beyond those of other records

/// What users may type, both ends included. Programs, animation and files can bring other numbers: `Range` and `AtLeast`
/// are for what the record must never hold.
struct Typed {
    constexpr explicit Typed(double from, double to = std::numeric_limits<double>::infinity())
        : least(from), most(to) {}
    constexpr void addTo(qx::Field&) const {}
    double least, most;
};

/// How far an editor's slider goes, where it isn't all that can be typed.
struct Slider {
    constexpr Slider(double from, double to) : least(from), most(to) {}
    constexpr void addTo(qx::Field&) const {}
    double least, most;
};

struct AR_Choice {
    int value;
    const char* label;
};
/// The values of an enumeration, in the order of an editor's menu.
struct OneOf {
    template <size_t size>
    constexpr explicit OneOf(const AR_Choice (&list)[size]) : choices(list) {}
    constexpr void addTo(qx::Field& field) const {
        const auto values = [](const AR_Choice& a, const AR_Choice& b) { return a.value < b.value; };
        field.least = std::ranges::min(choices, values).value;
        field.most = std::ranges::max(choices, values).value;
    }
    std::span<const AR_Choice> choices;
};

/// The same where other numbers of the range are good, too.
struct Menu : OneOf {
    using OneOf::OneOf;
    constexpr void addTo(qx::Field&) const {}
};

/// The least number that switches a toggle on, where it isn't the first above a half.
struct OnFrom {
    constexpr explicit OnFrom(double from) : least(from) {}
    constexpr void addTo(qx::Field&) const {}
    double least;
};

/// Records with other settings don't have the parameter.
struct OnlyIf {
    constexpr explicit OnlyIf(bool is) : isThere(is) {}
    constexpr void addTo(qx::Field&) const {}
    bool isThere;
};
/// Editors show it only with these settings. Programs reach it all the same.
struct ShownIf {
    constexpr explicit ShownIf(bool is) : isShown(is) {}
    constexpr void addTo(qx::Field&) const {}
    bool isShown;
};

/// The heading that begins above the row.
struct Section {
    constexpr explicit Section(qx::FieldName s) : title(s) {}
    constexpr void addTo(qx::Field&) const {}
    const char* title;
};

/// The name in channels and expressions, where it isn't the keyword, or a light's label.
struct AnimatedAs {
    constexpr explicit AnimatedAs(qx::FieldName n) : name(n) {}
    constexpr void addTo(qx::Field&) const {}
    const char* name;
};

/// Two records are taken for alike whatever the field holds.
struct NotComparedType {
    constexpr void addTo(qx::Field& field) const { field.compared = false; }
};
inline constexpr NotComparedType NotCompared;

/// Each record has its own, and records that differ in it aren't alike.
struct StaysBehindType {
    constexpr void addTo(qx::Field& field) const { field.copied = false; }
};
inline constexpr StaysBehindType StaysBehind;

/// The text names a file. It travels along with scenes that are stored so, and the name follows it: see file_names.h.
struct NamesFileType {
    constexpr void addTo(qx::Field&) const {}
};
inline constexpr NamesFileType NamesFile;

/// The field has a row already, and this is another parameter that it serves as.
struct SecondRowType {
    constexpr void addTo(qx::Field& field) const { field.stored = field.copied = field.compared = false; }
};
inline constexpr SecondRowType SecondRow;

// ---- Reaching parameters without knowing the record

enum class AR_NumberKind : uint8_t { None, Toggle, Integer, Real };

/// How a value of some type is read and written as numbers.
struct AR_ValueType {
    AR_NumberKind kind = AR_NumberKind::None;  ///< texts, and textures without a value, have no numbers
    int numbers = 0;                           ///< 3 for colours
    double (*get)(const void* value, int which) = nullptr;
    void (*put)(void* value, int which, double number) = nullptr;
    AR_TextureType* (*map)(void* value) = nullptr;  ///< null for what no texture can stand in for
};

struct AR_Parameter {
    qx::Field about;  ///< keyword, label, code, and the range that the record is held to
    const AR_ValueType* type;
    void* value;
    Typed typed;
    Slider slider;
    std::span<const AR_Choice> choices;
    bool isOpen;    ///< takes other numbers than the choices
    double onFrom;  ///< see OnFrom
    const char* section;
    const char* animatedAs;

    double get(int which = 0) const { return type->get(value, which); }
    /// What the parameter makes of a number: toggles 0 or 1, choices one of theirs, others the nearest in their range.
    double fit(double number) const;
    AR_TextureType* map() const { return type->map ? type->map(value) : nullptr; }
};

/// One number of a parameter. Those of a colour have codes of their own, one after the other.
struct AR_Number {
    AR_Parameter parameter;
    int which;
};

/// In the order in which an editor shows them, with or without those that it doesn't show with the record's present settings.
std::vector<AR_Parameter> Ir_parameters(const IR_ShaderEntry* entry, bool withHidden = false);
/// All that a shader, texture or environment can ever have, or a light. They have no values.
std::vector<AR_Parameter> Ir_all_parameters(bool ofLights);

/// Nothing when the entry's record has no such parameter.
std::optional<AR_Number> Ir_find_parameter(const IR_ShaderEntry* entry, int code);
std::optional<AR_Parameter> Ir_find_parameter(const IR_ShaderEntry* entry, std::string_view keyword);

/// The codes that programs and animation reach. Those above name parameters for editors and files alone.
inline constexpr int kLastNumberCode = 619;

bool Ir_shader_get_field(const IR_ShaderEntry* entry, int code, double& value);
/// Undoable. The value is brought into its range and answered; the entry is announced as modified.
bool Ir_shader_set_field(IR_ShaderEntry* entry, int code, double& value);
