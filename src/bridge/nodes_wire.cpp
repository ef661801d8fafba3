/*
 * Turns input nodes and the contexts of picked objects into bytes and back. A node is its id, a
 * 16-bit type and a body that depends on the type; a context is its type, an entity id and the
 * numbers that numbersOf() chooses. Bodies carry no length of their own, so writer and reader have
 * to agree field by field. Select nodes are the exception to this symmetry: they are written with
 * contexts and geometry, but read as an id and a type only, and start out empty.
 */
#include <algorithm>
#include <limits>
#include <sstream>

#include "bridge/wire.h"

namespace qxVantor {

EntityContext::~EntityContext() = default;
InputNode::~InputNode() = default;

ComboBoxInputNode::ComboBoxInputNode(const Uuid& id, std::string options, int value, bool radio)
    : ValueNode(id, value), m_options(std::move(options)), m_isRadio(radio) {}

bool SelectInputNode::validate() {
    std::vector<std::shared_ptr<EntityContext>> valid;
    for (const auto& context : getValue())
        if (context && context->isValid()) valid.push_back(context);
    // The stored list is replaced even if nothing valid is left: the node is then empty and the
    // result false.
    setValue(valid);
    return !valid.empty();
}

// ---- Objects

namespace {

// Fills one field from the data. Together with Writing it lets numbersOf() state the order of
// fields once for both directions, with the overload chosen by the field's type.
struct Reading {
    ReadSerializer& reader;
    void operator()(int& number) { number = static_cast<int>(reader.readU32()); }
    void operator()(bool& flag) { flag = reader.readBool(); }
};
struct Writing {
    WriteSerializer& writer;
    // Negative numbers survive the trip: -1 is written as 4294967295, and the cast in Reading
    // makes it -1 again.
    void operator()(int number) { writer.writeU32(number); }
    void operator()(bool flag) { writer.writeBool(flag); }
};

/// What else a kind needs to name its object.
template <class Io, class Info>
void numbersOf(Io io, Info& info) {
    // The type has to be set before this is called, for it decides which fields follow. Kinds that
    // aren't listed have none.
    switch (info.contextType) {
        case GeometryContextType::CurveOnSurface:
            return io(info.fourthIndex);
        case GeometryContextType::UVCurve:
            // The comma operator works from left to right, so this is the order in the data: two
            // numbers, a flag, a number.
            return io(info.firstIndex), io(info.secondIndex), io(info.firstFlag), io(info.thirdIndex);
        case GeometryContextType::NurbsCV:
            return io(info.secondFlag), io(info.firstIndex), io(info.secondIndex);
        case GeometryContextType::SubdivVertex:
            return io(info.firstIndex);
        case GeometryContextType::TrimEdge:
            return io(info.firstIndex), io(info.secondIndex), io(info.fourthIndex);
        default:
            return;
    }
}

}  // namespace

void writeContexts(WriteSerializer& writer, const std::vector<ContextInfo>& contexts) {
    writer.writeU32(static_cast<uint32_t>(contexts.size()));
    for (const ContextInfo& info : contexts) {
        writer.writeU16(static_cast<uint16_t>(info.contextType));
        writer.writeUuid(info.entityId);
        numbersOf(Writing{writer}, info);
    }
}

std::vector<ContextInfo> readContexts(ReadSerializer& reader) {
    std::vector<ContextInfo> contexts;
    for (size_t left = reader.readSize(sizeof(uint16_t) + sizeof(Uuid)); left > 0; --left) {
        ContextInfo& info = contexts.emplace_back();
        info.contextType = static_cast<GeometryContextType>(reader.readI16());
        info.entityId = reader.readUuid();
        // Last, because it goes by the type that has just been read.
        numbersOf(Reading{reader}, info);
    }
    return contexts;
}

// ---- Inputs

namespace {

void writePicked(WriteSerializer& writer, const SelectInputNode& node) {
    std::vector<ContextInfo> contexts;
    std::deque<std::shared_ptr<GeometryContainer>> geometries;
    for (const auto& context : node.getValue()) {
        // Skipped in both lists alike, so that the geometry at a position belongs to the context
        // at the same position.
        if (!context) continue;
        contexts.push_back(context->getContextInfo());
        geometries.push_back(context->getGeometry());
    }
    writeContexts(writer, contexts);
    writeGeometryList(writer, geometries);
}

void writeNode(WriteSerializer& writer, const InputNode& node) {
    // The pointer only names a type and is never dereferenced, so the callers pass null. The cast
    // is unchecked and relies on getType() telling the real class of the node.
    const auto as = [&]<class Node>(const Node*) -> const Node& { return static_cast<const Node&>(node); };
    const auto valueOf = [&](const auto* type) { return as(type).getValue(); };
    const auto writeSlider = [&](const auto* type, auto write) {
        const auto& slider = as(type);
        // Minimum, maximum, step, value: readSlider() takes them in the same order. The braces
        // need all four to be of one type.
        for (const auto number : {slider.getMin(), slider.getMax(), slider.getStep(), slider.getValue()})
            write(number);
    };
    switch (node.getType()) {
        case NodeType::Select:
            return writePicked(writer, as(static_cast<SelectInputNode*>(nullptr)));
        case NodeType::SendToVorel:
            return;
        case NodeType::String:
            return writer.writeWString(valueOf(static_cast<StringInputNode*>(nullptr)));
        case NodeType::FileBrowser:
            return writer.writeWString(valueOf(static_cast<FileBrowserInpuNode*>(nullptr)));
        case NodeType::Double:
            return writer.writeF64(valueOf(static_cast<DoubleInputNode*>(nullptr)));
        case NodeType::Bool:
            return writer.writeBool(valueOf(static_cast<BoolInputNode*>(nullptr)));
        case NodeType::IntSlider:
            // Integers of a slider travel as 64 bits, whereas the value of a combo box takes 32.
            return writeSlider(static_cast<IntSliderInputNode*>(nullptr), [&](int n) { writer.writeI64(n); });
        case NodeType::DoubleSlider:
            return writeSlider(static_cast<DoubleSliderInputNode*>(nullptr),
                               [&](double n) { writer.writeF64(n); });
        case NodeType::ComboBox: {
            const auto& box = as(static_cast<ComboBoxInputNode*>(nullptr));
            writer.writeString(box.getOptions());
            writer.writeU32(box.getValue());
            return writer.writeBool(box.isRadio());
        }
    }
}

/// Options are "name:value", or a name and a value in a row. Others fall out.
std::string tidyOptions(const std::string& options) {
    // "a:1,b,2,:3,c" becomes "a:1,b,2": the first has both parts, b waits in held until 2
    // completes it, ":3" has no name, and c is still waiting when the text ends.
    std::string tidy, held, item;
    const auto keep = [&](const std::string& option) { tidy += (tidy.empty() ? "" : ",") + option; };
    std::istringstream items(options);
    while (std::getline(items, item, ',')) {
        if (const size_t colon = item.find(':'); colon != std::string::npos) {
            if (colon > 0 && colon + 1 < item.size()) keep(item);
            // A name that was waiting for its value is given up once a complete option comes:
            // "x,a:1" leaves "a:1".
            held.clear();
        } else if (item.empty()) {
            // In ",5,a:1" the 5 is skipped together with the missing name; it would otherwise be
            // taken for a name itself. In "b,,c,3" it is the value that is missing, so only b is
            // dropped and "c,3" stays.
            if (held.empty()) std::getline(items, item, ',');  // the value of a name that is missing
            held.clear();
        } else if (held.empty()) {
            held = item;
        } else {
            keep(held + ',' + item);
            held.clear();
        }
    }
    return tidy;
}

template <class Slider, class Read>
std::shared_ptr<InputNode> readSlider(const Uuid& id, Read read) {
    // Declared one after the other, which fixes the order of the reads. As arguments of
    // make_shared they could run in any order and mix up the limits.
    const auto min = read(), max = read(), step = read(), value = read();
    return std::make_shared<Slider>(id, min, max, step, value);
}

std::shared_ptr<InputNode> readNode(ReadSerializer& reader) {
    const Uuid id = reader.readUuid();
    switch (static_cast<NodeType>(reader.readI16())) {
        case NodeType::Select:
            return std::make_shared<SelectInputNode>(id, std::vector<std::shared_ptr<EntityContext>>());
        case NodeType::SendToVorel:
            return std::make_shared<SendToVorelNode>(id);
        case NodeType::String:
            return std::make_shared<StringInputNode>(id, reader.readWString());
        case NodeType::FileBrowser:
            return std::make_shared<FileBrowserInpuNode>(id, reader.readWString());
        case NodeType::Double:
            return std::make_shared<DoubleInputNode>(id, reader.readF64());
        case NodeType::Bool:
            return std::make_shared<BoolInputNode>(id, reader.readBool());
        case NodeType::IntSlider: {
            using Limits = std::numeric_limits<int>;
            return readSlider<IntSliderInputNode>(id, [&] {
                // Clamped before the cast: 3000000000 becomes 2147483647, where a bare cast would
                // give -1294967296.
                return static_cast<int>(std::clamp<int64_t>(reader.readI64(), Limits::min(), Limits::max()));
            });
        }
        case NodeType::DoubleSlider:
            return readSlider<DoubleSliderInputNode>(id, [&] { return reader.readF64(); });
        case NodeType::ComboBox: {
            // Options and value are read before the node is made, which leaves a single read among
            // the arguments below, so the flag surely comes last.
            std::string options = tidyOptions(reader.readString());
            const int value = static_cast<int>(reader.readU32());
            return std::make_shared<ComboBoxInputNode>(id, std::move(options), value, reader.readBool());
        }
    }
    // A type that no case takes gives null. readInputNodes() keeps it in its list, and
    // writeInputNodes() passes over it.
    return nullptr;
}

}  // namespace

void writeInputNodes(WriteSerializer& writer, const InputNodes& nodes) {
    // Null nodes are left out below, so they mustn't be counted either, or the reader would expect
    // more nodes than there are.
    const auto count = std::ranges::count_if(nodes, [](const auto& node) { return node != nullptr; });
    writer.writeU32(static_cast<uint32_t>(count));
    for (const auto& node : nodes) {
        if (!node) continue;
        writer.writeUuid(node->getId());
        writer.writeU16(static_cast<uint16_t>(node->getType()));
        writeNode(writer, *node);
    }
}

InputNodes readInputNodes(ReadSerializer& reader) {
    InputNodes nodes;
    for (size_t left = reader.readCount(sizeof(Uuid) + sizeof(uint16_t)); left > 0; --left)
        nodes.push_back(readNode(reader));
    return nodes;
}

}  // namespace qxVantor
