// Identifiers that stay unique across machines and sessions.
#pragma once
#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace qxOS {

class Uuid {
 public:
    /// All zero: no identifier.
    constexpr Uuid() = default;
    constexpr Uuid(uint32_t a, uint32_t b, uint32_t c, uint32_t d) : m_words{a, b, c, d} {}
    constexpr explicit Uuid(const std::array<uint32_t, 4>& words) : m_words(words) {}
    /// From the text form; any other text gives the zero identifier.
    explicit Uuid(std::string_view text);

    /// A fresh random identifier, whatever threads and forked processes make at the same time.
    static Uuid generate();

    bool valid() const { return *this != Uuid(); }
    /// Negative, 0 or positive, as this one sorts before, with or after the other.
    int compare(const Uuid& other) const;
    /// Five groups of hexadecimal digits: "0123abcd-4567-89ab-cdef-0123456789ab".
    std::string asString() const;
    constexpr const std::array<uint32_t, 4>& get() const { return m_words; }
    size_t hash() const;

    friend constexpr auto operator<=>(const Uuid&, const Uuid&) = default;

 private:
    std::array<uint32_t, 4> m_words{};
};

}  // namespace qxOS

template <>
struct std::hash<qxOS::Uuid> {
    size_t operator()(const qxOS::Uuid& uuid) const { return uuid.hash(); }
};
