// The records of the current scene that don't lie in its graph, as programs walk them. Who keeps each
// list stands in src/answers/interface.cpp.
#pragma once
#include "api/core/friend.h"
#include "base/question.h"

template <class Record>
struct RecordList {
    Question<Record*()> first;
    Question<Record*(const Record* record)> next;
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
    RecordList<SID_Canvas> canvases;
    RecordList<VO_Displayable> displayables;  ///< those that can be picked
    RecordList<VO_Window> windows;            ///< those that programs see
    Question<VO_Window*()> sbdWindow;
};
extern const SceneRecords sceneRecords;
