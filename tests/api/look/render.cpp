// The options of the renderer, as programs have them.
#include "vorel/VoRender.h"

#include "../nodes.h"
#include "shading/render_options.h"

namespace {

using R = VoRender;
using Q = R::Quality;

// GoogleTest builds a new fixture for each test, so the member below is constructed before the
// test's body and destroyed after it.
class Render : public Nodes {
 private:
    const AR_OtherRenderOptions m_standard{true};
};

/// How much a setter takes: what it refuses on both sides, and what it takes at both ends.
struct Takes {
    // Where below equals least, or above equals most, no refusal is tested on that side: {-1, 0,
    // kInt, kInt} has a lower limit to test but no upper one.
    double below, least, most, above;
};

// Works on a plain pair of getter and setter for a bool, number or enum. The line is that of the
// calling CHECK, so that a failure names the option and not this template.
template <class T>
void check(T (*get)(), VoStatusCode (*set)(T), const Takes& range, int line) {
    // The order matters: most is set last, and the second loop expects it to be still there after
    // each refusal.
    for (const double value : {range.least, range.most}) {
        EXPECT_EQ(set(static_cast<T>(value)), kSuccess) << line;
        // Both sides are compared as float, so one template serves all types. 2147483647 has no
        // exact float, but it rounds the same way on both sides.
        EXPECT_FLOAT_EQ(static_cast<float>(get()), static_cast<float>(value)) << line;
    }
    for (const double value : {range.below, range.above}) {
        // A bool has no value outside its range, as -1 would simply become true.
        if (value == range.least || value == range.most) continue;  // nothing lies beyond
        EXPECT_EQ(set(static_cast<T>(value)), kInvalidArgument) << line;
        EXPECT_FLOAT_EQ(static_cast<float>(get()), static_cast<float>(range.most)) << line;
    }
}
/// Each quality has its own.
template <class T>
void check(T (*get)(Q), VoStatusCode (*set)(Q, T), const Takes& range, int line) {
    // A lambda with captures can't become a function pointer, so the functions and the quality
    // reach the lambdas below through statics. These are shared by all calls with the same T, so
    // they are assigned on each call; an initializer would run just once.
    static T (*getNow)(Q);
    static VoStatusCode (*setNow)(Q, T);
    static Q quality;
    getNow = get, setNow = set;
    for (const Q each : {R::kQualityLow, R::kQualityMedium, R::kQualityHigh}) {
        quality = each;
        // T has to be given, as it can't be deduced from a lambda. These lambdas take no quality,
        // which selects the template above and not this one again.
        check<T>([] { return getNow(quality); }, [](T value) { return setNow(quality, value); }, range, line);
        set(each, static_cast<T>(each == R::kQualityMedium ? range.least : range.most));
    }
    // Medium was left at least, then high went through its whole range and ended at most. Medium
    // must not have moved.
    EXPECT_EQ(get(R::kQualityMedium), static_cast<T>(range.least)) << line;
    // A quality that doesn't exist stands for low, in the setter and the getter. Low was at most
    // until now, so finding least there shows where the value went.
    EXPECT_EQ(set(static_cast<Q>(7), static_cast<T>(range.least)), kSuccess) << line;
    EXPECT_EQ(get(R::kQualityLow), static_cast<T>(range.least)) << line;
    EXPECT_EQ(get(static_cast<Q>(7)), get(R::kQualityLow)) << line;
}

TEST_F(Render, TakesWhatItsOptionsCanBe) {
    // The largest 32-bit int, which a double holds exactly.
    constexpr double kInt = 2147483647;
    const Takes toggle{0, 0, 1, 1}, two{-1, 0, 1, 2}, counted{-1, 0, kInt, kInt}, fromOne{0, 1, kInt, kInt},
        share{-0.01, 0, 1, 1.01}, any{-5, -5, 5, 5}, factor{-0.01, 0, 1e14, 1.1e14},
        weight{-1, 0, 1000, 1001};
// The type of the two functions decides which template is used: with a quality as parameter, the
// option is tested for each quality.
#define CHECK(Class, getter, setter, range) check(&Class::getter, &Class::setter, range, __LINE__)
    CHECK(R, render, setRender, two);
    // The parentheses keep the commas inside the braces from splitting the macro's arguments.
    CHECK(R, qualityType, setQualityType, (Takes{-1, 0, 2, 3}));
    CHECK(R, qualityScope, setQualityScope, two);
    CHECK(R, hiddenLineParms, setHiddenLineParams, two);
    CHECK(R, animation, setAnimation, toggle);
    // Both names have further forms with three doubles, which HasFramesOfItsOwn tests. The type
    // given here goes with the forms that take a single choice.
    check<R::AnimationRange>(&R::animationRange, &R::setAnimationRange, {-1, 0, 2, 3}, __LINE__);
    CHECK(R, startExtension, setStartExtension, any);
    CHECK(R, byExtension, setByExtension, any);
    CHECK(R, extensionPadding, setExtensionPadding, any);
    CHECK(R, modifyExtensions, setModifyExtensions, toggle);

    CHECK(R::Image, resolutionX, setResolutionX, counted);
    CHECK(R::Image, resolutionY, setResolutionY, counted);
    CHECK(R::Image, aspectRatio, setAspectRatio, factor);
    CHECK(R::Image, gammaCorrection, setGammaCorrection, factor);
    CHECK(R::Image, XYRatioLock, setXYRatioLock, toggle);
    CHECK(R::Image, ignoreFilmGate, setIgnoreFilmGate, toggle);
    CHECK(R::Image, oddFirst, setOddFirst, toggle);
    CHECK(R::Image, depthFormat, setDepthFormat, two);
    CHECK(R::Image, fields, setFields, (Takes{-1, 0, 3, 4}));
    CHECK(R::Image, format, setFormat, (Takes{-1, 0, 4, 5}));

    CHECK(R::AntiAlias, min, setMin, (Takes{-1, 0, 36, 37}));
    // Refusal is tested at -4, not at -1 as for min. Nothing here settles what happens to -1, -2
    // and -3.
    CHECK(R::AntiAlias, max, setMax, (Takes{-4, 0, 36, 37}));
    CHECK(R::AntiAlias, threshold, setThreshold, share);
    CHECK(R::Subdivision, type, setType, two);
    CHECK(R::Subdivision, adaptiveMin, setAdaptiveMin, fromOne);
    CHECK(R::Subdivision, adaptiveMax, setAdaptiveMax, fromOne);
    CHECK(R::Subdivision, uniformU, setUniformU, fromOne);
    CHECK(R::Subdivision, uniformV, setUniformV, fromOne);
    CHECK(R::Subdivision, adaptiveThreshold, setAdaptiveThreshold, share);
    CHECK(R::Limits, maxReflections, setMaxReflections, counted);
    CHECK(R::Limits, maxRefractions, setMaxRefractions, counted);
    // Here -1 is a valid level, unlike for reflections and refractions, which start at 0.
    CHECK(R::Limits, maxShadowLevels, setMaxShadowLevels, (Takes{-2, -1, kInt, kInt}));
    CHECK(R::Limits, createPreview, setCreatePreview, toggle);
    CHECK(R::Limits, subdivideRecurse, setSubdivideRecurse, (Takes{0, 1, 4, 5}));

    CHECK(R::Blur, motionBlur, setMotionBlur, toggle);
    CHECK(R::Blur, shutterAngle, setShutterAngle, (Takes{0.9, 1, 360, 360.1}));
    CHECK(R::Blur, postFilter, setPostFilter, toggle);
    CHECK(R::Blur, postCenter, setPostCenter, weight);
    CHECK(R::Blur, postAdjacent, setPostAdjacent, weight);
    CHECK(R::Blur, postDiagonal, setPostDiagonal, weight);
    CHECK(R::Composite, enabled, setEnabled, toggle);
    CHECK(R::Composite, coverageThreshold, setCoverageThreshold, share);
    CHECK(R::HiddenLine, useFillColor, setUseFillColor, toggle);
    CHECK(R::HiddenLine, patchLinesU, setPatchLinesU, counted);
    CHECK(R::HiddenLine, patchLinesV, setPatchLinesV, counted);

    CHECK(R::Misc, textures, setTextures, toggle);
    CHECK(R::Misc, transparency, setTransparency, share);
    CHECK(R::Misc, noTransparencyInDepth, setNoTransparencyInDepth, toggle);
    CHECK(R::Misc, attenuateTransparency, setAttenuateTransparency, toggle);
    CHECK(R::Misc, keepNonglowedImage, setKeepNonglowedImage, toggle);
    CHECK(R::Misc, spotLightDepthMaps, setSpotLightDepthMaps, toggle);
    CHECK(R::Misc, depthMapsInMemory, setDepthMapsInMemory, toggle);
    CHECK(R::Particle, show, setShow, toggle);
    CHECK(R::Particle, framesPerSecond, setFramesPerSecond, fromOne);
    CHECK(R::Particle, simulationSubsteps, setSimulationSubsteps, fromOne);
#undef CHECK
}

TEST_F(Render, CodesItsChoicesAsFilesHaveThem) {
    R::Image::setFields(R::Image::kFieldsSecond);
    EXPECT_EQ(static_cast<int>(Render_opt.fieldsMode), 3);
    R::Image::setFormat(R::Image::kFormatTga);
    EXPECT_EQ(Render_opt.imageFormat, 9);
    // Stored directly, past the setter. The getter still answers with a choice from its range of 0
    // to 4.
    Render_opt.imageFormat = 3;
    EXPECT_EQ(R::Image::format(), 0);
    // 5 lies within 0 to 36 but comes back as 9. The range check above expects values back
    // unchanged, which holds for its ends but not for all values between.
    R::AntiAlias::setMax(R::kQualityHigh, 5);
    EXPECT_EQ(R::AntiAlias::max(R::kQualityHigh), 9);
    // The lock is on before the sizes are set, and the kept ratio then follows them: 640 / 480 = 4
    // / 3.
    R::Image::setXYRatioLock(true);
    R::Image::setResolutionX(640);
    R::Image::setResolutionY(480);
    EXPECT_FLOAT_EQ(Render_opt.keptRatio, 4 / 3.F);
}

TEST_F(Render, HasFramesOfItsOwn) {
    double start = 0, end = 0, by = 0;
    // Frames can be set just while the own range is chosen; under kRangeMinMax the same setter is
    // refused below.
    R::setAnimationRange(R::kRangeOwn);
    EXPECT_EQ(R::setAnimationRange(1, 24, 2), kSuccess);
    // One fault in each: a start after the end, a step of 0, and a start below 0.
    for (const auto& [s, e, b] : {std::array{5., 4., 1.}, std::array{0., 10., 0.}, std::array{-1., 10., 1.}})
        EXPECT_EQ(R::setAnimationRange(s, e, b), kInvalidArgument);
    R::setAnimationRange(R::kRangeMinMax);
    EXPECT_EQ(R::setAnimationRange(2, 3, 1), kInvalidWrapper);
    // Under kRangeMinMax the frames can still be read. They are the 1, 24 and 2 from the start, so
    // none of the refused calls changed them.
    EXPECT_EQ(R::animationRange(start, end, by), kSuccess);
    EXPECT_EQ((std::array{start, end, by}), (std::array{1., 24., 2.}));
    // With the time slider, reading is refused as well.
    R::setAnimationRange(R::kRangeTimeSlider);
    EXPECT_EQ(R::animationRange(start, end, by), kInvalidWrapper);
}

TEST_F(Render, KnowsCamerasByName) {
    Dag_node* eye = newCameraEye();
    wrap(eye, make("inner", make("outer").get()).get());
    // The camera is looked up by this name, not by "inner" or "outer".
    DAG_get_camera(eye)->name = "front";
    // The opposite of what is expected, so that source has to write all three to pass.
    bool image = false, mask = true, depth = true;
    EXPECT_EQ(R::Image::source("front", image, mask, depth), kSuccess);
    EXPECT_TRUE(image && !mask && !depth);
    EXPECT_EQ(R::Image::setSource("front", false, true, false), kSuccess);
    EXPECT_EQ(R::Image::source("front", image, mask, depth), kSuccess);
    EXPECT_TRUE(!image && mask && !depth);
    // An unknown name is a failure, while a null name is an invalid argument.
    EXPECT_EQ(R::Image::source("back", image, mask, depth), kFailure);
    EXPECT_EQ(R::Image::setSource(nullptr, true, true, true), kInvalidArgument);
}

TEST_F(Render, ColoursLines) {
    double r = 0, g = 0, b = 0;
    EXPECT_EQ(R::HiddenLine::setFillColor(255, 0, 10), kSuccess);
    // 256 is just past the limit of 255. The result is kFailure, not the kInvalidArgument of the
    // options above, and the colour set before stays whole.
    EXPECT_EQ(R::HiddenLine::setFillColor(256, 0, 0), kFailure);
    R::HiddenLine::fillColor(r, g, b);
    EXPECT_EQ((std::array{r, g, b}), (std::array{255., 0., 10.}));
}

}  // namespace
