// For who reads a construction entity: it has to come behind those who make what the entity rests on, or it would see half of a
// change.
#pragma once
#include <cstdint>
#include <forward_list>

#include "construction/dependence.h"

struct VO_Displayable;

class DISP_GroundLinks {
 public:
    DISP_GroundLinks(Dependent& reader, const VO_Displayable* displayable);
    /// To be called when the entity has changed: it may rest on other things by now.
    void renew();

 private:
    Dependent& m_reader;
    const VO_Displayable* const m_displayable;
    std::forward_list<DependenceLink> m_links;
    uint64_t m_version = UINT64_MAX;
};
