// The records of the current scene that don't lie in its graph, as programs walk them. The room that keeps a list fills in
// its row while the library is being loaded; until then the list is empty.
#pragma once
#include "api/core/friend.h"

template <class Record>
struct RecordList {
    Record* (*first)() = []() -> Record* { return nullptr; };
    Record* (*next)(const Record* record) = [](const Record*) -> Record* { return nullptr; };
};

struct SceneRecords {
    RecordList<Aa_Action> actions;
    RecordList<Aa_Channel> channels;  ///< keyframed ones first
    RecordList<AR_camera_info> cameras;
    RecordList<CD_Cloud> clouds;
    RecordList<Cl_Cluster> clusters;
    RecordList<IR_ShaderEntry> shaderEntries;
    RecordList<MO_Blend_Curve> blendCurves;
    RecordList<MO_Category> categories;
    RecordList<qxDMD::RefFileset> referenceFileSets;  ///< makes one when there is none
    RecordList<qxSid::Canvas> canvases;
    RecordList<VO_Displayable> displayables;  ///< those that can be picked
    RecordList<VO_Window> windows;            ///< those that programs see
    VO_Window* (*sbdWindow)() = []() -> VO_Window* { return nullptr; };
};
inline constinit SceneRecords sceneRecords;
