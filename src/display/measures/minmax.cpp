#include "display/measures/minmax.h"

#include <algorithm>
#include <cmath>

#include "base/os/tasks.h"
#include "display/measures/world_shapes.h"
#include "meshes/compact_mesh.h"
#include "nurbs/curves/measure.h"
#include "nurbs/distances/feet.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/shapes/geometry.h"
#include "universe/universe.h"

using nurbs::operator-;
using Pair = DISP_MinMax::Pair;

namespace {

bool isPlane(const DISP_MinMaxSide& side) {
    return !side.contact.isValid() && !side.node && side.plane;
}

/// Both as they stand in the world.
struct Shapes {
    explicit Shapes(const DISP_MinMax& measure) {
        VO_Displayable* const plane = measure.support(0);
        for (const int i : {0, 1}) {
            const MoContact& contact = measure.contacts()[i];
            Dag_node* const node = i ? measure.otherNode : measure.node;
            if (contact.isValid())
                sides[i] = DISP_WorldShape(contact);
            else if (node)
                sides[i] = DISP_WorldShape(node);
        }
        if (plane) sides[1] = DISP_WorldShape(*plane, sides[0]);
        const DISP_MinMax::Settings& settings = measure.settings();
        sides[0].cutTo(settings.from, settings.to);
        if (pair() != Pair::Curves) return;
        for (DISP_WorldShape& side : sides) side.flatten(settings.seenAlong);
    }

    Pair pair() const {
        if (sides[0].isEmpty() || !sides[1].measured()) return Pair::None;
        const bool toSheet = !sides[1].measured()->sheets().empty();
        if (sides[0].mesh()) return toSheet ? Pair::MeshAndSurface : Pair::None;
        const bool fromSheet = !sides[0].measured()->sheets().empty();
        if (fromSheet) return toSheet ? Pair::Surfaces : Pair::None;
        return toSheet ? Pair::CurveAndSurface : Pair::Curves;
    }

    DISP_WorldShape sides[2];
};

/// The longer side of a surface.
double lengthOf(const DISP_WorldShape& shape) {
    constexpr double kPrecision = 1e-3;
    double length = 0;
    if (!shape.measured()) return length;
    for (const nurbs::Measured::Line& line : shape.measured()->lines())
        if (!line.sheet) length += zq_len_bs(line.record, kPrecision);
    for (const nurbs::Measured::Sheet& sheet : shape.measured()->sheets())
        for (const int direction : {0, 1}) {
            const zq_surface::Direction& d = direction == 0 ? sheet.record->u : sheet.record->v;
            const ZqOwned<zq_spline> line(zq_bs_srf_u_v(direction, d.start(), sheet.record));
            if (line) length = std::max(length, zq_len_bs(line.get(), kPrecision));
        }
    return length;
}

}  // namespace

DISP_MinMax::DISP_MinMax(const DISP_MinMaxSide& first, const DISP_MinMaxSide& second)
    : DISP_ContactMeasure({first.contact, second.contact}) {
    if (!first.contact.isValid()) node = first.node;
    if (!second.contact.isValid()) otherNode = second.node;
    if (isPlane(second)) supports = {{second.plane}};
}

bool DISP_MinMax::isSupported() const {
    return supports.empty() || (supports.size() == 1 && support(0) && support(0)->kind() == DISP_PLANE);
}

void DISP_MinMax::set(const Settings& settings) {
    if (settings == m_settings) return;
    m_settings = settings;
    DISP_changed(this);
}

void DISP_MinMax::setCombDensity(double density) {
    constexpr double kLeast = 1e-5, kMost = 10000;
    if (!std::isfinite(density) || density == m_settings.combDensity) return;
    Shapes shapes(*this);
    double length = lengthOf(shapes.sides[0]);
    if (!(length > 0)) length = lengthOf(shapes.sides[1]);  // of a mesh
    if (!(length > 0)) return;
    density = std::clamp(density, kLeast, kMost);
    Settings changed = m_settings;
    changed.combDensity = length / density + 1 < 5 ? length / 4 : density;
    set(changed);
}

void DISP_MinMax::setTeeth(int count) {
    const Shapes shapes(*this);
    const double first = lengthOf(shapes.sides[0]);
    const bool areCurves = shapes.pair() == Pair::Curves;
    const double length = areCurves ? std::max(first, lengthOf(shapes.sides[1])) : first;
    if (length > 0 && count > 1) setCombDensity(length / (count - 1));
}

Pair DISP_MinMax::pair() const {
    return found().pair;
}
const DISP_MinMax::Found& DISP_MinMax::found() const {
    DISP_settle(this);
    return m_found;
}
double DISP_MinMax::combThreshold() const {
    DISP_settle(this);
    return std::max(m_settings.combThreshold, 0.0);
}

void DISP_MinMax::follow() {
    measure();
    if (m_found.isKnown && m_settings.combThreshold < 0) m_settings.combThreshold = m_found.most.distance;
}

void DISP_MinMax::measure() {
    m_found = {};
    clearCurves();
    if (!areThere()) return;
    const Shapes shapes(*this);
    m_found.pair = shapes.pair();
    if (m_found.pair == Pair::None) return;
    if (m_found.pair == Pair::MeshAndSurface) return measureMesh(shapes.sides[0], shapes.sides[1]);
    const nurbs::Measured &from = *shapes.sides[0].measured(), &to = *shapes.sides[1].measured();
    const auto least = nurbs::leastDistance(from, to);
    if (!least) return;
    m_found.isKnown = true;
    const nurbs::DeviationRules rules{.onlyMutual = m_found.pair == Pair::Curves};
    m_found.least = *least;
    m_found.most =
        nurbs::largestDeviation(from, to, rules).value_or(*least);  // no place has anything beside it
    m_found.comb = nurbs::combBetween(from, to, m_settings.combDensity, rules);
}

/// A mesh is known at its vertices.
void DISP_MinMax::measureMesh(const DISP_WorldShape& mesh, const DISP_WorldShape& surface) {
    const nurbs::Ground ground(*surface.measured());
    const auto& vertices = mesh.mesh()->vertices;
    std::vector<nurbs::Tooth>& teeth = m_found.comb.teeth;
    std::vector<nurbs::Foot> feet(vertices.size());
    teeth.resize(vertices.size());
    qxUtil::parallelFor(vertices.size(), 16, [&](size_t i) {
        std::copy_n(vertices[i].data(), 3, teeth[i].place);
        feet[i] = ground.footOf(nurbs::vectorOf(teeth[i].place));
    });
    nurbs::Extreme &least = m_found.least, &most = m_found.most;
    size_t counting = 0;
    for (size_t i = 0; i < teeth.size(); ++i) {
        const nurbs::Foot& foot = feet[i];
        teeth[i].counts =
            foot.beyond == 0 && foot.distance >= m_settings.least && foot.distance <= m_settings.most;
        if (!teeth[i].counts) continue;
        const nurbs::Vector3 way = foot.place - nurbs::vectorOf(teeth[i].place);
        std::copy_n(way.data(), 3, teeth[i].way);
        m_found.comb.mean += foot.distance;
        for (nurbs::Extreme* extreme : {&least, &most}) {
            const bool isBetter =
                extreme == &least ? foot.distance < least.distance : foot.distance > most.distance;
            if (counting > 0 && !isBetter) continue;
            extreme->distance = extreme->bound = foot.distance;
            std::copy_n(foot.at, 2, extreme->at[1]);
            std::copy_n(teeth[i].place, 3, extreme->places[0]);
            std::copy_n(foot.place.data(), 3, extreme->places[1]);
        }
        ++counting;
    }
    m_found.comb.count = static_cast<int>(counting);
    m_found.isKnown = counting > 0;
    if (counting > 0) m_found.comb.mean /= static_cast<double>(counting);
}

std::unique_ptr<DISP_MinMax> DISP_create_minmax(const DISP_MinMaxSide& first, const DISP_MinMaxSide& second) {
    if (isPlane(first)) return nullptr;  // it has no end of its own
    if (isPlane(second) && second.plane->kind() != DISP_PLANE) return nullptr;
    auto measure = std::make_unique<DISP_MinMax>(first, second);
    return measure->pair() == Pair::None ? nullptr : std::move(measure);
}

DISP_MinMax* DISP_find_minmax(const DISP_MinMaxSide& first, const DISP_MinMaxSide& second) {
    const DisplayableList* list = VO_getDisplayableList();
    if (!list) return nullptr;
    const auto isSide = [](const DISP_MinMax& measure, int i, const DISP_MinMaxSide& side) {
        const MoContact& own = measure.contacts()[i];
        if (own.isValid() && side.contact.isValid()) {
            const MoContact lasting = DISP_lasting_contact(side.contact);
            return own.sameRecord(&lasting);
        }
        const Dag_node* node = i ? measure.otherNode : measure.node;
        const Dag_node* sought = side.contact.isValid() ? side.contact.node() : side.node;
        return sought ? node == sought : i == 1 && side.plane && measure.support(0) == side.plane;
    };
    for (const auto& each : list->all) {
        if (each->kind() != DISP_MINMAX || !DISP_is_there(each.get())) continue;
        auto* measure = static_cast<DISP_MinMax*>(each.get());
        if ((isSide(*measure, 0, first) && isSide(*measure, 1, second)) ||
            (isSide(*measure, 0, second) && isSide(*measure, 1, first)))
            return measure;
    }
    return nullptr;
}
