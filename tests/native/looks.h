// Shaders, textures, lights and environments with every field away from its default, made by the lists of their fields.
#pragma once
#include <gtest/gtest.h>

#include <cmath>
#include <sstream>
#include <string>

#include "base/os/memory.h"
#include "scene/edits.h"
#include "shading/assignment.h"
#include "shading/deep_walk.h"
#include "shading/render_options.h"

/// What fields hold in the end: numbers, texts, and what is made of numbers alone.
template <class T>
concept IsLeaf =
    std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, std::string> || qx::HoldsNumbers<T>;

/// Gives each field another value, and no two neighbours the same one.
struct Changer {
    int count = 0;

    template <class T, class... Abouts>
    requires IsLeaf<T>
    void operator()(T& value, const Abouts&... abouts) {
        ++count;
        if constexpr (std::is_same_v<T, bool>)
            value = !value;
        else if constexpr (std::is_same_v<T, std::string>)
            value += "text " + std::to_string(count);
        else if constexpr (std::is_enum_v<T>)
            value = static_cast<T>(another(static_cast<int>(value), qx::Field("", abouts...)));
        else if constexpr (std::is_arithmetic_v<T>)
            value = static_cast<T>(another(static_cast<double>(value), qx::Field("", abouts...)));
        else if constexpr (requires { value.resize(0); })
            value.resize(value.size() + 1);
        else
            for (auto& each : value) (*this)(each, abouts...);
    }
    /// The other model that has places for the same textures.
    void operator()(AR_ShadingModel& model, const auto&...) { model = AR_ShadingModel::Phong; }
    /// Its kind stays.
    void operator()(AR_TextureData& data, const auto&...) {
        AR_DeepWalk<Changer> walk(*this);
        data.visit([&](auto& record) { qx::walkFields(walk, record); });
    }

 private:
    double another(double value, const qx::Field& about) const {
        const double step = 1 + count % 5 / 4.0;
        if (value + step <= about.most) return value + step;
        if (value - step >= about.least) return value - step;
        return value == about.least ? about.most : about.least;
    }
};

/// All that is stored of an entry and its textures, a line for each field.
inline std::string describeLook(const IR_ShaderEntry* entry) {
    std::ostringstream text;
    text << "entry of kind " << static_cast<int>(entry->kind) << '\n';
    Ir_walk_deep(
        entry, [&]<class T, class... Abouts>(T & value, const Abouts&...) requires IsLeaf<T> {
            std::string shown;
            qx::field_detail::printValue(shown, value);
            text << shown << '\n';
        });
    return text.str();
}

/// A texture of each kind that there is, wherever the entry and its textures have place for one.
inline void mapTextures(IR_ShaderEntry* entry, int& kind) {
    std::vector<std::string> keywords;
    for (const AR_Parameter& parameter : Ir_parameters(entry, true))
        if (parameter.map() && !parameter.map()->texture) keywords.push_back(parameter.about.name);
    for (const std::string& keyword : keywords) {
        if (kind >= AR_TextureData::kNumKinds) return;
        AR_TextureInfo standard;
        standard.data.become(kind++);
        if (IR_ShaderEntry* texture = Ir_map_texture(entry, keyword, Ir_CreateTexture(standard.kind().name)))
            if (keyword == "color") mapTextures(texture, kind);
    }
}

/// All that the current universe's list holds.
inline std::string describeLooks() {
    std::string all;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) all += describeLook(each.current());
    for (TiteratorShaderList each(true); each.notAtEnd(); each.next())
        all += Ir_get_entry_name(each.current()) + std::string("\n");
    return all;
}

/// Every kind of entry, with a texture of each kind among them. No field has its default.
inline void showEveryLook() {
    make_light(AR_LightType::Volume, 1, 2, 3);
    Ir_new_shader_entry(Ir_new_shader(nullptr));
    Ir_new_shader_entry(Ir_new_layeredshader(nullptr));
    Ir_new_shader_entry(Ir_new_switchshader(nullptr));
    Ir_new_shader_entry(new AR_EnvironmentInfo);
    int kind = 0;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) mapTextures(each.current(), kind);
    EXPECT_EQ(kind, AR_TextureData::kNumKinds);
    Changer change;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) Ir_walk_deep(each.current(), change);
}
