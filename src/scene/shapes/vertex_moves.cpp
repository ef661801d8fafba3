/*
 * Puts a control vertex of a curve or surface, and the vertices that repeat it, at new homogeneous
 * coordinates. The two public functions turn indices into point numbers, and a shared template
 * turns those into array positions with their new values. If a node shows the shape, an undoable
 * command swaps the values into the array and tells listeners; otherwise they are swapped in at
 * once and the old ones are dropped. A shape that carries construction attributes goes through a
 * whole-shape edit first, so its pointer has to be fetched again afterwards.
 */
#include "scene/shapes/vertex_moves.h"

#include <algorithm>
#include <type_traits>
#include <vector>

#include "application/redraw.h"
#include "events/events.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/curves/forms.h"
#include "nurbs/surfaces/surface_forms.h"
#include "scene/asks.h"
#include "scene/contents_swap.h"
#include "scene/described/curve_attributes.h"
#include "scene/item_kinds.h"
#include "scene/shapes/few_numbers.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/undo.h"

using qxHearthBase::ModelCommand;
using qxHearthBase::Touched;

namespace {

// Only vertices that somebody has asked for are of interest to others.
std::vector<void*> verticesAt(zq_spline& spline, const std::vector<int>& points) {
    std::vector<void*> vertices;
    for (const int point : spline.nodes ? points : std::vector<int>())
        vertices.push_back(zq_cv_node(&spline, point));
    return vertices;
}
std::vector<void*> verticesAt(zq_surface& surface, const std::vector<int>& points) {
    std::vector<void*> vertices;
    const int columns = surface.u.cvCount();
    // Points are numbered row by row, with u running along a row. With 5 columns, point 13 is
    // column 3 of row 2.
    for (const int point : surface.nodes ? points : std::vector<int>())
        vertices.push_back(zq_cv_node(&surface, point % columns, point / columns));
    return vertices;
}

/// A vertex of a side may close a surface, or open it.
void noteForm(zq_spline&, const std::vector<int>&) {}
void noteForm(zq_surface& surface, const std::vector<int>& points) {
    // The first and last `degree` vertices of a direction count as its ends. With degree 3 and 10
    // vertices these are 0 to 2 and 7 to 9, so moving 3 to 6 leaves the form as it was noted.
    const auto isAtEnd = [](const zq_surface::Direction& d, int i) {
        return i < d.degree || i >= d.cvCount() - d.degree;
    };
    const int columns = surface.u.cvCount();
    const auto isAtSide = [&](int point) {
        return isAtEnd(surface.u, point % columns) || isAtEnd(surface.v, point / columns);
    };
    if (std::ranges::any_of(points, isAtSide)) zq_set_closeduv(&surface);
}

/// Keeps no more than the numbers that change: programs move large shapes vertex by vertex.
class MoveCvCommand final : public ModelCommand<MoveCvCommand> {
 public:
    MoveCvCommand(qxUndo::Group* group, Spline_surface* ss, std::vector<int> points, FewNumbers cvs)
        : ModelCommand(group), m_record(this, ss), m_points(std::move(points)), m_cvs(std::move(cvs)) {
        Touched(this, ss->node);
    }
    // Apply and undo are the same swap: after each run the command holds the values that the shape
    // has just lost.
    bool apply() override { return exchange(); }
    bool undo() override { return exchange(); }
    size_t getNumBytesUsed() const override {
        return sizeof(*this) + m_points.capacity() * sizeof(int) + m_cvs.bytes();
    }

 private:
    bool exchange() {
        zq_ob* shape = m_record->geometry;
        if (shape && shape->kind == ZqKind::Spline)
            exchange(*static_cast<zq_spline*>(shape), ITEM_CURVE_CV);
        else if (shape && shape->kind == ZqKind::Surface)
            exchange(*static_cast<zq_surface*>(shape), ITEM_SURFACE_CV);
        return true;
    }
    template <class Shape>
    void exchange(Shape& shape, int kind) {
        // The swap comes first, because the form, the box and the trim records that follow must be
        // brought into line with the new coordinates.
        m_cvs.exchange(shape.cvs);
        noteForm(shape, m_points);
        zq_boxdel(&shape);
        // Trim records belong to surfaces, so a curve's version of this template leaves the call
        // out.
        if constexpr (std::is_same_v<Shape, zq_surface>)
            MO_trim_record_reshape(m_record->trimInfo.get(), &shape);
        m_record->drawCache.reset();
        DAG_show_geometry_anew(m_record->node);
        MSG_send_dag_moved_vertices(m_record->node, {kind, verticesAt(shape, m_points)});
    }

    Touched<Spline_surface> m_record;
    std::vector<int> m_points;  ///< by their numbers in the shape's array
    FewNumbers m_cvs;
};

template <class Shape>
void move(Spline_surface* ss, Shape& shape, std::vector<int> points, const double position[4]) {
    // A point's numbers lie together in the array: with a stride of 4, point 5 fills places 20 to
    // 23. `position` holds four numbers, so the stride must not be greater than that.
    FewNumbers cvs(shape.cvs.size());
    for (const int point : points)
        for (int k = 0; k < shape.stride(); ++k)
            cvs.add(static_cast<size_t>(point) * shape.stride() + k, position[k]);
    if (ss->node) {
        sceneAsks.keepAsMade(ss->node);
        return void(qxHearthBase::runCommand<MoveCvCommand>(ss, std::move(points), std::move(cvs)));
    }
    // Without a node there is nothing to redraw or tell, and no undo step is made. The old values
    // end up in the local list and go with it.
    cvs.exchange(shape.cvs);
    noteForm(shape, points);
    zq_boxdel(&shape);
}

}  // namespace

// A shape that was built as something gives that up with its first edit.

void DAG_move_curve_cv(Spline_surface* ss, int i, const double position[4]) {
    zq_spline* spline = DAG_ss_get_zq_spline(ss);
    if (!spline || i < 0 || DAG_count_curve_cvs(ss) < 1) return;
    // The edit changes no vertex itself. It is run for what a whole-shape edit does to the
    // attributes, and it keeps the vertices.
    if (DAG_attributes_hanger(spline))
        DAG_edit_zq_spline(ss, Vertices::Keep, [](zq_spline*) { return true; });
    // The edit may have left another spline in the record, so the pointer from before it must not
    // be used.
    spline = DAG_ss_get_zq_spline(ss);
    if (!spline) return;  // a program that has heard of that took it away
    move(ss, *spline, DAG_same_curve_cvs(*spline, ss->node, i), position);
}

void DAG_move_surface_cv(Dag_node* node, int i, int j, const double position[4]) {
    Spline_surface* ss = DAG_get_spline_surface(node);
    if (!DAG_get_zq_surface(node)) return;
    if (DAG_attributes_hanger(DAG_get_zq_surface(node)))
        DAG_edit_zq_surface(ss, {Vertices::Keep, Vertices::Keep}, [](zq_surface&) { return true; });
    zq_surface* surface = DAG_get_zq_surface(node);
    if (!surface || i < 0 || j < 0) return;
    std::vector<int> points;
    // Repeats in both directions are combined. If row j stands for two rows and column i for two
    // columns, four points are listed and move as one.
    nurbs::forSamePoints(surface->v, j, [&](int row) {
        nurbs::forSamePoints(surface->u, i,
                             [&](int column) { points.push_back(row * surface->u.cvCount() + column); });
    });
    move(ss, *surface, std::move(points), position);
}
