#include "shading/parameters.h"

#include <cmath>

#include "application/undo.h"
#include "shading/records.h"

// ---- Values as numbers

namespace {

template <class T>
struct Numbers;

template <class T>
requires std::is_arithmetic_v<T> || std::is_enum_v<T>
struct Numbers<T> {
    static constexpr int count = 1;
    static constexpr AR_NumberKind kind = std::is_same_v<T, bool>       ? AR_NumberKind::Toggle
                                          : std::is_floating_point_v<T> ? AR_NumberKind::Real
                                                                        : AR_NumberKind::Integer;
    static double get(const T& value, int) { return static_cast<double>(value); }
    static void put(T& value, int, double number) { value = static_cast<T>(number); }
};
template <>
struct Numbers<AR_Color> {
    static constexpr int count = 3;
    static constexpr AR_NumberKind kind = AR_NumberKind::Real;
    static double get(const AR_Color& value, int which) { return value[which]; }
    static void put(AR_Color& value, int which, double number) { value[which] = static_cast<float>(number); }
};
template <>
struct Numbers<std::string> {
    static constexpr int count = 0;
};

template <int numbers, int first>
struct MapNumbers {
    static constexpr int count = numbers;
    static constexpr AR_NumberKind kind = AR_NumberKind::Real;
    static double get(const AR_TextureType& map, int which) { return map.value[first + which]; }
    static void put(AR_TextureType& map, int which, double number) {
        map.value[first + which] = static_cast<float>(number);
    }
};
template <>
struct Numbers<AR_ColorMap> : MapNumbers<3, 0> {};
template <>
struct Numbers<AR_ScalarMap> : MapNumbers<1, 3> {};
template <>
struct Numbers<AR_TextureMap> : MapNumbers<0, 0> {};

template <class T>
constexpr AR_ValueType describe() {
    AR_ValueType type;
    if constexpr (Numbers<T>::count > 0) {
        type.kind = Numbers<T>::kind;
        type.numbers = Numbers<T>::count;
        type.get = [](const void* value, int which) {
            return Numbers<T>::get(*static_cast<const T*>(value), which);
        };
        type.put = [](void* value, int which, double number) {
            Numbers<T>::put(*static_cast<T*>(value), which, number);
        };
    }
    if constexpr (std::is_base_of_v<AR_TextureType, T>)
        type.map = [](void* value) -> AR_TextureType* { return static_cast<T*>(value); };
    return type;
}
template <class T>
constexpr AR_ValueType kValueType = describe<T>();

template <class T>
concept IsValue = requires {
    Numbers<T>::count;
};

}  // namespace

/// One that isn't among the choices becomes the largest of them, or the smallest where it lies below all.
static double nearestChoice(std::span<const AR_Choice> choices, int wanted) {
    int least = choices.front().value, most = least;
    for (const AR_Choice& choice : choices) {
        if (choice.value == wanted) return wanted;
        least = std::min(least, choice.value);
        most = std::max(most, choice.value);
    }
    return wanted < least ? least : most;
}

double AR_Parameter::fit(double number) const {
    const bool isReal = type->kind == AR_NumberKind::Real;
    const double limit = isReal ? std::numeric_limits<float>::max() : std::numeric_limits<int32_t>::max();
    number = std::clamp(number, -limit, limit);
    if (type->kind == AR_NumberKind::Toggle) return number >= onFrom;
    if (!choices.empty() && !isOpen) return nearestChoice(choices, static_cast<int>(number));
    number = std::clamp(number, about.least, about.most);
    return isReal ? static_cast<float>(number) : std::trunc(number);
}

// ---- The walk

namespace {

enum class Scope { Shown, Present, Ever };

/// Goes through a record's list for somebody who doesn't know the record, until the visitor answers true.
template <class Visit>
struct ParameterWalk {
    Visit& visit;
    Scope scope;
    const char* section = nullptr;
    bool isDone = false;

    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& value, const Abouts&... abouts) {
        (begin(abouts), ...);
        if (isDone || !(isMet(abouts) && ...)) return;
        if constexpr (std::same_as<T, std::vector<AR_TextureMap>>) {
            for (AR_TextureMap& each : value) (*this)(name, each, abouts...);
        } else if constexpr (!qx::isByHand<Abouts...> && IsValue<T>) {
            const qx::Field about(name, abouts...);
            if (!about.label) return;
            AR_Parameter parameter{.about = about,
                                   .type = &kValueType<T>,
                                   .value = &value,
                                   .typed = Typed(about.least, about.most),
                                   .slider = {about.least, about.most},
                                   .choices = {},
                                   .isOpen = false,
                                   .onFrom = std::nextafter(0.5, 1),
                                   .section = section,
                                   .animatedAs = nullptr};
            (tell(parameter, abouts), ...);
            isDone = visit(parameter);
        } else if constexpr (std::same_as<T, std::vector<AR_TextureMap>>) {
            AR_TextureMap any;
            if (scope == Scope::Ever && value.empty()) (*this)(name, any, abouts...);
            for (AR_TextureMap& each : value) (*this)(name, each, abouts...);
        } else if constexpr (!qx::isByHand<Abouts...> && qx::Described<T>) {
            qx::walkFields(*this, value);
        }
    }

 private:
    void begin(const Section& begun) { section = begun.title; }
    bool isMet(const ShownIf& condition) const { return condition.isShown || scope != Scope::Shown; }
    bool isMet(const OnlyIf& condition) const { return condition.isThere || scope == Scope::Ever; }
    static void tell(AR_Parameter& parameter, const OneOf& list) { parameter.choices = list.choices; }
    static void tell(AR_Parameter& parameter, const Menu& list) {
        parameter.choices = list.choices;
        parameter.isOpen = true;
    }
    static void tell(AR_Parameter& parameter, const OnFrom& from) { parameter.onFrom = from.least; }
    static void tell(AR_Parameter& parameter, const AnimatedAs& as) { parameter.animatedAs = as.name; }
    static void tell(AR_Parameter& parameter, const Typed& typed) {
        parameter.typed = typed;
        parameter.slider = {typed.least, typed.most};
    }
    static void tell(AR_Parameter& parameter, const Slider& slider) { parameter.slider = slider; }

    template <class Other>
    void begin(const Other&) {}
    template <class Other>
    static bool isMet(const Other&) {
        return true;
    }
    template <class Other>
    static void tell(AR_Parameter&, const Other&) {}
};

template <class Record, class Visit>
void walk(Record& record, Scope scope, Visit& visit) {
    ParameterWalk<Visit> walk{visit, scope};
    qx::walkFields(walk, record);
}

template <class Visit>
void walk(const IR_ShaderEntry* entry, Scope scope, Visit visit) {
    Ir_visit_record(entry, [&](auto& record) { walk(record, scope, visit); });
}

}  // namespace

std::vector<AR_Parameter> Ir_parameters(const IR_ShaderEntry* entry, bool withHidden) {
    std::vector<AR_Parameter> found;
    walk(entry, withHidden ? Scope::Present : Scope::Shown,
         [&](const AR_Parameter& parameter) { return found.push_back(parameter), false; });
    return found;
}

std::vector<AR_Parameter> Ir_all_parameters(bool ofLights) {
    std::vector<AR_Parameter> found;
    const auto note = [&](const AR_Parameter& parameter) {
        found.push_back(parameter);
        found.back().value = nullptr;
        return false;
    };
    if (ofLights) {
        AR_LightLook light;
        walk(light, Scope::Ever, note);
        return found;
    }
    AR_ShaderInfo shader;
    for (const AR_Choice& model : kShadingModels) {
        shader.shading.model = static_cast<AR_ShadingModel>(model.value);
        walk(shader, Scope::Ever, note);
    }
    AR_EnvironmentInfo environment;
    walk(environment, Scope::Ever, note);
    AR_TextureInfo texture;
    for (int kind = 0; kind < AR_TextureData::kNumKinds; ++kind) {
        texture.data.become(kind);
        walk(texture, Scope::Ever, note);
    }
    return found;
}

// ---- One parameter

std::optional<AR_Number> Ir_find_parameter(const IR_ShaderEntry* entry, int code) {
    std::optional<AR_Number> found;
    walk(entry, Scope::Present, [&](const AR_Parameter& parameter) {
        const int which = code - parameter.about.code;
        const int codes = code > kLastNumberCode ? 1 : std::max(parameter.type->numbers, 1);
        if (parameter.about.code < 0 || which < 0 || which >= codes) return false;
        found = {parameter, which};
        return true;
    });
    return found;
}

std::optional<AR_Parameter> Ir_find_parameter(const IR_ShaderEntry* entry, std::string_view keyword) {
    std::optional<AR_Parameter> found;
    walk(entry, Scope::Present, [&](const AR_Parameter& parameter) {
        if (keyword != parameter.about.name) return false;
        found = parameter;
        return true;
    });
    return found;
}

bool Ir_shader_get_field(const IR_ShaderEntry* entry, int code, double& value) {
    const std::optional<AR_Number> number = Ir_find_parameter(entry, code);
    if (code > kLastNumberCode || !number || !number->parameter.type->numbers) return false;
    value = number->parameter.get(number->which);
    return true;
}

namespace {

class NumberChange final : public qxHearthBase::ModelCommand<NumberChange> {
 public:
    NumberChange(qxUndo::Group* group, IR_ShaderEntry* entry, const AR_Number& number, double value)
        : ModelCommand(group), m_entry(this, entry), m_number(number), m_other(value) {}
    bool apply() override { return swap(); }
    bool undo() override { return swap(); }

 private:
    bool swap() {
        const auto& [parameter, which] = m_number;
        const double before = parameter.get(which);
        parameter.type->put(parameter.value, which, m_other);
        m_other = before;
        Ir_announce_entry_modified(m_entry, parameter.about.code);
        return true;
    }

    qxHearthBase::Touched<IR_ShaderEntry> m_entry;
    AR_Number m_number;  ///< lies in the record, which lives as long as its entry
    double m_other;      ///< the new value before the change, the old one after it
};

}  // namespace

bool Ir_shader_set_field(IR_ShaderEntry* entry, int code, double& value) {
    const std::optional<AR_Number> number = Ir_find_parameter(entry, code);
    if (code > kLastNumberCode || !number || !number->parameter.type->numbers || !std::isfinite(value))
        return false;
    value = number->parameter.fit(value);
    return value == number->parameter.get(number->which) ||
           qxHearthBase::runCommand<NumberChange>(entry, *number, value);
}
