#include "scene/shapes/geometry_change.h"

#include <algorithm>
#include <utility>

#include "application/undo.h"
#include "nurbs/build.h"
#include "scene/hanging/hangers.h"
#include "scene/shapes/geometry.h"

namespace {

/// Number by number: control nodes point into the arrays.
void exchangeNumbers(std::vector<double>& a, std::vector<double>& b) {
    std::swap_ranges(a.begin(), a.end(), b.begin());
}

void exchangeValues(zq_spline& a, zq_spline& b) {
    std::swap(a.type, b.type);
    std::swap(a.form, b.form);
    std::swap(a.rational, b.rational);
    exchangeNumbers(a.knots, b.knots);
    exchangeNumbers(a.cvs, b.cvs);
}

void exchangeValues(zq_surface& a, zq_surface& b) {
    std::swap(a.rational, b.rational);
    for (auto [ours, theirs] : {std::pair(&a.u, &b.u), std::pair(&a.v, &b.v)}) {
        std::swap(ours->form, theirs->form);
        std::swap(ours->pole, theirs->pole);
        exchangeNumbers(ours->knots, theirs->knots);
    }
    exchangeNumbers(a.cvs, b.cvs);
}

/// For objects of the same make.
bool differInCVsAlone(const zq_ob* a, const zq_ob* b) {
    if (a->kind == ZqKind::Spline) {
        const auto &s = *static_cast<const zq_spline*>(a), &t = *static_cast<const zq_spline*>(b);
        return s.type == t.type && s.form == t.form && s.rational == t.rational && s.knots == t.knots;
    }
    const auto &s = *static_cast<const zq_surface*>(a), &t = *static_cast<const zq_surface*>(b);
    const auto same = [](const zq_surface::Direction& c, const zq_surface::Direction& d) {
        return c.form == d.form && c.pole == d.pole && c.knots == d.knots;
    };
    return s.rational == t.rational && same(s.u, t.u) && same(s.v, t.v);
}

/// It may have control nodes, or be shared.
bool isKnownToOthers(const zq_ob* geometry) {
    if (geometry->kind == ZqKind::Spline) return static_cast<const zq_spline*>(geometry)->nodes != nullptr;
    const auto& surface = *static_cast<const zq_surface*>(geometry);
    return surface.nodes || surface.shares > 1;
}

}  // namespace

std::vector<double>* cvsOf(zq_ob* geometry) {
    if (!geometry) return nullptr;
    if (geometry->kind == ZqKind::Spline) return &static_cast<zq_spline*>(geometry)->cvs;
    return geometry->kind == ZqKind::Surface ? &static_cast<zq_surface*>(geometry)->cvs : nullptr;
}

GeometryChange::GeometryChange(zq_ob* geometry, bool lends) : m_geometry(geometry), m_lends(lends) {
    if (!lends || !isKnownToOthers(geometry)) return;
    m_geometry = zq_copy(geometry);
    zq_delete(&geometry);
}

GeometryChange::GeometryChange(zq_surface* changed, nurbs::SurfaceReport vertices)
    : m_geometry(changed), m_lends(false), m_vertices(vertices) {}

GeometryChange::~GeometryChange() {
    free_hanger(m_description);
    zq_delete(&m_geometry);
}

/// A changed surface is no longer what it was built as. That hangs on its first node, and stays behind.
void GeometryChange::passNodes(zq_surface& from, zq_surface& to) {
    Hanger* description = DAG_attributes_hanger(&from);
    if (description) {
        zq_snode* first = zq_corner_node(&from);
        first->hangers = MO_unlink_hanger(first->hangers, description);
    }
    if (m_hasPassedNodes) {
        m_nodes.exchange(to, from);
    } else {
        nurbs::VertexEdit nodes(from);
        m_nodes = nodes.report(to, *m_vertices, qxHearthBase::undoGetGroup());
        m_hasPassedNodes = true;
    }
    std::swap(description, m_description);
    if (!description) return;
    zq_snode* first = zq_corner_node(&to);
    first->hangers = MO_hanger_insert_sorted(first->hangers, description);
}

void GeometryChange::keepFewNumbers(const zq_ob* place) {
    if (!differInCVsAlone(place, m_geometry)) return;
    m_few = FewNumbers::of(*cvsOf(m_geometry), *cvsOf(const_cast<zq_ob*>(place)));
    if (m_few) zq_delete(&m_geometry);
}

size_t GeometryChange::bytes() const {
    return DAG_zq_bytes(m_geometry) + (m_few ? m_few->bytes() : 0);
}

void GeometryChange::fitTo(const zq_ob* place) {
    if (m_geometry && !haveSameMake(place, m_geometry)) m_lends = false;
}

void GeometryChange::exchange(zq_ob*& place) {
    if (!m_lends) {
        std::swap(place, m_geometry);
        if (m_vertices && place && m_geometry)
            passNodes(*static_cast<zq_surface*>(m_geometry), *static_cast<zq_surface*>(place));
        return;
    }
    if (!m_few) {
        if (!haveSameMake(place, m_geometry)) return;  // somebody took the geometry away
        keepFewNumbers(place);
    }
    if (m_few) {
        if (std::vector<double>* cvs = cvsOf(place)) m_few->exchange(*cvs);
        return zq_boxdel(place);
    }
    if (place->kind == ZqKind::Spline)
        exchangeValues(*static_cast<zq_spline*>(place), *static_cast<zq_spline*>(m_geometry));
    else
        exchangeValues(*static_cast<zq_surface*>(place), *static_cast<zq_surface*>(m_geometry));
    zq_boxdel(place);
    zq_boxdel(m_geometry);
}

bool GeometryChange::takeIn(GeometryChange& next) {
    const bool keepsWhole = m_geometry != nullptr;
    if (!keepsWhole || takesNodesAlong() || next.takesNodesAlong() || next.m_description) return false;
    if (next.m_lends) return true;
    if (!m_lends) return m_nodes.goOn(next.m_nodes);
    // What it lent its values to has left the place since.
    m_lends = false;
    m_vertices = next.m_vertices;
    m_nodes = std::move(next.m_nodes);
    m_hasPassedNodes = true;
    return true;
}

bool GeometryChange::haveSameMake(const zq_ob* a, const zq_ob* b) {
    if (!a || !b || a->kind != b->kind) return false;
    if (a->kind == ZqKind::Spline) {
        const auto &s = *static_cast<const zq_spline*>(a), &t = *static_cast<const zq_spline*>(b);
        return s.degree == t.degree && s.spans == t.spans && s.stride() == t.stride();
    }
    if (a->kind != ZqKind::Surface) return false;
    const auto &s = *static_cast<const zq_surface*>(a), &t = *static_cast<const zq_surface*>(b);
    const auto same = [](const zq_surface::Direction& c, const zq_surface::Direction& d) {
        return c.degree == d.degree && c.spans == d.spans;
    };
    return same(s.u, t.u) && same(s.v, t.v) && s.stride() == t.stride();
}
