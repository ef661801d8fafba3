// How the plane that targets lie on at rest was laid onto the ground. It stays so while the ground moves, is turned round, trimmed, or runs
// on in further surfaces.
#pragma once
#include <optional>
#include <vector>

#include "commands/inputs.h"
#include "commands/new_parameters.h"
#include "warps/conform.h"

struct DeformBearing {
    /// Not noted yet without any
    Dag_node* ground = nullptr;
    int32_t number = 0;  ///< among the grounds: two may be instances of one node
    /// u and v of a surface, and a step there. Of a mesh, or where a surface has a pole, in the space that the node was drawn in.
    bool isInParameters = false;
    qxLinear::Point at = {};
    qxLinear::Vector ahead = {};

    using Grounds = std::vector<Input<DagNodeInstance>>;
    DeformBearing() = default;
    DeformBearing(const Grounds& grounds, const qxWarp::FlatShape::Bearing& inWorld);
    std::optional<qxWarp::FlatShape::Bearing> inWorld(const Grounds& grounds) const;

    void follow(const Dag_node* node, const NewParameters& now);
    void forget(const void* node) {
        if (ground == node) *this = {};
    }

    bool operator==(const DeformBearing&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("ground", ground);
        io("number", number);
        io("isInParameters", isInParameters);
        io("at", at);
        io("ahead", ahead);
    }
};
