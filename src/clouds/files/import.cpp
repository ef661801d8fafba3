/*
 * Reads a file whole and offers its bytes to one reader after the other, until one returns scans
 * that still have points once the places that aren't finite are dropped. Each of those scans
 * becomes a cloud of the current scene. Clouds are made only after a reader has succeeded, so a
 * file that fails leaves the scene as it was.
 */
#include "clouds/files/import.h"

#include <algorithm>

#include "base/finite.h"
#include "clouds/files/readers.h"
#include "system/locations.h"
#include "system/pictures.h"
#include "system/user_messages.h"
#include "universe/universe.h"

namespace {

using Reader = scans::Scans (*)(const scans::ScanFile& file);
/// The text comes last: it takes all that has a line with three numbers.
constexpr Reader kReaders[] = {scans::readRangeImage, scans::readIges,         scans::readFieldList,
                               scans::readPointSets,  scans::readMeasurements, scans::readPointBlocks,
                               scans::readText};

/// A damaged file has places that are none. The others keep their numbers.
void dropWhatIsNoPlace(scans::Scan& scan) {
    const auto isPlace = [](const qxGeom::Float3& point) { return qx::areFinite(point); };
    if (std::ranges::all_of(scan.points, isPlace)) return;
    scans::Scan sound;
    for (size_t i = 0; i < scan.points.size(); ++i) {
        if (!isPlace(scan.points[i])) continue;
        sound.points.push_back(scan.points[i]);
        // Without numbers of its own a point gets its index: if the second of three is dropped,
        // the others are 0 and 2. In a grid they so keep their row and column.
        sound.numbers.push_back(scan.numbers.empty() ? int32_t(i) : scan.numbers[i]);
    }
    scan.points = std::move(sound.points), scan.numbers = std::move(sound.numbers);
}

void makeCloud(scans::Scan& scan) {
    CD_Cloud& cloud = *CD_new_cloud();
    // A scan without a name keeps the one that CD_new_cloud gave.
    if (!scan.name.empty()) CD_set_name(cloud, scan.name.c_str());
    CD_set_points(cloud, std::move(scan.points));
    cloud.numbers = std::move(scan.numbers);
    cloud.kind = scan.kind;
    cloud.columns = scan.columns, cloud.rows = scan.rows;
}

bool import(const std::string& path, int step, std::span<const Reader> readers) {
    // A step below 1 is refused here, since readers divide by it and advance by it.
    if (!VO_getUniverse() || step < 1) return false;
    const scans::ScanFile file{path, isPlainFilePath(path) ? readWhole(path) : "", step};
    if (file.bytes.empty()) {
        api_message_puts("Error reading file");
        return false;
    }
    api_prompt_printf("Retrieving File ");
    for (const Reader read : readers) {
        scans::Scans scans = read(file);
        std::ranges::for_each(scans, dropWhatIsNoPlace);
        // A reader whose scans all end up empty counts as one that doesn't know the file, and the
        // next one gets its turn.
        std::erase_if(scans, [](const scans::Scan& scan) { return scan.points.empty(); });
        if (scans.empty()) continue;
        for (scans::Scan& each : scans) makeCloud(each);
        return true;
    }
    api_error_printf(
        "No points can be read from \"%s\". Texts need three numbers to a line, below the names x, y and z "
        "where they have a headline.",
        path.c_str());
    return false;
}

}  // namespace

bool CD_import_cloud_file(const std::string& path, int step) {
    return import(path, step, kReaders);
}
bool CD_import_cloud_records(const std::string& path, int step) {
    constexpr Reader kRecords[] = {scans::readRecords};
    return import(path, step, kRecords);
}
