// Points in IGES files: all lists of three numbers each, one after the other.
#include "clouds/files/readers.h"
#include "files/iges/entities.h"
#include "files/iges/reading/file.h"

namespace scans {

Scans readIges(const ScanFile& file) {
    constexpr size_t kRecord = 72;  // a record's letter stands behind as many
    if (file.bytes.size() <= kRecord ||
        std::string_view("SBC").find(file.bytes[kRecord]) == std::string_view::npos)
        return {};
    iges::File content;
    if (content.read(file.path) != iges::File::Read) return {};
    const double unit = content.header.units.centimetres > 0 ? content.header.units.centimetres : 1;
    Scan scan;
    scan.kind = CD_Cloud::PointList;
    size_t count = 0;
    for (const iges::Entity& entity : content.entities) {
        const auto list = iges::File::as<iges::CopiousData>(&entity);
        if (!list || list->tuple != 2) continue;
        for (int i = 0; i < list->count; ++i) {
            if (count++ % size_t(file.step) != 0) continue;
            const auto at = [&](int k) { return float(unit * list->points[size_t(i) * 3 + size_t(k)]); };
            scan.points.push_back({at(0), at(1), at(2)});
        }
    }
    if (scan.points.empty()) return {};
    return {std::move(scan)};
}

}  // namespace scans
