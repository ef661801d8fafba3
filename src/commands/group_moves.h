// Whoever moves, turns or stretches a group means all that is in it: an axis that a command has noted in the world goes along. Whoever moves
// an input in its group means to change the result, and the axis stays.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "base/linear/matrix.h"
#include "commands/command.h"

/// Where the inputs of a command lay when it ran last.
class GroupMoves {
 public:
    /// What has moved the groups of all inputs since the last call, while these lay still inside. Nothing else does.
    std::optional<qxLinear::AffineMatrix> follow(std::span<const DagNodeInstance> inputs);
    std::optional<qxLinear::AffineMatrix> follow(std::span<const Input<MoContact>> inputs);
    /// The same with the normal of a plane that was told in the world: what is to its left stays there, also in a mirror.
    void lead(qxLinear::Vector& normal, std::span<const Input<MoContact>> inputs);
    /// What has moved all of these as one since the last call, by themselves or in their groups: for commands that throw one thing at
    /// another.
    std::optional<qxLinear::AffineMatrix> followAll(std::span<const DagNodeInstance> inputs);

    bool operator==(const GroupMoves&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("places", m_places);
    }

 private:
    struct Place {
        qxLinear::AffineMatrix inGroup, group;  ///< that of the group is to the world
        bool operator==(const Place&) const = default;
        template <class Io>
        void fields(Io& io) {
            io("inGroup", inGroup);
            io("group", group);
        }
    };
    static std::optional<Place> placeOf(const DagNodeInstance& node);
    std::optional<qxLinear::AffineMatrix> moveTo(std::vector<Place> now);

    /// One for inputs that lie alike, in a row: most do, and it is as it was when some of them have gone.
    std::vector<Place> m_places;
};

/// `struct Rail final : LedByGroups<CommandOf<Rail>>`. The kind lists the moves among its fields.
template <class Base>
struct LedByGroups : Base {
    GroupMoves groupMoves;

    /// An input that takes the place of one in another group has moved nothing.
    bool replace(const CommandThing& input, const CommandThing& replacement) override {
        if (!Base::replace(input, replacement)) return false;
        groupMoves = {};
        return true;
    }
};
