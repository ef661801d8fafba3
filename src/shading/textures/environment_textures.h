// Textures that lie around the scene, for reflections and backgrounds: see texture_kinds.h.
#pragma once
#include <vector>

#include "shading/textures/texture_kinds.h"

/// Looks into an image of a mirroring ball.
struct AR_BallTexture {
    // The repeats and the blur stay at 1, and newName, type and otherName take over `name`.
    // Ir_CreateTexture("Ball") therefore gives a texture that is called "Ball" too.
    static constexpr AR_TextureKind kind{.name = "Ball", .form = AR_TextureForm::Environment};
    AR_TextureMap image;
    // An angle in degrees. The slider covers half a turn, but up to 10000 either way can be typed,
    // more than 27 whole turns, so readers can't count on a value within one turn.
    float inclination = 0;
    float elevation = 0;
    bool eyeSpace = false;
    bool reflect = true;
    float skyRadius = 0;
    // Each distance is a wall of its own, and with these defaults there is none.
    float bottom = 0, top = 0, left = 0, right = 0, front = 0, back = 0;  ///< 0: no wall there
    float heightOffset = 0;
};
template <class Io>
void fields(Io& io, AR_BallTexture& t) {
    io("image", t.image, Code(673), Label("Source Texture"));
    io("inclination", t.inclination, Code(81), Label("Inclination"), Typed(-10000, 10000), Slider(0, 180));
    io("elevation", t.elevation, Code(82), Label("Elevation"), Typed(-10000, 10000), Slider(-90, 90));
    io("eyespace", t.eyeSpace, Code(83), Label("Eye Space"));
    io("reflect", t.reflect, Code(84), Label("Reflect"));
    io("sky_radius", t.skyRadius, Code(85), Label("Sky Radius"), Section("Projection Geometry"),
       Typed(0, 100000), Slider(0, 20));
    // The lower limit of 0 in these six lines keeps negative distances out, while 0 itself must
    // stay possible because it takes the wall away.
    io("bottom", t.bottom, Code(86), Label("Bottom"), Typed(0), Slider(0, 20));
    io("top", t.top, Code(87), Label("Top"), Typed(0), Slider(0, 20));
    io("left", t.left, Code(88), Label("Left"), Typed(0), Slider(0, 20));
    io("right", t.right, Code(89), Label("Right"), Typed(0), Slider(0, 20));
    io("front", t.front, Code(90), Label("Front"), Typed(0), Slider(0, 20));
    io("back", t.back, Code(91), Label("Back"), Typed(0), Slider(0, 20));
    // Has a keyword but neither code nor label, so no animation channel can be looked up for it by
    // code as for the parameters above.
    io("height_offset", t.heightOffset);
}

/// A photographer's studio: lights in a gradient sky over a floor with a grid.
struct AR_ChromeTexture {
    static constexpr AR_TextureKind kind{.name = "Chrome", .form = AR_TextureForm::Environment};
    // These colours count up to 255, so the default sky is a light grey with more blue, not a
    // brightness far above 1.
    AR_Color skyColor{200, 200, 250};
    AR_Color zenithColor{100, 100, 250};
    AR_Color lightColor{250, 250, 250};
    float lightWidth = 0.5F, lightWidthMult = 1, lightWidthOffset = 0;
    float lightDepth = 0.1F, lightDepthMult = 1, lightDepthOffset = 0;
    AR_Color floorColor{150, 150, 200};
    AR_Color horizonColor{};
    AR_Color gridColor{};
    bool realFloor = false;
    float gridWidth = 0.1F, gridWidthMult = 1, gridWidthOffset = 0;
    float gridDepth = 0.1F, gridDepthMult = 1, gridDepthOffset = 0;
    // Negative by default, so nothing that reads it may treat it as a distance that starts at 0.
    float floorAltitude = -1;
};
template <class Io>
void fields(Io& io, AR_ChromeTexture& t) {
    // Each colour takes three codes in a row, one for each number: 118 to 120 here, then 121 for
    // the zenith and 124 for the light. A parameter put in between would need a code from
    // elsewhere.
    io("sky_color", t.skyColor, Code(118), Label("Sky Color"), Section("Sky Parameters"));
    io("zenith_color", t.zenithColor, Code(121), Label("Zenith Color"));
    io("light_color", t.lightColor, Code(124), Label("Light Color"));
    io("light_width", t.lightWidth, Code(127), Label("Light Width"), Section("Light Placement"), Typed(0, 1));
    io("light_width_mult", t.lightWidthMult, Code(128), Label("Width Mult"), Typed(0, 1));
    // The offsets have a slider from 0 to 1 but no typed limits, unlike the widths and multipliers
    // beside them. Values outside that range, negative ones included, have to be expected.
    io("light_width_offset", t.lightWidthOffset, Code(129), Label("Width Offset"), Slider(0, 1));
    io("light_depth", t.lightDepth, Code(130), Label("Light Depth"), Typed(0, 1));
    io("light_depth_mult", t.lightDepthMult, Code(131), Label("Depth Mult"), Typed(0, 1));
    io("light_depth_offset", t.lightDepthOffset, Code(132), Label("Depth Offset"), Slider(0, 1));
    io("floor_color", t.floorColor, Code(133), Label("Floor Color"), Section("Floor Parameters"));
    io("horizon_color", t.horizonColor, Code(136), Label("Horizon Color"));
    io("grid_color", t.gridColor, Code(139), Label("Grid Color"));
    io("real_floor", t.realFloor, Code(142), Label("Real Floor"));
    io("grid_width", t.gridWidth, Code(143), Label("Grid Width"), Section("Grid Placement"), Typed(0, 1));
    // The labels of the grid's placement repeat those of the light's, and only the section tells
    // them apart on screen. Code has to go by keyword or code: "grid_width_mult" is 144,
    // "light_width_mult" 128.
    io("grid_width_mult", t.gridWidthMult, Code(144), Label("Width Mult"), Typed(0, 1));
    io("grid_width_offset", t.gridWidthOffset, Code(145), Label("Width Offset"), Slider(0, 1));
    io("grid_depth", t.gridDepth, Code(146), Label("Grid Depth"), Typed(0, 1));
    io("grid_depth_mult", t.gridDepthMult, Code(147), Label("Depth Mult"), Typed(0, 1));
    io("grid_depth_offset", t.gridDepthOffset, Code(148), Label("Depth Offset"), Slider(0, 1));
    io("floor_altitude", t.floorAltitude);
}

/// Six images, one for each side.
struct AR_CubeTexture {
    static constexpr AR_TextureKind kind{.name = "Cube", .form = AR_TextureForm::Environment};
    static constexpr AR_Choice kOrientations[] = {{0, "Horizontal"}, {1, "Vertical"}};
    // Each side has a map of its own and can be left without a texture, as all six are at first.
    AR_TextureMap right, left, top, bottom, back, front;
    bool finiteSize = true;
    // The number of a choice in kOrientations, so 0 means "Horizontal".
    int32_t crossOrientation = 0;
    AR_TextureMap cross;

    void complete();
};
template <class Io>
void fields(Io& io, AR_CubeTexture& t) {
    io("right", t.right, Code(685), Label("Right"));
    io("left", t.left, Code(686), Label("Left"));
    io("top", t.top, Code(687), Label("Top"));
    io("bottom", t.bottom, Code(688), Label("Bottom"));
    // Back has 690 and front 689, against the order of these lines. Codes can't be worked out from
    // a side's position here; each has to be taken as written.
    io("back", t.back, Code(690), Label("Back"));
    io("front", t.front, Code(689), Label("Front"));
    io("finiteSize", t.finiteSize, Code(671), Label("Finite Size"));
    io("crossOrient", t.crossOrientation, Code(672), Label("Cross"), OneOf(t.kOrientations));
    io("crossImg", t.cross, Code(684), Label("Cross Image"));
}

/// An image on a dome or cylinder.
struct AR_GeometricTexture {
    static constexpr AR_TextureKind kind{.name = "Geometric", .form = AR_TextureForm::Environment};
    // The numbers begin at 1, so 0 is no valid type and the number can't serve as an index into
    // this table: 2, the default, is the cylinder in row 1.
    static constexpr AR_Choice kTypes[] = {{1, "DOME GEOMETRY"}, {2, "CYLINDER GEOMETRY"}};
    int32_t type = 2;
    AR_TextureMap image;
    float scale = 1;
    float rotate = 0;
    float height = 0;
};
template <class Io>
void fields(Io& io, AR_GeometricTexture& t) {
    io("geometry_type", t.type, Code(613), Label("Geometry"), OneOf(t.kTypes));
    io("image", t.image, Code(614), Label("Source Texture"));
    // The keywords of these three parameters begin with a capital, unlike the others here. Where
    // keywords are compared as plain text, "rotate" wouldn't find this one.
    io("Rotate", t.rotate, Code(616), Label("Rotate"), Section("3D Placement"), Typed(-180),
       Slider(-180, 180));
    // The slider starts at 0.01, but anything from -10 up can be typed. Code that divides by the
    // scale has to be ready for 0 and for negative values.
    io("Scale", t.scale, Code(615), Label("Scale"), Typed(-10), Slider(0.01, 10));
    io("Height", t.height, Code(617), Label("Height"), Slider(-100, 100));
}

/// The sky as sun, air and dust make it.
struct AR_SkyTexture {
    // Programs and files ask for "Sky", while a new texture of this kind gets the name
    // "SkyTexture". Ir_texture_kind looks at `name` and `otherName` only, so it doesn't find the
    // kind by that longer name.
    static constexpr AR_TextureKind kind{
        .name = "Sky", .form = AR_TextureForm::Environment, .newName = "SkyTexture"};
    float totalBrightness = 1;
    float sunElevation = 45;
    float sunAzimuth = 145;
    float sunSize = 0.531F;
    float sunBlur = 1;
    AR_Color sunBrightness{1, 1, 1};  ///< brightnesses aren't colours: 1 is usual
    AR_Color sunHaloBrightness{0.2F, 0.2F, 0.2F};
    AR_Color skyBrightness{1, 1, 1};
    // Far above the 1 that is usual for the others, and even above the 255 of a full colour.
    // Limiting it to either range would change the default sky.
    AR_Color sunsetBrightness{300, 300, 300};
    float airDensity = 1;
    float dustDensity = 0;
    float skyThickness = 1000;
    float skyRadius = 50;
    bool hasFloor = true;
    // A colour that a texture can replace, counted up to 255 like ordinary colours: 100 is a dark
    // grey. The clouds below have a texture map without a colour of their own.
    AR_ColorMap floor{100, 100, 100};
    AR_TextureMap cloud;
    AR_Color cloudBrightness{1, 1, 1};
    float cloudDensity = 1;
    float cloudThreshold = 0.5F;
    float cloudPower = 1;
    float cloudAltitude = 0.2F;
    float cloudHaloSize = 20;
    float skySamples = 5;
    float floorSamples = 1;
    float cloudSamples = 5;
};
template <class Io>
void fields(Io& io, AR_SkyTexture& t) {
    io("total_brightness", t.totalBrightness, Code(245), Label("Total Brightness"), Typed(0), Slider(0, 5));
    io("sun_brightness", t.sunBrightness, Code(246), Label("Sun Brightness"), Section("Sun Parameters"));
    io("sun_halo_brightness", t.sunHaloBrightness, Code(249), Label("Halo Brightness"));
    io("sun_elevation", t.sunElevation, Code(252), Label("Elevation"), Typed(-10000, 10000), Slider(0, 90));
    io("sun_azimuth", t.sunAzimuth, Code(253), Label("Azimuth"), Typed(-10000, 10000), Slider(0, 360));
    io("sun_size", t.sunSize, Code(254), Label("Size"), Typed(0, 10000), Slider(0, 20));
    io("sun_blur", t.sunBlur, Code(255), Label("Blur"), Typed(0, 1000), Slider(0, 20));
    io("sky_brightness", t.skyBrightness, Code(256), Label("Sky Brightness"),
       Section("Atmospheric Settings"));
    io("air_density", t.airDensity, Code(259), Label("Air Density"), Slider(0, 3));
    io("dust_density", t.dustDensity, Code(260), Label("Dust Density"), Slider(0, 3));
    // The slider begins at 100, but a thickness of 0 can be typed, so a division by it needs a
    // check.
    io("sky_thickness", t.skyThickness, Code(261), Label("Sky Thickness"), Typed(0), Slider(100, 10000));
    io("sky_radius", t.skyRadius, Code(262), Label("Sky Radius"), Typed(0), Slider(0.01, 300));
    io("has_floor", t.hasFloor, Code(263), Label("Has Floor"), Section("Floor Parameters"));
    io("floor_texture", t.floor, Code(264), Label("Floor"));
    io("cloud_texture", t.cloud, Code(675), Label("Clouds"), Section("Cloud Parameters"));
    io("cloud_brightness", t.cloudBrightness, Code(267), Label("Cloud Brightness"));
    // Stands among the clouds' parameters, in the order of the codes: 267 to 269 are the cloud
    // brightness, 270 to 272 this one, and 273 the cloud density.
    io("sunset_brightness", t.sunsetBrightness, Code(270), Label("Sunset Brightness"));
    io("cloud_density", t.cloudDensity, Code(273), Label("Density"), Typed(0), Slider(0, 5));
    io("cloud_threshold", t.cloudThreshold, Code(274), Label("Threshold"), Typed(0), Slider(0, 1));
    io("cloud_power", t.cloudPower, Code(275), Label("Power"), Typed(0, 100), Slider(0, 1));
    io("cloud_altitude", t.cloudAltitude, Code(276), Label("Altitude"), Typed(0, 1));
    io("cloud_halo_size", t.cloudHaloSize, Code(277), Label("Halo Size"), Typed(0), Slider(0, 50));
    // The default of 5 is beyond the slider's end at 3 but within the typed limit of 20, and the
    // same holds for the cloud samples. The slider's range is no check for valid values.
    io("sky_samples", t.skySamples, Code(278), Label("Sky Samples"), Section("Calculation Quality"),
       Typed(0, 20), Slider(0, 3));
    io("floor_samples", t.floorSamples, Code(279), Label("Floor Samples"), Typed(0, 20), Slider(0, 3));
    io("cloud_samples", t.cloudSamples, Code(280), Label("Cloud Samples"), Typed(0, 20), Slider(0, 3));
}

// One image around the scene, which can be slanted along U and V and flipped. The defaults leave
// it as it is.
struct AR_SphereTexture {
    static constexpr AR_TextureKind kind{.name = "Sphere", .form = AR_TextureForm::Environment};
    AR_TextureMap image;
    float shearU = 0;
    float shearV = 0;
    bool flip = false;
};
template <class Io>
void fields(Io& io, AR_SphereTexture& t) {
    io("image", t.image, Code(674), Label("Source Texture"));
    io("shear_u", t.shearU, Code(337), Label("U Shear"), Slider(-10, 10));
    io("shear_v", t.shearV, Code(338), Label("V Shear"), Slider(-10, 10));
    io("flip", t.flip, Code(339), Label("Flip"));
}

/// A turntable: images from all sides. Or a stack of slices through something that fills space.
struct AR_VolumeTexture {
    static constexpr AR_TextureKind kind{.name = "Volume", .form = AR_TextureForm::Environment};
    // `from` and `to` have a lower limit but no upper one, so a number of images worked out from
    // them needs this bound before memory is taken for it.
    static constexpr size_t kMostImages = 1024;
    // Counted from 1, as the typed limit demands, whereas the places in `images` count from 0.
    int32_t from = 1;
    int32_t to = 1;
    std::vector<AR_TextureMap> images;
    bool isStack = false;
    // With 4, neighbouring slices lie 0.25 units apart. It has a meaning only while `isStack` is
    // set.
    float stackScale = 1;  ///< slices for each unit of space

    void complete();
};
template <class Io>
void fields(Io& io, AR_VolumeTexture& t) {
    io("from", t.from, Code(410), Label("From"), Typed(1), Slider(1, 16));
    io("to", t.to, Code(411), Label("To"), Typed(1), Slider(1, 16));
    // The whole list goes under one keyword and one code. Adding an image's index to 683 doesn't
    // lead to that image: 684 is already the cross image of the cube.
    io("pix_sequence", t.images, Code(683), Label("Images"));
    // Where older data lacks this and the scale, the defaults stay: a turntable, and a scale of 1.
    io("is_stack", t.isStack, Since(2));
    io("stack_scale", t.stackScale, Since(2));
}
