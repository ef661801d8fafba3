// How the user wants pictures to be rendered: one set of options for all scenes, which scene files bring along. Everything
// here is static.
//
// What an option can't be isn't stored: kInvalidArgument. None of this can be undone but Image::setSource, which changes the
// scene.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoList;

class VOREL_API VoRender {
 public:
    /// There are three sets of the options that trade beauty for time. Numbers that there aren't stand for the first.
    enum Quality : int { kQualityLow = 0, kQualityMedium = 1, kQualityHigh = 2 };
    /// What is rendered.
    enum Source : int { kSourceAll = 0, kSourceActive = 1 };
    /// Whose settings count.
    enum Scope : int { kScopeObject = 0, kScopeGlobal = 1 };
    /// Which frames are rendered.
    enum AnimationRange : int {
        kRangeOwn = 0,     ///< those set here
        kRangeMinMax = 1,  ///< from the first to the last one that is animated
        kRangeTimeSlider = 2,
    };

    static Source render();
    static VoStatusCode setRender(Source source);
    /// The set in use.
    static Quality qualityType();
    static VoStatusCode setQualityType(Quality quality);
    /// Whether objects are subdivided as the set has it, or each as it says itself.
    static Scope qualityScope(Quality quality);
    static VoStatusCode setQualityScope(Quality quality, Scope scope);
    /// The same for what HiddenLine has.
    static Scope hiddenLineParms();
    static VoStatusCode setHiddenLineParams(Scope scope);

    // ---- Animation

    static bool animation();
    static VoStatusCode setAnimation(bool on);
    static AnimationRange animationRange();
    static VoStatusCode setAnimationRange(AnimationRange range);
    /// The frames set here. kInvalidWrapper, and the arguments stay as they are, while the time slider's are rendered.
    static VoStatusCode animationRange(double& start, double& end, double& by);
    /// kInvalidWrapper unless the range is kRangeOwn. Frames begin at 0.
    static VoStatusCode setAnimationRange(double start, double end, double by);

    // The numbers behind the names of the pictures: the first, the step, how many digits they have at least, and whether they
    // are used in place of the frames' own.
    static int startExtension();
    static VoStatusCode setStartExtension(int number);
    static int byExtension();
    static VoStatusCode setByExtension(int step);
    static int extensionPadding();
    static VoStatusCode setExtensionPadding(int digits);
    static bool modifyExtensions();
    static VoStatusCode setModifyExtensions(bool on);

    class Image;
    class AntiAlias;
    class Subdivision;
    class Limits;
    class Blur;
    class Composite;
    class HiddenLine;
    class Misc;
    class Particle;
};

class VOREL_API VoRender::Image {
 public:
    enum Format : int { kFormatPng = 0, kFormatTiff = 1, kFormatJpeg = 2, kFormatBmp = 3, kFormatTga = 4 };
    /// What pictures of the depth hold: how far each pixel is from the eye, or 1 divided by that.
    enum DepthFormat : int { kDepthDistance = 0, kDepthInverse = 1 };
    /// Half pictures of every other row, for video.
    enum Fields : int { kFieldsOff = 0, kFieldsSecond = 1, kFieldsFirst = 2, kFieldsBoth = 3 };

    // In pixels
    static int resolutionX();
    static VoStatusCode setResolutionX(int width);
    static int resolutionY();
    static VoStatusCode setResolutionY(int height);
    /// Of a pixel, width by height.
    static double aspectRatio();
    static VoStatusCode setAspectRatio(double ratio);
    /// Keeps the picture's proportions in mind for whoever changes one of its sides.
    static bool XYRatioLock();
    static VoStatusCode setXYRatioLock(bool on);

    static Format format();
    static VoStatusCode setFormat(Format format);
    static DepthFormat depthFormat();
    static VoStatusCode setDepthFormat(DepthFormat format);
    static double gammaCorrection();
    static VoStatusCode setGammaCorrection(double gamma);
    static bool ignoreFilmGate();
    static VoStatusCode setIgnoreFilmGate(bool on);
    static Fields fields();
    static VoStatusCode setFields(Fields fields);
    static bool oddFirst();
    static VoStatusCode setOddFirst(bool on);

    /// What is made of what a camera sees: the picture, its mask and its depth. kFailure for a name that no camera has,
    /// kInvalidArgument for null.
    static VoStatusCode source(const char* camera, bool& image, bool& mask, bool& depth);
    static VoStatusCode setSource(const char* camera, bool image, bool mask, bool depth);

    /// Presets as VoResolutionItem. There are none: always kFailure, and the list stays as it is.
    static VoStatusCode readResolutions(VoList*& list);
};

/// How many rays a pixel gets: the least, the most, and how much neighbours may differ (0 to 1) before they get more.
class VOREL_API VoRender::AntiAlias {
 public:
    static int min(Quality quality);
    static VoStatusCode setMin(Quality quality, int rays);  ///< up to 36
    static int max(Quality quality);
    /// Raised to the next square number, up to 36.
    static VoStatusCode setMax(Quality quality, int rays);
    static double threshold(Quality quality);
    static VoStatusCode setThreshold(Quality quality, double difference);
    /// There is none: always false, and setting it has no effect.
    static bool jitter(Quality quality);
    static VoStatusCode setJitter(Quality quality, bool on);
};

/// How finely surfaces are divided into triangles: the same everywhere, or more where they bend.
class VOREL_API VoRender::Subdivision {
 public:
    enum Type : int { kAdaptive = 0, kUniform = 1 };

    static Type type(Quality quality);
    static VoStatusCode setType(Quality quality, Type type);
    // From 1 on
    static int adaptiveMin(Quality quality);
    static VoStatusCode setAdaptiveMin(Quality quality, int divisions);
    static int adaptiveMax(Quality quality);
    static VoStatusCode setAdaptiveMax(Quality quality, int divisions);
    static int uniformU(Quality quality);
    static VoStatusCode setUniformU(Quality quality, int divisions);
    static int uniformV(Quality quality);
    static VoStatusCode setUniformV(Quality quality, int divisions);
    /// 0 to 1
    static double adaptiveThreshold(Quality quality);
    static VoStatusCode setAdaptiveThreshold(Quality quality, double threshold);
};

/// How far rays are followed.
class VOREL_API VoRender::Limits {
 public:
    static int maxReflections(Quality quality);
    static VoStatusCode setMaxReflections(Quality quality, int count);
    static int maxRefractions(Quality quality);
    static VoStatusCode setMaxRefractions(Quality quality, int count);
    static int maxShadowLevels(Quality quality);
    static VoStatusCode setMaxShadowLevels(Quality quality, int count);  ///< -1 for any number
    static bool createPreview(Quality quality);
    static VoStatusCode setCreatePreview(Quality quality, bool on);
    /// 1 to 4, for all qualities.
    static int subdivideRecurse();
    static VoStatusCode setSubdivideRecurse(int depth);
};

class VOREL_API VoRender::Blur {
 public:
    static bool motionBlur();
    static VoStatusCode setMotionBlur(bool on);
    /// How long the shutter is open: 1 to 360 degrees of a frame.
    static double shutterAngle();
    static VoStatusCode setShutterAngle(double degrees);

    /// Each pixel takes something of those around it. The weights are 0 to 1000: its own, that of neighbours at its sides, and at
    /// its corners.
    static bool postFilter();
    static VoStatusCode setPostFilter(bool on);
    static int postCenter();
    static VoStatusCode setPostCenter(int weight);
    static int postAdjacent();
    static VoStatusCode setPostAdjacent(int weight);
    static int postDiagonal();
    static VoStatusCode setPostDiagonal(int weight);
};

/// Pictures that are laid over others.
class VOREL_API VoRender::Composite {
 public:
    static bool enabled();
    static VoStatusCode setEnabled(bool on);
    /// 0 to 1: what a pixel must at least be covered to count as covered.
    static double coverageThreshold();
    static VoStatusCode setCoverageThreshold(double threshold);
};

/// Pictures of lines alone. Colours are 0 to 255; kFailure for others.
class VOREL_API VoRender::HiddenLine {
 public:
    static VoStatusCode lineColor(double& r, double& g, double& b);
    static VoStatusCode setLineColor(double r, double g, double b);
    static VoStatusCode fillColor(double& r, double& g, double& b);
    static VoStatusCode setFillColor(double r, double g, double b);
    static bool useFillColor();
    static VoStatusCode setUseFillColor(bool on);
    // Lines inside each patch
    static int patchLinesU();
    static VoStatusCode setPatchLinesU(int count);
    static int patchLinesV();
    static VoStatusCode setPatchLinesV(int count);
};

class VOREL_API VoRender::Misc {
 public:
    enum GeometrySource : int { kGeometryModel = 0 };

    static bool textures();
    static VoStatusCode setTextures(bool on);
    /// 0 to 1: what is more transparent has no depth, if noTransparencyInDepth says so.
    static double transparency();
    static VoStatusCode setTransparency(double transparency);
    static bool noTransparencyInDepth();
    static VoStatusCode setNoTransparencyInDepth(bool on);
    static bool attenuateTransparency();
    static VoStatusCode setAttenuateTransparency(bool on);
    static bool keepNonglowedImage();
    static VoStatusCode setKeepNonglowedImage(bool on);
    static bool spotLightDepthMaps();
    static VoStatusCode setSpotLightDepthMaps(bool on);
    static bool depthMapsInMemory();
    static VoStatusCode setDepthMapsInMemory(bool on);

    // Always the model, and never skeletons. Setting these has no effect.
    static GeometrySource geometrySource();
    static VoStatusCode setGeometrySource(GeometrySource source);
    static bool skeletons();
    static VoStatusCode setSkeletons(bool on);
};

class VOREL_API VoRender::Particle {
 public:
    static bool show();
    static VoStatusCode setShow(bool on);
    // From 1 on
    static int framesPerSecond();
    static VoStatusCode setFramesPerSecond(int frames);
    static int simulationSubsteps();
    static VoStatusCode setSimulationSubsteps(int steps);
};
