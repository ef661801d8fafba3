// VoSubdiv and the nodes of bodies.
#include "vorel/VoSubdiv.h"

#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/look/worn.h"
#include "api/surfaces/subdiv_reading.h"
#include "application/undo.h"
#include "base/finite.h"
#include "base/linear/matrix.h"
#include "events/events.h"
#include "geometry/edits/node_transforms.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayeredShader.h"
#include "vorel/VoShader.h"
#include "vorel/VoSubdivNode.h"
#include "vorel/VoSwitchShader.h"

using qxDMD::Subdiv;

namespace {

Subdiv* bodyOf(const VoSubdiv* wrapper) {
    return recordOf<Subdiv>(wrapper);
}

/// Where programs read its vertices.
qxLinear::AffineMatrix placeOf(const Subdiv& body) {
    return MO_true_global_affine(body.dagNode(), true);
}

template <class Shader>
VoStatusCode dress(const VoSubdiv* wrapper, Shader* shader,
                   VoStatusCode (*assign)(Dag_node*, const Shader*, int)) {
    const Subdiv* body = bodyOf(wrapper);
    if (!body || !shader) return kInvalidWrapper;
    if (!VoIsValid(shader)) return kInvalidArgument;
    VoStatusCode status = kSuccess;
    body->keeper().eachFace([&](const qxDMD::SubdivFace& face) {
        for (Dag_node* patch : face.patches)
            if (status == kSuccess) status = assign(patch, shader, 0);
    });
    return status;
}

}  // namespace

VoSubdiv::VoSubdiv() = default;
VoSubdiv::~VoSubdiv() = default;

VoObjectType VoSubdiv::type() const {
    return VoObjectType(-1);
}
VoObject* VoSubdiv::copyWrapper() const {
    return VoFriend::construct<VoSubdiv>(key());
}
VoStatusCode VoSubdiv::deleteObject() {
    const Subdiv* body = bodyOf(this);
    if (!body) return kInvalidWrapper;
    DAG_delete_node(body->dagNode());
    return updated();
}

VoSubdiv* VoSubdiv::create(int numberOfVertices, const double* vertices, int numberOfFaces, VoFaceInfo* faces,
                           int numberOfCreasedEdges, VoCreasedInfo* creasedEdges) {
    api::SubdivInput input;
    const bool isThere = numberOfVertices > 0 && numberOfFaces > 0 &&
                         api::readInput(input, size_t(numberOfVertices), vertices, size_t(numberOfFaces),
                                        faces, size_t(std::max(0, numberOfCreasedEdges)), creasedEdges);
    return isThere && VO_getWorld() ? VoFriend::constructSubdiv(api::newSubdiv(input, false)) : nullptr;
}

VoSubdiv* VoSubdiv::getSubdiv(const VoGroupNode* node) {
    return VoFriend::constructSubdiv(Subdiv::get(recordOf<Dag_node>(node)));
}
VoSubdivNode* VoSubdiv::subdivNode() {
    const Subdiv* body = bodyOf(this);
    return body ? VoFriend::constructSubdivNode(body->dagNode()) : nullptr;
}

int VoSubdiv::numberOfVertices() const {
    const Subdiv* body = bodyOf(this);
    return body ? body->getControlCage().vertexCount() : 1;
}
int VoSubdiv::numberOfFaces() const {
    const Subdiv* body = bodyOf(this);
    return body ? body->getControlCage().faceCount() : 1;
}
int VoSubdiv::numberOfCreasedEdges() const {
    return api::countCreases(bodyOf(this));
}

VoStatusCode VoSubdiv::vertices(double* vertices) {
    const Subdiv* body = bodyOf(this);
    if (!body) return kFailure;
    if (!vertices) return kInvalidArgument;
    api::readVertices(body->getControlCage(), placeOf(*body), vertices);
    return kSuccess;
}
VoStatusCode VoSubdiv::faces(VoFaceInfo* faces) {
    const Subdiv* body = bodyOf(this);
    if (!body) return kFailure;
    if (!faces) return kInvalidArgument;
    api::readFaces(body->getControlCage(), placeOf(*body).det3x3() < 0, faces);
    return kSuccess;
}
VoStatusCode VoSubdiv::creasedEdges(VoCreasedInfo* edges) {
    const Subdiv* body = bodyOf(this);
    if (!body || !edges) return kFailure;
    api::eachCrease(body->getControlCage(), placeOf(*body).det3x3() < 0,
                    [&](int face, int edge, double sharpness) {
                        *edges++ = {face, edge, sharpness};
                    });
    return kSuccess;
}

VoStatusCode VoSubdiv::boundingBox(double* min, double* max) const {
    const Subdiv* body = bodyOf(this);
    if (!body) return kInvalidWrapper;
    if (!min || !max) return kInvalidArgument;
    const Subdiv::Cage& cage = body->getControlCage();
    std::fill_n(min, 3, INFINITY);
    std::fill_n(max, 3, -INFINITY);
    cage.eachVertex([&](int32_t v) {
        for (int i = 0; i < 3; ++i) {
            min[i] = std::min(min[i], cage.vertex(v)[i]);
            max[i] = std::max(max[i], cage.vertex(v)[i]);
        }
    });
    return kSuccess;
}

VoStatusCode VoSubdiv::transform(double matrix[4][4]) const {
    Subdiv* body = bodyOf(this);
    if (!body) return kInvalidWrapper;
    if (!matrix || !qx::areFinite(matrix[0], 12)) return kInvalidArgument;
    const qxHearthBase::RecordsStay stay;
    Dag_node* const node = body->dagNode();
    qxLinear::AffineMatrix moved;
    for (int i = 0; i < 4; ++i)
        for (int k = 0; k < 3; ++k) moved[i][k] = matrix[k][i];
    MO_transform_node_geometry(moved, node);
    MO_set_transform_from_affine({}, node);
    MSG_send_dag_modified(node);
    if (!bodyOf(this)) return kSuccess;  // a handler deleted it
    const bool isDone = body->update();
    performUpdate();
    return isDone ? kSuccess : kFailure;
}

VoStatusCode VoSubdiv::assignShader(VoShader* shader) {
    return dress<VoShader>(this, shader, api::assignShader);
}
VoStatusCode VoSubdiv::layerShader(VoShader* shader) {
    return dress<VoShader>(this, shader, api::layerShader);
}
VoStatusCode VoSubdiv::assignLayeredShader(VoLayeredShader* shader) {
    return dress<VoLayeredShader>(this, shader, api::assignShader);
}
VoStatusCode VoSubdiv::assignSwitchShader(VoSwitchShader* shader) {
    return dress<VoSwitchShader>(this, shader, api::assignShader);
}

// ---- Nodes

VoSubdivNode::VoSubdivNode() = default;
VoSubdivNode::~VoSubdivNode() = default;

VoObjectType VoSubdivNode::type() const {
    return kGroupNodeType;
}
VoObject* VoSubdivNode::copyWrapper() const {
    return VoFriend::construct<VoSubdivNode>(key());
}
VoSubdiv* VoSubdivNode::subdiv() const {
    return VoFriend::constructSubdiv(Subdiv::get(recordOf<Dag_node>(this)));
}
