// Kinds that go between sides of several surfaces, as fillets do.
#pragma once
#include <vector>

#include "commands/inputs.h"

class GoesBetweenSides {
 public:
    using Side = std::vector<Input<Dag_node*>>;
    virtual std::vector<Side*> sides() = 0;

 protected:
    ~GoesBetweenSides() = default;
};
