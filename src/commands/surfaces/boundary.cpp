#include "commands/surfaces/boundary.h"

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "nurbs/surfaces/primitives.h"

namespace {

const CommandRow row(Boundary::kNumber, kPlainCommand, makeCommand<Boundary>);

}  // namespace

template class CommandOf<Boundary>;

int Boundary::validate() const {
    return curves.size() < 3 || curves.size() > 4 ? -2 : CommandOf::validate();
}

int Boundary::run() {
    const MoMultiContact chain(curves, {});
    if (!chain.isContinuous() || (chain.count() == 4 && !chain.isClosed())) return 1;
    const zq_spline* sides[4] = {};
    for (size_t i = 0; i < chain.count(); ++i)
        if (!(sides[i] = chain[i].xyzCurve(true))) return 1;
    return show(surface, zq_srf_4bs(sides[0], sides[1], sides[2], sides[3]), "boundary") ? 0 : 1;
}
