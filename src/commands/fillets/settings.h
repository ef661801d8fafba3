// What users tell fillets and blends between surfaces. All kinds share the list, so that one takes over another's settings.
#pragma once
#include "base/fields.h"
#include "commands/tolerances.h"
#include "commands/trim/ends.h"
#include "shapes/fillets/sheet_form.h"
#include "shapes/fillets/surface_fillets.h"

/// What users ask of the form of walls, flanges and tubes.
struct SheetControl {
    bool isExplicit = false;  ///< else none of these counts
    int degreeAlong = 5;
    int degreeAcross = 1;  ///< at least
    int mostSpans = 100;
    int evenSpans = 0;       ///< exactly so many along it; 0 for as few as it takes
    bool isInSpans = false;  ///< each span along it is a surface of its own
    template <class Io>
    void fields(Io& io) {
        io("isExplicit", isExplicit);
        io("degreeAlong", degreeAlong, Range(1, 9));
        io("degreeAcross", degreeAcross, Range(1, 9));
        io("mostSpans", mostSpans, Range(1, 100));
        io("evenSpans", evenSpans, Range(0, 100), Since(2));
        io("isInSpans", isInSpans, Since(2));
    }
    bool operator==(const SheetControl&) const = default;

    /// False where the sheet would need more spans for that, and stays as it is, or where it comes only so near with those asked for.
    bool form(ZqOwned<zq_surface>& sheet, const JointDeviation& tolerances) const;
    /// The sheet, or a surface for each of its spans.
    std::vector<ZqOwned<zq_surface>> parts(ZqOwned<zq_surface> sheet) const;
};

/// The numbers of enumerations are those of stored scenes.
struct FilletSettings {
    enum Method : int {
        ByRadius = 0,
        ByChord = 1,
        ByWidth = 4,
        ByWidthAcross = 5
    };  ///< all others go by radius
    enum Section : int { Round = 0, Knee = 1, Curvature = 2, SoftKnee = 3, Ruled = 9, PlainRound = 10 };
    /// All others run on by a quarter of the way.
    enum Flow : int { EndsWithSides = 1, AlongEdges = 3, AlongEdgesToo = 4, Automatic = 9 };
    static bool isAlongEdges(int flow) {
        return flow == AlongEdges || flow == AlongEdgesToo || flow == Automatic;
    }
    enum Crown : int { NoCrown = 0, ProportionalCrown = 1, AbsoluteCrown = 2 };

    double radius = 10;
    int method = ByRadius;
    double chord = 10;  ///< between the contact lines
    int section = Round;
    int continuityA = 1, continuityB = 1;  ///< 0 to 3
    double kneeRatio = 1;                  ///< how sharply the middle bends beside the ends
    double formFactor = 1;                 ///< the radius in the middle, in radii
    double centreRadius = 10;
    bool usesMinimumRadius = false;
    double minimumRadius = 1;
    int parameterType =
        0;  ///< 0 radius and form factor, 1 centre radius and form factor, 2 radius and centre radius
    int startFlow = EndsWithSides, endFlow = EndsWithSides;
    int interiorFlow = 0;  ///< of blends, between contacts; fillets always follow their sides
    bool hasExplicitControl = false;
    int degreeAlong = 5, degreeAcross = 5;  ///< under explicit control
    int mostSpans = 100;
    double shapeA = 1, shapeB = 1;  ///< how far the section runs along each side
    EndTrim trim = EndTrim::None;   ///< what becomes of the sides where it lies on them
    bool checksContinuity = false;  ///< kept with the scene: a run always tells
    int crown = NoCrown;
    bool flipsCrown = false;
    double crownShare = 0, crownHeight = 0;  ///< by its mode: of the width, or a length
    double crownShape = 1, crownBias = 0;
    bool isClipped = false;
    double clipStart = 0, clipEnd = 1;  ///< shares of the way
    bool isClippedB = false;
    double clipStartB = 0, clipEndB = 1;  ///< of a blend's second side
    int evenSpans = 0;       ///< exactly so many along it, under explicit control; 0 for as few as it takes
    bool isInSpans = false;  ///< each span along it is a surface of its own
    /// Sections that meet curvatures run on less far from the first side for -1, from the second for 1, and bend most beside the other one.
    double bias = 0;
    Tolerances tolerances;
    bool blendsByForm = false;  ///< the form factor counts for blends, too, with the same order on both sides

    template <class Io>
    void fields(Io& io) {
        io("radius", radius, Range(0.001, 1000.));
        io("method", method, Range(0, 9));
        io("chord", chord, Range(0.001, 1000.));
        io("section", section, Range(0, 12));
        io("continuityA", continuityA, Range(0, 3));
        io("continuityB", continuityB, Range(0, 3));
        io("kneeRatio", kneeRatio, Range(0.5, 100.));
        io("formFactor", formFactor, Range(0.1, 2.));
        io("centreRadius", centreRadius, Range(0.001, 1000.));
        io("usesMinimumRadius", usesMinimumRadius);
        io("minimumRadius", minimumRadius, Range(0.001, 1000.));
        io("parameterType", parameterType, Range(0, 2));
        io("startFlow", startFlow, Range(0, 99));
        io("interiorFlow", interiorFlow, Range(0, 99));
        io("endFlow", endFlow, Range(0, 99));
        io("hasExplicitControl", hasExplicitControl);
        io("degreeAlong", degreeAlong, Range(1, 9));
        io("degreeAcross", degreeAcross, Range(1, 7));
        io("mostSpans", mostSpans, Range(1, 100));
        io("shapeA", shapeA, Range(0.1, 5.));
        io("shapeB", shapeB, Range(0.1, 5.));
        io("trim", trim, Range(EndTrim::None, EndTrim::Surfaces));
        io("checksContinuity", checksContinuity);
        io("crown", crown, Range(0, 2));
        io("flipsCrown", flipsCrown);
        io("crownShare", crownShare, Range(0., 1.));
        io("crownHeight", crownHeight, Range(0., 10.));
        io("crownShape", crownShape, Range(0., 1.5));
        io("crownBias", crownBias, Range(-1., 1.));
        io("isClipped", isClipped);
        io("clipStart", clipStart, Range(-0.25, 1.));
        io("clipEnd", clipEnd, Range(0., 1.25));
        io("isClippedB", isClippedB);
        io("clipStartB", clipStartB, Range(0., 1.));
        io("clipEndB", clipEndB, Range(0., 1.));
        io("evenSpans", evenSpans, Range(0, 100), Since(2));
        io("isInSpans", isInSpans, Since(2));
        io("bias", bias, Range(-0.9999, 0.9999), Since(3));
        io("blendsByForm", blendsByForm, Since(3));
        io("tolerances", tolerances, NotCopied, Since(4));
    }

    /// For the engine, within the construction tolerances.
    FilletOptions options(bool changesOfCurvature = false) const;
    int spanLimit() const;
    SectionCrown crownOf() const;
    /// With the degrees that were asked for; false where that takes too many spans, and it stays as it is, or where it comes only so near
    /// with those asked for.
    bool form(ZqOwned<zq_surface>& fillet) const;
    /// As long as it was asked for. Clips count where it would end with its sides.
    ZqOwned<zq_surface> clipped(ZqOwned<zq_surface> fillet) const;
    /// The same with its contacts: its sides end beside what there is then. Null sides end where they did.
    void clip(SurfaceFillet& fillet, const FaceSide* first, const FaceSide* second = nullptr) const;
    /// For what runs against the line that shares count along.
    FilletSettings reversed() const;
    /// All in that form, in as many surfaces as were asked for.
    struct Finished {
        std::vector<ZqOwned<zq_surface>> surfaces;
        bool areAsAsked = true;
    };
    Finished finished(std::vector<ZqOwned<zq_surface>> surfaces) const;
};

/// How a rounding bends across, for kinds that have more than one, or fewer settings.
struct SectionForm {
    int section = FilletSettings::Round;
    int parameterType = 0;  ///< see FilletSettings
    double formFactor = 1, centreRadius = 10;

    template <class Io>
    void fields(Io& io) {
        io("section", section, Range(0, 12));
        io("parameterType", parameterType, Range(0, 2));
        io("formFactor", formFactor, Range(0.1, 2.));
        io("centreRadius", centreRadius, Range(0.001, 1000.));
    }
    bool operator==(const SectionForm&) const = default;

    /// The settings with this form in place of theirs.
    FilletSettings in(FilletSettings settings) const;
};

/// Each span along it by itself.
std::vector<ZqOwned<zq_surface>> MO_in_spans(ZqOwned<zq_surface> sheet);
/// Between two shares of its way. Beyond its ends it goes on as it bends there.
ZqOwned<zq_surface> MO_part_of_fillet(ZqOwned<zq_surface> fillet, double from, double to);
