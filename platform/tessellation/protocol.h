// What a program and its tessellation servers say to each other, over a connection for each server:
//
//     the program                        the server
//     a byte, then some items     -->
//                                 <--    a byte for each item as soon as it is done
//                                 <--    their meshes, each by itself, in the items' order
//
// All of it throws qxUtil::Error when the connection fails (`hasEnded`), or the other side says something else.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "base/error.h"
#include "nurbs/fwd.h"
#include "tessellation/tessellation.h"

namespace qxTCP {
class Socket;
}

namespace qxTess {

class TessProtocol {
 public:
    explicit TessProtocol(std::unique_ptr<qxTCP::Socket> socket);
    ~TessProtocol();
    qxTCP::Socket& socket() const { return *m_socket; }

    // The program's side
    void sendItems(std::span<const Request> items);
    void readTick();
    std::unique_ptr<qxGeom::CompactMesh> readReply();  ///< null for an item without triangles

    // The server's side
    struct DeleteWhole {
        void operator()(zq_ob* object) const;  ///< of a face, all behind it too
    };
    struct Items {
        std::vector<Request> requests;
        std::vector<std::unique_ptr<zq_ob, DeleteWhole>> geometry;
    };
    Items readItems();
    void sendTick();
    void sendReply(const qxGeom::CompactMesh* mesh);

    /// Whether the error tells that the other side is gone or silent, not that it speaks nonsense.
    static bool hasEnded(const qxUtil::Error& error) { return error.code() != kNonsense; }

 private:
    static constexpr int kNonsense = -1;

    template <class Write>
    void sendPackets(Write write);
    template <class Register>
    void readPackets(Register registerTypes);

    std::unique_ptr<qxTCP::Socket> m_socket;
};

}  // namespace qxTess
