// What reports call the entities of files and the things of scenes.
#pragma once

namespace iges {

/// Reports list them in this order.
enum class Thing {
    Cluster,
    Light,
    Camera,
    ConstructionPoint,
    ScanData,
    MotionPath,
    GlobalAttribute,
    Layer,
    Instance,
    Shell,
    Polyset,
    Set,
    CompositeCurve,
    RevolvedSurface,
    Plane,
    ConicArc,
    CircularArc,
    TargetSurface,
    Line,
    Group,
    Face,
    Polyline,
    ControlVertex,
    TrimmedSurface,
    Surface,
    Curve,
    None,
};

/// Why something is missing.
enum class Missing {
    No,
    NotProcessed,
    WrongDegree,
    WrongFlagForForm,
    WrongFlag,
    WrongForm,
    NotSupported,
    OnlyLayers,
    OnlySets,
    SeeMessages,
};

const char* nameOf(Thing thing);
const char* nameOf(Missing reason);
const char* nameOf(int type, int form);

}  // namespace iges
