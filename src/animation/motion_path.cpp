#include "animation/motion_path.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "animation/data.h"
#include "animation/item_channels.h"
#include "application/undo.h"
#include "nurbs/build.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/vertices.h"
#include "universe/universe.h"

namespace {

constexpr double kLast = 100;  // frame
constexpr double kTolerance = 1e-4;

double mapTime(double time, Aa_OutOfRange before, Aa_OutOfRange after) {
    if (time >= 0 && time <= kLast) return time;
    const double rest = std::fmod(std::abs(time), kLast);
    const bool isBack = std::fmod(std::abs(time), 2 * kLast) >= kLast;
    switch (time < 0 ? before : after) {
        case AA_OSCILLATE:
            return isBack ? kLast - rest : rest;
        case AA_CYCLE:
        case AA_CYCLE_WITH_OFFSET:
            return time < 0 ? kLast - rest : rest;
        case AA_LINEAR:
        case AA_IDENTITY:
            return time;
        default:
            return time < 0 ? 0 : kLast;
    }
}

/// Curves that serve as paths have a type of their own. The history doesn't know of it: neither do channels.
void markAsPath(Dag_node* curve, bool isPath) {
    const qxHearthBase::Unrecorded unrecorded;
    if (DAG_get_type(curve) == (isPath ? DAG_CURVE : DAG_CURVE_2))
        DAG_set_type(curve, isPath ? DAG_CURVE_2 : DAG_CURVE);
}

const AI_Paths* pathsOf(const Dag_node* curve) {
    const AnimationData* data = VO_getAnimationData();
    if (!data) return nullptr;
    const auto found = data->paths.find(curve);
    return found == data->paths.end() ? nullptr : &found->second;
}

}  // namespace

/// Moving, bending or replacing the curve tells nobody here: what was measured says of which curve.
struct Aa_MotionPath::Measured {
    qxLinear::AffineMatrix matrix;
    std::vector<double> knots, cvs;
    ZqOwned<zq_spline> inWorld;
    double length = 0;

    /// Of the way, the last one asked for: components come one by one.
    double fraction = std::numeric_limits<double>::quiet_NaN();
    double place[3] = {};

    bool isOf(const zq_spline& spline, const qxLinear::AffineMatrix& now) const {
        return matrix == now && knots == spline.knots && cvs == spline.cvs;
    }
    bool straightOn(double fraction, double (&result)[3]) const;
};

/// Along the tangent of the nearer end.
bool Aa_MotionPath::Measured::straightOn(double fraction, double (&result)[3]) const {
    const bool isBefore = fraction < 0;
    const double t =
        isBefore ? inWorld->knots[inWorld->degree - 1] : inWorld->knots[inWorld->degree - 1 + inWorld->spans];
    double end[6];
    if (!nurbs::evaluate(nurbs::SplineView(*inWorld), t, 1, end)) return false;
    const double speed = std::hypot(end[3], end[4], end[5]);
    const double distance = (isBefore ? fraction : fraction - 1) * length / (speed > 1e-9 ? speed : 1);
    for (int i = 0; i < 3; ++i) result[i] = end[i] + end[3 + i] * distance;
    return true;
}

Aa_MotionPath::Aa_MotionPath(Dag_node* curve) : Aa_Action(MotionPath), m_curve(curve) {}
Aa_MotionPath::~Aa_MotionPath() = default;

bool Aa_MotionPath::placeAt(float time, double (&place)[3]) const {
    const zq_spline* spline = DAG_get_zq_spline(m_curve);
    if (!spline || (m_curve->state & DAG_STATE_DELETED)) return false;
    const qxLinear::AffineMatrix matrix = MO_true_global_affine(m_curve, true);
    if (!m_measured || !m_measured->isOf(*spline, matrix)) {
        m_measured = std::make_unique<Measured>();
        m_measured->matrix = matrix;
        m_measured->knots = spline->knots;
        m_measured->cvs = spline->cvs;
        m_measured->inWorld.reset(MO_copy_spline_transformed(spline, matrix, false));
        m_measured->length = zq_len_bs(m_measured->inWorld.get(), kTolerance);
    }
    Measured& measured = *m_measured;
    const double fraction = static_cast<float>(mapTime(time, before, after)) / kLast;
    if (measured.fraction != fraction) {
        measured.fraction = std::numeric_limits<double>::quiet_NaN();
        int error = 0;
        if (fraction < 0 || fraction > 1) {
            if (!measured.straightOn(fraction, measured.place)) return false;
        } else {
            zq_crvp_fract_bs(measured.inWorld.get(), fraction, kTolerance, measured.place, nullptr, &error);
        }
        if (error != 0) return false;
        measured.fraction = fraction;
    }
    std::ranges::copy(measured.place, place);
    return true;
}

bool Aa_MotionPath::hasLength() const {
    return m_measured && m_measured->length > 0;
}

bool Aa_MotionPath::find(float time, int component, double& value) const {
    double place[3];
    if (component < 1 || component > 3 || !placeAt(time, place)) return false;
    value = place[component - 1];
    return true;
}

/// Its values say nothing: they are places.
bool Aa_MotionPath::limits(Range& range) const {
    range = {0, kLast, std::numeric_limits<float>::max(), std::numeric_limits<float>::lowest()};
    return true;
}

Aa_Action* Aa_MotionPath::copy(bool deep) const {
    Dag_node* followed = m_curve;
    if (deep) {
        followed = DAG_copy_node(m_curve);
        if (followed) DAG_insert_beside(m_curve, followed);
    }
    if (!followed) return nullptr;
    auto* made = new Aa_MotionPath(followed);
    made->name = name;
    made->comment = comment;
    made->before = before;
    made->after = after;
    return made;
}

void Aa_MotionPath::beFiled(bool isFiled) {
    if (!m_curve) return;
    AI_Paths& paths = scene->paths[m_curve];
    if (isFiled) {
        m_age = paths.all.empty() ? 0 : paths.all.rbegin()->first + 1;
        paths.all.emplace(m_age, this);
    } else {
        paths.all.erase(m_age);
    }
    if (m_useCount > 0) paths.usedCount += isFiled ? 1 : -1;
    if (paths.all.empty()) scene->paths.erase(m_curve);
}

void Aa_MotionPath::beUsed(bool isUsed) {
    const bool wasUsed = m_useCount > 0;
    m_useCount += isUsed ? 1 : -1;
    if (wasUsed == (m_useCount > 0)) return;
    if (scene && m_curve) scene->paths[m_curve].usedCount += isUsed ? 1 : -1;
    markCurve();
}

void Aa_MotionPath::markCurve() const {
    const AI_Paths* paths = pathsOf(m_curve);
    if (m_curve) markAsPath(m_curve, paths && paths->usedCount > 0);
}

void Aa_MotionPath::follow(Dag_node* curve) {
    if (scene) beFiled(false);
    if (curve) markCurve();  // the old one
    m_curve = curve;
    m_measured.reset();
    if (scene) beFiled(true);
    markCurve();
}

Aa_MotionPath* Aa_motion_path(Aa_Action* action) {
    return action && action->kind == Aa_Action::MotionPath ? static_cast<Aa_MotionPath*>(action) : nullptr;
}

Aa_MotionPath* Aa_motion_path_create(Dag_node* curve) {
    if (!AN_data() || !AI_is_motion_path_curve(curve)) return nullptr;
    auto* path = new Aa_MotionPath(curve);
    path->name = "motion_path";
    Aa_action_insert(path);
    return path;
}

bool AI_is_motion_path_curve(Dag_node* node) {
    if (!node || (DAG_get_type(node) != DAG_CURVE && DAG_get_type(node) != DAG_CURVE_2)) return false;
    const zq_spline* spline = DAG_get_zq_spline(node);
    return spline && spline->spans > 0 &&
           !AI_item_is_animated({ITEM_NODE, node}, AI_REACH_ITSELF | AI_REACH_ABOVE | AI_REACH_BELOW);
}

std::vector<Aa_MotionPath*> AI_motion_path_actions_of_curve(const Dag_node* curve) {
    std::vector<Aa_MotionPath*> all;
    if (const AI_Paths* paths = pathsOf(curve))
        for (const auto& [age, path] : paths->all) all.push_back(path);
    return all;
}

void AI_retarget_motion_paths(Dag_node* from, Dag_node* to) {
    if (!from || !to || from == to) return;
    for (Aa_MotionPath* path : AI_motion_path_actions_of_curve(from)) path->follow(to);
}
