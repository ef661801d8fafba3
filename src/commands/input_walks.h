// How what stands in inputs.h is found in lists of fields: at the top, in records, and in lists of records.
#pragma once
#include <algorithm>
#include <any>
#include <concepts>
#include <string>
#include <utility>
#include <vector>

#include "commands/inputs.h"

namespace command_fields {

/// May hold things, as far as its type tells.
template <class T>
constexpr bool mayHoldThings() {
    if constexpr (isThing<T>)
        return true;
    else if constexpr (requires { typename T::value_type; })
        return !std::same_as<T, std::string> && mayHoldThings<typename T::value_type>();
    else
        return qx::Described<T>;
}

enum class Holds { Any, Inputs, Results };

/// It has inputs or results, or consists of records that have some. What else such a record knows belongs to them, and is no setting.
template <class T, Holds what = Holds::Any>
bool holdsThings() {
    if constexpr (!mayHoldThings<T>()) {
        return false;
    } else if constexpr (isThing<T>) {
        return what == Holds::Any || isInput<T> == (what == Holds::Inputs);
    } else if constexpr (requires { typename T::value_type; }) {
        return holdsThings<typename T::value_type, what>();
    } else {
        static const bool holdsAny = [] {
            bool isAny = false;
            T record;
            qx::eachField(
                record, [&]<class Field>(Field&, const qx::Field&) { isAny |= holdsThings<Field, what>(); });
            return isAny;
        }();
        return holdsAny;
    }
}

/// Calls `visit` with each Input and Output, also with those of records, and of lists of records.
template <class Field, class Visit>
void eachThing(Field& field, Visit& visit) {
    if constexpr (isThing<Field>) {
        visit(field);
    } else if constexpr (mayHoldThings<Field>()) {
        if (!holdsThings<Field>()) return;
        if constexpr (requires { field.begin(); }) {
            for (auto& each : field) eachThing(each, visit);
        } else if constexpr (requires { typename Field::value_type; }) {
            if (field) eachThing(*field, visit);
        } else {
            qx::eachField(field, [&](auto& inner, const qx::Field&) { eachThing(inner, visit); });
        }
    }
}

template <class Record, class Visit>
void eachThingOf(Record& record, Visit visit) {
    qx::eachField(record, [&](auto& field, const qx::Field&) { eachThing(field, visit); });
}

/// Also in what settings are compared without.
template <class T>
bool isAlike(const T& a, const T& b) {
    if constexpr (std::is_array_v<T> || (requires {
                      typename T::value_type;
                      a.begin();
                  })) {
        return std::equal(std::begin(a), std::end(a), std::begin(b), std::end(b),
                          [](const auto& one, const auto& other) { return isAlike(one, other); });
    } else if constexpr (qx::Described<T>) {
        bool isSame = true;
        qx::eachField(const_cast<T&>(a), [&](const auto& field, const qx::Field&) {
            isSame = isSame && isAlike(field, qx::field_detail::twin(field, a, b));
        });
        return isSame;
    } else {
        return a == b;
    }
}

/// Behind a list or an optional input whose things may go: the others stay, and the command with them. What belongs to a thing that has
/// gone goes as well; its results become nobody's.
struct MayGoType {
    constexpr void addTo(qx::Field&) const {}
};

/// Whether one of the record's things `isMeant`, but for those that may go without it.
template <class IsMeant>
struct Naming {
    IsMeant& isMeant;
    bool isAny = false;

    template <class T, class... Abouts>
    void operator()(qx::FieldName, T& field, const Abouts&...) {
        if constexpr (!qx::isByHand<Abouts...> && !(std::same_as<Abouts, MayGoType> || ...)) look(field);
    }
    template <class T>
    void look(T& field) {
        if constexpr (isThing<T>) {
            isAny = isAny || isMeant(field);
        } else if constexpr (mayHoldThings<T>()) {
            if (!holdsThings<T>()) return;
            if constexpr (requires { field.begin(); })
                for (auto& each : field) look(each);
            else if constexpr (requires { typename T::value_type; })
                field ? look(*field) : void();
            else
                qx::walkFields(*this, field);
        }
    }
};

/// What a command reads and makes.
struct Things {
    std::vector<CommandThing> constructors, targets;
    template <class T>
    void operator()(const Input<T>& input) {
        constructors.push_back(namedBy(input));
    }
    template <class T>
    void operator()(const Output<T>& output) {
        targets.push_back(output.value);
    }
    /// Who reads a cage changes it.
    void operator()(const Input<qxDMD::CageParts>& input) {
        constructors.push_back(input.value);
        targets.push_back(input.value);
    }
    /// What it reads and changes in place.
    template <class Whose>
    void changes(const Whose& whose) {
        if constexpr (std::same_as<Whose, MO_Curve_on_Surface*>)
            targets.push_back(whose);
        else
            targets.push_back(nodeOf(whose));
    }
};

/// What has left a command's lists, with the places where it stood.
struct TakenOut {
    struct Part {
        size_t list, place;  ///< which of the lists that the record still has, counted as they are walked
        std::any value;
    };
    std::vector<Part> parts;
    Things things;  ///< that these name
};

/// Takes a walk to the lists of records within a field.
template <class Walk, class T>
void walkInside(Walk& walk, T& field) {
    if constexpr (!isThing<T> && mayHoldThings<T>()) {
        if (!holdsThings<T>()) return;
        if constexpr (requires { field.begin(); })
            for (auto& each : field) walkInside(walk, each);
        else if constexpr (requires { typename T::value_type; })
            field ? walkInside(walk, *field) : void();
        else
            qx::walkFields(walk, field);
    }
}

/// Finds out whether a record, or one that it has, keeps anything by hand that does more than to spare it work.
struct KeepingByHand {
    bool isAny = false;

    template <class T, class... Abouts>
    void operator()(qx::FieldName, T& field, const Abouts&...) {
        if constexpr (qx::isByHand<Abouts...>) isAny = isAny || !requires {
                typename T::OnlySparesWork;
            };
        else if (!isAny)
            walkInside(*this, field);
    }
};

/// Goes through the fields with things that may go, in the record and in those that it has.
template <class IsGone>
class LettingGo {
 public:
    explicit LettingGo(IsGone isGone, TakenOut* taken = nullptr) : m_isGone(isGone), m_taken(taken) {}
    bool hasLetGo = false, mayLetGo = false;

    template <class T, class... Abouts>
    void operator()(qx::FieldName, T& field, const Abouts&... abouts) {
        if constexpr ((std::same_as<Abouts, MayGoType> || ...)) {
            mayLetGo = true;
            size_t place = 0;
            if constexpr (requires { field.begin(); })
                hasLetGo |= std::erase_if(field, [&](auto& each) { return goes(each, place++); }) > 0;
            else if (field && goes(*field, place))
                field.reset(), hasLetGo = true;
            ++m_list;
        }
        if constexpr (!qx::isByHand<Abouts...>) walkInside(*this, field);
    }

 private:
    template <class T>
    bool goes(T& field, size_t place) {
        Naming<IsGone> naming{m_isGone};
        naming.look(field);
        if (naming.isAny && m_taken) {
            m_taken->parts.push_back({m_list, place, field});
            eachThing(field, m_taken->things);
        }
        return naming.isAny;
    }
    IsGone m_isGone;
    TakenOut* m_taken;
    size_t m_list = 0;
};

/// The way back.
class PuttingBack {
 public:
    explicit PuttingBack(const TakenOut& taken) : m_taken(taken) {}

    template <class T, class... Abouts>
    void operator()(qx::FieldName, T& field, const Abouts&... abouts) {
        constexpr bool mayGo = (std::same_as<Abouts, MayGoType> || ...);
        const size_t list = m_list;
        if constexpr (mayGo) ++m_list;
        if constexpr (!qx::isByHand<Abouts...>) walkInside(*this, field);
        if constexpr (mayGo)
            for (const TakenOut::Part& part : m_taken.parts)
                if (part.list == list) put(field, part);
    }

 private:
    template <class T>
    static void put(T& field, const TakenOut::Part& part) {
        const auto* value = std::any_cast<typename T::value_type>(&part.value);
        if (!value) return;
        if constexpr (requires { field.begin(); })
            field.insert(field.begin() + std::min(part.place, field.size()), *value);
        else
            field = *value;
    }
    const TakenOut& m_taken;
    size_t m_list = 0;
};

/// Behind a field that says something of the input in its record alone: with another one it is as in a new record.
struct OfThisOneType {
    constexpr void addTo(qx::Field&) const {}
};

/// Takes out what `isGone(thing)`, with all that belongs to it. False where there is nothing that may go.
template <class Record, class IsGone>
bool letGo(Record& record, IsGone isGone, TakenOut* taken = nullptr) {
    LettingGo<IsGone> all(isGone, taken);
    qx::walkFields(all, record);
    return all.hasLetGo;
}
template <class Record>
bool mayLetGo(Record& record) {
    LettingGo all([](const auto&) { return false; });
    qx::walkFields(all, record);
    return all.mayLetGo;
}

/// Some inputs have results in their records.
template <class Record>
bool haveResults(Record& record) {
    bool isAny = false;
    qx::eachField(record, [&]<class T>(T&, const qx::Field&) {
        isAny |= holdsThings<T, Holds::Inputs>() && holdsThings<T, Holds::Results>();
    });
    return isAny;
}

/// For kinds that read branches: what lies below their nodes, but for what they make.
void addParts(const MO_Command& command, Things& things);

}  // namespace command_fields

inline constexpr command_fields::MayGoType MayGo;
inline constexpr command_fields::OfThisOneType OfThisOne;
