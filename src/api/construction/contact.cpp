#include "vorel/VoContact.h"

#include <memory>

#include "api/core/guards.h"
#include "application/tolerances.h"
#include "construction/contacts/contact.h"
#include "events/deletions.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoTrimCurve.h"

VoContact::VoContact() = default;
VoObjectType VoContact::type() const {
    return kContactType;
}
VoObject* VoContact::copyWrapper() const {
    return VoFriend::constructContact(recordOf<MoContact>(this));
}

VoStatusCode VoContact::create() {
    auto contact = std::make_unique<MoContact>();
    if (!setData(contact.get())) return kFailure;
    contact.release();
    return kSuccess;
}

VoStatusCode VoContact::deleteObject() {
    const auto* contact = recordOf<MoContact>(this);
    if (!contact) return kInvalidWrapper;
    if (contact->isValid()) return kFailure;  // only commands have such, and they own them
    api_notify_contact_deleted(contact);
    delete contact;
    return kSuccess;
}

namespace {

struct FitTolerance {
    explicit FitTolerance(double tolerance) { set_crv_fit_tolerance(tolerance); }
    ~FitTolerance() { set_crv_fit_tolerance(before); }
    const double before = get_crv_fit_tolerance();
};

}  // namespace

VoStatusCode VoContact::calculate(VoDagNode* node, double tolerance, bool inWorld) {
    auto* contact = recordOf<MoContact>(this);
    if (!contact) return kInvalidWrapper;
    if (!VoIsValid(node)) return kInvalidArgument;
    if (contact->node() != VoFriend::getDagNode(node)) return kFailure;
    const FitTolerance during(tolerance);
    contact->clearCurves();
    return contact->xyzCurve(inWorld) ? kSuccess : kFailure;
}

bool VoContact::areEqual(VoDagNode* node, VoContact* other, VoDagNode* otherNode) const {
    const auto *contact = recordOf<MoContact>(this), *otherContact = recordOf<MoContact>(other);
    return contact && otherContact && VoIsValid(node) && VoIsValid(otherNode) &&
           VoFriend::getDagNode(node) == VoFriend::getDagNode(otherNode) &&
           contact->contact() == otherContact->contact();
}

VoContactType VoContact::contactType() const {
    const auto* contact = recordOf<MoContact>(this);
    const bool isKnown = contact && contact->contact().type <= MO_CmdContact::FreeCurve;
    return isKnown ? VoContactType(contact->contact().type) : kContactInvalid;
}

VoCurve* VoContact::curve() const {
    const auto* contact = recordOf<MoContact>(this);
    const zq_spline* spline = contact ? contact->xyzCurve(contact->isDrawnInWorld()) : nullptr;
    return spline ? VoCurveExt::constructCurve(zq_bs_copy(spline)) : nullptr;
}
VoCurve* VoContact::curveUV() const {
    const auto* contact = recordOf<MoContact>(this);
    const zq_spline* spline = contact ? contact->uvCurve() : nullptr;
    return spline ? VoCurveExt::constructCurve(zq_bs_copy(spline)) : nullptr;
}

namespace {

const MO_CmdContact& placeOf(const VoContact* wrapper) {
    static const MO_CmdContact nowhere;
    const auto* contact = recordOf<MoContact>(wrapper);
    return contact ? contact->contact() : nowhere;
}

/// Edges go when the surface is trimmed again.
bool hasEdge(const Dag_node* node, const zq_tedge* wanted) {
    bool isThere = false;
    zq_for_ring_edges(DAG_get_first_trim_region(node),
                      [&](const zq_tedge* edge) { isThere = isThere || edge == wanted; });
    return isThere;
}

}  // namespace

VoCurveOnSurface* VoContact::curveOnSurface() const {
    return VoFriend::constructCurveOnSurface(placeOf(this).curve);
}
VoTrimCurve* VoContact::trimCurve() const {
    const auto* contact = recordOf<MoContact>(this);
    zq_tedge* edge = placeOf(this).edge;
    if (!edge || !hasEdge(contact->node(), edge)) return nullptr;
    return VoFriend::constructTrimCurve(edge, VoFriend::createSplineOnTEdge(edge), nullptr);
}
double VoContact::paramValue() const {
    return placeOf(this).value;
}
double VoContact::curveOnSurfaceParam() const {
    return placeOf(this).value;
}
double VoContact::nonisoparamMin() const {
    return placeOf(this).min;
}
double VoContact::nonisoparamMax() const {
    return placeOf(this).max;
}
int VoContact::freeCurveIndex() const {
    return placeOf(this).curveNumber;
}

int VoContact::numberContacts() const {
    return recordOf<MoContact>(this) ? 1 : 0;
}
VoStatusCode VoContact::appendContact(VoContact*) {
    return kFailure;
}
VoContact* VoContact::nextContact() const {
    return nullptr;
}
VoContact* VoContact::prevContact() const {
    return nullptr;
}
VoStatusCode VoContact::nextContactD() {
    return kFailure;
}
VoStatusCode VoContact::prevContactD() {
    return kFailure;
}
