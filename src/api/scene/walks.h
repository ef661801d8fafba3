// What the walks of the interface have in common.
#pragma once
#include <functional>

#include "api/core/guards.h"
#include "api/core/records/lent.h"
#include "vorel/VoIterator.h"

class VoDagNode;

namespace api {

/// Lets the wrapper stand for the neighbour that its D form asks for.
template <class Record>
VoStatusCode moveOn(VoHashable* wrapper, Record* neighbour) {
    if (!VoFriend::isValid(wrapper)) return kInvalidWrapper;
    if (!neighbour) return kFailure;
    VoFriend::setDataOf(wrapper, neighbour);
    return kSuccess;
}

/// Calls the iterator for a wrapper, which is taken over, and for those that follow it, until it answers something else
/// than 0.
template <class Wrapper, class Next>
VoStatusCode walk(Wrapper* first, VoIterator* iterator, int& result, Next next) {
    Lent<Wrapper> wrapper = lend(first);
    if (!iterator) return kInvalidArgument;
    while (wrapper) {
        result = iterator->func(wrapper.get());
        if (result) break;
        wrapper = lend(next(*wrapper));
    }
    return kSuccess;
}

VoStatusCode walkNodes(VoDagNode* first, VoIterator* iterator, int& result);

/// The node, which is taken over, with all that lies below it and behind it, groups before what lies in them, as long as `visit`
/// answers true. It may change the scene.
void walkBranches(VoDagNode* first, const std::function<bool(VoDagNode& node)>& visit);

}  // namespace api
