// A record's fields, written down once, right below the record:
//
//     struct ExtrudeOptions {
//         int32_t degree = 3;
//         bool caps = true;
//         Dag_node* result = nullptr;
//         double distance = 1;
//     };
//
//     template <class Io>
//     void fields(Io& io, ExtrudeOptions& o) {
//         io("degree", o.degree, Range(1, 9));
//         io("caps", o.caps);
//         io("result", o.result, ByHand);
//         io("distance", o.distance, Since(2));
//     }
//
// The list serves all that goes through the fields: the operations below, packets (`io(options)`, packets/packets.h), and
// undoable edits (`change`, application/change.h). docs/fields.md tells how to add a field.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <limits>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

namespace qx {

inline constexpr int kNoCode = -1;

/// What a list says about a field.
struct Field {
    const char* name;
    const char* label = nullptr;  ///< what the user reads; null: there is none
    int code = kNoCode;           ///< the number that programs know it by
    int since = 1;                ///< the version of the record that brought it
    double least = -std::numeric_limits<double>::infinity();
    double most = std::numeric_limits<double>::infinity();
    bool stored = true, copied = true, compared = true;

    template <class... Abouts>
    constexpr explicit Field(const char* fieldName, const Abouts&... abouts) : name(fieldName) {
        static_assert(
            (requires(Field & field) { abouts.addTo(field); } && ...),
            "behind a field's name and place stand Range, Since, Label and their like (base/fields.h)");
        (abouts.addTo(*this), ...);
    }
};

/// A field's name, always a literal.
class FieldName {
 public:
    template <size_t size>
    consteval FieldName(const char (&name)[size]) : m_name(name) {}
    constexpr operator const char*() const { return m_name; }

 private:
    const char* m_name;
};

}  // namespace qx

// ---- What can be said behind a field

/// The numbers that make sense, both ends included. An enumeration is held to its enumerators.
struct Range {
    template <class From, class To>
    constexpr Range(From from, To to) : least(static_cast<double>(from)), most(static_cast<double>(to)) {}
    constexpr void addTo(qx::Field& field) const { field.least = least, field.most = most; }
    double least, most;
};
struct AtLeast {
    constexpr explicit AtLeast(double from) : least(from) {}
    constexpr void addTo(qx::Field& field) const { field.least = least; }
    double least;
};

/// The version of the record that brought the field: 2 for the first that are added once files exist, and so on. Files
/// keep the list's order, so newer fields stand behind older ones.
struct Since {
    constexpr explicit Since(int v) : version(v) {}
    constexpr void addTo(qx::Field& field) const { field.since = version; }
    int version;
};

/// The number by which programs ask for the field, and the text by which users know it.
struct Code {
    constexpr explicit Code(int c) : code(c) {}
    constexpr void addTo(qx::Field& field) const { field.code = code; }
    int code;
};
struct Label {
    constexpr explicit Label(qx::FieldName l) : label(l) {}
    constexpr void addTo(qx::Field& field) const { field.label = label; }
    const char* label;
};

/// What is told after `change`, undo and redo, in place of the record's `announceChange`: a `void f(Record*)`.
template <class Record>
struct Announce {
    constexpr explicit Announce(void (*f)(Record*)) : tell(f) {}
    constexpr void addTo(qx::Field&) const {}
    void (*tell)(Record*);
};

/// Each record has its own, such as a name.
struct NotCopiedType {
    constexpr void addTo(qx::Field& field) const { field.copied = field.compared = false; }
};
inline constexpr NotCopiedType NotCopied;
/// Of this session only.
struct NotStoredType {
    constexpr void addTo(qx::Field& field) const { field.stored = false; }
};
inline constexpr NotStoredType NotStored;
/// Nothing that walks the list touches the field: what the record owns, or what it is tied to. The row says that this is meant.
struct ByHandType {};
inline constexpr ByHandType ByHand;

namespace qx {

template <class... Abouts>
inline constexpr bool isByHand = (std::is_same_v<Abouts, ByHandType> || ...);

/// Hands `io` the record's list, be it a function beside the record or a member.
template <class Io, class Record>
void walkFields(Io& io, Record& record) {
    if constexpr (requires { record.fields(io); })
        record.fields(io);
    else
        fields(io, record);
}

namespace field_detail {

template <class Visit>
struct Walk {
    Visit& visit;

    template <class T, class... Abouts>
    void operator()(FieldName name, T& field, const Abouts&... abouts) {
        if constexpr (!isByHand<Abouts...>) visit(field, Field(name, abouts...));
    }
};
struct AnyWalk {
    template <class... Anything>
    void operator()(Anything&&...);
};

}  // namespace field_detail

/// Has a list of fields.
template <class T>
concept Described = std::is_class_v<T> &&(
    requires(T& record, field_detail::AnyWalk& io) { record.fields(io); } ||
    requires(T & record, field_detail::AnyWalk& io) { fields(io, record); });

// ---- What can be done with every list. Fields by hand take no part in any of it.

/// Calls `visit(value, about)` with each field and what the list says about it. The function is one for all types:
/// `[](auto& value, const qx::Field& about) { ... }`.
template <class Record, class Visit>
void eachField(Record& record, Visit visit) {
    field_detail::Walk<Visit> walk{visit};
    walkFields(walk, record);
}

/// The same with the field of that name or code. False when there is none.
template <Described Record, class Visit>
bool findField(Record& record, std::string_view name, Visit visit);
template <Described Record, class Visit>
bool findField(Record& record, int code, Visit visit);

/// Leaves alone what each record has for itself.
template <Described Record>
void copyFields(const Record& from, Record& to);

/// The name of the first field in which two records differ; null when they are alike.
template <Described Record>
const char* differingField(const Record& a, const Record& b);

/// Several records in a row.
template <class T>
concept DescribedRow = requires(T& row) {
    row.begin();
    requires Described<typename T::value_type>;
};

/// Brings each number to the nearer end of its range. What is no number, and an enumeration without such an enumerator,
/// becomes what the standard record has. For records that come from outside.
template <Described Record>
void repairFields(Record& record, const Record& standard = Record());

/// "degree 3, caps true, centre (0 1.5 2)": for reports and tests.
template <Described Record>
std::string printFields(const Record& record);

namespace field_detail {

template <class T>
constexpr bool holdsNumbers() {
    if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) return !std::is_same_v<T, bool>;
    if constexpr (std::is_array_v<T>) return holdsNumbers<std::remove_extent_t<T>>();
    if constexpr (std::is_class_v<T> && !std::is_same_v<T, std::string> && !Described<T>)
        if constexpr (requires(T & row) { *row.data(); })
            return holdsNumbers<std::remove_cvref_t<decltype(*std::declval<T&>().data())>>();
    return false;
}

}  // namespace field_detail

// ---- The same with one value, for walks of other kinds

/// Numbers, and what is made of nothing else: points, arrays, vectors.
template <class T>
concept HoldsNumbers = field_detail::holdsNumbers<std::remove_cv_t<T>>();

template <class T>
void copyValue(const T& from, T& to) {
    static_assert(!std::is_same_v<T, char*>, "a text that is copied with its record has to be a std::string");
    if constexpr (std::is_array_v<T>)
        for (size_t i = 0; i < std::size(from); ++i) copyValue(from[i], to[i]);
    else
        to = from;
}

template <class T>
bool isSameValue(const T& a, const T& b) {
    if constexpr (std::is_array_v<T>) {
        for (size_t i = 0; i < std::size(a); ++i)
            if (!isSameValue(a[i], b[i])) return false;
        return true;
    } else if constexpr (Described<T>) {
        return !differingField(a, b);
    } else {
        return a == b;
    }
}

template <class T>
void repairValue(T& value, const Field& about, const T& standard) {
    if constexpr (std::is_enum_v<T>) {
        const auto number = static_cast<double>(value);
        if (number < about.least || number > about.most) value = standard;
    } else if constexpr (std::is_arithmetic_v<T>) {
        if constexpr (std::is_floating_point_v<T>)
            if (!std::isfinite(value)) value = standard;
        if (static_cast<double>(value) < about.least) value = static_cast<T>(about.least);
        if (static_cast<double>(value) > about.most) value = static_cast<T>(about.most);
    } else if constexpr (std::is_array_v<T>) {
        for (size_t i = 0; i < std::size(value); ++i) repairValue(value[i], about, standard[i]);
    } else if constexpr (requires { value.resize(0); }) {
        for (auto& each : value) repairValue(each, about, std::remove_cvref_t<decltype(each)>());
    } else {
        for (size_t i = 0; i < sizeof(value) / sizeof(*value.data()); ++i)
            repairValue(value.data()[i], about, standard.data()[i]);
    }
}

// ---- How it is done

namespace field_detail {

/// What stands at the same place of `other` as `field` does in `record`.
template <class T, class Record>
const T& twin(const T& field, const Record& record, const Record& other) {
    const auto place = reinterpret_cast<const char*>(&field) - reinterpret_cast<const char*>(&record);
    return *reinterpret_cast<const T*>(reinterpret_cast<const char*>(&other) + place);
}

template <class Record, class Matches, class Visit>
bool findFirst(Record& record, Matches matches, Visit& visit) {
    bool isFound = false;
    eachField(record, [&](auto& field, const Field& about) {
        if (isFound || !matches(about)) return;
        isFound = true;
        visit(field, about);
    });
    return isFound;
}

void printPlain(std::string& to, bool value);
void printPlain(std::string& to, int64_t value);
void printPlain(std::string& to, uint64_t value);
void printPlain(std::string& to, double value);
void printPlain(std::string& to, const std::string& value);

template <class T>
void printValue(std::string& to, const T& value) {
    if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, std::string>) {
        printPlain(to, value);
    } else if constexpr (std::is_enum_v<T>) {
        printValue(to, static_cast<std::underlying_type_t<T>>(value));
    } else if constexpr (std::is_floating_point_v<T>) {
        printPlain(to, double{value});
    } else if constexpr (std::is_integral_v<T>) {
        printPlain(to, static_cast<std::conditional_t<std::is_signed_v<T>, int64_t, uint64_t>>(value));
    } else if constexpr (Described<T>) {
        to += '(' + printFields(value) + ')';
    } else if constexpr (requires { std::begin(value); }) {
        to += '(';
        for (bool isFirst = true; const auto& each : value) {
            if (!std::exchange(isFirst, false)) to += ' ';
            printValue(to, each);
        }
        to += ')';
    } else if constexpr (requires { *value.data(); }) {
        std::array<std::remove_cvref_t<decltype(*value.data())>, sizeof(value) / sizeof(*value.data())> row;
        std::copy_n(value.data(), row.size(), row.begin());
        printValue(to, row);
    } else {
        to += '?';  // a pointer says nothing to a reader
    }
}

}  // namespace field_detail

template <Described Record, class Visit>
bool findField(Record& record, std::string_view name, Visit visit) {
    return field_detail::findFirst(
        record, [&](const Field& about) { return name == about.name; }, visit);
}
template <Described Record, class Visit>
bool findField(Record& record, int code, Visit visit) {
    return field_detail::findFirst(
        record, [&](const Field& about) { return code != kNoCode && code == about.code; }, visit);
}

template <Described Record>
void copyFields(const Record& from, Record& to) {
    eachField(to, [&](auto& field, const Field& about) {
        if (about.copied) copyValue(field_detail::twin(field, to, from), field);
    });
}

// The walks below only look: a list takes its record as one that can be written to.

template <Described Record>
const char* differingField(const Record& a, const Record& b) {
    const char* found = nullptr;
    eachField(const_cast<Record&>(a), [&](const auto& field, const Field& about) {
        if (!found && about.compared && !isSameValue(field, field_detail::twin(field, a, b)))
            found = about.name;
    });
    return found;
}

template <Described Record>
void repairFields(Record& record, const Record& standard) {
    eachField(record, [&](auto& field, const Field& about) {
        const auto& standing = field_detail::twin(field, record, standard);
        if constexpr (Described<std::remove_cvref_t<decltype(field)>>)
            repairFields(field, standing);
        else if constexpr (DescribedRow<std::remove_cvref_t<decltype(field)>>)
            for (auto& each : field) repairFields(each);
        else if constexpr (HoldsNumbers<std::remove_cvref_t<decltype(field)>>)
            repairValue(field, about, standing);
    });
}

template <Described Record>
std::string printFields(const Record& record) {
    std::string text;
    eachField(const_cast<Record&>(record), [&](const auto& field, const Field& about) {
        if (!text.empty()) text += ", ";
        text += about.name;
        text += ' ';
        field_detail::printValue(text, field);
    });
    return text;
}

}  // namespace qx
