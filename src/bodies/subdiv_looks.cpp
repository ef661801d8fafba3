#include "bodies/subdiv_looks.h"

#include <algorithm>

#include "scene/asks.h"
#include "scene/look/colour.h"
#include "scene/look/render_info.h"
#include "shading/assignment.h"

namespace qxDMD {

namespace {

bool lookAlike(const Dag_node* a, const Dag_node* b) {
    return a == b || Ir_nodes_share_shaders(const_cast<Dag_node*>(a), const_cast<Dag_node*>(b));
}

/// A patch that shows the look of its face; null where patches differ.
const Dag_node* wearerOf(const SubdivFace& face) {
    Dag_node* first = face.patches.front();
    if (!DAG_get_render_info(first, false)) return nullptr;
    const auto isLikeIt = [&](const Dag_node* patch) { return lookAlike(first, patch); };
    return std::ranges::all_of(face.patches, isLikeIt) ? first : nullptr;
}

void dressAll(const SubdivFace& face, const Dag_node* wearer) {
    for (Dag_node* patch : face.patches) FaceLooks::dress(patch, wearer);
}

}  // namespace

void FaceLooks::dress(Dag_node* patch, const Dag_node* wearer) {
    const AR_ObjectInfo* const info = DAG_get_render_info(const_cast<Dag_node*>(wearer), false);
    if (info) DAG_set_render_info(patch, sceneAsks.copyRenderInfo(info));
    if (DAG_has_colour(wearer)) DAG_copy_colour(wearer, patch);
}

void FaceLooks::add(const SubdivFace& face, const SubdivFace* before) {
    if (!before)
        m_new.emplace(face.id, face);
    else if (const Dag_node* wearer = wearerOf(*before))
        dressAll(face, wearer);
}

/// The most first. None where nobody has a look.
std::vector<FaceLooks::Votes> FaceLooks::votesAround(const Subdiv::Cage& cage, int32_t face,
                                                     const Wearers& known) const {
    std::vector<Votes> all;
    cage.eachSide(face, [&](int32_t e) {
        if (cage.twin(e) == qxGeom::kNone) return;
        const int32_t other = cage.faceOf(cage.twin(e));
        const SubdivFace* there = m_new.contains(other) ? nullptr : m_body.getFace(other);
        const auto found = known.find(other);
        const Dag_node* wearer = found != known.end() ? found->second : there ? wearerOf(*there) : nullptr;
        if (!wearer) return;
        const auto votes =
            std::ranges::find_if(all, [&](const Votes& votes) { return lookAlike(votes.wearer, wearer); });
        votes == all.end() ? all.push_back({wearer, 1}) : void(++votes->count);
    });
    std::ranges::sort(all, std::greater(), &Votes::count);
    return all;
}

void FaceLooks::apply(const Subdiv::Cage& cage) {
    if (m_new.empty() || areAllNew(cage)) return;
    std::vector<int32_t> waiting;
    for (const auto& [id, face] : m_new) waiting.push_back(id);
    Wearers known;
    bool areAllAlike = true;
    // Wave after wave. What one wave finds counts for the next.
    while (!waiting.empty()) {
        Wearers found;
        for (const int32_t id : waiting) {
            const std::vector<Votes> votes = votesAround(cage, id, known);
            areAllAlike &= votes.size() < 2;
            if (votes.size() == 1 || (votes.size() > 1 && votes[0].count > votes[1].count))
                found[id] = votes[0].wearer;
        }
        if (found.empty()) break;
        known.insert(found.begin(), found.end());
        std::erase_if(waiting, [&](int32_t id) { return known.contains(id); });
    }
    if (known.empty()) return;
    const Dag_node* const first = known.begin()->second;
    const auto isLikeIt = [&](const auto& its) { return lookAlike(first, its.second); };
    if (areAllAlike && std::ranges::all_of(known, isLikeIt))
        for (const int32_t id : waiting) known[id] = first;
    for (const auto& [id, wearer] : known) dressAll(m_new.at(id), wearer);
}

}  // namespace qxDMD
