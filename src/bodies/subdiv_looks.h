// New faces of a subdivision body look as those around them.
#pragma once
#include <map>
#include <vector>

#include "bodies/subdiv.h"

namespace qxDMD {

class FaceLooks {
 public:
    explicit FaceLooks(const Subdiv& body) : m_body(body) {}

    /// A new face, which isn't in its place yet. One that was there before gives it its look at once.
    void add(const SubdivFace& face, const SubdivFace* before);
    /// The others get what most of their neighbours wear. It spreads from face to face, and to those that lie apart where all others have
    /// got the same. `cage` is the one they belong to.
    void apply(const Subdiv::Cage& cage);
    /// Then no neighbour is there to give them a look.
    bool areAllNew(const Subdiv::Cage& cage) const { return int32_t(m_new.size()) == cage.faceCount(); }

    /// The patch looks as the other one does.
    static void dress(Dag_node* patch, const Dag_node* wearer);

 private:
    struct Votes {
        const Dag_node* wearer;
        int count;
    };
    using Wearers = std::map<int32_t, const Dag_node*>;  ///< by face
    std::vector<Votes> votesAround(const Subdiv::Cage& cage, int32_t face, const Wearers& known) const;

    const Subdiv& m_body;
    std::map<int32_t, SubdivFace> m_new;
};

}  // namespace qxDMD
