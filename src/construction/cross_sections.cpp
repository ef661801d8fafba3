#include "construction/cross_sections.h"

#include <utility>

#include "application/tolerances.h"
#include "construction/section_cutting.h"
#include "events/followers.h"
#include "events/node_changes.h"
#include "nurbs/curves/knots.h"

using qxLinear::Plane;
using qxLinear::Point;

// ---- Sections

const DagNodeInstance& XSection::instance() const {
    return m_object.instance();
}

const XSection::Curves& XSection::computeSections(double tolerance) {
    if (m_isComputed && (tolerance <= 0 || m_tolerance <= tolerance)) return m_curves;
    m_curves.clear();
    const DagNodeInstance& node = instance();
    if (!node.isValid()) return m_curves;
    m_isComputed = true;
    m_tolerance = tolerance > 0 ? tolerance : get_crv_fit_tolerance();
    NodeSection found = std::move(MO_cut_with_planes(node, {&m_plane, 1}, m_tolerance)[0]);
    m_isWhole = found.isWhole;
    if (!m_isWhole) return m_curves;
    for (PlaneSection& section : found.curves) {
        zq_bs_chv_ln01(section.curve.get());
        m_curves.emplace_back(section.curve.release());
    }
    return m_curves;
}
void XSection::dropCurves() {
    m_curves.clear();
    m_isComputed = false;
}

// ---- Objects

/// Never freed: whoever holds an object may live to the end of the process.
static Followers<XSectionObject>& cutObjects() {
    static auto& all = *new Followers<XSectionObject>;
    return all;
}

/// The node, and the groups that say which of its appearances is meant.
template <class Visit>
static void forEachNode(const DagNodeInstance& instance, Visit visit) {
    visit(instance.node());
    if (instance.path()) std::ranges::for_each(instance.path()->nodes, visit);
}

XSectionObject::XSectionObject(DagNodeInstance instance) : m_instance(std::move(instance)) {
    forEachNode(m_instance, [this](const Dag_node* node) { cutObjects().add(node, this); });
}
XSectionObject::~XSectionObject() {
    leaveNode();
}

void XSectionObject::leaveNode() {
    forEachNode(m_instance, [this](const Dag_node* node) { cutObjects().remove(node, this); });
    m_instance = {};
}

static void onChanged(Dag_node* node) {
    cutObjects().forEach(node, [](XSectionObject* object) { object->dropCurves(); });
}
static void onTrimmed(int, Dag_node* node, int) {
    onChanged(node);
}

void MO_sections_listen() {
    NodeChanges<onChanged>::connect();
    MSG_connect_dag_trim_surface(onTrimmed);
    MSG_connect_dag_untrim_surface(onTrimmed);
    MSG_connect_dag_destroyed([](int, Dag_node* node) {
        cutObjects().forEach(node, [](XSectionObject* object) {
            object->leaveNode();
            object->dropCurves();
        });
    });
}

/// Equivalent planes lie nearly as far from the origin, so only those have to be looked at.
XSection* XSectionObject::find(const Plane& plane) const {
    const double reach =
        4 * qxLinear::epsilonTol * (1 + distance(plane.point(), Point()));  // the normal may tilt, too
    const double height = plane.constant();
    const auto end = m_sections.upper_bound(height + reach);
    for (auto at = m_sections.lower_bound(height - reach); at != end; ++at)
        if (equivalent(at->second->plane(), plane)) return at->second.get();
    return nullptr;
}

XSection& XSectionObject::findOrAdd(const Plane& plane) {
    if (XSection* section = find(plane)) return *section;
    return *m_sections.emplace(plane.constant(), std::make_unique<XSection>(*this, plane))->second;
}

void XSectionObject::dropCurves() {
    for (const auto& [height, section] : m_sections) section->dropCurves();
}
