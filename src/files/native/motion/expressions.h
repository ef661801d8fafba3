// Expressions in packets, as the nodes that they consist of.
#pragma once
#include "render/expressions/node.h"

class hpfReadInterface;
class hpfWriteInterface;

void writeExpression(hpfWriteInterface& out, const RR_ExpNode& root);
/// Null for a tree that is cut off, or that names what the file doesn't have.
RR_ExpPtr readExpression(hpfReadInterface& read);
