// The scene that a program works on: starting the library, walking and emptying the scene, its layers and stages, and
// its files. Several scenes can be loaded, each presented as a stage; the current one is what everything works on.
//
// Wrappers that are answered are new ones, for the caller to delete; null when there is no such object.
#pragma once
#include "vorel/VoFileType.h"
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoDagNode;
class VoIterator;
class VoLayer;
class VoList;
class VoPtrTable;
class VoSet;

class VOREL_API VoUniverse {
 public:
    /// Comes before everything else: until then wrappers stand for nothing and operations fail. The arguments have no
    /// effect. kAlreadyCreated when the library has been started.
    static VoStatusCode initialize(int coordinateSystem = 0, bool flag = false);
    static bool isInitialized();

    // ---- Walking the scene. With an iterator, `result` is what it answered last; kInvalidArgument for null.

    /// The first node at the top level; VoDagNode::nextNode answers the others.
    static VoDagNode* firstDagNode();
    static VoStatusCode applyIteratorToDagNodes(VoIterator* iterator, int& result);
    static VoSet* firstSet();
    static VoStatusCode applyIteratorToSets(VoIterator* iterator, int& result);

    /// The default layer. The others follow folder by folder; only the walk with an iterator meets the folders.
    static VoLayer* firstLayer();
    static VoLayer* nextLayer(const VoLayer* layer);
    /// Lets the wrapper stand for the next layer instead. kFailure behind the last one.
    static VoStatusCode nextLayerD(VoLayer* layer);
    static VoStatusCode applyIteratorToLayers(VoIterator* iterator, int& result);

    /// Deletes everything in the current scene. This can't be undone.
    static VoStatusCode deleteAll();

    // ---- Layers

    /// Where new objects go.
    static VoLayer* creationLayer();
    static VoStatusCode setCreationLayer(const VoLayer* layer);
    static VoLayer* layerByName(const char* name);
    static VoLayer* layerByNumber(int number);
    static bool layersEnabled();  ///< always
    static VoStatusCode setLayersEnabled(bool on);

    // ---- Stages, by name. Null names the current one, where it says so; kFailure when there is no such stage.

    /// Makes an empty stage, which becomes the current one. `actualName` is valid until the stage is renamed or deleted;
    /// kNameMadeUnique when it isn't the one asked for.
    static VoStatusCode createNewStage(const char* name, const char*& actualName);
    static const char* currentStage();
    static VoStatusCode setCurrentStage(const char* name);
    /// Of the current one for null; kNameMadeUnique as above.
    static VoStatusCode renameStage(const char* name, const char* newName);
    /// The current one for null. A neighbour takes its place; the last stage is followed by an empty one.
    static VoStatusCode deleteStage(const char* name);
    static VoStatusCode deleteAllStages();
    /// Moves everything in a stage into the current one; the stage goes. Names that are taken get numbers, and wrappers go
    /// on with their objects.
    static VoStatusCode mergeStage(const char* name);
    static VoStatusCode mergeAllStages();
    /// A new list of VoNameItem, for the caller to delete.
    static VoList* stageNames();

    // Of the current one for null
    static VoStatusCode stageVisibility(const char* name, bool& visible);
    static VoStatusCode setStageVisibility(const char* name, bool visible);

    /// The stage whose windows are shown, and the one that supplies the environment.
    static const char* stageWindowSource();
    static VoStatusCode setStageWindowSource(const char* name);
    static const char* stageBackgroundSource();
    static VoStatusCode setStageBackgroundSource(const char* name);

    /// The file that the stage was read from or written to. Null when there is none.
    static const char* stageWireFileName(const char* name);
    static VoStatusCode setStageWireFileName(const char* name, const char* fileName);

    // ---- A program's own data on the scene, under a number of its choice. The bytes stay the program's: the scene keeps
    // their address and size, and files store a copy. There can be several of one type; `id` counts them from 0.

    /// kFailure, with 0 and null, when there are none.
    static VoStatusCode blindData(int userType, long& size, const char*& data);
    static VoStatusCode blindData(int userType, int id, long& size, const char*& data);
    /// Sets the first of that type. A size below 1 removes it.
    static VoStatusCode setBlindData(int userType, long size, const char* data);
    /// kFailure when there are none.
    static VoStatusCode removeBlindData(int userType);
    static VoStatusCode removeBlindData(int userType, int id);

    // ---- Updates

    /// Off: what depends on changed geometry waits until updates are on again, and then follows in one go.
    static VoStatusCode doUpdates(bool on);

    /// Belongs to the library: the curves in space that it has made of trim edges.
    static VoPtrTable* trimCurveTable;
};

/// Reads hangers of the scene: size 0 and null when there is none. Blind data is of the kind 50000.
VOREL_API void VoGetUniverseHanger(int kind, int userType, int id, int& size, const char*& data);
