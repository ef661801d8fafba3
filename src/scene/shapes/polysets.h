// Polygons on nodes: a polyset or a mesh. What is given to a node belongs to it from then on.
#pragma once
#include <cstddef>

#include "base/question.h"
#include "scene/node.h"

/// What the scene asks of the rooms that make polysets and meshes. The answers stand in src/answers/polygons.cpp.
struct PolygonAsks {
    /// The node shows them from now on: whoever notes that, as polygons themselves don't, hears of it.
    Question<void(Dag_node* node)> belongTo;

    // Polysets. Draw modes go by their numbers, render information is that of slot 0.
    /// The node tells where the polygons were, for whoever points to them.
    Question<void(PS_Polyset* polyset, Dag_node* node)> freePolyset;
    Question<PS_Polyset*(const PS_Polyset* polyset)> copyPolyset;
    Question<size_t(const PS_Polyset* polyset)> bytesOfPolyset;
    /// Three numbers each. False without vertices.
    Question<bool(const PS_Polyset* polyset, double* min, double* max)> boxOfPolyset;
    Question<bool(const PS_Polyset* polyset, int mode)> getDrawMode;
    Question<void(PS_Polyset* polyset, int mode, bool on)> setDrawMode;
    /// Moves the render information of one to the other, which loses its own. Nothing where there is none.
    Question<void(PS_Polyset* from, PS_Polyset* to)> moveRenderInfo;

    Question<PS_Polyset*(const void* vertex)> polysetOfVertex;
    /// Where the render information of slot 0 is, or goes.
    Question<AR_ObjectInfo**(PS_Polyset* polyset)> renderInfoOfPolyset;

    // Meshes
    Question<MO_Mesh*()> makeMesh;
    Question<void(MO_Mesh* mesh)> freeMesh;
    Question<MO_Mesh*(const MO_Mesh* mesh)> copyMesh;
    Question<size_t(const MO_Mesh* mesh)> bytesOfMesh;
    Question<bool(const MO_Mesh* mesh, double* min, double* max)> boxOfMesh;
    /// Where it keeps its draw flags, which are those of geometry records.
    Question<uint32_t*(MO_Mesh* mesh)> drawFlagsOfMesh;
    Question<AR_ObjectInfo**(MO_Mesh* mesh)> renderInfoOfMesh;
};
extern const PolygonAsks polygonAsks;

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
