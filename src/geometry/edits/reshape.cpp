#include "geometry/edits/reshape.h"

#include <utility>

#include "commands/recording.h"
#include "events/events.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"

namespace {

bool hasSameVertices(const zq_surface::Direction& a, const zq_surface::Direction& b) {
    return a.degree == b.degree && a.spans == b.spans && a.form == b.form;
}

Vertices after(bool isSame) {
    return isSame ? Vertices::Keep : Vertices::Follow;
}

}  // namespace

bool MO_reshape_surface(Dag_node* node, zq_surface& shape) {
    const zq_surface* own = DAG_get_zq_surface(node);
    if (!own) return false;
    const bool keepsU = hasSameVertices(own->u, shape.u), keepsV = hasSameVertices(own->v, shape.v);
    DAG_edit_zq_surface(DAG_get_spline_surface(node), {after(keepsU), after(keepsV)},
                        [&](zq_surface& changed) {
                            std::swap(changed.dim, shape.dim);
                            std::swap(changed.rational, shape.rational);
                            std::swap(changed.u, shape.u);
                            std::swap(changed.v, shape.v);
                            changed.cvs.swap(shape.cvs);
                            return true;
                        });
    MO_cmd_look_again();
    return !keepsU || !keepsV;
}

bool MO_reshape_curve(Dag_node* node, int n, zq_spline& shape) {
    Spline_surface* record = DAG_get_spline_surface_n(node, n);
    const zq_spline* own = DAG_ss_get_zq_spline(record);
    if (!own) return false;
    if (shape.form == ZQ_FORM_CLOSED) shape.form = ZQ_FORM_OPEN;  // as for all curves of a scene
    const bool keeps = own->degree == shape.degree && own->spans == shape.spans && own->form == shape.form;
    DAG_edit_zq_spline(record, after(keeps), [&](zq_spline* changed) {
        std::swap(changed->dim, shape.dim);
        std::swap(changed->degree, shape.degree);
        std::swap(changed->spans, shape.spans);
        std::swap(changed->rational, shape.rational);
        std::swap(changed->form, shape.form);
        changed->knots.swap(shape.knots);
        changed->cvs.swap(shape.cvs);
        return true;
    });
    MO_cmd_look_again();
    MSG_send_dag_modified_geometry(node);  // clusters that move it take the new places over
    return !keeps;
}
