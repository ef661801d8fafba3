// While one lives, nothing is picked: an operation can pick for itself. The user's picks, and what may be picked, are there again
// afterwards.
#pragma once
#include "picking/pick_lists.h"

class PicksAside {
 public:
    PicksAside();
    ~PicksAside();
    PicksAside(const PicksAside&) = delete;
    PicksAside& operator=(const PicksAside&) = delete;

 private:
    const PickState m_state;
    const bool m_hasList, m_hasUnpickList;  ///< there is room for so many only
};
