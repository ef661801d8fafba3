#include "clouds/files/import.h"

#include "clouds/files/readers.h"
#include "system/locations.h"
#include "system/pictures.h"
#include "system/user_messages.h"
#include "universe/universe.h"

namespace {

/// The text comes last: it takes all that has a line with three numbers.
constexpr scans::Scans (*kReaders[])(const scans::ScanFile& file) = {
    scans::readRangeImage,   scans::readIges,        scans::readFieldList, scans::readPointSets,
    scans::readMeasurements, scans::readPointBlocks, scans::readText};

void makeCloud(scans::Scan& scan) {
    CD_Cloud& cloud = *CD_new_cloud();
    if (!scan.name.empty()) CD_set_name(cloud, scan.name.c_str());
    CD_set_points(cloud, std::move(scan.points));
    cloud.numbers = std::move(scan.numbers);
    cloud.kind = scan.kind;
    cloud.columns = scan.columns, cloud.rows = scan.rows;
}

}  // namespace

bool CD_import_cloud_file(const std::string& path, int step) {
    if (!VO_getUniverse() || step < 1) return false;
    const scans::ScanFile file{path, isPlainFilePath(path) ? readWhole(path) : "", step};
    if (file.bytes.empty()) {
        api_message_puts("Error reading file");
        return false;
    }
    api_prompt_printf("Retrieving File ");
    for (const auto read : kReaders) {
        scans::Scans scans = read(file);
        if (scans.empty()) continue;
        for (scans::Scan& each : scans) makeCloud(each);
        return true;
    }
    return false;
}
