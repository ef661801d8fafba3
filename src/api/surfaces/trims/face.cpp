/*
 * Presents one closed curve of a node as a face, whose spline sits in a Spline_surface record
 * linked to its neighbours by prev and next. Creation goes on to VoCurve once open forms are
 * turned away; deletion goes to VoCurve for a free record and to the node's wrapper for one that
 * hangs in a node. nextFace and prevFace hand out new wrappers, while nextFaceD and prevFaceD move
 * this one along the same chain. The measures read the spline, and render info is reached only
 * from the first record of the chain.
 */
#include "vorel/VoFace.h"

#include "api/core/guards.h"
#include "api/look/worn.h"
#include "api/surfaces/queries.h"
#include "nurbs/build.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/transform.h"
#include "scene/node.h"
#include "shapes/regions/planar_face.h"
#include "vorel/VoFaceNode.h"
#include "vorel/VoLayeredShader.h"
#include "vorel/VoShader.h"
#include "vorel/VoSwitchShader.h"

VoFace::VoFace() = default;
VoFace::~VoFace() = default;

VoObjectType VoFace::type() const {
    return kFaceType;
}
VoObject* VoFace::copyWrapper() const {
    return VoFriend::construct<VoFace>(key());
}

// A face that is alone in its node is refused with kFailure. removeFace then adds its own
// condition, that the face be the first of the node with another one after it.
VoStatusCode VoFace::deleteObject() {
    const auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!record->node) return VoCurve::deleteObject();
    // The wrapper made by faceNode() is needed for this one call, so the unique_ptr frees it on
    // return.
    const std::unique_ptr<VoFaceNode> node(faceNode());
    return node && (record->prev || record->next) ? node->removeFace(this) : kFailure;
}

VoStatusCode VoFace::create(int degree, curveFormType form, int numKnots, const double knots[], int numCVs,
                            const double CVs[][4], const int multiplicities[]) {
    // A face bounds an area, so an open form is refused before VoCurve::create builds anything;
    // closed and periodic forms pass through.
    if (form == kOpen) return kInvalidArgument;
    return VoCurve::create(degree, form, numKnots, knots, numCVs, CVs, multiplicities);
}
VoStatusCode VoFace::create(int degree, curveFormType form, const double knots[], int numCVs,
                            const double CVs[][4]) {
    return form == kOpen ? kInvalidArgument : VoCurve::create(degree, form, knots, numCVs, CVs);
}

// ---- The others

VoFaceNode* VoFace::faceNode() const {
    return VoFriend::constructFaceNode(DAG_ss_get_dag_node(recordOf<Spline_surface>(this)));
}

VoFace* VoFace::nextFace() const {
    const auto* record = recordOf<Spline_surface>(this);
    return record ? VoFriend::constructFace(record->next) : nullptr;
}
VoFace* VoFace::prevFace() const {
    const auto* record = recordOf<Spline_surface>(this);
    return record ? VoFriend::constructFace(record->prev) : nullptr;
}
// Moves this wrapper instead of making another. Code 25000 means the record has no spline and
// 25001 that the chain ends here; in both cases the wrapper stays where it was.
VoStatusCode VoFace::nextFaceD() {
    const auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!DAG_ss_get_zq_spline(record)) return fail(25000);
    if (!record->next) return fail(25001);
    return setData(record->next) ? kSuccess : kFailure;
}
VoStatusCode VoFace::prevFaceD() {
    const auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    return record->prev && setData(record->prev) ? kSuccess : kFailure;
}

// ---- Measures

VoStatusCode VoFace::area(double& area, bool worldSpace, double tolerance) const {
    const auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    // Written as a negation so that NaN is refused along with zero and negative values.
    if (!(tolerance > 0)) return kInvalidArgument;
    const zq_spline* spline = DAG_ss_get_zq_spline(record);
    if (!spline) return kFailure;
    // Works on a copy, because the world transform below changes the points in place and the
    // node's own spline must stay in object space.
    const ZqOwned<zq_curve> outline(zq_crv_bs(zq_copy(spline)));
    // The matrix goes in before measuring, so the node's scale counts: a uniform scale of 2 makes
    // the area four times as large.
    if (worldSpace) zq_transform(outline.get(), VoFriend::getMatrix(api::worldMatrix(record->node)));
    double normal[3];
    if (zq_q_crv_planar(outline.get(), normal) < 1) return kFailure;
    int error = 0;
    const double found = zq_area_crv(outline.get(), normal, tolerance, &error);
    if (error) return kFailure;
    // The caller's variable is written only once the outline has proved planar and the measure
    // reported no error.
    area = found;
    return kSuccess;
}

VoStatusCode VoFace::normal(double normal[3]) const {
    const auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!normal) return kInvalidArgument;
    const zq_spline* spline = DAG_ss_get_zq_spline(record);
    if (!spline) return fail(25006);
    return MO_outline_normal(*spline, normal) ? kSuccess : fail(25007);
}

// ---- Its looks

#define WORN_CLASS VoFace
// renderInfo and setRenderInfo below expand this macro too, so it has to stay defined after the
// .def include.
#define INFO_OF(face) api::infoOfGeometry(recordOf<Spline_surface>(face))
#include "api/look/worn_shaders.def"

// The node's faces share one render info, which is reached through the first of them: a record
// with a prev gets 25003, a record outside any node 25002.
VoStatusCode VoFace::renderInfo(VoRenderInfo& info) const {
    const auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!record->node) return fail(25002);
    return record->prev ? fail(25003) : api::getRenderInfo(info, INFO_OF(this));
}
VoStatusCode VoFace::setRenderInfo(const VoRenderInfo& info) {
    const auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!record->node) return fail(25004);
    return record->prev ? fail(25005) : api::setRenderInfo(info, INFO_OF(this));
}
