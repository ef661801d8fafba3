#include "picking/picks_aside.h"

#include "picking/pick_flags.h"

namespace {

void announce() {
    dag_send_pick_flags_modified();
    DAG_flush_pick_list_modified();
}

}  // namespace

PicksAside::PicksAside()
    : m_state(PK_get_pick_state()),
      m_hasList(PK_push_pick_list(PickContents::None)),
      m_hasUnpickList(PK_push_unpick_list(PickContents::None)) {
    announce();
}

PicksAside::~PicksAside() {
    PK_set_pick_state(m_state);  // it says which lists were pushed
    if (m_hasList) PK_pop_pick_list();
    if (m_hasUnpickList) PK_pop_unpick_list();
    announce();
}
