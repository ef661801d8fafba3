// Kinds that read several surfaces as one, as fillets do with their sides, and thicknesses with all of a body.
#pragma once
#include <algorithm>
#include <functional>
#include <span>
#include <vector>

struct Dag_node;

class ReadsWholePosts {
 public:
    /// Walls over one curve have got another one. Who reads all of them takes that as well, and answers true.
    virtual bool takeWall(Dag_node* wall, std::span<Dag_node* const> beside) = 0;

 protected:
    ~ReadsWholePosts() = default;

    /// `nodeOf`: the surface of each element, which is made from one.
    template <class T, class NodeOf>
    static bool takeInto(std::vector<T>& surfaces, Dag_node* wall, std::span<Dag_node* const> beside,
                         NodeOf nodeOf) {
        const auto isRead = [&](const Dag_node* its) {
            return std::ranges::find(surfaces, its, nodeOf) != surfaces.end();
        };
        if (isRead(wall) || !std::ranges::all_of(beside, isRead)) return false;
        surfaces.emplace_back(wall);
        return true;
    }
};
