/*
 * Holds a world-space copy of one shape, taken from a node, a contact, a curve, a referenced
 * object or a plane. Each constructor fills at most one of the curve, surface, faces or mesh, and
 * measure() then derives from the first three what distances are taken on. Flattening and cutting
 * change the curve in place, so they have to measure again. What cannot be copied leaves an empty
 * shape instead of an error.
 */
#include "display/measures/world_shapes.h"

#include <algorithm>

#include "construction/contacts/contact.h"
#include "display/entities/displayables.h"
#include "geometry/world_copies.h"
#include "meshes/compact_mesh.h"
#include "nurbs/curves/curves.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/transform.h"
#include "references/world_shapes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"

// Defaulted here because the header only declares CompactMesh, and its unique_ptr needs the whole
// type to destroy it.
DISP_WorldShape::~DISP_WorldShape() = default;
DISP_WorldShape::DISP_WorldShape(DISP_WorldShape&&) noexcept = default;
DISP_WorldShape& DISP_WorldShape::operator=(DISP_WorldShape&&) noexcept = default;

DISP_WorldShape::DISP_WorldShape(const Dag_node* node) {
    if (!node) return;
    // Shells and trims are asked for first: a trimmed surface taken by the next branch would come
    // whole, without its trims.
    if (DAG_get_zq_shell(node) || DAG_get_first_trim_region(node))
        m_faces = MO_copy_world_node_geometry(node);
    else if (DAG_get_zq_surface(node))
        m_surface = MO_copy_world_surface(node);
    else if (DAG_get_spline_n(node, 1))
        m_curve = MO_copy_world_curve(node);
    else
        m_mesh = MO_copy_world_mesh(node);
    measure();
}

DISP_WorldShape::DISP_WorldShape(const MoContact& contact) {
    if (const zq_spline* curve = contact.xyzCurve(true)) m_curve.reset(zq_crv_bs(zq_bs_copy(curve)));
    measure();
}

DISP_WorldShape::DISP_WorldShape(ZqOwned<zq_spline> curve) {
    if (curve) m_curve.reset(zq_crv_bs(curve.release()));
    measure();
}

DISP_WorldShape::DISP_WorldShape(const qxDMD::RefObject& object) : m_mesh(qxDMD::REF_world_mesh(object)) {
    // Meshes are not measured, so nothing is left to do.
    if (m_mesh) return;
    qxDMD::RefShape shape = qxDMD::REF_world_shape(object);
    zq_ob* const geometry = shape.geometry.get();
    if (!geometry) return;
    if (geometry->kind == ZqKind::Shell) {
        // The shell stays with the local shape and is freed with it, hence the copy of its faces.
        m_faces.reset(TR_face_list_copy(static_cast<zq_shell*>(geometry)->first));
    } else {
        // Here the geometry itself moves into a member, so the local shape must let go first or it
        // would be freed twice.
        shape.geometry.release();
        if (geometry->kind == ZqKind::Curve) m_curve.reset(static_cast<zq_curve*>(geometry));
        if (geometry->kind == ZqKind::Surface) m_surface.reset(static_cast<zq_surface*>(geometry));
        if (geometry->kind == ZqKind::Face) m_faces.reset(static_cast<zq_face*>(geometry));
    }
    measure();
}

DISP_WorldShape::DISP_WorldShape(const VO_Displayable& plane, const DISP_WorldShape& beside) {
    qxLinear::AffineMatrix axes;
    const qxLinear::Range3d around = beside.box();
    if (around.isEmpty() || !plane.plane(axes)) return;
    // Flat boxes get room to all sides.
    const double size = (around.max() - around.min()).length();
    // A box from 0 to 10 along x and flat otherwise has a diagonal of 10, so it grows by 1.001 to
    // each side: x from -1.001 to 11.001, y and z from -1.001 to 1.001. The fixed part gives even
    // a single point some room.
    zq_mmbox box{};
    for (int c = 0; c < 3; ++c)
        box.min[c] = around.min()[c] - 0.1 * size - 1e-3, box.max[c] = around.max()[c] + 0.1 * size + 1e-3;
    m_surface.reset(zq_srf_ipl(axes.translation().data(), axes.axis(2).data(), &box));
    measure();
}

void DISP_WorldShape::measure() {
    m_measured.reset();
    if (m_curve) m_measured = std::make_unique<nurbs::Measured>(m_curve.get());
    if (m_surface) m_measured = std::make_unique<nurbs::Measured>(m_surface.get());
    if (m_faces) m_measured = std::make_unique<nurbs::Measured>(m_faces.get());
    // Dropped when empty, so that isEmpty() and measured() agree that there is nothing.
    if (m_measured && m_measured->isEmpty()) m_measured.reset();
}

qxLinear::Range3d DISP_WorldShape::box() const {
    qxLinear::Range3d box;
    if (m_measured)
        for (const nurbs::MeasuredSpan& span : nurbs::spansOf(*m_measured)) box.include(span.box());
    if (m_mesh)
        for (const auto& vertex : m_mesh->vertices)
            box.include(qxLinear::Point(vertex[0], vertex[1], vertex[2]));
    return box;
}

void DISP_WorldShape::flatten(const qxLinear::Vector& direction) {
    const double length = direction.length();
    // Written this way round, the test also turns away a length that is not a number.
    if (!m_curve || !(length > 0)) return;
    const qxLinear::Vector along = direction / length;
    zq_for_ring(m_curve->first, [&](zq_spline* piece) {
        for (int i = 0; i < piece->cvCount(); ++i) {
            double* cv = piece->cv(i);  // also times its weight, for the plane goes through the origin
            const qxLinear::Vector point(cv);
            std::copy_n((point - dot(point, along) * along).data(), 3, cv);
        }
    });
    zq_boxdel(m_curve.get());
    measure();
}

void DISP_WorldShape::cutTo(double from, double to) {
    if (!m_curve || m_curve->pieces != 1) return;
    const zq_spline* whole = m_curve->first;
    // Held within the curve: on parameters 0 to 4, a cut from -1 to 2 keeps 0 to 2. A cut from 5
    // to 6 leaves no length, and the curve then stays whole.
    const double start = std::max(from, whole->start()), end = std::min(to, whole->end());
    if (!(end > start) || (start == whole->start() && end == whole->end())) return;
    if (zq_spline* part = zq_bs_trim(start, end, whole)) m_curve.reset(zq_crv_bs(part));
    measure();
}
