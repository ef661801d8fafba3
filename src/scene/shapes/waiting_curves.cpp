#include "scene/shapes/waiting_curves.h"

#include "events/events.h"
#include "scene/shapes/surface_curves.h"
#include "scene/undo.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::runCommand;
using qxHearthBase::Touched;

namespace {

class LetWait final : public ModelCommand<LetWait> {
 public:
    LetWait(qxUndo::Group* group, MO_Curve_on_Surface* curve) : ModelCommand(group), m_curve(this, curve) {}
    bool apply() override { return turn(); }
    bool undo() override { return turn(); }
    size_t getNumBytesUsed() const override { return sizeof(*this); }

 private:
    bool turn() {
        m_curve->flags ^= COS_IN_NO_STAGE;
        MSG_send_cos_modified(m_curve);
        return true;
    }
    Touched<MO_Curve_on_Surface> m_curve;
};

}  // namespace

void DAG_let_curve_wait(MO_Curve_on_Surface* curve, bool waits) {
    if (curve && waits != DAG_is_curve_waiting(curve)) runCommand<LetWait>(curve);
}
bool DAG_is_curve_waiting(const MO_Curve_on_Surface* curve) {
    return curve->flags & COS_IN_NO_STAGE;
}
