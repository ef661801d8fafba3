/*
 * Holds the requests and notifications that travel over a connector. start() writes a header and
 * the body from onWrite(), has the connector keep the request and sends the bytes; handle() later
 * parses the answer with onRead() and completes the request through onHandle(). The concrete
 * classes add little more than their bodies, where the order of reads and writes is the wire
 * format and has to match the other side.
 */
#include "bridge/wire.h"
#include "vorel/VantorMessages.h"

namespace qxVantor {

IConnector::~IConnector() = default;

Message::Message(IConnector* connector, MessageOpcode opcode, int id)
    : m_connector(connector), m_opcode(opcode), m_id(id) {}
Message::~Message() = default;

void Message::onRead(ReadSerializer&) {}
void Message::onHandle() {
    m_connector->processMessage(shared_from_this());
}

void Message::handle(ReadSerializer& reader) {
    // With an error set there is no body to parse, but onHandle() still runs, so that a failed
    // request completes as well.
    if (m_error == ErrorCode::None) onRead(reader);
    reader.clear();
    onHandle();
}

// Unless a class overrides this, its request is just the header that start() writes: 1 byte of
// opcode and 4 of id.
void Request::onWrite(WriteSerializer&) {}
IncomingRequest::~IncomingRequest() = default;

void OutgoingRequest::start() {
    // The request has to be owned by a shared_ptr already, or shared_from_this() throws.
    const auto self = std::static_pointer_cast<Request>(shared_from_this());
    WriteSerializer writer;
    writer.writeU8(static_cast<uint8_t>(getOpcode()));
    writer.writeU32(getId());
    onWrite(writer);
    // Stored before the bytes leave, so that an answer that comes at once finds its request.
    getConnector()->storeRequest(self);
    getConnector()->writeData(writer.buffer());
}

void OutgoingRequest::onHandle() {
    // cancel() sets this flag too, so a late answer to a cancelled request ends here and
    // onCompleted isn't sent.
    if (m_isCompleted) return;
    // Keeps the request alive when the connector lets go of its share, until the handlers of
    // onCompleted have run.
    const auto self = std::static_pointer_cast<OutgoingRequest>(shared_from_this());
    getConnector()->removeRequest(self);
    m_isCompleted = true;
    onCompleted.send(self);
}

void OutgoingRequest::cancel() {
    const auto self = std::static_pointer_cast<Request>(shared_from_this());
    // Marked before anything is sent, so that an answer arriving from here on is ignored by
    // onHandle().
    m_isCompleted = m_isCancelled = true;
    setErrorCode(ErrorCode::Cancelled);
    WriteSerializer writer;
    // The other side is told by an Error message under the id of the request: opcode 1 byte, id 4,
    // the cancelled opcode 1 and the error code 1, which makes 7 in all.
    writer.writeU8(static_cast<uint8_t>(MessageOpcode::Error));
    writer.writeU32(getId());
    writer.writeU8(static_cast<uint8_t>(getOpcode()));
    writer.writeU8(static_cast<uint8_t>(ErrorCode::Cancelled));
    getConnector()->writeData(writer.buffer());
    getConnector()->removeRequest(self);
}

// ---- Requests

LoadScriptRequest::LoadScriptRequest(IConnector* connector, int id)
    : OutgoingRequest(connector, MessageOpcode::LoadScript, id) {}
void LoadScriptRequest::onWrite(WriteSerializer& writer) {
    // This is a Uuid of the class's own, not the number given to the constructor, which start()
    // has written as getId().
    writer.writeUuid(m_id);
    writer.writeWString(m_path);
    writer.writeBool(m_isForced);
}

SetSessionIdRequest::SetSessionIdRequest(IConnector* connector, int id)
    : OutgoingRequest(connector, MessageOpcode::SetSessionId, id) {}
void SetSessionIdRequest::onWrite(WriteSerializer& writer) {
    writer.writeUuid(m_id);
}

namespace {
constexpr size_t kUuidBytes = sizeof(Uuid);

template <class Add>
void readUuids(ReadSerializer& reader, Add add) {
    for (size_t left = reader.readCount(kUuidBytes); left > 0; --left) add(reader.readUuid());
}
}  // namespace

SetInputsRequest::SetInputsRequest(IConnector* connector, int id)
    : OutgoingRequest(connector, MessageOpcode::SetInputs, id) {}
void SetInputsRequest::onWrite(WriteSerializer& writer) {
    writeInputNodes(writer, m_inputs);
}
// The answer is a plain list of ids, and they are appended to those in m_missing.
void SetInputsRequest::onRead(ReadSerializer& reader) {
    readUuids(reader, [&](const Uuid& id) { m_missing.push_back(id); });
}

CalculateRequest::CalculateRequest(IConnector* connector, int id)
    : OutgoingRequest(connector, MessageOpcode::Calculate, id) {}
void CalculateRequest::onRead(ReadSerializer& reader) {
    // Beyond its id, an output counts for at least 12 bytes: 4 each for the name, the geometry
    // list and the contexts, even if all are empty.
    constexpr size_t kLeastBytes = kUuidBytes + 3 * sizeof(uint32_t);
    for (size_t left = reader.readCount(kLeastBytes); left > 0; --left) {
        BakedEntity& output = m_outputs.emplace_back();
        output.id = reader.readUuid();
        output.name = reader.readWString();
        output.geometry = readGeometryList(reader);
        output.contexts = readContexts(reader);
    }
    for (size_t left = reader.readCount(sizeof(uint32_t)); left > 0; --left)
        m_messages.push_back(reader.readString());
    readUuids(reader, [&](const Uuid& id) { m_removed.insert(id); });
    readUuids(reader, [&](const Uuid& id) { m_added.insert(id); });
}

GetScriptRequest::GetScriptRequest(IConnector* connector, int id)
    : OutgoingRequest(connector, MessageOpcode::GetScript, id) {}
void GetScriptRequest::onRead(ReadSerializer& reader) {
    m_id = reader.readUuid();
    m_path = reader.readWString();
    for (size_t left = reader.readSize(kUuidBytes + sizeof(uint32_t)); left > 0; --left) {
        // Read ahead of the call below: arguments may be evaluated in any order, but the id comes
        // before the contexts in the data.
        const Uuid node = reader.readUuid();
        m_contexts.emplace_back(node, readContexts(reader));
    }
}

GetInputsRequest::GetInputsRequest(IConnector* connector, int id)
    : OutgoingRequest(connector, MessageOpcode::GetInputs, id) {}
void GetInputsRequest::onRead(ReadSerializer& reader) {
    m_inputs = readInputNodes(reader);
}

GetExtraNodesInfoRequest::GetExtraNodesInfoRequest(IConnector* connector, int id)
    : OutgoingRequest(connector, MessageOpcode::GetExtraNodesInfo, id) {}
void GetExtraNodesInfoRequest::onRead(ReadSerializer& reader) {
    // What nodes and groups have in common: the id, 4 bytes for the text and 16 for the two
    // coordinates. A node adds 2 for its flags; the id of its group isn't counted, since it
    // follows only if hasGroup is set.
    constexpr size_t kPlacedBytes = kUuidBytes + sizeof(uint32_t) + 2 * sizeof(double);
    for (size_t left = reader.readCount(kPlacedBytes + 2); left > 0; --left) {
        const Uuid id = reader.readUuid();
        std::wstring name = reader.readWString();
        const double x = reader.readF64(), y = reader.readF64();
        const bool isVisible = reader.readBool(), hasGroup = reader.readBool();
        const Uuid group = hasGroup ? reader.readUuid() : Uuid{};
        m_nodes.emplace(id, ExtraNodeInfo(id, std::move(name), x, y, group, isVisible));
    }
    for (size_t left = reader.readCount(kPlacedBytes); left > 0; --left) {
        const Uuid id = reader.readUuid();
        std::wstring title = reader.readWString();
        const double x = reader.readF64(), y = reader.readF64();
        m_groups.emplace_back(id, std::move(title), x, y);
    }
    // Serves both maps: the enum that a 16-bit number is cast to comes from the map's own
    // mapped_type. Filters precede browsers in the data.
    const auto readCodes = [&](auto& codes) {
        using Code = typename std::decay_t<decltype(codes)>::mapped_type;
        for (size_t left = reader.readCount(kUuidBytes + sizeof(int16_t)); left > 0; --left) {
            const Uuid node = reader.readUuid();
            codes.emplace(node, static_cast<Code>(reader.readI16()));
        }
    };
    readCodes(m_filters);
    readCodes(m_browsers);
}
std::wstring GetExtraNodesInfoRequest::getNodeName(const Uuid& id) const {
    // An id that isn't known gives an empty name, not an error.
    const auto found = m_nodes.find(id);
    return found == m_nodes.end() ? std::wstring() : found->second.getName();
}

ScriptSavedNotification::ScriptSavedNotification(IConnector* connector, int id)
    : Message(connector, MessageOpcode::ScriptSaved, id) {}
void ScriptSavedNotification::onRead(ReadSerializer& reader) {
    m_original = reader.readWString();
    // The second path is in the data only if the flag before it is true; otherwise m_new stays as
    // it was.
    if (reader.readBool()) m_new = reader.readWString();
}

}  // namespace qxVantor
