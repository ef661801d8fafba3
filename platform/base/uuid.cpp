#include "base/uuid.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdio>
#include <system_error>

namespace qxOS {

Uuid::Uuid(std::string_view text) {
    if (text.size() != 36) return;
    std::array<uint32_t, 4> words{};
    int digits = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (i == 8 || i == 13 || i == 18 || i == 23) {
            if (c != '-') return;
            continue;
        }
        const int digit = c >= '0' && c <= '9'   ? c - '0'
                          : c >= 'a' && c <= 'f' ? c - 'a' + 10
                          : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                                 : -1;
        if (digit < 0) return;
        uint32_t& word = words[static_cast<size_t>(digits++ / 8)];
        word = word << 4 | static_cast<uint32_t>(digit);
    }
    m_words = words;
}

// The system's generator: it has no state in this process that a fork could duplicate.
Uuid Uuid::generate() {
    Uuid uuid;
    while (getrandom(uuid.m_words.data(), sizeof uuid.m_words, 0) != sizeof uuid.m_words)
        if (errno != EINTR) throw std::system_error(errno, std::generic_category(), "random numbers");
    // The marks of a random identifier: version 4, variant 1.
    uuid.m_words[1] = (uuid.m_words[1] & 0xFFFF0FFF) | 0x00004000;
    uuid.m_words[2] = (uuid.m_words[2] & 0x3FFFFFFF) | 0x80000000;
    return uuid;
}

int Uuid::compare(const Uuid& other) const {
    const auto order = *this <=> other;
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

std::string Uuid::asString() const {
    char text[37];
    std::snprintf(text, sizeof text, "%08x-%04x-%04x-%04x-%04x%08x", m_words[0], m_words[1] >> 16,
                  m_words[1] & 0xFFFF, m_words[2] >> 16, m_words[2] & 0xFFFF, m_words[3]);
    return text;
}

size_t Uuid::hash() const {
    const uint64_t high = uint64_t{m_words[0]} << 32 | m_words[1];
    const uint64_t low = uint64_t{m_words[2]} << 32 | m_words[3];
    return (high ^ low * 0x9E3779B97F4A7C15) * 0xBF58476D1CE4E5B9 >> 7;
}

}  // namespace qxOS
