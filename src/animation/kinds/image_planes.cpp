// Image planes: their place in the view, their colours, and which frame of a sequence they show.
#include "images/image_planes.h"

#include "animation/channels.h"
#include "animation/kinds/kinds.h"
#include "images/frames.h"
#include "scene/viewing/cameras.h"
#include "universe/windows.h"

namespace {

/// Of places, these are the first of four: x, y, width and height.
enum Number : int32_t {
    // The gaps are taken too: 14 is the depth, 16 the wrap in y, and 18 to 30 are the colours.
    // withNumber() knows these by their bare numbers, so a number changed in the table has to
    // change there as well.
    Frame = 0,
    World = 1,
    View = 5,
    Window = 9,
    Display = 13,
    WrapX = 15,
    MaskFrame = 17
};

constexpr AI_Field kFields[] = {
    {Frame, "Frame", "", AI_Type::Int},
    {1, "World X Origin", "World Origin XY", AI_Type::Float, 1, true},
    {2, "World Y Origin", "", AI_Type::Float, 2, true},
    {3, "World X Size", "World Size XY", AI_Type::Float, 1, true},
    {4, "World Y Size", "", AI_Type::Float, 2, true},
    {9, "Window X", "Window XY", AI_Type::Double, 1, true},
    {10, "Window Y", "", AI_Type::Double, 2, true},
    {11, "Window Width", "Window Width/Height", AI_Type::Double, 1, true},
    {12, "Window Height", "", AI_Type::Double, 2, true},
    {5, "View X", "View XY", AI_Type::Int, 1, true},
    {6, "View Y", "", AI_Type::Int, 2, true},
    {7, "View Width", "View Width/Height", AI_Type::Int, 1, true},
    {8, "View Height", "", AI_Type::Int, 2, true},
    {Display, "Display", "", AI_Type::Int},
    {14, "Depth", "", AI_Type::Float, 0, true},
    {18, "RGB Mult R", "Mult RGB", AI_Type::Float, 3},
    {19, "RGB Mult G", "", AI_Type::Float, 4},
    {20, "RGB Mult B", "", AI_Type::Float, 5},
    {21, "RGB Offset R", "Offset RGB", AI_Type::Float, 3},
    {22, "RGB Offset G", "", AI_Type::Float, 4},
    {23, "RGB Offset B", "", AI_Type::Float, 5},
    {24, "ChromaKey R", "ChromaKey RGB", AI_Type::Int, 3},
    {25, "ChromaKey G", "", AI_Type::Int, 4},
    {26, "ChromaKey B", "", AI_Type::Int, 5},
    {27, "ChromaKey Hue", "ChromaKey Hue/Sat", AI_Type::Float, 1},
    {28, "ChromaKey Sat", "", AI_Type::Float, 2},
    {29, "ChromaKey Value", "ChromaKey Val/Thresh", AI_Type::Float, 1},
    {30, "ChromaKey Thresh", "", AI_Type::Float, 2},
    {15, "Wrap X", "Wrap XY", AI_Type::Int, 1},
    {16, "Wrap Y", "", AI_Type::Int, 2},
    {MaskFrame, "Mask Frame", "", AI_Type::Int},
};

VW_Image& planeOf(const AI_Item& item) {
    return *static_cast<VW_Image*>(item.record);
}

AI_Shown shown(const AI_Item& item) {
    // A channel on Display decides before the present state does: a plane that is hidden just now
    // still counts as animated.
    if (AI_find_channel_for_field(item, Display)) return AI_Shown::Animated;
    return planeOf(item).hidings ? AI_Shown::No : AI_Shown::Yes;
}

bool isPartOf(Number place, int32_t field) {
    // Four numbers from the first one on: View takes 5 to 8, and 9 belongs to Window.
    return field >= place && field < place + 4;
}
// Answers a reference into the caller's rectangle, so an assignment changes that. Parts run from 0
// to 3.
double& partOf(IMG_Rectangle& place, int32_t part) {
    double* const parts[] = {&place.x, &place.y, &place.width, &place.height};
    return *parts[part];
}

/// What is shown of the picture, with a size wherever there is one.
IMG_Rectangle cropOf(const VW_Image& plane) {
    // One missing side is enough to mean the whole picture: a crop of 100 x 0 in a picture of 640
    // x 480 becomes 0, 0, 640, 480.
    const bool isAll = plane.crop.width <= 0 || plane.crop.height <= 0;
    return isAll ? IMG_Rectangle{0, 0, double(plane.size[0]), double(plane.size[1])} : plane.crop;
}

/// Fractions of what the window of its camera shows become view units: from + fraction * size.
struct InWindow {
    InWindow(const VW_Image& plane, int32_t part) {
        // A position has an origin and a size, a width or height just the size: part % 2 + 2 leads
        // x and width to the width, y and height to the height. Where the view has no size the 1
        // stays, so read() can divide by it. In a view from 10 with a width of 40, x = 20 is the
        // fraction 0.25, and a width of 20 is 0.5.
        IMG_Rectangle view = IMG_view(VO_findWindowOfCamera(plane.camera));
        if (part < 2) from = partOf(view, part);
        if (const double shown = partOf(view, part % 2 + 2); shown > 0) size = shown;
    }
    double from = 0, size = 1;
};

/// Calls use(number) for what the record has as a number. False for other fields.
template <class Use>
bool withNumber(VW_Image& plane, int32_t field, Use use) {
    // The members differ in type, so `use` has to take any of them. The answer tells whether the
    // field belongs here.
    if (field >= 18 && field <= 20) return use(plane.gain[field - 18]), true;
    if (field >= 21 && field <= 23) return use(plane.offset[field - 21]), true;
    if (field >= 24 && field <= 26) return use(plane.key[field - 24]), true;
    if (field >= 27 && field <= 29) return use(plane.keyRanges[field - 27]), true;
    if (field == 30) return use(plane.keySoftness), true;
    if (isPartOf(World, field)) return use(partOf(plane.place, field - World)), true;
    return field == 14 && (use(plane.depth), true);
}

std::string& fileOf(VW_Image& plane, int32_t field) {
    return field == MaskFrame ? plane.mask.file : plane.picture.file;
}

bool read(const AI_Item& item, int32_t field, double& value) {
    VW_Image& plane = planeOf(item);
    if (field == Display) return value = plane.hidings == 0, true;
    if (field == WrapX || field == WrapX + 1) return value = plane.repeats[field - WrapX], true;
    if (isPartOf(View, field)) {
        // Fractions of the crop are cut off for the field: 12.7 reads 12.
        IMG_Rectangle crop = cropOf(plane);
        return value = std::trunc(partOf(crop, field - View)), true;
    }
    if (isPartOf(Window, field)) {
        const InWindow there(plane, field - Window);
        return value = (partOf(plane.place, field - Window) - there.from) / there.size, true;
    }
    if (field != Frame && field != MaskFrame)
        return withNumber(plane, field, [&](auto number) { value = double(number); });
    // The frame is found in the string of the file. Where there is none, the value stays as it was
    // and the answer is false.
    const std::optional<int32_t> frame = IMG_frame(fileOf(plane, field));
    if (frame) value = *frame;
    return frame.has_value();
}

/// Pictures stay where they would get no size.
void writePlace(VW_Image& plane, int32_t field, double value) {
    const bool isInWindow = isPartOf(Window, field);
    const int32_t part = field - (isInWindow ? Window : View);
    // Made whole before the test of the size, so that a width that comes down to 0 is refused as
    // well. The test is written as !(value > 0) to catch NaN too; positions may be 0 or less.
    if (!isInWindow) value = AI_whole_number(value);
    if (part >= 2 && !(value > 0)) return;
    if (isInWindow) {
        const InWindow there(plane, part);
        partOf(plane.place, part) = there.from + value * there.size;
    } else {
        // Filled in first, because a crop without a size stands for the whole picture. If x = 10
        // went into an empty crop, the width would still be 0 and cropOf() would pass over the x.
        plane.crop = cropOf(plane);
        partOf(plane.crop, part) = value;
    }
}

void writeField(VW_Image& plane, int32_t field, double value) {
    if (field == Display) {
        plane.hidings = AI_whole_number(value) == 0;
    } else if (isPartOf(View, field) || isPartOf(Window, field)) {
        writePlace(plane, field, value);
    } else if (field == WrapX || field == WrapX + 1) {
        plane.repeats[field - WrapX] = AI_whole_number(value) != 0;
    } else if (field == Frame || field == MaskFrame) {
        std::string& file = fileOf(plane, field);
        file = IMG_with_frame(file, AI_whole_number(value));
    } else {
        withNumber(plane, field, [&](auto& number) {
            using Type = std::remove_reference_t<decltype(number)>;
            // Members of whole numbers are held between 0 and 255, so 300 becomes 255; the others
            // just take the value in their own type.
            if constexpr (std::is_integral_v<Type>)
                number = Type(std::clamp(AI_whole_number(value), 0, 255));
            else
                number = Type(value);
        });
    }
}

void write(const AI_Item& item, std::span<AI_Value> values) {
    for (AI_Value& each : values) {
        writeField(planeOf(item), each.field, each.value);
        qx::repairFields(planeOf(item));
        // Read last, so the caller gets what repairFields() left. For a file without a frame, the
        // value stays as it was asked for.
        read(item, each.field, each.value);
    }
}

}  // namespace

// A plane has to have a camera here: nodeOf goes through it without asking.
constinit const AI_Kind AI_imagePlanes = {
    .kind = ITEM_IMAGE_PLANE,
    .name = "Image Plane",
    .fields = kFields,
    .read = read,
    .write = write,
    .nodeOf = [](const AI_Item& item) { return planeOf(item).camera->eyeNode; },
    .nameOf = [](const AI_Item& item) { return planeOf(item).name; },
    .setName = [](const AI_Item& item, const char* name) { return IMG_set_name(planeOf(item), name), true; },
    .shown = shown,
    .walk =
        [](const AI_Item& item, AI_Way way) {
            // From the camera, the row of cameras leads on to the eye node.
            return way == AI_Way::Up ? AI_Item{ITEM_CAMERA, planeOf(item).camera} : AI_Item();
        },
};
