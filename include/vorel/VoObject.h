// The base of every wrapper. A wrapper stands for an object of the model without owning it: deleting the wrapper leaves
// the object alone, deleteObject() deletes the object. Once the object is gone, however that came about, all its
// wrappers are invalid: their operations then answer kInvalidWrapper, null or 0. Wrappers belong to the program, which
// deletes those that it was given. They can't be copied or moved: hold them by unique_ptr where they are to go on.
//
//     VoCurve line;                                  // stands for nothing yet
//     line.createLine(from, to);                     // a curve in no scene: the program's, until a node takes it
//     VoCurveNode node;
//     node.create(&line);                            // the scene's from now on; `line` still stands for it
//     std::unique_ptr<VoLayer> layer(node.layer());  // a wrapper that was given: deleting it leaves the layer alone
//     node.deleteObject();                           // node and curve are gone, and VoIsValid(&line) is false
#pragma once
#include "vorel/VoHashable.h"
#include "vorel/VoObjectType.h"
#include "vorel/VoStatusCode.h"

class VoAction;
class VoAimConstraint;
class VoAmbientLight;
class VoAngleLocator;
class VoAnimatable;
class VoAnnotationLocator;
class VoArcAttributes;
class VoAreaLight;
class VoAttributes;
class VoBlendCurve;
class VoBlendPoint;
class VoBoxLight;
class VoCamera;
class VoCameraNode;
class VoCanvas;
class VoCategory;
class VoChannel;
class VoCloud;
class VoCluster;
class VoClusterMember;
class VoClusterNode;
class VoClusterable;
class VoCommand;
class VoCommandRef;
class VoConeLight;
class VoConicAttributes;
class VoConstraint;
class VoConstructionEntity;
class VoConstructionPlane;
class VoConstructionVector;
class VoContact;
class VoCurve;
class VoCurveAttributes;
class VoCurveCV;
class VoCurveNode;
class VoCurveOnSurface;
class VoCurveOnSurfacePoint;
class VoCurvePoint;
class VoCylinderLight;
class VoDagNode;
class VoDeviationLocator;
class VoDirectionLight;
class VoDistanceLocator;
class VoEnvironment;
class VoFace;
class VoFaceNode;
class VoGroupNode;
class VoIKHandle;
class VoIKHandleNode;
class VoJoint;
class VoKeyframe;
class VoLayer;
class VoLayeredShader;
class VoLight;
class VoLightNode;
class VoLineAttributes;
class VoLinearLight;
class VoLocator;
class VoMesh;
class VoMeshNode;
class VoMinmaxLocator;
class VoMotionAction;
class VoNonAmbientLight;
class VoOrientationConstraint;
class VoOrthographicCamera;
class VoParamAction;
class VoPerspectiveCamera;
class VoPickable;
class VoPlaneAttributes;
class VoPoint;
class VoPointConstraint;
class VoPointLight;
class VoPolygon;
class VoPolyset;
class VoPolysetNode;
class VoPolysetVertex;
class VoRadialLocator;
class VoRevSurfAttributes;
class VoSet;
class VoSetMember;
class VoSettable;
class VoShader;
class VoShell;
class VoShellNode;
class VoSpacePoint;
class VoSphereLight;
class VoSpotLight;
class VoSubdiv;
class VoSurface;
class VoSurfaceCV;
class VoSurfaceCurve;
class VoSurfaceNode;
class VoSurfacePoint;
class VoSwitchShader;
class VoTexture;
class VoTextureNode;
class VoToolMetaData;
class VoTorusLight;
class VoTrimBoundary;
class VoTrimCurve;
class VoTrimRegion;
class VoVolumeLight;
class VoWindow;

class VOREL_API VoObject : public VoHashable {
 public:
    ~VoObject() override;

    virtual VoObjectType type() const = 0;
    /// The object's own text, null when it has no name. Valid until the object is renamed or deleted.
    virtual const char* name() const;
    /// kNameMadeUnique when the name was taken; kFailure for objects without names.
    virtual VoStatusCode setName(const char* name);
    /// Deletes the object. The wrapper stays, invalid.
    virtual VoStatusCode deleteObject();
    /// A new wrapper of the same object, for the caller to delete; null for classes that can't be copied.
    virtual VoObject* copyWrapper() const;

    // ---- The object as what it is: this wrapper seen as the class, null when it is of another one

    // Nodes
    VoDagNode* asDagNodePtr();
    VoGroupNode* asGroupNodePtr();
    VoCurveNode* asCurveNodePtr();
    VoFaceNode* asFaceNodePtr();
    VoSurfaceNode* asSurfaceNodePtr();
    VoShellNode* asShellNodePtr();
    VoPolysetNode* asPolysetNodePtr();
    VoMeshNode* asMeshNodePtr();
    VoClusterNode* asClusterNodePtr();
    VoTextureNode* asTextureNodePtr();
    VoIKHandleNode* asIKHandleNodePtr();
    VoLightNode* asLightNodePtr();
    VoCameraNode* asCameraNodePtr();
    VoJoint* asJointPtr();

    // Curves
    VoCurve* asCurvePtr();
    VoFace* asFacePtr();
    VoCurveCV* asCurveCVPtr();
    VoCurveOnSurface* asCurveOnSurfacePtr();
    VoBlendCurve* asBlendCurvePtr();
    VoBlendPoint* asBlendPointPtr();

    // Surfaces and their trims
    VoSurface* asSurfacePtr();
    VoShell* asShellPtr();
    VoSurfaceCV* asSurfaceCVPtr();
    VoSurfaceCurve* asSurfaceCurvePtr();
    VoTrimRegion* asTrimRegionPtr();
    VoTrimBoundary* asTrimBoundaryPtr();
    VoTrimCurve* asTrimCurvePtr();

    // What curves and surfaces were made from
    VoAttributes* asAttributesPtr();
    VoArcAttributes* asArcAttributesPtr();
    VoLineAttributes* asLineAttributesPtr();
    VoCurveAttributes* asCurveAttributesPtr();
    VoPlaneAttributes* asPlaneAttributesPtr();
    VoConicAttributes* asConicAttributesPtr();
    VoRevSurfAttributes* asRevSurfAttributesPtr();

    // Meshes and point clouds
    VoMesh* asMeshPtr();
    VoPolyset* asPolysetPtr();
    VoPolygon* asPolygonPtr();
    VoPolysetVertex* asPolysetVertexPtr();
    VoCloud* asCloudPtr();

    // Construction entities and locators
    VoConstructionEntity* asConstructionEntityPtr();
    VoConstructionVector* asConstructionVectorPtr();
    VoConstructionPlane* asConstructionPlanePtr();
    VoPoint* asPointPtr();
    VoSpacePoint* asSpacePointPtr();
    VoCurvePoint* asCurvePointPtr();
    VoSurfacePoint* asSurfacePointPtr();
    VoCurveOnSurfacePoint* asCurveOnSurfacePointPtr();
    VoLocator* asLocatorPtr();
    VoAnnotationLocator* asAnnotationLocatorPtr();
    VoDistanceLocator* asDistanceLocatorPtr();
    VoAngleLocator* asAngleLocatorPtr();
    VoRadialLocator* asRadialLocatorPtr();
    VoDeviationLocator* asDeviationLocatorPtr();
    VoMinmaxLocator* asMinmaxLocatorPtr();

    // Lights
    VoLight* asLightPtr();
    VoNonAmbientLight* asNonAmbientLightPtr();
    VoDirectionLight* asDirectionLightPtr();
    VoVolumeLight* asVolumeLightPtr();
    VoAmbientLight* asAmbientLightPtr();
    VoPointLight* asPointLightPtr();
    VoAreaLight* asAreaLightPtr();
    VoLinearLight* asLinearLightPtr();
    VoSpotLight* asSpotLightPtr();
    VoBoxLight* asBoxLightPtr();
    VoConeLight* asConeLightPtr();
    VoCylinderLight* asCylinderLightPtr();
    VoSphereLight* asSphereLightPtr();
    VoTorusLight* asTorusLightPtr();

    // Cameras, windows, canvases
    VoCamera* asCameraPtr();
    VoOrthographicCamera* asOrthographicCameraPtr();
    VoPerspectiveCamera* asPerspectiveCameraPtr();
    VoWindow* asWindowPtr();
    VoCanvas* asCanvasPtr();

    // Shaders and textures
    VoShader* asShaderPtr();
    VoLayeredShader* asLayeredShaderPtr();
    VoSwitchShader* asSwitchShaderPtr();
    VoTexture* asTexturePtr();
    VoEnvironment* asEnvironmentPtr();

    // Animation
    VoAction* asActionPtr();
    VoParamAction* asParamActionPtr();
    VoMotionAction* asMotionActionPtr();
    VoChannel* asChannelPtr();
    VoKeyframe* asKeyframePtr();
    VoIKHandle* asIKHandlePtr();
    VoConstraint* asConstraintPtr();
    VoPointConstraint* asPointConstraintPtr();
    VoOrientationConstraint* asOrientationConstraintPtr();
    VoAimConstraint* asAimConstraintPtr();

    // Organisation and construction history
    VoCluster* asClusterPtr();
    VoClusterMember* asClusterMemberPtr();
    VoSet* asSetPtr();
    VoSetMember* asSetMemberPtr();
    VoCategory* asCategoryPtr();
    VoLayer* asLayerPtr();
    VoToolMetaData* asToolMetaDataPtr();
    VoCommand* asCommandPtr();
    VoCommandRef* asCommandRefPtr();
    VoContact* asContactPtr();

    // What several classes can do
    VoClusterable* asClusterablePtr();
    VoAnimatable* asAnimatablePtr();
    VoSettable* asSettablePtr();
    VoPickable* asPickablePtr();
    /// A new wrapper of the subdivision body that a group node holds, for the caller to delete.
    VoSubdiv* asSubdivPtr();

 protected:
    /// Stands for nothing yet.
    VoObject();
    explicit VoObject(const VoHashKey& key);
};

/// False for null, for a wrapper of a deleted object and while another stage is current.
VOREL_API bool VoIsValid(const VoObject* object);
/// Both stand for the same object. Two wrappers that stand for nothing are equal, null equals nothing.
VOREL_API bool VoAreEqual(const VoObject* a, const VoObject* b);
