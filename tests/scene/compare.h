// The one place that says what a copy is.
#pragma once

struct Dag_node;

namespace scene_test {

/// The branches agree in everything but names and identifiers, which are all fresh, and share nothing.
void expectCopy(const Dag_node* original, const Dag_node* copy);

}  // namespace scene_test
