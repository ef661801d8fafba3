#include "files/translation/left_out.h"

#include <algorithm>

#include "references/placements.h"
#include "system/user_messages.h"

void tellOfReferencesLeftOut() {
    const qxDMD::RefUniverse* universe = qxDMD::RefUniverse::current();
    const auto showsAny = [](const qxDMD::RefFileset* fileset) {
        return fileset->isShown() && fileset->first;
    };
    if (universe && std::ranges::any_of(universe->filesets, showsAny))
        api_warning_printf("Referenced scenes aren't written.");
}
