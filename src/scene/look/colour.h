// The colour of diagnostic shading. A node without one of its own has the default values; reading them gives it none.
#pragma once
#include "scene/records.h"

bool DAG_has_colour(const Dag_node* node);
/// Without a node nothing is written; alpha may be left out.
void DAG_get_colour_rgba(const Dag_node* node, float* red, float* green, float* blue, float* alpha);
float DAG_get_colour_specularity(const Dag_node* node);
float DAG_get_colour_transparency(const Dag_node* node);
/// The same for a record, which may be null.
void DAG_colour_get_rgba(const DagColourInfo* colour, float* red, float* green, float* blue, float* alpha);
float DAG_colour_get_specularity(const DagColourInfo* colour);

// Undoable. What isn't set stays as it is.
void DAG_set_colour_rgba(Dag_node* node, float red, float green, float blue, float alpha);
void DAG_set_colour_specularity(Dag_node* node, float specularity);
void DAG_set_colour_transparency(Dag_node* node, float transparency);
void DAG_free_colour(Dag_node* node);

/// A node without a colour leaves the other's as it is. Without undo.
void DAG_copy_colour(const Dag_node* from, Dag_node* to);
