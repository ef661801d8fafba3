// What a user has picked for a program, as a list of VoUserPickItem.
#pragma once
#include "vorel/VoList.h"

class VOREL_API VoUserPickList : public VoList {
 public:
    explicit VoUserPickList(int state = 0) : m_state(state) {}
    int state() const { return m_state; }
    void setState(int state) { m_state = state; }

 private:
    int m_state;
};
