// Who answers what is asked about polysets and meshes.
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/shapes/polysets.h"

void api_polygons_belong_to(Dag_node* node);  // api/meshes/parents.cpp

constinit const PolygonAsks polygonAsks = {
    .belongTo = api_polygons_belong_to,
    .freePolyset = [](PS_Polyset* polyset, Dag_node*) { MO_polysetFree(polyset); },
    .copyPolyset = MO_polysetCopy,
    .bytesOfPolyset = [](const PS_Polyset* polyset) { return polyset->sizeInBytes(); },
    .boxOfPolyset = [](const PS_Polyset* polyset, double* min,
                       double* max) { return polyset->boundingBox(min, max); },
    .getDrawMode = [](const PS_Polyset* polyset, int mode) { return (polyset->drawModes & mode) != 0; },
    .setDrawMode =
        [](PS_Polyset* polyset, int mode, bool on) {
            polyset->drawModes = on ? polyset->drawModes | mode : polyset->drawModes & ~mode;
        },
    .moveRenderInfo = [](PS_Polyset* from, PS_Polyset* to) { std::swap(from->renderInfo, to->renderInfo); },
    .polysetOfVertex = [](const void* vertex) { return static_cast<const PS_Vertex*>(vertex)->polyset; },
    .renderInfoOfPolyset = [](PS_Polyset* polyset) { return &polyset->renderInfo; },

    .makeMesh = [] { return new MO_Mesh; },
    .freeMesh = MO_meshFree,
    .copyMesh = MO_meshCopy,
    .bytesOfMesh = [](const MO_Mesh* mesh) { return sizeof *mesh + mesh->mesh.sizeInBytes(); },
    .boxOfMesh = [](const MO_Mesh* mesh, double* min,
                    double* max) { return meshBoundingBox(mesh->mesh, min, max); },
    .drawFlagsOfMesh = [](MO_Mesh* mesh) { return &mesh->drawFlags; },
    .renderInfoOfMesh = [](MO_Mesh* mesh) { return &mesh->renderInfo; },
};
