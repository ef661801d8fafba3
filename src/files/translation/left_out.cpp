#include "files/translation/left_out.h"

#include <algorithm>

#include "clouds/clouds.h"
#include "references/placements.h"
#include "system/user_messages.h"

void tellWhatIsLeftOut() {
    const qxDMD::RefUniverse* universe = qxDMD::RefUniverse::current();
    const auto showsAny = [](const qxDMD::RefFileset* fileset) {
        return fileset->isShown() && fileset->first;
    };
    if (universe && std::ranges::any_of(universe->filesets, showsAny))
        api_warning_printf("Referenced scenes aren't written.");
    if (CD_first_cloud()) api_warning_printf("Point clouds aren't written.");
}
