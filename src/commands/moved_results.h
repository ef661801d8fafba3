// Results needn't lie in the groups of what they are made from. When such a group is moved, it is their shape that goes along in their
// own space, and who has built on them has to know: it is as if they had been moved themselves (`MO_drawn_to_own`).
#pragma once
#include <optional>

#include "base/linear/matrix.h"
#include "commands/places_over.h"

class DagNodeInstance;
struct Dag_node;
struct MO_Command;
struct zq_spline;
struct zq_surface;

/// Where a result's maker has put it. It hangs on one that others have changed since.
struct AsMade {
    qxLinear::AffineMatrix toOwn;  ///< from the space that it was drawn in by then
    PlacesOver places;             ///< in its own

    template <class Io>
    void fields(Io& io) {
        io("toOwn", toOwn);
        io("places", places);
    }
};

/// A command that changes what others make, and remembers what it has done to that.
class ChangesResults {
 public:
    /// The node's maker has shown it anew, and nothing of that is left. False where the command had done nothing.
    virtual bool beginAgain(const Dag_node* result) = 0;

 protected:
    ~ChangesResults() = default;
};

/// A command that also reads what it makes, to see what users have done with that. It is its own all the same.
class WatchesResults {
 protected:
    ~WatchesResults() = default;
};

/// Who has made all of it, and hasn't changed a thing of the user's. Null where nobody has.
const MO_Command* MO_cmd_maker(const Dag_node* result);
/// The first input that is a node, or lies on one: results go by that.
DagNodeInstance MO_cmd_first_input(const MO_Command& command);
/// What a result goes by in the end, behind so many commands and blend curves. The node itself where nobody has made it.
DagNodeInstance MO_cmd_leader(const DagNodeInstance& node, int* commands = nullptr);
/// From now on, this is how the result lies to the command's first input.
void MO_cmd_note_place(const MO_Command& command, Dag_node* result);
/// What the first input has done since the result was shown, in the result's own space. None where either is pressed flat.
std::optional<qxLinear::AffineMatrix> MO_cmd_step_since_shown(const MO_Command& command, Dag_node* result);
/// Who reads the result has been told that it was turned round.
void MO_cmd_forget_former_stand(Dag_node* result);
/// The first input was mirrored, or no longer is, since the result was shown.
bool MO_cmd_comes_in_other_hand(const MO_Command& command, const Dag_node* result);
/// The node is about to get another shape. Where somebody else made it, it is remembered how he has left it.
void MO_cmd_keep_as_made(Dag_node* node);
/// Its user turns it round.
void MO_cmd_turn_as_made(Dag_node* result, UvChange change);
/// The command at work has given its result another shape, and `MO_drawn_to_own` was this until then. Those who change that in place have
/// to do so again, and what they know of it goes along with it.
void MO_cmd_let_change_again(Dag_node* result, const qxLinear::AffineMatrix& drawnBefore);
/// The shape is going to take the place of the result's, in its own space. True where it was turned or mirrored with the first input.
bool MO_cmd_take_along(const MO_Command& command, Dag_node* result, zq_surface& made);
bool MO_cmd_take_along(const MO_Command& command, Dag_node* result, zq_spline& made);
/// The same where a program's command is at work: its result runs as the program has it, and who reads that is told. Answers what
/// `MO_cmd_let_change_again` has to know once the shape is there; nothing where the command hasn't made the result, or nothing has moved.
std::optional<qxLinear::AffineMatrix> MO_cmd_take_along_as_drawn(Dag_node* result, zq_surface& drawn);
std::optional<qxLinear::AffineMatrix> MO_cmd_take_along_as_drawn(Dag_node* result, zq_spline& drawn);

// The same for a blend curve, which goes by what its points lie on

void MO_cmd_note_place(const DagNodeInstance& ground, Dag_node* blend);
bool MO_cmd_take_along(const DagNodeInstance& ground, Dag_node* blend, zq_spline& made);
