#include "commands/surfaces/set_face.h"

#include <utility>

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"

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
    ZqOwnedFaces faces = MO_flat_faces(side, curves[0]->instance(), outlines, tolerances.apart, surface);
    return show(surface, std::move(faces), "trim_surface") ? 0 : -2;
}
