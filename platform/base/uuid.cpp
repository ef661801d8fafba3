#include "base/uuid.h"

#include <pthread.h>
#include <sys/random.h>

#include <algorithm>
#include <atomic>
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

namespace {

constinit std::atomic<unsigned> forks{0};

/// Random words of the system, fetched a page at a time. A forked process doesn't use up what its parent had left.
class RandomWords {
 public:
    void take(std::array<uint32_t, 4>& words) {
        static const int watching = pthread_atfork(nullptr, nullptr, [] { ++forks; });
        (void)watching;
        if (m_left < words.size() || m_fork != forks) refill();
        m_left -= words.size();
        std::copy_n(m_words.begin() + static_cast<std::ptrdiff_t>(m_left), words.size(), words.begin());
    }

 private:
    void refill() {
        m_fork = forks;
        auto* bytes = reinterpret_cast<char*>(m_words.data());
        for (size_t done = 0; done < sizeof m_words;) {
            const ssize_t got = getrandom(bytes + done, sizeof m_words - done, 0);
            if (got < 0 && errno != EINTR)
                throw std::system_error(errno, std::generic_category(), "random numbers");
            if (got > 0) done += static_cast<size_t>(got);
        }
        m_left = m_words.size();
    }

    std::array<uint32_t, 256> m_words;
    size_t m_left = 0;
    unsigned m_fork = 0;
};

}  // namespace

Uuid Uuid::generate() {
    thread_local RandomWords random;
    Uuid uuid;
    random.take(uuid.m_words);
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
