#include "bridge/frames.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace qxVantor {

using qxUtil::Error;

constexpr size_t kLongest = INT32_MAX;

Error writeFrame(qxTCP::Socket& socket, const std::vector<char>& payload) {
    if (payload.size() > kLongest) return Error::ofSystem(EMSGSIZE);
    const auto length = static_cast<uint32_t>(payload.size());
    std::vector<char> frame;
    frame.reserve(sizeof length + payload.size());
    const char* bytes = reinterpret_cast<const char*>(&length);
    frame.insert(frame.end(), bytes, bytes + sizeof length);
    frame.insert(frame.end(), payload.begin(), payload.end());
    return socket.write(frame.data(), frame.size());
}

Error readPayload(qxTCP::Socket& socket, uint32_t length, std::vector<char>& payload) {
    payload.clear();
    if (length > kLongest) return Error::ofSystem(EMSGSIZE);
    constexpr size_t kFirst = 1 << 20;
    for (size_t done = 0; done < length; done = payload.size()) {
        payload.resize(std::min<size_t>(length, std::max(kFirst, 2 * done)));
        if (Error error = socket.read(payload.data() + done, payload.size() - done)) return error;
    }
    return {};
}

Error readFrame(qxTCP::Socket& socket, std::vector<char>& payload) {
    uint32_t length = 0;
    if (Error error = socket.read(&length, sizeof length)) return error;
    return readPayload(socket, length, payload);
}

bool waitReadable(qxTCP::Socket& socket, double seconds, Error& error) {
    std::vector<qxTCP::Socket*> readable;
    qxTCP::Socket* const sockets[] = {&socket};
    error = qxTCP::waitReadable(sockets, seconds, readable);
    return !readable.empty();
}

}  // namespace qxVantor
