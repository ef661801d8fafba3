// What a packet can hold, and how a record's fields map to it.
#pragma once
#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/fields.h"

/// The mark before each item of a packet. An array of values is marked with the value's mark plus `Array`.
enum class ioItem : uint8_t {
    // `ioItemOf` computes with these numbers: from Int8 to UInt64 the sizes grow and signed and
    // unsigned take turns. An entry put between them would break that.
    Bool = 1,
    Int8,
    UInt8,
    Int16,
    UInt16,
    Int32,
    UInt32,
    Int64,
    UInt64,
    Float,
    Double,
    Text = 16,
    Reference,
    SubPacket,
    Chunk,
    // Larger than each mark above, so that the sum still tells the value's mark: an array of Float
    // is 10 + 32 = 42.
    Array = 32
};

template <class T>
concept ioValue = std::is_arithmetic_v<T> && sizeof(T) <= 8;

template <ioValue T>
constexpr ioItem ioItemOf() {
    if constexpr (std::same_as<T, bool>) return ioItem::Bool;
    if constexpr (std::is_floating_point_v<T>) return sizeof(T) == 4 ? ioItem::Float : ioItem::Double;
    // The distance from Int8 to the signed type of this size. For uint16_t that is 2, and 1 more
    // for unsigned: 2 + 2 + 1 = 5, UInt16. Plain char becomes Int8 or UInt8, as the platform has
    // it.
    constexpr int size = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 2 : sizeof(T) == 4 ? 4 : 6;
    return static_cast<ioItem>(static_cast<int>(ioItem::Int8) + size + (std::is_unsigned_v<T> ? 1 : 0));
}

/// The values by the names that readers and writers know them under.
#define IO_VALUES(each)                                                                                      \
    each(Bool, bool) each(Char, char) each(UChar, unsigned char) each(Short, int16_t) each(UShort, uint16_t) \
        each(Int, int32_t) each(UInt, uint32_t) each(Int64, int64_t) each(UInt64, uint64_t)                  \
            each(Float, float) each(Double, double)

namespace io_detail {

/// Numbers in a row, such as points, matrices and `std::array<double, 16>`.
template <class T>
concept Row = std::is_trivially_copyable_v<T> && requires(T& row) {
    { *row.data() } -> std::convertible_to<double>;
    requires ioValue<std::remove_cvref_t<decltype(*row.data())>>;
    requires sizeof(T) % sizeof(*row.data()) == 0;
};
template <class T>
using RowValue = std::remove_cvref_t<decltype(*std::declval<T&>().data())>;

template <class T>
struct IsVector : std::false_type {};
template <class T>
struct IsVector<std::vector<T>> : std::true_type {};
template <class T>
struct IsUnique : std::false_type {};
template <class T>
struct IsUnique<std::unique_ptr<T>> : std::true_type {};

/// What has a list of fields.
template <class T>
concept Record = std::is_class_v<T> && !Row<T> && !IsVector<T>::value && !IsUnique<T>::value &&
                 !std::same_as<T, std::string>;

/// Bytes that one takes up in a packet.
template <class T>
inline constexpr size_t leastSize = Record<T> ? 9 : 2;

template <class... Fields>
inline constexpr bool startsWithName = false;
// Matches a literal such as "x", which is a const char (&)[2]. A const char* or a std::string
// leaves it false.
template <size_t size, class... Rest>
inline constexpr bool startsWithName<const char (&)[size], Rest...> = true;

// Picks the call of `io` by the field's type, at compile time. Text has to be tested before
// pointers, or a char* would be taken for a reference to an object.
template <class Io, class T>
void walk(Io& io, T& field) {
    if constexpr (ioValue<T>) {
        io.value(field);
    } else if constexpr (std::is_enum_v<T>) {
        // `io` gets a copy of the number, so a reader has to put it back into the field.
        auto number = static_cast<std::underlying_type_t<T>>(field);
        io.value(number);
        if constexpr (Io::isReading) field = static_cast<T>(number);
    } else if constexpr (std::same_as<T, std::string> || std::same_as<T, char*>) {
        io.text(field);
    } else if constexpr (std::is_pointer_v<T>) {
        io.reference(field);
    } else if constexpr (IsUnique<T>::value) {
        io.owned(field);
    } else if constexpr (IsVector<T>::value) {
        using Element = typename T::value_type;
        // Its elements are packed bits, so there is no bool that a reference could name.
        static_assert(!std::same_as<Element, bool>, "std::vector<bool> has no fields to read into");
        if constexpr (ioValue<Element>)
            io.values(field);
        else if constexpr (Row<Element>)
            io.rows(field);
        else
            io.items(field);
    } else if constexpr (std::is_array_v<T>) {
        // Numbers go as one block, anything else element by element: an int[3][4] becomes three
        // arrays of four.
        if constexpr (ioValue<std::remove_extent_t<T>>)
            io.array(field, std::size(field));
        else
            for (auto& element : field) walk(io, element);
    } else if constexpr (Row<T>) {
        // The count follows from the size: sixteen doubles are 128 / 8 = 16.
        io.array(field.data(), sizeof(T) / sizeof(RowValue<T>));
    } else {
        static_assert(Record<T>, "no packet can hold this type");
        // Even before its first field a record takes 9 bytes when written, a mark and a 64-bit
        // length. That is the 9 in `leastSize`.
        io.startSubPacket();
        io.walkRecord(io, field);
        io.endSubPacket();
    }
}

template <class Io, class T>
void walkField(Io& io, T& field, const qx::Field& about) {
    // A field that isn't stored leaves no trace: neither its version nor its value reaches `io`.
    if (!about.stored) return;
    io.enterVersion(io, about.since);
    if constexpr (Io::isReading && qx::HoldsNumbers<T>) {
        // What the field held before the read is saved here, because `walk` overwrites it and
        // `repairValue` wants it afterwards.
        T standard;
        qx::copyValue(field, standard);
        walk(io, field);
        qx::repairValue(field, about, standard);
    } else {
        walk(io, field);
    }
}

}  // namespace io_detail
