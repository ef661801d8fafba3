/*
 * Turns picked curves into flat faces: run groups them into contact chains and hands the curves of
 * all chains together to MO_flat_faces. The sources of the curves carry numbers, which are matched
 * at the start of a run and named after reading. boundsOf relies on them to tell which source each
 * piece of an outline came from.
 */
#include "commands/surfaces/set_face.h"

#include <utility>

#include "commands/registry.h"
#include "construction/contacts/contact_chain.h"
#include "nurbs/build.h"

namespace {

const CommandRow row(SetFace::kNumber, kPlainCommand, makeCommand<SetFace>);

}  // namespace

template class CommandOf<SetFace>;

void SetFace::read(ioReadContext& io) {
    // The base class comes first, because the names are given from `curves`, which it fills.
    CommandOf::read(io);
    drawnFrom.nameAfterRead(MO_sources_of(curves));
}

std::vector<ResultBound> SetFace::boundsOf(const Dag_node*) const {
    std::vector<ResultBound> bounds;
    for (const MoMultiContact& chain : MO_contact_chains(curves)) {
        ResultBound& bound = bounds.emplace_back(ResultBound{{}, tolerances.apart});
        for (const MoContact& contact : chain) {
            const zq_spline* const line = contact.xyzCurve(true);
            const uint64_t number = drawnFrom.numberOf(DrawnSource(contact));
            // One contact without a curve or a number empties the whole answer, not just its own
            // piece.
            if (!line || number == 0) return {};
            bound.pieces.push_back({ZqOwned<zq_spline>(zq_bs_copy(line)), number});
        }
    }
    return bounds;
}

int SetFace::run() {
    drawnFrom.follow(MO_sources_of(curves));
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
