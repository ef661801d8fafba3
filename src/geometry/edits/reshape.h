// Other shapes for what nodes show, where the old one lives on in them: vertices stay with the stretch that they shape, and
// with them all that stands by them. All of it can be undone.
#pragma once
#include "nurbs/records.h"

struct Dag_node;

/// Takes the numbers out of the shape. Answers whether there are other vertices than before.
bool MO_reshape_surface(Dag_node* node, zq_surface& shape);
bool MO_reshape_curve(Dag_node* node, int n, zq_spline& shape);
