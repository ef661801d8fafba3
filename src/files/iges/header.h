// What a file says of itself: its global section, and the comments before it.
#pragma once
#include <string>
#include <vector>

#include "files/iges/options.h"

namespace iges {

struct Units {
    int flag;  ///< as files number them
    const char* name;
    double centimetres;
};
Units unitsOf(const Options& options);
/// What model coordinates are multiplied by.
double coordinateFactor(const Options& options);

struct Header {
    std::string fileName;
    std::string sender, receiver;  ///< the product, as both call it
    std::string system, preprocessor;
    std::string target;  ///< the preset in use
    Units units;
    double lineWidth, resolution, extent;
    std::string time, author, organisation;
};
Header makeHeader(const std::string& fileName, const Options& options, double extent);

std::string globalSection(const Header& header, const Options& options);
/// At most 72 letters each.
std::vector<std::string> comments(const Options& options);

}  // namespace iges
