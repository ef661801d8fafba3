// What a command has noted in the world goes along when all that it reads moves as one. Things may also move one by one, as when they leave
// a turned group: the note stays while they lie to each other in a new way, and is where it belongs once they lie as they did before.
#pragma once
#include <optional>
#include <vector>

#include "base/linear/matrix.h"
#include "packets/packets.h"

/// How they lay before some of them moved alone, the last time last.
template <class Place>
class FormerArrangements {
 public:
    using Places = std::vector<Place>;

    /// What brings the note to where it belongs now; nothing where it stays. `commonMove(from, to)` is what has moved all of them, or
    /// nothing where they lie to each other in another way. `isPassing`: one comes by many such places, and any of them will do.
    template <class CommonMove>
    std::optional<qxLinear::AffineMatrix> follow(const Places& before, const Places& now,
                                                 CommonMove commonMove, bool isPassing = false) {
        if (before.empty()) return {};
        std::optional<qxLinear::AffineMatrix> step = commonMove(before, now);
        for (size_t i = m_all.size(); !step && i-- > 0;) {
            const auto move = commonMove(m_all[i].places, now);
            if (!move) continue;
            step = *m_all[i].since.inverse() * *move;
            m_all.resize(i);
        }
        if (!step) {
            if (isPassing && !m_all.empty() && isStill(m_all.back().since)) return {};
            if (m_all.size() == kMost) m_all.erase(m_all.begin() + 1);  // the first one is as all was drawn
            m_all.push_back({before, {}});
            return {};
        }
        if (isStill(*step)) return {};
        for (Arrangement& its : m_all) its.since = its.since * *step;
        return step;
    }

    bool operator==(const FormerArrangements&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("all", m_all);
    }

 private:
    static constexpr size_t kMost = 16;  ///< while something is drawn along, each place on its way is one
    static bool isStill(const qxLinear::AffineMatrix& move) {
        return equivalent(move, qxLinear::AffineMatrix(), 1e-12);
    }

    struct Arrangement {
        Places places;
        qxLinear::AffineMatrix since;  ///< has moved the note
        bool operator==(const Arrangement&) const = default;
        template <class Io>
        void fields(Io& io) {
            io("places", places);
            io("since", since);
        }
    };
    std::vector<Arrangement> m_all;
};
