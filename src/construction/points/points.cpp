#include "construction/points/points.h"

#include <cmath>
#include <vector>

#include "base/report.h"
#include "construction/points/points_in_space.h"
#include "nurbs/build.h"

namespace qxDMD {

/// The code under which reports tell how points come, go and change their base.
static constexpr int kTraces = 1700;

static const void* address(const qx::ReferenceCount* object) {
    return object;
}

// ---- Points

/// The point may end before the history does.
class Point::AssignCommand final : public qxHearthBase::ModelCommand<AssignCommand> {
 public:
    AssignCommand(qxUndo::Group* group, std::shared_ptr<Point*> point, qx::Reference<PointBase> base)
        : ModelCommand(group),
          m_point(std::move(point)),
          m_before((*m_point)->m_base),
          m_after(std::move(base)) {}
    bool apply() override { return put(m_after); }
    bool undo() override { return put(m_before); }

 private:
    // The destructor of Point nulls the shared handle, so a step whose point has ended does
    // nothing and still returns true.
    bool put(const qx::Reference<PointBase>& base) const {
        if (*m_point) (*m_point)->put(base);
        return true;
    }

    // Has to be declared before m_before, which is initialized by reading through it.
    std::shared_ptr<Point*> m_point;
    qx::Reference<PointBase> m_before, m_after;
};

Point::Point() {
    rptDebug(kTraces, "Point: allocating(%p) empty\n", address(this));
}
Point::Point(const qx::Reference<PointBase>& base) {
    rptDebug(kTraces, "Point: allocating(%p) with base(%p)\n", address(this), address(base.get()));
    setBase(base);
}
Point::~Point() {
    rptDebug(kTraces, "Point: deleting(%p)\n", address(this));
    deleted.send(this);
    if (m_handle) *m_handle = nullptr;
    if (m_base) m_base->m_clients.erase(this);
}

qx::Reference<PointBase> Point::setBase(const qx::Reference<PointBase>& base) {
    const qx::Reference<PointBase> before = m_base;
    if ((!base || base->isUndoable()) && qxHearthBase::undoGetGroup()) {
        if (!m_handle) m_handle = std::make_shared<Point*>(this);
        qxHearthBase::runCommand<AssignCommand>(m_handle, base);
    } else {
        put(base);
    }
    return before;
}

void Point::put(qx::Reference<PointBase> base) {
    if (base) base = base->eldest().present();
    if (base == m_base) return;
    rptDebug(kTraces, "Point: replacing base(%p) with(%p)\n", address(m_base.get()), address(base.get()));
    if (m_base) m_base->m_clients.erase(this);
    // After the swap the parameter holds the old base, which therefore lives at least until the
    // listeners of changed have been told.
    std::swap(m_base, base);
    if (m_base) m_base->m_clients.insert(this);
    changed.send(this);
}

bool Point::isValid() const {
    return m_base && m_base->isValid();
}
qxLinear::Point Point::position() const {
    return m_base ? m_base->position() : qxLinear::Point();
}

// ---- Bases

PointBase::PointBase(bool undoable) : m_isUndoable(undoable) {
    rptDebug(kTraces, "PointBase: allocating(%p)\n", address(this));
}
PointBase::~PointBase() {
    rptDebug(kTraces, "PointBase: deleting(%p)\n", address(this));
    if (m_insteadOf) m_insteadOf->m_standIn = nullptr;
}

void PointBase::notifyClients() {
    if (m_clients.empty()) return;
    const qx::Reference<PointBase> stay(this);
    // Listeners may remove clients or end them, so the loop goes over a copy and skips whoever is
    // no longer registered.
    for (Point* client : std::vector<Point*>(m_clients.begin(), m_clients.end()))
        if (m_clients.contains(client)) client->changed.send(client);
}

qx::Reference<PointBase> PointBase::makeStandIn() const {
    return new SpacePoint;
}

PointBase& PointBase::eldest() {
    PointBase* base = this;
    while (base->m_insteadOf) base = base->m_insteadOf.get();
    return *base;
}

/// Who carries its points as things are. One that stood in before does so again: steps of the history may know it.
qx::Reference<PointBase> PointBase::present() {
    if (isThere()) return this;
    qx::Reference<PointBase> standIn = m_standIn;
    if (!standIn) {
        standIn = makeStandIn();
        standIn->standAt(position());
        standIn->m_insteadOf = this;
        m_standIn = standIn.get();
    }
    return standIn->present();
}

void PointBase::leave() {
    for (PointBase* next = m_standIn; next; next = next->m_standIn) next->standAt(position());
}

void PointBase::settle() {
    std::vector<qx::Reference<PointBase>> bases;
    for (PointBase* base = &eldest(); base; base = base->m_standIn) bases.emplace_back(base);
    for (const auto& base : bases)
        for (Point* client : std::vector<Point*>(base->m_clients.begin(), base->m_clients.end()))
            if (base->m_clients.contains(client)) client->put(base);
}

PointBase::End PointBase::endOf(const zq_spline* curve, double t) {
    double domain[2] = {0, 1};
    zq_domain(curve, domain);
    if (std::abs(t - domain[0]) < qxLinear::epsilonTol) return AtStart;
    return std::abs(t - domain[1]) < qxLinear::epsilonTol ? AtEnd : Between;
}

}  // namespace qxDMD
