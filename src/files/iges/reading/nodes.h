// One entity of a file as a node of the scene: first its geometry, on any thread, then the node.
#pragma once
#include "files/iges/names.h"
#include "files/iges/reading/faces.h"

struct Dag_node;

namespace iges {

struct Geometry {
    Splines curves;
    std::vector<SurfacePiece> surfaces;
    ZqOwnedFaces faces;  ///< on a surface of their own
    Problem problem{Reason::None, Ref::None};
    bool isEmpty() const { return curves.empty() && surfaces.empty() && !faces; }
};

struct NodeSettings {
    bool pointsApart = false;       ///< points of copious data are objects of their own
    bool asScans = false;           ///< polylines are what scanners deliver
    bool cutsToRectangles = false;  ///< a trim along parameter lines makes the surface smaller
};

/// An entity that becomes a curve, a surface or a face.
bool isGeometry(const Entity& entity);
Geometry makeGeometry(const Shapes& shapes, const Entity& entity, const NodeSettings& settings);

struct NewNodes {
    std::vector<Dag_node*> all;  ///< linked nowhere, and usually one
    Thing thing = Thing::None;
};
/// Nodes know what they are: lines, arcs, planes and the like.
NewNodes makeNodes(const Shapes& shapes, const Entity& entity, Geometry geometry,
                   const NodeSettings& settings);
/// More faces for a surface that is there.
void addFaces(Dag_node* surface, ZqOwnedFaces faces);

/// The name that the file gives it, or one for its type. Also hides what the file hides.
std::string nameFor(const Entity& entity, const NodeSettings& settings);
void showAsIn(const Entity& entity, Dag_node* node);

// ---- Flat polygons, which end where they begin

bool isPolygon(const Entity& entity, const NodeSettings& settings);
/// Those of them all, with common corners where they meet within the tolerance. Null without any.
Dag_node* makePolyset(const Shapes& shapes, const std::vector<const Entity*>& polygons, const char* name,
                      double tolerance);

}  // namespace iges
