// Binary files of scanners. The layouts are those of the devices.
#include <charconv>
#include <cmath>
#include <map>
#include <numeric>
#include <set>

#include "clouds/files/readers.h"
#include "system/user_messages.h"

namespace scans {

namespace {

/// Of `count` records, each as long as `size` and behind `skipped` bytes, one in `step`. Empty when the file is shorter.
template <class T>
std::vector<qxGeom::Float3> readPoints(Bytes& bytes, int64_t count, size_t size, int step) {
    // Dividing what is left, instead of multiplying the count, can't overflow with a count from a
    // damaged file. Nothing has been taken from the bytes at this point.
    if (count <= 0 || uint64_t(count) > bytes.left() / size) return {};
    std::vector<qxGeom::Float3> points;
    // Only whole groups of step records give a point: of 10 records with a step of 4 it reads 0
    // and 4, and the last two are passed over below. With fewer records than the step the result
    // is empty, though the file is sound.
    for (int64_t i = 0; i + step <= count; i += step) {
        points.push_back(bytes.point<T>());
        // The three numbers are already taken, so this goes on to the first record of the next
        // group.
        bytes.skip(size * size_t(step) - 3 * sizeof(T));
    }
    // Leaves the position behind the last record, where callers go on with the next list.
    bytes.skip(size * size_t(count % step));
    return points;
}

// Skips blanks, tabs and equals signs, then reads digits and ignores what follows them: "= 512 mm"
// gives 512. Nothing comes back for text without a number or for one too large for an int.
std::optional<int> wholeNumber(std::string_view text) {
    const size_t begin = text.find_first_not_of(" \t=");
    if (begin == text.npos) return std::nullopt;
    int number = 0;
    const auto [stop, error] = std::from_chars(text.data() + begin, text.data() + text.size(), number);
    return error == std::errc() ? std::optional(number) : std::nullopt;
}

// Cuts the first line off the rest and returns it without its line feed; a carriage return stays
// on it. The last line may lack a line feed, and the rest is then empty, so loops over the lines
// end.
std::string_view takeLine(std::string_view& rest) {
    const size_t length = std::min(rest.find('\n'), rest.size());
    const std::string_view line = rest.substr(0, length);
    rest.remove_prefix(std::min(length + 1, rest.size()));
    return line;
}

}  // namespace

// ---- Range images: how far away the surface is, in columns around an object or in front of it

namespace {

// What a range image says about its grid. A sample is one value within a column, and the file
// holds the columns one after the other.
struct RangeHeader {
    int samples = 0, columns = 0;
    double sampleStep = 0, columnStep = 0;  ///< metres; radians around the object
    // The power of two by which the stored values are multiplied.
    int shift = 0;
    bool isCylinder = true, isBilateral = false, isTurned = false;
};

// Collects the lines that have an equals sign by what stands before it, the last one winning, and
// then takes the numbers from them. One missing or unreadable number, or an unknown space, makes
// the whole header fail.
std::optional<RangeHeader> readHeader(std::string_view text) {
    std::map<std::string_view, std::string_view> values;
    while (!text.empty()) {
        const std::string_view line = takeLine(text);
        const size_t equals = line.find('=');
        if (equals != line.npos) values[line.substr(0, equals)] = line.substr(equals + 1);
    }
    const auto number = [&](const char* key) {
        return values.contains(key) ? wholeNumber(values[key]) : std::nullopt;
    };
    for (const char* key : {"NLT", "NLG", "LGSHIFT", "LTINCR", "LGINCR", "RSHIFT"})
        if (!number(key)) return std::nullopt;
    constexpr double kMillionth = 1e-6;
    RangeHeader header{*number("NLT"), *number("NLG"), kMillionth * *number("LTINCR"),
                       kMillionth * *number("LGINCR"), *number("RSHIFT")};
    // Its presence is enough; the value isn't looked at.
    header.isTurned = values.contains("THETA_RIGHTHAND");
    // A header that names no space is taken as a cylinder.
    if (const auto space = values.find("SPACE"); space != values.end()) {
        header.isCylinder = space->second.starts_with("CYLINDRICAL");
        header.isBilateral = space->second.starts_with("BILATERAL");
        if (!header.isCylinder && !header.isBilateral && !space->second.starts_with("CARTESIAN"))
            return std::nullopt;
    }
    // The sizes are divisors and counts later on, so they have to be positive. Bilateral images
    // need two samples, because pointOf takes a remainder by half their number.
    const bool isSound = header.samples > 0 && header.columns > 0 && header.shift >= 0 &&
                         header.shift <= 16 && (!header.isBilateral || header.samples >= 2);
    return isSound ? std::optional(header) : std::nullopt;
}

// Gives the place of one value in centimetres. Around a cylinder the value is the distance from
// the y axis and the column gives the angle; otherwise it is the depth along z, and the column
// gives x.
qxGeom::Float3 pointOf(const RangeHeader& header, int column, int sample, int value) {
    constexpr double kCentimetres = 100;
    const int half = header.samples / 2;
    // Values are in millionths of a metre before the shift: 1000 with a shift of 3 is 8000 of
    // them, or 0.8 centimetres.
    const double range = kCentimetres * 1e-6 * std::ldexp(value, header.shift);
    if (header.isCylinder) {
        // Column 0 lies towards negative z. A turned image only changes the sign of x, so its
        // columns run the other way round.
        const double angle = column * header.columnStep, sine = std::sin(angle);
        return {float(range * (header.isTurned ? -sine : sine)),
                float(kCentimetres * (sample - half) * header.sampleStep), float(-range * std::cos(angle))};
    }
    const int row = header.isBilateral ? sample % half - header.samples : sample - half;
    return {float(kCentimetres * (column - header.columns / 2) * header.columnStep),
            float(kCentimetres * row * header.sampleStep), float(range)};
}

}  // namespace

// Checks the magic, the header and the length, and then walks through all values in the order of
// the file. What it leaves out shows in the numbers of the points, not as gaps among the points.
Scans readRangeImage(const ScanFile& file) {
    constexpr std::string_view kMagic = "Cyberware Digitizer Data", kData = "DATA=\n";
    constexpr int16_t kVoid = -32768;
    const std::string_view start = std::string_view(file.bytes).substr(0, 4096);
    if (!start.starts_with(kMagic)) return {};
    // Where the mark isn't found, the header ends with the 4096 bytes, or with a shorter file. The
    // inner minimum keeps the subtraction from going below zero.
    const size_t end =
        std::min(start.find(kData), start.size() - std::min(start.size(), kData.size())) + kData.size();
    const auto header = readHeader(start.substr(0, end));
    if (!header) return {};
    Bytes bytes(file.bytes, std::endian::big, end);
    // Both sizes are positive ints, so their product fits into 64 bits. From here on each read
    // finds its bytes.
    if (uint64_t(header->samples) * uint64_t(header->columns) > bytes.left() / sizeof(int16_t)) return {};

    Scan scan;
    scan.kind = CD_Cloud::Grid;
    // Only the longer side is thinned, by the whole step, so about one point in step remains and
    // the shorter side stays complete.
    const int sampleStep = header->samples > header->columns ? file.step : 1,
              columnStep = header->samples > header->columns ? 1 : file.step;
    // Rounded up, because the first of each group is kept: 512 samples with a step of 3 leave 0, 3
    // ... 510, which are 171. A column of the file becomes a row of the grid.
    scan.columns = (header->samples + sampleStep - 1) / sampleStep;
    scan.rows = (header->columns + columnStep - 1) / columnStep;
    for (int column = 0; column < header->columns; ++column)
        for (int sample = 0; sample < header->samples; ++sample) {
            // Read before anything is passed over, or all later values would belong to the wrong
            // sample.
            const auto value = bytes.get<int16_t>();
            if (value == kVoid || column % columnStep || sample % sampleStep) continue;
            scan.points.push_back(pointOf(*header, column, sample, value));
            // With 171 columns and a sample step of 3, sample 6 of column 7 gets 7 * 171 + 2 =
            // 1199.
            scan.numbers.push_back(column / columnStep * scan.columns + sample / sampleStep);
        }
    if (scan.points.empty()) return {};
    return {std::move(scan)};
}

// ---- Lists of fields. They are read whole, whatever the step.

Scans readFieldList(const ScanFile& file) {
    constexpr std::string_view kLetters = "IPTABCDEFUVXYZ", kNeeded = "XYZ";
    // A header, then blocks of profiles, each with its own count of points. The skips have to
    // match the fixed lengths of the layout, since no mark tells where a part begins.
    Bytes bytes(file.bytes, std::endian::big);
    bytes.skip(8);
    const std::string_view letters = bytes.text(15);
    const float unit = bytes.text(5).starts_with("I") ? 2.5F : 0.1F;
    bytes.skip(18 + 18 + 4);
    const auto blocks = bytes.get<int32_t>();
    bytes.skip(24);
    // The check for the end comes first: behind it the letters are empty, and substr(11) would
    // throw.
    if (!bytes.isGood() || !letters.substr(11).starts_with(kNeeded)) return {};
    // Each letter in its place stands for a field of 4 bytes in front of x, y and z. With two of
    // them a point takes 4 * (2 + 3) = 20 bytes.
    size_t others = 0;
    for (size_t i = 0; i < 11; ++i) others += letters[i] == kLetters[i];

    Scan scan;
    scan.kind = CD_Cloud::FieldList;
    // A place that comes again, in whatever profile, is left out, so the points have no fixed
    // relation to the counts of the file.
    std::set<qxGeom::Float3> known;
    // A damaged count of blocks or profiles can't keep the loops going: the first read behind the
    // end clears isGood.
    for (int32_t block = 0; block < blocks && bytes.isGood(); ++block) {
        bytes.skip(18 + 4 + 72);
        const auto profiles = bytes.get<int32_t>();
        bytes.skip(24);
        for (int32_t profile = 0; profile < profiles && bytes.isGood(); ++profile) {
            bytes.skip(15 + 21);
            const auto count = bytes.get<int32_t>();
            if (count < 0 || size_t(count) > bytes.left() / (4 * (others + 3))) return {};
            for (int32_t i = 0; i < count; ++i) {
                bytes.skip(4 * others);
                qxGeom::Float3 point = bytes.point<float>();
                for (float& x : point) x *= unit;
                if (known.insert(point).second) scan.points.push_back(point);
            }
        }
    }
    // The end may have been passed inside a block, and then the points read so far are dropped as
    // well.
    if (!bytes.isGood() || scan.points.empty()) return {};
    return {std::move(scan)};
}

// ---- Sets of points, each behind a header of keywords that names the next one

namespace {

// What one header says. A number that is missing or unreadable stays empty, which is not the same
// as 0.
struct SetHeader {
    std::string name;
    std::optional<int> count, data, next;
};

// Reads lines as long as they hold a known keyword. The binary data may follow directly, so the
// first line without one ends the header.
SetHeader readSetHeader(std::string_view rest) {
    constexpr std::string_view kOthers[] = {"OBJECT_TYPE",
                                            "DATA_TYPE",
                                            "COORDINATE_SYSTEM",
                                            "ORIENTATION",
                                            "COMMENT",
                                            "POINT_CLOUD_TYPE",
                                            "MODIFIED",
                                            "SENSOR_TYPE",
                                            "ENVIRONMENT_TEMP",
                                            "SENSOR_TEMP",
                                            "NUMBER_OF_SCANS",
                                            "FIRST_SCAN_BYTE",
                                            "FIRST_PIXEL_TABLE_BYTE",
                                            "PIXEL_TABLE_MAX_X",
                                            "PIXEL_TABLE_MAX_Y",
                                            "RASTER_X",
                                            "RASTER_Y",
                                            "TRANSFORMATION_ROW",
                                            "MINIMUM_",
                                            "MAXIMUM_"};
    constexpr std::string_view kName = "POINTSET_3D_CONTOUR";
    SetHeader header;
    const std::pair<std::string_view, std::optional<int>*> numbers[] = {{"NUMBER_OF_POINTS", &header.count},
                                                                        {"FIRST_DATA_BYTE", &header.data},
                                                                        {"NEXT_SUBSET", &header.next}};
    while (!rest.empty()) {
        const std::string_view line = takeLine(rest).substr(0, 127);
        bool isKnown = false;
        for (const auto& [keyword, number] : numbers) {
            const size_t at = line.find(keyword);
            if (at == line.npos) continue;
            isKnown = true;
            // The first readable number wins; a later line with the same keyword fills in only
            // what is still empty.
            if (!*number) *number = wholeNumber(line.substr(at + keyword.size()));
        }
        if (const size_t at = line.find(kName); at != line.npos) {
            const std::string_view name = line.substr(at + kName.size());
            const size_t first = name.find_first_not_of(" \t\r"), last = name.find_last_not_of(" \t\r");
            if (first != name.npos) header.name = name.substr(first, last - first + 1);
            isKnown = true;
        }
        for (const std::string_view keyword : kOthers) isKnown = isKnown || line.find(keyword) != line.npos;
        if (!isKnown) break;
    }
    return header;
}

}  // namespace

// Follows the sets from header to header, beginning behind the first line. The offsets of the data
// and of the next header count from the start of the file. A set that gives no points ends the
// walk, and those before it are kept.
Scans readPointSets(const ScanFile& file) {
    std::string_view rest = file.bytes;
    const std::string_view first = takeLine(rest).substr(0, 255);
    if (first.find("II") == first.npos && first.find("MM") == first.npos) return {};
    Scans scans;
    std::set<size_t> seen;  // sets may name each other in a circle
    for (size_t at = file.bytes.size() - rest.size(); at < file.bytes.size() && seen.insert(at).second;) {
        const SetHeader header = readSetHeader(std::string_view(file.bytes).substr(at));
        if (!header.count || !header.data || *header.data < 0) break;
        Bytes bytes(file.bytes, std::endian::little, size_t(*header.data));
        Scan scan;
        scan.name = header.name;
        scan.points = readPoints<float>(bytes, *header.count, 12, file.step);
        if (scan.points.empty()) break;
        scans.push_back(std::move(scan));
        // No next one, or 0, marks the last set.
        if (!header.next || *header.next <= 0) break;
        at = size_t(*header.next);
    }
    return scans;
}

// ---- Measurements with 40 bytes to a point, in either order of bytes

Scans readMeasurements(const ScanFile& file) {
    // The eight letters are a word written backwards when the bytes are in the other order, and
    // the version below is turned round in the same way.
    const bool isReversed = file.bytes.starts_with("NIBSOTA%");
    if (!isReversed && !file.bytes.starts_with("%ATOSBIN")) return {};
    Bytes bytes(file.bytes, isReversed ? std::endian::big : std::endian::little, 8);
    if (bytes.text(6).find(isReversed ? ".4v" : "v4.") == std::string_view::npos) return {};
    const std::string_view mark = bytes.text(2);
    // The two bytes are a number from 1 to 255: its low byte comes first in one order and second
    // in the other, and the high byte has to be 0.
    if (mark.size() != 2 || (mark[isReversed] == 0) || (mark[!isReversed] != 0)) return {};
    const auto count = bytes.get<int32_t>();
    bytes.skip(8);
    // Each list has a header of 16 + 4 + 56 = 76 bytes, so this bounds the memory for the sizes.
    if (count <= 0 || size_t(count) > bytes.left() / 76) return {};
    // All headers come before the points of the first list, which is why the sizes are gathered in
    // a loop of their own.
    std::vector<int32_t> sizes;
    for (int32_t i = 0; i < count; ++i) {
        bytes.skip(16);
        sizes.push_back(bytes.get<int32_t>());
        bytes.skip(56);
    }
    Scans scans;
    for (const int32_t size : sizes) {
        Scan scan;
        scan.points = readPoints<double>(bytes, size, 40, file.step);
        // A list shorter than the step rightly gives nothing. An empty result for a longer one
        // means that the file is cut off, and then none of its lists count.
        if (size < 0 || (size >= file.step && scan.points.empty())) return {};
        if (!scan.points.empty()) scans.push_back(std::move(scan));
    }
    return scans;
}

// ---- Blocks of points, each behind a mark

Scans readPointBlocks(const ScanFile& file) {
    constexpr std::string_view kMark = "*CPT";
    constexpr size_t kHeader = 128;
    const std::string_view all = file.bytes;
    if (all.size() < kHeader || all.substr(16, 8) != "@@@@@@@@" || all.substr(80, 7) != "CATIA  ") return {};
    Scans scans;
    // The search starts behind the file's own header, and ends when no further mark is found.
    for (size_t at = all.find(kMark, kHeader); at != all.npos;) {
        Bytes bytes(all, std::endian::little, at + kMark.size());
        bytes.skip(12);
        const auto count = bytes.get<int32_t>();
        bytes.skip(4);
        Scan scan;
        scan.points = readPoints<float>(bytes, count, 12, file.step);
        if (!bytes.isGood() || (count >= file.step && scan.points.empty())) return {};
        for (const auto& [isWrong, text] :
             {std::pair(
                  +[](float x) { return std::abs(x) > 10'000; }, "greater than 10000"),
              std::pair(
                  +[](float x) { return std::abs(x) < 0.00001F; }, "less than 0.00001")})
            if (std::ranges::any_of(scan.points,
                                    [=](const auto& p) { return std::ranges::any_of(p, isWrong); })) {
                // Only a message: the points are kept. One is shown per block at most, for the
                // first limit that is broken.
                api_prompt_printf("Data may be corrupted: values are %s", text);
                break;
            }
        // Goes on behind the points just read, as their bytes could look like a mark. What has
        // been read subtracts from left, so this is a position in the whole file.
        at = all.find(kMark, all.size() - bytes.left());
        if (!scan.points.empty()) scans.push_back(std::move(scan));
    }
    return scans;
}

Scans readRecords(const ScanFile& file) {
    constexpr size_t kSize = 14, kUnused = 2;
    // Takes whole records only: 100 bytes hold 7 of them, and with a step of 3 the records 0, 3
    // and 6 are read. Unlike in readPoints, the last group may be incomplete.
    Scan scan;
    for (size_t at = 0; file.bytes.size() >= at + kSize; at += kSize * size_t(file.step))
        scan.points.push_back(Bytes(file.bytes, std::endian::little, at + kUnused).point<float>());
    // Bytes too few for one record still give a scan, one without points, which the import drops.
    return {scan};
}

}  // namespace scans
