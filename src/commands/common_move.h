// All that a command reads may move as one: with a group that holds it, or because all of it was picked. What the command has noted in the
// world has to go along then; where only a part of it moves, that is meant to change the results.
#pragma once
#include <optional>
#include <vector>

#include "commands/command.h"

/// Where a thing that a command reads was when it ran last.
struct ThingPlace {
    qxLinear::AffineMatrix matrix = {};  ///< of its node
    std::vector<qxLinear::Point> marks =
        {};  ///< places on it, in the world: what another command makes moves by its shape alone
    /// Tells a move from a transform that was written into the geometry. 0 for what has no node, or isn't known.
    qxLinear::AffineMatrix drawn = qxLinear::AffineMatrix(0.);
    bool operator==(const ThingPlace&) const = default;
};

template <class Io>
void fields(Io& io, ThingPlace& place) {
    io("matrix", place.matrix);
    io("marks", place.marks);
    io("drawn", place.drawn, Since(2));
}

ThingPlace MO_place_of(const DagNodeInstance& node);
ThingPlace MO_place_of(Dag_node* node);
ThingPlace MO_place_of(const MoContact& contact);
ThingPlace MO_place_of(const qx::Reference<qxDMD::Point>& point);
ThingPlace MO_place_of(const VO_Displayable* displayable);

/// Of all that it reads.
template <class Kind>
std::vector<ThingPlace> MO_places_read(Kind& command) {
    std::vector<ThingPlace> places;
    command_fields::eachThingOf(command, [&]<class T>(const T& thing) {
        if constexpr (command_fields::isInput<T>)
            places.push_back(MO_place_of(command_fields::namedBy(thing)));
    });
    return places;
}

/// What has moved all of it, the identity where nothing has. Nothing where it lies to each other in another way.
std::optional<qxLinear::AffineMatrix> MO_common_move(const std::vector<ThingPlace>& before,
                                                     const std::vector<ThingPlace>& now);
