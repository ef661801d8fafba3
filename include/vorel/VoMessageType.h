// What the library tells programs of, and what their handlers get. A handler is a function
//
//     void handler(int type, ...)
//
// with the arguments named here behind the type. The wrappers among them belong to the message: a handler that needs one
// for longer copies it with copyWrapper(). One change may be told several times. Numbers that are missing here aren't sent.
#pragma once

enum VoMessageType : int {
    kDagDeletedMessage = 1,                 ///< VoDagNode*
    kDagInstancedMessage = 2,               ///< VoDagNode*, VoDagNode* group
    kDeleteAllMessage = 3,                  ///< int scope
    kDagModifiedMessage = 4,                ///< VoDagNode*
    kDagGeometryModifiedMessage = 5,        ///< VoDagNode*, edited by somebody
    kDagShadersModifiedMessage = 6,         ///< VoDagNode*
    kDagConstraintModifiedMessage = 7,      ///< VoDagNode*
    kDagBeforeGeometryReplacedMessage = 8,  ///< VoDagNode*
    kDagGeometryReplacedMessage = 9,        ///< VoDagNode*, also when a command has made it anew
    kDagTransformAppliedMessage = 10,       ///< VoDagNode*, VoTM*
    kDagVisibleMessage = 11,                ///< VoDagNode*
    kDagDisplayModifiedMessage = 12,        ///< VoDagNode*
    kCurveOnSurfaceDeletedMessage = 13,     ///< VoCurveOnSurface*
    kCurveOnSurfaceModifiedMessage = 14,    ///< VoCurveOnSurface*
    kCurveOnSurfaceVisibleMessage = 15,     ///< VoCurveOnSurface*
    kAttributesDeletedMessage = 16,         ///< VoAttributes*
    kUpdateStartedMessage = 17,             ///< int serial
    kUpdatePassMessage = 18,                ///< int serial; answers how many further passes it needs
    kUpdateEndedMessage = 19,               ///< int serial
    kAnimationPlaybackMessage = 20,         ///< int playing
    kListModifiedNodesMessage = 21,         ///< VoNotifyDagNode*, VoObject*
    kBeforeRefreshMessage = 22,             ///< never sent
    kPickListModifiedMessage = 26,
    kSurfaceTrimmedMessage = 27,    ///< VoSurface*
    kSurfaceUntrimmedMessage = 28,  ///< VoSurface*
    kUniverseCreatedMessage = 30,
    kUniverseDeletedMessage = 31,
    kUniverseMergedMessage = 32,
    kSilentMessage = 33,          ///< takes handlers, but is never sent
    kBeforeRetrieveMessage = 34,  ///< const char* file
    kRetrievedMessage = 35,
    kBeforeStoreMessage = 36,  ///< const char* file, int kind
    kStoredMessage = 37,
    kDagInsertedMessage = 38,      ///< VoDagNode*
    kDagNameModifiedMessage = 39,  ///< VoDagNode*
    kUniverseActiveMessage = 40,
    kClusterMemberModifiedMessage = 41,    ///< VoDagNode*
    kExpressionModifiedMessage = 42,       ///< VoDagNode*
    kJointModifiedMessage = 44,            ///< VoDagNode*
    kDagPrunedMessage = 45,                ///< VoDagNode*
    kCloudDeletedMessage = 47,             ///< VoCloud*
    kShaderModifiedMessage = 48,           ///< VoShader*
    kLightModifiedMessage = 49,            ///< VoLight*
    kCameraModifiedMessage = 50,           ///< VoCamera*
    kTextureModifiedMessage = 51,          ///< VoTexture*
    kTextureAddedMessage = 52,             ///< VoTexture*
    kTextureDeletedMessage = 53,           ///< VoTexture*
    kShaderAddedMessage = 54,              ///< VoShader*
    kShaderDeletedMessage = 55,            ///< VoShader*
    kReferenceFileDeletedMessage = 56,     ///< VoReferenceFile*
    kReferenceFileSetDeletedMessage = 57,  ///< VoReferenceFileSet*
    kLayerAssignedMessage = 58,            ///< int layer
    kLayerSymmetryModifiedMessage = 59,    ///< int layer
    kDagUndeletedMessage = 60,             ///< VoDagNode*
    kLayerStateModifiedMessage = 61,       ///< int layer, int state
    kLayerVisibilityModifiedMessage = 62,  ///< int layer
    kLayersEnabledMessage = 63,            ///< int enabled; never sent
    kLayerParentModifiedMessage = 64,
    kLayerAddedMessage = 65,                ///< int layer
    kLayerDeletedMessage = 66,              ///< int layer
    kLayerAttributeModifiedMessage = 67,    ///< int layer, int attribute
    kReferenceFileModifiedMessage = 68,     ///< VoReferenceFile*, int changes
    kReferenceFileAddedMessage = 69,        ///< VoReferenceFile*
    kReferenceFileSetModifiedMessage = 70,  ///< VoReferenceFileSet*, int changes
    kReferenceFileSetAddedMessage = 71,     ///< VoReferenceFileSet*
    kReferenceLayerModifiedMessage = 72,    ///< VoReferenceLayer*, int changes
    kCurveOnSurfaceCreatedMessage = 73,     ///< VoCurveOnSurface*
    kLocatorAddedMessage = 74,              ///< VoLocator*
    kLocatorDeletedMessage = 75,            ///< VoLocator*
    kLocatorModifiedMessage = 76,           ///< VoLocator*
    kDagColourModifiedMessage = 77,         ///< VoDagNode*

    kFirstUserMessage = 78,  ///< from here on those that VoMessage::addMessageType makes
};
