#include "construction/contacts/surface_inputs.h"

#include "geometry/world_copies.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"

namespace qxDMD {

const zq_ob* InputConstructor::geometry() const {
    if (m_geometry) return m_geometry.get();
    const Dag_node* node = m_surface.node();
    const Dag_path* path = m_surface.path();
    if (!DAG_get_first_trim_region(node)) {
        m_geometry = MO_copy_world_surface(node, path);
        return m_geometry.get();
    }
    ZqOwnedFaces faces = MO_copy_world_node_geometry(node, true, true, path);
    zq_face* face = faces.get();
    int index = 0;
    for (; face && index < m_faceIndex; ++index) face = face->next == faces.get() ? nullptr : face->next;
    if (!face || m_faceIndex < 0) return nullptr;
    if (face == faces.get()) {
        faces.release();
        faces.reset(face->next == face ? nullptr : face->next);
    }
    zq_leave_ring(face);
    m_geometry = ZqOwned<zq_face>(face);
    return m_geometry.get();
}

}  // namespace qxDMD
