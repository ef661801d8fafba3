#include "commands/editors/symmetric_align.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "base/rounding.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/new_parameters.h"
#include "geometry/edits/reshape.h"
#include "nurbs/transform.h"
#include "scene/layers/layers.h"
#include "scene/shapes/geometry.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/joints/joined_rows.h"

using qxDMD::Subdiv;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

const CommandRow row(SymmetricAlign::kNumber, kPlainCommand, makeCommand<SymmetricAlign>);

bool isSame(const Point& a, const Point& b) {
    return qxLinear::equivalent(a, b, qx::kNothing);
}

}  // namespace

template class CommandOf<SymmetricAlign>;

int SymmetricAlign::validate() const {
    if (node.has_value() == cage.has_value()) return -2;
    return CommandOf::validate();
}

qxDMD::CageParts& SymmetricAlign::cageParts() {
    static qxDMD::CageParts none;
    return cage ? cage->value : none = {};
}

/// Places come in pairs: on the plane, and beside it. Of each pair the one gives way that the user hasn't moved. False when nothing has to
/// move.
bool SymmetricAlign::alignPairs(std::vector<Point>& places, MovedPairs& its) {
    Point origin;
    Vector normal;
    if (!LY_get_symmetry_plane(LY_node_layer_number(its.whose.node()), origin.data(), normal.data()))
        return false;
    std::vector<Point>& was = its.was;
    const bool isNew = was.size() != places.size();
    const std::vector<Point> before = places;
    for (size_t i = 0; i + 1 < places.size(); i += 2) {
        Point &edge = places[i], &beside = places[i + 1];
        const bool edgeMoved = isNew || !isSame(edge, was[i]),
                   besideMoved = isNew || !isSame(beside, was[i + 1]);
        if (besideMoved && !edgeMoved && !boundaryLeads) edge = beside + normal * dot(edge - beside, normal);
        if (movesOntoPlane) edge -= normal * dot(edge - origin, normal);
        beside = edge + normal * dot(beside - edge, normal);
    }
    moved = 0;
    for (size_t i = 0; i < places.size(); ++i) moved = std::max(moved, distance(places[i], before[i]));
    boundaryLeads = false;
    was = places;
    return moved > 0;
}

int SymmetricAlign::runOnShape() {
    const DagNodeInstance& instance = *node;
    const bool isSurface = instance.isSurface();
    const zq_spline* curve = isSurface ? nullptr : DAG_get_zq_spline(instance.node());
    if (!isSurface && (!curve || curve->spans < 1)) return -1;
    const ZqOwned<zq_surface> shape =
        isSurface ? ZqOwned<zq_surface>(zq_srf_copy(DAG_get_zq_surface(instance.node()))) : sheetOf(*curve);
    const SurfaceEdge edge = isSurface ? SurfaceEdge{boundary % 2 == 0, boundary == 1 || boundary == 2}
                                       : SurfaceEdge{false, boundary == 1};
    double matrix[4][4];
    instance.worldMatrixArray(matrix);
    zq_transform(shape.get(), matrix);
    const EdgeRows rows(*shape, edge);
    const int columns = isSurface ? rows.along().cvCount() : 1;
    const auto cvAt = [&](int i) {
        return &shape->cvs[static_cast<size_t>(rows.point(i % 2, i / 2)) * shape->stride()];
    };
    std::vector<Point> places;
    for (int i = 0; i < 2 * columns; ++i) {
        const double* cv = cvAt(i);
        places.emplace_back(Vector(cv) / shape->weightOf(cv));
    }
    if (!alignPairs(places, changed.of(instance))) return 0;
    for (int i = 0; i < 2 * columns; ++i) {
        double* cv = cvAt(i);
        for (int c = 0; c < 3; ++c) cv[c] = places[i][c] * shape->weightOf(cv);
    }
    instance.inverseWorldMatrixArray(matrix);
    zq_transform(shape.get(), matrix);
    if (isSurface)
        MO_reshape_surface(instance.node(), *shape);
    else
        MO_reshape_curve(instance.node(), 1, *curveOf(*shape));
    return 0;
}

int SymmetricAlign::runOnCage() {
    Subdiv* body = Subdiv::get((*cage)->body);
    if (!body) return -1;
    Subdiv::Cage net = body->getControlCage();
    std::map<int32_t, int32_t> pairs;  // each vertex on the plane, and the one across its face
    for (const int32_t e : (*cage)->edges) {
        if (!net.hasEdge(e)) continue;
        pairs.emplace(net.from(e), net.from(net.previous(e)));
        pairs.emplace(net.to(e), net.to(net.next(e)));
    }
    std::vector<int32_t> numbers;
    for (const auto& [edge, beside] : pairs)
        if (!pairs.contains(beside)) numbers.insert(numbers.end(), {edge, beside});
    const DagNodeInstance instance((*cage)->body);
    MovedPairs& its = changed.of(instance);
    if (numbers != its.vertices) its.was.clear();
    its.vertices = numbers;
    const qxLinear::AffineMatrix toWorld = instance.worldMatrix(), back = instance.inverseWorldMatrix();
    std::vector<Point> places;
    for (const int32_t v : its.vertices) places.push_back(net.vertex(v) * toWorld);
    if (!alignPairs(places, its)) return 0;
    for (size_t i = 0; i < its.vertices.size(); ++i) net.editVertex(its.vertices[i]) = places[i] * back;
    body->setControlCage(std::move(net));
    return 0;
}

bool SymmetricAlign::onNewParameters(Dag_node* changed, const NewParameters& parameters) {
    if (!node || (*node)->node() != changed) return false;
    boundary =
        (*node)->isSurface() ? parameters.edge(boundary) : boundary ^ int(parameters.isReversed(false));
    return true;
}

int SymmetricAlign::run() {
    return node ? runOnShape() : runOnCage();
}

MO_Command* SymmetricAlign::of(const DagNodeInstance& instance, int boundary) {
    for (MO_Command* each = MO_cmd_find(instance.node(), NodeUse::Read, kNumber); each;
         each = MO_cmd_find(instance.node(), NodeUse::Read, kNumber, each))
        if (static_cast<SymmetricAlign&>(*each->object).boundary == boundary) return each;
    auto made = std::make_unique<SymmetricAlign>();
    made->node.emplace(instance), made->boundary = boundary;
    MO_Command* command = MO_cmd_add(kNumber, std::move(made));
    if (!MO_cmd_install(command)) MO_cmd_free(&command);
    return command;
}
