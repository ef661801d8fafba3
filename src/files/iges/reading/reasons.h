// What can be wrong with an entity of a file, and how users are told.
#pragma once
#include <string>
#include <vector>

#include "files/iges/reading/file.h"

namespace iges {

enum class Reason {
    None,
    Damaged,
    Surplus,
    // What it names isn't there, or is something else
    NoMatrix,
    NoPiece,
    NoPlaneBoundary,
    NoRail,
    BadRailDirection,
    NoAxis,
    AxisNotStraight,
    NoProfile,
    NoDirectrix,
    NoOffsetCurve,
    UnevenOffset,
    NoOffsetSurface,
    NoSurface,
    NoBoundary,
    NoDefinition,
    NoMember,
    NoLevels,
    BadName,
    // What it is
    Annotation,
    Definition,
    UnusedDefinition,
    Circle,
    BadIdentifier,
    NoValue,
    // What became of it
    NotMade,
    NotTrimmed,
    LostBoundaries,
    HolesOutside,
    HolesWithoutArea,
    NoLength,
    RangeBeyondU,
    RangeBeyondV,
};

struct Problem {
    Reason reason;
    Ref entity;
    Ref other = Ref::None;  ///< that it names
};
/// For the report and the log.
std::string textOf(const File& file, const Problem& problem);
/// It only tells: the scene has all that the file has.
bool isRemark(Reason reason);
/// The scene lacks something that there would be to see. Whether a member of a group does is for the member itself to say.
bool isAboutShape(const File& file, const Problem& problem);
/// Of any kind, also unknown ones: not what drawings consist of, nor what only describes others.
bool isShape(const Entity& entity);

/// An entity that another one is made of.
struct Reference {
    Ref to;
    Reason missing;  ///< what its absence means
};
std::vector<Reference> referencesOf(const File& file, const Entity& entity);

/// The curves that bound holes in a bounded plane, and the planes that stand for them.
struct PlaneHole {
    Ref plane, boundary;
};
std::vector<PlaneHole> holesOf(const File& file, const Plane& plane);

/// What forbids that the entity is made. None for those that can be tried.
Problem checkEntity(const File& file, const Entity& entity);
/// What there is to say of one that can.
Problem remarkOn(const File& file, const Entity& entity);

}  // namespace iges
