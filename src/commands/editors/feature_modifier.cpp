#include "commands/editors/feature_modifier.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "commands/progress.h"
#include "commands/registry.h"
#include "commands/trim/absent.h"
#include "commands/trim/stage_read.h"
#include "construction/contacts/contact_chain.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/warp.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/even_speed.h"
#include "shapes/faces.h"
#include "system/user_messages.h"
#include "warps/driven_places.h"
#include "warps/drivers.h"
#include "warps/foci.h"
#include "warps/rest_box.h"

using qxLinear::Point;

namespace {

const CommandRow row(FeatureModifier::kNumber, kRunsWhenTrimmed | kRunsWhenUntrimmed,
                     makeCommand<FeatureModifier>);

/// Null where they aren't curves that follow each other.
ZqOwned<zq_spline> curveOf(const FeatureReference& reference) {
    std::vector<MoContact> pieces;
    for (const auto& [shape, ways] : reference.pieces) {
        if (!DAG_get_zq_spline(shape->node())) return nullptr;
        MoContact& piece = pieces.emplace_back(*shape);
        if (ways.isUReversed) piece.reverse();
    }
    return MoMultiContact(pieces).spaceCurve();
}

/// Places of a curve, by its length, or of surfaces, by their parameters.
std::vector<Point> placesOn(const FeatureReference& reference, const qxLinear::AffineMatrix& fromWorld) {
    constexpr int kAlongCurve = 64, kAlongSurface = 16;
    std::vector<Point> places;
    double at[4];
    for (const auto& [shape, ways] : reference.pieces) {
        const auto surface = MO_copy_world_surface(shape->node(), shape->path());
        if (!surface) continue;
        for (int j = 0; j <= kAlongSurface; ++j)
            for (int i = 0; i <= kAlongSurface; ++i) {
                const auto [u, v] = ways.now(double(i) / kAlongSurface, double(j) / kAlongSurface);
                zq_eval2_0(std::lerp(surface->u.start(), surface->u.end(), u),
                           std::lerp(surface->v.start(), surface->v.end(), v), surface.get(), at);
                places.emplace_back(at);
            }
    }
    if (const auto curve = places.empty() ? curveOf(reference) : nullptr) {
        const EvenSpeed even(*curve);
        for (int i = 0; even.length() > 0 && i <= kAlongCurve; ++i) {
            zq_eval1_0(even.parameterAt(even.length() * i / kAlongCurve), curve.get(), at);
            places.emplace_back(at);
        }
    }
    for (Point& place : places) place = place * fromWorld;
    return places;
}

/// By how much places miss their goals, in the middle, once all were shifted and turned alike; and by which angle they were.
struct RigidFit {
    double off = 0, angle = 0;
};
RigidFit rigidFit(const std::vector<Point>& rest, const std::vector<Point>& goals) {
    const qxLinear::AffineMatrix turn = qxWarp::turnOf(rest, goals);
    qxLinear::Vector shift(0, 0, 0);
    for (size_t i = 0; i < rest.size(); ++i) shift += (goals[i] - rest[i] * turn) / double(rest.size());
    double sum = 0;
    for (size_t i = 0; i < rest.size(); ++i) sum += distance2(rest[i] * turn + shift, goals[i]);
    const double cosine = (turn[0][0] + turn[1][1] + turn[2][2] - 1) / 2;
    return {std::sqrt(sum / double(rest.size())), std::acos(std::clamp(cosine, -1., 1.))};
}

/// As it is, and then the other ways in which it could have been drawn.
std::vector<FeatureReference> waysToDraw(const FeatureReference& reference) {
    std::vector<FeatureReference> all{reference};
    const bool isSurface = reference.pieces[0].shape->isSurface();
    if (isSurface && reference.pieces.size() > 1) return all;
    for (int way = 1; way < (isSurface ? 8 : 2); ++way)
        for (FeaturePiece& piece : all.emplace_back(reference).pieces) {
            piece.ways.isUReversed ^= (way & 1) != 0;
            piece.ways.isVReversed ^= (way & 2) != 0;
            piece.ways.areSwapped ^= (way & 4) != 0;
        }
    return all;
}

/// How alike two rows of places lie, wherever each is.
double likeness(const std::vector<Point>& a, const std::vector<Point>& b) {
    qxLinear::Vector middle(0, 0, 0);
    for (const Point& place : a) middle += qxLinear::Vector(place) / double(a.size());
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += dot(qxLinear::Vector(a[i]) - middle, qxLinear::Vector(b[i]));
    return sum;
}

/// Nobody looks at the way in which a line was drawn: new references run as those did which they replace. But where all of them are these,
/// turned as one, they were meant so.
void matchWays(std::span<FeatureReference> replacements, const std::vector<std::vector<Point>>& before,
               const qxLinear::AffineMatrix& fromWorld, double size) {
    if (std::ranges::all_of(replacements, &FeatureReference::isMatched)) return;
    const double same = 1e-3 * size;
    std::vector<FeatureReference> matched(replacements.begin(), replacements.end());
    std::vector<Point> rest, drawn, turned;
    for (size_t i = 0; i < matched.size(); ++i) {
        std::vector<Point> own = placesOn(matched[i], fromWorld), nearest = own;
        if (own.empty() || own.size() != before[i].size()) return;
        if (!matched[i].isMatched)
            for (const FeatureReference& way : waysToDraw(matched[i])) {
                std::vector<Point> places = placesOn(way, fromWorld);
                if (likeness(before[i], places) <= likeness(before[i], nearest) + same * same) continue;
                nearest = std::move(places), matched[i] = way;
            }
        rest.insert(rest.end(), before[i].begin(), before[i].end());
        drawn.insert(drawn.end(), own.begin(), own.end());
        turned.insert(turned.end(), nearest.begin(), nearest.end());
    }
    const RigidFit asDrawn = rigidFit(rest, drawn), after = rigidFit(rest, turned);
    constexpr double kSameAngle = 0.01;
    const bool wereMeantSo = asDrawn.off < same && asDrawn.angle < after.angle + kSameAngle;
    if (!wereMeantSo) std::ranges::copy(matched, replacements.begin());
    for (FeatureReference& each : replacements) each.isMatched = true;
}

/// A curve, or a surface with its faces, in the world.
struct Entity {
    ZqOwned<zq_spline> curve;
    ZqOwned<zq_surface> surface;
    ZqOwnedFaces faces;
    double off = 0;  ///< from where it should be, at most
    bool isRefused = false;

    bool isMade() const { return curve || surface; }
};

constexpr int kSmoothDegree = 3;

Entity warped(const DagNodeInstance& node, const nurbs::Warp& warp, nurbs::WarpKnots knots, double tolerance,
              std::span<const nurbs::WarpFocus> foci) {
    Entity made;
    if (const auto surface = MO_copy_world_surface(node.node(), node.path())) {
        if (knots == nurbs::WarpKnots::AsNeeded) nurbs::raiseDegrees(*surface, kSmoothDegree);
        made.surface = nurbs::fitWarped(*surface, warp, knots, tolerance, made.off, nurbs::kAnySpans, foci);
        made.faces = MO_copy_faces_read(node);
        if (!made.surface || !made.faces) return made;
        TR_setFaceSurface(made.faces.get(), made.surface.get());
        TR_forget_space_curves(made.faces.get());
    } else if (const auto curve = MO_copy_world_spline(node.node(), node.path())) {
        if (knots == nurbs::WarpKnots::AsNeeded) nurbs::raiseDegrees(*curve, kSmoothDegree);
        made.curve = nurbs::fitWarped(*curve, warp, knots, tolerance, made.off, nurbs::kAnySpans, foci);
    }
    return made;
}

/// Where space goes when these take the place of the references. Nothing where one is of another kind.
std::optional<qxWarp::DrivenPlaces> goalsOf(std::span<const FeatureReference> references,
                                            std::span<const FeatureReference> replacements,
                                            const std::vector<std::vector<Point>>& before,
                                            const qxLinear::AffineMatrix& fromWorld, double beside) {
    std::vector<qxWarp::DrivenPair> pairs;
    for (size_t i = 0; i < replacements.size(); ++i) {
        std::vector<Point> now = placesOn(replacements[i], fromWorld);
        if (now.empty() || now.size() != before[i].size()) return std::nullopt;
        pairs.push_back({.rest = before[i],
                         .goals = std::move(now),
                         .isCurve = !replacements[i].pieces[0].shape->isSurface(),
                         .isHeld = replacements[i].pieces == references[i].pieces});
    }
    qxWarp::DrivenPlaces said;
    said.addPairs(std::move(pairs), beside);
    return said;
}

}  // namespace

template class CommandOf<FeatureModifier>;

bool FeatureModifier::replace(const CommandThing& input, const CommandThing& replacement) {
    if (!CommandOf::replace(input, replacement)) return false;
    if (MO_follow_in_place(*this, DagNodeInstance(input.node, input.path()),
                           DagNodeInstance(replacement.node, replacement.path())))
        return true;
    for (auto* list : {&references, &replacements})
        for (size_t i = 0; i < list->size(); ++i)
            for (FeaturePiece& piece : (*list)[i].pieces) {
                if (piece.shape->node() != replacement.node) continue;
                piece.ways = {};
                for (size_t k = 0; k < replacements.size(); ++k)
                    if (k % references.size() == i % references.size()) replacements[k].isMatched = false;
            }
    return true;
}

bool FeatureModifier::onNewParameters(Dag_node* node, const NewParameters& parameters) {
    bool isAny = false;
    for (auto* list : {&references, &replacements})
        for (FeatureReference& reference : *list)
            for (FeaturePiece& piece : reference.pieces)
                if (piece.shape->node() == node) piece.ways.follow(parameters), isAny = true;
    return isAny;
}

std::vector<Dag_node*> FeatureModifier::results() const {
    std::vector<Dag_node*> all;
    for (size_t round = 0; !references.empty() && round < replacements.size() / references.size(); ++round)
        for (const FeaturedShape& its : entities)
            all.push_back(round < its.results.size() ? its.results[round].value : nullptr);
    return all;
}

int FeatureModifier::validate() const {
    if (entities.empty() || references.empty() || replacements.empty()) return -1;
    for (const auto* list : {&references, &replacements})
        if (std::ranges::any_of(*list, [](const auto& its) { return its.pieces.empty(); })) return -1;
    return replacements.size() % references.size() == 0 ? CommandOf::validate() : -2;
}

int FeatureModifier::run() {
    const qxLinear::AffineMatrix toWorld = qxWarp::drawnSpace(MO_drawn_to_world(entities[0].shape)),
                                 fromWorld = *toWorld.inverse();
    std::vector<std::vector<Point>> before;
    qxLinear::Range3d box;
    for (const FeatureReference& reference : references) {
        before.push_back(placesOn(reference, fromWorld));
        for (const Point& place : before.back()) box.include(place);
    }
    if (box.isEmpty()) return NoReferences;
    constexpr double kBeside = 0.01;  // of the size of all
    const double size = (box.max() - box.min()).length(), beside = kBeside * size;

    std::vector<nurbs::WarpFocus> foci = qxWarp::fociOf(before);
    for (nurbs::WarpFocus& focus : foci) focus.at = focus.at * toWorld;

    qxUtil::Progress& progress = *MO_cmd_progress();
    progress.setCaption("Feature Modifying");
    const double share = double(references.size()) / double(replacements.size() * entities.size());

    std::vector<Entity> made;  // empty where the new references were refused
    for (size_t first = 0; first < replacements.size(); first += references.size()) {
        const size_t done = made.size();
        made.resize(done + entities.size());
        const auto now = std::span(replacements).subspan(first, references.size());
        matchWays(now, before, fromWorld, size);
        const auto said = goalsOf(references, now, before, fromWorld, beside);
        std::optional<qxWarp::Drivers> drivers;
        if (said) drivers.emplace(said->rest, tolerance / 2, qxWarp::FarAway::Rests);
        if (progress.cancelled()) return kStopped;
        if (!drivers || !drivers->setGoals(said->goals)) {
            api_prompt_printf(said ? "The new references contradict each other."
                                   : "The new references are of other kinds.");
            for (size_t i = done; i < made.size(); ++i) made[i].isRefused = true;
            continue;
        }
        const nurbs::Warp warp = [&](std::span<Point> points) {
            if (progress.cancelled()) return false;  // which ends the fit
            for (Point& point : points) point = point * fromWorld;
            drivers->move(points);
            for (Point& point : points) point = point * toWorld;
            return true;
        };
        qxUtil::parallelFor(entities.size(), 1, [&](size_t i) {
            made[done + i] =
                warped(entities[i].shape, warp,
                       addsKnots ? nurbs::WarpKnots::AsNeeded : nurbs::WarpKnots::Own, tolerance, foci);
            progress.advance(share);
        });
    }
    if (progress.cancelled()) return kStopped;
    if (std::ranges::none_of(made, &Entity::isMade))
        return std::ranges::any_of(made, &Entity::isRefused) ? WereRefused : NotMade;

    const bool areAll =
        std::ranges::all_of(made, [](const Entity& its) { return its.isMade() || its.isRefused; });

    const size_t rounds = made.size() / entities.size();
    std::vector<Dag_node*> all;
    for (FeaturedShape& its : entities) {
        keepMade(rounds, its.results);
    }
    for (size_t i = 0; i < made.size(); ++i) {
        FeaturedShape& its = entities[i % entities.size()];
        Output<Dag_node*>& result = its.results[i / entities.size()];
        if (!made[i].isMade()) {
            MO_put_away(result);
            continue;
        }
        if (result && MO_is_absent(its.shape->node())) {
            MO_set_absent(result, true);
            all.push_back(result);
            continue;
        }
        const std::string name = its.shape->node()->name;
        if (made[i].curve)
            show(result, made[i].curve.release(), name.c_str());
        else
            show(result, std::move(made[i].surface), std::move(made[i].faces), name.c_str());
        all.push_back(result);
    }
    gather(group, all, "Feature_Modifier_Group", 1);
    if (!areAll) api_prompt_printf("Some of the shapes can't follow the new references.");
    const double off = std::ranges::max_element(made, {}, &Entity::off)->off;
    constexpr double kFar = 10;  // less is rounding on the way: nobody sees it
    const bool staysOff = addsKnots && off > kFar * tolerance;
    if (staysOff) api_prompt_printf("A shape misses its place by up to %.3g.", off);
    return !areAll ? NotMade : staysOff ? StaysOff : 0;
}
