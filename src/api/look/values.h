// Accessors of looks: the operations that read and set one value of a light, a shader or the render globals. A row makes
// the getter and the setter of a class, which the header of the class declares:
//
//     #define LOOK_OF(wrapper) lightLookOf(wrapper)  // null for an invalid wrapper
//     VALUE(VoVolumeLight, double, decay, setDecay, volume.decay, -1.0, api::any)
//     VALUE(VoVolumeLight, bool, specular, setSpecular, volume.specular, false, api::any)
//     VALUE(VoTorusLight, double, arc, setArc, volume.arc, -1.0, api::within<0, 360>)
//
// Behind the field stand what the getter answers for an invalid wrapper, and which values the setter takes. It answers
// kInvalidWrapper, kInvalidArgument for values that it refuses, and kSuccess. What it does can be undone.
#pragma once
#include <algorithm>
#include <cmath>
#include <limits>

#include "api/core/guards.h"
#include "application/undo.h"

#define VALUE(Class, Type, getter, setter, field, otherwise, ...)   \
    Type Class::getter() const {                                    \
        const auto* look = LOOK_OF(this);                           \
        return look ? api::as<Type>(look->field) : otherwise;       \
    }                                                               \
    VoStatusCode Class::setter(Type value) {                        \
        auto* look = LOOK_OF(this);                                 \
        if (!look) return kInvalidWrapper;                          \
        if (!(__VA_ARGS__)(value)) return kInvalidArgument;         \
        return api::setValue(                                       \
            look, [](auto& l) -> auto& { return l.field; }, value); \
    }

namespace api {

// ---- Which values a setter takes. It may change the value first: `bool accepts(double& value)`.

inline bool any(const auto&) {
    return true;
}
template <auto least>
bool atLeast(const auto& value) {
    return value >= least;
}
template <auto least, auto most>
bool within(const auto& value) {
    return value >= least && value <= most;
}

/// A value as programs get it. What is too large for an int becomes the largest one.
template <class To, class From>
To as(From value) {
    if constexpr (std::is_same_v<To, int> && std::is_floating_point_v<From>)
        return static_cast<int>(
            std::clamp<double>(value, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
    return static_cast<To>(value);
}

// ---- Setting a value

/// `Field` finds the value in the record: a function, so that it reaches into the records of which a look is made up.
template <class Record, class T>
class ValueChange final : public qxHearthBase::ModelCommand<ValueChange<Record, T>> {
 public:
    using Field = T& (*)(Record&);
    ValueChange(qxUndo::Group* group, Record* record, Field field, const T& value)
        : qxHearthBase::ModelCommand<ValueChange>(group),
          m_record(this, record),
          m_field(field),
          m_other(value) {}
    bool apply() override { return swap(); }
    bool undo() override { return swap(); }

 private:
    bool swap() {
        std::swap(m_field(*m_record), m_other);
        announceChange(m_record.get());
        return true;
    }

    qxHearthBase::Touched<Record> m_record;
    Field m_field;
    T m_other;  ///< the new value before the change, the old one after it
};

/// kInvalidArgument for what is no number. Numbers too large for the field become its largest.
template <class Record, class Field, class Value>
VoStatusCode setValue(Record* record, Field field, const Value& value) {
    using T = std::remove_reference_t<decltype(field(*record))>;
    T wanted;
    if constexpr (std::is_floating_point_v<Value>) {
        if (!std::isfinite(value)) return kInvalidArgument;
        constexpr Value lowest = std::numeric_limits<T>::lowest(), most = std::numeric_limits<T>::max();
        wanted = static_cast<T>(std::clamp(value, lowest, most));
    } else {
        wanted = static_cast<T>(value);
    }
    if (wanted != field(*record)) qxHearthBase::runCommand<ValueChange<Record, T>>(record, field, wanted);
    return kSuccess;
}

}  // namespace api
