// What a model check looks for, and how much it lets pass.
#pragma once
#include <bitset>
#include <cstdint>
#include <optional>
#include <string>

#include "geometry/tolerance_record.h"

/// In the order of the report's columns.
enum class McheckKind : uint8_t {
    Copies,
    Rational,
    Periodic,
    SeveralRegions,
    MultipleKnots,
    InnerKinks,
    NonPlanar,
    Duplicates,
    Embedded,
    ShortEdges,
    TinySpans,
    IndistinctKnots,
    SmallRadius,
    SelfIntersection,
    LoopIntersection,
    Degree,
    Spans,
    Waviness,
    VisualNormals,
    GeometricNormals,
    G0,
    G1,
    G2,
    Degenerate,
};
constexpr size_t kMcheckKinds = 24;
const char* mcheckName(McheckKind kind);

struct McheckSettings {
    enum class Scope : uint8_t { All, Active, Visible };  ///< numbered as the option is

    std::bitset<kMcheckKinds> kinds;
    /// It was asked for, and what it looks at is checked.
    bool wants(McheckKind kind) const;
    void want(McheckKind kind, bool on) { kinds[static_cast<size_t>(kind)] = on; }

    Scope scope = Scope::All;
    bool curves = true, surfaces = true;
    bool errorsOnly = true;     ///< the others aren't reported
    bool keepsLocators = true;  ///< what is found is marked in the scene

    // Lengths are in centimetres. What is shorter, nearer or more than these is a fault.
    double shortEdge = 0.01;
    double duplicate = 0.01;
    double leastRadius = 0.1;
    double knotSeparation = 1e-6;
    double shortSpan = 0.01;
    double intersection = 0.001;
    int mostDegree = 0;
    int mostSpans = 0;
    int inflections = 0;                   ///< of a curve
    std::optional<int> inflectionsInSpan;  ///< asked for only where it is set
    MO_tolerance_record tolerances = MO_get_construction_tolerances();
    /// How far apart the places on joints and knots are that it looks at. 0: each span has its checkpoints instead.
    double stepAlong() const;

    std::string presetName;
    std::string
        runsAs;  ///< what users are told that it checks by; the current tolerances where it has no name
    bool usesVdaCurvature = false;
};

/// As the user's options have it. Missing switches are off, missing lengths stay what they are here.
McheckSettings mcheckReadOptions();
