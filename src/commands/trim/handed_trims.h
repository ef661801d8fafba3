// Results that are trimmed like the surface that they are made from, as offsets are.
#pragma once
#include <span>

#include "commands/commands.h"
#include "nurbs/faces/faces.h"

/// What `MO_copy_faces_read` answers, for who trims these results like it. Where users have cut them along lines of the same things that
/// the surface was cut along, they end at their own ones: what was thrown through both walls of a hollow body lies elsewhere on either.
ZqOwnedFaces MO_copy_faces_to_hand_on(const DagNodeInstance& surface,
                                      std::span<const Output<Dag_node*>> results);
/// Users have taken a cut of their own back: what its surface was cut along with the same thing counts there again.
void MO_hand_trims_on_again(Dag_node* result);

/// While users cut such a result: where its surface was cut along lines of the same things that lie on it, too, it is there as if it hadn't
/// been. Else it would end before its own ones. Nothing for other surfaces.
class CutByItself {
 public:
    explicit CutByItself(Dag_node* result);
    ~CutByItself();
    CutByItself(const CutByItself&) = delete;
    CutByItself& operator=(const CutByItself&) = delete;
    explicit operator bool() const { return m_maker; }

 private:
    MO_Command* m_maker = nullptr;
    CommandsInUse m_inUse;
};
