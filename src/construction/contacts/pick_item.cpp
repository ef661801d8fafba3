#include "construction/contacts/pick_item.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "construction/contacts/contact.h"
#include "construction/cross_sections.h"
#include "display/entities/displayables.h"
#include "geometry/trims/trim_matching.h"
#include "nurbs/build.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/splines.h"
#include "shapes/surfaces.h"
#include "system/user_messages.h"

namespace qxDMD {

PickItem::PickItem(const DagNodeInstance& node) {
    if (!node.isValid()) return;
    if (node.type() == DAG_CURVE) {
        *this = PickItem(node, startt_node(DAG_get_zq_spline(node.node())));
        m_kind = Curve;
        return;
    }
    m_object = node.node();
    m_kind = Node;
    m_owner = DagNodeInstance(node.parentNode(), node.path());
}

PickItem::PickItem(const DagNodeInstance& node, zq_cnode* cv, bool asEditPoint)
    : m_object(cv), m_kind(asEditPoint ? EditPoint : CurveCV), m_owner(node) {}
PickItem::PickItem(const DagNodeInstance& node, zq_snode* cv)
    : m_object(cv), m_kind(SurfaceCV), m_owner(node) {}
PickItem::PickItem(const DagNodeInstance& node, zq_snode* before, Kind atUOrV, int step)
    : m_object(before), m_kind(atUOrV + step), m_owner(node) {}
PickItem::PickItem(const DagNodeInstance& node, zq_tedge* edge)
    : m_object(edge), m_kind(TrimEdge), m_owner(node) {}
PickItem::PickItem(MO_Curve_on_Surface* curve, const Dag_path* path)
    : m_object(curve), m_kind(CurveOnSurface), m_owner(curve ? curve->surfaceNode : nullptr, path) {}

namespace {

/// A trim edge that is the same line, as far as anybody can tell.
zq_tedge* edgeAlong(const MO_CmdContact& line, const Dag_node* node) {
    zq_tedge* found = nullptr;
    const bool atU = line.type == MO_CmdContact::AtU;
    const auto isSame = [](double a, double b) { return std::abs(a - b) <= qxLinear::epsilonTol; };
    const auto look = [&](zq_tedge* edge) {
        const zq_spline* curve = edge->pedge ? edge->pedge->first : nullptr;
        double value, start, end;
        if (found || !curve || edge->pedge->pieces != 1) return;
        if (!(atU ? MC_query_iso_u : MC_query_iso_v)(curve, qxLinear::epsilonTol, &value, &start, &end))
            return;
        if (start > end) std::swap(start, end);
        if (isSame(value, line.value) && isSame(start, line.min) && isSame(end, line.max)) found = edge;
    };
    zq_for_ring_edges(DAG_get_first_trim_region(node), look);
    return found;
}

/// The edge that covers the same part of the curve.
zq_tedge* edgeAlongCurve(const MO_CmdContact& part, const Dag_node* node) {
    constexpr double kSamePart = 0.01;
    const zq_spline* curve = part.curve->spline;
    if (part.min == part.max || !curve) return nullptr;
    const double start = curve->start(), length = curve->end() - start;
    const auto match = MO_cos_find_trim_edge(node, part.curve, start + length * (part.min + part.max) / 2);
    if (!match) return nullptr;
    const auto [from, to] = std::minmax({(match->from - start) / length, (match->to - start) / length});
    return std::abs(from - part.min) <= kSamePart && std::abs(to - part.max) <= kSamePart ? match->edge
                                                                                          : nullptr;
}

}  // namespace

PickItem::PickItem(VO_Displayable* displayable)
    : m_object(displayable),
      m_kind(Displayable),
      m_owner(displayable ? DISP_ground_node(displayable) : nullptr) {}

PickItem::PickItem(XSection* section)
    : m_object(section), m_kind(CrossSection), m_owner(section ? section->instance() : DagNodeInstance()) {}

PickItem::PickItem(const MoContact& contact, bool lineAsEdge, bool curveAsEdge) {
    const MO_CmdContact& place = contact.contact();
    const DagNodeInstance& node = contact.instance();
    switch (place.type) {
        case MO_CmdContact::AtU:
        case MO_CmdContact::AtV: {
            const bool atU = place.type == MO_CmdContact::AtU;
            if (zq_tedge* edge = lineAsEdge ? edgeAlong(place, node.node()) : nullptr) {
                *this = PickItem(node, edge);
                return;
            }
            zq_snode* before =
                MS_find_snode_less_or_equal(DAG_get_zq_surface(node.node()), !atU, place.value);
            const zq_snode* next = !before ? nullptr : atU ? before->nextu : before->nextv;
            int step = 0;
            if (next) {
                const double from = atU ? *before->knotu : *before->knotv,
                             to = atU ? *next->knotu : *next->knotv;
                const int steps = std::max(DAG_get_patch_precision(node.node()) - 1, 1);
                if (to > from)  // the nearest line that is drawn
                    step = static_cast<int>(std::lround(steps * (place.value - from) / (to - from)));
            }
            *this = PickItem(node, before, atU ? AtU : AtV, step);
            return;
        }
        case MO_CmdContact::CurveOnSurface:
            if (zq_tedge* edge = curveAsEdge ? edgeAlongCurve(place, node.node()) : nullptr)
                *this = PickItem(node, edge);
            else
                *this = PickItem(place.curve, node.path());
            return;
        case MO_CmdContact::TrimEdge:
            *this = PickItem(node, place.edge);
            return;
        case MO_CmdContact::FreeCurve:
            *this = PickItem(node);
            return;
        case MO_CmdContact::CrossSection:
            *this = PickItem(place.section);
            return;
        default:
            return;
    }
}

std::optional<PickRecord> PickItem::toPickRecord() const {
    const MoContact contact(*this);
    if (!contact.xyzCurve(true)) return std::nullopt;
    return PickRecord{contact.contact(), contact.instance()};
}

Dag_node* PickItem::dagNode() const {
    if (!m_object) return nullptr;
    return m_kind == Node ? static_cast<Dag_node*>(m_object) : owner();
}

DagNodeInstance PickItem::ownerInstance() const {
    if (MO_dag_path_is_empty(dagPath()) || MO_dag_path_last(dagPath()) != owner()) return m_owner;
    auto path = MO_dag_path_copy(dagPath());  // the path leads to the owner, and doesn't name it
    path->nodes.pop_back();
    return DagNodeInstance(owner(), std::move(path));
}

zq_snode* PickItem::asSurfaceControlNode() const {
    return as<zq_snode>(m_kind == SurfaceCV || (m_kind & (AtU | AtV)));
}
static VO_Displayable* ofKind(VO_Displayable* displayable, DISP_Kind kind) {
    return displayable && displayable->kind() == kind ? displayable : nullptr;
}
VO_Displayable* PickItem::asCurvePoint() const {
    return ofKind(asKind72(), DISP_CURVE_POINT);
}
VO_Displayable* PickItem::asSrfPoint() const {
    return ofKind(asKind72(), DISP_SURFACE_POINT);
}
VO_Displayable* PickItem::asCosPoint() const {
    return ofKind(asKind72(), DISP_COS_POINT);
}
MO_Curve_on_Surface* PickItem::asCurveOnSurface() const {
    return as<MO_Curve_on_Surface>(m_kind == CurveOnSurface);
}

bool PickItem::operator==(const PickItem& other) const {
    return m_object == other.m_object && m_kind == other.m_kind && m_owner == other.m_owner;
}
bool PickItem::operator<(const PickItem& other) const {
    const auto place = [](const PickItem& item) {
        return std::tuple(reinterpret_cast<uintptr_t>(item.owner()),
                          reinterpret_cast<uintptr_t>(item.m_object), item.m_kind);
    };
    if (place(*this) != place(other)) return place(*this) < place(other);
    const bool isFirst = MO_dag_path_is_empty(dagPath()),
               isOtherFirst = MO_dag_path_is_empty(other.dagPath());
    if (isFirst || isOtherFirst) return isFirst && !isOtherFirst;
    return MO_dag_path_less(dagPath(), other.dagPath());
}

}  // namespace qxDMD

Dag_node* MO_duplicate_picked_curve(const qxDMD::PickItem& item) {
    const MoContact contact(item);
    const zq_spline* curve = contact.xyzCurve(true);
    if (!curve) {
        api_error_printf("Can not duplicate that curve");
        return nullptr;
    }
    const bool isOnSurface = contact.isOnSurface();
    const char* name = !isOnSurface && contact.node() ? contact.node()->name.c_str()
                       : item.asTrimEdge()            ? "trim_edge"
                                                      : "curve";
    Dag_node* node = DAG_new_spline_node(zq_bs_copy(curve), name);
    if (!isOnSurface && contact.node()) DAG_copy_display(contact.node(), node);
    return node;
}
