// A cursor over a data structure, with a filter of its own where one is given: the structure has it for as long as the
// iterator lives. Loops that need no filter are shorter with DS_elements.
#pragma once
#include <optional>

#include "application/structures.h"

class TiteratorDS_Structure {
 public:
    TiteratorDS_Structure() = default;
    explicit TiteratorDS_Structure(DS_Structure* structure) { init(structure); }
    TiteratorDS_Structure(DS_Structure* structure, DS_Filter filter) { init(structure, filter); }

    void init(DS_Structure* structure) {
        m_filter.reset();
        start(structure);
    }
    void init(DS_Structure* structure, DS_Filter filter) {
        m_filter.reset();  // puts back the filter that was there before, which the new one is to find
        if (structure) m_filter.emplace(structure, filter);
        start(structure);
    }

    bool notAtEnd() const { return m_place; }
    void* current() const { return m_place ? m_place->data : nullptr; }
    void next() { moveTo(m_place ? DS_next(m_structure, m_place) : nullptr); }

 private:
    void start(DS_Structure* structure) {
        m_structure = structure;
        moveTo(DS_first(structure));
    }
    /// Places whose element is gone are passed by.
    void moveTo(const DS_Node* place) {
        while (place && !place->data) place = DS_next(m_structure, place);
        m_place = place;
    }

    DS_Structure* m_structure = nullptr;
    const DS_Node* m_place = nullptr;
    std::optional<DS_FilterScope> m_filter;
};
