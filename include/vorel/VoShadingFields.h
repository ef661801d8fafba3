// The parameters of shaders, textures and environments that have a number, for VoShader::parameter and its like. A colour has
// three. What an object has depends on its kind: `fields` lists it.
#pragma once

// clang-format off
enum VoShadingFields : int {
    // Shaders
    kShaderColorRed = 1, kShaderColorGreen, kShaderColorBlue, kShaderIncandescenceRed, kShaderIncandescenceGreen,
    // A name without a number is one more than the name before it, and each row starts again from
    // a written number. A name put into the middle of a row therefore moves only those after it,
    // up to the next written number. One more before kShaderTransparencyRed would push
    // kShaderTransparencyBlue from 9 to 10, which is kShaderUseBackgroundColor already, and C++
    // accepts two names with one value without an error.
    kShaderIncandescenceBlue = 6, kShaderTransparencyRed, kShaderTransparencyGreen, kShaderTransparencyBlue,
    // In every colour here, green is red plus 1 and blue is red plus 2, even where a row ends in
    // between: incandescence is 4, 5 and 6 over two rows. Keep the three together when adding a
    // colour.
    kShaderUseBackgroundColor = 10, kShaderRefractiveIndex, kShaderReflectionLimit, kShaderRefractionLimit,
    kShaderShadowLevelLimit = 14, kShaderTransparencyShade, kShaderRespectReflectionMap, kLambertDiffuse = 18,
    // Diffuse has a number for each of three models: 18 for Lambert, 20 for Phong and 27 for
    // Blinn. Code that handles several models has to choose the name by the model;
    // VoShader::fields tells what a shader has.
    kPhongDiffuse = 20, kPhongSpecularRed, kPhongSpecularGreen, kPhongSpecularBlue, kPhongShinyness,
    kPhongReflectivity = 25, kBlinnDiffuse = 27, kBlinnSpecularRed, kBlinnSpecularGreen, kBlinnSpecularBlue,
    // The shader numbers leap from 33 to 437 here, and what lies between belongs to environments
    // and textures. A comparison with a first and a last number can't tell whether a field is a
    // shader's.
    kBlinnSpecularRolloff = 31, kBlinnEccentricity, kBlinnReflectivity, kShaderGlowIntensity = 437,
    kShaderHideGlowSource = 438, kShaderSurfaceWidth, kShaderTransparencyDepth, kShaderChromaticAberration,
    kShaderRefractionJitter = 442, kShaderRefractionSamples, kShaderUseFillColor, kShaderFillColorRed,
    // 448 has no name, so kShaderUPatchLines needs its written number: counting on from
    // kShaderFillColorBlue, which is 447, would give 448.
    kShaderFillColorGreen = 446, kShaderFillColorBlue, kShaderUPatchLines = 449, kShaderVPatchLines,
    // 498 comes right after the environment's kEnvironmentLightColorBlue, which is 497.
    // Neighbouring numbers may belong to different kinds of object.
    kShaderTranslucence = 498, kShaderTranslucenceDepth, kShaderOpacityDepth, kShaderParticleRenderType = 502,
    kShaderParticleGlowIntensity = 504, kShaderParticleParentShading, kShaderParticleColorRed,
    kShaderParticleColorGreen = 507, kShaderParticleColorBlue, kShaderParticleIncandescenceRed,
    kShaderParticleIncandescenceGreen = 510, kShaderParticleIncandescenceBlue, kShaderParticleTransparencyRed,
    // 515 stays free between the blue of the transparency, 514, and the translucence. A loop over
    // the particle numbers meets several values like it that have no name.
    kShaderParticleTransparencyGreen = 513, kShaderParticleTransparencyBlue, kShaderParticleTranslucence = 516,
    kShaderParticleBlobThreshold = 517, kShaderParticleBlobNoise, kShaderParticleBlobNoiseFrequency,
    kShaderParticleDensity = 520, kShaderParticleSize, kShaderParticleBuoyancy = 523, kShaderParticleMass,
    kShaderParticleElasticity = 525, kShaderParticlesPerSecond, kShaderParticleSpeed, kShaderParticleSpeedRange,
    kShaderParticleLifespanMin = 529, kShaderParticleLifespanMax, kShaderParticleRandomization,
    // Three names and three written numbers, since none follows directly on the one before: 533 to
    // 535 and 537 have no name.
    kShaderParticleTimeRandom = 532, kShaderParticleSplitVelocityMin = 536, kShaderParticleNoiseAspect = 538,
    kShaderParticleSplitTime = 539, kShaderParticleNumChildren, kShaderParticleBranchAngle, kShaderParticleFriction,
    kShaderParticleSpeedDecay = 544, kShaderParticleBendU, kShaderParticleBendV, kShaderParticleCurl,
    kShaderParticleBlobLighting = 548, kShaderParticleBlurQuality = 550, kShaderParticleSurfaceShading = 553,
    // The maximum comes before the minimum here, 556 and then 557, while
    // kShaderParticleLifespanMin, 529, comes before its maximum. Don't work out one end of a range
    // from the other by adding 1.
    kShaderParticleHairLengthMax = 556, kShaderParticleHairLengthMin, kShaderParticleHairStiffness,
    // From kShaderDensity on, the names have no "Particle" in them and are values of their own:
    // kShaderDensity is 561 and kShaderParticleDensity is 520. Elasticity and friction come in two
    // such forms as well.
    kShaderParticleHairSegments = 559, kShaderDensity = 561, kShaderElasticity, kShaderFriction,
    // Three separate stretches in one row. 565 to 592 are taken by environments but for a few free
    // numbers, and 594 to 597 by environments and file textures.
    kShaderDragCoefficient = 564, kShaderMatteFraction = 593, kShaderReflectBackground = 598,
    kShaderUseClearcoat = 600, kShaderClearcoatIndex, kShaderClearcoatScale, kShaderClearcoatBias,

    // Environments
    kEnvironmentBackgroundColorRed = 35, kEnvironmentBackgroundColorGreen, kEnvironmentBackgroundColorBlue,
    // The fog depth has three numbers like a colour, 42 to 44, so it is read and set one channel
    // at a time.
    kEnvironmentFogColorRed = 39, kEnvironmentFogColorGreen, kEnvironmentFogColorBlue, kEnvironmentFogDepthRed,
    kEnvironmentFogDepthGreen = 43, kEnvironmentFogDepthBlue, kEnvironmentFogMinAltitude, kEnvironmentFogMaxAltitude,
    kEnvironmentFogAlphaGain = 47, kEnvironmentFogAlphaOffset, kEnvironmentFogType, kEnvironmentFogColumn,
    // Environments go on at 466 after 50. Glow and halo share this stretch and are mixed:
    // kEnvironmentHaloType, 467, stands between two glow fields.
    kEnvironmentGlowType = 466, kEnvironmentHaloType, kEnvironmentGlowQuality, kEnvironmentGlowThreshold,
    kEnvironmentGlowColorRed = 470, kEnvironmentGlowColorGreen, kEnvironmentGlowColorBlue, kEnvironmentGlowIntensity,
    kEnvironmentGlowSpread = 474, kEnvironmentGlowEccentricity, kEnvironmentGlowRadialNoise,
    kEnvironmentGlowStarLevel = 477, kEnvironmentGlowOpacity, kEnvironmentHaloColorRed, kEnvironmentHaloColorGreen,
    kEnvironmentHaloColorBlue = 481, kEnvironmentHaloSpread, kEnvironmentHaloEccentricity,
    // kEnvironmentGlowRotation, 487, is a glow field although it follows the halo's. Choose by
    // name, not by place in the row.
    kEnvironmentHaloRadialNoise = 484, kEnvironmentHaloStarLevel, kEnvironmentHaloLensFlare, kEnvironmentGlowRotation,
    kEnvironmentGlowNoiseFrequency = 488, kEnvironmentGlowStarPoints, kEnvironmentFilmGrain,
    kEnvironmentColorFilterRed = 491, kEnvironmentColorFilterGreen, kEnvironmentColorFilterBlue,
    kEnvironmentIntensity = 494, kEnvironmentLightColorRed, kEnvironmentLightColorGreen, kEnvironmentLightColorBlue,
    kEnvironmentGravity = 565, kEnvironmentAirDensity, kEnvironmentFloor = 569, kEnvironmentFloorOffset,
    // Each of the six walls is followed by its offset, one higher: the ceiling is 571 and its
    // offset 572. The pairs run from 569 to 580.
    kEnvironmentCeiling = 571, kEnvironmentCeilingOffset, kEnvironmentLeft, kEnvironmentLeftOffset, kEnvironmentRight,
    kEnvironmentRightOffset = 576, kEnvironmentFront, kEnvironmentFrontOffset, kEnvironmentBack,
    kEnvironmentBackOffset = 580, kEnvironmentTurbulenceIntensity = 582, kEnvironmentTurbulenceSpread,
    kEnvironmentTurbulencePersistence = 584, kEnvironmentTurbulenceSpaceResolution,
    kEnvironmentTurbulenceTimeResolution = 586, kEnvironmentTurbulenceRoughness, kEnvironmentTurbulenceVariability,
    kEnvironmentTurbulenceGranularity = 589, kEnvironmentTurbulenceAnimated, kEnvironmentWallFriction,
    // 593 is the shader's kShaderMatteFraction, so the fog range has to start again at 594.
    // kEnvironmentHaloIntensity stands alone at 599, far from the other halo fields at 467 and 479
    // to 486.
    kEnvironmentWallElasticity = 592, kEnvironmentFogMin = 594, kEnvironmentFogMax, kEnvironmentHaloIntensity = 599,
    kEnvironmentTunnelBands = 607, kEnvironmentTunnelIntensity, kEnvironmentTunnelBandWidth = 610,
    // 618 is the highest number in the list. A table with the field as its index needs at least
    // 619 places, since 0 has no name but counts as one.
    kEnvironmentTunnelBandFringe = 611, kEnvironmentTunnelShown, kEnvironmentAmbientOcclusionContrast = 618,

    // All textures, or several kinds
    kTextureActive = 52, kTextureColorGainRed = 54, kTextureColorGainGreen, kTextureColorGainBlue,
    kTextureColorOffsetRed = 57, kTextureColorOffsetGreen, kTextureColorOffsetBlue, kTextureAlphaGain,
    kTextureAlphaOffset = 61, kTextureBlurMultiplier, kTextureBlurOffset, kTextureRotate, kTextureURepeat,
    kTextureVRepeat = 66, kTextureUOffset, kTextureVOffset, kTextureMirror, kTextureUCoverage = 71, kTextureVCoverage,
    // Most of the common texture fields are in 52 to 76; kTextureStagger and the next row are in
    // 452 to 457. kProjectionStagger, 464, is another value with a similar name.
    kTextureUTranslate = 73, kTextureVTranslate, kTextureUWrap, kTextureVWrap, kTextureStagger = 452,
    kTextureInvert = 454, kTextureChordLength, kTextureWrap, kTextureBlend,

    // Bulge textures
    kBulgeUWidth = 78, kBulgeVWidth,

    // Ball textures
    kBallInclination = 81, kBallElevation, kBallEyespace, kBallReflect, kBallSkyRadius, kBallBottom, kBallTop,
    kBallLeft = 88, kBallRight, kBallFront, kBallBack,

    // Checker textures
    kCheckerColor1Red = 93, kCheckerColor1Green, kCheckerColor1Blue, kCheckerColor2Red, kCheckerColor2Green,
    kCheckerColor2Blue = 98, kCheckerContrast,

    // Cloth textures
    kClothUThreadColorRed = 101, kClothUThreadColorGreen, kClothUThreadColorBlue, kClothVThreadColorRed,
    kClothVThreadColorGreen = 105, kClothVThreadColorBlue, kClothGapColorRed, kClothGapColorGreen, kClothGapColorBlue,
    kClothUThreadWidth = 110, kClothVThreadWidth, kClothUWave, kClothVWave, kClothRandomness, kClothWidthSpread,
    kClothBrightnessSpread = 116,

    // Chrome textures
    kChromeSkyColorRed = 118, kChromeSkyColorGreen, kChromeSkyColorBlue, kChromeZenithColorRed,
    kChromeZenithColorGreen = 122, kChromeZenithColorBlue, kChromeLightColorRed, kChromeLightColorGreen,
    kChromeLightColorBlue = 126, kChromeLightWidth, kChromeLightWidthMult, kChromeLightWidthOffset, kChromeLightDepth,
    kChromeLightDepthMult = 131, kChromeLightDepthOffset, kChromeFloorColorRed, kChromeFloorColorGreen,
    kChromeFloorColorBlue = 135, kChromeHorizonColorRed, kChromeHorizonColorGreen, kChromeHorizonColorBlue,
    kChromeGridColorRed = 139, kChromeGridColorGreen, kChromeGridColorBlue, kChromeRealFloor, kChromeGridWidth,
    // Width and depth of the grid follow one pattern, value, multiplier and offset: 143 to 145 and
    // 146 to 148. The light's are built the same way from 127 and from 130.
    kChromeGridWidthMult = 144, kChromeGridWidthOffset, kChromeGridDepth, kChromeGridDepthMult,
    kChromeGridDepthOffset = 148,

    // Curvature textures
    kCurvatureMin = 151, kCurvatureMax,

    // Fractal textures
    kFractalAmplitude = 155, kFractalThreshold, kFractalRatio, kFractalLevelMin, kFractalLevelMax, kFractalAnimated,
    kFractalTime = 161,

    // Grid textures
    kGridLineColorRed = 163, kGridLineColorGreen, kGridLineColorBlue, kGridFillerColorRed, kGridFillerColorGreen,
    kGridFillerColorBlue = 168, kGridUWidth, kGridVWidth, kGridContrast,

    // Highlight textures
    kHighlightAngleMin = 173, kHighlightAngleMax, kHighlightDirectionX, kHighlightDirectionY, kHighlightDirectionZ,

    // Mountain textures
    kMountainSnowColorRed = 179, kMountainSnowColorGreen, kMountainSnowColorBlue, kMountainRockColorRed,
    kMountainRockColorGreen = 183, kMountainRockColorBlue, kMountainAmplitude, kMountainSnowRoughness,
    kMountainRockRoughness = 187, kMountainBoundaryRoughness, kMountainSnowAltitude, kMountainSnowDropoff,
    kMountainSnowMaxSlope = 191, kMountainLevelMax,

    // Noise textures
    kNoiseAmplitude = 194, kNoiseThreshold, kNoiseAnimated, kNoiseTime,

    // Ramp textures
    kRampUWave = 199, kRampVWave, kRampNoise, kRampNoiseFrequency, kRampHueNoise, kRampSatNoise, kRampValNoise,
    // The frequencies keep the order of the noises they belong to, each three higher: hue is 203
    // and 206, saturation 204 and 207, value 205 and 208. The type and the interpolation lie
    // apart, at 458 and 459.
    kRampHueNoiseFrequency = 206, kRampSatNoiseFrequency, kRampValNoiseFrequency, kRampType = 458, kRampInterpolation,

    // Cloud textures
    kCloudColor1Red = 217, kCloudColor1Green, kCloudColor1Blue, kCloudColor2Red, kCloudColor2Green, kCloudColor2Blue,
    kCloudContrast = 223, kCloudSoftEdges, kCloudTransparencyRange, kCloudCenterThreshold, kCloudEdgeThreshold,
    kCloudAmplitude = 228, kCloudRatio, kCloudLevelMin, kCloudLevelMax, kCloudXRipples, kCloudYRipples,
    kCloudZRipples = 234,

    // SolidFractal textures
    kSolidFractalThreshold = 236, kSolidFractalAmplitude, kSolidFractalRatio, kSolidFractalLevelMin,
    kSolidFractalLevelMax = 240, kSolidFractalXRipples, kSolidFractalYRipples, kSolidFractalZRipples,

    // Sky textures
    kSkyTotalBrightness = 245, kSkySunBrightnessRed, kSkySunBrightnessGreen, kSkySunBrightnessBlue,
    kSkySunHaloBrightnessRed = 249, kSkySunHaloBrightnessGreen, kSkySunHaloBrightnessBlue, kSkySunElevation,
    kSkySunAzimuth = 253, kSkySunSize, kSkySunBlur, kSkySkyBrightnessRed, kSkySkyBrightnessGreen,
    kSkySkyBrightnessBlue = 258, kSkyAirDensity, kSkyDustDensity, kSkySkyThickness, kSkySkyRadius, kSkyHasFloor,
    kSkyFloorTextureRed = 264, kSkyFloorTextureGreen, kSkyFloorTextureBlue, kSkyCloudBrightnessRed,
    kSkyCloudBrightnessGreen = 268, kSkyCloudBrightnessBlue, kSkySunsetBrightnessRed, kSkySunsetBrightnessGreen,
    kSkySunsetBrightnessBlue = 272, kSkyCloudDensity, kSkyCloudThreshold, kSkyCloudPower, kSkyCloudAltitude,
    kSkyCloudHaloSize = 277, kSkySkySamples, kSkyFloorSamples, kSkyCloudSamples,

    // Stencil textures
    kStencilEdgeBlend = 282, kStencilKeyMasking = 285, kStencilPositiveKey, kStencilColorKeyRed,
    kStencilColorKeyGreen = 288, kStencilColorKeyBlue, kStencilHueRange, kStencilSatRange, kStencilValRange,
    kStencilThreshold = 293,

    // Projection textures
    kProjectionXAmplitude = 301, kProjectionYAmplitude, kProjectionRatio, kProjectionLevelMin, kProjectionLevelMax,
    // The type and the stagger are at 463 and 464, beyond the numbers of the wood, volume and
    // water textures below.
    kProjectionXRipples = 306, kProjectionYRipples, kProjectionZRipples, kProjectionType = 463, kProjectionStagger,

    // Marble textures
    kMarbleFillerColorRed = 310, kMarbleFillerColorGreen, kMarbleFillerColorBlue, kMarbleVeinColorRed,
    kMarbleVeinColorGreen = 314, kMarbleVeinColorBlue, kMarbleVeinWidth, kMarbleDiffusion, kMarbleContrast,
    kMarbleAmplitude = 319, kMarbleRatio, kMarbleLevelMin, kMarbleLevelMax, kMarbleXRipples, kMarbleYRipples,
    kMarbleZRipples = 325,

    // Snow textures
    kSnowSnowColorRed = 327, kSnowSnowColorGreen, kSnowSnowColorBlue, kSnowSurfaceColorRed, kSnowSurfaceColorGreen,
    kSnowSurfaceColorBlue = 332, kSnowThreshold, kSnowDepthDecay, kSnowThickness,

    // Sphere textures
    kSphereShearU = 337, kSphereShearV, kSphereFlip,

    // Rock textures
    kRockColor1Red = 341, kRockColor1Green, kRockColor1Blue, kRockColor2Red, kRockColor2Green, kRockColor2Blue,
    kRockGrainSize = 347, kRockDiffusion, kRockMixRatio,

    // Leather textures
    kLeatherCellColorRed = 351, kLeatherCellColorGreen, kLeatherCellColorBlue, kLeatherCreaseColorRed,
    kLeatherCreaseColorGreen = 355, kLeatherCreaseColorBlue, kLeatherCellSize, kLeatherDensity, kLeatherSpottiness,
    kLeatherRandomness = 360, kLeatherThreshold, kLeatherCreases,

    // Granite textures
    kGraniteColor1Red = 364, kGraniteColor1Green, kGraniteColor1Blue, kGraniteColor2Red, kGraniteColor2Green,
    // Granite has four colours in a row from 364 to 375. The filler comes last here, while in
    // marble, wood and cloth textures the order differs.
    kGraniteColor2Blue = 369, kGraniteColor3Red, kGraniteColor3Green, kGraniteColor3Blue, kGraniteFillerColorRed,
    kGraniteFillerColorGreen = 374, kGraniteFillerColorBlue, kGraniteCellSize, kGraniteDensity, kGraniteMixRatio,
    kGraniteSpottiness = 379, kGraniteRandomness, kGraniteThreshold, kGraniteCreases,

    // Wood textures
    kWoodFillerColorRed = 384, kWoodFillerColorGreen, kWoodFillerColorBlue, kWoodVeinColorRed, kWoodVeinColorGreen,
    kWoodVeinColorBlue = 389, kWoodVeinSpread, kWoodLayerSize, kWoodRandomness, kWoodAge, kWoodGrainColorRed,
    kWoodGrainColorGreen = 395, kWoodGrainColorBlue, kWoodGrainContrast, kWoodGrainSpacing, kWoodCenterU,
    // The centre is split over two rows: U is 399 and V is 400. The written 400 has to stay one
    // above the end of the last row.
    kWoodCenterV = 400, kWoodXAmplitude, kWoodYAmplitude, kWoodRatio, kWoodLevelMin, kWoodLevelMax, kWoodXRipples,
    kWoodYRipples = 407, kWoodZRipples,

    // Volume textures
    kVolumeFrom = 410, kVolumeTo,

    // Water textures
    kWaterNumWaves = 413, kWaterWaveTime, kWaterWaveVelocity, kWaterWaveAmplitude, kWaterFrequency,
    kWaterSubFrequency = 418, kWaterSmoothness, kWaterWindU, kWaterWindV, kWaterRippleTime, kWaterRippleFrequency,
    kWaterRippleAmplitude = 424, kWaterRippleDropSize, kWaterRippleUOrigin, kWaterRippleVOrigin,
    kWaterRippleGroupVelocity = 428, kWaterRipplePhaseVelocity, kWaterRippleSpreadStart, kWaterRippleSpreadRate,
    // 436 is the last of the water fields, and 437 is the shader's kShaderGlowIntensity. There is
    // no room for another water field right after this row.
    kWaterReflectionBoundary = 432, kWaterUMin, kWaterUMax, kWaterVMin, kWaterVMax,

    // File textures
    kFileUseExtension = 461, kFileFrameExtension, kFileFilter = 596, kFileCache,

    // Geometric textures
    kGeometricType = 613, kGeometricScale = 615, kGeometricRotate, kGeometricHeight,
};
// clang-format on
