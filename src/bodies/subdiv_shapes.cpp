#include "bodies/subdiv_shapes.h"

#include "construction/contacts/pick_item.h"
#include "scene/edits.h"
#include "universe/universe.h"

namespace qxDMD {

bool SubdivRevolve::run(const zq_spline* curve) {
    const Subdiv::Cage cage = curve ? qxDGD::revolvedCage(*curve, how) : Subdiv::Cage();
    if (cage.faceCount() == 0) return false;
    if (m_body) {
        m_body->setControlCage(cage);
        return m_body->update();
    }
    m_body = createSubdiv(cage);
    if (!m_body) return false;
    DAG_insert_beside(VO_getWorld(), m_body->dagNode());
    return true;
}

namespace {

/// At a face of the cage, or at the surface of one.
template <class Edit>
bool editAt(const PickItem& pick, const Edit& edit) {
    const SubdivFace* face = SubdivFace::get(pick.dagNode());
    const bool isOfCage = pick.kind() == ITEM_SUBDIV_FACE;
    Subdiv* body = isOfCage ? Subdiv::get(pick.owner()) : face ? face->body : nullptr;
    const int32_t number = isOfCage ? static_cast<int32_t>(reinterpret_cast<intptr_t>(pick.object())) - 1
                           : face   ? face->id
                                    : -1;
    if (!body || !body->getControlCage().hasFace(number)) return false;
    Subdiv::Cage cage = body->getControlCage();
    edit(cage, number);
    body->setControlCage(std::move(cage));
    body->update();
    return true;
}

}  // namespace

bool subdivSmoothAtPick(const PickItem& pick, double amount) {
    return editAt(pick, [=](Subdiv::Cage& cage, int32_t face) { smoothCage(cage, face, amount); });
}

bool subdivRelaxAtPick(const PickItem& pick, double amount, bool movesBorders) {
    return editAt(pick,
                  [=](Subdiv::Cage& cage, int32_t face) { relaxCage(cage, face, amount, movesBorders); });
}

}  // namespace qxDMD
