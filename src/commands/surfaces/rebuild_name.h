// How rebuilt things are called.
#pragma once
#include <string>

#include "scene/node.h"
#include "universe/names.h"

/// "rebuild" and the name that the node had, or what it is where it had none.
inline std::string nameOfRebuilt(const Dag_node* node, const char* nameless) {
    const std::string base = Ar_Split_Name(node->name).base;
    return base.starts_with("rebuild") ? base : "rebuild" + (base.empty() ? nameless : base);
}
