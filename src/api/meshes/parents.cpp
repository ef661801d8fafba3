// Wrappers of polygons remember the node that shows them: polygons don't know it. When they come to another one, for example
// because their node is instanced, the wrappers follow.
#include "api/core/friend.h"
#include "api/core/records/dictionary.h"
#include "geometry/meshes/meshes.h"
#include "meshes/polyset.h"
#include "scene/node.h"
#include "vorel/VoMesh.h"
#include "vorel/VoPolygon.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetVertex.h"

namespace {

template <class Wrapper>
void bring(const void* record, Dag_node* node) {
    struct Mover final : VoDictionaryIterator {
        explicit Mover(Dag_node* n) : node(n) {}
        int func(VoHashable* each) override {
            if (auto* wrapper = dynamic_cast<Wrapper*>(each)) VoFriend::setParent(wrapper, node);
            return 0;
        }
        Dag_node* node;
    } mover(node);
    if (record) VoFriend::applyToAll(VoHashKey(record), mover);
}

}  // namespace

void api_polygons_belong_to(Dag_node* node) {
    bring<VoMesh>(DAG_get_mesh(node), node);
    const PS_Polyset* polyset = DAG_get_polyset(node);
    if (!polyset) return;
    bring<VoPolyset>(polyset, node);
    polyset->vertexRecords().forEach([&](const PS_Vertex* each) { bring<VoPolysetVertex>(each, node); });
    polyset->polygonRecords().forEach([&](const PS_Polygon* each) { bring<VoPolygon>(each, node); });
}
