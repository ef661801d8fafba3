// Shapes, objects of the scene and inputs as parts of messages. Readers believe nothing: whatever doesn't fit together ends the message
// with a std::runtime_error, and a count takes no memory for what hasn't come.
#pragma once
#include "vorel/VantorMessages.h"

namespace qxVantor {

/// Programs can make shapes without a record, or with null for a part.
bool isWhole(const GeometryContainer& geometry);
/// What is missing is written as a null shape with its message.
void writeGeometry(WriteSerializer& writer, const std::shared_ptr<GeometryContainer>& geometry);
void writeGeometryList(WriteSerializer& writer,
                       const std::deque<std::shared_ptr<GeometryContainer>>& geometries);
/// Never null.
std::shared_ptr<GeometryContainer> readGeometry(ReadSerializer& reader);
std::deque<std::shared_ptr<GeometryContainer>> readGeometryList(ReadSerializer& reader);

void writeContexts(WriteSerializer& writer, const std::vector<ContextInfo>& contexts);
std::vector<ContextInfo> readContexts(ReadSerializer& reader);

/// With the shapes of what was picked.
void writeInputNodes(WriteSerializer& writer, const InputNodes& nodes);
/// As scripts declare them: nothing is picked yet. Null for a node of an unknown kind.
InputNodes readInputNodes(ReadSerializer& reader);

}  // namespace qxVantor
