// Polygons on nodes: a polyset or a mesh. What is given to a node belongs to it from then on.
#pragma once
#include <cstddef>

#include "scene/node.h"

/// What the scene asks of the rooms that make polysets and meshes. Each fills in its own half while the library is being
/// loaded; until then there are none.
struct DAG_PolygonRooms {
    // Polysets. Draw modes go by their numbers, render information is that of slot 0.
    /// The node tells where the polygons were, for whoever points to them.
    void (*freePolyset)(PS_Polyset* polyset, Dag_node* node) = nullptr;
    PS_Polyset* (*copyPolyset)(const PS_Polyset* polyset) = nullptr;
    size_t (*bytesOfPolyset)(const PS_Polyset* polyset) = nullptr;
    /// Three numbers each. False without vertices.
    bool (*boxOfPolyset)(const PS_Polyset* polyset, double* min, double* max) = nullptr;
    bool (*getDrawMode)(const PS_Polyset* polyset, int mode) = nullptr;
    void (*setDrawMode)(PS_Polyset* polyset, int mode, bool on) = nullptr;
    /// Moves the render information of one to the other, which loses its own. Nothing where there is none.
    void (*moveRenderInfo)(PS_Polyset* from, PS_Polyset* to) = nullptr;

    PS_Polyset* (*polysetOfVertex)(const void* vertex) = nullptr;
    /// Where the render information of slot 0 is, or goes.
    AR_ObjectInfo** (*renderInfoOfPolyset)(PS_Polyset* polyset) = nullptr;

    // Meshes
    MO_Mesh* (*makeMesh)() = nullptr;
    void (*freeMesh)(MO_Mesh* mesh) = nullptr;
    MO_Mesh* (*copyMesh)(const MO_Mesh* mesh) = nullptr;
    size_t (*bytesOfMesh)(const MO_Mesh* mesh) = nullptr;
    bool (*boxOfMesh)(const MO_Mesh* mesh, double* min, double* max) = nullptr;
    /// Where it keeps its draw flags, which are those of geometry records.
    uint32_t* (*drawFlagsOfMesh)(MO_Mesh* mesh) = nullptr;
    AR_ObjectInfo** (*renderInfoOfMesh)(MO_Mesh* mesh) = nullptr;
};
inline constinit DAG_PolygonRooms DAG_polygonRooms;

/// Unlinked nodes, called "polyset" unless told otherwise. Null without polygons.
Dag_node* DAG_new_mesh(MO_Mesh* mesh, const char* name = nullptr);
Dag_node* DAG_new_polyset(PS_Polyset* polyset, const char* name = nullptr);

/// Puts polygons in place of a node's surface or polygons and answers the node, or a new one when none is given. Other
/// nodes are answered as they were, and the polygons stay the caller's. A polyset goes on looking like the one before.
Dag_node* DAG_replace_mesh(Dag_node* node, MO_Mesh* mesh, const char* name = nullptr);
Dag_node* DAG_replace_polyset(Dag_node* node, PS_Polyset* polyset, const char* name = nullptr);

/// Makes a polyset's node an empty group.
void DAG_remove_polyset(Dag_node* node);

// Without undo: the polygons go to the caller. A mesh leaves an empty one behind.
MO_Mesh* DAG_steal_mesh(Dag_node* node);
PS_Polyset* DAG_steal_polyset(Dag_node* node);
/// Frees polyset and mesh; the node's type stays.
void DAG_delete_polyset(Dag_node* node);
