// A number for all that comparisons of two records look at (`qx::differingField`): equal records have the same, so that one
// can be found among many. `ofLook` has all that a texture is rendered by: fields that comparisons pass over, and its place.
#pragma once
#include <bit>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/fields.h"
#include "shading/textures/textures.h"

class AR_ContentHash {
 public:
    template <class Record>
    static size_t of(const Record& record) {
        AR_ContentHash hash;
        qx::walkFields(hash, const_cast<Record&>(record));  // the walk only looks
        return hash.m_hash;
    }

    static size_t ofLook(const AR_TextureInfo& texture) {
        AR_ContentHash hash;
        hash.m_isOfLook = true;
        hash.addTexture(const_cast<AR_TextureInfo&>(texture));
        return hash.m_hash;
    }

    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& value, const Abouts&... abouts) {
        if constexpr (!qx::isByHand<Abouts...>)
            if (const qx::Field about(name, abouts...); m_isOfLook ? about.copied : about.compared)
                add(value);
    }

 private:
    void add(AR_OwnedTexture& texture) {
        if (texture) addTexture(*texture.get());
    }
    /// They belong to single objects.
    void add(AR_ObjectImages& images) {
        if (!m_isOfLook) add(images.list());
    }
    void addTexture(AR_TextureInfo& texture) {
        if (m_isOfLook && texture.isInSpace()) {
            qxLinear::AffineMatrix place = texture.placeInWorld();
            for (int i = 0; i < 12; ++i) add(place.data()[i]);
        }
        qx::walkFields(*this, texture);
    }
    template <class T>
    void add(T& value) {
        if constexpr (std::is_enum_v<T>)
            mix(static_cast<size_t>(value));
        else if constexpr (std::is_arithmetic_v<T>)
            mix(std::bit_cast<uint64_t>(static_cast<double>(value) + 0.0));  // the same for both zeros
        else if constexpr (std::is_same_v<T, std::string>)
            mix(std::hash<std::string>()(value));
        else if constexpr (qx::Described<T>)
            qx::walkFields(*this, value);
        else if constexpr (requires { std::begin(value); })
            for (auto& each : value) add(each);
    }
    void mix(size_t value) { m_hash = (m_hash ^ value) * 0x9E3779B97F4A7C15U + (m_hash >> 29); }

    size_t m_hash = 0;
    bool m_isOfLook = false;
};

/// The same for records whose names differ in nothing but the number behind "#".
template <class Record>
size_t AR_likeness(const Record& record) {
    const std::string_view name = record.name;
    return std::hash<std::string_view>()(name.substr(0, name.rfind('#'))) ^ AR_ContentHash::of(record);
}
