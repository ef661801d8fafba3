// A universe is one loaded scene: the world root of its graph and everything that belongs to that scene. Any number
// can be loaded; the current one is what every model operation acts on.
#pragma once
#include <memory>
#include <string>

struct Dag_node;
struct Hanger;
struct LayerTable;
struct NameSpace;
class PerUniverseManagerBlock;
class VoDictionary;

/// The universe owns its members and frees them without knowing their types: that is what the shared pointers are
/// for. Nobody else keeps one.
struct VO_Universe {
    VO_Universe* next = nullptr;
    VO_Universe* prev = nullptr;
    std::string name;

    Dag_node* world = nullptr;  ///< heads the top level of the graph
    std::shared_ptr<LayerTable> layers;
    std::unique_ptr<NameSpace> shaderNames;  ///< names of nodes and shaders
    Hanger* hangers = nullptr;
    std::shared_ptr<PerUniverseManagerBlock> managers;
    std::shared_ptr<VoDictionary> wrappers;  ///< what programs hold of this scene; made by the interface

    VO_Universe();
    ~VO_Universe();
};

// ---- The list of universes, and the current one

/// An empty record at the end of the list. The first one becomes current.
VO_Universe* VO_insertUniverse();
/// A universe with its world root; it becomes current.
VO_Universe* VO_createUniverse_nostage();
/// Deletes the scene and everything else of the universe, and clears the pointer.
void VO_freeUniverse(VO_Universe** universe, bool sendEvents);

VO_Universe* VO_getFirstUniverse();
VO_Universe* VO_getNextUniverse(const VO_Universe* universe);
VO_Universe* VO_findUniverse(const char* name);

/// The current universe, null before there is one. Every accessor below then answers null too.
VO_Universe* VO_getUniverse();
/// Makes a universe current and does nothing else; callers restore the previous one with it.
void VO_setUniverse(VO_Universe* universe);

Dag_node* VO_getWorld();
void VO_setWorld(Dag_node* world);
LayerTable* VO_getLayerData();

// ---- Names

/// Without a name it is called "Stage". Names of universes are unique.
void VO_setUniverseName(VO_Universe* universe, const char* name);
NameSpace* VO_getUniverseNameSpace();

/// The names of the current universe's nodes and shaders; a process-wide space when no universe is current.
NameSpace* VO_getShaderNameSpace();
/// Takes a name there, made unique. True when it had to be changed. Null takes nothing.
bool VO_makeUniqueShaderName(const char* name, std::string* unique);
/// False when the name isn't taken.
bool VO_removeShaderName(const char* name);
bool VO_lookupShaderName(const char* name);
