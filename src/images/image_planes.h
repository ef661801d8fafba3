// Image planes: pictures that lie in the view of a camera, behind the model or in front of it. They go with their camera.
//
// Where one lies counts in view units: what a window without perspective shows of the world, or, with perspective, what can be seen at
// the distance 1. Pixels and fractions of a window follow from that. A scene that is read from a file has canvases in their place.
// Nothing here can be undone.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/fields.h"
#include "images/formats.h"
#include "paint/picture.h"

struct AR_camera_info;
struct VO_Universe;
struct VO_Window;

struct IMG_Rectangle {
    double x = 0, y = 0, width = 0, height = 0;

    template <class Io>
    void fields(Io& io) {
        io("x", x);
        io("y", y);
        io("width", width, AtLeast(0));
        io("height", height, AtLeast(0));
    }
};

/// An image file, and the frames that follow it in an animation.
struct IMG_Source {
    std::string file;  ///< as the user names it: see AR_expand_image_name
    int32_t first = 1, last = 30, step = 1;
    float offset = 0;  ///< frames of the animation before the first one

    template <class Io>
    void fields(Io& io) {
        io("file", file, ByHand);
        io("first", first);
        io("last", last);
        io("step", step);
        io("offset", offset);
    }
};

/// What makes parts of a picture transparent.
enum class IMG_Cut : int32_t { None, Key, Mask };

struct VW_Image {
    AR_camera_info* camera = nullptr;
    std::string name;  ///< in the name space of nodes and shaders
    IMG_Source picture, mask;
    PaintPicture painted;      ///< in place of the file's, until it is saved there
    int32_t size[2] = {0, 0};  ///< of the picture, in pixels

    IMG_Rectangle place;  ///< in view units
    IMG_Rectangle crop;   ///< what is shown of the picture, in its pixels; all of it without a size
    bool repeats[2] = {false, false};  ///< across and upwards, where the crop reaches beyond it
    double depth = -1;                 ///< the greater, the further in front
    int32_t hidings = 0;               ///< it is shown again once each has ended

    IMG_Cut cut = IMG_Cut::None;
    uint8_t key[3] = {0, 0, 255};          ///< red, green, blue
    float keyRanges[3] = {0.5, 0.5, 0.5};  ///< of hue, saturation and value
    float keySoftness = 0.5;               ///< for programs that draw soft edges
    bool showsKey = false;                 ///< and nothing else
    float gain[4] = {1, 1, 1, 1};
    float offset[4] = {0, 0, 0, 0};  ///< 1 makes black white
};

template <class Io>
void fields(Io& io, VW_Image& i) {
    io("camera", i.camera, ByHand);
    io("painted", i.painted, ByHand);
    io("name", i.name, NotCopied);
    io("picture", i.picture);
    io("mask", i.mask);
    io("size", i.size, AtLeast(0));
    io("place", i.place);
    io("crop", i.crop);
    io("depth", i.depth);
    io("hidings", i.hidings, AtLeast(0));
    io("cut", i.cut, Range(IMG_Cut::None, IMG_Cut::Mask));
    io("key", i.key);
    io("keyRanges", i.keyRanges, AtLeast(0));
    io("showsKey", i.showsKey);
    io("gain", i.gain);
    io("offset", i.offset);
    io("repeats", i.repeats, Since(2));
    io("keySoftness", i.keySoftness, AtLeast(0), Since(2));
}

struct ImagePlaneList {
    std::vector<std::unique_ptr<VW_Image>> all;
};

// ---- Life

/// In the current scene, named after its file: as high as the window's view, and in its middle. Null without a camera or a scene.
VW_Image* IMG_create(AR_camera_info* camera, const VO_Window* window, const std::string& file);
void IMG_delete(VW_Image* plane);
/// The camera is being freed, in whichever scene it is.
void IMG_forget_camera(const AR_camera_info* camera);
/// Takes a free name like this one, without what file names can't have.
void IMG_set_name(VW_Image& plane, const std::string& name);
/// Those of a camera in the current scene, in the order in which they are drawn.
std::vector<VW_Image*> IMG_of_camera(const AR_camera_info* camera);

// ---- Pictures

/// False, and the picture is empty, where there is no such image.
bool IMG_set_file(VW_Image& plane, const std::string& file);
void IMG_paint(VW_Image& plane, PaintPicture picture);
/// Writes what was painted over the plane's file, or where its name points. False where that isn't possible.
bool IMG_save(VW_Image& plane, ImageFormat format);
/// Of the current scene. The function may change their names.
void IMG_each_file_name(const std::function<void(std::string&)>& visit);
/// What is seen of it: cropped, cut, and with its colours changed. Empty without a picture.
PaintPicture IMG_shown(const VW_Image& plane);

// ---- Places. Windows are measured from their lower left corner; without one, all are 645 by 486 pixels, and a unit wide and high.

/// What the window shows, in view units.
IMG_Rectangle IMG_view(const VO_Window* window);
/// In pixels of the window.
IMG_Rectangle IMG_in_window(const VW_Image& plane, const VO_Window* window);
/// False, with nothing changed, for sizes that aren't above 0, and for what is no number.
bool IMG_put_in_window(VW_Image& plane, const VO_Window* window, const IMG_Rectangle& pixels);
/// About a point of the view, which stays where it is. False for factors that would leave less than a thousandth.
bool IMG_scale(VW_Image& plane, double x, double y, double factorX, double factorY);

struct IMG_Drawn {
    IMG_Rectangle window;  ///< in its pixels
    IMG_Rectangle source;  ///< in pixels of the picture that is shown
};
/// What lies within the window. Without a size where nothing does.
IMG_Drawn IMG_drawn(const VW_Image& plane, const VO_Window* window);
