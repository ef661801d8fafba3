// A scene as a whole. Its one field is the current frame: a curve there bends the time of everything else.
#include "animation/frame.h"
#include "animation/kinds/kinds.h"
#include "animation/playback.h"
#include "universe/universe.h"

namespace {

constexpr AI_Field kFields[] = {{0, "Frame", "", AI_Type::Double}};

}  // namespace

constinit const AI_Kind AI_universes = {
    .kind = ITEM_UNIVERSE,
    .name = "Universe",
    .fields = kFields,
    .read =
        [](const AI_Item&, int32_t, double& value) {
            value = AN_get_current_frame();
            return true;
        },
    .write =
        [](const AI_Item&, std::span<AI_Value> values) {
            AN_set_current_frame(static_cast<float>(values.back().value));
        },
    .nodeOf = nullptr,
    .nameOf = [](const AI_Item& item) { return static_cast<const VO_Universe*>(item.record)->name; },
    .shown = [](const AI_Item&) { return AN_play_settings().globalAnimation ? AI_Shown::Yes : AI_Shown::No; },
};
