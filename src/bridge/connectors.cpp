#include <exception>

#include "vorel/VantorConnector.h"
#include "vorel/product.h"

namespace qxVantor {

// ---- What all connectors do

VantorConnector::VantorConnector() : m_session(std::make_shared<TcpSession>()) {}
VantorConnector::~VantorConnector() = default;

bool VantorConnector::isOpened() const {
    return m_session->isOpened();
}
bool VantorConnector::isConnected() const {
    return m_session->isConnected();
}
void VantorConnector::close() {
    m_session->close();
}

void VantorConnector::setState(ConnectionState state) {
    if (m_state == state) return;
    m_state = state;
    onStateChanged.send(state);
}

void VantorConnector::writeData(const std::vector<char>& payload) {
    m_session->write(payload);
}
void VantorConnector::storeRequest(std::shared_ptr<Request> request) {
    m_pending.emplace(std::pair(request->getId(), request->getOpcode()), request);
}
void VantorConnector::removeRequest(std::shared_ptr<Request> request) {
    m_pending.erase({request->getId(), request->getOpcode()});
}

std::shared_ptr<Message> VantorConnector::getPendingOrCreateNewMessage(MessageOpcode opcode, int id) {
    const auto found = m_pending.find({id, opcode});
    return found == m_pending.end() ? construct(opcode, id) : found->second;
}

void VantorConnector::sendProtocolSettings() {
    constexpr uint32_t kProtocol = 1;
    constexpr Uuid kClient{0x7c1d3f52, 0x4be84a06, 0x9a3e60d1, 0x25f7b84c};
    constexpr GeometryType kUnderstood[] = {
        GeometryType::Point,   GeometryType::Curve,        GeometryType::CurveGroup,
        GeometryType::Surface, GeometryType::SurfaceGroup, GeometryType::TSpline,
        GeometryType::Vector,  GeometryType::Plane,        GeometryType::Mesh};
    int understood = 0;
    for (const GeometryType type : kUnderstood) understood |= static_cast<int>(type);

    WriteSerializer writer;
    writer.writeU8(static_cast<uint8_t>(MessageOpcode::ProtocolSettings));
    writer.writeU32(incrementRequestId());
    writer.writeU32(kProtocol);
    writer.writeUuid(kClient);
    writer.writeWString(L"Vorel");
    writer.writeBool(true);
    writer.writeBool(true);
    writer.writeU16(static_cast<uint16_t>(understood));
    writeData(writer.buffer());
}

bool VantorConnector::parseAuthorization(ReadSerializer& reader) {
    if (reader.remaining() == 0) return false;
    if (reader.readU8() != 1) {
        setState(ConnectionState::Refused);
        m_session->close();
        return false;
    }
    m_isAuthorized = true;
    PingSender::instance().addSession(m_session);
    setState(ConnectionState::Connected);
    return true;
}

std::shared_ptr<Message> VantorConnector::parseMessage(ReadSerializer& reader) {
    try {
        auto opcode = static_cast<MessageOpcode>(reader.readU8());
        const int id = static_cast<int>(reader.readU32());
        auto error = ErrorCode::None;
        if (opcode == MessageOpcode::Error) {
            opcode = static_cast<MessageOpcode>(reader.readU8());
            error = static_cast<ErrorCode>(reader.readU8());
        }
        const std::shared_ptr<Message> message = getPendingOrCreateNewMessage(opcode, id);
        if (!message) return nullptr;
        message->setErrorCode(error);
        message->handle(reader);
        return message;
    } catch (const std::exception&) {
        m_session->close();
        return nullptr;
    }
}

bool VantorConnector::sendScaleFactor(double factor) {
    if (!isConnected() || !m_isAuthorized) return false;
    WriteSerializer writer;
    writer.writeU8(static_cast<uint8_t>(MessageOpcode::ScaleFactor));
    writer.writeU32(0);
    writer.writeF64(factor);
    return m_session->write(writer.buffer());
}

void VantorConnector::clearConnection() {
    if (!m_isAuthorized) return;
    m_pending.clear();
    PingSender::instance().removeSession(m_session);
    m_isAuthorized = false;
    setState(ConnectionState::Disconnected);
}

// ---- Runners

/// Between two calls of who waits, in milliseconds.
static constexpr int kStep = 500;

VantorRunnerConnector::~VantorRunnerConnector() = default;

bool VantorRunnerConnector::open() {
    constexpr int kPatience = 20000;
    const std::string endpoint = getEndpoint();
    if (endpoint.empty()) return false;
    close();
    if (!getSession()->openSynchronous(endpoint)) return false;
    sendProtocolSettings();
    std::error_code error;
    bool isThere = false;
    for (int waited = 0; !isThere && !error && waited < kPatience; waited += kStep) {
        onWait.send();
        isThere = getSession()->waitForData(kStep, error);
    }
    std::vector<char> answer;
    if (!isThere || !getSession()->read(answer)) return close(), false;
    ReadSerializer reader(std::move(answer));
    return parseAuthorization(reader);
}

std::shared_ptr<Message> VantorRunnerConnector::construct(MessageOpcode, int) {
    return nullptr;
}
void VantorRunnerConnector::processMessage(std::shared_ptr<Message>) {}

template <class Request, class Prepare>
std::shared_ptr<Request> VantorRunnerConnector::ask(Prepare prepare) {
    const auto request = std::make_shared<Request>(this, incrementRequestId());
    prepare(*request);
    m_current = request;
    const bool isAnswered = waitForRequest(request);
    m_current.reset();
    return isAnswered ? request : nullptr;
}

/// Answers to others come in between: to requests that were cancelled, for example.
bool VantorRunnerConnector::waitForRequest(const std::shared_ptr<OutgoingRequest>& request) {
    request->start();
    while (!request->isCompleted()) {
        std::error_code error;
        const bool isThere = getSession()->waitForData(kStep, error);
        if (!isThere && error) break;
        onWait.send();
        if (request->isCancelled()) return false;
        if (!isThere) continue;
        std::vector<char> payload;
        if (!getSession()->read(payload)) break;
        ReadSerializer reader(std::move(payload));
        parseMessage(reader);
    }
    if (request->isCompleted()) return !request->isCancelled();
    removeRequest(request);
    close();
    return false;
}

void VantorRunnerConnector::cancelLastRequest() {
    if (m_current) m_current->cancel();
}

std::shared_ptr<LoadScriptRequest> VantorRunnerConnector::loadScript(const Uuid& id, const std::wstring& path,
                                                                     bool forceReload) {
    return ask<LoadScriptRequest>([&](LoadScriptRequest& request) {
        request.setScriptInfo(id, path);
        request.setForceReload(forceReload);
    });
}
std::shared_ptr<SetSessionIdRequest> VantorRunnerConnector::setSessionId(const Uuid& id) {
    return ask<SetSessionIdRequest>([&](SetSessionIdRequest& request) { request.setSessionId(id); });
}
std::shared_ptr<SetInputsRequest> VantorRunnerConnector::setInputs(const InputNodes& inputs) {
    return ask<SetInputsRequest>([&](SetInputsRequest& request) { request.setInputs(inputs); });
}
std::shared_ptr<CalculateRequest> VantorRunnerConnector::calculate() {
    return ask<CalculateRequest>([](CalculateRequest&) {});
}
std::shared_ptr<GetInputsRequest> VantorRunnerConnector::getInputs() {
    return ask<GetInputsRequest>([](GetInputsRequest&) {});
}
std::shared_ptr<GetExtraNodesInfoRequest> VantorRunnerConnector::getExtraNodeInfo() {
    return ask<GetExtraNodesInfoRequest>([](GetExtraNodesInfoRequest&) {});
}

VantorManager::~VantorManager() {
    for (int i = 2; i >= 0; --i) held[i].reset();
}

}  // namespace qxVantor
