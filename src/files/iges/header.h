// What a file says of itself: its global section, and the comments before it.
#pragma once
#include <string>
#include <vector>

#include "files/iges/options.h"

namespace iges {

struct Units {
    int flag;  ///< as files number them
    std::string name;
    double centimetres;  ///< 0: unknown
};
Units unitsOf(const Options& options);
/// As a file tells of them: by a number, or by a name.
Units unitsIn(int flag, const std::string& name);
/// What model coordinates are multiplied by.
double coordinateFactor(const Options& options);

struct Header {
    std::string fileName;
    std::string sender, receiver;  ///< the product, as both call it
    std::string system, preprocessor;
    std::string target;  ///< the preset in use
    Units units;
    std::string unitsName;  ///< as a file that was read has it, whatever its number says
    double scale = 1;       ///< that everything is multiplied by
    int lineWeights = 1;    ///< so many there are
    double lineWidth = 0, resolution = 1e-6, extent = 0;
    std::string time, author, organisation;
    int draftingStandard = 0;
    std::string timeOfChange;
};
Header makeHeader(const std::string& fileName, const Options& options, double extent);

std::string globalSection(const Header& header, const Options& options);
/// At most 72 letters each.
std::vector<std::string> comments(const Options& options);

}  // namespace iges
