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

struct VO_Universe {
    VO_Universe();
    ~VO_Universe();

    VO_Universe* next = nullptr;
    VO_Universe* prev = nullptr;
    std::string name;

    Dag_node* world = nullptr;
    std::unique_ptr<LayerTable> layers;
    std::unique_ptr<NameSpace> shaderNames;  ///< names of nodes and shaders
    Hanger* hangers = nullptr;
    std::unique_ptr<PerUniverseManagerBlock> managers;
};

/// The current universe, null before there is one. Every accessor below then answers null too.
VO_Universe* VO_getUniverse();

/// Makes a universe current and does nothing else; callers restore the previous one with it.
void VO_setUniverse(VO_Universe* universe);

Dag_node* VO_getWorld();
void VO_setWorld(Dag_node* world);
LayerTable* VO_getLayerData();

/// The names of the current universe's nodes and shaders; a process-wide space when no universe is current.
NameSpace* VO_getShaderNameSpace();
