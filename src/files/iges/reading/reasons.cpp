/*
 * Finds out what is wrong with entities and puts it into words. checkEntity() looks for what keeps
 * an entity from being made, and remarkOn() for oddities in one that passed. Both answer a
 * Problem, a reason with the entity and perhaps another that it names, from which textOf() fills
 * in a sentence. What an entity depends on comes from referencesOf(), which pairs each reference
 * with the reason to report if it leads nowhere. The remaining functions sort problems and
 * entities by whether a shape is at stake.
 */
#include "files/iges/reading/reasons.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "files/iges/names.h"
#include "files/iges/reading/kinds.h"
#include "nurbs/numbers/tolerances.h"

namespace iges {

namespace {

/// {0} is the entity's type and {1} its number in the file, {2} the number of the one that it names, and {3} what the type is called.
/// Of ranges, {4} and {5} are what the file says, and {6} and {7} what the knots have.
constexpr struct {
    // Rows are looked up by reason, so their order is free. Reason::None has no row and gives an
    // empty text.
    Reason reason;
    const char* text;
} kTexts[] = {
    {Reason::Damaged, "The parameters of the entity type {0} at DE {1} can't be read."},
    {Reason::Surplus,
     "The entity type {0} at DE {1} has more parameters than belong to it: some may stand in a wrong place."},
    {Reason::NoMatrix,
     "Defining transformation matrix type 124 at DE {2} is missing or damaged for entity type {0} at DE "
     "{1}."},
    {Reason::NoPiece,
     "Component entity at DE {2} pointed to by composite curve (type {0} and DE {1}) does not exist."},
    {Reason::NoPlaneBoundary, "Boundary Curve at DE {2} for bounded plane (type {0} and DE {1}) is missing."},
    {Reason::NoRail, "Curve entity at DE {2} pointed by ruled surface (type {0} and DE {1}) does not exist."},
    {Reason::BadRailDirection, "Invalid dirflg for entity type {0} and DE {1} - ruled surface not created."},
    {Reason::NoAxis,
     "Line entity at DE {2} pointed to by surface of revolution (type {0} and DE {1}) does not exist."},
    {Reason::AxisNotStraight,
     "Axis of rotation at DE {2} pointed to by surface of revolution (type {0} and DE {1}) is not a straight "
     "line."},
    {Reason::NoProfile,
     "Curve entity at DE {2} pointed to by surface of revolution (type {0} and DE {1}) does not exist."},
    {Reason::NoDirectrix,
     "Curve entity at DE {2} pointed to by tabulated cylinder (type {0} and DE {1}) does not exist."},
    {Reason::NoOffsetCurve,
     "Curve entity at DE {2} pointed to by offset curve (type {0} and DE {1}) does not exist."},
    {Reason::UnevenOffset, "Offset curve (type {0} and DE {1}) with non-uniform distance - Not supported."},
    {Reason::NoOffsetSurface,
     "Surface entity at DE {2} pointed to by offset surface (type {0} and DE {1}) does not exist."},
    {Reason::NoSurface, "Surface at DE {2} pointed to by {3} (type {0} and DE {1}) does not exist."},
    {Reason::NoBoundary, "Boundary curve at DE {2} pointed to by {3} (type {0} and DE {1}) does not exist."},
    {Reason::NoDefinition,
     "Subfigure definition entity type 308 at DE {2} pointed to by singular subfigure instance entity (type "
     "{0} and DE {1}) does not exist."},
    {Reason::NoMember,
     "Entity at DE {2} referenced by {3} (type {0} and DE {1}) is missing or is not supported."},
    {Reason::NoLevels,
     "Definition levels entity type 406, form 1 at DE {2} referenced by entity type {0} at DE {1} was not "
     "found."},
    {Reason::BadName,
     "Name attribute entity (type 406, form 15) referenced by entity type {0}, form 7 and at DE {1} was not "
     "found."},
    {Reason::Annotation, "Entity use is annotation; entity skipped.\nEntity type: {0}, Directory entry: {1}"},
    {Reason::Definition, "Entity use is definition; entity skipped.\nEntity type: {0}, Directory entry: {1}"},
    {Reason::UnusedDefinition,
     "Warning: Subfigure Definition type 308 at DE {1} has not been referenced by any entity (e.g. Subfigure "
     "Instance type 408)."},
    {Reason::Circle, "Entity type {0} at DE {1} holds itself, by way of the entity at DE {2}."},
    {Reason::BadIdentifier,
     "Error occurred processing user defined attribute entity type 406 at DE {1} (User assigned identifier "
     "is out of range [12100,12160])."},
    {Reason::NoValue,
     "Error occurred processing user defined attribute entity type 406 at DE {1} (no value for this "
     "attribute)."},
    {Reason::NotMade, "Error occurred processing {3} type {0} at DE {1}."},
    {Reason::NotTrimmed, "An error occurred creating the {3} type {0} at DE {1}."},
    {Reason::LostBoundaries, "Boundaries of the {3} type {0} at DE {1} can't be read, or stay open."},
    {Reason::HolesOutside, "Holes of the {3} type {0} at DE {1} don't lie inside its outline."},
    {Reason::HolesWithoutArea,
     "Warning: Surface at DE {1} has zero area degenerate trim holes.\nThese have been removed from the "
     "trim."},
    {Reason::NoLength, "Warning: Skipped the {3} type {0} at DE {1}, which has no length."},
    {Reason::RangeBeyondU,
     "Warning: Surface at DE {1} has U parameter values [{4:f}, {5:f}] that are not within the knot sequence "
     "[{6:f}, {7:f}].\nIgnoring parameter values and using full knot sequence to define surface."},
    {Reason::RangeBeyondV,
     "Warning: Surface at DE {1} has V parameter values [{4:f}, {5:f}] that are not within the knot sequence "
     "[{6:f}, {7:f}].\nIgnoring parameter values and using full knot sequence to define surface."},
};

// The distance is the same along the whole curve, the one kind that checkEntity() lets through.
constexpr int kEven = 1;

/// Of a surface's parameters: what the file shows of them, and what there is.
struct Range {
    double from = 0, to = 0, start = 0, end = 0;
    bool isBeyond() const {
        // A range without length, such as the zeros of a file that leaves it out, is not beyond
        // anything. With knots from 0 to 1, a range of 0 to 1.5 is beyond them, while one that
        // passes the end by less than the tolerance is not.
        return to - from >= ZQ_tol_knot && (from < start - ZQ_tol_knot || to > end + ZQ_tol_knot);
    }
};
Range rangeOf(const SplineSurface& surface, bool v) {
    const Numbers knots = v ? surface.knotsV : surface.knotsU;
    const size_t degree = static_cast<size_t>(v ? surface.degreeV : surface.degreeU);
    // The usable part of the knots starts after the first `degree` of them and ends as many before
    // the last. With degree 3 and the 8 knots 0 0 0 0 1 1 1 1 that is knots[3] = 0 to knots[4] =
    // 1. With 6 knots or fewer the end would come before the start, or the index would run out of
    // the vector; the answer is then all zeros, which isBeyond() denies.
    if (knots.size() <= 2 * degree || surface.range.size() < 4) return {};
    return {surface.range[v ? 2 : 0], surface.range[v ? 3 : 1], knots[degree],
            knots[knots.size() - 1 - degree]};
}

/// Whether the parameters are those that the entity has, whatever it is.
Reason problemOfParameters(const Entity& entity) {
    Reason problem = Reason::None;
    // The reader arrives with the entity's own fields behind it, so whatever is left over is
    // surplus. Damage is asked for first, because after a failed read its position says nothing
    // about what remains.
    withParameters(entity, [&](const auto&, const ParameterReader& behind) {
        problem = !behind.isGood() ? Reason::Damaged : behind.hasSurplus() ? Reason::Surplus : Reason::None;
    });
    return problem;
}

}  // namespace

std::string textOf(const File& file, const Problem& problem) {
    const Entity* const entity = file.at(problem.entity);
    // Without an entity the sentence is still written, with 0 for the type.
    const int type = entity ? entity->type : 0;
    const auto row = std::ranges::find(kTexts, problem.reason, [](const auto& each) { return each.reason; });
    if (row == std::end(kTexts)) return {};
    // Stays at zeros for all but spline surfaces. That does no harm, since only the two texts
    // about ranges use {4} to {7}.
    Range range;
    if (const auto surface = File::as<SplineSurface>(entity))
        range = rangeOf(*surface, problem.reason == Reason::RangeBeyondV);
    // The text is chosen at run time, so the compiler can't check it: a placeholder beyond {7}
    // would throw here. Arguments that a text doesn't use are ignored.
    return fmt::format(fmt::runtime(row->text), type, File::numberOf(problem.entity),
                       File::numberOf(problem.other), nameOf(type, entity ? entity->form : 0), range.from,
                       range.to, range.start, range.end);
}

// None is among them, so callers can ask about any result without testing for it first. Surplus is
// not, although it comes from remarkOn().
bool isRemark(Reason reason) {
    constexpr Reason kRemarks[] = {Reason::None,     Reason::UnusedDefinition, Reason::HolesWithoutArea,
                                   Reason::NoLength, Reason::RangeBeyondU,     Reason::RangeBeyondV};
    return std::ranges::count(kRemarks, reason) > 0;
}

bool isAboutShape(const File& file, const Problem& problem) {
    constexpr Reason kOthers[] = {Reason::NoLevels, Reason::BadName, Reason::Annotation, Reason::Definition};
    // NoMember covers members that are missing and those that aren't supported. If the member is
    // in the file, the problem is not counted as one of the shape of whoever names it.
    const bool isMemberThere = problem.reason == Reason::NoMember && file.at(problem.other);
    // isShape() comes last because it needs the entity, which is fetched without a check. A
    // problem that names none has to be ruled out by the tests before it, as one with Reason::None
    // is.
    return !isRemark(problem.reason) && !std::ranges::count(kOthers, problem.reason) && !isMemberThere &&
           isShape(*file.at(problem.entity));
}

bool isShape(const Entity& entity) {
    constexpr int kFirstOfDrawings = 20;  // among the forms of points in a row
    // These are the types that are no shapes. One that is on no list counts as a shape, so losing
    // something unknown is reported rather than passed over.
    constexpr int kOthers[] = {123, 132, 134, 136, 138, 146, 148, 202, 204, 206, 208, 210,
                               212, 213, 214, 216, 218, 220, 222, 228, 230, 302, 304, 306,
                               310, 312, 314, 316, 322, 404, 406, 410, 418, 422};
    const bool isDrawn = entity.type == CopiousData::kind.type && entity.form >= kFirstOfDrawings;
    // Type 402 stands for many kinds of association, of which only groups hold shapes.
    return !std::ranges::count(kOthers, entity.type) && !isDrawn && (entity.type != 402 || isGroup(entity));
}

std::vector<PlaneHole> holesOf(const File& file, const Plane& plane) {
    std::vector<PlaneHole> holes;
    for (const Ref group : plane.groups) {
        const Entity* const found = file.at(group);
        const auto family = found && isOfKind<Family>(*found) ? File::as<Family>(found) : std::nullopt;
        const auto parent = family ? file.as<Plane>(family->parent) : std::nullopt;
        // The records only view the numbers of their entity, so equal addresses mean the same
        // entity, where equal values could belong to two planes in one place. A hole may name the
        // family as well, and without this test it would get itself and its sisters as holes.
        if (!parent || parent->coefficients.data() != plane.coefficients.data()) continue;  // it is a child
        // Children that aren't planes are passed over without a word.
        for (const Ref child : family->children)
            if (const auto hole = file.as<Plane>(child)) holes.push_back({child, hole->boundary});
    }
    return holes;
}

std::vector<Reference> referencesOf(const File& file, const Entity& entity) {
    std::vector<Reference> all;
    // Adds references even if they are Ref::None or lead nowhere. That is intended: checkEntity()
    // looks each one up and reports the reason that stands beside it.
    const auto add = [&](const Refs& refs, Reason missing) {
        for (const Ref ref : refs) all.push_back({ref, missing});
    };
    if (const auto curve = File::as<CompositeCurve>(&entity)) add(curve->pieces, Reason::NoPiece);
    if (const auto plane = File::as<Plane>(&entity); plane && entity.form != 0) {
        add({plane->boundary}, Reason::NoPlaneBoundary);
        // holesOf() has found these planes in the file already, so there is no reason to give for
        // a missing one.
        for (const PlaneHole& hole : holesOf(file, *plane)) all.push_back({hole.plane, Reason::None});
    }
    if (const auto ruled = File::as<RuledSurface>(&entity))
        add({ruled->first, ruled->second}, Reason::NoRail);
    if (const auto revolved = File::as<RevolvedSurface>(&entity)) {
        add({revolved->axis}, Reason::NoAxis);
        add({revolved->profile}, Reason::NoProfile);
    }
    if (const auto extruded = File::as<ExtrudedSurface>(&entity))
        add({extruded->profile}, Reason::NoDirectrix);
    if (const auto offset = File::as<OffsetCurve>(&entity)) add({offset->curve}, Reason::NoOffsetCurve);
    if (const auto offset = File::as<OffsetSurfaceOf>(&entity))
        add({offset->surface}, Reason::NoOffsetSurface);
    if (const auto trimmed = File::as<TrimmedSurface>(&entity)) {
        add({trimmed->surface}, Reason::NoSurface);
        Refs loops = trimmed->loops;
        // The first loop is the place of the outline. Where the entity says that it names none,
        // that entry is dropped, or else an outline that nobody promised would be reported as
        // missing.
        if (!trimmed->namesOutline() && !loops.empty()) loops.erase(loops.begin());
        // A negative number of holes leaves no loops to go by. The single Ref::None can't be
        // found, so the entity is reported with NoBoundary.
        if (trimmed->holes < 0) loops = {Ref::None};
        add(loops, Reason::NoBoundary);
    }
    if (const auto bounded = File::as<BoundedSurface>(&entity)) {
        add({bounded->surface}, Reason::NoSurface);
        add(bounded->loops, Reason::NoBoundary);
    }
    // One of the two ways to a curve on a surface is enough. Their surface is that of whoever names them.
    const auto addIfThere = [&](Ref ref) {
        // A curve that is missing is left out of the list altogether, so checkEntity() has no
        // complaint about it.
        if (file.at(ref)) all.push_back({ref, Reason::None});
    };
    if (const auto curve = File::as<CurveOnSurface>(&entity)) {
        addIfThere(curve->inParameters);
        addIfThere(curve->inSpace);
    }
    if (const auto boundary = File::as<Boundary>(&entity))
        for (const BoundaryEdge& edge : boundary->edges) {
            addIfThere(edge.inSpace);
            for (const Ref ref : edge.inParameters) addIfThere(ref);
        }
    return all;
}

Problem checkEntity(const File& file, const Entity& entity) {
    const Ref own = file.refOf(entity);
    // Damage comes before all else, since references read from broken parameters could point
    // anywhere.
    if (!entity.isReadable || problemOfParameters(entity) == Reason::Damaged) return {Reason::Damaged, own};
    // The first reference that leads nowhere ends the check, so one problem is reported for an
    // entity even if it has several. Past this loop, whatever is listed is known to exist.
    for (const auto& [to, missing] : referencesOf(file, entity))
        if (!file.at(to)) return {missing, own, to};
    // Only 0 and 1 pass: 2 & ~1 is 2, and so is 3 & ~1, while a negative number keeps its high
    // bits.
    if (const auto ruled = File::as<RuledSurface>(&entity); ruled && (ruled->reversed & ~1))
        return {Reason::BadRailDirection, own};
    // The axis can be looked up without a test because the loop above has found it. Its type has
    // to be that of a line: a curve of another type is refused even if it happens to be straight.
    if (const auto revolved = File::as<RevolvedSurface>(&entity);
        revolved && file.at(revolved->axis)->type != Line::kind.type)
        return {Reason::AxisNotStraight, own, revolved->axis};
    if (const auto offset = File::as<OffsetCurve>(&entity); offset && offset->distanceKind != kEven)
        return {Reason::UnevenOffset, own};
    return {Reason::None, own};
}

// Says nothing of damaged parameters, which are for checkEntity() to find, so None from here alone
// doesn't mean that the entity can be read.
Problem remarkOn(const File& file, const Entity& entity) {
    const Ref own = file.refOf(entity);
    if (problemOfParameters(entity) == Reason::Surplus) return {Reason::Surplus, own};
    const auto surface = File::as<SplineSurface>(&entity);
    // U is looked at before V, and the first finding is the answer: a surface with both ranges
    // beyond its knots gets the remark about U.
    if (surface && rangeOf(*surface, false).isBeyond()) return {Reason::RangeBeyondU, own};
    if (surface && rangeOf(*surface, true).isBeyond()) return {Reason::RangeBeyondV, own};
    return {Reason::None, own};
}

}  // namespace iges
