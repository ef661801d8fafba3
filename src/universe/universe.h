// A universe is one loaded scene: the world root of its graph and everything that belongs to that scene. Any number
// can be loaded; the current one is what every model operation acts on.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/uuid.h"

struct AR_EnvironmentInfo;
struct Dag_node;
struct Hanger;
struct ImagePlaneList;
struct LayerTable;
struct MO_Blend_Lists;
struct NameSpace;
class PerUniverseManagerBlock;
class ViewBookMark;
class ViewBookMarkGroup;
class VoDictionary;
struct WinlayerList;

// What the rooms above keep in a universe: MEMBER(type, field, getter, setter). The room that owns a type makes the
// object when somebody first asks for it: see asks.h.
#define VO_UNIVERSE_MEMBERS(MEMBER)                                                                        \
    MEMBER(IR_ShaderEntry, shaders, VO_getShaderList, VO_setShaderList)                                    \
    MEMBER(SetList, sets, VO_getSetList, VO_setSetList)                                                    \
    MEMBER(Cluster, clusters, VO_getClusterList, VO_setClusterList)                                        \
    MEMBER(AnimationData, animation, VO_getAnimationData, VO_setAnimationData)                             \
    MEMBER(Dependence, dependence, VO_getDependence, VO_setDependence)                                     \
    MEMBER(CommandList, commands, VO_getCommandList, VO_setCommandList)                                    \
    MEMBER(DisplayableList, displayables, VO_getDisplayableList, VO_setDisplayableList)                    \
    MEMBER(CameraList, cameras, VO_getCameras, VO_setCameras)                                              \
    MEMBER(AttachmentList, attachments, VO_getDeformAttachments, VO_setDeformAttachments)                  \
    MEMBER(CD_Cloud, clouds, VO_getCloudList, VO_setCloudList)                                             \
    MEMBER(CategoryList, categories, VO_getCategoryList, VO_setCategoryList)                               \
    MEMBER(EmbeddedFileList, embeddedFiles, VO_getEmbeddedFiles, VO_setEmbeddedFiles)                      \
    MEMBER(EnvironmentSettings, environmentSettings, VO_getEnvironmentSettings, VO_setEnvironmentSettings) \
    MEMBER(HardwareShadeOptions, hardwareShading, VO_getHardwareShadeOptions, VO_setHardwareShadeOptions)

#define VO_FORWARD(type, field, getter, setter) struct type;
VO_UNIVERSE_MEMBERS(VO_FORWARD)
#undef VO_FORWARD

/// The universe owns its members and frees them without knowing their types: that is what the shared pointers are
/// for. Nobody else keeps one.
struct VO_Universe {
    VO_Universe* next = nullptr;
    VO_Universe* prev = nullptr;
    std::string name;

    int32_t state = 0;          ///< goes from file to file as it is
    Dag_node* world = nullptr;  ///< heads the top level of the graph
    std::shared_ptr<LayerTable> layers;
    std::unique_ptr<NameSpace> shaderNames;  ///< names of nodes and shaders
    Hanger* hangers = nullptr;               ///< blind data of the scene as a whole: see blind_data.h
    std::unique_ptr<PerUniverseManagerBlock> managers;
    std::shared_ptr<VoDictionary> wrappers;  ///< what programs hold of this scene; made by the interface

#define VO_FIELD(type, field, getter, setter) std::shared_ptr<type> field;
    VO_UNIVERSE_MEMBERS(VO_FIELD)
#undef VO_FIELD
    std::shared_ptr<MO_Blend_Lists> blends;
    std::shared_ptr<ImagePlaneList> imagePlanes;
    std::shared_ptr<WinlayerList> windowLayers;
    std::vector<std::shared_ptr<ViewBookMark>> bookmarks;
    std::vector<std::shared_ptr<ViewBookMarkGroup>> bookmarkGroups;

    std::string author;
    std::string usdFileName;  ///< the scene's name and identifier among interoperability files
    qxOS::Uuid usdUuid;
    bool headerDataSet = false;  ///< one of these three was set: files then carry them

    VO_Universe();
    ~VO_Universe();
};

// ---- The list of universes, and the current one

/// An empty record outside the list, for a scene that is being read. VO_freeUniverse frees it too.
VO_Universe* VO_allocUniverse();
/// Frees a record whose scene is gone, or that never had one.
void VO_deallocUniverse(VO_Universe* universe);
/// An empty record at the end of the list. The first one becomes current.
VO_Universe* VO_insertUniverse();
/// A universe with its world root and a stage that presents it; it becomes current. With `followOption` the user's
/// option decides whether the stage is visible.
VO_Universe* VO_createUniverse(bool followOption);
VO_Universe* VO_createUniverse_nostage();
/// Takes a universe out of the list and frees it. Its roles and its stage's go to neighbours, and when the last stage
/// went to a fresh empty one. Answers the universe that is current then, null when that is the fresh one. The pointer
/// is cleared; a universe that isn't in the list changes nothing.
VO_Universe* VO_deleteUniverse(VO_Universe** universe);
/// Deletes the scene and everything else of the universe, and clears the pointer.
void VO_freeUniverse(VO_Universe** universe, bool sendEvents);

/// Deletes everything in the current universe, for good. The layers stay.
void MO_delete_all();

VO_Universe* VO_getFirstUniverse();
VO_Universe* VO_getNextUniverse(const VO_Universe* universe);
VO_Universe* VO_findUniverse(const char* name);

/// The current universe, null before there is one. Every accessor below then answers null too.
VO_Universe* VO_getUniverse();
/// Makes a universe current and does nothing else; callers restore the previous one with it.
void VO_setUniverse(VO_Universe* universe);
/// The same for one that may have been deleted since: then nothing changes.
void VO_returnToUniverse(const void* universe);
/// The full switch: managers and listeners of both universes hear of it.
void VO_changeUniverse(VO_Universe* universe);
bool VO_hasSeveralUniverses();

/// The managers of the current universe, which listeners keep their caches in, work only while it is active.
void VO_activateCurrentUniverse();
void VO_deactivateCurrentUniverse();

// ---- Two more roles: whose windows are shown, and whose environment and background

VO_Universe* VO_getWindowUniverse();
/// Only a universe that has windows takes the role; VO_assignWindowUniverse gives it to any.
void VO_setWindowUniverse(VO_Universe* universe);
void VO_assignWindowUniverse(VO_Universe* universe);
/// The current universe, from the first question on, when none was set.
VO_Universe* VO_getEnvironmentUniverse();
void VO_setEnvironmentUniverse(VO_Universe* universe);

// ---- Members of the current universe

Dag_node* VO_getWorld();
void VO_setWorld(Dag_node* world);
LayerTable* VO_getLayerData();
#define VO_ACCESSORS(type, field, getter, setter) \
    type* getter();                               \
    void setter(std::shared_ptr<type> value);
VO_UNIVERSE_MEMBERS(VO_ACCESSORS)
#undef VO_ACCESSORS

/// The blend points and blend curves. Only with `create` are they made when there are none yet.
MO_Blend_Lists* VO_getLazyUniverseObject(bool create);
/// Of any universe.
WinlayerList* VO_getWindowLayers(const VO_Universe* universe);
std::vector<std::shared_ptr<ViewBookMark>>* VO_getBookmarks();
std::vector<std::shared_ptr<ViewBookMarkGroup>>* VO_getBookmarkGroups();

/// Image planes stand in windows: these are those of the universe whose windows are shown.
ImagePlaneList* VO_getImagePlaneList();
/// Null means the current universe.
ImagePlaneList* VO_getUniverseImagePlanes(const VO_Universe* universe);
void VO_setUniverseImagePlanes(VO_Universe* universe, std::shared_ptr<ImagePlaneList> imagePlanes);
/// Of the universe that supplies it.
AR_EnvironmentInfo* VO_getEnvironment();

void VO_setUniverseAuthor(VO_Universe* universe, const char* author);
const char* VO_getUniverseAuthor(const VO_Universe* universe);  ///< null when there is none
void VO_setUniverseUsdFileName(VO_Universe* universe, const char* name);
const char* VO_getUniverseUsdFileName(const VO_Universe* universe);
/// Made when there is none yet.
qxOS::Uuid VO_getUniverseUsdUuid(VO_Universe* universe);
void VO_setUniverseUsdUuid(VO_Universe* universe, const qxOS::Uuid& uuid);
void VO_invalidateUniverseUsdUuid(VO_Universe* universe);

// ---- Names

/// Without a name it is called "Stage". Names of universes are unique.
void VO_setUniverseName(VO_Universe* universe, const char* name);
NameSpace* VO_getUniverseNameSpace();

/// The names of the current universe's nodes and shaders; a process-wide space when no universe is current.
NameSpace* VO_getShaderNameSpace();
NameSpace* VO_getGlobalNameSpace();  ///< the process-wide one
/// Takes a name there, made unique. True when it had to be changed. Null takes nothing. In an undo or redo it returns, and doesn't
/// take what others may want back.
bool VO_makeUniqueShaderName(const char* name, std::string* unique);
/// False when the name isn't taken.
bool VO_removeShaderName(const char* name);
bool VO_lookupShaderName(const char* name);
/// Takes names that are in use already, as they are.
void VO_seedShaderNameSpace(std::span<const std::string> names);
/// Off: a number that was asked for is kept only above all others of its name. On from the start.
bool VO_setShaderNameSpaceOption(bool reuseNumbers);

// ---- Starting

/// Starts what the rooms have to prepare, and makes the first scene. Once in a process.
bool VO_initialize();
/// Gives the first scene what was set before there was one.
void VO_initialUniversePostSync();
