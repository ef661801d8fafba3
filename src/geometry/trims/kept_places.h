// Places among the stages of a surface's trims, for those who trim it later.
#pragma once
#include <cstdint>

struct Dag_node;

/// A further stage before this one, from 1 on: it cuts nothing until its owner does. Those from there on get the next numbers.
void MO_keep_trim_place(Dag_node* surface, int stage, uint64_t owner);
