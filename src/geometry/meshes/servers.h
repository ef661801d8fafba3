// Shapes become triangles in processes of their own, one for each processor, which stay between runs. Threads are faster to
// start; but a process that a broken shape ends or holds up costs some time, and not the program.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "tessellation/tessellation.h"

/// Used by one thread at a time.
class TessDispatcher {
 public:
    static TessDispatcher& instance();

    TessDispatcher();
    ~TessDispatcher();  ///< ends the processes

    /// Answers what `qxTess::tessellate` does. That also does the work where `qxtessd` doesn't lie in the application's binary
    /// folder, and makes up for what no server delivers. Only a shape that ends two servers, though these work, gets no triangles.
    std::vector<std::unique_ptr<qxGeom::CompactMesh>> tessellate(std::span<const qxTess::Request> requests,
                                                                 qxUtil::Progress* progress = nullptr);

    /// How long a server may be silent before it counts as held up, in seconds.
    double patience = 60;

 private:
    class Server;
    class Run;

    void startServers();
    std::unique_ptr<Server> newServer() const;
    void giveBack(std::unique_ptr<Server> server);

    std::vector<std::unique_ptr<Server>> m_idle;
    bool m_hasDelivered = false;  ///< the servers work
};
