// What the last run of a command has worked out, by the fingerprint of what that was made of (shapes/fingerprint.h). Where nothing of that
// has changed, it isn't worked out again.
//
//     const auto sections = cutBefore.get(Fingerprint::of(surface, plane), [&] { return cut(surface, plane); });
//     ...
//     cutBefore.endRun();
//
// A field of the command, `ByHand`: after a file was read all is made once more.
#pragma once
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <utility>

template <class Made>
class Remembered {
 public:
    using OnlySparesWork = void;  ///< undo needn't bring it back
    using Kept = std::shared_ptr<const Made>;

    template <class Make>
    Kept get(uint64_t of, Make make) {
        Kept& now = m_now[of];
        if (now) return now;
        const auto known = m_known->find(of);
        return now = known != m_known->end() ? known->second : std::make_shared<const Made>(make());
    }
    /// It doesn't have to be made.
    bool knows(uint64_t of) const { return m_known->contains(of); }
    /// Forgets what nobody has asked for in this run.
    void endRun() { m_known = std::make_shared<const All>(std::exchange(m_now, {})); }

    bool operator==(const Remembered&) const { return true; }  // no two records differ by it

 private:
    using All = std::unordered_map<uint64_t, Kept>;
    std::shared_ptr<const All> m_known =
        std::make_shared<const All>();  ///< undo copies commands with each run
    All m_now;
};
