#include "vorel/VoCommandRef.h"

#include "api/core/guards.h"
#include "api/scene/walks.h"
#include "commands/references.h"
#include "vorel/VoContact.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"

VoCommandRef::VoCommandRef() = default;
VoObjectType VoCommandRef::type() const {
    return kCommandRefType;
}
VoObject* VoCommandRef::copyWrapper() const {
    return VoFriend::constructCommandRef(recordOf<MO_CmdReference>(this));
}

VoDagNode* VoCommandRef::dagNode() const {
    const auto* reference = recordOf<MO_CmdReference>(this);
    return reference ? VoFriend::constructDagNode(reference->node) : nullptr;
}
VoCurveOnSurface* VoCommandRef::curveOnSurface() const {
    const auto* reference = recordOf<MO_CmdReference>(this);
    return reference ? VoFriend::constructCurveOnSurface(reference->curve) : nullptr;
}

VoContact* VoCommandRef::contact() const {
    const auto* reference = recordOf<MO_CmdReference>(this);
    return reference ? VoFriend::constructContact(const_cast<MoContact*>(reference->contact.get())) : nullptr;
}

VoCommandRef* VoCommandRef::nextRef() const {
    const auto* reference = recordOf<MO_CmdReference>(this);
    return reference ? VoFriend::constructCommandRef(reference->next) : nullptr;
}
VoCommandRef* VoCommandRef::prevRef() const {
    const auto* reference = recordOf<MO_CmdReference>(this);
    return reference ? VoFriend::constructCommandRef(reference->prev) : nullptr;
}
VoStatusCode VoCommandRef::nextRefD() {
    const auto* reference = recordOf<MO_CmdReference>(this);
    return api::moveOn(this, reference ? reference->next : nullptr);
}
VoStatusCode VoCommandRef::prevRefD() {
    const auto* reference = recordOf<MO_CmdReference>(this);
    return api::moveOn(this, reference ? reference->prev : nullptr);
}
