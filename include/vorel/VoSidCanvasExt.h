// Sketch canvases made of pixels, and a walk over all that there are.
#pragma once
#include "vorel/export.h"

class VoCanvas;
namespace qxSid {
class Canvas;
}

/// Pictures have up to 2^28 pixels of four bytes: red, green, blue and opacity. They are copied. Their rows begin at one corner and run
/// along x, one row after the other along y; `origin` is the middle. Nothing is made, and the answer is null or false, for null, for
/// sizes that aren't above 0, and for axes that are parallel or no numbers.
class VOREL_API VoSidCanvasExt {
 public:
    /// Ten pixels are a unit of length; while the option "pa_new_paper_unit_type" is on, each is 2.54 units. The scale makes more or less
    /// of it. The picture lies as the x and the y axis say, whatever the z axis is.
    static qxSid::Canvas* createSidCanvas(const char* name, const double origin[3], const double scale[2],
                                          const double xAxis[3], const double yAxis[3], const double zAxis[3],
                                          const int size[2], const void* pixels);
    static bool create(const char* name, const double origin[3], const double scale[2], const double xAxis[3],
                       const double yAxis[3], const double zAxis[3], const int* size, const void* pixels);
    /// With half of the width and of the height in units of length. The number isn't used.
    static bool create(const char* name, int unused, const double origin[3], const double half[2],
                       const double xAxis[3], const double yAxis[3], const double zAxis[3], const int* size,
                       const void* pixels);

    /// The picture of a PNG, TIFF or JPEG file, upright: the y axis points to its top. The file is found as those of textures are. Null
    /// where there is none. The canvas keeps a copy, and remembers where it came from.
    static qxSid::Canvas* createSidCanvas(const char* name, const double origin[3], const double scale[2],
                                          const double xAxis[3], const double yAxis[3], const double zAxis[3],
                                          const char* file);
    static bool create(const char* name, const double origin[3], const double scale[2], const double xAxis[3],
                       const double yAxis[3], const double zAxis[3], const char* file);

    /// What createSidCanvas has made, as an object of the model. Null for null, and when the current stage hasn't got it.
    static VoCanvas* canvas(const qxSid::Canvas* made);
};

/// Goes over the canvases of the scene:
///
///     for (TiteratorSidCanvas at; at.valid(); at.next()) ...
///
/// Where it isn't valid, functions leave their arguments alone and answer 0.
class VOREL_API TiteratorSidCanvas {
 public:
    TiteratorSidCanvas();
    TiteratorSidCanvas(const TiteratorSidCanvas& other);
    TiteratorSidCanvas& operator=(const TiteratorSidCanvas& other);
    ~TiteratorSidCanvas();

    void reset();
    void next();
    /// False at the end, and when the canvas has been deleted.
    bool valid() const;

    unsigned long long id() const;  ///< as messages about canvases tell it
    bool visible() const;
    void getName(char** name) const;  ///< a copy, to be freed with `free`
    void getLayer(int& layer) const;
    void getUuid(unsigned int uuid[4]) const;
    void getOrigin(double origin[3]) const;
    void getScale(double& x, double& y) const;  ///< half of the width and of the height
    void getWorldXaxis(double axis[3]) const;
    void getWorldYaxis(double axis[3]) const;
    void getWorldZaxis(double axis[3]) const;
    /// What is seen of all layers: four bytes for each pixel, to be freed with `free`.
    void getCompositeImage(unsigned char** pixels, int& width, int& height) const;

 private:
    VoCanvas* m_canvas = nullptr;
};
