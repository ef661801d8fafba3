// Pages that were set up for printing, each with the views on it. The display alone makes them, and says what the numbers stand for;
// scenes keep them.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "base/fields.h"
#include "base/uuid.h"
#include "universe/managers.h"

struct PrintPreviewView {
    double frames[2][4] = {};
    int32_t kind = 0;
    double places[3][3] = {};
    double amounts[2] = {};
    float sizes[4] = {};
    bool isOn = false;

    bool operator==(const PrintPreviewView&) const = default;
};
template <class Io>
void fields(Io& io, PrintPreviewView& v) {
    io("frames", v.frames);
    io("kind", v.kind);
    io("places", v.places);
    io("amounts", v.amounts);
    io("sizes", v.sizes);
    io("isOn", v.isOn);
}

struct PrintPreview {
    std::string name;
    int32_t modes[2] = {};
    float amounts[2] = {};
    std::vector<PrintPreviewView> views;
    std::array<uint32_t, 4> uuid = qxOS::Uuid::generate().get();
};
template <class Io>
void fields(Io& io, PrintPreview& p) {
    io("name", p.name);
    io("modes", p.modes);
    io("amounts", p.amounts);
    io("views", p.views);
    io("uuid", p.uuid);
}

/// Those of a scene.
class PrintPreviews final : public qxDMD::PerUniverseManager {
 public:
    /// Null when the scene has none.
    static PrintPreviews* of(const VO_Universe& universe);

    std::vector<PrintPreview> all;

 private:
    bool mergeFrom(PerUniverseManager*) override { return true; }  // they joined with the bookmarks
};
/// Of the current scene; null without one.
PrintPreviews* VO_print_previews();
/// Those of another scene join the current one, but for those that it has already.
void VO_join_print_previews(VO_Universe& from);
