// Curves and surfaces made of point clouds. They follow the cloud.
#pragma once
#include "application/tolerances.h"
#include "commands/command.h"

struct CD_Cloud;

/// A curve laid onto a cloud, along a direction. Across gaps in the cloud it goes straight on.
struct CloudCurve final : CommandOf<CloudCurve> {
    static constexpr int kNumber = 33;

    Input<CD_Cloud*> cloud;
    Input<MoContact> curve;
    std::optional<Input<VO_Displayable*>> vector;
    qxLinear::Vector direction{0, 0, 1};  ///< that of the vector, where there is one
    bool isFromBehind = false;            ///< onto the side of the cloud that the direction leads to
    bool mayEndEarly = false;             ///< where the cloud ends; else both ends have to reach it
    double tolerance = get_crv_fit_tolerance();
    Output<Dag_node*> result;

    template <class Io>
    void fields(Io& io) {
        io("cloud", cloud);
        io("curve", curve);
        io("vector", vector);
        io("direction", direction);
        io("isFromBehind", isFromBehind);
        io("result", result);
        io("mayEndEarly", mayEndEarly, Since(2));
        io("tolerance", tolerance, Since(2), FitTolerance);
    }
    int validate() const override { return cloud.value ? CommandOf::validate() : -2; }
    int run() override;
};
extern template class CommandOf<CloudCurve>;

/// A surface between four curves, as the cloud is there.
struct CloudSurface final : CommandOf<CloudSurface> {
    static constexpr int kNumber = 32;

    Input<CD_Cloud*> cloud;
    std::vector<Input<MoContact>> sides;  ///< one after the other, round the surface
    int32_t degree = 3, spans = 3;
    double tolerance = 0.01;
    Output<Dag_node*> surface;

    template <class Io>
    void fields(Io& io) {
        io("cloud", cloud);
        io("sides", sides);
        io("degree", degree, Range(1, 9));
        io("spans", spans, Range(1, 100));
        io("tolerance", tolerance, FitTolerance);
        io("surface", surface);
    }
    int validate() const override;
    int run() override;
};
extern template class CommandOf<CloudSurface>;
