// Inputs of graphs between the command, which stores them, and messages.
#include <algorithm>

#include "base/text.h"
#include "bridge/graph_command.h"

namespace qxVantor {

namespace {

template <class Node>
const Node& as(const InputNode& node) {
    return static_cast<const Node&>(node);
}
template <class Slider>
std::array<double, 4> numbersOf(const InputNode& node) {
    const auto& slider = as<Slider>(node);
    return {double(slider.getValue()), double(slider.getMin()), double(slider.getMax()),
            double(slider.getStep())};
}

}  // namespace

GraphInput graphInput(const InputNode& node) {
    GraphInput input{node.getType(), node.getId(), {}, {}, {}, {}};
    switch (input.type) {
        case NodeType::Select:
            for (const auto& context : as<SelectInputNode>(node).getValue())
                if (GraphObject object = graphObject(context); object.isThere())
                    input.objects.push_back(std::move(object));
            break;
        case NodeType::SendToVorel:
            break;
        case NodeType::String:
            input.text = strUtil::toUtf8(as<StringInputNode>(node).getValue());
            break;
        case NodeType::FileBrowser:
            input.text = strUtil::toUtf8(as<FileBrowserInpuNode>(node).getValue());
            break;
        case NodeType::Double:
            input.numbers[0] = as<DoubleInputNode>(node).getValue();
            break;
        case NodeType::Bool:
            input.isOn = as<BoolInputNode>(node).getValue();
            break;
        case NodeType::IntSlider:
            input.numbers = numbersOf<IntSliderInputNode>(node);
            break;
        case NodeType::DoubleSlider:
            input.numbers = numbersOf<DoubleSliderInputNode>(node);
            break;
        case NodeType::ComboBox:
            input.text = as<ComboBoxInputNode>(node).getOptions();
            input.numbers[0] = as<ComboBoxInputNode>(node).getValue();
            input.isOn = as<ComboBoxInputNode>(node).isRadio();
            break;
    }
    return input;
}

std::shared_ptr<InputNode> inputNode(const GraphInput& input) {
    const auto& [value, least, most, step] = input.numbers;
    const auto whole = [](double number) {
        return static_cast<int>(std::clamp(number, -2147483648.0, 2147483647.0));
    };
    switch (input.type) {
        case NodeType::Select: {
            std::vector<std::shared_ptr<EntityContext>> contexts;
            for (const GraphObject& object : input.objects)
                if (object.isThere()) contexts.push_back(std::make_shared<SceneContext>(object));
            return std::make_shared<SelectInputNode>(input.id, std::move(contexts));
        }
        case NodeType::SendToVorel:
            break;
        case NodeType::String:
            return std::make_shared<StringInputNode>(input.id, strUtil::toWString(input.text));
        case NodeType::FileBrowser:
            return std::make_shared<FileBrowserInpuNode>(input.id, strUtil::toWString(input.text));
        case NodeType::Double:
            return std::make_shared<DoubleInputNode>(input.id, value);
        case NodeType::Bool:
            return std::make_shared<BoolInputNode>(input.id, input.isOn);
        case NodeType::IntSlider:
            return std::make_shared<IntSliderInputNode>(input.id, whole(least), whole(most), whole(step),
                                                        whole(value));
        case NodeType::DoubleSlider:
            return std::make_shared<DoubleSliderInputNode>(input.id, least, most, step, value);
        case NodeType::ComboBox:
            return std::make_shared<ComboBoxInputNode>(input.id, input.text, whole(value), input.isOn);
    }
    return std::make_shared<SendToVorelNode>(input.id);
}

}  // namespace qxVantor
