// Where curves in the plane meet, for as long as somebody may ask again: users cut regions out one by one, and each trim looks at the same
// curves. Whoever asks for a curve that has changed asks for another one, so nothing here can be outdated.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>

namespace uvnet {

/// One curve touches another, or crosses it and comes back at once, as it was fitted. Parameters on both.
struct Pressed {
    struct {
        double from, at, to;  ///< a closed curve may run from `from` over its joint, which is `at`
    } onFirst, onSecond;
};

struct Meetings {
    std::vector<double> onFirst, onSecond;                ///< parameters
    bool areSomeLong = false;                             ///< the curves run along each other
    std::vector<std::pair<double, double>> touches = {};  ///< on both, where they all but meet
    std::vector<Pressed> pressed = {};
};

/// The latest ones. Threads may share it.
class KnownMeetings {
 public:
    explicit KnownMeetings(size_t most = 1 << 15) : m_most(most) {}

    /// By a number for all that they depend on (shapes/fingerprint.h).
    template <class Find>
    std::shared_ptr<const Meetings> get(uint64_t of, Find find) {
        if (auto known = look(of)) return known;
        auto found = std::make_shared<const Meetings>(find());
        keep(of, found);
        return found;
    }

 private:
    using All = std::unordered_map<uint64_t, std::shared_ptr<const Meetings>>;

    std::shared_ptr<const Meetings> look(uint64_t of) {
        const std::lock_guard lock(m_mutex);
        if (const auto its = m_recent.find(of); its != m_recent.end()) return its->second;
        auto older = m_older.extract(of);
        return older ? m_recent.insert(std::move(older)).position->second : nullptr;
    }
    void keep(uint64_t of, std::shared_ptr<const Meetings> found) {
        const std::lock_guard lock(m_mutex);
        if (m_recent.size() >= m_most / 2) m_older = std::exchange(m_recent, {});
        m_recent.emplace(of, std::move(found));
    }

    const size_t m_most;
    std::mutex m_mutex;
    All m_recent, m_older;  ///< asked for since the last change of these, and before
};

}  // namespace uvnet
