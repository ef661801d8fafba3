// A number for all that comparisons of two records look at (`qx::differingField`): equal records have the same, so that one
// can be found among many.
#pragma once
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

    template <class T, class... Abouts>
    void operator()(qx::FieldName name, T& value, const Abouts&... abouts) {
        if constexpr (!qx::isByHand<Abouts...>)
            if (qx::Field(name, abouts...).compared) add(value);
    }

 private:
    void add(AR_OwnedTexture& texture) {
        if (texture) qx::walkFields(*this, *texture.get());
    }
    template <class T>
    void add(T& value) {
        if constexpr (std::is_enum_v<T>)
            mix(static_cast<size_t>(value));
        else if constexpr (std::is_arithmetic_v<T>)
            mix(std::hash<T>()(value));  // the same for both zeros
        else if constexpr (std::is_same_v<T, std::string>)
            mix(std::hash<std::string>()(value));
        else if constexpr (qx::Described<T>)
            qx::walkFields(*this, value);
        else if constexpr (requires { std::begin(value); })
            for (auto& each : value) add(each);
    }
    void mix(size_t value) { m_hash = (m_hash ^ value) * 0x9E3779B97F4A7C15U + (m_hash >> 29); }

    size_t m_hash = 0;
};

/// The same for records whose names differ in nothing but the number behind "#".
template <class Record>
size_t AR_likeness(const Record& record) {
    const std::string_view name = record.name;
    return std::hash<std::string_view>()(name.substr(0, name.rfind('#'))) ^ AR_ContentHash::of(record);
}
