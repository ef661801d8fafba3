// A number for all that something is made of: where it is the same, the result is, too.
#pragma once
#include <bit>
#include <concepts>
#include <cstdint>
#include <span>

struct zq_face;
struct zq_spline;
struct zq_surface;

class Fingerprint {
 public:
    template <class T>
    requires std::integral<T> || std::is_enum_v<T>
    void add(T number) { mix(static_cast<uint64_t>(number)); }
    void add(double number) { mix(std::bit_cast<uint64_t>(number)); }
    void add(const void* thing) { mix(reinterpret_cast<uintptr_t>(thing)); }
    void add(std::span<const double> numbers);
    // Null counts, too.
    void add(const zq_spline* curve);
    void add(const zq_surface* surface);
    /// All of the ring: where they end, and not what they lie on.
    void add(const zq_face* faces);

    /// Several at once.
    template <class... Parts>
    static uint64_t of(const Parts&... parts) {
        Fingerprint all;
        (all.add(parts), ...);
        return all.m_value;
    }
    uint64_t value() const { return m_value; }

 private:
    void mix(uint64_t number) {
        m_value = (m_value ^ number) * 0x9E3779B97F4A7C15U;
        m_value ^= m_value >> 32;
    }
    uint64_t m_value = 1;
};
