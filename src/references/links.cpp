#include "references/links.h"

#include <algorithm>
#include <string>

#include "packets/packets.h"
#include "references/placements.h"
#include "universe/universe.h"

namespace qxDMD {

void REF_write_link(ioWriteContext& io, const RefObject* object) {
    const RefUniverse* universe = RefUniverse::find(VO_getUniverse());
    int32_t file = -1;
    if (object && universe && io.isReferenceDefined(universe))
        if (const auto found = universe->numbers.find(object->file); found != universe->numbers.end())
            file = found->second;
    io(file, object ? object->index : 0, object ? std::string(object->name()) : std::string());
}

RefObject* REF_read_link(ioReadContext& io) {
    int32_t number = -1;
    uint32_t index = 0;
    std::string name;
    io(number, index, name);
    const RefUniverse* universe = RefUniverse::find(VO_getUniverse());
    if (!universe || number < 0 || static_cast<size_t>(number) >= universe->numbered.size()) return nullptr;
    RefFile* const file = universe->numbered[static_cast<size_t>(number)];
    const RefContents* const contents = file ? file->contents() : nullptr;
    if (!contents) return nullptr;
    // Data that were made anew may have it elsewhere.
    if (index < contents->numObjects() && contents->name(index) == name) return file->object(index);
    for (index = 0; index < contents->numObjects(); ++index)
        if (contents->name(index) == name) return file->object(index);
    return nullptr;
}

bool REF_is_renewed(const RefObject& object) {
    const RefUniverse* const universe = RefUniverse::find(VO_getUniverse());
    return universe && std::ranges::any_of(universe->renewed, [&](const RefRenewed& its) {
               return its.source == object.file->source;
           });
}

}  // namespace qxDMD
