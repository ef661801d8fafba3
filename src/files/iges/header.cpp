/*
 * Works out the units, scale and texts that describe a written file, and lays them out as its
 * global section. unitsOf decides the unit from the options or the user's settings, and
 * coordinateFactor and makeHeader both build on it, so coordinates and header agree. globalSection
 * then passes the filled Header to GlobalText in a fixed order, because readers know these
 * parameters by position alone. unitsIn goes the other way, from a file's number or name to a
 * length.
 */
#include "files/iges/header.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <string_view>

#include "application/tolerances.h"
#include "base/text.h"
#include "display/views/units.h"
#include "files/iges/lines.h"
#include "files/translation/dt_options.h"
#include "files/translation/text.h"
#include "files/translation/units.h"
#include "options/global.h"
#include "system/locations.h"
#include "vorel/product.h"

namespace iges {

namespace {

/// The user's units, in their order. Files have no yards: feet stand for them.
constexpr struct {
    int flag;
    const char* name;
    // Turns the user's unit into the file's: a yard of 91.44 cm times 1/3 gives the foot of 30.48
    // cm.
    double share;
} kOfUser[] = {{10, "CM", 1}, {4, "FT", 1}, {1, "IN", 1}, {7, "KM", 1},
               {6, "M", 1},   {5, "MI", 1}, {2, "MM", 1}, {4, "FT", 1 / 3.0}};

/// Those that can be chosen, by their numbers in files; what translators call them.
constexpr struct {
    int flag;
    const char* name;
    // What DT_unitLength takes, which differs from the number in files: inches are 1 there and 8
    // here.
    int unit;
} kChosen[] = {{1, "INCH", 8}, {2, "MM", 2},  {4, "FT", 9}, {5, "MI", 10}, {6, "M", 4},
               {7, "KM", 5},   {8, "MIL", 7}, {9, "UM", 1}, {10, "CM", 3}, {11, "UIN", 6}};

std::string timeText(bool withCentury) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    std::array<char, 32> text;
    return {text.data(),
            std::strftime(text.data(), text.size(), withCentury ? "%Y%m%d.%H%M%S" : "%y%m%d.%H%M%S", &local)};
}

std::string orElse(const std::string& text, const std::string& otherwise) {
    return text.empty() ? otherwise : text;
}

/// Of the widest line, in the file's units.
double lineWidth(const Options& options, const Units& units) {
    if (!options.forCatia) return 0.01 * options.factor;
    const double width = 0.1 * options.factor;
    if (width < 1) return 1;
    constexpr int kMils = 8, kMicrons = 9, kMicroinches = 11;
    // A millimetre in the three smallest units, so 1000 for microns; any other unit has 1 of its
    // own as the least.
    const double least = units.flag == kMils          ? 39.370079
                         : units.flag == kMicrons     ? 1000
                         : units.flag == kMicroinches ? 39370.079
                                                      : 1;
    return std::max(width, least);
}

constexpr int kVersion4 = 6, kVersion5 = 8, kVersion53 = 11;

}  // namespace

Units unitsOf(const Options& options) {
    // A number in options.units that no row has leaves the choice to the user's own unit.
    for (const auto& [flag, name, unit] : kChosen)
        if (flag == options.units) return {flag, name, DT_unitLength(unit)};
    const int unit = UNITS_linear_unit_index(0);
    const auto& [flag, name, share] = kOfUser[unit];
    return {flag, name, UNITS_linear_factor(unit) * share};
}

Units unitsIn(int flag, const std::string& name) {
    constexpr int kNamed = 3, kCentimetres = 10;
    // Without a number the name decides, so 0 with "in" becomes 3 and finds INCH, number 1. With 3
    // and no name, centimetres are taken; 0 and no name finds nothing and gives a length of 0.
    if (flag == 0 && !name.empty()) flag = kNamed;
    const auto hasName = [&](std::string_view known) {
        const qxString::CString given(name);
        return given.compareNoCase(known) == 0 || (given.compareNoCase("IN") == 0 && known == "INCH");
    };
    for (const auto& [number, known, unit] : kChosen)
        if (flag == number || (flag == kNamed && (name.empty() ? number == kCentimetres : hasName(known))))
            return {number, known, DT_unitLength(unit)};
    return {flag, name, 0};
}

double coordinateFactor(const Options& options) {
    const double extra = UNITS_linear_override() ? UNITS_linear_scale(0) : 1;
    // With a scale of 1 and millimetres, 1 / 0.1 gives 10. An override divides by its own scale
    // too.
    return options.scale / (unitsOf(options).centimetres * extra);
}

Header makeHeader(const std::string& fileName, const Options& options, double extent) {
    const IgesStoreSettings& settings = dt_options.iges;
    Header header;
    header.fileName = fileName;
    header.sender = orElse(settings.sender, "Unknown");
    // Falls back on the sender as settled above, so the sender has to be set first.
    header.receiver = orElse(settings.receiver, header.sender);
    header.system = DT_productVersionString();
    header.preprocessor = version_str;
    header.target = tuiStringOption("mo_iges_vendor_default");
    header.units = unitsOf(options);
    header.lineWidth = lineWidth(options, header.units);
    header.resolution = get_crv_fit_tolerance() * options.factor;
    header.extent = extent;
    header.time = header.timeOfChange = timeText(options.version == kVersion53);
    header.author = orElse(settings.author, userName());
    header.organisation = orElse(settings.organisation, "Unknown");
    return header;
}

std::string globalSection(const Header& header, const Options& options) {
    GlobalText text;
    const auto put = [&](auto... values) { (text.put(values), ...); };
    // A double given to put alone would pick the int overload and lose its fraction, so reals take
    // this way with their digits.
    const auto putReal = [&](double value) { text.put(value, options.precision); };
    // The two delimiters come out as 1H,,1H;, since each is a text of one letter.
    put(",", ";", header.sender, header.fileName, header.system, header.preprocessor);
    put(32, 38, 6, 308, 15);  // bits of integers, then magnitude and digits of short and of long reals
    put(header.receiver);
    putReal(1);  // what they have to be multiplied by
    put(header.units.flag, header.units.name, 1);
    putReal(header.lineWidth);
    put(header.time);
    putReal(header.resolution);
    putReal(header.extent);
    put(header.author, header.organisation, options.version, 0);
    if (options.version != kVersion4) put(header.time);
    return text.finish();
}

std::vector<std::string> comments(const Options& options) {
    const char* const version = options.version == kVersion4   ? "4.0"
                                : options.version == kVersion5 ? "5.0"
                                                               : "5.3";
    std::vector<std::string> lines{std::string(" ") + product_name + " version " + version_str +
                                   " IGES version " + version};
    DT_formatText(dt_options.iges.comment, 72, -1, [&](std::string_view line) { lines.emplace_back(line); });
    return lines;
}

}  // namespace iges
