// The marks on parts of what nodes show, for pick_flags.cpp, which sets them. They lie beside the geometry, so that no edit
// or undo of it brings old ones back.
#pragma once
#include <cstdint>

#include "nurbs/fwd.h"

struct Dag_node;

void clearPartMarks();

/// While one lives, marks go by what sets them otherwise: each is there as often as there are picks for it. Those on
/// isoparametric curves aren't counted.
class TakingMarksAway {
 public:
    TakingMarksAway();
    ~TakingMarksAway();
    TakingMarksAway(const TakingMarksAway&) = delete;
    TakingMarksAway& operator=(const TakingMarksAway&) = delete;
};

/// One more of parts that a node draws. Answers how many there are.
uint32_t countPartOf(const Dag_node* node);

void markVertex(const zq_cnode* cv, uint8_t marks);
void markVertex(const zq_snode* cv, uint8_t marks);
void markWholeSpline(zq_spline* spline, uint8_t marks);

/// What moves with a control vertex: its spans or patches, and the lines of the hull.
void markHull(const zq_cnode* cv);
void markHull(const zq_snode* cv);
/// The spans on both sides of an edit point.
void markSpansAround(const zq_cnode* editPoint);

void DAG_highlight_iso(const zq_snode* cv, int32_t number, bool alongV);
/// One that runs through a whole row of control vertices.
void highlightRow(const zq_snode* first, int32_t number, bool alongV);
