// Whom an event concerns: who follows a thing of the scene is found by one look, however many follow others.
#pragma once
#include <unordered_map>
#include <vector>

#include "base/in_order.h"

/// It owns neither things nor followers: each takes itself out before it ends.
template <class Follower>
class Followers {
 public:
    void add(const void* thing, Follower* follower) { m_of[thing].insert(follower); }
    void remove(const void* thing, Follower* follower) {
        const auto found = m_of.find(thing);
        if (found == m_of.end()) return;
        found->second.erase(follower);
        if (found->second.empty()) m_of.erase(found);
    }
    bool has(const void* thing, Follower* follower) const {
        const auto found = m_of.find(thing);
        return found != m_of.end() && found->second.contains(follower);
    }

    /// Visits those that there are now. They may come and go meanwhile; who has gone isn't visited any more.
    template <class Visit>
    void forEach(const void* thing, Visit visit) const {
        const auto found = m_of.find(thing);
        if (found == m_of.end()) return;
        for (Follower* each : std::vector<Follower*>(found->second.begin(), found->second.end()))
            if (has(thing, each)) visit(each);
    }

 private:
    std::unordered_map<const void*, SetInOrder<Follower*>> m_of;
};
