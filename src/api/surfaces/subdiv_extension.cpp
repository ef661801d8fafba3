#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/surfaces/subdiv_reading.h"
#include "base/linear/matrix.h"
#include "bodies/subdiv_edits.h"
#include "display/views/drawable.h"
#include "scene/edits.h"
#include "scene/places/world_matrices.h"
#include "scene/symmetry/symmetry_view.h"
#include "universe/universe.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoSubdiv.h"
#include "vorel/VoSubdivExt.h"
#include "vorel/VoSurface.h"

using qxDMD::Subdiv;

namespace {

Subdiv* bodyOf(const VoObject* wrapper) {
    return recordOf<Subdiv>(wrapper);
}

/// The next node in the order of the scene that is drawn, without what lies below the one given.
Dag_node* nextBeside(Dag_node* node, const Dag_node* top) {
    for (; node && node != top; node = MO_symm_parent(node))
        for (Dag_node* next = MO_symm_next_sibling(node); next; next = MO_symm_next_sibling(next))
            if (DI_is_node_drawable(next)) return next;
    return nullptr;
}

/// The first patch of the body from this node on.
Dag_node* patchFrom(Dag_node* node, const Subdiv& body) {
    const Dag_node* top = body.dagNode();
    while (node) {
        const bool isOurs = Subdiv::findOwner(node) == &body;
        if (isOurs && DAG_get_spline_surface(node)) return node;
        Dag_node* child = isOurs ? MO_symm_first_child(node) : nullptr;
        // From the children of an instance the way up leads to the node that has them.
        const bool leadsBack = child && MO_symm_parent(child) == node;
        node = leadsBack ? child : nextBeside(node, top);
    }
    return nullptr;
}

Spline_surface* firstPatch(const VoSubdiv* wrapper) {
    const Subdiv* body = bodyOf(wrapper);
    Dag_node* patch = body ? patchFrom(MO_symm_first_child(body->dagNode()), *body) : nullptr;
    return patch ? DAG_get_spline_surface(patch) : nullptr;
}

VoStatusCode nextPatch(const VoSubdiv* wrapper, const VoSurface* surface, Spline_surface*& next) {
    const Subdiv* body = bodyOf(wrapper);
    if (!body) return kInvalidWrapper;
    const Spline_surface* from = recordOf<Spline_surface>(surface);
    if (!from || Subdiv::findOwner(from->node) != body) return kInvalidArgument;
    Dag_node* patch = patchFrom(nextBeside(from->node, body->dagNode()), *body);
    if (!patch) return kFailure;
    next = DAG_get_spline_surface(patch);
    return kSuccess;
}

}  // namespace

VoSubdivExt::VoSubdivExt() = default;
VoSubdivExt::~VoSubdivExt() = default;

VoObjectType VoSubdivExt::type() const {
    return VoObjectType(-1);
}
VoObject* VoSubdivExt::copyWrapper() const {
    return VoFriend::construct<VoSubdivExt>(key());
}
VoStatusCode VoSubdivExt::deleteObject() {
    const Subdiv* body = bodyOf(this);
    if (!body) return kInvalidWrapper;
    DAG_delete_node(body->dagNode());
    return updated();
}

VoSubdivExt* VoSubdivExt::getSubdiv(const VoGroupNode* node) {
    return VoFriend::constructSubdivExt(Subdiv::get(recordOf<Dag_node>(node)));
}
VoGroupNode* VoSubdivExt::groupNode() {
    const Subdiv* body = bodyOf(this);
    return body ? VoFriend::constructGroupNode(body->dagNode()) : nullptr;
}

VoSubdivExt* VoSubdivExt::createSubdiv(int numberOfVertices, const double* vertices, int numberOfFaces,
                                       VoFaceInfo* faces, int, VoCreasedInfo*, int numberOfCreasedEdges,
                                       VoCreasedInfo* creasedEdges) {
    api::SubdivInput input;
    const bool isThere = numberOfVertices > 0 && numberOfFaces > 0 &&
                         api::readInput(input, size_t(numberOfVertices), vertices, size_t(numberOfFaces),
                                        faces, size_t(std::max(0, numberOfCreasedEdges)), creasedEdges);
    return isThere && VO_getWorld() ? VoFriend::constructSubdivExt(api::newSubdiv(input, false)) : nullptr;
}

VoSubdiv** VoSubdivExt::createSubdivPerComponent(size_t numberOfVertices, const double* vertices,
                                                 size_t numberOfFaces, VoFaceInfo* faces, size_t,
                                                 const VoCreasedInfo*, size_t numberOfCreasedEdges,
                                                 const VoCreasedInfo* creasedEdges, size_t& numberOfBodies) {
    numberOfBodies = 0;
    api::SubdivInput input;
    std::vector<double> separated;
    if (!VO_getWorld() || !api::readInput(input, numberOfVertices, vertices, numberOfFaces, faces,
                                          numberOfCreasedEdges, creasedEdges))
        return nullptr;
    Subdiv* body = api::separateFaces(input, separated) ? api::newSubdiv(input, true) : nullptr;
    if (!body) return nullptr;
    std::vector<Subdiv*> bodies = qxDMD::splitSubdiv(*body);
    bodies.insert(bodies.begin(), body);
    auto** const wrappers = new VoSubdiv*[bodies.size()];
    for (Subdiv* each : bodies) {
        qxDMD::compressSubdiv(*each);
        wrappers[numberOfBodies++] = VoFriend::constructSubdiv(each);
    }
    return wrappers;
}

int VoSubdivExt::numberOfVertices() const {
    const Subdiv* body = bodyOf(this);
    return body ? body->getControlCage().vertexCount() : 1;
}
int VoSubdivExt::numberOfFaces() const {
    const Subdiv* body = bodyOf(this);
    return body ? body->getControlCage().faceCount() : 1;
}
int VoSubdivExt::numberOfCreasedEdges() const {
    return api::countCreases(bodyOf(this));
}
VoStatusCode VoSubdivExt::vertices(double* vertices) {
    const Subdiv* body = bodyOf(this);
    if (!body) return kFailure;
    if (!vertices) return kInvalidArgument;
    api::readVertices(body->getControlCage(), MO_local_affine(body->dagNode()), vertices);
    return kSuccess;
}
VoStatusCode VoSubdivExt::faces(VoFaceInfo* faces) {
    const Subdiv* body = bodyOf(this);
    if (!body) return kFailure;
    if (!faces) return kInvalidArgument;
    api::readFaces(body->getControlCage(), MO_local_affine(body->dagNode()).det3x3() < 0, faces);
    return kSuccess;
}
VoStatusCode VoSubdivExt::creasedEdges(VoCreasedInfo* edges) {
    const Subdiv* body = bodyOf(this);
    if (!body || !edges) return kFailure;
    api::eachCrease(body->getControlCage(), MO_local_affine(body->dagNode()).det3x3() < 0,
                    [&](int face, int edge, double sharpness) {
                        *edges++ = {face, edge, sharpness};
                    });
    return kSuccess;
}
int VoSubdivExt::numberOfCreasedVertices() const {
    return 0;
}
VoStatusCode VoSubdivExt::creasedVertices(VoCreasedInfo*) {
    return kFailure;
}

VoSurface* VoSubdivExt::firstLimitSurface(const VoSubdiv* body) {
    return VoFriend::constructSurface(firstPatch(body));
}
VoSurface* VoSubdivExt::nextLimitSurface(const VoSubdiv* body, const VoSurface* surface) {
    Spline_surface* next = nullptr;
    nextPatch(body, surface, next);
    return VoFriend::constructSurface(next);
}
VoStatusCode VoSubdivExt::nextLimitSurfaceD(const VoSubdiv* body, VoSurface* surface) {
    Spline_surface* next = nullptr;
    const VoStatusCode status = nextPatch(body, surface, next);
    if (status == kSuccess) VoFriend::setDataOf(surface, next);
    return status;
}
