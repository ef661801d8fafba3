#include "commands/surfaces/set_face.h"

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "shapes/regions/planar_face.h"

namespace {

const CommandRow row(SetFace::kNumber, kMakesSurfaces, makeCommand<SetFace>);

/// Rings, one behind the other.
std::vector<MoMultiContact> chained(std::vector<MoContact> contacts) {
    std::vector<MoMultiContact> chains;
    while (!contacts.empty()) {
        MoMultiContact& chain = chains.emplace_back();
        chain.append(contacts.front());
        contacts.erase(contacts.begin());
        const auto joins = [&](const MoContact& contact) { return !chain.isClosed() && chain.add(contact); };
        while (std::erase_if(contacts, joins) > 0) {
        }
    }
    return chains;
}

}  // namespace

int SetFace::run() {
    const std::vector<MoMultiContact> chains = chained({curves.begin(), curves.end()});
    std::vector<const zq_spline*> outlines;
    for (const MoMultiContact& chain : chains)
        for (const MoContact& contact : chain) {
            outlines.push_back(contact.xyzCurve(true));
            if (!outlines.back()) return -1;
        }
    return show(surface, MO_new_planar_faces(outlines), "trim_surface") ? 0 : -2;
}
