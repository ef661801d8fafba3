// Whoever moves, turns or stretches a group means all that is in it: an axis that a command has noted in the world goes along. Whoever
// moves an input in its group means to change the result, and the axis stays.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "base/linear/matrix.h"
#include "commands/command.h"
#include "commands/former_arrangements.h"

struct MO_VectorPlacement;

/// The axes of the world, some of which users have named by their numbers.
struct NamedAxes {
    std::vector<int32_t> named;
    qxLinear::AffineMatrix now;  ///< as they lie since then, each of length 1

    bool operator==(const NamedAxes&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("named", named);
        io("now", now);
    }
};

/// Where the inputs of a command lay when it ran last, and before. For a result of another command that is where its own first input lay.
class GroupMoves {
 public:
    enum class Led {
        Direction,
        Line,           ///< has a place as well
        DirectionByAll  ///< goes along where all inputs are moved by themselves, too
    };

    /// What has moved the groups of all inputs since the last call, while these lay still inside. Nothing else does. Inputs may come to a
    /// group, and leave it, one by one; and where all lies as it did before, nothing has ever moved.
    std::optional<qxLinear::AffineMatrix> follow(std::span<const DagNodeInstance> inputs, Led led);
    /// The same with an axis that was told in the world, or the normal of a plane: what is to its left stays there, also in a mirror. `on`
    /// is a point on it, where that matters.
    std::optional<qxLinear::AffineMatrix> lead(qxLinear::Vector& axis,
                                               std::span<const Input<MoContact>> inputs,
                                               qxLinear::Point* on = nullptr);
    /// The same for kinds whose inputs make their shape together, so that moving all of them alike changes nothing.
    std::optional<qxLinear::AffineMatrix> leadByAll(qxLinear::Vector& axis,
                                                    std::span<const Input<MoContact>> inputs);
    /// The same where some of these are thrown at another, or stuck through it: what has moved them by themselves counts as well, at once or
    /// one by one.
    std::optional<qxLinear::AffineMatrix> followThrow(std::span<const DagNodeInstance> inputs);
    /// The same with the direction in which they are thrown.
    void leadThrow(qxLinear::Vector& direction, std::span<const DagNodeInstance> inputs);
    /// The same with a direction that users choose: what was an axis of the world is one of their own once it has gone along.
    void leadThrow(MO_VectorPlacement& chosen, std::span<const DagNodeInstance> inputs);
    /// The same with axes of the world that they name. Once they name others, these are the world's own.
    void leadThrow(NamedAxes& axes, std::vector<int32_t> named, std::span<const DagNodeInstance> inputs);

    bool operator==(const GroupMoves&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("places", m_places);
        io("former", m_former, Since(2));
        io("told", m_told, Since(2));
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
    std::optional<qxLinear::AffineMatrix> leadAxis(qxLinear::Vector& axis,
                                                   std::span<const Input<MoContact>> inputs, Led led);
    std::optional<qxLinear::AffineMatrix> moveTo(std::vector<Place> now, Led led);
    void heed(const qxLinear::Vector& told);

    /// One for inputs that lie alike, in a row: most do, and it is as it was when some of them have gone.
    std::vector<Place> m_places;
    FormerArrangements<Place> m_former;
    qxLinear::Vector m_told;  ///< as it was led last
};

/// `struct Rail final : LedByGroups<CommandOf<Rail>>`. The kind lists the moves among its fields.
template <class Base>
struct LedByGroups : Base {
    GroupMoves groupMoves;

    /// An input that takes the place of one in another group has moved nothing.
    bool replace(const CommandThing& input, const CommandThing& replacement) override {
        if (!Base::replace(input, replacement)) return false;
        if (!replacement.isSameInput) groupMoves = {};
        return true;
    }
};
