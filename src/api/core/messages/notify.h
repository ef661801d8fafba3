// The notifier of kListModifiedNodesMessage: hands nodes to the routine of whoever announced the list.
#pragma once
#include "events/events.h"
#include "vorel/VoNotifyDagNode.h"

class VoNotifyDagNode_UserFunc final : public VoNotifyDagNode {
 public:
    VoNotifyDagNode_UserFunc(MSG_NodeRoutine routine, void* data) : m_routine(routine), m_data(data) {}
    int notify(const VoDagNode* node) const override;

 private:
    MSG_NodeRoutine m_routine;
    void* m_data;
};
