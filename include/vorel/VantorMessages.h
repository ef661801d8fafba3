// What is said to a graph runner and to the application in which graphs are drawn, byte by byte: docs/graph-runners.md tells the
// protocol. Connectors (VantorConnector.h) send these messages; programs that talk to a peer in their own way derive from them.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "vorel/VantorGeometry.h"

namespace qxVantor {

/// All zero: no identifier.
using Uuid = std::array<uint32_t, 4>;

/// Calls its handlers in the order in which they came. A handler may connect and disconnect others and itself.
template <class... Args>
class Signal {
 public:
    /// The number is for `disconnect`.
    int connect(std::function<void(Args...)> handler) {
        m_handlers.emplace(++m_last, std::move(handler));
        return m_last;
    }
    void disconnect(int number) { m_handlers.erase(number); }
    void send(Args... args) const {
        const std::map<int, std::function<void(Args...)>> handlers = m_handlers;
        for (const auto& [number, handler] : handlers)
            if (m_handlers.count(number)) handler(args...);
    }

 private:
    std::map<int, std::function<void(Args...)>> m_handlers;
    int m_last = 0;
};

// ---- Bytes

/// Little-endian, without gaps. Reading beyond the end, and a count of more than there can be, throw std::runtime_error.
class VOREL_API ReadSerializer {
 public:
    explicit ReadSerializer(std::vector<char> payload);

    uint8_t readU8();
    bool readBool();
    uint16_t readU16();
    int readI16();
    uint32_t readU32();
    int64_t readI64();
    double readF64();
    Uuid readUuid();
    std::wstring readWString();
    std::string readString();
    void readBytes(char* destination, size_t count);
    void readU32Array(uint32_t* destination, size_t count);
    void readF64Array(double* destination, size_t count);
    void readU16Array(uint16_t* destination, size_t count);

    /// How many things follow, of which each takes so many bytes at least. None for numbers below 0.
    size_t readCount(size_t bytesEach);
    /// The same, where such a number can only be nonsense: it throws.
    size_t readSize(size_t bytesEach);
    size_t remaining() const { return m_payload.size() - m_position; }
    void clear();

 private:
    template <class T>
    T read();
    template <class T>
    void readArray(T* destination, size_t count);

    std::vector<char> m_payload;
    size_t m_position = 0;
};

class VOREL_API WriteSerializer {
 public:
    void writeU8(uint8_t value);
    void writeBool(bool value);
    void writeU16(uint16_t value);
    void writeU32(uint32_t value);
    void writeI64(int64_t value);
    void writeF64(double value);
    void writeUuid(const Uuid& value);
    void writeWString(const std::wstring& text);
    void writeString(const std::string& text);
    void writeBytes(const char* source, size_t count);
    void writeU32Array(const uint32_t* source, size_t count);
    void writeF64Array(const double* source, size_t count);
    void writeU16Array(const uint16_t* source, size_t count);

    const std::vector<char>& buffer() const { return m_bytes; }

 private:
    std::vector<char> m_bytes;
};

// ---- Messages

enum class MessageOpcode : int {
    ProtocolSettings = 1,
    GetScript = 25,
    LoadScript = 29,
    SetInputs = 30,
    ScaleFactor = 32,
    GetInputs = 36,
    GetExtraNodesInfo = 37,
    ScriptSaved = 38,
    SetSessionId = 40,
    Calculate = 101,
    Error = 200
};
/// Others than these are the peer's.
enum class ErrorCode : int { None = 0, Cancelled = 100 };

class Message;
class Request;

enum class ConnectionState : int { Connected = 0, Disconnected = 1, Refused = 2 };

/// How messages know their connection.
class VOREL_API IConnector {
 public:
    Signal<ConnectionState> onStateChanged;

    virtual bool isOpened() const = 0;
    virtual bool isConnected() const = 0;
    virtual ConnectionState getCurrentState() const = 0;
    virtual void setEndpoing(const std::string& endpoint) = 0;
    virtual std::string getEndpoint() const = 0;
    virtual bool open() = 0;
    virtual void close() = 0;
    /// The message for something that nobody has asked for, or null.
    virtual std::shared_ptr<Message> construct(MessageOpcode opcode, int id) = 0;
    /// It has been read by then.
    virtual void processMessage(std::shared_ptr<Message> message) = 0;
    virtual ~IConnector();

 protected:
    friend class OutgoingRequest;
    virtual void writeData(const std::vector<char>& payload) = 0;
    virtual void storeRequest(std::shared_ptr<Request> request) = 0;
    virtual void removeRequest(std::shared_ptr<Request> request) = 0;
};

/// Always owned by a std::shared_ptr.
class VOREL_API Message : public std::enable_shared_from_this<Message> {
 public:
    Message(IConnector* connector, MessageOpcode opcode, int id);
    virtual ~Message();

    ErrorCode getErrorCode() const { return m_error; }
    void setErrorCode(ErrorCode error) { m_error = error; }
    int getId() const { return m_id; }
    MessageOpcode getOpcode() const { return m_opcode; }
    /// Reads the rest of its payload, unless that tells an error, and acts on it.
    void handle(ReadSerializer& reader);

 protected:
    IConnector* getConnector() const { return m_connector; }

 private:
    virtual void onRead(ReadSerializer& reader);
    virtual void onHandle();

    IConnector* m_connector;
    ErrorCode m_error = ErrorCode::None;
    MessageOpcode m_opcode;
    int m_id;
};

class VOREL_API Request : public Message {
 public:
    using Message::Message;
    bool isCompleted() const { return m_isCompleted; }
    bool isCancelled() const { return m_isCancelled; }

 protected:
    friend class OutgoingRequest;
    virtual void onWrite(WriteSerializer& writer);

 private:
    bool m_isCompleted = false;
    bool m_isCancelled = false;
};

class VOREL_API OutgoingRequest : public Request {
 public:
    using Request::Request;
    /// Sent with the answer, not when it is cancelled.
    Signal<std::shared_ptr<OutgoingRequest>> onCompleted;

    void start();
    /// The peer is told. An answer that comes nevertheless is passed over.
    void cancel();

 private:
    void onHandle() override;
};

/// What a peer asks of this side. The library knows none.
class VOREL_API IncomingRequest : public Request {
 public:
    using Request::Request;
    ~IncomingRequest() override;
    Signal<> onAnswered;
};

// ---- What graphs get

enum class GeometryContextType : int {
    Curve = 1,
    Surface = 2,
    CurveOnSurface = 3,
    SurfaceGroup = 4,
    UVCurve = 5,
    Subdiv = 6,
    NurbsCV = 7,
    CurveGroup = 8,
    SubdivVertex = 9,
    Group = 11,
    TrimEdge = 12,
    ConstructionPoint = 13,
    ConstructionVector = 14,
    ConstructionPlane = 15,
    Mesh = 16
};

/// Names an object of the scene, or a part of it.
struct ContextInfo {
    GeometryContextType contextType{};
    Uuid entityId{};
    int firstIndex =
        0;  ///< row of a line, first index of a control vertex, vertex of a cage, region of a trim edge
    int secondIndex = 0;      ///< column, second index (-1 on a curve), boundary
    bool firstFlag = false;   ///< u is the same all along the line, not v
    int thirdIndex = 0;       ///< step of a line
    bool secondFlag = false;  ///< the control vertex is a curve's
    int fourthIndex = 0;      ///< edge of a boundary; place of a curve on its surface, counted from 1
};

/// An object of the scene that a graph works with.
class VOREL_API EntityContext {
 public:
    virtual ~EntityContext();
    virtual ContextInfo getContextInfo() const = 0;
    virtual std::shared_ptr<GeometryContainer> getGeometry() const = 0;
    /// False once the object is gone.
    virtual bool isValid() const = 0;

    /// Null where there is no such object.
    static std::shared_ptr<EntityContext> query(const ContextInfo& info);
    /// Of all that is on the active pick list, and that graphs can read.
    static std::vector<std::shared_ptr<EntityContext>> queryPicked();

    // ---- For programs that get shapes from a connection of their own. All of it can be undone.

    /// Puts a shape into the scene. Null for none, and for one that can't be shown.
    static std::shared_ptr<EntityContext> create(std::shared_ptr<GeometryContainer> shape);

    // False for what isn't in the scene, and for parts of an object where it takes a whole one.

    /// The object stays, and has this shape from now on. It has to be of the same kind. Vectors stay where they start. False, and no
    /// change, also for shells, and for what other objects hold in its shape, such as a plane through three points.
    virtual bool setGeometry(std::shared_ptr<GeometryContainer> shape);
    virtual bool removeFromGraph();
    virtual bool setInvisible(bool on);
    /// Puts it on the active pick list, which has a wrapper for it.
    virtual bool pick();
};

enum class NodeType : int {
    Select = 0,
    SendToVorel = 1,
    String = 2,
    Double = 3,
    Bool = 4,
    IntSlider = 5,
    DoubleSlider = 6,
    FileBrowser = 7,
    ComboBox = 8
};

/// A value that is set before a graph runs. Setters take any value, also beyond a slider's range.
class VOREL_API InputNode {
 public:
    explicit InputNode(const Uuid& id) : m_id(id) {}
    virtual ~InputNode();
    const Uuid& getId() const { return m_id; }
    virtual NodeType getType() const = 0;
    /// False when there is nothing left that it could send.
    virtual bool validate() { return true; }
    bool operator<(const InputNode& other) const { return m_id < other.m_id; }

 private:
    Uuid m_id;
};

template <NodeType kType, class Value>
class VOREL_API ValueNode : public InputNode {
 public:
    ValueNode(const Uuid& id, Value value) : InputNode(id), m_value(std::move(value)) {}
    NodeType getType() const final { return kType; }
    const Value& getValue() const { return m_value; }
    void setValue(Value value) { m_value = std::move(value); }

 private:
    Value m_value;
};

/// Objects of the scene, in the order in which they were picked.
class VOREL_API SelectInputNode final
    : public ValueNode<NodeType::Select, std::vector<std::shared_ptr<EntityContext>>> {
 public:
    using ValueNode::ValueNode;
    /// Objects that are gone leave it.
    bool validate() override;
};
/// Stands for the results.
class VOREL_API SendToVorelNode final : public InputNode {
 public:
    using InputNode::InputNode;
    NodeType getType() const override { return NodeType::SendToVorel; }
};
using StringInputNode = ValueNode<NodeType::String, std::wstring>;
using DoubleInputNode = ValueNode<NodeType::Double, double>;
using BoolInputNode = ValueNode<NodeType::Bool, bool>;
using FileBrowserInpuNode = ValueNode<NodeType::FileBrowser, std::wstring>;

template <NodeType kType, class Number>
class VOREL_API SliderNode final : public ValueNode<kType, Number> {
 public:
    SliderNode(const Uuid& id, Number min, Number max, Number step, Number value)
        : ValueNode<kType, Number>(id, value), m_min(min), m_max(max), m_step(step) {}
    Number getMin() const { return m_min; }
    Number getMax() const { return m_max; }
    Number getStep() const { return m_step; }

 private:
    Number m_min, m_max, m_step;
};
using IntSliderInputNode = SliderNode<NodeType::IntSlider, int>;
using DoubleSliderInputNode = SliderNode<NodeType::DoubleSlider, double>;

/// The value is the number of the chosen option.
class VOREL_API ComboBoxInputNode final : public ValueNode<NodeType::ComboBox, int> {
 public:
    ComboBoxInputNode(const Uuid& id, std::string options, int value, bool radio);
    std::string getOptions() const { return m_options; }
    bool isRadio() const { return m_isRadio; }

 private:
    std::string m_options;
    bool m_isRadio;
};

using InputNodes = std::vector<std::shared_ptr<InputNode>>;

// ---- What is asked of a peer. Answers are there once a request is completed without an error.

class VOREL_API LoadScriptRequest final : public OutgoingRequest {
 public:
    LoadScriptRequest(IConnector* connector, int id);
    void setScriptInfo(const Uuid& id, const std::wstring& path) { m_id = id, m_path = path; }
    void setForceReload(bool on) { m_isForced = on; }

 private:
    void onWrite(WriteSerializer& writer) override;

    Uuid m_id{};
    std::wstring m_path;
    bool m_isForced = false;
};

class VOREL_API SetSessionIdRequest final : public OutgoingRequest {
 public:
    SetSessionIdRequest(IConnector* connector, int id);
    void setSessionId(const Uuid& id) { m_id = id; }

 private:
    void onWrite(WriteSerializer& writer) override;

    Uuid m_id{};
};

class VOREL_API SetInputsRequest final : public OutgoingRequest {
 public:
    SetInputsRequest(IConnector* connector, int id);
    void setInputs(const InputNodes& inputs) { m_inputs = inputs; }
    /// Those that the script doesn't know.
    std::vector<Uuid> getMissingInputs() const { return m_missing; }

 private:
    void onWrite(WriteSerializer& writer) override;
    void onRead(ReadSerializer& reader) override;

    InputNodes m_inputs;
    std::vector<Uuid> m_missing;
};

/// A result of a graph.
struct BakedEntity {
    Uuid id{};  ///< of the graph's node
    std::wstring name;
    std::deque<std::shared_ptr<GeometryContainer>> geometry;
    std::vector<ContextInfo> contexts;  ///< the objects whose place it takes
};

class VOREL_API CalculateRequest final : public OutgoingRequest {
 public:
    CalculateRequest(IConnector* connector, int id);
    std::vector<BakedEntity>& getOutputs() { return m_outputs; }
    std::vector<std::string>& getMessages() { return m_messages; }
    const std::set<Uuid>& getRemovedInputNodes() const { return m_removed; }
    const std::set<Uuid>& getAddedInputNodes() const { return m_added; }

 private:
    void onRead(ReadSerializer& reader) override;

    std::vector<BakedEntity> m_outputs;
    std::vector<std::string> m_messages;
    std::set<Uuid> m_removed, m_added;
};

class VOREL_API GetScriptRequest final : public OutgoingRequest {
 public:
    using NodesToContexts = std::vector<std::pair<Uuid, std::vector<ContextInfo>>>;

    GetScriptRequest(IConnector* connector, int id);
    Uuid getScriptId() const { return m_id; }
    std::wstring getScriptPath() const { return m_path; }
    NodesToContexts getNodesToContextsInfo() const { return m_contexts; }

 private:
    void onRead(ReadSerializer& reader) override;

    Uuid m_id{};
    std::wstring m_path;
    NodesToContexts m_contexts;
};

class VOREL_API GetInputsRequest final : public OutgoingRequest {
 public:
    GetInputsRequest(IConnector* connector, int id);
    /// Null where a node is of an unknown kind.
    const InputNodes& getInputs() const { return m_inputs; }

 private:
    void onRead(ReadSerializer& reader) override;

    InputNodes m_inputs;
};

class ExtraNodeInfo {
 public:
    ExtraNodeInfo(const Uuid& id, std::wstring name, double x, double y, const Uuid& group, bool isVisible)
        : m_id(id), m_name(std::move(name)), m_x(x), m_y(y), m_group(group), m_isVisible(isVisible) {}
    const Uuid& getId() const { return m_id; }
    const std::wstring& getName() const { return m_name; }
    double getX() const { return m_x; }
    double getY() const { return m_y; }
    const Uuid& getGroupId() const { return m_group; }  ///< of no group: all zero
    bool isVisible() const { return m_isVisible; }

 private:
    Uuid m_id;
    std::wstring m_name;
    double m_x, m_y;
    Uuid m_group;
    bool m_isVisible;
};

class GroupNodeInfo {
 public:
    GroupNodeInfo(const Uuid& id, std::wstring title, double x, double y)
        : m_id(id), m_title(std::move(title)), m_x(x), m_y(y) {}
    const Uuid& getId() const { return m_id; }
    const std::wstring& getTitle() const { return m_title; }
    double getX() const { return m_x; }
    double getY() const { return m_y; }

 private:
    Uuid m_id;
    std::wstring m_title;
    double m_x, m_y;
};

/// The numbers are the peer's.
enum class SelectionFilter : int {};
enum class FileSystemBrowserType : int {};

class VOREL_API GetExtraNodesInfoRequest final : public OutgoingRequest {
 public:
    GetExtraNodesInfoRequest(IConnector* connector, int id);
    const std::map<Uuid, ExtraNodeInfo>& getNodes() const { return m_nodes; }
    const std::vector<GroupNodeInfo>& getGroups() const { return m_groups; }
    const std::map<Uuid, SelectionFilter>& getSelectionFilters() const { return m_filters; }
    const std::map<Uuid, FileSystemBrowserType>& getFileSystemBrowsers() const { return m_browsers; }
    std::wstring getNodeName(const Uuid& id) const;

 private:
    void onRead(ReadSerializer& reader) override;

    std::map<Uuid, ExtraNodeInfo> m_nodes;
    std::vector<GroupNodeInfo> m_groups;
    std::map<Uuid, SelectionFilter> m_filters;
    std::map<Uuid, FileSystemBrowserType> m_browsers;
};

/// The application in which graphs are drawn has stored one, perhaps under another name.
class VOREL_API ScriptSavedNotification final : public Message {
 public:
    ScriptSavedNotification(IConnector* connector, int id);
    std::wstring getOriginalFilename() const { return m_original; }
    std::wstring getNewFilename() const { return m_new; }
    bool filenameChanged() const { return !m_new.empty(); }

 private:
    void onRead(ReadSerializer& reader) override;

    std::wstring m_original, m_new;
};

}  // namespace qxVantor
