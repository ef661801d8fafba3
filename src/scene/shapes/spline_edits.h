// Changing the splines and surfaces that nodes show. Every edit says what becomes of the control vertices (see
// nurbs/vertices.h): those that it keeps stay the same ones, with all that hangs on them, and undo brings back the others.
#pragma once
#include <array>
#include <functional>
#include <vector>

#include "nurbs/vertices.h"

struct Attributes;
struct Dag_node;
struct Spline_surface;

/// Changes a record's spline, undoably while a node shows it. When the edit answers false the spline is put back as it was,
/// and that is the answer. What the curve was built as no longer fits it and goes, undoably as well; in its place the curve
/// may get another description, which is taken over in any case.
///
/// Whoever edits tells others of the change. Undo and redo do that by themselves.
bool DAG_edit_zq_spline(Spline_surface* ss, nurbs::CurveReport vertices,
                        const std::function<bool(zq_spline*)>& edit, Attributes* description = nullptr);

/// Control vertices of a record's spline, each once: a periodic curve repeats its first ones at its end, and the boundary of a
/// face ends in its first.
int DAG_count_curve_cvs(const Spline_surface* ss);
int DAG_count_curve_cvs(const zq_spline& spline, const Dag_node* node);
/// The places of all that are the same one as the i-th.
std::vector<int> DAG_same_curve_cvs(const zq_spline& spline, const Dag_node* node, int i);

/// The same for a surface. The edit gets a copy, which takes the surface's place; trims follow it. Where a node shows the
/// surface, others are told that it was replaced.
bool DAG_edit_zq_surface(Spline_surface* ss, nurbs::SurfaceReport vertices,
                         const std::function<bool(zq_surface&)>& edit);

/// What is found out or said about how a record's curve or surface closes, while this lives, can be undone. No vertex changes by it.
class DAG_FormChange {
 public:
    explicit DAG_FormChange(Spline_surface* ss);
    ~DAG_FormChange();
    DAG_FormChange(const DAG_FormChange&) = delete;
    DAG_FormChange& operator=(const DAG_FormChange&) = delete;

 private:
    Spline_surface* const m_record;
    const std::array<ZqForm, 2> m_before;
};

/// Changes the records that tell what the curve was built as, and builds its spline anew from them. They stay the same
/// records. False, and no change, when the edit answers false or there is no such curve.
bool DAG_edit_attributes(Spline_surface* ss, const std::function<bool(Attributes*)>& edit);
