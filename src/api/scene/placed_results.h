// What programs place by hand.
#pragma once

struct Dag_node;

namespace api {

/// The next run of the command that has made the node would put it back: its history ends.
void letStay(const Dag_node* node);

}  // namespace api
