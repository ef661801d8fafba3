// What shapes a file: the user's settings, and the switches of the preset in use.
#pragma once
#include <string>
#include <vector>

namespace iges {

struct Options {
    // Settings. Presets and programs change them.
    int version = 11;           ///< 6, 8 or 11, as files name it
    int units = 3;              ///< 3: the user's own
    int parametricSplines = 0;  ///< pieces of powers, 112 and 114, not B-splines, 126 and 128
    int surfacesAsCurves = 0;
    int boundedSurfaces = 0;  ///< trims as 143 and not 144
    int precision = 12;       ///< decimals
    int rebuild = 0;          ///< curves and surfaces with weights or high degrees become cubics

    // Switches
    int linearize = 0;  ///< curves and surfaces become polylines and facets
    int polylinesAsSplines = 0;
    int mostPatches = 0;         ///< of a surface, before the report warns; 0 for no limit
    int mostTrimmedPatches = 0;  ///< of a trimmed one
    int trimSpaces = 0;          ///< 0: both, 1: the parameters alone, 2: space alone
    int boundaryParameters = 0;  ///< boundaries of 143 have curves in the parameters too
    int instanceCopies = 0;      ///< whatever is there several times is written each time
    int keepTrimPieces = 0;      ///< those of an edge aren't joined
    int cubicTrims = 0;          ///< quadratic ones are raised
    int linesAsSplines = 0;      ///< straight trims are no lines
    int trimPreference = 0;      ///< which space readers are told to trust
    int edges = 0;               ///< odd: those that are one point in space have curves, too
    int analytics = 0;           ///< curves that know what they are become lines, arcs and conics
    int surfacesAsTrimmed = 0;
    int copiousTrims = 0;       ///< trims that are polylines become 106, and not 126 ...
    int copiousPowerTrims = 0;  ///< ... or 112
    int uniformPowers = 0;      ///< every piece of a 112 or 114 runs from 0 to 1

    std::string extension;
    double rebuildTolerance = 0.01;
    double scale = 1;
    double factor = 1;  ///< from the scene's lengths to the file's, the scale included
    bool levelsFromSets = false;
    bool withMeshes = false;
    bool forCatia = false;  ///< surfaces below trims are hidden, and lines are wide

    bool writesCopiousTrims() const { return parametricSplines ? copiousPowerTrims : copiousTrims; }
};

/// As they are set at present.
Options currentOptions();

/// A row of the report.
struct OptionLine {
    std::string name, value, label, meaning;
};
std::vector<OptionLine> describe(const Options& options);

}  // namespace iges
