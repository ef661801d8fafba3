#include "construction/contact.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "application/tolerances.h"
#include "construction/cross_sections.h"
#include "construction/pick_item.h"
#include "construction/trim_records.h"
#include "geometry/curves/pieces.h"
#include "geometry/surfaces/world_copies.h"
#include "geometry/transforms.h"
#include "geometry/trim_curves.h"
#include "geometry/trim_matching.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/faces/faces.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/splines.h"

namespace {

constexpr double kSameParameter = 1e-6;

using Spline = ZqOwned<zq_spline>;
using Surface = ZqOwned<zq_surface>;

struct Domain {
    double u[2], v[2];
    const double (&along(MO_CmdContact::Type type) const)[2] { return type == MO_CmdContact::AtU ? u : v; }
    const double (&across(MO_CmdContact::Type type) const)[2] { return type == MO_CmdContact::AtU ? v : u; }
};

/// Nothing where the node shows no surface.
std::optional<Domain> domainOf(const Dag_node* node) {
    Domain domain;
    const zq_surface* surface = DAG_get_zq_surface(node);
    if (!surface || zq_dom_def_srf(surface, domain.u, domain.v) != 0) return std::nullopt;
    return domain;
}

bool isIsoparam(const MO_CmdContact& contact) {
    return contact.type == MO_CmdContact::AtU || contact.type == MO_CmdContact::AtV;
}

}  // namespace

bool MO_CmdContact::operator==(const MO_CmdContact& other) const {
    if (type != other.type) return false;
    const bool isSamePart = min == other.min && max == other.max;
    switch (type) {
        case AtU:
        case AtV:
            return value == other.value && isSamePart;
        case CurveOnSurface: {
            const bool isWhole = min == 0 && max == 0;  // and the value only tells where it was picked
            return curve == other.curve && isSamePart && (isWhole || value == other.value);
        }
        case TrimEdge:
            return edge == other.edge;
        case FreeCurve:
            return curveNumber == other.curveNumber;
        case CrossSection:
            return section == other.section && curveNumber == other.curveNumber;
        default:
            return true;
    }
}

// ---- Places

MoContact::MoContact(const DagNodeInstance& curve, int curveNumber) : m_node(curve) {
    if (!DAG_get_spline_n(curve.node(), curveNumber)) return;
    m_contact.type = MO_CmdContact::FreeCurve;
    m_contact.curveNumber = curveNumber;
}

MoContact::MoContact(const DagNodeInstance& surface, MO_Curve_on_Surface* curve)
    : m_node(surface), m_trimStage(DAG_get_trim_face_list(surface.node())) {
    if (!curve) return;
    m_contact.type = MO_CmdContact::CurveOnSurface;
    m_contact.curve = curve;
}

MoContact::MoContact(const DagNodeInstance& surface, zq_tedge* edge)
    : m_node(surface), m_trimStage(DAG_get_trim_face_list(surface.node())) {
    if (!edge) return;
    m_contact.type = MO_CmdContact::TrimEdge;
    m_contact.edge = edge;
}

MoContact::MoContact(const DagNodeInstance& surface, MO_CmdContact::Type atUOrV, double value)
    : MoContact(surface, atUOrV, value, {-HUGE_VAL, HUGE_VAL}) {}

MoContact::MoContact(const DagNodeInstance& surface, MO_CmdContact::Type atUOrV, double value,
                     const std::array<double, 2>& part)
    : m_node(surface), m_trimStage(DAG_get_trim_face_list(surface.node())) {
    const auto domain = domainOf(surface.node());
    if (!domain) return;
    const auto& [low, high] = domain->along(atUOrV);
    const auto& [start, end] = domain->across(atUOrV);
    const bool isOnSurface = value >= low - kSameParameter && value <= high + kSameParameter;
    if (!isOnSurface || !(part[0] < end) || !(part[1] > start)) return;
    m_contact.type = atUOrV;
    m_contact.value = std::clamp(value, low, high);
    m_contact.min = std::clamp(part[0], start, end);
    m_contact.max = std::clamp(part[1], start, end);
}

MoContact::MoContact(XSection* section, int curveNumber) {
    if (!section) return;
    m_node = section->instance();
    m_contact.type = MO_CmdContact::CrossSection;
    m_contact.section = section;
    m_contact.curveNumber = curveNumber;
}

namespace {

/// Lines between two knots are picked by their number from the first one on, out of as many as are drawn.
double placeOf(const qxDMD::PickItem& item, bool atU) {
    const zq_snode* before = item.asSurfaceControlNode();
    const zq_snode* next = atU ? before->nextu : before->nextv;
    const double from = atU ? *before->knotu : *before->knotv;
    const int step = item.step();
    if (step == 0 || !next) return from;
    const double to = atU ? *next->knotu : *next->knotv;
    return from + (to - from) * step / DAG_get_patch_precision(item.dagNode());
}

}  // namespace

MoContact::MoContact(const qxDMD::PickItem& item, bool lasting) {
    using qxDMD::PickItem;
    const DagNodeInstance node = item.instance();
    if (MO_Curve_on_Surface* curve = item.asCurveOnSurface())
        *this = MoContact(node, curve);
    else if (zq_tedge* edge = item.asTrimEdge())
        *this = MoContact(node, edge);
    else if (item.kind() == PickItem::Curve || item.kind() == DAG_CURVE_2)
        *this = MoContact(node, DAG_spline_index_of_cv(node.node(), static_cast<zq_cnode*>(item.object())));
    else if (item.kind() == PickItem::Node && node.type() == DAG_CURVE)
        *this = MoContact(node);
    else if (XSection* section = item.asCrossSection())
        *this = MoContact(section, 0);
    else if (item.kind() & PickItem::AtU)
        *this = MoContact(node, MO_CmdContact::AtU, placeOf(item, true));
    else if (item.kind() & PickItem::AtV)
        *this = MoContact(node, MO_CmdContact::AtV, placeOf(item, false));
    if (lasting) leaveTrimEdge();
}

bool MoContact::leaveTrimEdge() {
    if (m_contact.type != MO_CmdContact::TrimEdge) return false;
    MO_CmdContact place;
    double from, to;
    if (const auto along = MO_cos_find_for_trim_edge(node(), m_contact.edge)) {
        const double start = along->curve->spline->start(), length = along->curve->spline->end() - start;
        from = (along->from - start) / length, to = (along->to - start) / length;
        place.type = MO_CmdContact::CurveOnSurface;
        place.curve = along->curve;
        place.value = (along->from + along->to) / 2;
    } else {
        const Spline line(MC_merge_to_single_bspline(m_contact.edge->pedge));
        if (!line) return false;
        if (MC_query_iso_u(line.get(), kSameParameter, &place.value, &from, &to))
            place.type = MO_CmdContact::AtU;
        else if (MC_query_iso_v(line.get(), kSameParameter, &place.value, &from, &to))
            place.type = MO_CmdContact::AtV;
        else
            return false;
    }
    place.min = std::min(from, to), place.max = std::max(from, to);
    m_contact = place;
    if (from > to) m_reversed = !m_reversed;
    m_trimStage = DAG_get_trim_face_list(node());
    clearCurves();
    return true;
}

MoContact::MoContact(const PickRecord& record, std::optional<int> lastStage, bool update)
    : m_node(record.node), m_contact(record.contact), m_reversed(record.reversed), m_update(update) {
    if (!isOnSurface()) return;
    m_trimStage = DAG_get_trim_face_list(node());
    if (lastStage) m_trimStage = std::min(m_trimStage, *lastStage);
}

// ---- Trimmed surfaces: contacts keep to what is left of them

namespace {

/// Null where nothing was cut off.
zq_face* facesOfStage(const Dag_node* node, int stage) {
    const Trim_info* trims = DAG_get_trim_face(node);
    if (!trims || DAG_get_trim_face_list(node) < stage) return nullptr;
    return stage == DAG_get_trim_face_count(node) ? trims->face : MO_trim_record_stage_faces(trims, stage);
}

/// Of all parts of the line that lie in the faces or bound them, the one that it shares most with.
void fitLine(MO_CmdContact& line, zq_face* faces) {
    const bool atU = line.type == MO_CmdContact::AtU;
    const MO_CmdContact whole = line;
    double longest = 0;
    const auto offer = [&](double from, double to) {
        const double start = std::max(from, whole.min), end = std::min(to, whole.max);
        if (end - start <= longest) return;
        longest = end - start;
        line.min = start, line.max = end;
    };
    zq_for_ring(faces, [&](zq_face* face) {
        zq_curve* parts = (atU ? zq_crv_uface : zq_crv_vface)(whole.value, face);
        zq_for_ring(parts ? parts->first : nullptr,
                    [&](const zq_spline* piece) { offer(piece->start(), piece->end()); });
        zq_delete(&parts);
        zq_for_ring(face->outer, [&](zq_boundary* boundary) {
            zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
                double value, from, to;
                const zq_spline* curve =
                    edge->pedge && edge->pedge->pieces == 1 ? edge->pedge->first : nullptr;
                if (curve &&
                    (atU ? MC_query_iso_u : MC_query_iso_v)(curve, kSameParameter, &value, &from, &to) &&
                    std::abs(value - whole.value) <= kSameParameter)
                    offer(std::min(from, to), std::max(from, to));
            });
        });
    });
}

/// The part of a trim's curve that bounds the faces. Contacts with the whole curve stay whole.
void fitTrimCurve(MO_CmdContact& part, zq_face* faces) {
    const zq_spline* curve = part.curve->spline;
    if (!MO_cos_is_trim_boundary(part.curve) || !curve || !(part.max > part.min)) return;
    const double start = curve->start(), length = curve->end() - start;
    const auto match =
        MO_uv_curve_find_trim_edge_in_faces(faces, curve, start + length * (part.min + part.max) / 2);
    if (!match) return;
    part.min = (std::min(match->from, match->to) - start) / length;
    part.max = (std::max(match->from, match->to) - start) / length;
}

MO_CmdContact fitted(MO_CmdContact place, const Dag_node* node, int stage) {
    zq_face* const faces = facesOfStage(node, stage);
    if (faces && isIsoparam(place)) fitLine(place, faces);
    if (faces && place.type == MO_CmdContact::CurveOnSurface) fitTrimCurve(place, faces);
    return place;
}

}  // namespace

// ---- Drawing

struct MoContact::Drawn {
    Spline uv, xyz;
    Surface surface;
    bool inWorld = false;
};

namespace {

Spline part(Spline curve, double from, double to) {
    if (curve && (from > curve->start() || to < curve->end()))
        if (zq_spline* cut = zq_bs_trim(from, to, curve.get())) curve.reset(cut);
    return curve;
}

Spline inParameters(const MO_CmdContact& contact) {
    double from[2], to[2];
    switch (contact.type) {
        case MO_CmdContact::AtU:
        case MO_CmdContact::AtV: {
            const int constant = contact.type == MO_CmdContact::AtU ? 0 : 1;
            from[constant] = to[constant] = contact.value;
            from[1 - constant] = contact.min;
            to[1 - constant] = contact.max;
            return Spline(zq_bs_line_t2pt(contact.min, contact.max, from, to, 2));
        }
        case MO_CmdContact::CurveOnSurface: {
            Spline curve(MC_copy_to_xy(contact.curve->spline));
            if (!curve || !(contact.max > contact.min)) return curve;
            const double start = curve->start(), length = curve->end() - start;
            return part(std::move(curve), start + contact.min * length, start + contact.max * length);
        }
        case MO_CmdContact::TrimEdge:
            return Spline(MC_merge_to_single_bspline(contact.edge->pedge));
        default:
            return nullptr;
    }
}

Spline onSurface(const MO_CmdContact& contact, const zq_spline* uv, const zq_surface* surface,
                 double tolerance) {
    if (!uv || !surface) return nullptr;
    if (contact.type == MO_CmdContact::AtU)
        return part(Spline(zq_bs_srf_u(contact.value, surface)), contact.min, contact.max);
    if (contact.type == MO_CmdContact::AtV)
        return part(Spline(zq_bs_srf_v(contact.value, surface)), contact.min, contact.max);
    zq_curve* fitted = zq_crv_fit_bs_uv(uv, surface, tolerance / 2);
    Spline curve(fitted ? MC_merge_to_single_bspline(fitted) : nullptr);
    zq_delete(&fitted);
    return curve;
}

Spline inSpace(const DagNodeInstance& node, int curveNumber, bool inWorld) {
    Spline curve(zq_copy(DAG_get_spline_n(node.node(), curveNumber)));
    if (curve && inWorld) {
        double matrix[4][4];
        node.worldMatrixArray(matrix);
        MO_transform_zq_spline(matrix, curve.get());
    }
    return curve;
}

/// Sections lie in the world.
Spline ofSection(const DagNodeInstance& node, const MO_CmdContact& contact, bool inWorld) {
    const XSection::Curves& curves = contact.section->computeSections();
    if (contact.curveNumber < 0 || contact.curveNumber >= static_cast<int>(curves.size())) return nullptr;
    Spline curve(zq_copy(curves[contact.curveNumber].getZQ()));
    if (inWorld) return curve;
    const auto back = node.worldMatrix().inverse();
    if (!back) return nullptr;
    double matrix[4][4];
    back->get(matrix);
    MO_transform_zq_spline(matrix, curve.get());
    return curve;
}

}  // namespace

const MoContact::Drawn* MoContact::draw(bool inWorld) const {
    if (m_drawn && m_drawn->inWorld == inWorld) return m_drawn.get();
    auto drawn = std::make_shared<Drawn>();
    drawn->inWorld = inWorld;
    if (isOnSurface()) {
        drawn->surface = inWorld ? MO_copy_world_surface(node(), m_node.path())
                                 : Surface(zq_copy(DAG_get_zq_surface(node())));
        const MO_CmdContact place = m_update ? fitted(m_contact, node(), m_trimStage) : m_contact;
        drawn->uv = inParameters(place);
        const double tolerance = get_crv_fit_tolerance();  // which counts in the world
        drawn->xyz =
            onSurface(place, drawn->uv.get(), drawn->surface.get(),
                      inWorld ? tolerance : DU_divide_by_matrix_scale(m_node.worldMatrix(), tolerance));
    } else if (isFreeCurve()) {
        drawn->xyz = inSpace(m_node, m_contact.curveNumber, inWorld);
    } else if (m_contact.type == MO_CmdContact::CrossSection) {
        drawn->xyz = ofSection(m_node, m_contact, inWorld);
    }
    if (!drawn->xyz) return nullptr;

    for (Spline* curve : {&drawn->uv, &drawn->xyz}) {
        if (!*curve) continue;
        if (m_limited) *curve = part(std::move(*curve), m_limits[0], m_limits[1]);
        if (m_reversed) zq_bs_dir_rev(curve->get());
        const double start = (*curve)->start(), length = (*curve)->end() - start;
        if (m_scale != 1) zq_bs_chv_ln(curve->get(), start, start + length * m_scale);
    }
    m_drawn = std::move(drawn);
    return m_drawn.get();
}

const zq_spline* MoContact::uvCurve() const {
    const Drawn* drawn = draw(true);
    return drawn ? drawn->uv.get() : nullptr;
}
const zq_spline* MoContact::xyzCurve(bool inWorld) const {
    const Drawn* drawn = draw(inWorld);
    return drawn ? drawn->xyz.get() : nullptr;
}
const zq_surface* MoContact::surface(bool inWorld) const {
    const Drawn* drawn = draw(inWorld);
    return drawn ? drawn->surface.get() : nullptr;
}

// ---- Questions

bool MoContact::hasPlace() const {
    switch (m_contact.type) {
        case MO_CmdContact::AtU:
        case MO_CmdContact::AtV:
            return domainOf(node()).has_value();
        case MO_CmdContact::CurveOnSurface:
            return MO_cos_get_surface_node(m_contact.curve);
        case MO_CmdContact::TrimEdge:
            return true;
        case MO_CmdContact::FreeCurve:
            return DAG_get_spline_n(node(), m_contact.curveNumber);
        case MO_CmdContact::CrossSection:
            return m_contact.curveNumber < static_cast<int>(m_contact.section->computeSections().size());
        default:
            return false;
    }
}

bool MoContact::isInDomain() const {
    if (!isIsoparam(m_contact)) return true;
    const auto domain = domainOf(node());
    if (!domain) return false;
    const auto holds = [](const double(&range)[2], double from, double to) {
        return from >= range[0] - kSameParameter && to <= range[1] + kSameParameter;
    };
    return holds(domain->along(m_contact.type), m_contact.value, m_contact.value) &&
           holds(domain->across(m_contact.type), m_contact.min, m_contact.max);
}

bool MoContact::followRange(const std::array<double, 4>& before) {
    const auto domain = isIsoparam(m_contact) ? domainOf(node()) : std::nullopt;
    if (!domain) return false;
    const int along = m_contact.type == MO_CmdContact::AtU ? 0 : 1, across = 1 - along;
    const auto moved = [&](double t, int direction, const double(&range)[2]) {
        const double start = before[direction], end = before[direction + 2];
        return std::lerp(range[0], range[1], (t - start) / (end - start));
    };
    const MO_CmdContact last = m_contact;
    const double from = moved(last.min, across, domain->across(last.type));
    const double to = moved(last.max, across, domain->across(last.type));
    m_contact.value = moved(last.value, along, domain->along(last.type));
    m_contact.min = std::min(from, to), m_contact.max = std::max(from, to);
    if (from > to) m_reversed = !m_reversed;
    clearCurves();
    return m_contact != last || from > to;
}

void MoContact::followExchange() {
    if (isIsoparam(m_contact))
        m_contact.type = m_contact.type == MO_CmdContact::AtU ? MO_CmdContact::AtV : MO_CmdContact::AtU;
    clearCurves();
}

bool MoContact::isBoundary() const {
    if (m_contact.type == MO_CmdContact::TrimEdge) return true;
    if (m_contact.type == MO_CmdContact::CurveOnSurface) return m_contact.curve->flags & COS_TRIM_EDGE;
    const auto domain = isIsoparam(m_contact) ? domainOf(node()) : std::nullopt;
    if (!domain) return false;
    const auto& [low, high] = domain->along(m_contact.type);
    return m_contact.value == low || m_contact.value == high;
}

bool MoContact::coversLine() const {
    const auto domain = isIsoparam(m_contact) ? domainOf(node()) : std::nullopt;
    if (!domain) return false;
    const auto& [start, end] = domain->across(m_contact.type);
    return m_contact.min == start && m_contact.max == end;
}

bool MoContact::isFullIsoparam() const {
    return coversLine() && isBoundary();
}

bool MoContact::isClockwiseBoundary() const {
    if (!isFullIsoparam()) return false;
    const auto domain = domainOf(node());
    const bool isAtU = m_contact.type == MO_CmdContact::AtU;
    const bool isAtLow = m_contact.value == domain->along(m_contact.type)[0];
    // Clockwise is up along the lowest u, down along the highest; left along the lowest v, right along the highest.
    return (isAtU == isAtLow) != m_reversed;
}

bool MoContact::hasStage() const {
    return DAG_get_trim_face_list(node()) >= m_trimStage;
}

bool MoContact::sameRecord(const MoContact* other) const {
    return other && node() && m_node == other->m_node && m_contact == other->m_contact;
}

bool MoContact::operator==(const MoContact& other) const {
    return sameRecord(&other) && m_reversed == other.m_reversed && m_chained == other.m_chained &&
           m_trimStage == other.m_trimStage;
}

// ---- Changes

void MoContact::replaceNode(const Dag_node* node, Dag_node* replacement) {
    if (!node || this->node() != node) return;
    auto path = MO_dag_path_copy(m_node.path());
    if (Dag_node** place = MO_dag_path_find(path.get(), node)) *place = replacement;
    m_node = DagNodeInstance(replacement, std::move(path));
    clearCurves();
}

bool MoContact::releaseCurvesOf(const Dag_node* node) {
    if (!node || this->node() != node) return false;
    clearCurves();
    return true;
}

void MoContact::reverse() {
    m_reversed = !m_reversed;
    clearCurves();
}

void MoContact::setLimits(double min, double max) {
    if (m_limited && m_limits[0] == min && m_limits[1] == max) return;
    m_limited = true;
    m_limits[0] = min, m_limits[1] = max;
    clearCurves();
}

void MoContact::scaleParameter(double factor) {
    constexpr double kNoChange = 1e-12;
    if (std::abs(factor - 1) <= kNoChange) return;
    m_scale *= factor;
    clearCurves();
}

void MoContact::resetScale() {
    if (m_scale == 1) return;
    m_scale = 1;
    clearCurves();
}
