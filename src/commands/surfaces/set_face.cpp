#include "commands/surfaces/set_face.h"

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "shapes/regions/planar_face.h"

namespace {

const CommandRow row(SetFace::kNumber, kPlainCommand, makeCommand<SetFace>);

}  // namespace

template class CommandOf<SetFace>;

int SetFace::run() {
    const std::vector<MoMultiContact> chains = MO_contact_chains(curves);
    std::vector<const zq_spline*> outlines;  // the chains'
    for (const MoMultiContact& chain : chains)
        for (const MoContact& contact : chain) {
            outlines.push_back(contact.xyzCurve(true));
            if (!outlines.back()) return -1;
        }
    return show(surface, MO_new_planar_faces(outlines, tolerances.apart), "trim_surface") ? 0 : -2;
}
