// What hangs on items for the dynamics of a scene.
#include "animation/dynamics.h"

#include "files/native/interfaces.h"
#include "files/native/model/hangers.h"
#include "scene/hanging/hangers.h"

namespace {

template <class Record>
void write(hpfWriteInterface& out, const void* data) {
    out.io(*static_cast<const Record*>(data));
}
template <class Record>
void* read(hpfReadInterface& in) {
    auto* record = new Record;
    in.io(*record);
    return record;
}
const hpfHangerKind kinds[] = {{HL_PARAM_RANGE, write<AX_ParmRanges>, read<AX_ParmRanges>},
                               {HL_DYNAMICS, write<DY_ObjectData>, read<DY_ObjectData>}};

}  // namespace
