// A graph that makes shapes of others, and makes them anew whenever those have changed. Its runner gets what was picked for it, and
// what that returns is shown: see docs/graph-runners.md.
#pragma once
#include <functional>
#include <set>

#include "bridge/graph_objects.h"
#include "construction/contacts/pick_item.h"

class MoVantorCmd;

namespace qxVantor {

/// What programs hold of a command. It stays where it is when an undo exchanges the rest.
class ProgramsView {
 public:
    ProgramsView() = default;
    ProgramsView(const ProgramsView&) {}
    ProgramsView& operator=(const ProgramsView&) { return *this; }
    ~ProgramsView();

    MoVantorCmd* view = nullptr;  ///< owned
};

/// The value of one of a script's inputs. Which of these count is told by its type.
struct GraphInput {
    NodeType type = NodeType::Select;
    Uuid id{};
    std::string text;  ///< also a file's name, and what there is to choose from
    std::array<double, 4>
        numbers{};      ///< the value; of sliders also the least one, the greatest one and the step
    bool isOn = false;  ///< also that a choice is shown as buttons
    std::vector<GraphObject> objects;

    template <class Io>
    void fields(Io& io) {
        io("type", type, Range(NodeType::Select, NodeType::ComboBox));
        io("id", id);
        io("text", text);
        io("numbers", numbers);
        io("isOn", isOn);
        io("objects", objects, MayGo);
    }
};
GraphInput graphInput(const InputNode& node);
std::shared_ptr<InputNode> inputNode(const GraphInput& input);

struct GraphShape {
    GeometryType kind{};
    std::vector<Output<Dag_node*>> nodes;  ///< several for shapes that are one
    Output<VO_Displayable*> entity;
    Output<Dag_node*> group;  ///< that such shapes lie in

    template <class Io>
    void fields(Io& io) {
        io("kind", kind, Range(GeometryType::Null, GeometryType::Mesh));
        io("nodes", nodes);
        io("entity", entity);
        io("group", group, Since(2));
    }
};

/// What is known of an object's shape, to show another one in its place. Members of a group are one shape when they are of one kind.
GraphShape graphShape(const GraphObject& object);
/// What is shown of it. Shapes that are one are known by their group.
GraphObject graphObject(const GraphShape& shape);

/// An object whose place a result takes, by its identifier: the command neither reads nor makes it.
struct HiddenObject {
    Uuid id{};
    bool isEntity = false;

    template <class Io>
    void fields(Io& io) {
        io("id", id);
        io("isEntity", isEntity);
    }
    auto operator<=>(const HiddenObject&) const = default;
};
/// Those that are in the scene. There can be very many: one walk finds them all.
using FoundObjects = std::vector<std::pair<HiddenObject, qxDMD::PickItem>>;
FoundObjects findObjects(const std::vector<HiddenObject>& objects);
/// Each once.
std::vector<HiddenObject> hiddenObjects(const std::vector<ContextInfo>& contexts);

struct GraphResult {
    Uuid id{};  ///< of the graph's node
    Output<Dag_node*> group;
    std::vector<GraphShape> shapes;
    std::vector<HiddenObject> hidden;

    template <class Io>
    void fields(Io& io) {
        io("id", id);
        io("group", group);
        io("shapes", shapes);
        io("hidden", hidden);
    }
};

struct GraphCommand final : CommandOf<GraphCommand> {
    static constexpr int kNumber = 84, kPlayerNumber = 91;
    enum Status {
        kNoScript = 1,
        kNoRunner,    ///< none starts, or it refuses the script
        kNoAnswer,    ///< it died, sent nonsense or was stopped
        kLostInputs,  ///< it went, or its objects did again and again, while it was at work
        kNotAllCanBeShown,
    };

    Uuid session{};
    std::string script;  ///< its whole path; scenes say it from where they are
    std::vector<GraphInput> inputs;
    std::vector<GraphResult> results;
    // Of the last run
    std::vector<std::string> messages;
    std::set<Uuid> removedInputs, addedInputs;
    bool locatorFlag = false;

    template <class Io>
    void fields(Io& io) {
        io("session", session, NotCopied);
        io("script", script, ByHand);
        io("inputs", inputs);
        io("results", results);
        io("messages", messages, ByHand);
        io("removedInputs", removedInputs, ByHand);
        io("addedInputs", addedInputs, ByHand);
        io("locatorFlag", locatorFlag, ByHand);
        io("programs", programs, ByHand);
    }
    GraphCommand();
    int run() override;
    int undo() override;
    void onLeaving() override;
    /// Control vertices are known by their places in the shape.
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
    void write(ioWriteContext& io) const override;
    void read(ioReadContext& io) override;

    ProgramsView programs;
    MoVantorCmd* programsView();  ///< made for the first who asks

    /// Asks for a script that isn't where it was. True where there is one.
    bool findScript();
    /// Shows a shape, in the place of the one that is there, and keeps no command for it.
    static bool showAlone(GraphShape& shape, const GeometryContainer& geometry);

    /// With its shapes; what it has hidden is seen again.
    void removeResult(const Uuid& id);
    /// All that results take the place of.
    std::vector<HiddenObject> hidden() const;

    /// Answers where a script lies now.
    using Locator = std::function<bool(const std::wstring& path, bool& flag, std::wstring& newPath)>;
    static Locator locator;
    /// Called at least twice a second while a graph runs. False stops it. Null goes on.
    static std::shared_ptr<const std::function<bool()>> goOn;

 private:
    struct Putting;
};

}  // namespace qxVantor
