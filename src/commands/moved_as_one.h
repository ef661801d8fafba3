// Whoever turns a whole model moves what commands read and what they have made from that. Most needn't run then: all is as it was, but for
// the place.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "base/linear/matrix.h"

struct CommandThing;
struct MO_Command;

/// What a command reads and makes, as it was when all of it was up to date.
class MovedAsOne {
 public:
    /// At the end of an update.
    void note(const MO_Command& command);
    /// What has moved all of it since then, or since the last call, while nothing else has happened to any.
    std::optional<qxLinear::AffineMatrix> follow(const MO_Command& command);

 private:
    struct Thing {
        const void* record;
        uint64_t shape;
        qxLinear::AffineMatrix place;
    };
    static bool describe(const CommandThing& thing, Thing& its);
    static std::vector<Thing> describe(const MO_Command& command);

    std::vector<Thing> m_things;     ///< empty where some of it can't be told
    qxLinear::AffineMatrix m_moved;  ///< what has moved them by the last call
};
