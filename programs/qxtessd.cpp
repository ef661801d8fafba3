// A tessellation server: `qxtessd --port N` connects to a program that waits there on this machine, and turns the shapes it gets
// into triangles until that program closes the connection, or ends.
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <thread>

#include "base/os/sockets.h"
#include "nurbs/records.h"
#include "tessellation/protocol.h"

ZqNodeHooks zq_node_hooks;  // here nobody wants to hear of control points

namespace {

/// While a shape takes its time, nothing is read: so this notices that the program is gone, and ends the process. The program says
/// nothing before it has its answers.
class Watch {
 public:
    explicit Watch(qxTCP::Socket& socket) : m_thread([this, &socket] { run(socket); }) { m_thread.detach(); }
    void begin() { ++m_batches; }
    void end() { ++m_batches; }

 private:
    void run(qxTCP::Socket& socket) {
        constexpr double kStep = 0.5;  // seconds
        for (;;) {
            const unsigned batch = m_batches;  // odd while there is one
            std::vector<qxTCP::Socket*> readable;
            if (batch % 2)
                waitReadable(std::span<qxTCP::Socket* const>({&socket}), kStep, readable);
            else
                m_batches.wait(batch);
            if (!readable.empty() && batch == m_batches) ::_exit(0);
        }
    }

    std::atomic<unsigned> m_batches{0};
    std::thread m_thread;
};

void serve(qxTess::TessProtocol& program) {
    Watch watch(program.socket());
    for (;;) {
        const qxTess::TessProtocol::Items items = program.readItems();
        std::vector<std::unique_ptr<qxGeom::CompactMesh>> meshes;
        watch.begin();
        for (const qxTess::Request& request : items.requests) {
            const bool isLast = meshes.size() + 1 == items.requests.size();
            meshes.push_back(std::move(qxTess::tessellate({&request, 1})[0]));
            if (isLast) watch.end();
            program.sendTick();
        }
        for (const auto& mesh : meshes) program.sendReply(mesh.get());
    }
}

}  // namespace

int main(int count, char** words) {
    if (count != 3 || std::strcmp(words[1], "--port") != 0) {
        std::fprintf(stderr, "usage: %s --port N\n", words[0]);
        return 2;
    }
    auto socket = std::make_unique<qxTCP::ClientSocket>(qxTCP::Address(std::string("127.0.0.1:") + words[2]));
    constexpr double kPatience = 5;  // seconds
    if (const qxUtil::Error error = socket->connect(kPatience)) {
        std::fprintf(stderr, "%s: %s\n", words[0], error.what());
        return 1;
    }
    qxTess::TessProtocol program(std::move(socket));
    try {
        serve(program);
    } catch (const qxUtil::Error& error) {
        ::_exit(qxTess::TessProtocol::hasEnded(error) ? 0 : 1);  // a thread still watches
    }
}
