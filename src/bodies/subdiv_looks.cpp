#include "bodies/subdiv_looks.h"

#include <algorithm>

#include "scene/asks.h"
#include "scene/look/colour.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "shading/assignment.h"

namespace qxDMD {

namespace {

/// A patch that shows the look of its face; null where patches differ.
const Dag_node* wearerOf(const SubdivFace& face) {
    Dag_node* first = face.patches.front();
    if (!DAG_get_render_info(first, false)) return nullptr;
    const auto isLikeIt = [&](Dag_node* patch) {
        return patch == first || Ir_nodes_share_shaders(first, patch);
    };
    return std::ranges::all_of(face.patches, isLikeIt) ? first : nullptr;
}

void dress(const SubdivFace& face, const Dag_node* wearer) {
    const AR_ObjectInfo* info = DAG_get_render_info(const_cast<Dag_node*>(wearer), false);
    for (Dag_node* patch : face.patches) {
        if (info) DAG_set_render_info(patch, sceneAsks.copyRenderInfo(info));
        if (DAG_has_colour(wearer)) DAG_copy_colour(wearer, patch);
    }
}

}  // namespace

void FaceLooks::add(const SubdivFace& face, const SubdivFace* before) {
    if (!before)
        m_new.emplace(face.id, face);
    else if (const Dag_node* wearer = wearerOf(*before))
        dress(face, wearer);
}

/// Null where nobody has a look, or two are worn equally often.
const Dag_node* FaceLooks::majorityAround(const Subdiv::Cage& cage, int32_t face,
                                          const std::map<int32_t, const Dag_node*>& known) const {
    struct Votes {
        const Dag_node* wearer;
        int count;
    };
    std::vector<Votes> all;
    cage.eachSide(face, [&](int32_t e) {
        if (cage.twin(e) == qxGeom::kNone) return;
        const int32_t other = cage.faceOf(cage.twin(e));
        const SubdivFace* there = m_new.contains(other) ? nullptr : m_body.getFace(other);
        const auto found = known.find(other);
        const Dag_node* wearer = found != known.end() ? found->second : there ? wearerOf(*there) : nullptr;
        if (!wearer) return;
        const auto isSame = [&](const Votes& votes) {
            return votes.wearer == wearer ||
                   Ir_nodes_share_shaders(const_cast<Dag_node*>(votes.wearer), const_cast<Dag_node*>(wearer));
        };
        const auto votes = std::ranges::find_if(all, isSame);
        votes == all.end() ? all.push_back({wearer, 1}) : void(++votes->count);
    });
    std::ranges::sort(all, std::greater(), &Votes::count);
    const bool isTied = all.size() > 1 && all[0].count == all[1].count;
    return all.empty() || isTied ? nullptr : all[0].wearer;
}

void FaceLooks::apply(const Subdiv::Cage& cage) {
    if (int32_t(m_new.size()) == cage.faceCount()) return;
    std::vector<int32_t> waiting;
    for (const auto& [id, face] : m_new) waiting.push_back(id);
    std::map<int32_t, const Dag_node*> known;
    // Wave after wave. What one wave finds counts for the next.
    while (!waiting.empty()) {
        std::map<int32_t, const Dag_node*> found;
        for (const int32_t id : waiting)
            if (const Dag_node* wearer = majorityAround(cage, id, known)) found[id] = wearer;
        if (found.empty()) break;
        known.insert(found.begin(), found.end());
        std::erase_if(waiting, [&](int32_t id) { return known.contains(id); });
    }
    for (const auto& [id, wearer] : known) dress(m_new.at(id), wearer);
}

}  // namespace qxDMD
