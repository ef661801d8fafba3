// A curve that meets a surface somewhere along it: there it passes a place of the surface, in one of its directions, and bends as the
// surface does.
#pragma once
#include <array>
#include <optional>

#include "commands/command.h"
#include "commands/former_ways.h"

struct ProjectTangent final : CommandOf<ProjectTangent> {
    static constexpr int kNumber = 28;
    enum class Way : int32_t {
        InPlane = 0,  ///< of the tangent plane, turned by the angle about the contact
        AlongU = 5,
        AlongV = 6,
        Upright = 7,
        AcrossContact = 11
    };
    enum Status : int { NoPlace = 1, NotMet = 2 };

    Input<DagNodeInstance> curve;
    Input<DagNodeInstance> surface;
    std::optional<Input<MoContact>>
        contact;                 ///< on the surface, where it was picked on one: the place stays there
    std::array<double, 2> uv{};  ///< the place on the surface
    double t = 0;                ///< the curve's parameter there
    Way way = Way::InPlane;
    double angle = 0;
    int32_t mostPoints = 4;  ///< of the curve, that may move
    bool meetsTangent = true, meetsCurvature = true;

    FormerWays ways;  ///< of the surface, which its user may turn round

    Changed<Reshaped<zq_spline>> changed;

    template <class Io>
    void fields(Io& io) {
        io("curve", curve);
        io("surface", surface);
        io("contact", contact);
        io("uv", uv, NotCopied, PlaceOn(surface));
        io("t", t, NotCopied, PlaceOn(curve));
        io("way", way, Range(Way::InPlane, Way::AcrossContact));
        io("angle", angle);
        io("mostPoints", mostPoints, Range(1, 32));
        io("meetsTangent", meetsTangent);
        io("meetsCurvature", meetsCurvature);
        io("changed", changed, Since(2));
        io("ways", ways, NotCopied, Since(3));
    }
    /// A contact comes with its surface. With another surface the place is as near to the last one as it can be, or has the same share of one
    /// that has the same form and lies beside it.
    bool replace(const CommandThing& input, const CommandThing& replacement) override;
    bool onNewParameters(Dag_node* node, const NewParameters& parameters) override;
    int run() override;

    /// The last one that holds the curve at this parameter.
    static MO_Command* find(const Dag_node* curve, double t);

 private:
    void stayOnContact();
    std::optional<qxLinear::Vector> tangentOf(const qxLinear::Vector& now, const zq_surface& inWorld,
                                              const qxLinear::Vector& normal) const;
};
extern template class CommandOf<ProjectTangent>;
