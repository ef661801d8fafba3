// What a model check has to say about one shape.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/linear/points.h"
#include "checks/checked_shapes.h"

struct McheckFinding {
    std::string text = "X";  ///< as the report has it
    bool isFault = true;
    std::vector<qxLinear::Point> places = {};  ///< in the world, where it has some
};
using McheckAnswer = std::optional<McheckFinding>;

/// The answers to one question, by the number of the shape.
using McheckColumn = std::vector<McheckAnswer>;

/// About a shape by itself; `regions` are all of its node. Called on all cores. None for the other kinds of checks.
using McheckQuestion = McheckAnswer (*)(const McheckShape& shape, std::span<const McheckShape> regions,
                                        const McheckSettings& settings);
McheckQuestion mcheckQuestion(McheckKind kind);

/// As `zq_q_bs_planar`. Flat curves stay flat where a file has rounded them.
int mcheckPlanar(const zq_spline& spline, double* normal);

McheckAnswer mcheckSmallRadius(const McheckShape& shape, std::span<const McheckShape> regions,
                               const McheckSettings& settings);
McheckAnswer mcheckWaviness(const McheckShape& shape, std::span<const McheckShape> regions,
                            const McheckSettings& settings);
