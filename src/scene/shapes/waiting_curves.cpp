/*
 * Changes how a curve on a surface takes part in trims: whether it waits, which stage it belongs
 * to, on which side the surface lies, and whether it stays behind. These states are bits in the
 * curve's flags, plus a stage number. The public functions work out which bits differ from the
 * wanted state and run an undoable command only if something has to change. One command flips bits
 * and tells listeners, the other exchanges the stage.
 */
#include "scene/shapes/waiting_curves.h"

#include <utility>

#include "events/events.h"
#include "scene/contents_swap.h"
#include "scene/node.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "scene/undo.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::runCommand;
using qxHearthBase::Touched;

namespace {

// Holds the bits that change, not the new flags. Flipping the same bits twice gives the old state
// back, so apply and undo share one step: flags 0101 with the mask 0110 become 0011, and then 0101
// again.
class TurnFlags final : public ModelCommand<TurnFlags> {
 public:
    TurnFlags(qxUndo::Group* group, MO_Curve_on_Surface* curve, uint32_t turned)
        : ModelCommand(group), m_curve(this, curve), m_turned(turned) {}
    bool apply() override { return turn(); }
    bool undo() override { return turn(); }
    size_t getNumBytesUsed() const override { return sizeof(*this); }

 private:
    bool turn() {
        m_curve->flags ^= m_turned;
        // Set in both directions and after the flip, since an undo changes the curve just as much.
        m_curve->flags |= COS_CHANGED;
        const Spline_surface* const surface = DAG_get_spline_surface(m_curve->surfaceNode);
        // The surface node's type is worked out after the flip, because it is to follow the edge
        // bit as it stands now.
        if (surface && m_turned & COS_TRIM_EDGE) DAG_put_type(surface->node, DAG_type_of_surface(surface));
        MSG_send_cos_modified(m_curve);
        return true;
    }
    Touched<MO_Curve_on_Surface> m_curve;
    const uint32_t m_turned;
};

// Gives the curve another stage and makes sure that COS_TRIM_CURVE is on. The mask is empty if the
// bit was on already, so an undo clears it only where this command had set it.
class ChangeStage final : public ModelCommand<ChangeStage> {
 public:
    ChangeStage(qxUndo::Group* group, MO_Curve_on_Surface* curve, uint32_t stage)
        : ModelCommand(group),
          m_curve(this, curve),
          m_turned(~curve->flags & COS_TRIM_CURVE),
          m_stage(stage) {}
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }
    size_t getNumBytesUsed() const override { return sizeof(*this); }

 private:
    bool exchange() {
        m_curve->flags ^= m_turned;
        std::swap(m_curve->trimStage, m_stage);
        return true;
    }
    Touched<MO_Curve_on_Surface> m_curve;
    const uint32_t m_turned;
    uint32_t m_stage;  ///< in the other state
};

}  // namespace

constexpr uint32_t kBeside = COS_GROUND_INSIDE | COS_GROUND_OUTSIDE;

void DAG_let_curve_wait(MO_Curve_on_Surface* curve, bool waits) {
    // A curve that stops waiting also loses whichever side bit it has; one that starts to wait
    // keeps its side bits as they are. Null and a state that already holds make no undo step.
    if (curve && waits != DAG_is_curve_waiting(curve))
        runCommand<TurnFlags>(curve, COS_IN_NO_STAGE | (waits ? 0 : curve->flags & kBeside));
}
void DAG_let_curve_lie_beside(MO_Curve_on_Surface* curve, bool isSurfaceInside) {
    const uint32_t now = COS_IN_NO_STAGE | (isSurfaceInside ? COS_GROUND_INSIDE : COS_GROUND_OUTSIDE);
    // Only differing bits get into the mask. A waiting curve that goes from inside to outside
    // flips both side bits and leaves COS_IN_NO_STAGE alone; if nothing differs, the mask is 0 and
    // no command runs.
    if (const uint32_t turned = (curve->flags ^ now) & (COS_IN_NO_STAGE | kBeside))
        runCommand<TurnFlags>(curve, turned);
}
std::optional<bool> DAG_is_ground_inside(const MO_Curve_on_Surface* curve) {
    return curve->flags & kBeside ? std::optional((curve->flags & COS_GROUND_INSIDE) != 0) : std::nullopt;
}
void DAG_let_curve_leave_trims(MO_Curve_on_Surface* curve) {
    // Masking with the flags themselves picks the trim bits that are on, so the flip can only
    // clear them.
    if (!DAG_is_curve_waiting(curve))
        runCommand<TurnFlags>(curve, COS_IN_NO_STAGE | (curve->flags & (COS_TRIM_EDGE | COS_TRIM_CURVE)));
}
void DAG_let_curve_join_trim(MO_Curve_on_Surface* curve, uint32_t stage) {
    // Here the complement is used, so the flip can only turn COS_TRIM_CURVE on. It comes before
    // the next test, which then has just the stage number left to compare for such a curve.
    if (DAG_is_curve_waiting(curve))
        runCommand<TurnFlags>(curve, COS_IN_NO_STAGE | (~curve->flags & COS_TRIM_CURVE));
    if (!(curve->flags & COS_TRIM_CURVE) || curve->trimStage != stage) runCommand<ChangeStage>(curve, stage);
}
void DAG_move_curve_to_stage(MO_Curve_on_Surface* curve, uint32_t stage) {
    // The waiting bit isn't part of this command, so a waiting curve changes its stage and still
    // waits.
    if (curve->trimStage != stage) runCommand<ChangeStage>(curve, stage);
}
bool DAG_is_curve_waiting(const MO_Curve_on_Surface* curve) {
    return curve->flags & COS_IN_NO_STAGE;
}

void DAG_let_curve_stay_behind(MO_Curve_on_Surface* curve, bool staysBehind) {
    if (curve && staysBehind != DAG_stays_curve_behind(curve))
        runCommand<TurnFlags>(curve, uint32_t{COS_STAYS_BEHIND});
}
bool DAG_stays_curve_behind(const MO_Curve_on_Surface* curve) {
    return curve->flags & COS_STAYS_BEHIND;
}
