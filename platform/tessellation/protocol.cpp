/*
 * Carries requests for triangles from a program to a server and meshes back over one socket.
 * Requests and replies are packet files, which EncapsulatedStream wraps in blocks so that the
 * reader knows where a file ends and leaves alone what follows it. Both sides must make matching
 * calls in the same order, sendItems with readItems, sendTick with readTick and sendReply with
 * readReply, because a tick is a bare byte that nothing marks as such. Failures are thrown as
 * Error.
 */
#include "tessellation/protocol.h"

#include <algorithm>
#include <cstring>

#include "application/tolerances.h"
#include "base/os/sockets.h"
#include "base/os/streams.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "nurbs/packets.h"
#include "packets/packets.h"
#include "packets/registry.h"
#include "packets/streams.h"

using qxUtil::Error;

// Writing and reading both go through this list, so its order is the layout in the packet, and
// both ends of the connection must have the same one.
template <class Io>
static void fields(Io& io, VODTessParams& params) {
    io(params.type, params.tessellateShells, params.failOnAny, params.tolerance, params.maxEdgeLength,
       params.stitchTolerance, params.normalTolerance, params.isStrict);
}

namespace qxTess {

namespace {

constexpr char kItems[] = "qx.httess.items", kMeshes[] = "qx.httess.meshes";

void check(const Error& error) {
    if (error) throw error;
}

/// A packet file on a connection that goes on behind it: in blocks that begin with their length. An empty one ends it.
class EncapsulatedStream final : public qxOS::IOStream {
 public:
    explicit EncapsulatedStream(qxTCP::Socket& socket) : m_socket(socket) {}

    // Goes on across blocks: with 30 bytes left, a request for 100 takes these, reads the next
    // length and takes 70 more. Less than was asked for comes only at the empty block or on an
    // error.
    Error read(void* destination, size_t size, size_t& done) override {
        for (done = 0; done < size && !m_atEnd;) {
            if (m_left == 0) {
                if (m_error = m_socket.read(&m_left, sizeof(m_left)); m_error) return m_error;
                m_atEnd = m_left == 0;
                continue;
            }
            const size_t more = std::min<size_t>(size - done, m_left);
            if (m_error = m_socket.read(static_cast<char*>(destination) + done, more); m_error)
                return m_error;
            m_left -= static_cast<uint32_t>(more);
            done += more;
        }
        return {};
    }
    /// What failed on the connection, behind everything else that may be told of it.
    const Error& error() const { return m_error; }
    // Trying for one more byte also takes the closing empty block off the connection, if that
    // hasn't happened yet. Left there, it would be read as the start of the next message.
    bool isAtEnd() {
        char byte;
        size_t done = 0;
        return !read(&byte, 1, done) && done == 0;
    }

    Error write(const void* source, size_t size, size_t& done) override {
        const char* bytes = static_cast<const char*>(source);
        for (done = 0; done < size;) {
            const size_t more = std::min(size - done, kMostInBlock - m_block.size());
            m_block.insert(m_block.end(), bytes + done, bytes + done + more);
            done += more;
            if (m_block.size() == kMostInBlock)
                if (Error error = flush()) return error;
        }
        return {};
    }
    // An empty block is held back, since a length of 0 would tell the reader that the file is
    // over. After the first error nothing more is sent.
    Error flush() override {
        if (!m_block.empty() && !m_error) sendBlock();
        return m_error;
    }
    Error end() {
        // The flush has emptied the block, so a length of 0 goes out alone as the end mark.
        if (!flush()) sendBlock();
        return m_error;
    }

 private:
    static constexpr size_t kMostInBlock = 64 * 1024;

    void sendBlock() {
        const auto length = static_cast<uint32_t>(m_block.size());
        m_error = m_socket.write(&length, sizeof(length));
        if (length && !m_error) m_error = m_socket.write(m_block.data(), length);
        m_block.clear();
    }

    qxTCP::Socket& m_socket;
    Error m_error;
    std::vector<char> m_block;
    uint32_t m_left = 0;  ///< of the block that is being read
    bool m_atEnd = false;
};

}  // namespace

TessProtocol::TessProtocol(std::unique_ptr<qxTCP::Socket> socket) : m_socket(std::move(socket)) {
    m_socket->setNoDelay(true);
}
TessProtocol::~TessProtocol() = default;

template <class Write>
void TessProtocol::sendPackets(Write write) {
    EncapsulatedStream stream(*m_socket);
    ioBufferedStreamOutput out;
    out.openIOStream(stream);
    ioWriteContext io(out, nullptr);
    io.startFile();
    write(io);
    io.endFile();
    // Closing moves what is still buffered into the stream, so it must come before end(), or those
    // bytes would follow the end mark.
    out.close();
    check(stream.end());
    if (!io.isGood()) throw Error(kNonsense, "socket/packetfile error");
}

template <class Register>
void TessProtocol::readPackets(Register registerTypes) {
    EncapsulatedStream stream(*m_socket);
    ioBufferedStreamInput in;
    in.openIOStream(stream);
    ioSimplePacketRegistry registry(true);
    ioReadContext io(in, &registry);
    qxZQ::ReadInterface kernel(io);
    registerTypes(registry, kernel);
    io.readFile(&kernel);
    const bool isWhole = io.isGood() && stream.isAtEnd();
    // An error of the connection is told first, as the general one below would hide the cause.
    check(stream.error());
    if (!isWhole) throw Error(kNonsense, "socket/packetfile error");
    io.keepUsedObjects();
    kernel.deleteUnclaimed();
}

// ---- The program's side

void TessProtocol::sendItems(std::span<const Request> items) {
    // readItems takes this byte off before the packet file. Its value isn't looked at, but without
    // it the block lengths would be read one byte off.
    const char begin = 0;
    check(m_socket->write(&begin, 1));
    sendPackets([&](ioWriteContext& io) {
        qxZQ::WriteInterface kernel(io);
        for (const Request& item : items) kernel.writePF(item.geometry);
        io.startPacket(kItems, nullptr);
        io.writeDouble(get_max_continuity_gap());  // the one setting of users that counts for triangles
        io.writeInt(static_cast<int>(items.size()));
        // For geometries A, B, A the numbers are 0, 1, 0, and the third item carries no reference.
        for (const Request& item : items) {
            // Only one can have an object from the file: the others are told where it is.
            const auto first = std::ranges::find(items, item.geometry, &Request::geometry);
            io.writeInt(static_cast<int>(first - items.begin()));
            if (&*first == &item) io.writeReference(item.geometry);
            io(item.params);
        }
        io.endPacket();
    });
}

void TessProtocol::readTick() {
    char done;
    check(m_socket->read(&done, 1));
}

// Null means that the server answered with a 0 in place of a mesh. No answer in the file, a mesh
// without triangles or an unsound one is an error.
std::unique_ptr<qxGeom::CompactMesh> TessProtocol::readReply() {
    std::unique_ptr<qxGeom::CompactMesh> mesh;
    bool isAnswer = false;
    readPackets([&](ioSimplePacketRegistry& registry, qxZQ::ReadInterface&) {
        registry.add(kMeshes, [&](ioClientReadContext& client) {
            isAnswer = true;
            if (client.io.getInt() == 0) return;
            mesh = std::make_unique<qxGeom::CompactMesh>();
            client.io(*mesh);
        });
    });
    if (!isAnswer || (mesh && (mesh->triangles.empty() || !meshIsSound(*mesh))))
        throw Error(kNonsense, "socket/packetfile error");
    return mesh;
}

// ---- The server's side

void TessProtocol::DeleteWhole::operator()(zq_ob* object) const {
    if (object->kind != ZqKind::Face) return zq_delete(&object);
    auto* faces = static_cast<zq_face*>(object);
    zq_db_face_l(&faces);
}

// The objects belong to items.geometry and the requests only point at them, so the two must be
// kept together.
TessProtocol::Items TessProtocol::readItems() {
    char begin;
    check(m_socket->read(&begin, 1));
    Items items;
    readPackets([&](ioSimplePacketRegistry& registry, qxZQ::ReadInterface& kernel) {
        qxZQ::registerPackets(registry, &kernel);
        registry.add(kItems, [&](ioClientReadContext& client) {
            set_max_continuity_gap(client.io.getDouble());
            items.requests.resize(client.io.getCount());
            for (size_t i = 0; i < items.requests.size(); ++i) {
                const auto first = static_cast<size_t>(client.io.getInt());
                // The number may name this request or an earlier one, as later ones have no
                // geometry yet. A negative number becomes huge as size_t and is rejected too.
                if (first > i) return client.io.rejectPacket();
                if (first == i) items.geometry.emplace_back(kernel.take<zq_ob>());
                items.requests[i].geometry =
                    first == i ? items.geometry.back().get() : items.requests[first].geometry;
                client.io(items.requests[i].params);
            }
        });
    });
    return items;
}

void TessProtocol::sendTick() {
    const char done = 1;
    check(m_socket->write(&done, 1));
}

// A null mesh is a regular answer. A result without triangles has to be passed as null, because
// readReply takes an empty mesh for an error.
void TessProtocol::sendReply(const qxGeom::CompactMesh* mesh) {
    sendPackets([&](ioWriteContext& io) {
        io.startPacket(kMeshes, nullptr);
        io.writeInt(mesh ? 1 : 0);
        if (mesh) io(*mesh);
        io.endPacket();
    });
}

}  // namespace qxTess
